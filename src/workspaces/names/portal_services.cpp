#include "workspaces/names/portal_services.h"

#include "interfaces/locators/composite_locator.h"
#include "interfaces/locators/locator_dataset.h"
#include "interfaces/locators/locator_display_name.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/manager/locator_manager.h"
#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "locators/base/participant_walk.h"
#include "module/com/module.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "platform/com/com_object.h"
#include "platform/core/create.h"
#include "platform/data/property_set.h"
#include "platform/data/server_connection.h"
#include "platform/http/json_client.h"
#include "platform/http/portal.h"

namespace Vrel {

namespace {

constexpr uint32_t kConnectionNameMessage = 1198;

struct Service {
  String address, title;
};

ComPtr<IPortal> Portal() { return CreateObject<IPortal>(kPortalClass); }

// Empty when the user is not signed in.
HRESULT GetPortalToken(String* token) {
  token->clear();
  return Guard([&] {
    const ComPtr<IPortal> portal = Portal();
    if (!portal) return S_FALSE;
    BString text, second;
    Check(portal->GetToken(text.Out()));
    if (const auto identity = portal.As<IPortalIdentity>()) {
      Check(identity->GetSecondSignInText(second.Out()));
    }
    if (!second.IsEmpty()) *token = text.Str();
    return S_OK;
  });
}

// False without a portal.
bool ListServices(std::vector<Service>* services) {
  const ComPtr<IPortal> portal = Portal();
  BString base;
  if (portal) Check(portal->GetBaseAddress(base.Out()));
  if (base.IsEmpty()) return false;
  HttpParameters parameters;
  String token;
  parameters.Add(u"f", u"json");
  if (GetPortalToken(&token) == S_OK && !token.empty()) parameters.Add(u"token", token);
  Json answer;
  JsonClient client;
  Check(client.Send(base.Str() + u"sharing/rest/portals/self", parameters, &answer));
  const auto helpers = answer.Object(u"helperServices");
  const auto list = helpers ? helpers->Array(u"geocode") : std::nullopt;
  if (!list) throw StatusError{E_FAIL};
  for (int32_t i = 0; i < list->Count(); ++i) {
    const auto service = list->At(i);
    const auto address = service ? service->Text(u"url") : std::nullopt;
    if (!address) throw StatusError{E_FAIL};
    services->push_back({*address, service->Text(u"name").value_or(u"")});
  }
  return true;
}

ComPtr<ILocatorName> NameService(String server, const String& service) {
  VARIANT_BOOL is_secure = VARIANT_FALSE;
  if (const auto identity = Portal().As<IPortalIdentity>())
    identity->UseSecureAddresses(&is_secure);
  if (is_secure && CompareNoCase(server.substr(0, 7), u"http://") == 0) server.insert(4, u"s");
  const auto properties = NewPropertySet();
  const auto put = [&](const char16_t* name, const Variant& value) {
    Check(properties->SetProperty(name, value));
  };
  put(u"URL", server);
  put(u"USER", u"");
  put(u"PASSWORD", u"");
  put(u"CONNECTIONMODE", int32_t{0});
  put(u"SERVERTYPE", int32_t{1});
  put(u"UseSSOIdentityIfPortalOwned", true);
  String token;
  if (GetPortalToken(&token) == S_OK && !token.empty()) put(u"TOKENPROVIDERTYPE", u"Qelvo");

  ComPtr<IServerConnection> connection;
  ComPtr<ILocatorManager2> manager;
  ComPtr<ILocatorWorkspace> locators;
  ComPtr<ILocatorName> name;
  Check(CreateInstance(kServerConnectionClass, connection.Out()));
  Check(connection->PutProperties(properties.Get()));
  Check(connection.As<IName>()->PutNameString(ModuleMessage(kConnectionNameMessage).c_str()));
  Check(CreateInstance(kLocatorManagerClass, manager.Out()));
  Check(manager->GetServerLocatorWorkspace(connection.Get(), locators.Out()));
  Check(locators->GetLocatorName(service.c_str(), name.Out()));
  return name;
}

// Scheme and port differ from one way to a server to the other.
String HostAndPath(std::u16string_view address) {
  const UrlParts parts = SplitUrl(address);
  return parts.host + parts.path;
}

// Null when the locator is on no server.
ComPtr<IPropertySet> ConnectionOf(ILocatorName* name) {
  ComPtr<ILocatorWorkspaceName> workspace;
  ComPtr<IServerConnection> connection;
  ComPtr<IPropertySet> properties;
  Check(name->GetWorkspaceName(workspace.Out()));
  const auto with_server = workspace.As<ILocatorWorkspaceName2>();
  if (!with_server || Failed(with_server->GetServerConnection(connection.Out()))) return nullptr;
  Check(connection->GetProperties(properties.Out()));
  if (!properties) throw StatusError{E_INVALIDARG};
  return properties;
}

// The texts stay empty when the locator is none of the portal's services. S_FALSE without a portal or server.
HRESULT FindService(ILocatorName* name, String* server, String* service, String* token) {
  String address;
  BString locator;
  std::vector<Service> services;
  if (GetPortalToken(token) == S_FALSE) return S_FALSE;
  const ComPtr<IPropertySet> connection = ConnectionOf(name);
  if (!connection) return S_FALSE;
  GetPropertyAsString(connection.Get(), u"URL", &address);  // others have a MACHINE
  Check(name->GetName(locator.Out()));
  if (!ListServices(&services)) return S_FALSE;
  for (const Service& each : services) {
    Check(SplitServiceUrl(each.address, server, service));
    if (CompareNoCase(HostAndPath(*server), HostAndPath(address)) == 0 &&
        CompareNoCase(*service, locator) == 0) {
      return S_OK;
    }
  }
  server->clear();
  return S_OK;
}

ComPtr<ILocator> Prepare(ILocator* locator, bool allow_sign_in, VARIANT_BOOL* declined) {
  const auto dataset = QueryFor<ILocatorDataset>(locator);
  if (!dataset) throw StatusError{E_NOINTERFACE};
  ComPtr<ILocatorName> name;
  String server, service, token;
  Check(dataset->GetLocatorName(name.Out()));
  Check(FindService(name.Get(), &server, &service, &token));
  if (server.empty()) {
    const auto composite = QueryFor<ICompositeLocatorImpl>(locator);
    if (!composite) return ComPtr(locator);
    ForEachParticipant(locator, [&](const String& own_name, ILocator* each) {
      Check(composite->SetParticipantLocator(own_name.c_str(),
                                             Prepare(each, allow_sign_in, declined).Get()));
    });
    return ComPtr(locator);
  }

  bool is_signed_in = !token.empty();
  if (!is_signed_in && allow_sign_in) {
    const ComPtr<IPortal> portal = Portal();
    BString user;
    if (!portal || portal->SignIn(0, user.Out()) != S_OK) {
      *declined = VARIANT_TRUE;
      throw StatusError{E_FAIL};
    }
    is_signed_in = !user.IsEmpty();
  }
  // Others may have written the locator's own connection, with further addresses.
  name = NameService(server, service);
  const ComPtr<IPropertySet> connection = ConnectionOf(name.Get());
  if (!connection) throw StatusError{E_INVALIDARG};
  Check(connection->SetProperty(u"UseSSOIdentityIfPortalOwned", Variant(is_signed_in)));
  ComPtr<ILocator> opened;
  Check(OpenName(name.Get(), opened.Out()));
  return opened;
}

}  // namespace

HRESULT SplitServiceUrl(std::u16string_view address, String* server, String* service) {
  constexpr std::u16string_view kServices = u"/rest/services/";
  const size_t begin = FindNoCase(address, kServices);
  if (begin == address.npos ||
      FindNoCase(address, kServices, begin + kServices.size()) != address.npos) {
    return E_NOTIMPL;
  }
  const std::u16string_view rest = address.substr(begin + kServices.size());
  const size_t end = FindNoCase(rest, u"/GeocodeServer");
  if (end == rest.npos) return E_FAIL;
  *server = String(address.substr(0, begin)) + u"/services";
  *service = rest.substr(0, end);
  return S_OK;
}

HRESULT DiscoverPortalGeocodeServices(std::vector<ComPtr<ILocatorName>>* names) {
  return Guard([&] {
    std::vector<Service> services;
    if (!ListServices(&services)) return S_FALSE;
    for (const Service& each : services) {
      String server, service;
      Check(SplitServiceUrl(each.address, &server, &service));
      Try([&] {
        ComPtr<ILocatorName> name = NameService(server, service);
        const auto shown = name.As<IPortalLocatorDisplayName>();
        if (shown && !each.title.empty()) Check(shown->SetPortalDisplayName(each.title.c_str()));
        names->push_back(std::move(name));
      });
    }
    return S_OK;
  });
}

HRESULT IsPortalGeocodeService(ILocatorName* name, VARIANT_BOOL* out, VARIANT_BOOL* has_token) {
  if (!out || !has_token) return E_POINTER;
  *out = *has_token = VARIANT_FALSE;
  if (!name) return E_INVALIDARG;
  return Guard([&] {
    String server, service, token;
    const HRESULT hr = FindService(name, &server, &service, &token);
    *out = server.empty() ? VARIANT_FALSE : VARIANT_TRUE;
    *has_token = token.empty() ? VARIANT_FALSE : VARIANT_TRUE;
    return hr;
  });
}

HRESULT GetTokenOfService(ILocatorName* name, BSTR* out) {
  return GuardOut(out, [&] {
    String server, service, token;
    Check(FindService(name, &server, &service, &token));
    if (server.empty() || token.empty()) return S_FALSE;
    const auto addresses_of = [](ILocatorName* each) {
      return AddressesOfConnection(ConnectionOf(each).Get());
    };
    if (addresses_of(name) != addresses_of(NameService(server, service).Get())) return S_FALSE;
    return HandOut(token, out);
  });
}

HRESULT PreparePortalLocator(ILocator* locator, bool allow_sign_in, VARIANT_BOOL* declined,
                             ILocator** out) {
  if (!out || !declined) return E_POINTER;
  *out = nullptr;
  *declined = VARIANT_FALSE;
  if (!locator) return E_INVALIDARG;
  return Guard([&] { *out = Prepare(locator, allow_sign_in, declined).Detach(); });
}

}  // namespace Vrel
