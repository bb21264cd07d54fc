#include "module/workspaces/metadata.h"

#include "interfaces/workspaces/entries/locator_workspace_impl.h"
#include "module/values/objects.h"
#include "module/xml/xml.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/data/metadata.h"

namespace Vrel {

namespace {

// The document behind a property set, and from it down through the children of these names.
HRESULT FindElement(IUnknown* document, std::initializer_list<const char16_t*> names,
                    ComPtr<IXMLDOMNode>* out) {
  ComPtr<IXmlPropertySet> set = QueryFor<IXmlPropertySet>(document);
  if (!set) return E_NOINTERFACE;
  ComPtr<IXMLDOMDocument> content;
  if (HRESULT hr = set->GetDocument(content.Out()); Failed(hr)) return hr;
  if (!content) return E_POINTER;
  *out = content;
  for (const char16_t* name : names) {
    ComPtr<IXMLDOMNode> child;
    if (FindChildElement(out->Get(), name, child.Out()) != S_OK) return E_FAIL;
    *out = std::move(child);
  }
  return S_OK;
}

}  // namespace

namespace LocatorMetadata {

HRESULT Read(ILocatorWorkspaceImpl* workspace, const String& name, IXMLDOMDocument** out) {
  if (!workspace) return E_NOINTERFACE;
  ComPtr<IPropertySet> metadata;
  if (HRESULT hr = workspace->GetMetadata(name.c_str(), metadata.Out()); Failed(hr)) return hr;
  const auto set = metadata.As<IXmlPropertySet>();
  return set ? set->GetDocument(out) : E_NOINTERFACE;
}

HRESULT GetDocumentElement(IUnknown* definition, IXMLDOMNode** locator) {
  if (!locator) return E_POINTER;
  *locator = nullptr;
  ComPtr<IXMLDOMNode> found;
  if (HRESULT hr = FindElement(definition, {u"locators", u"locator"}, &found); Failed(hr))
    return hr;
  return found.CopyTo(locator);
}

HRESULT CopyWhole(IPropertySet* metadata, IPropertySet** out) {
  return GuardOut(out, [&] {
    ComPtr<IPropertySet> copy;
    ComPtr<IXMLDOMNode> document, include;
    Check(CloneAs(metadata, copy.Out()));
    Check(FindElement(copy.Get(), {}, &document));
    const HRESULT hr = ResolveXmlIncludes(document.Get());  // a copy knows no folder
    Check(document->selectSingleNode(u"//include", include.Out()));
    if (include) {
      return FailWith(E_FAIL,
                      u"The definition of this locator includes other files. Write what it needs "
                      u"of them into it, and "
                      u"it can be copied and saved.");
    }
    return Failed(hr) ? hr : copy.CopyTo(out);
  });
}

HRESULT CreateEmptyDocument(IXMLDOMNode* locator, IPropertySet** out) {
  return GuardOut(out, [&] {
    ComPtr<IXmlPropertySet> document;
    ComPtr<IXMLDOMNode> root, metadata, child, copy;
    Check(CreateInstance(kXmlPropertySetClass, document.Out()));
    Check(document->GetRoot(root.Out()));
    if (FindChildElement(locator, u"metadata", metadata.Out()) != S_OK) return E_FAIL;
    Check(metadata->firstChild(child.Out()));
    while (child) {
      Check(child->cloneNode(copy.Out()));
      Check(root->insertBefore(copy.Get(), nullptr));
      Check(GetNextSiblingElement(&child));
    }
    return document->QueryInterface(IPropertySet::kIid, reinterpret_cast<void**>(out));
  });
}

HRESULT Write(IUnknown* metadata, IXMLDOMNode* locator) {
  if (!locator) return E_INVALIDARG;
  return Guard([&] {
    ComPtr<IXMLDOMNode> found, copy;
    Check(FindElement(metadata, {u"metadata"}, &found));
    Check(found->cloneNode(copy.Out()));
    while (FindChildElement(locator, u"metadata", found.Out(), false) == S_OK) {
      Check(locator->removeChild(found.Get()));
    }
    return locator->insertBefore(copy.Get(), nullptr);
  });
}

}  // namespace LocatorMetadata

}  // namespace Vrel
