// A libxml2 document with all nodes that were made for it or taken out of it.
//
// A node is freed with its tree and never earlier, so whoever holds the tree may hold any of its
// nodes.
#ifndef PLATFORM_XML_XML_TREE_H_
#define PLATFORM_XML_XML_TREE_H_

#include <libxml/tree.h>

#include <memory>
#include <new>
#include <string>
#include <string_view>
#include <unordered_set>

#include "platform/core/text.h"
#include "platform/system/privacy.h"
#include "platform/xml/xml.h"

namespace Vrel {

class XmlTree {
 public:
  XmlTree();                           // an empty document
  explicit XmlTree(xmlDoc* document);  // takes it over
  ~XmlTree();
  XmlTree(const XmlTree&) = delete;
  XmlTree& operator=(const XmlTree&) = delete;

  // Null when the bytes are no XML that may be loaded; `fault` then says what is wrong, and where.
  // Encoding: byte-order mark, else UTF-16 seen by its first bytes, else as declared, else UTF-8.
  static std::shared_ptr<XmlTree> Parse(std::string_view bytes, bool keep_blanks,
                                        XmlFault* fault = nullptr);
  // The same from UTF-8, whatever the text declares.
  static std::shared_ptr<XmlTree> ParseUtf8(std::string_view text, bool keep_blanks,
                                            XmlFault* fault = nullptr);
  // A copy of the element, or of the whole document, in a tree of its own.
  std::shared_ptr<XmlTree> Copy(xmlNode* node, xmlNode** copy) const;

  xmlDoc* Document() const { return document_; }
  xmlNode* Top() const { return reinterpret_cast<xmlNode*>(document_); }

  // Takes over a new node.
  xmlNode* AddLoose(xmlNode* node);
  // Out of its parent; it stays whole.
  void Detach(xmlNode* node);
  // Detaches what a tree that was parsed without keep_blanks would not have.
  void DropBlanks();
  // Into a parent of this tree, before one of its children or at the end, from wherever in this
  // tree it is.
  void Insert(xmlNode* parent, xmlNode* node, xmlNode* before);

  String url;  // absolute path of the file, or empty
  NamedBy by;  // who answers for what stands in the file

 private:
  xmlDoc* document_;
  std::unordered_set<xmlNode*> loose_;  // without a parent
};

// ---- Texts of libxml2 --------------------------------------------------------------------------

// The node behind it in document order, of `top` and what is below; null at the end.
inline xmlNode* NextNode(xmlNode* node, const xmlNode* top) {
  if (node->children) return node->children;
  while (node != top && !node->next) node = node->parent;
  return node == top ? nullptr : node->next;
}

// What a function of libxml2 made; its only reason for null is memory.
template <class T>
T* Made(T* made) {
  if (!made) throw std::bad_alloc();
  return made;
}
inline const xmlChar* XmlChars(const std::string& text) {
  return reinterpret_cast<const xmlChar*>(text.c_str());
}
inline std::string_view ViewOf(const xmlChar* text) {
  return text ? reinterpret_cast<const char*>(text) : std::string_view();
}
// Whether an element or attribute may be called so.
bool IsXmlName(const std::string& text);
// As UTF-8, with U+FFFD for each character that XML cannot hold.
std::string ToXmlText(std::u16string_view text);
// Appends the markup of a node.
void AppendMarkup(xmlNode* node, std::string* out);

}  // namespace Vrel

#endif  // PLATFORM_XML_XML_TREE_H_
