/*
 * Turns a property set into the parameters of a suggest request, sends it to a geocoding server
 * and turns the JSON answer into an array of rows. ReadSettings must come first, since it sets up
 * the client, the addresses and the flag for the token service. Suggest then looks for the token
 * service if a login still needs it, before it sends its own request. Threads that call Suggest
 * share the flag and a counter of finished searches, which are written under a lock.
 */
#include "broker/suggestion_service.h"

#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/values/requests.h"
#include "module/values/variants.h"
#include "module/workspaces/locator_connection.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/data/arrays.h"
#include "platform/data/property_set.h"
#include "platform/data/server_connection.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

namespace {

// Where the services of a server begin: "https://h/x/services/y" gives "https://h/x/rest/".
String BaseOf(IPropertySet* connection) {
  String base;
  // An explicit "restUrl" wins. Otherwise "url" is required, and one without "/services/" is kept
  // apart from the slash at its end.
  if (Failed(GetPropertyAsString(connection, u"restUrl", &base))) {
    base = RequiredText(connection, u"url");
    // The slash is added before the search, so that an address that ends in "/services" is found
    // too.
    if (!base.ends_with(u'/')) base += u'/';
    const size_t at = FindNoCase(base, u"/services/");
    if (at != base.npos) base.replace(at, base.npos, u"/rest/");
  }
  if (!base.ends_with(u'/')) base += u'/';
  return base;
}

String TextOf(double number) { return VariantToText(Variant(number)); }

}  // namespace

HRESULT SuggestionService::ReadSettings(IPropertySet* properties, const String& folder) {
  return Guard([&] {
    String text;
    if (Failed(GetPropertyAsString(properties, u"Suggestions.LocWks", &text))) return S_FALSE;
    ComPtr<ILocatorWorkspaceName> workspace;
    ComPtr<IServerConnection> server;
    ComPtr<IPropertySet> connection;
    Check(ParseConnectionText(text, folder, workspace.Out()));
    // Only a workspace with this interface can give the server connection that the addresses and
    // the login come from.
    const auto remote = workspace.As<ILocatorWorkspaceName2>();
    if (!remote) return E_NOINTERFACE;
    Check(remote->GetServerConnection(server.Out()));
    Check(server->GetProperties(connection.Out()));
    base_ = BaseOf(connection.Get());
    client_.SetConnection(connection.Get(), base_);
    address_ = base_ + u"services/" + RequiredText(properties, u"Suggestions.LocName") +
               u"/GeocodeServer/suggest";
    int32_t seconds;
    if (Succeeded(GetPropertyAsLong(properties, u"Suggestions.ServiceTimeout", &seconds))) {
      Check(connection->SetProperty(u"HTTPTIMEOUT", Variant(seconds)));
    }
    String user, service;
    GetPropertyAsString(connection.Get(), u"USER", &user);
    // Only a login with a user and without a known token service needs the search. If the user
    // cannot be read, the text stays empty and no search is made.
    needs_token_service_ = !user.empty() && Failed(GetPropertyAsString(
                                                connection.Get(), u"TokenServiceUrl", &service));
    return S_OK;
  });
}

// A login needs the address of the token service. One thread asks for it while others wait and
// share the result, even a failure; the next request asks again.
void SuggestionService::FindTokenService() {
  if (!needs_token_service_) return;
  // The count is read before the wait for the lock. If two threads read 0 and the first one
  // finishes its search, the second one finds 1 and returns, even when the flag is still set after
  // a failure.
  const uint32_t before = searches_;
  const std::lock_guard lock(login_lock_);
  if (!needs_token_service_ || searches_ != before) return;
  needs_token_service_ = !AskForTokenService();
  ++searches_;
}

// False when the server does not answer. One that names no token service may need no login. Until it is known, the client
// sends none.
bool SuggestionService::AskForTokenService() {
  HttpParameters parameters;
  parameters.Add(u"f", u"json");
  Json answer;
  if (Failed(client_.Send(base_ + u"info", parameters, &answer))) return false;
  const auto login = answer.Object(u"authInfo");
  const auto address = login ? login->Text(u"tokenServicesUrl") : std::nullopt;
  if (address) client_.SetTokenService(*address);
  return true;
}

