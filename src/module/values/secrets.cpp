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
  String place = ToText(text), inner = place;
  ComPtr<IPropertySet> read;
  Variant found;
  for (const char16_t* part : {u"Wks", u"Conn", u"ConnProps"}) {
    if (Failed(ReadConnectionText(inner.c_str(), read.Out()))) return S_OK;
    GetPropertyAsString(read.Get(), part, &inner, String(inner));
  }
  if (inner == place || Failed(ReadConnectionText(inner.c_str(), read.Out())) ||
      read->GetProperty(u"PASSWORD", found.Out()) != S_OK ||
      read->GetProperty(u"ConnectionFile", found.Out()) == S_OK) {  // it adds addresses
    return S_OK;
  }
  BString hidden;
  Check(WriteConnectionText(read.Get(), hidden.Out()));
  *value = StringToVariantChunked(place.replace(place.find(inner), inner.size(), hidden.View()));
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
