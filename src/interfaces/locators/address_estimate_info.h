// What the recognizer took an input for, before any locator was asked.
#ifndef INTERFACES_LOCATORS_ADDRESS_ESTIMATE_INFO_H_
#define INTERFACES_LOCATORS_ADDRESS_ESTIMATE_INFO_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct IAddressEstimateInfo : IUnknown {
  static constexpr GUID kIid = Uuid("ACCE353C-C48C-46D7-A2AF-A59C7A6D385B");
  virtual HRESULT GetKind(int32_t* out) = 0;
  virtual HRESULT GetText(BSTR* out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_ADDRESS_ESTIMATE_INFO_H_
