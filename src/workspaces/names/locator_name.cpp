/*
 * Keeps the name, some texts and the workspace of a locator or locator style, and opens the object
 * behind them on demand. Open first opens the workspace name and then asks that workspace for the
 * entry. Privileges are reached through Open on this same object, whereas metadata is requested
 * from the workspace by the locator's name, without opening the locator. Streams carry only part
 * of the state: the style flag and both display names are not written.
 */
#include "workspaces/names/locator_name.h"

#include "interfaces/locators/create_loc_style.h"
#include "interfaces/locators/locator.h"
#include "interfaces/locators/locator_metadata.h"
#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/entries/locator_workspace_impl.h"
#include "interfaces/workspaces/entries/metadata_synchronization.h"
#include "interfaces/workspaces/folder/local_locator_workspace.h"
#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "module/workspaces/metadata.h"
#include "platform/core/saved_objects.h"
#include "platform/core/values.h"
#include "platform/xml/xml.h"

namespace Vrel {

namespace {

constexpr int16_t kVersion = 1;
constexpr uint32_t kNotInDatabasesMessage = 1200;

}  // namespace

HRESULT LocatorName::InternalQueryInterface(const GUID& iid, void** out) {
  // Styles have no privileges, and a caller learns this from the query. As COM requires, the
  // output is cleared when the interface is refused.
  if (iid == ISQLPrivilege::kIid && is_style_) {
    if (out) *out = nullptr;
    return out ? E_NOINTERFACE : E_POINTER;
  }
  return WithFaces::InternalQueryInterface(iid, out);
}

// ---- What it keeps -----------------------------------------------------------------------------

HRESULT LocatorName::Put(const char16_t* text, String* field) {
  if (!text) return E_POINTER;
  // The assignment allocates and may throw, and no exception may leave a COM method.
  return Guard([&] { *field = text; });
}

HRESULT LocatorName::GetNameString(BSTR* out) { return HandOut(name_string_, out); }
HRESULT LocatorName::GetName(BSTR* out) { return HandOut(name_, out); }
HRESULT LocatorName::GetDescription(BSTR* out) { return HandOut(description_, out); }
HRESULT LocatorName::GetCategory(BSTR* out) { return HandOut(category_, out); }
HRESULT LocatorName::GetStyleFlag(VARIANT_BOOL* is_style) { return HandOut(is_style_, is_style); }

HRESULT LocatorName::SetStyleFlag(VARIANT_BOOL is_style) {
  is_style_ = is_style != VARIANT_FALSE;
  return S_OK;
}

HRESULT LocatorName::GetWorkspaceName(ILocatorWorkspaceName** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  // Having no workspace is a valid state: the call succeeds with null, so callers have to test the
  // pointer and not just the result.
  if (!workspace_) return S_OK;
  return workspace_->QueryInterface(ILocatorWorkspaceName::kIid, reinterpret_cast<void**>(out));
}

HRESULT LocatorName::SetWorkspaceName(ILocatorWorkspaceName* name) {
  // Kept as IName, the interface through which it is opened and saved. GetWorkspaceName queries
  // its way back to the other one.
  workspace_ = QueryFor<IName>(name);
  return S_OK;
}

HRESULT LocatorName::GetDisplayName(BSTR* out) {
  // Falls back to the plain name, so a caller has something to show even when no display name was
  // set.
  return HandOut(display_name_.empty() ? name_ : display_name_, out);
}

HRESULT LocatorName::SetDisplayName(const char16_t* text) {
  return Guard([&] { display_name_ = ViewOf(text); });
}

HRESULT LocatorName::GetPortalDisplayName(BSTR* out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  // There is no fallback here: a null text tells the caller that none was set.
  return portal_display_name_.empty() ? S_OK : HandOut(portal_display_name_, out);
}

HRESULT LocatorName::SetPortalDisplayName(const char16_t* text) {
  return Guard([&] { portal_display_name_ = ViewOf(text); });
}

// ---- Opening -----------------------------------------------------------------------------------

HRESULT LocatorName::Open(IUnknown** out) {
  return GuardOut(out, [&] {
    if (!workspace_) return E_UNEXPECTED;
    // Stays in force until the body returns, so it covers the opening of the workspace as well as
    // that of the entry.
    const OnBehalfOf by(file_);
    ComPtr<ILocatorWorkspace> workspace;
    Check(OpenName(workspace_.Get(), workspace.Out()));
    // Only the opened workspace shows whether it is a database. The test stands before the style
    // branch, so styles in databases are refused too.
    if (workspace.As<IDatabaseLocatorWorkspace>()) {
      return SetError(E_FAIL, kNotInDatabasesMessage, IName::kIid);
    }
    if (is_style_) {
      ComPtr<ILocatorStyle> style;
      Check(workspace->GetLocatorStyle(name_.c_str(), style.Out()));
      return style->QueryInterface(IUnknown::kIid, reinterpret_cast<void**>(out));
    }
    ComPtr<ILocator> locator;
    Check(workspace->GetLocator(name_.c_str(), locator.Out()));
    const auto shown = locator.As<ILocatorDisplayName>();
    // The results of both setters are ignored: a locator that does not accept a shown name is
    // opened all the same.
    if (shown && !display_name_.empty()) shown->SetDisplayName(display_name_.c_str());
    const auto on_portal = locator.As<IPortalLocatorDisplayName>();
    if (on_portal && !portal_display_name_.empty()) {
      on_portal->SetPortalDisplayName(portal_display_name_.c_str());
    }
    return locator->QueryInterface(IUnknown::kIid, reinterpret_cast<void**>(out));
  });
}

// ---- In streams --------------------------------------------------------------------------------

HRESULT LocatorName::GetClassID(GUID* out) { return HandOut(ClassIdentifier(), out); }

HRESULT LocatorName::Save(IStream* stream, VARIANT_BOOL) {
  if (!stream) return E_INVALIDARG;
  return Guard([&] {
    // The order written here is the format: version, four strings, workspace. Load reads the same
    // sequence without any markers between the parts, so a change on one side needs the same
    // change on the other and a higher kVersion.
    SaveNumber(stream, kVersion);
    for (const String* text : {&name_, &description_, &category_, &name_string_}) {
      Check(WriteString(stream, *text));
    }
    return SaveObject(stream, workspace_.Get(), /*clear_dirty=*/true);
  });
}

HRESULT LocatorName::Load(IStream* stream) {
  if (!stream) return E_INVALIDARG;
  return Guard([&] {
    // Everything is read into locals and moved to the fields at the very end, so a stream that
    // breaks off halfway leaves this name as it was.
    String name, description, category, name_string;
    ComPtr<IName> workspace;
    // With kVersion at 1, a stream of version 2 is refused before its unknown layout is read as
    // strings.
    if (LoadNumber<int16_t>(stream) > kVersion) throw StatusError{E_FAIL};
    for (String* text : {&name, &description, &category, &name_string}) {
      Check(ReadString(stream, text));
    }
    Check(LoadObject(stream, IName::kIid, reinterpret_cast<void**>(workspace.Out())));
    name_ = std::move(name);
    description_ = std::move(description);
    category_ = std::move(category);
    name_string_ = std::move(name_string);
    workspace_ = std::move(workspace);
  });
}

// ---- Metadata ----------------------------------------------------------------------------------

ComPtr<ILocatorWorkspaceImpl> LocatorName::OpenStore() {
  ComPtr<ILocatorWorkspaceImpl> store;
  Check(OpenName(workspace_.Get(), store.Out()));
  return store;
}

HRESULT LocatorName::GetMetadata(IPropertySet** out) {
  return GuardOut(out, [&] {
    const OnBehalfOf by(file_);
    ComPtr<IPropertySet> stored;  // an empty document for a locator that has none yet
    const HRESULT hr = OpenStore()->GetMetadata(name_.c_str(), stored.Out());
    // A locator without metadata is no error and goes on with what the store returned. Other
    // failures throw.
    if (hr != kNoMetadata) Check(hr);
    ComPtr<IXMLDOMNode> locator;
    if (Succeeded(LocatorMetadata::GetDocumentElement(stored.Get(), locator.Out()))) {
      return LocatorMetadata::CreateEmptyDocument(locator.Get(), out);
    }
    return stored.CopyTo(out);
  });
}

HRESULT LocatorName::PutMetadata(IPropertySet* metadata) {
  if (!metadata) return E_INVALIDARG;
  return Guard([&] { return OpenStore()->PutMetadata(name_.c_str(), metadata); });
}

HRESULT LocatorName::Synchronize() {
  return Guard([&] {
    ComPtr<ILocatorMetadataSynchronization> store;
    // This needs a different interface than OpenStore returns. A workspace that lacks it makes the
    // call fail here.
    Check(OpenName(workspace_.Get(), store.Out()));
    return store->SynchronizeMetadata(name_.c_str());
  });
}

HRESULT LocatorName::CanEdit(VARIANT_BOOL* out) {
  if (!out) return E_POINTER;
  *out = VARIANT_TRUE;
  // The answer is preset to true, so a store that leaves it untouched reports the locator as
  // editable.
  return Guard([&] { return OpenStore()->GetMetadataFlag(name_.c_str(), out); });
}

// ---- Privileges --------------------------------------------------------------------------------

template <class Call>
HRESULT LocatorName::WithPrivileges(Call call) {
  // Needed besides the refusal in InternalQueryInterface, because a caller may have obtained the
  // interface before the flag was set.
  if (is_style_) return E_NOTIMPL;
  ComPtr<ISQLPrivilege> locator;
  // Goes through this object's own Open, so a name without a workspace or one in a database fails
  // here with the error from there.
  HRESULT hr = OpenName(static_cast<IName*>(this), locator.Out());
  if (Succeeded(hr)) hr = call(locator.Get());
  // Success codes other than S_OK, such as S_FALSE, are flattened to S_OK.
  return Failed(hr) ? hr : S_OK;
}

HRESULT LocatorName::GetPrivileges(int32_t* out) {
  if (!out) return E_POINTER;
  return WithPrivileges([&](ISQLPrivilege* locator) { return locator->GetPrivileges(out); });
}

HRESULT LocatorName::Grant(const char16_t* user, int32_t bits, VARIANT_BOOL with_grant) {
  // Zero bits name no privilege, so the call is refused before the locator is opened for nothing.
  if (!user || !bits) return E_INVALIDARG;
  return WithPrivileges(
      [&](ISQLPrivilege* locator) { return locator->Grant(user, bits, with_grant); });
}

HRESULT LocatorName::Revoke(const char16_t* user, int32_t bits) {
  if (!user || !bits) return E_INVALIDARG;
  return WithPrivileges([&](ISQLPrivilege* locator) { return locator->Revoke(user, bits); });
}

}  // namespace Vrel
