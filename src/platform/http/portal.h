// The online portal of the user. A host registers the class; without one there is no portal.
#ifndef PLATFORM_HTTP_PORTAL_H_
#define PLATFORM_HTTP_PORTAL_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

inline constexpr GUID kPortalClass = Uuid("8B86044A-5C39-4867-A469-33C3BDFEA811");
struct IPortal : IUnknown {
  static constexpr GUID kIid = Uuid("C0477B53-8850-4232-9A95-0FF1C259B2FE");
  // Asks the user; `window` may be 0. Anything but S_OK: declined. An empty text: not signed in.
  virtual HRESULT SignIn(int32_t window, BSTR* out) = 0;
  virtual HRESULT GetToken(BSTR* out) = 0;        // empty when not signed in
  virtual HRESULT GetBaseAddress(BSTR* out) = 0;  // ends in "/"; empty: no portal
};

// Another interface of the same object.
struct IPortalIdentity : IUnknown {
  static constexpr GUID kIid = Uuid("E916BBB7-5417-4B19-8425-37BE13DE9AFE");
  virtual HRESULT GetSecondSignInText(BSTR* out) = 0;  // signed in: this and the token
  virtual HRESULT UseSecureAddresses(VARIANT_BOOL* out) = 0;
};

// Answered by locators that came from a portal; none of the framework's does.
struct IPortalLocator : IUnknown {
  static constexpr GUID kIid = Uuid("4EADBB2E-8DC1-45D1-B771-C17DF0B4CF15");
  virtual HRESULT GetText(BSTR* out) = 0;
  virtual HRESULT PutFlag(VARIANT_BOOL from_portal) = 0;
};

}  // namespace Vrel

#endif  // PLATFORM_HTTP_PORTAL_H_
