// Metadata documents of locators.
//
// What describes a locator to people, the element "metadata", stands in its definition:
// <locators><locator><metadata>…. Hosts see it as a document of its own with that top element.
//
//   ComPtr<IXMLDOMNode> locator;
//   ComPtr<IPropertySet> metadata;
//   HRESULT hr = LocatorMetadata::GetDocumentElement(definition, locator.Out());
//   if (Succeeded(hr)) hr = LocatorMetadata::CreateEmptyDocument(locator.Get(), metadata.Out());
//   metadata->SetProperty(…);
//   if (Succeeded(hr)) hr = LocatorMetadata::Write(metadata.Get(), locator.Get());
#ifndef MODULE_WORKSPACES_METADATA_H_
#define MODULE_WORKSPACES_METADATA_H_

#include "platform/com/com.h"
#include "platform/core/text.h"

namespace Vrel {

struct ILocatorWorkspaceImpl;
struct IPropertySet;
struct IXMLDOMDocument;
struct IXMLDOMNode;

// Documents are objects that answer IXmlPropertySet; all others give E_NOINTERFACE.
namespace LocatorMetadata {
// What the workspace keeps for a locator: its definition, or the metadata of one that has none.
// kNoMetadata when there is nothing.
HRESULT Read(ILocatorWorkspaceImpl* workspace, const String& name, IXMLDOMDocument** out);
// The element "locator" of a definition; E_FAIL when the document is none.
HRESULT GetDocumentElement(IUnknown* definition, IXMLDOMNode** locator);
// A copy that takes in what the definition includes of the installed styles. E_FAIL when it includes other files: a
// sent one could take texts of the user along, and in another folder find others.
HRESULT CopyWhole(IPropertySet* metadata, IPropertySet** out);
// A document of its own with copies of what the locator's metadata hold. E_FAIL without metadata.
HRESULT CreateEmptyDocument(IXMLDOMNode* locator, IPropertySet** out);
// Replaces the locator's metadata by a copy of the document's. E_FAIL when the document has none;
// the locator then keeps its own.
HRESULT Write(IUnknown* metadata, IXMLDOMNode* locator);
}  // namespace LocatorMetadata

}  // namespace Vrel

#endif  // MODULE_WORKSPACES_METADATA_H_
