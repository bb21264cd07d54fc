#include "engine/definition/property_list.h"

#include "engine/definition/definition_xml.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "platform/data/fields.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace LE {

namespace {

struct TypeName {
  const char16_t* name;
  uint16_t kind;
  std::optional<int32_t> field_type;
};
constexpr TypeName kTypeNames[] = {
    {u"string", VT_BSTR, kFieldText},
    {u"Int", VT_I4, kFieldInt32},
    {u"Boolean", VT_BOOL, std::nullopt},
    {u"dateTime", VT_DATE, kFieldDate},
    {u"float", VT_R8, kFieldDouble},
    {u"oid", VT_I4, kFieldInt32},  // a number that no table assigns
    {u"uuid", VT_BSTR, kFieldIdentifierText},
    {u"geometry", VT_UNKNOWN, kFieldGeometry},
    {u"long", VT_I8, std::nullopt},
};

const TypeName* FindType(std::u16string_view name) {
  for (const TypeName& type : kTypeNames) {
    if (type.name == name) return &type;
  }
  return nullptr;
}

}  // namespace

std::optional<uint16_t> TypeNameToVarType(std::u16string_view type) {
  const TypeName* found = FindType(type);
  return found ? std::optional(found->kind) : std::nullopt;
}

std::optional<int32_t> FieldTypeFromName(std::u16string_view type) {
  const TypeName* found = FindType(type);
  return found ? found->field_type : std::nullopt;
}

const char16_t* FieldTypeName(int32_t field_type) {
  if (field_type == kFieldIdentifier) return u"oid";
  for (const TypeName& type : kTypeNames) {
    if (type.field_type == field_type) return type.name;
  }
  return u"string";
}

Variant ReadTypedXmlValue(IXMLDOMNode* element) {
  const uint16_t kind = TypeNameToVarType(Attribute(element, u"type")).value_or(VT_BSTR);
  Variant value(ElementText(element));
  if (kind == VT_BSTR) return value;
  Variant converted;
  const HRESULT hr = VariantChangeType(converted.Out(), &value.Get(), kind);
  if (Failed(hr)) Refuse(element, {u"is not of its type: %s", ElementText(element)}, hr);
  return converted;
}

void ReadPropertyList(IXMLDOMNode* parent, const char16_t* name, IPropertySet* target) {
  if (!target) throw StatusError{E_INVALIDARG};
  ForEachChild(FindUniqueChild(parent, name).Get(), [&](IXMLDOMNode* child, const String& kind) {
    if (kind != u"prop" && kind != u"prop_list") return;
    const String property = RequiredAttribute(child, u"name");
    if (IsDeniedOverride(property)) return;
    if (kind == u"prop") {
      Check(target->SetProperty(property.c_str(), ReadTypedXmlValue(child)));
    } else {
      StringArray texts;
      ForEachChild(child, u"value", [&](IXMLDOMNode* value) {
        texts.push_back(VariantToText(ReadTypedXmlValue(value)));
      });
      Check(target->SetProperty(property.c_str(), StringArrayToSafeArray(texts)));
    }
  });
}

ComPtr<IPropertySet> MergeProperties(IPropertySet* own, IPropertySet* inherited) {
  ComPtr<IPropertySet> merged;
  Check(CopyPropertySet(inherited, merged.Out()));
  PropertySetIterator all;
  Check(all.Load(own));
  for (size_t i = 0; i < all.Names().size(); ++i) {
    Check(merged->SetProperty(all.Names()[i], all.Values()[i]));
  }
  return merged;
}

// ---- Writing -----------------------------------------------------------------------------------

namespace {

// Null for texts, and for what is read back as one.
const char16_t* TypeNameOf(uint16_t kind) {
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
  if (const char16_t* type = TypeNameOf(value.vt)) Check(element->setAttribute(u"type", type));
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

void WritePropertyList(IPropertySet* set, IXMLDOMNode* element) {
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
  Check(AppendXmlText(element, u"\n\t\t"));
}

}  // namespace LE

}  // namespace Vrel
