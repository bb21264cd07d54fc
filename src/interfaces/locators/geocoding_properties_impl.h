// What a composite locator hands on to its participants.
#ifndef INTERFACES_LOCATORS_GEOCODING_PROPERTIES_IMPL_H_
#define INTERFACES_LOCATORS_GEOCODING_PROPERTIES_IMPL_H_

#include "platform/com/com.h"

namespace Vrel {

struct IGeocodingPropertiesImpl : IUnknown {
  static constexpr GUID kIid = Uuid("2683B591-161F-4770-8A9E-6C792E38C4B9");
  // A comma list. Null allows every type, a text without names none.
  virtual HRESULT GetAllowedAddressTypes(BSTR* out) = 0;
  virtual HRESULT SetAllowedAddressTypes(const char16_t* types) = 0;
};

// Further output fields that tell how an answer came about.
struct ILocatorDiagnosticProperties : IUnknown {
  static constexpr GUID kIid = Uuid("1C260171-21D1-4684-B2C3-6BA3237BA4E8");
  virtual HRESULT GetOutputUsageInfo(VARIANT_BOOL* out) = 0;
  virtual HRESULT SetOutputUsageInfo(VARIANT_BOOL output) = 0;
  virtual HRESULT GetOutputTimingInfo(VARIANT_BOOL* out) = 0;
  virtual HRESULT SetOutputTimingInfo(VARIANT_BOOL output) = 0;
};

// The frame around a batch. At its start all is opened of which answers are made. The end is told
// after a failed batch too.
struct IBatchLocateEvents : IUnknown {
  static constexpr GUID kIid = Uuid("4FAB2645-93A8-4588-BFF2-D33E836FD80B");
  virtual HRESULT OnBatchStart() = 0;
  virtual HRESULT OnBatchEnd() = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_GEOCODING_PROPERTIES_IMPL_H_
