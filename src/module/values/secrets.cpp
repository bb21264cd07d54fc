#include "module/values/secrets.h"

#include "module/diag/locator_log.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "platform/core/encrypt.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace {

// Replaces each secret that holds a text by what `change` makes of it; a failure ends the walk.
template <class Change>
HRESULT ChangeSecrets(IPropertySet* set, Change&& change) {
  PropertySetIterator all;
  if (HRESULT hr = all.Load(set); Failed(hr)) return hr;
  for (size_t i = 0; i < all.Names().size(); ++i) {
    const BSTR name = all.Names()[i];
    String text;
    if (!IsSecret(ViewOf(name)) || Failed(VariantToString(all.Values()[i], &text)) ||
        text.empty()) {
      continue;
    }
    Variant value = all.Values()[i];
    HRESULT hr = change(name, Variant(text), &value);
    if (Succeeded(hr)) hr = set->SetProperty(name, value);
    if (Failed(hr)) return hr;
  }
  return S_OK;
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
  return ChangeSecrets(set, [](const char16_t*, const Variant& text, Variant* value) {
    if (Encrypt::IsEncrypted(text)) return S_OK;
    Variant bytes;
    BString stored;
    HRESULT hr = Encrypt::EncryptString(ViewOfText(text.Get().bstrVal), bytes.Out());
    if (Succeeded(hr)) hr = VariantToDisplayText(&bytes.Get(), stored.Out());
    if (Succeeded(hr)) *value = StringToVariantChunked(stored);
    return hr;
  });
}

HRESULT DecryptSecrets(IPropertySet* set) {
  return ChangeSecrets(set, [](const char16_t* name, const Variant& text, Variant* value) {
    String plain;
    if (Succeeded(Encrypt::DecryptString(text, &plain))) {
      *value = Variant(plain);
    } else if (Encrypt::IsEncrypted(text)) {
      LocatorLog("The property %s was encrypted by another user: enter it anew.\n", name);
    } else {
      *value = text;
    }
    return S_OK;
  });
}

}  // namespace Vrel
