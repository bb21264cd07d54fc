// XML documents: load, walk, select, edit, save.
//
//   ComPtr<IXMLDOMDocument> document = NewXmlDocument();
//   VARIANT_BOOL loaded = VARIANT_FALSE;
//   if (HRESULT hr = document->load(path, &loaded); Failed(hr)) return hr;
//   if (!loaded) return E_FAIL;                                     // missing, or no XML
//   ComPtr<IXMLDOMNodeList> found;
//   document->selectNodes(u"locators/locator", found.Out());
//
// What is missing (a child, a sibling, an attribute, a selected node) is S_FALSE and null, never a
// failure.
// Walking: `node->nextSibling(node.Out())` drops the node before it is asked; take a second holder.
// Owning: a document lives as long as any object for one of its nodes, and a removed node as long
// as its document. Two questions for one node may give two objects.
// Threads: many threads may read one document at a time, selections and copies included; a thread
// that edits it must be the only one.
// Loading follows no reference to another file or to the net and validates nothing. A document that
// declares entities is refused, its other type declarations are dropped; so is one with more than
// 256 levels.
#ifndef PLATFORM_XML_XML_H_
#define PLATFORM_XML_XML_H_

#include "platform/com/com.h"
#include "platform/core/text.h"
#include "platform/system/files.h"

namespace Vrel {

struct IXMLDOMDocument;
struct IXMLDOMNodeList;

// Made by HmCreateXML (core/create.h).
inline constexpr GUID kXmlDocumentClass = Uuid("88D96A05-F192-11D4-A65F-0040963251E5");
inline constexpr GUID kXmlSchemaCacheClass = Uuid("88D96A07-F192-11D4-A65F-0040963251E5");

struct IXMLDOMNode : IUnknown {
  static constexpr GUID kIid = Uuid("2933BF80-7B36-11D2-B20E-00C04F983E60");
  enum NodeType : int32_t {
    kElement = 1,
    kAttribute = 2,  // only as the result of a selection
    kText = 3,
    kCharacterData = 4,
    kProcessingInstruction = 7,
    kComment = 8,
    kDocument = 9,
  };

  virtual HRESULT nodeType(int32_t* out) = 0;
  // With its prefix as written; "#text", "#cdata-section", "#comment", "#document".
  virtual HRESULT nodeName(BSTR* out) = 0;
  // The content of a text, comment or attribute; of an element or document all text and character
  // data below it, joined. Never trimmed.
  virtual HRESULT getText(BSTR* out) = 0;
  // Replaces an element's children by one text, or by nothing for an empty one. E_FAIL for
  // documents and processing instructions.
  virtual HRESULT putText(const char16_t* text) = 0;

  // Comments count as nodes.
  virtual HRESULT firstChild(IXMLDOMNode** out) = 0;
  virtual HRESULT nextSibling(IXMLDOMNode** out) = 0;
  virtual HRESULT previousSibling(IXMLDOMNode** out) = 0;
  virtual HRESULT parentNode(IXMLDOMNode** out) = 0;         // the document for its top element
  virtual HRESULT ownerDocument(IXMLDOMDocument** out) = 0;  // none for the document itself

  // By the exact name with its prefix ("xml:lang"). An empty one is S_OK.
  virtual HRESULT getAttribute(const char16_t* name, BSTR* out) = 0;
  // Replaces the one of that name, else appends. E_FAIL for a node that is no element.
  virtual HRESULT setAttribute(const char16_t* name, const char16_t* text) = 0;

  // Null appends. A node that stands elsewhere moves. One of another document is taken in and its
  // object follows, while other objects for nodes below it keep the old ones. E_INVALIDARG when
  // `before` is no child here or the new node holds this one.
  virtual HRESULT insertBefore(IXMLDOMNode* node, IXMLDOMNode* before) = 0;
  virtual HRESULT removeChild(IXMLDOMNode* child) = 0;  // the child stays whole and usable
  // With everything below; without a parent. A copied document shares nothing.
  virtual HRESULT cloneNode(IXMLDOMNode** out) = 0;

  // XPath 1.0 (xpath.h). Relative paths start at the node, "/" and "//" at its document; names
  // match elements in no namespace. In document order, each node once. No match is an empty list
  // and S_OK, a bad expression or one whose result is no list of nodes fails. Never write a name
  // that came from outside into an expression: compare attributes instead.
  virtual HRESULT selectNodes(const char16_t* xpath, IXMLDOMNodeList** out) = 0;
  virtual HRESULT selectSingleNode(const char16_t* xpath, IXMLDOMNode** out) = 0;  // the first

