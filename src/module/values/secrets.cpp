#include "module/values/secrets.h"

#include <algorithm>

#include "module/diag/locator_log.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "platform/com/com_object.h"
#include "platform/core/encrypt.h"
#include "platform/data/names.h"
#include "platform/data/property_set.h"
#include "platform/http/http_client.h"

namespace Vrel {

namespace {

// Replaces each secret that holds a text by what `change` makes of it; a failure ends the walk.
template <class Change>
HRESULT ChangeSecrets(IPropertySet* set, Change&& change,
                      bool (*is_secret)(std::u16string_view) = IsSecret) {
  return Guard([&] {
    PropertySetIterator all;
    Check(all.Load(set));
    for (size_t i = 0; i < all.Names().size(); ++i) {
      const BSTR name = all.Names()[i];
      String text;
      if (!is_secret(ViewOf(name)) || Failed(VariantToString(all.Values()[i], &text)) ||
          text.empty()) {
        continue;
      }
      Variant value = all.Values()[i];
      Check(change(name, Variant(text), &value));
      Check(set->SetProperty(name, value));
    }
  });
}

// To whom a credential belongs: OwnerOfLogin, and ServerOfUrl for those that earlier versions stored.
using Owner = String (*)(std::u16string_view address);

// All other secrets belong to their property: another one could name a table, which a sentence tells.
String OwnerOf(IPropertySet* set, std::u16string_view name, Owner owner) {
  static constexpr struct {
    std::u16string_view secret;
    const char16_t* address;
  } kAddresses[] = {
      {u"ServerCredential", u"ServerConnectionURL"},
      {u"GeocodingCredential", u"GeocodingServicesConnectionURL"},
      {u"ReverseGeocodingCredential", u"GeocodingServicesConnectionURL"},
      {u"MapCredential", u"MapServiceConnectionURL"},
  };
  for (const auto& each : kAddresses) {
    if (CompareNoCase(name, each.secret) != 0) continue;
    String address;
    GetPropertyAsString(set, each.address, &address);
    return owner(address);
  }
  String property(name);
  MakeUpper(&property);
  return property;
}

bool EndsInOneOf(std::u16string_view name, std::initializer_list<std::u16string_view> ends) {
  return std::ranges::any_of(ends, [&](std::u16string_view end) {
    return name.size() >= end.size() &&
           CompareNoCase(name.substr(name.size() - end.size()), end) == 0;
  });
}

// "CL.World.LocWks", "RD.WorkspaceString"
bool HoldsConnection(std::u16string_view name) {
  return EndsInOneOf(name, {u"LocWks", u"WorkspaceString"});
}

// Whoever writes such a text by hand may give a password: "Type=Remote;Conn=(ConnProps=(URL=…;PASSWORD=…))".
HRESULT HidePasswordOfConnection(const char16_t*, const Variant& text, Variant* value) {
  String place = ToText(text);
  if (FindNoCase(place, u"ConnectionFile") != place.npos) return S_OK;  // it adds addresses
  size_t at = FindNoCase(place, u"PASSWORD");
  while (at != place.npos && (at == 0 || String(u"(; ").find(place[at - 1]) == String::npos)) {
    at = FindNoCase(place, u"PASSWORD", at + 1);
  }
  if (at == place.npos) return S_OK;
  size_t begin = at, end = at;  // of all between the same parentheses
  for (int depth = 0; begin > 0; --begin) {
    if (place[begin - 1] == u')') ++depth;
    if (place[begin - 1] == u'(' && depth-- == 0) break;
  }
  for (int depth = 0; end < place.size(); ++end) {
    if (place[end] == u'(') ++depth;
    if (place[end] == u')' && depth-- == 0) break;
  }
  ComPtr<IPropertySet> connection;
  BString hidden;
  const String plain = place.substr(begin, end - begin);
  if (Failed(ReadConnectionText(plain.c_str(), connection.Out()))) return S_OK;  // a folder's name
  Check(WriteConnectionText(connection.Get(), hidden.Out()));
  *value = StringToVariantChunked(place.replace(begin, end - begin, hidden.View()));
  return S_OK;
}

}  // namespace

bool IsSecret(std::u16string_view name) { return EndsInOneOf(name, {u"Password", u"Credential"}); }

HRESULT EncryptSecrets(IPropertySet* set) {
  if (const HRESULT hr = ChangeSecrets(set, HidePasswordOfConnection, HoldsConnection); Failed(hr))
    return hr;
  return ChangeSecrets(set, [set](const char16_t* name, const Variant& text, Variant* value) {
    if (Encrypt::IsEncrypted(text)) return S_OK;
    Variant bytes;
    BString stored;
    HRESULT hr = Encrypt::EncryptStringFor(OwnerOf(set, name, OwnerOfLogin),
                                           ViewOfText(text.Get().bstrVal), bytes.Out());
    if (Succeeded(hr)) hr = VariantToDisplayText(&bytes.Get(), stored.Out());
    if (Succeeded(hr)) *value = StringToVariantChunked(stored);
    return hr;
  });
}

HRESULT DecryptSecrets(IPropertySet* set) {
  return ChangeSecrets(set, [set](const char16_t* name, const Variant& text, Variant* value) {
    String plain;
    const auto is_for = [&](Owner owner) {
      return Succeeded(Encrypt::DecryptString(text, &plain, OwnerOf(set, name, owner)));
    };
    if (is_for(OwnerOfLogin) || is_for(ServerOfUrl)) {
      *value = Variant(plain);
    } else if (Encrypt::IsEncrypted(text)) {
      LocatorLog(
          "The property %s was encrypted by another user, for another address or by an earlier "
          "version: enter it anew.\n",
          name);
    } else {
      *value = text;
    }
    return S_OK;
  });
}

}  // namespace Vrel
