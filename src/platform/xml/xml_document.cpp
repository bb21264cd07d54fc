// XML documents and their nodes as objects, over the trees of libxml2.
#include <libxml/parser.h>

#include <vector>

#include "platform/com/class_table.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/path.h"
#include "platform/core/values.h"
#include "platform/system/files.h"
#include "platform/system/privacy.h"
#include "platform/xml/xml.h"
#include "platform/xml/xml_schema.h"
#include "platform/xml/xml_tree.h"
#include "platform/xml/xpath.h"

namespace Vrel {

namespace {

using Tree = std::shared_ptr<XmlTree>;

// Declared ahead because lists and nodes hand out objects whose classes are defined further down.
HRESULT HandOutNode(const Tree& tree, xmlNode* node, IXMLDOMNode** out);
HRESULT HandOutDocument(const Tree& tree, IXMLDOMDocument** out);

// ---- Names and texts ---------------------------------------------------------------------------

// Whether a name with this prefix is written as `wanted`. Definitions are read by some ten thousand
// such questions, so a name is converted only when it is not ASCII.
bool IsWritten(const xmlChar* prefix, const xmlChar* name, std::u16string_view wanted) {
  // A prefixed name is compared in two halves around the first colon of `wanted`. For prefix "xs",
  // name "element" and wanted "xs:element" the colon is at 2, and both halves must match. Without
  // a colon in `wanted` a prefixed name cannot match.
  if (prefix) {
    const size_t colon = wanted.find(u':');
    return colon != wanted.npos && IsWritten(nullptr, prefix, wanted.substr(0, colon)) &&
           IsWritten(nullptr, name, wanted.substr(colon + 1));
  }
  // Compares unit by unit without converting. The count serves both texts, as an ASCII character
  // is one byte in UTF-8 and one unit in UTF-16.
  size_t same = 0;
  while (same < wanted.size() && wanted[same] < 0x80 && wanted[same] == name[same]) ++same;
  // The name has to end here too, or "type" would match "typeName".
  if (same == wanted.size()) return name[same] == 0;
  // A stop at an ASCII unit is a plain difference. Only a stop at a wider unit needs the rest
  // converted to UTF-8 and compared.
  return wanted[same] >= 0x80 && ViewOf(name + same) == ToUtf8(wanted.substr(same));
}

// Looks for the name as written, prefix included, and not for the address of its namespace. Null
// when the element has no such attribute.
xmlAttr* FindAttribute(const xmlNode* element, std::u16string_view name) {
  xmlAttr* each = element->properties;
  while (each && !IsWritten(each->ns ? each->ns->prefix : nullptr, each->name, name)) {
    each = each->next;
  }
  return each;
}

// Loading takes declarations of namespaces out of the attributes.
xmlNs* FindDeclaration(const xmlNode* element, std::u16string_view name) {
  // Spares the walk over the declarations for nearly all names that are not "xmlns" or "xmlns:…".
  if (!name.starts_with(u"xmlns")) return nullptr;
  const xmlChar* xmlns = reinterpret_cast<const xmlChar*>("xmlns");
  xmlNs* each = element->nsDef;
  // The default declaration has no prefix and is written "xmlns". One for "xs" is compared as
  // prefix "xmlns" with name "xs", so "xmlns:xs" finds it.
  while (each && !(each->prefix ? IsWritten(xmlns, each->prefix, name) : name == u"xmlns")) {
    each = each->next;
  }
  return each;
}

// Nearly all texts are ASCII and need no other copy.
HRESULT HandOutUtf8(std::string_view text, BSTR* out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  // Collects the bits of all bytes, so one test afterwards tells whether a byte of 0x80 or more
  // was among them. "abc" gives 0x61 | 0x62 | 0x63 = 0x63, which is ASCII.
  uint8_t all = 0;
  for (const char byte : text) all |= static_cast<uint8_t>(byte);
  // A text longer than 32 bits can count also goes this way, since the cast of the size below
  // would cut it.
  if (all >= 0x80 || text.size() > UINT32_MAX) return HandOut(ToWide(text), out);
  *out = SysAllocStringLen(nullptr, static_cast<uint32_t>(text.size()));
  if (!*out) return E_OUTOFMEMORY;
  // For ASCII each byte widens to exactly one unit, so the length allocated from the byte count
  // fits.
  std::copy(text.begin(), text.end(), *out);
  return S_OK;
}

HRESULT HandOutName(const xmlNode* node, BSTR* out) {
  switch (node->type) {
    case XML_ELEMENT_NODE:
    case XML_ATTRIBUTE_NODE:
      // Without a prefix the plain name at the end is the answer. With prefix "xs" and name
      // "element" it is "xs:element".
      if (!node->ns || !node->ns->prefix) break;
      return HandOutUtf8(
          std::string(ViewOf(node->ns->prefix)).append(":").append(ViewOf(node->name)), out);
    case XML_TEXT_NODE:
      return HandOut(u"#text", out);
    case XML_CDATA_SECTION_NODE:
      return HandOut(u"#cdata-section", out);
    case XML_COMMENT_NODE:
      return HandOut(u"#comment", out);
    // An xmlDoc shares just its leading fields with xmlNode and has no `ns` among them, so a
    // document must not reach the code that reads `ns`.
    case XML_DOCUMENT_NODE:
      return HandOut(u"#document", out);
    default:
      break;
  }
  return HandOutUtf8(ViewOf(node->name), out);
}

bool IsText(const xmlNode* node) {
  return node->type == XML_TEXT_NODE || node->type == XML_CDATA_SECTION_NODE;
}

HRESULT HandOutText(xmlNode* node, BSTR* out) {
  // These types keep their text in `content`. The text of an attribute hangs in its children, and
  // an xmlAttr has no `content` to read.
  if (IsText(node) || node->type == XML_COMMENT_NODE || node->type == XML_PI_NODE) {
    return HandOutUtf8(ViewOf(node->content), out);
  }
  // Nearly all that is asked for: an attribute, or an element with one text.
  const xmlNode* only = node->children;
  // An element without children has an empty text, which is a success and not S_FALSE.
  if (!only) return HandOutUtf8({}, out);
  if (!only->next && IsText(only)) return HandOutUtf8(ViewOf(only->content), out);
  // Joins the texts of all descendants: <a>x<b>y</b></a> gives "xy". libxml2 allocates the result
  // for the caller, who has to release it with xmlFree.
  const std::unique_ptr<xmlChar, decltype(xmlFree)> joined(xmlNodeGetContent(node), xmlFree);
  return HandOutUtf8(ViewOf(joined.get()), out);
}

// A comment may hold no two hyphens in a row and none at its end.
std::string ToCommentText(std::u16string_view text) {
  // Puts a space between hyphens that meet and after one at the end: "a--b" becomes "a- -b", and
  // "---" becomes "- - - ". The text read back therefore differs from the one given.
  String spaced;
  for (char16_t unit : text) {
    if (unit == u'-' && spaced.ends_with(u'-')) spaced += u' ';
    spaced += unit;
  }
  if (spaced.ends_with(u'-')) spaced += u' ';
  return ToXmlText(spaced);
}

// Gives the node as UTF-8 markup. Only a whole document gets the XML declaration, so getXml of an
// element is a fragment that starts with its tag.
std::string MarkupOf(const XmlTree& tree, xmlNode* node) {
  std::string markup;
  if (node == tree.Top()) {
    markup = "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n";
    // The children of a document are its top element and what stands beside it, such as comments;
    // each goes on a line of its own.
    for (xmlNode* each = node->children; each; each = each->next) {
      AppendMarkup(each, &markup);
      markup += '\n';
    }
  } else if (node->type == XML_ELEMENT_NODE) {
    // A copy declares itself what the element takes from above.
    xmlNode* copy = nullptr;
    // `whole` owns the tree that `copy` lies in, so it must live until the markup is written.
    const Tree whole = tree.Copy(node, &copy);
    AppendMarkup(copy, &markup);
  } else {
    AppendMarkup(node, &markup);
  }
  return markup;
}

// ---- Selections --------------------------------------------------------------------------------

class CNodeList final : public ComObject<IXMLDOMNodeList> {
 public:
  // Takes a share of the tree, because the nodes are bare pointers into it and the list may
  // outlive the document object it came from. The selection is fixed here and does not follow
  // later changes.
  CNodeList(Tree tree, std::vector<xmlNode*> nodes)
      : tree_(std::move(tree)), nodes_(std::move(nodes)) {}

