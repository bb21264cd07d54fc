// Documents for tests, and what stands in them as plain values.
#ifndef TESTS_PLATFORM_XML_DOCUMENTS_H_
#define TESTS_PLATFORM_XML_DOCUMENTS_H_

#include <gtest/gtest.h>

#include <vector>

#include "platform/core/values.h"
#include "platform/xml/xml.h"

namespace Vrel {

using Document = ComPtr<IXMLDOMDocument>;
using Node = ComPtr<IXMLDOMNode>;

// The document that the text makes, or an empty holder.
inline Document FromText(const char16_t* text, bool keep_blanks = false) {
  Document document = NewXmlDocument();
  // Has to come before loadXML, because loading without it already drops the texts that are only
  // white space.
  if (keep_blanks) document->putPreserveWhiteSpace(VARIANT_TRUE);
  VARIANT_BOOL loaded = VARIANT_FALSE;
  // A text that is refused gives a success code too, and loaded alone tells the difference. So a
  // refusal is no failure of the test here, and callers can expect it.
  EXPECT_TRUE(Succeeded(document->loadXML(text, &loaded)));
  return loaded ? document : nullptr;
}
inline Document FromFile(const String& path) {
  Document document = NewXmlDocument();
  VARIANT_BOOL loaded = VARIANT_FALSE;
  EXPECT_TRUE(Succeeded(document->load(path.c_str(), &loaded)));
  return loaded ? document : nullptr;
}

// The first element that the path finds.
inline Node Find(IXMLDOMNode* from, const char16_t* xpath) {
  Node found;
  // A path that finds nothing answers S_FALSE and fails the test here, so this is for nodes that
  // must exist.
  EXPECT_EQ(S_OK, from->selectSingleNode(xpath, found.Out())) << ToUtf8(xpath);
  return found;
}
inline Node Top(const Document& document) { return Find(document.Get(), u"/*"); }

inline std::string TextOf(IXMLDOMNode* node) {
  BString text;
  EXPECT_EQ(S_OK, node->getText(text.Out()));
  return ToUtf8(text);
}
inline std::string NameOf(IXMLDOMNode* node) {
  BString name;
  EXPECT_EQ(S_OK, node->nodeName(name.Out()));
  return ToUtf8(name);
}
inline std::string AttributeOf(IXMLDOMNode* node, const char16_t* name) {
  BString text;
  // An attribute that is there but empty gives "", which must not look the same as a missing one.
  return node->getAttribute(name, text.Out()) == S_OK ? ToUtf8(text) : "(none)";
}
inline std::string MarkupOf(IXMLDOMNode* node) {
  BString markup;
  EXPECT_EQ(S_OK, node->getXml(markup.Out()));
  return ToUtf8(markup);
}

inline std::vector<Node> NodesOf(IXMLDOMNodeList* list) {
  std::vector<Node> nodes;
  // The index is the number of nodes gathered so far. After the items 0 to 2, item(3) ends the
  // loop, and length must then say 3.
  for (Node node; list->item(static_cast<int32_t>(nodes.size()), node.Out()) == S_OK;) {
    nodes.push_back(node);
  }
  int32_t length = -1;
  EXPECT_EQ(S_OK, list->length(&length));
  EXPECT_EQ(nodes.size(), static_cast<size_t>(length));
  return nodes;
}
// Elements by name, all other nodes by text.
inline std::vector<std::string> Shown(const std::vector<Node>& nodes) {
  std::vector<std::string> shown;
  for (const Node& node : nodes) {
    int32_t type = 0;
    node->nodeType(&type);
    // All texts share the name #text, so their content tells more. Attributes come out as their
    // values.
    shown.push_back(type == IXMLDOMNode::kElement ? NameOf(node.Get()) : TextOf(node.Get()));
  }
  return shown;
}
inline std::vector<std::string> Selected(IXMLDOMNode* from, const char16_t* xpath) {
  ComPtr<IXMLDOMNodeList> found;
  EXPECT_EQ(S_OK, from->selectNodes(xpath, found.Out())) << ToUtf8(xpath);
  // A selection that fails must not compare equal to one that finds nothing.
  return found ? Shown(NodesOf(found.Get())) : std::vector<std::string>{"(failed)"};
}
inline std::vector<std::string> ChildrenOf(IXMLDOMNode* parent) {
  std::vector<Node> nodes;
  Node node;
  for (HRESULT hr = parent->firstChild(node.Out()); hr == S_OK;) {
    nodes.push_back(node);
    // Asks the holder in the vector, since node itself is overwritten by the answer.
    hr = nodes.back()->nextSibling(node.Out());
  }
  return Shown(nodes);
}

}  // namespace Vrel

#endif  // TESTS_PLATFORM_XML_DOCUMENTS_H_
