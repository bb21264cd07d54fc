// Lists of locators and of locator names: two enumerators with the same members.
//
//   ComPtr<ILocatorName> name;
//   HRESULT hr;
//   while ((hr = names->Next(name.Out())) == S_OK) …
//   if (Failed(hr)) return hr;                        // S_FALSE is the end
#ifndef INTERFACES_WORKSPACES_NAMES_ENUM_LOCATOR_H_
#define INTERFACES_WORKSPACES_NAMES_ENUM_LOCATOR_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct ILocator;
struct ILocatorName;

struct IEnumLocator : IUnknown {
  static constexpr GUID kIid = Uuid("E0F10B78-EB7C-11D2-9F47-00C04F8ED1C4");
  virtual HRESULT Next(ILocator** out) = 0;      // S_FALSE and null at the end
  virtual HRESULT Previous(ILocator** out) = 0;  // S_FALSE and null before the first one
  virtual HRESULT Reset() = 0;
  virtual HRESULT Clone(IEnumLocator** out) = 0;  // at the start, wherever this one stands
  virtual HRESULT Count(int32_t* out) = 0;
};

struct IEnumLocatorName : IUnknown {
  static constexpr GUID kIid = Uuid("8DDAEEE6-8B07-11D3-9F69-00C04F6BDF06");
  virtual HRESULT Next(ILocatorName** out) = 0;
  virtual HRESULT Previous(ILocatorName** out) = 0;
  virtual HRESULT Reset() = 0;
  virtual HRESULT Clone(IEnumLocatorName** out) = 0;
  virtual HRESULT Count(int32_t* out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_WORKSPACES_NAMES_ENUM_LOCATOR_H_