HRESULT SuggestionService::Suggest(IPropertySet* request, ISpatialReference* reference,
                                   IArray** out) {
  if (!request) return E_INVALIDARG;
  return GuardOut(out, [&] {
    HttpParameters parameters;
    const auto text = ReadGivenText(request, {u"text", u"Single Line Input"});
    if (!text) return E_FAIL;
    parameters.Add(u"text", *text);
    if (const auto category = ReadGivenText(request, {u"category"})) {
      parameters.Add(u"category", *category);
    }
    if (const auto countries = ReadGivenText(request, {u"CountryCode", u"sourceCountry"})) {
      parameters.Add(u"CountryCode", *countries);
    }
    Variant limit;
    // Only S_OK counts, so any other success code also leaves the limit out.
    if (request->GetProperty(u"maxSuggestions", limit.Out()) == S_OK) {
      parameters.Add(u"maxSuggestions", VariantToText(limit));
    }
    if (const auto location = ReadGeometry<IPoint>(request, u"location", reference)) {
      double x, y, distance = 0;
      Check(location->GetXY(&x, &y));
      // The result is not checked: without a distance the 0 from above is sent.
      GetPropertyAsDouble(request, u"distance", &distance);
      parameters.Add(u"location", TextOf(x) + u", " + TextOf(y));
      parameters.Add(u"distance", distance);
    }
    if (const auto extent = ReadGeometry<IEnvelope>(request, u"searchExtent", reference)) {
      double bounds[4];
      Check(extent->GetBounds(&bounds[0], &bounds[1], &bounds[2], &bounds[3]));
      String list;
      // The comma goes before each bound but the first, which finds the list still empty.
      for (const double bound : bounds) list += (list.empty() ? u"" : u",") + TextOf(bound);
      parameters.Add(u"searchExtent", list);
    }
    parameters.Add(u"f", u"json");

    // This must precede the send below, which may need the token service for its login. A failed
    // search does not end the request.
    FindTokenService();
    Json answer;
    const auto fail = [&](HRESULT hr, const char16_t* what) {
      // The text in `what` follows the server's name directly, so each one begins with a blank.
      return FailWith(hr, u"The suggestion server %s%s", Sentence(ServerOfUrl(address_)),
                      Sentence(what));
    };
    if (const HRESULT hr = client_.Send(address_, parameters, &answer); Failed(hr)) {
      return fail(hr, hr == E_ACCESSDENIED ? u" refuses the login." : u" does not answer.");
    }
    const auto suggestions = answer.Array(u"suggestions");
    // A missing array is an error, but an empty one gives an empty result and S_OK.
    if (!suggestions) return fail(E_FAIL, u" has sent no suggestions.");
    const ComPtr<IArray> rows = NewArray();
    for (int32_t i = 0; i < suggestions->Count(); ++i) {
      const auto suggestion = suggestions->At(i);
      const auto found = suggestion ? suggestion->Text(u"text") : std::nullopt;
      // One entry without a text fails the whole call. The caller gets no partial list, as `out`
      // is set only after the loop.
      if (!found) return fail(E_FAIL, u" has sent a suggestion without a text.");
      const bool is_collection = suggestion->Flag(u"isCollection").value_or(false);
      const ComPtr<IPropertySet> row = NewPropertySet();
      Check(row->SetProperty(u"text", Variant(*found)));
      Check(row->SetProperty(u"magicKey", Variant(suggestion->Text(u"magicKey").value_or(u""))));
      // True becomes -1, the value of VARIANT_TRUE, and false 0.
      Check(row->SetProperty(u"isCollection", Variant(static_cast<int16_t>(-is_collection))));
      Check(rows->Add(row.Get()));
    }
    return rows.CopyTo(out);
  });
}

}  // namespace Vrel