  HRESULT length(int32_t* out) override {
    return HandOut(static_cast<int32_t>(nodes_.size()), out);
  }
  HRESULT item(int32_t index, IXMLDOMNode** out) override {
    // The sign is tested before the cast, which would turn -1 into a huge index. Outside the range
    // HandOutNode gets null and answers S_FALSE.
    const bool there = index >= 0 && static_cast<size_t>(index) < nodes_.size();
    return HandOutNode(tree_, there ? nodes_[index] : nullptr, out);
  }

 private:
  const Tree tree_;
  const std::vector<xmlNode*> nodes_;
};

// ---- Nodes -------------------------------------------------------------------------------------

// What an object for a node stands for.
struct NodePlace {
  // Shared by all objects that stand for nodes of one document, so the tree lives as long as any
  // of them.
  Tree tree;
  // Points into `tree`. Whoever replaces one of the two has to replace the other, as Load and
  // Insert do.
  xmlNode* node;

  // A cross cast from the interface to this second base. It gives null for a null object and for
  // an object of a foreign class, so callers test for both at once.
  static NodePlace* Of(IXMLDOMNode* object) { return dynamic_cast<NodePlace*>(object); }
};

// Guard for what copies or changes nodes: libxml2 leaves out parts that it has no memory for, and only notes it.
template <class Body>
HRESULT Change(Body&& body) {
  // libxml2 keeps its last error for the thread, so one left by an earlier call would be taken for
  // a failure of this one.
  xmlResetLastError();
  const HRESULT hr = Guard(body);
  const xmlError* const error = xmlGetLastError();
  // Lack of memory outweighs the result of the body, which may have ended well with a part left
  // out.
  return error && error->code == XML_ERR_NO_MEMORY ? E_OUTOFMEMORY : hr;
}

// Nodes and documents.
template <class Face>
class NodeObject : public ComObject<Face>, public NodePlace {
 public:
  explicit NodeObject(NodePlace place) : NodePlace(std::move(place)) {}

