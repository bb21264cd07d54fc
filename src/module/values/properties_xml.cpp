#include "module/values/properties_xml.h"

#include "module/values/properties.h"
#include "module/values/variants.h"
#include "module/xml/xml.h"

namespace Vrel {

namespace {

const char16_t* TypeName(uint16_t kind) {
  switch (kind) {
    case VT_I2:
    case VT_I4:
    case VT_UI2:
    case VT_UI4:
      return u"Int";
    case VT_I8:
    case VT_UI8:
      return u"long";
    case VT_R4:
    case VT_R8:
      return u"float";
    case VT_DATE:
      return u"dateTime";
    case VT_BOOL:
      return u"Boolean";
    default:
      return nullptr;
  }
}

// Each property stands on a line of its own.
HRESULT AppendLine(IXMLDOMNode* parent, const char16_t* element, const char16_t* name,
                   const char16_t* text, IXMLDOMNode** out) {
  HRESULT hr = AppendXmlText(parent, u"\n\t\t\t");
  if (Succeeded(hr)) hr = CreateXmlElement(parent, element, out, text);
  if (Succeeded(hr) && name) hr = (*out)->setAttribute(u"name", name);
  return hr;
}

// A property, or without a name a value of a list.
HRESULT WriteValue(IXMLDOMNode* parent, const char16_t* name, const VARIANT& value) {
  if (value.vt == VT_UNKNOWN) return S_OK;
  const String text = value.vt != VT_BOOL  ? VariantToText(value)
                      : value.boolVal != 0 ? u"true"
                                           : u"false";
  ComPtr<IXMLDOMNode> element;
  HRESULT hr = AppendLine(parent, name ? u"prop" : u"value", name, text.c_str(), element.Out());
  const char16_t* type = TypeName(value.vt);
  return Succeeded(hr) && type ? element->setAttribute(u"type", type) : hr;
}

HRESULT WriteList(IXMLDOMNode* parent, const char16_t* name, SAFEARRAY* array) {
  const uint32_t count = SafeArrayCount(array);
  ComPtr<IXMLDOMNode> list;
  if (count != 1) {
    HRESULT hr = AppendLine(parent, u"prop_list", name, nullptr, list.Out());
    if (Failed(hr)) return hr;
  }
  for (uint32_t i = 0; i < count; ++i) {
    Variant value;
    HRESULT hr = SafeArrayGetElement(array, i, value.Out());
    if (Succeeded(hr)) {
      hr = list ? WriteValue(list.Get(), nullptr, value) : WriteValue(parent, name, value);
    }
    if (Failed(hr)) return hr;
  }
  return list ? AppendXmlText(list.Get(), u"\n") : S_OK;
}

}  // namespace

HRESULT WritePropertiesXml(IPropertySet* set, IXMLDOMNode* element) {
  PropertySetIterator all;
  if (HRESULT hr = all.Load(set); Failed(hr)) return hr;
  // The texts between them lay out the lines.
  for (const char16_t* name : {u"prop", u"prop_list", u"#text"}) {
    if (HRESULT hr = RemoveXmlChildElements(element, name); Failed(hr)) return hr;
  }
  for (size_t i = 0; i < all.Names().size(); ++i) {
    const VARIANT& value = all.Values()[i];
    const HRESULT hr = value.vt & VT_ARRAY ? WriteList(element, all.Names()[i], value.parray)
                                           : WriteValue(element, all.Names()[i], value);
    if (Failed(hr)) return hr;
  }
  return AppendXmlText(element, u"\n\t\t");
}

}  // namespace Vrel
