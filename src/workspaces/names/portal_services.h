// The geocoding services of the user's online portal as locators. The portal lists them when it is
// asked to describe itself:
//
//   …/sharing/rest/portals/self?f=json
//   {"helperServices": {"geocode": [{"url": "https://…/rest/services/World/GeocodeServer",
//                                    "name": "World places"}]}}
//
// The portal object is the host's (platform/http/portal.h). Without one nothing is found: S_FALSE.
#ifndef WORKSPACES_NAMES_PORTAL_SERVICES_H_
#define WORKSPACES_NAMES_PORTAL_SERVICES_H_

#include <vector>

#include "interfaces/locators/locator.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "platform/core/text.h"

namespace Vrel {

// The server "https://…/services" and the service "World" of an address such as the one above.
// E_NOTIMPL for an address of another form, E_FAIL for another kind of service.
HRESULT SplitServiceUrl(std::u16string_view address, String* server, String* service);

// Appends the names of all services; one that cannot be named is left out.
HRESULT DiscoverPortalGeocodeServices(std::vector<ComPtr<ILocatorName>>* names);

// `has_token`: the user is signed in.
HRESULT IsPortalGeocodeService(ILocatorName* name, VARIANT_BOOL* out, VARIANT_BOOL* has_token);

// The locator, opened anew with the user's identity when it is a service of the portal.
// Participants of a composite are prepared within it. `declined`, with E_FAIL: the user did not
// sign in.
HRESULT PreparePortalLocator(ILocator* locator, bool allow_sign_in, VARIANT_BOOL* declined,
                             ILocator** out);

// Empty when the user is not signed in, and for other connections than the portal's own: they may lead elsewhere, too.
HRESULT GetTokenOfService(ILocatorName* name, BSTR* out);

}  // namespace Vrel

#endif  // WORKSPACES_NAMES_PORTAL_SERVICES_H_