  // libxml2 numbers its node types as the DOM does: 1 for an element, 3 for a text, 9 for a
  // document. The value needs no translation.
  HRESULT nodeType(int32_t* out) override { return HandOut<int32_t>(node->type, out); }
  HRESULT nodeName(BSTR* out) override {
    return Guard([&] { return HandOutName(node, out); });
  }
  HRESULT getText(BSTR* out) override {
    return Guard([&] { return HandOutText(node, out); });
  }
  HRESULT putText(const char16_t* text) override {
    return Change([&] { return SetText(ViewOf(text)); });
  }

  HRESULT firstChild(IXMLDOMNode** out) override {
    // In libxml2 the value of an attribute is a child text and its neighbours are the other
    // attributes. The four methods for relations hide this and answer S_FALSE for an attribute.
    return HandOutNode(tree, IsAttribute() ? nullptr : node->children, out);
  }
  HRESULT nextSibling(IXMLDOMNode** out) override {
    return HandOutNode(tree, IsAttribute() ? nullptr : node->next, out);
  }
  HRESULT previousSibling(IXMLDOMNode** out) override {
    return HandOutNode(tree, IsAttribute() ? nullptr : node->prev, out);
  }
  HRESULT parentNode(IXMLDOMNode** out) override {
    return HandOutNode(tree, IsAttribute() ? nullptr : node->parent, out);
  }
  HRESULT ownerDocument(IXMLDOMDocument** out) override {
    if (!out) return E_POINTER;
    *out = nullptr;
    // A document has no owner. AddXmlElement counts on the null to tell that its parent is a
    // document.
    return node == tree->Top() ? S_FALSE : HandOutDocument(tree, out);
  }

