// Property lists of a definition: the settings of a locator, the initial properties of a method.
//
//   <properties>
//     <prop name="SideOffset" type="float">10</prop>
//     <prop_list name="Types"><value>St</value><value>Ave</value></prop_list>
//   </properties>
//
// A type is one of the names below, exactly as written; without one the value is a text. Numbers
// have a decimal point whatever the locale.
#ifndef ENGINE_DEFINITION_PROPERTY_LIST_H_
#define ENGINE_DEFINITION_PROPERTY_LIST_H_

#include <optional>

#include "platform/core/values.h"

namespace Vrel {

struct IPropertySet;
struct IXMLDOMNode;

namespace LE {

// "string", "Int", "Boolean", "dateTime", "float", "oid", "uuid", "geometry", "long": the kind of
// their values, and the type of a field that holds them.
std::optional<uint16_t> TypeNameToVarType(std::u16string_view type);
// "Boolean" and "long" have none.
std::optional<int32_t> FieldTypeFromName(std::u16string_view type);
// The reverse: "string" for types without a name of their own.
const char16_t* FieldTypeName(int32_t field_type);

// The text of the element as its attribute `type` says; an unknown one means a text. Throws a
// StatusError when it does not convert.
Variant ReadTypedXmlValue(IXMLDOMNode* element);

// Adds the properties of the child `name` of `parent` to the set. No such child: nothing. Throws a
// StatusError for a second one and for an entry without a name; what stands before it is then set.
void ReadPropertyList(IXMLDOMNode* parent, const char16_t* name, IPropertySet* target);

// Writes all properties in place of those that the element holds. Objects are left out; a list of one
// element is written as that element. Throws a StatusError.
void WritePropertyList(IPropertySet* set, IXMLDOMNode* element);

// A new set with all own properties and the inherited ones that they do not replace. Names differ by more than letter
// case. Throws a StatusError.
ComPtr<IPropertySet> MergeProperties(IPropertySet* own, IPropertySet* inherited);

}  // namespace LE

}  // namespace Vrel

#endif  // ENGINE_DEFINITION_PROPERTY_LIST_H_
