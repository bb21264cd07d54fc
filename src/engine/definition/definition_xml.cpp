#include "engine/definition/definition_xml.h"

#include "module/diag/locator_log.h"
#include "platform/core/values.h"

namespace Vrel {

namespace LE {

namespace {

// "locators/locator/mapping_schemas/mapping_schema(two_sides)".
String PlaceOf(IXMLDOMNode* element) {
  String place;
  for (ComPtr<IXMLDOMNode> node(element); node;) {
    int32_t type = 0;
    if (Failed(node->nodeType(&type)) || type == IXMLDOMNode::kDocument) break;
    BString step, name;
    node->nodeName(step.Out());
    String text = Excerpt(step.View());
    for (const char16_t* key : {u"name", u"ref", u"base_ref"}) {
      if (node->getAttribute(key, name.Out()) != S_OK) continue;
      text += u"(" + Excerpt(name.View()) + u")";
      break;
    }
    place = place.empty() ? text : text + u"/" + place;
    ComPtr<IXMLDOMNode> parent;
    node->parentNode(parent.Out());
    node = std::move(parent);
  }
  return place;
}

String Describe(IXMLDOMNode* element, const Sentence& why) {
  const String place = element ? PlaceOf(element) + u": " : String();
  return u"Locator definition: " + place + String(why);
}

}  // namespace

void Refuse(IXMLDOMNode* element, const Sentence& why, HRESULT code) {
  const String text = Describe(element, why);
  LocatorLog("%s\n", text);
  throw StatusError{FailWith(code, Sentence(text + u"."))};
}

void Doubt(IXMLDOMNode* element, const Sentence& why) {
  LocatorLog("%s\n", Describe(element, why));
}

// ---- Children ----------------------------------------------------------------------------------

ComPtr<IXMLDOMNode> FindUniqueChild(IXMLDOMNode* node, const char16_t* name) {
  ComPtr<IXMLDOMNode> child;
  const HRESULT hr = FindChildElement(node, name, child.Out());
  if (Failed(hr)) Refuse(node, {u"holds more than one %s", name}, hr);
  return child;
}

ComPtr<IXMLDOMNode> FindOnlyChild(IXMLDOMNode* node, const char16_t* name) {
  ComPtr<IXMLDOMNode> child;
  return Try([&] { return FindChildElement(node, name, child.Out()); }) ? child : nullptr;
}

ComPtr<IXMLDOMNode> RequiredChild(IXMLDOMNode* node, const char16_t* name) {
  ComPtr<IXMLDOMNode> child = FindUniqueChild(node, name);
  if (!child) Refuse(node, {u"has no %s", name});
  return child;
}

void RequireChildren(IXMLDOMNode* node, const char16_t* name) {
  ComPtr<IXMLDOMNode> child;
  Check(FindChildElement(node, name, child.Out(), /*unique=*/false));
  if (!child) Refuse(node, {u"has no %s", name});
}

ComPtr<IXMLDOMNode> FirstChild(IXMLDOMNode* node) {
  auto child = node ? FirstXmlChild(node) : nullptr;
  int32_t type = 0;
  if (child) Check(child->nodeType(&type));
  if (type == IXMLDOMNode::kComment) Check(GetNextSiblingElement(&child));
  return child;
}

ComPtr<IXMLDOMNode> FindLocatorElement(IXMLDOMNode* document) {
  ComPtr<IXMLDOMNode> list, locator;
  if (document) list = FindUniqueChild(document, u"locators");
  if (list) locator = FindUniqueChild(list.Get(), u"locator");
  if (!locator) Refuse(document, u"has no locators/locator");
  return locator;
}

// ---- Texts and attributes ----------------------------------------------------------------------

String ElementText(IXMLDOMNode* node) {
  String text;
  Check(GetXmlElementText(node, &text));
  return text;
}

StringArray ChildTexts(IXMLDOMNode* node, const char16_t* name) {
  StringArray texts;
  ForEachChild(node, name, [&](IXMLDOMNode* child) { texts.push_back(ElementText(child)); });
  return texts;
}

std::optional<String> FindAttribute(IXMLDOMNode* element, const char16_t* name) {
  BString text;
  const HRESULT hr = element->getAttribute(name, text.Out());
  Check(hr);
  if (hr != S_OK) return std::nullopt;
  return text.Str();
}

String Attribute(IXMLDOMNode* element, const char16_t* name) {
  return FindAttribute(element, name).value_or(String());
}

String RequiredAttribute(IXMLDOMNode* element, const char16_t* name) {
  std::optional<String> text = FindAttribute(element, name);
  if (!text) Refuse(element, {u"has no attribute %s", name});
  return *std::move(text);
}

void ReadAttribute(IXMLDOMNode* element, const char16_t* name, bool* value) {
  const HRESULT hr = GetXmlAttributeBool(element, name, value);
  if (Failed(hr)) Refuse(element, {u"is neither true nor false: attribute %s", name}, hr);
}

void ReadAttribute(IXMLDOMNode* element, const char16_t* name, int32_t* value) {
  int32_t number = 0;
  const HRESULT hr = GetXmlAttributeInt(element, name, &number);
  if (Failed(hr)) Refuse(element, {u"is no number: attribute %s", name}, hr);
  if (hr == S_OK) *value = number;
}

double NumberAttribute(IXMLDOMNode* element, const char16_t* name, double missing) {
  const std::optional<String> text = FindAttribute(element, name);
  if (!text) return missing;
  const Variant value(*text);
  Variant number;
  if (Failed(VariantChangeType(number.Out(), &value.Get(), VT_R8))) return missing;
  return number.Get().dblVal;
}

}  // namespace LE

}  // namespace Vrel