  HRESULT getAttribute(const char16_t* name, BSTR* out) override {
    if (!out) return E_POINTER;
    *out = nullptr;
    if (node->type != XML_ELEMENT_NODE) return S_FALSE;
    if (!node->properties && !node->nsDef) return S_FALSE;  // most elements of a definition
    return Guard([&] {
      // The cast holds because xmlAttr and xmlNode begin with the same fields, and HandOutText
      // reads just type and children of an attribute.
      if (xmlAttr* found = FindAttribute(node, ViewOf(name))) {
        return HandOutText(reinterpret_cast<xmlNode*>(found), out);
      }
      const xmlNs* declared = FindDeclaration(node, ViewOf(name));
      // Declarations of namespaces read like attributes here. S_FALSE with a null text means
      // absent, while an attribute with an empty value gives S_OK.
      return declared ? HandOutUtf8(ViewOf(declared->href), out) : S_FALSE;
    });
  }
  HRESULT setAttribute(const char16_t* name, const char16_t* text) override {
    if (node->type != XML_ELEMENT_NODE) return E_FAIL;
    return Change([&] { return PutAttribute(ViewOf(name), ToXmlText(ViewOf(text))); });
  }

  HRESULT insertBefore(IXMLDOMNode* new_node, IXMLDOMNode* before) override {
    // `before` goes along both as object and as place: no object means to append, but an object
    // without a place is foreign and an error.
    return Change([&] { return Insert(NodePlace::Of(new_node), before, NodePlace::Of(before)); });
  }
  HRESULT removeChild(IXMLDOMNode* child) override {
    const NodePlace* place = NodePlace::Of(child);
    // Refuses foreign objects, attributes and nodes that are not direct children before anything
    // is changed.
    if (!place || !IsChild(*place)) return E_INVALIDARG;
    return Guard([&] { tree->Detach(place->node); });
  }
  HRESULT cloneNode(IXMLDOMNode** out) override {
    return GuardOut(out, [&] {
      if (IsAttribute()) return E_FAIL;
      xmlNode* copy = nullptr;
      Tree copied;
      // The copying runs in its own Change, so a copy that lacks parts for want of memory is
      // thrown away here and not handed out.
      Check(Change([&] { copied = tree->Copy(node, &copy); }));
      // The copy belongs to a tree of its own. Inserting it into this document later goes through
      // the branch of Insert for other trees.
      return HandOutNode(copied, copy, out);
    });
  }

  HRESULT selectNodes(const char16_t* xpath, IXMLDOMNodeList** out) override {
    return GuardOut(out, [&] {
      // Converted first because selections take UTF-8. A selection without matches still gives a
      // list, of length 0.
      const std::string expression = ToUtf8(ViewOf(xpath));
      *out = MakeObject<CNodeList>(tree, SelectByXPath(node, expression)).Detach();
    });
  }
  HRESULT selectSingleNode(const char16_t* xpath, IXMLDOMNode** out) override {
    return GuardOut(out, [&] {
      // Makes the whole selection and keeps its first node, so it costs as much as selectNodes. No
      // match gives S_FALSE and null.
      const std::vector<xmlNode*> found = SelectByXPath(node, ToUtf8(ViewOf(xpath)));
      return HandOutNode(tree, found.empty() ? nullptr : found.front(), out);
    });
  }

  HRESULT getXml(BSTR* out) override {
    // Change and not Guard, since MarkupOf copies an element, and a copy cut short by lack of
    // memory would pass as complete markup.
    return Change([&] { return HandOut(ToWide(MarkupOf(*tree, node)), out); });
  }

