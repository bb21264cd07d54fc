// What a classic locator stores when it is built.
#ifndef INTERFACES_LOCATORS_LOCATOR_BUILD_OPTIONS_H_
#define INTERFACES_LOCATORS_LOCATOR_BUILD_OPTIONS_H_

#include "platform/com/com.h"

namespace Vrel {

// Gives two flags and a version text for reading; the derived interface adds a setter for each. A
// caller that holds only this one must query for the other before it can change them.
struct IVrelLocatorBuildOptions : IUnknown {
  static constexpr GUID kIid = Uuid("9EBC6184-C14E-467C-B1B0-4E8BBAA0DDAB");
  virtual HRESULT GetStoreStandardizedRefData(VARIANT_BOOL* out) = 0;
  virtual HRESULT GetEmbedGeocodingRules(VARIANT_BOOL* out) = 0;
  // The caller owns the returned text and frees it with SysFreeString.
  virtual HRESULT GetGeodatabaseVersion(BSTR* out) = 0;
};

struct IVrelLocatorBuildOptionsEdit : IVrelLocatorBuildOptions {
  static constexpr GUID kIid = Uuid("C0051FF8-00A0-491D-85CE-CDA06806B685");
  using Extends = IVrelLocatorBuildOptions;
  virtual HRESULT SetStoreStandardizedRefData(VARIANT_BOOL store) = 0;
  virtual HRESULT SetEmbedGeocodingRules(VARIANT_BOOL embed) = 0;
  virtual HRESULT SetGeodatabaseVersion(const char16_t* version) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_LOCATOR_BUILD_OPTIONS_H_
