// The properties of a locator definition:
//
//   <properties>
//     <prop name="MinimumMatchScore" type="Int">85</prop>
//     <prop_list name="Languages">
//       <value>de</value>
//       <value>fr</value>
//     </prop_list>
//   </properties>
#ifndef MODULE_VALUES_PROPERTIES_XML_H_
#define MODULE_VALUES_PROPERTIES_XML_H_

#include "platform/com/com.h"

namespace Vrel {

struct IPropertySet;
struct IXMLDOMNode;

// Writes all properties in place of those that the element holds. Objects are left out; a list of
// one element is written as that element. Types are "Int", "long", "float", "dateTime" and
// "Boolean"; texts and all others have none.
HRESULT WritePropertiesXml(IPropertySet* set, IXMLDOMNode* element);

}  // namespace Vrel

#endif  // MODULE_VALUES_PROPERTIES_XML_H_