 private:
  bool IsAttribute() const { return node->type == XML_ATTRIBUTE_NODE; }
  bool IsChild(const NodePlace& other) const {
    // The parent of an attribute in libxml2 is its element as well, so the parent alone does not
    // prove a child.
    return other.tree == tree && other.node->parent == node &&
           other.node->type != XML_ATTRIBUTE_NODE;
  }

  HRESULT SetText(std::u16string_view text) {
    switch (node->type) {
      case XML_TEXT_NODE:
      case XML_CDATA_SECTION_NODE:
        xmlNodeSetContent(node, XmlChars(ToXmlText(text)));
        return S_OK;
      case XML_COMMENT_NODE:
        xmlNodeSetContent(node, XmlChars(ToCommentText(text)));
        return S_OK;
      case XML_ATTRIBUTE_NODE:
        // An attribute with this name and namespace exists, namely this node, so libxml2 replaces
        // its value in place and `node` stays valid.
        Made(xmlSetNsProp(node->parent, node->ns, node->name, XmlChars(ToXmlText(text))));
        return S_OK;
      case XML_ELEMENT_NODE: {
        while (node->children) tree->Detach(node->children);
        // An empty text leaves the element without children, and getText reads that as empty
        // again.
        if (text.empty()) return S_OK;
        // A text node is made by hand because xmlNodeSetContent on an element would read "&" as
        // the start of a reference.
        xmlNode* child =
            tree->AddLoose(Made(xmlNewDocText(tree->Document(), XmlChars(ToXmlText(text)))));
        tree->Insert(node, child, nullptr);
        return S_OK;
      }
      default:
        return E_FAIL;
    }
  }

  HRESULT PutAttribute(std::u16string_view written, const std::string& value) {
    const std::string name = ToUtf8(written);
    // Tested before any change, as libxml2 stores a name unchecked and the markup could not be
    // read again.
    if (!IsXmlName(name)) return E_INVALIDARG;
    // Replaces the value under the namespace the attribute already has, so its prefix stays as it
    // was.
    if (const xmlAttr* known = FindAttribute(node, written)) {
      Made(xmlSetNsProp(node, known->ns, known->name, XmlChars(value)));
    } else if (xmlNs* declared = FindDeclaration(node, written)) {
      // The new address is copied before the old one is released, so a lack of memory leaves the
      // declaration whole. Names that use the declaration follow, since they point to the same
      // xmlNs.
      xmlChar* address = Made(xmlStrdup(XmlChars(value)));
      xmlFree(const_cast<xmlChar*>(std::exchange(declared->href, address)));
    } else if (name.starts_with("xml:")) {
      // The one prefix that needs no declaration, so selections know it at once.
      xmlNs* xml = Made(xmlSearchNs(tree->Document(), node, XmlChars("xml")));
      // Drops the four characters of "xml:", so "xml:space" is stored as "space" in the namespace
      // just found.
      Made(xmlNewNsProp(node, xml, XmlChars(name.substr(4)), XmlChars(value)));
    } else {
      // Any other new name is stored whole, with its colon and without a namespace. FindAttribute
      // still finds it, because a name without a prefix is compared as a whole.
      Made(xmlNewProp(node, XmlChars(name), XmlChars(value)));
    }
    return S_OK;
  }

