#include "module/values/secrets.h"

#include <optional>
#include <set>

#include "module/diag/locator_log.h"
#include "module/values/properties.h"
#include "module/values/texts.h"
#include "module/values/variants.h"
#include "platform/com/com_object.h"
#include "platform/core/encrypt.h"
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

// "Tolvane::URL" takes the place of "URL" when a locator is opened (GetPrefixedProperties).
std::u16string_view WithoutPrefix(std::u16string_view name) {
  const size_t prefix = name.rfind(u"::");
  return prefix == name.npos ? name : name.substr(prefix + 2);
}

// The server of an address; of an address with several values all their servers, so that a
// credential for one of them is for none of the others.
String ServerOfAddress(IPropertySet* set, std::u16string_view address) {
  std::set<String> servers;
  PropertySetIterator all;
  Check(all.Load(set));
  for (size_t i = 0; i < all.Names().size(); ++i) {
    const BSTR name = all.Names()[i];
    if (CompareNoCase(WithoutPrefix(ViewOf(name)), address) != 0) continue;
    String value;
    GetPropertyAsString(set, name, &value);
    servers.insert(ServerOfUrl(value));
  }
  return Join(StringArray(servers.begin(), servers.end()), u"\n");
}

// The server that a credential is for; none for all other secrets.
std::optional<String> ServerOf(IPropertySet* set, std::u16string_view name) {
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
    if (CompareNoCase(WithoutPrefix(name), each.secret) == 0) {
      return ServerOfAddress(set, each.address);
    }
  }
  return std::nullopt;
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
    const std::optional<String> server = ServerOf(set, name);
    const std::u16string_view plain = ViewOfText(text.Get().bstrVal);
    Variant bytes;
    BString stored;
    HRESULT hr = server ? Encrypt::EncryptStringFor(*server, plain, bytes.Out())
                        : Encrypt::EncryptString(plain, bytes.Out());
    if (Succeeded(hr)) hr = VariantToDisplayText(&bytes.Get(), stored.Out());
    if (Succeeded(hr)) *value = StringToVariantChunked(stored);
    return hr;
  });
}

HRESULT DecryptSecrets(IPropertySet* set) {
  return ChangeSecrets(set, [set](const char16_t* name, const Variant& text, Variant* value) {
    String plain;
    if (Succeeded(Encrypt::DecryptString(text, &plain, ServerOf(set, name)))) {
      *value = Variant(plain);
    } else if (Encrypt::IsEncrypted(text)) {
      LocatorLog(
          "The property %s was encrypted by another user, for another server or by an earlier "
          "version: enter it anew.\n",
          name);
    } else {
      *value = text;
    }
    return S_OK;
  });
}

}  // namespace Vrel
