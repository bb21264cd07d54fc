// A definition as the compiler walks it: its elements and texts in plain memory, each with its
// place in the document.
//
//   DefinitionTree tree(document);
//   const Element* locator = Child(Child(tree.top(), u"locators"), u"locator");
//   for (const Element* input : ChildrenOf(locator, {u"inputs"}, {u"input", u"default_input"})) …
//
// What is missing is null, empty or the default, never a failure.
#ifndef STYLES_COMPILER_DEFINITION_ELEMENT_H_
#define STYLES_COMPILER_DEFINITION_ELEMENT_H_

#include <deque>
#include <optional>
#include <vector>

#include "platform/core/text.h"
#include "platform/xml/xml.h"

namespace Vrel {

struct Element {
  bool IsText() const { return name.front() == u'#'; }

  String name;  // "#text" for a text
  ComPtr<IXMLDOMNode> node;
  const Element* parent = nullptr;
  // How many elements end before this one begins. It identifies elements without a name.
  size_t preceding = 0;
  std::vector<const Element*> children;  // elements and texts, without remarks
};
using Elements = std::vector<const Element*>;

class DefinitionTree {
 public:
  explicit DefinitionTree(IXMLDOMNode* document);            // throws a StatusError
  const Element* top() const { return &elements_.front(); }  // the document itself
  // Every element of one of the names, wherever it stands.
  Elements FindAll(std::initializer_list<std::u16string_view> names) const;

 private:
  void Read(Element* element, size_t depth);

  std::deque<Element> elements_;  // in the order of the document
  size_t element_count_ = 0;
};

// ---- Children ----------------------------------------------------------------------------------

// The first child of one of the names. A null element has no children.
const Element* Child(const Element* element, std::initializer_list<std::u16string_view> names);
inline const Element* Child(const Element* element, std::u16string_view name) {
  return Child(element, {name});
}
Elements Children(const Element* element, std::initializer_list<std::u16string_view> names);
// The children of all children of a name, in the order of the document.
Elements Grandchildren(const Element* element, std::u16string_view name,
                       std::initializer_list<std::u16string_view> names);

// ---- Texts and attributes ----------------------------------------------------------------------

String TextOf(const Element* element);  // includes the text of inner elements, untrimmed
String TrimmedText(const Element* element);
String OwnText(const Element* element);  // only its first text node

std::optional<String> FindAttribute(const Element* element, const char16_t* name);
String Attribute(const Element* element, const char16_t* name);
// An empty one is none.
std::optional<double> NumberAttribute(const Element* element, const char16_t* name);
// "true", in any letter case and with white space around it.
bool IsTrue(std::u16string_view text);
bool FlagAttribute(const Element* element, const char16_t* name, bool absent = false);
bool IsWord(std::u16string_view text, std::u16string_view word);  // the same for another word

}  // namespace Vrel

#endif  // STYLES_COMPILER_DEFINITION_ELEMENT_H_