  HRESULT Insert(NodePlace* added, const IXMLDOMNode* before_object, const NodePlace* before) {
    if (node->type != XML_ELEMENT_NODE && node != tree->Top()) return E_INVALIDARG;
    // A place was named, so it must be a child of this very node. A foreign object must not turn
    // into an append.
    if (before_object && (!before || !IsChild(*before))) return E_INVALIDARG;
    if (!added || added->node == added->tree->Top() || added->node->type == XML_ATTRIBUTE_NODE) {
      return E_INVALIDARG;
    }
    // Text beside the top element is no XML.
    if (node == tree->Top() && IsText(added->node)) return E_INVALIDARG;
    // A node cannot hang in two documents, so one from elsewhere is copied and its original
    // detached. The copy comes first, so a failure there leaves the source untouched. The caller's
    // object then stands for the copy; other objects for the old node do not follow.
    if (added->tree != tree) {
      xmlNode* copy =
          tree->AddLoose(Made(xmlDocCopyNode(added->node, tree->Document(), /*recursive=*/1)));
      added->tree->Detach(added->node);
      added->node = copy;
      added->tree = tree;
    }
    // Walks from this node up to the document. Meeting the added node means it would become its
    // own descendant and the tree a ring.
    for (const xmlNode* above = node; above; above = above->parent) {
      if (above == added->node) return E_INVALIDARG;
    }
    // A node put before itself is already in its place, and taking it out would remove the mark
    // for inserting it.
    if (before && before->node == added->node) return S_OK;
    tree->Insert(node, added->node, before ? before->node : nullptr);
    return S_OK;
  }
};

class CXmlNode final : public NodeObject<IXMLDOMNode> {
 public:
  using NodeObject::NodeObject;
};

// ---- Documents ---------------------------------------------------------------------------------

// Leaves the error information of a text that is no XML: "stops.lot.xml, line 12: …".
Tree Explain(std::u16string_view source, const XmlFault& fault) {
  // A fault without a known line leaves out this part of the message.
  const String line = fault.line > 0 ? Format(u", line %d", fault.line) : String();
  FailWith(E_FAIL, u"%s%s: %s", Sentence(source), Sentence(line), fault.reason);
  // Null lets callers hand on the failure in the same statement that explains it.
  return nullptr;
}

// Null, with error information, when the bytes are no XML.
Tree ParseFile(std::string_view bytes, const char16_t* path, bool keep_blanks, NamedBy by) {
  XmlFault fault;
  Tree tree = XmlTree::Parse(bytes, keep_blanks, &fault);
  if (!tree) return Explain(Excerpt(ViewOf(path)), fault);
  // The path is stored as absolute, so a later change of the working directory does not alter what
  // url() answers.
  FileSystemPath place(ViewOf(path));
  place.MakeAbsolute();
  tree->url = place.Text();
  tree->by = std::move(by);
  return tree;
}

class CXmlDocument final : public NodeObject<IXMLDOMDocument2> {
 public:
  CXmlDocument() : CXmlDocument(std::make_shared<XmlTree>()) {}
  // `tree` is copied and not moved, since Top() is read from it in the same list.
  explicit CXmlDocument(Tree tree) : NodeObject({tree, tree->Top()}) {}

  HRESULT putPreserveWhiteSpace(VARIANT_BOOL on) override {
    // Blanks are dropped just on the change from on to off. Turning the setting on later does not
    // bring back what was left out in loading.
    const bool drops = keep_blanks_ && !on;
    keep_blanks_ = on;
    return drops ? Guard([&] { tree->DropBlanks(); }) : S_OK;
  }
  HRESULT load(const char16_t* path, VARIANT_BOOL* loaded) override {
    return Load(loaded, [&] {
      std::string bytes;
      NamedBy by;
      if (ReadWholeFile(ViewOf(path), &bytes, kLargestDocument, &by)) {
        return ParseFile(bytes, path, keep_blanks_, std::move(by));
      }
      // ReadWholeFile takes kLargestDocument as its limit, and going beyond it gets its own words
      // in the message.
      const bool is_large = LastError() == kErrorTooLarge;
      ExplainFailure(E_FAIL, u"%s: the file %s", ViewOf(path),
                     Sentence(is_large ? u"is too large" : u"cannot be read"));
      return Tree();
    });
  }
  HRESULT loadXML(const char16_t* text, VARIANT_BOOL* loaded) override {
    return Load(loaded, [&] {
      XmlFault fault;
      // Sets no url on the new tree, so url() answers S_FALSE and NamerOf falls back to the
      // current caller.
      Tree read = XmlTree::ParseUtf8(ToUtf8(ViewOf(text)), keep_blanks_, &fault);
      return read ? read : Explain(u"XML text", fault);
    });
  }
  HRESULT url(BSTR* out) override {
    if (!out) return E_POINTER;
    *out = nullptr;
    return tree->url.empty() ? S_FALSE : HandOut(tree->url, out);
  }

