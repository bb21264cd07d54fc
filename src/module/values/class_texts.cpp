#include "module/values/class_texts.h"

#include "module/values/properties.h"
#include "platform/core/create.h"
#include "platform/data/arrays.h"
#include "platform/system/registry.h"

namespace Vrel {

HRESULT ClsidFromProgIdOrString(const char16_t* class_text, GUID* out) {
  if (Succeeded(CLSIDFromProgID(class_text, out))) return S_OK;
  const std::u16string_view text = ViewOf(class_text);
  if (const size_t dot = text.find(u'.'); dot != text.npos) {
    String key;
    for (uint32_t i = 0; RegEnumKeyEx(HKEY_CLASSES_ROOT, i, &key) == 0; ++i) {
      if (!key.starts_with(u"vrel")) continue;
      const size_t key_dot = key.find(u'.');
      if (key_dot == key.npos || CompareNoCase(key.substr(key_dot), text.substr(dot)) != 0)
        continue;
      if (Succeeded(CLSIDFromProgID(key.c_str(), out))) return S_OK;
    }
  }
  return CLSIDFromString(class_text, out);
}

HRESULT CreateObjectFromClassText(IPropertySet* set, const char16_t* name, bool create_objects,
                                  IArray** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  const PropertyValue property = GetPropertyVariant(set, name);
  if (Failed(property.status)) return property.status;
  ComPtr<IArray> list = NewArray();
  for (const String& text : property.texts) {
    GUID clsid;
    if (Failed(ClsidFromProgIdOrString(text.c_str(), &clsid))) continue;
    ComPtr<IUnknown> item;
    if (create_objects) {
      item = CreateObject<IUnknown>(clsid);
    } else {
      item = NewClassIdentifier(clsid);
    }
    if (!item) continue;
    if (HRESULT hr = list->Add(item.Get()); Failed(hr)) return hr;
  }
  *out = list.Detach();
  return S_OK;
}

}  // namespace Vrel
