// May a locator be shared? What speaks against it goes into the message list, not into the result.
#ifndef INTERFACES_LOCATORS_ANALYZE_LOCATOR_H_
#define INTERFACES_LOCATORS_ANALYZE_LOCATOR_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct IMessageCollection;

struct IAnalyzeLocator : IUnknown {
  static constexpr GUID kIid = Uuid("928E8055-5668-4A92-8708-18360FE4759C");
  virtual HRESULT AnalyzeForServerSharing(IMessageCollection* messages, int32_t flags,
                                          IUnknown* options) = 0;  // options may be null
  virtual HRESULT AnalyzeForStandaloneSharing(IMessageCollection* messages) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_ANALYZE_LOCATOR_H_
