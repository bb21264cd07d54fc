/*
 * Copies an XML document into a flat deque of elements and texts, linked by parent and child
 * pointers, and looks things up in it. Read fills the deque by recursion, each parent before its
 * children. The links rely on the deque: growing at its end leaves the existing elements where
 * they are, which a vector would not. The lookup functions accept a null element, so their calls
 * can be nested without checks between them.
 */
#include "styles/compiler/definition_element.h"

#include <algorithm>

#include "engine/definition/definition_xml.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"

namespace Vrel {

namespace {

bool IsOneOf(const String& name, std::initializer_list<std::u16string_view> names) {
  return std::ranges::find(names, std::u16string_view(name)) != names.end();
}

}  // namespace

DefinitionTree::DefinitionTree(IXMLDOMNode* document) {
  Element& top = elements_.emplace_back();
  top.name = u"#document";
  top.node = ComPtr(document);
  // The document node itself is not counted as an element, so its children start at depth 0.
  Read(&top, 0);
}

// `depth` counts the elements that hold the children.
void DefinitionTree::Read(Element* element, size_t depth) {
  for (auto node = FirstXmlChild(element->node.Get()); node; node = NextXmlSibling(node.Get())) {
    int32_t type = 0;
    Check(node->nodeType(&type));
    const bool is_element = type == IXMLDOMNode::kElement;
    if (is_element || type == IXMLDOMNode::kText || type == IXMLDOMNode::kCharacterData) {
      Element& child = elements_.emplace_back();
      BString name;
      if (is_element) Check(node->nodeName(name.Out()));
      child.name = is_element ? name.Str() : u"#text";
      child.node = node;
      child.parent = element;
      // Elements begun so far, less those still open, are those that have ended. In
      // <a><b/><c/></a>, b gets 1 - 1 = 0 and c gets 2 - 1 = 1. Texts get a number too but do not
      // raise the count.
      child.preceding = element_count_ - depth;
      element->children.push_back(&child);
      if (is_element) {
        // Counted after its own `preceding` is set but before its children are read, because they
        // subtract it again through depth + 1.
        ++element_count_;
        Read(&child, depth + 1);
      }
    }
  }
}

Elements DefinitionTree::FindAll(std::initializer_list<std::u16string_view> names) const {
  Elements found;
  for (const Element& element : elements_) {
    if (IsOneOf(element.name, names)) found.push_back(&element);
  }
  return found;
}

// ---- Children ----------------------------------------------------------------------------------

const Element* Child(const Element* element, std::initializer_list<std::u16string_view> names) {
  if (!element) return nullptr;
  const auto found = std::ranges::find_if(
      element->children, [&](const Element* child) { return IsOneOf(child->name, names); });
  return found == element->children.end() ? nullptr : *found;
}

Elements Children(const Element* element, std::initializer_list<std::u16string_view> names) {
  Elements found;
  if (!element) return found;
  std::ranges::copy_if(element->children, std::back_inserter(found),
                       [&](const Element* child) { return IsOneOf(child->name, names); });
  return found;
}

Elements Grandchildren(const Element* element, std::u16string_view name,
                       std::initializer_list<std::u16string_view> names) {
  Elements found;
  for (const Element* child : Children(element, {name})) {
    const Elements more = Children(child, names);
    found.insert(found.end(), more.begin(), more.end());
  }
  return found;
}

// ---- Texts and attributes ----------------------------------------------------------------------

String TextOf(const Element* element) {
  BString text;
  if (element) Check(element->node->getText(text.Out()));
  return text.Str();
}

String TrimmedText(const Element* element) { return String(Trim(TextOf(element))); }

String OwnText(const Element* element) { return TextOf(Child(element, u"#text")); }

std::optional<String> FindAttribute(const Element* element, const char16_t* name) {
  if (!element || element->IsText()) return std::nullopt;
  return LE::FindAttribute(element->node.Get(), name);
}

// A missing attribute and an empty one look the same here; FindAttribute keeps them apart.
String Attribute(const Element* element, const char16_t* name) {
  return FindAttribute(element, name).value_or(String());
}

std::optional<double> NumberAttribute(const Element* element, const char16_t* name) {
  const String text = Attribute(element, name);
  if (text.empty()) return std::nullopt;
  return ToNumber<double>(text);
}

// Only `text` is trimmed; `word` has to come without white space around it.
bool IsWord(std::u16string_view text, std::u16string_view word) {
  return CompareNoCase(Trim(text), word) == 0;
}

bool IsTrue(std::u16string_view text) { return IsWord(text, u"true"); }

bool FlagAttribute(const Element* element, const char16_t* name, bool absent) {
  const String text = Attribute(element, name);
  // `absent` stands in only for a missing or empty attribute. Any other text than "true", even a
  // single blank, gives false although `absent` may be true.
  return text.empty() ? absent : IsTrue(text);
}

}  // namespace Vrel
