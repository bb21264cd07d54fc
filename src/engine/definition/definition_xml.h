// Reading the elements of a locator definition.
//
//   String name = RequiredAttribute(element, u"name");
//   if (ComPtr<IXMLDOMNode> fields = FindUniqueChild(element, u"fields")) {
//     ForEachChild(fields.Get(), u"field", [&](IXMLDOMNode* field) { ReadField(field); });
//   }
//
// Names of elements and attributes count letter case; comments are passed over. A definition that
// cannot be read throws a StatusError; a line in the diagnostic log and the error information of the
// thread name the element.
#ifndef ENGINE_DEFINITION_DEFINITION_XML_H_
#define ENGINE_DEFINITION_DEFINITION_XML_H_

#include <optional>

#include "module/xml/xml.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/values.h"

namespace Vrel {

namespace LE {

// Throws `code`, and says why in the log and to the host, with the element, its name and its place.
[[noreturn]] void Refuse(IXMLDOMNode* element, const Sentence& why, HRESULT code = E_FAIL);
// Only tells the log, with the element, its name and its place.
void Doubt(IXMLDOMNode* element, const Sentence& why);

// ---- Children ----------------------------------------------------------------------------------

// The only child of that name, null when there is none; a second one is refused.
ComPtr<IXMLDOMNode> FindUniqueChild(IXMLDOMNode* node, const char16_t* name);
// The same, but null when there is a second one.
ComPtr<IXMLDOMNode> FindOnlyChild(IXMLDOMNode* node, const char16_t* name);
// The same, but refused when there is none.
ComPtr<IXMLDOMNode> RequiredChild(IXMLDOMNode* node, const char16_t* name);
// Refused without any child of that name.
void RequireChildren(IXMLDOMNode* node, const char16_t* name);
// The first child that is no comment; null when there is none.
ComPtr<IXMLDOMNode> FirstChild(IXMLDOMNode* node);

// Every child that is no comment: visit(child, name).
template <class Visit>
void ForEachChild(IXMLDOMNode* node, Visit&& visit) {
  for (ComPtr<IXMLDOMNode> child = FirstChild(node); child; Check(GetNextSiblingElement(&child))) {
    String name;
    Check(GetXmlNodeName(child.Get(), &name));
    visit(child.Get(), name);
  }
}
// Every child of that name: visit(child).
template <class Visit>
void ForEachChild(IXMLDOMNode* node, const char16_t* name, Visit&& visit) {
  ForEachChild(node, [&](IXMLDOMNode* child, const String& child_name) {
    if (child_name == name) visit(child);
  });
}

// The element locators/locator of a definition; refused when there is none or a second one.
ComPtr<IXMLDOMNode> FindLocatorElement(IXMLDOMNode* document);

// ---- Texts and attributes ----------------------------------------------------------------------

// Of an element its own text, without that of elements in it; of a text its value.
String ElementText(IXMLDOMNode* node);
StringArray ChildTexts(IXMLDOMNode* node, const char16_t* name);

std::optional<String> FindAttribute(IXMLDOMNode* element, const char16_t* name);
String Attribute(IXMLDOMNode* element, const char16_t* name);  // "" for a missing one
String RequiredAttribute(IXMLDOMNode* element, const char16_t* name);
// A missing one leaves the value as it is; one that does not convert is refused.
void ReadAttribute(IXMLDOMNode* element, const char16_t* name, bool* value);
void ReadAttribute(IXMLDOMNode* element, const char16_t* name, int32_t* value);
// `missing` for one that is not there or is no number.
double NumberAttribute(IXMLDOMNode* element, const char16_t* name, double missing);

}  // namespace LE

}  // namespace Vrel

#endif  // ENGINE_DEFINITION_DEFINITION_XML_H_
