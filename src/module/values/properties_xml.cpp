#include "module/values/properties_xml.h"

#include "module/values/properties.h"
#include "module/values/variants.h"
#include "module/xml/xml.h"
#include "platform/com/com_object.h"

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
ComPtr<IXMLDOMNode> AppendLine(IXMLDOMNode* parent, const char16_t* element, const char16_t* name,
                               const char16_t* text) {
  ComPtr<IXMLDOMNode> line;
  Check(AppendXmlText(parent, u"\n\t\t\t"));
  Check(CreateXmlElement(parent, element, line.Out(), text));
  if (name) Check(line->setAttribute(u"name", name));
  return line;
}

// A property, or without a name a value of a list.
void WriteValue(IXMLDOMNode* parent, const char16_t* name, const VARIANT& value) {
  if (value.vt == VT_UNKNOWN) return;
  const String text = value.vt != VT_BOOL  ? VariantToText(value)
                      : value.boolVal != 0 ? u"true"
                                           : u"false";
  const auto element = AppendLine(parent, name ? u"prop" : u"value", name, text.c_str());
  if (const char16_t* type = TypeName(value.vt)) Check(element->setAttribute(u"type", type));
}

void WriteList(IXMLDOMNode* parent, const char16_t* name, SAFEARRAY* array) {
  const uint32_t count = SafeArrayCount(array);
  ComPtr<IXMLDOMNode> list;
  if (count != 1) list = AppendLine(parent, u"prop_list", name, nullptr);
  for (uint32_t i = 0; i < count; ++i) {
    Variant value;
    Check(SafeArrayGetElement(array, i, value.Out()));
    if (list) {
      WriteValue(list.Get(), nullptr, value);
    } else {
      WriteValue(parent, name, value);
    }
  }
  if (list) Check(AppendXmlText(list.Get(), u"\n"));
}

}  // namespace

HRESULT WritePropertiesXml(IPropertySet* set, IXMLDOMNode* element) {
  return Guard([&] {
    PropertySetIterator all;
    Check(all.Load(set));
    // The texts between them lay out the lines.
    for (const char16_t* name : {u"prop", u"prop_list", u"#text"}) {
      Check(RemoveXmlChildElements(element, name));
    }
    for (size_t i = 0; i < all.Names().size(); ++i) {
      const VARIANT& value = all.Values()[i];
      if (value.vt & VT_ARRAY) {
        WriteList(element, all.Names()[i], value.parray);
      } else {
        WriteValue(element, all.Names()[i], value);
      }
    }
    return AppendXmlText(element, u"\n\t\t");
  });
}

}  // namespace Vrel
