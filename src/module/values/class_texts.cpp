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
  return GuardOut(out, [&] {
    const PropertyValue property = GetPropertyVariant(set, name);
    Check(property.status);
    const ComPtr<IArray> list = NewArray();
    for (const String& text : property.texts) {
      GUID clsid;
      if (Failed(ClsidFromProgIdOrString(text.c_str(), &clsid))) continue;
      const ComPtr<IUnknown> item = create_objects ? CreateObject<IUnknown>(clsid)
                                                   : ComPtr<IUnknown>(NewClassIdentifier(clsid));
      if (item) Check(list->Add(item.Get()));
    }
    return list.CopyTo(out);
  });
}

}  // namespace Vrel