  HRESULT createElement(const char16_t* name, IXMLDOMNode** out) override {
    return GuardOut(out, [&] {
      const std::string written = ToUtf8(ViewOf(name));
      // xmlNewDocNode takes any name without a check, so bad ones have to stop here.
      if (!IsXmlName(written)) return E_INVALIDARG;
      return HandOutNew(xmlNewDocNode(tree->Document(), nullptr, XmlChars(written), nullptr), out);
    });
  }
  HRESULT createTextNode(const char16_t* text, IXMLDOMNode** out) override {
    return Guard([&] {
      return HandOutNew(xmlNewDocText(tree->Document(), XmlChars(ToXmlText(ViewOf(text)))), out);
    });
  }
  HRESULT createComment(const char16_t* text, IXMLDOMNode** out) override {
    return Guard([&] {
      return HandOutNew(xmlNewDocComment(tree->Document(), XmlChars(ToCommentText(ViewOf(text)))),
                        out);
    });
  }

  HRESULT save(const char16_t* path) override {
    return Guard([&] {
      const std::string markup = MarkupOf(*tree, node);
      // What could not be loaded again never takes the old file's place: no top element or two of
      // them, a text or a nesting beyond the limits.
      if (!XmlTree::Parse(markup, /*keep_blanks=*/true)) return E_FAIL;
      return WriteWholeFile(ViewOf(path), markup) ? S_OK : HResultFromSystemError(LastError());
    });
  }

  HRESULT putSchemas(IXMLDOMSchemaCache* schemas) override {
    // Just this library's own class will do, because validate calls its Check. Null takes the
    // schema away and is a success; a foreign object also takes it away but gives E_INVALIDARG.
    schemas_ = ComPtr<CXmlSchemaCache>(dynamic_cast<CXmlSchemaCache*>(schemas));
    return schemas && !schemas_ ? E_INVALIDARG : S_OK;
  }
  HRESULT validate(XmlFault* out) override {
    if (!out) return E_POINTER;
    *out = {};
    if (!schemas_) return E_FAIL;
    // A document that breaks the schema is still S_OK; the code in `out` tells, and 0 means valid.
    return Guard([&] { *out = schemas_->Check(tree->Document()); });
  }

 private:
  // What was read takes the place of the old content, also when it is nothing.
  template <class Read>
  HRESULT Load(VARIANT_BOOL* loaded, Read&& read) {
    // Unreadable content is S_FALSE with `loaded` false and not a failure code, so callers have to
    // look at `loaded`.
    return GuardOut(loaded, [&] {
      Tree content = read();
      const bool success = content != nullptr;
      // The tree is replaced and not emptied, so objects handed out before keep the old one with
      // their nodes.
      tree = success ? std::move(content) : std::make_shared<XmlTree>();
      // Must follow at once, as the old pointer leads into the tree just given up.
      node = tree->Top();
      *loaded = ToVariantBool(success);
      return success ? S_OK : S_FALSE;
    });
  }

  HRESULT HandOutNew(xmlNode* made, IXMLDOMNode** out) {
    // The new node belongs to the tree but hangs nowhere until insertBefore gives it a place.
    return HandOutNode(tree, tree->AddLoose(Made(made)), out);
  }

