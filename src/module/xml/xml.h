// Reading and making XML documents.
//
//   ComPtr<IXMLDOMDocument> document;
//   ComPtr<IXMLDOMNode> list, item;
//   if (HRESULT hr = LoadXmlDocument(path, true, document.Out()); Failed(hr)) return hr;
//   if (FindChildElement(document.Get(), u"locators", list.Out()) != S_OK) return E_FAIL;
//   for (GetFirstChildElement(list.Get(), item.Out()); item; GetNextSiblingElement(&item)) …
//
// What is missing is S_FALSE, which is no failure: test for S_OK. Failures of the document are
// returned as they are; std::bad_alloc may be thrown.
//
// Include elements. <include uri="styles/common.xml" xpath="/styles/def" strict="false"/> stands
// for the nodes that `xpath` (by default the top element) selects in another file, whose own
// includes are resolved first. `uri` is a path, absolute or relative to the including file. It leads
// to what lies beside that file or below it, or in the folder "shared" of the installed styles: what a stranger's
// file names stands in answers later. An include that is strict fails everything when it fails; any
// other one then stays where it is.
#ifndef MODULE_XML_XML_H_
#define MODULE_XML_XML_H_

#include <functional>

#include "platform/core/text.h"
#include "platform/xml/xml.h"

namespace Vrel {

// ---- Documents ---------------------------------------------------------------------------------

// E_FAIL for a file that is missing or no XML, and for an include that cannot be resolved; the
// error information says which file it is, and what is wrong with it.
HRESULT LoadXmlDocument(const char16_t* path, bool resolve_includes, IXMLDOMDocument** out);
// Opens nothing that the text names, for it may come from the network: include elements stay.
HRESULT LoadXmlDocumentFromText(const char16_t* text, IXMLDOMDocument** out);
// An include that cannot be resolved fails, unless it says strict="false". A file that includes itself, also
// through others, fails in any case, and so does an include without a uri. A document without a file includes
// what installed styles share.
HRESULT ResolveXmlIncludes(IXMLDOMNode* node);
// A reference as it is when it is absolute, else below the folder of `base`, which names a file.
String ResolveRelativeUri(std::u16string_view base, std::u16string_view reference);

// Saved documents begin with the declaration: version 1.0, utf-8.
HRESULT CreateXmlDocumentWithDeclaration(const char16_t* root_name, IXMLDOMDocument** out,
                                         IXMLDOMNode** root = nullptr);
// The whole document of a node, as IXMLDOMDocument::save.
HRESULT SaveXmlDocument(IXMLDOMNode* node, const char16_t* path);

// In front of `before`, by default as the last child.
HRESULT CreateXmlElement(IXMLDOMNode* parent, const char16_t* name, IXMLDOMNode** out,
                         IXMLDOMNode* before = nullptr);
// The last child, with a text; `out` may be null.
HRESULT CreateXmlElement(IXMLDOMNode* parent, const char16_t* name, IXMLDOMNode** out,
                         const char16_t* text);
// The last child, too: the line ends and blanks that lay out a file, and remarks in it.
HRESULT AppendXmlText(IXMLDOMNode* parent, const char16_t* text);
HRESULT AppendXmlComment(IXMLDOMNode* parent, const char16_t* text);

// ---- Attributes --------------------------------------------------------------------------------

// Converted to `kind`, VT_NULL for as it stands. A missing one is S_FALSE and the kind's empty
// value: the empty text, 0, false. E_NOINTERFACE for a null node.
HRESULT GetXmlAttribute(IXMLDOMNode* node, const char16_t* name, VARIANT* out, uint16_t kind);
// The empty text for a missing one, with S_FALSE or, when it is required, E_FAIL.
HRESULT GetXmlAttributeText(IXMLDOMNode* node, const char16_t* name, String* out,
                            bool required = false);
// S_OK, and `out` untouched, for a missing one.
HRESULT GetXmlAttributeBool(IXMLDOMNode* node, const char16_t* name, bool* out);
// S_FALSE and 0 for a missing one.
HRESULT GetXmlAttributeInt(IXMLDOMNode* node, const char16_t* name, int32_t* out);

// ---- Children ----------------------------------------------------------------------------------

HRESULT GetXmlNodeName(IXMLDOMNode* node, String* out);
HRESULT GetFirstChildElement(IXMLDOMNode* node, IXMLDOMNode** out);
// The next node that is no comment, texts included; empty at the end.
HRESULT GetNextSiblingElement(ComPtr<IXMLDOMNode>* node);
// The first child of exactly that name. A second one is E_FAIL when it has to be unique; `out` then
// still holds the first.
HRESULT FindChildElement(IXMLDOMNode* node, const char16_t* name, IXMLDOMNode** out,
                         bool unique = true);
// Calls `body` for each child of exactly that name, which it may remove. S_FALSE when there is
// none; the first failure ends the walk.
HRESULT ForEachChildElement(IXMLDOMNode* node, const char16_t* name,
                            const std::function<HRESULT(IXMLDOMNode*)>& body);
// S_FALSE when there is none.
HRESULT RemoveXmlChildElements(IXMLDOMNode* node, const char16_t* name);

// ---- Texts -------------------------------------------------------------------------------------

// The text children of an element joined, as they stand; what stands in its child elements and in
// character data sections is no part of it. A text node gives its own text, other nodes the empty
// one.
HRESULT GetXmlElementText(IXMLDOMNode* node, String* out);
// The text of the one child element of that name. S_FALSE, and `out` untouched, when there is none;
// E_FAIL, with the first one's text, when there are several.
HRESULT GetXmlChildText(IXMLDOMNode* node, const char16_t* name, String* out);
// Appends the text of each child element of that name.
HRESULT GetXmlChildTexts(IXMLDOMNode* node, const char16_t* name, StringArray* out);

}  // namespace Vrel

#endif  // MODULE_XML_XML_H_
