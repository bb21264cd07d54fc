// The name to show for a locator: "World" for "World.GeocodeServer".
#ifndef INTERFACES_LOCATORS_LOCATOR_DISPLAY_NAME_H_
#define INTERFACES_LOCATORS_LOCATOR_DISPLAY_NAME_H_

#include "platform/com/com.h"

namespace Vrel {

struct ILocatorDisplayName : IUnknown {
  static constexpr GUID kIid = Uuid("09C1287D-1252-4CFE-8E5B-EB0E0A434F28");
  virtual HRESULT GetDisplayName(BSTR* out) = 0;             // the name when none was set
  virtual HRESULT SetDisplayName(const char16_t* text) = 0;  // null clears it
};

// The same for locators of the portal.
struct IPortalLocatorDisplayName : IUnknown {
  static constexpr GUID kIid = Uuid("CE398A98-6A18-4AC0-B76B-9BB993556D1C");
  virtual HRESULT GetPortalDisplayName(BSTR* out) = 0;  // null when none was set
  virtual HRESULT SetPortalDisplayName(const char16_t* text) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_LOCATOR_DISPLAY_NAME_H_