  // Kept by this object and not by the tree: another object for the same document starts with
  // false.
  bool keep_blanks_ = false;
  ComPtr<CXmlSchemaCache> schemas_;
};

// Makes a new object at every call, so two objects may stand for one node and comparing their
// pointers proves nothing. A null node is S_FALSE, by which walks and searches end.
HRESULT HandOutNode(const Tree& tree, xmlNode* node, IXMLDOMNode** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (!node) return S_FALSE;
  return Guard([&] {
    // The document node needs the class with the methods of a document; a CXmlNode could not
    // answer them.
    if (node == tree->Top()) {
      *out = MakeObject<CXmlDocument>(tree).Detach();
    } else {
      *out = MakeObject<CXmlNode>(NodePlace{tree, node}).Detach();
    }
  });
}

HRESULT HandOutDocument(const Tree& tree, IXMLDOMDocument** out) {
  return Guard([&] { *out = MakeObject<CXmlDocument>(tree).Detach(); });
}

}  // namespace

// Null when there is no child, since S_FALSE is no failure. With NextXmlSibling this makes a loop
// that ends at null.
ComPtr<IXMLDOMNode> FirstXmlChild(IXMLDOMNode* node) {
  ComPtr<IXMLDOMNode> child;
  Check(node->firstChild(child.Out()));
  return child;
}

ComPtr<IXMLDOMNode> NextXmlSibling(IXMLDOMNode* node) {
  ComPtr<IXMLDOMNode> next;
  Check(node->nextSibling(next.Out()));
  return next;
}

// Appends a new element as last child and returns it.
ComPtr<IXMLDOMNode> AddXmlElement(IXMLDOMNode* parent, const char16_t* name) {
  ComPtr<IXMLDOMDocument> document;
  Check(parent->ownerDocument(document.Out()));
  // A document as parent has no owner and ends here, so a top element has to be inserted through
  // the document itself.
  if (!document) throw StatusError{E_FAIL};
  ComPtr<IXMLDOMNode> element;
  Check(document->createElement(name, element.Out()));
  Check(parent->insertBefore(element.Get(), nullptr));
  return element;
}

ComPtr<IXMLDOMDocument> NewXmlDocument() { return MakeObject<CXmlDocument>(); }

HRESULT ReadXmlDocument(std::string_view bytes, const char16_t* path, IXMLDOMDocument** out) {
  return GuardOut(out, [&] {
    const Tree tree = ParseFile(bytes, path, /*keep_blanks=*/false, OnBehalfOf::Current());
    // ParseFile has already left the error information, so a bare code is enough.
    return tree ? HandOutDocument(tree, out) : E_FAIL;
  });
}

NamedBy NamerOf(IXMLDOMNode* node) {
  const NodePlace* place = NodePlace::Of(node);
  // What was stored counts just for trees with a url, that is, those read by ParseFile. Foreign
  // nodes and trees made in memory get the current one.
  return place && !place->tree->url.empty() ? place->tree->by : OnBehalfOf::Current();
}

void SetNamer(IXMLDOMNode* node, NamedBy by) {
  // Holds for the whole tree and so for all of its nodes. Foreign objects are passed over
  // silently.
  if (const NodePlace* place = NodePlace::Of(node)) place->tree->by = std::move(by);
}

HRESULT SelectXmlNodes(IXMLDOMNode* node, const char16_t* xpath, uint64_t* steps,
                       IXMLDOMNodeList** out) {
  return GuardOut(out, [&] {
    const NodePlace* place = NodePlace::Of(node);
    if (!place) return E_INVALIDARG;
    return MakeObject<CNodeList>(place->tree,
                                 SelectByXPath(place->node, ToUtf8(ViewOf(xpath)), steps))
        .CopyTo(out);
  });
}

// Measures the size of a subtree with its top node included; a foreign object counts 0.
uint64_t CountXmlNodes(IXMLDOMNode* node) {
  const NodePlace* place = NodePlace::Of(node);
  if (!place) return 0;
  uint64_t count = 0;
  for (xmlNode* each = place->node; each; each = NextNode(each, place->node)) {
    ++count;
    if (each->type == XML_ELEMENT_NODE) {
      for (const xmlAttr* next = each->properties; next; next = next->next) ++count;
    } else if (IsText(each) || each->type == XML_COMMENT_NODE) {
      // Long texts weigh more, by one for every full 128 bytes: a text of 300 bytes counts 1 + 300
      // / 128 = 3.
      count += ViewOf(each->content).size() / 128;
    }
  }
  return count;
}

static const ClassRows class_rows = {{kXmlDocumentClass, CreateComponent<CXmlDocument>}};

}  // namespace Vrel
