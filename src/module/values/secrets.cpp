#include "module/values/secrets.h"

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
HRESULT ChangeSecrets(IPropertySet* set, Change&& change) {
  return Guard([&] {
    PropertySetIterator all;
    Check(all.Load(set));
    for (size_t i = 0; i < all.Names().size(); ++i) {
      const BSTR name = all.Names()[i];
      String text;
      if (!IsSecret(ViewOf(name)) || Failed(VariantToString(all.Values()[i], &text)) ||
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

}  // namespace

bool IsSecret(std::u16string_view name) {
  for (std::u16string_view end : {u"Password", u"Credential"}) {
    if (name.size() >= end.size() && CompareNoCase(name.substr(name.size() - end.size()), end) == 0)
      return true;
  }
  return false;
}

HRESULT EncryptSecrets(IPropertySet* set) {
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