  // Markup. That of a document begins with its declaration, which says utf-8.
  virtual HRESULT getXml(BSTR* out) = 0;
};

// What a selection found, fixed at that moment.
struct IXMLDOMNodeList : IUnknown {
  static constexpr GUID kIid = Uuid("EF0305A8-A9A9-46C3-842B-1D59283FACAE");
  virtual HRESULT length(int32_t* out) = 0;
  virtual HRESULT item(int32_t index, IXMLDOMNode** out) = 0;  // S_FALSE and null past the end
};

struct IXMLDOMDocument : IXMLDOMNode {
  static constexpr GUID kIid = Uuid("2933BF81-7B36-11D2-B20E-00C04F983E60");
  using Extends = IXMLDOMNode;

  // Text nodes made only of blanks, tabs and line ends are dropped while loading, an element's only
  // one too, but not below xml:space="preserve", nor while this is set. To set it back drops them.
  virtual HRESULT putPreserveWhiteSpace(VARIANT_BOOL on) = 0;
  // A missing, unreadable or damaged file is no success and no failure: S_FALSE, and the error
  // information of the thread says what is wrong, and in which line. The document is then empty.
  // Encoding: byte-order mark, else UTF-16 seen by its first bytes, else as declared, else UTF-8.
  virtual HRESULT load(const char16_t* path, VARIANT_BOOL* loaded) = 0;
  virtual HRESULT loadXML(const char16_t* text, VARIANT_BOOL* loaded) = 0;
  // The absolute path that was loaded, without "file:"; S_FALSE and null for any other document.
  virtual HRESULT url(BSTR* out) = 0;

  // New nodes without a parent. Characters that XML cannot hold become U+FFFD, here as in all texts
  // that are set, so what was saved always loads.
  virtual HRESULT createElement(const char16_t* name, IXMLDOMNode** out) = 0;  // bad: E_INVALIDARG
  virtual HRESULT createTextNode(const char16_t* text, IXMLDOMNode** out) = 0;
  // A blank is put between two hyphens and after a last one.
  virtual HRESULT createComment(const char16_t* text, IXMLDOMNode** out) = 0;

  // UTF-8, exactly the nodes. A failed save leaves the old file, and so does a document that could
  // not be loaded again: E_FAIL.
  virtual HRESULT save(const char16_t* path) = 0;
};

// XML Schemas to check documents against. Each stands in one file.
struct IXMLDOMSchemaCache : IUnknown {
  static constexpr GUID kIid = Uuid("373984C8-B845-449B-91E7-45AC83036ADE");
  // `name_space` is "". A file that cannot be read as a schema fails.
  virtual HRESULT add(const char16_t* name_space, const char16_t* path) = 0;
};

// The first fault that a check found.
struct XmlFault {
  int32_t code = 0;  // 0: the document is valid
  int32_t line = 0;  // from 1; 0 when it is not known
  String reason;
};

// Answered by every document.
struct IXMLDOMDocument2 : IXMLDOMDocument {
  static constexpr GUID kIid = Uuid("2933BF95-7B36-11D2-B20E-00C04F983E60");
  using Extends = IXMLDOMDocument;
  virtual HRESULT putSchemas(IXMLDOMSchemaCache* schemas) = 0;
  // An invalid document is S_OK too. Counts as an edit.
  virtual HRESULT validate(XmlFault* out) = 0;
};

// Every node below another one, texts and comments too, for loops whose failures are exceptions:
//
//   for (auto child = FirstXmlChild(node); child; child = NextXmlSibling(child.Get())) …
ComPtr<IXMLDOMNode> FirstXmlChild(IXMLDOMNode* node);
ComPtr<IXMLDOMNode> NextXmlSibling(IXMLDOMNode* node);
// The new last child of an element.
ComPtr<IXMLDOMNode> AddXmlElement(IXMLDOMNode* parent, const char16_t* name);
// An empty document; throws std::bad_alloc.
ComPtr<IXMLDOMDocument> NewXmlDocument();
// A document from the bytes of a file, as `load` reads them; `path` becomes its address, and whoever names what this
// thread opens answers for it. E_FAIL, with the same error information, when they are no XML.
HRESULT ReadXmlDocument(std::string_view bytes, const char16_t* path, IXMLDOMDocument** out);
// Who answers for what a document names: the file at its address may be another one by now.
NamedBy NamerOf(IXMLDOMNode* node);
void SetNamer(IXMLDOMNode* node, NamedBy by);
// As selectNodes, for an expression from others: a short one can take years. Fails when it needs
// more than `steps`, and takes off what it needs; 0 are left then. A plain search takes up to 10
// for each node of the document, and one for each 8 bytes of text that is compared.
HRESULT SelectXmlNodes(IXMLDOMNode* node, const char16_t* xpath, uint64_t* steps,
                       IXMLDOMNodeList** out);
// How many nodes a copy of the node has: itself, its attributes and all below it. A long text
// counts once for every 128 bytes.
uint64_t CountXmlNodes(IXMLDOMNode* node);

}  // namespace Vrel

#endif  // PLATFORM_XML_XML_H_
