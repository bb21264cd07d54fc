// A folder or database of locators, as far as their storages ask for it.
//
//   auto workspace = MakeObject<StorageWorkspace>();
//   workspace->folder = folder / u"";
//   workspace->name = MakeObject<StorageWorkspaceName>(place, workspace.Get(), kind);
//   …
//   workspace->name.Reset();                         // both hold each other
#ifndef TESTS_STORAGE_LOCATOR_STORAGE_WORKSPACE_H_
#define TESTS_STORAGE_LOCATOR_STORAGE_WORKSPACE_H_

#include "interfaces/workspaces/entries/locator_workspace.h"
#include "interfaces/workspaces/entries/locator_workspace_impl.h"
#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "platform/com/com_object.h"
#include "platform/core/path.h"
#include "platform/core/values.h"
#include "platform/data/names.h"
#include "platform/data/property_set.h"
#include "platform/data/workspace.h"

namespace Vrel {

class StorageWorkspace final : public ComObject<ILocatorWorkspace, ILocatorWorkspaceImpl> {
 public:
  ComPtr<ILocatorWorkspaceName> name;  // set while a test runs
  String folder;                       // empty for a database

  HRESULT GetLocatorWorkspaceName(ILocatorWorkspaceName** out) override { return name.CopyTo(out); }
  HRESULT GetIndexTableName(const char16_t* locator, BSTR* out) override {
    return HandOut(
        folder.empty() ? locator + String(u"_lox") : JoinPath(folder, locator + String(u".lox")),
        out);
  }

  HRESULT GetLocatorNames(int32_t, const char16_t*, IEnumLocatorName**) override { return No(); }
  HRESULT GetLocators(int32_t, const char16_t*, IEnumLocator**) override { return No(); }
  HRESULT GetLocatorName(const char16_t*, ILocatorName**) override { return No(); }
  HRESULT GetLocator(const char16_t*, ILocator**) override { return No(); }
  HRESULT GetLocatorStyle(const char16_t*, ILocatorStyle**) override { return No(); }
  HRESULT AddLocator(const char16_t*, ILocator*, const char16_t*, ITrackCancel*,
                     ILocator**) override {
    return No();
  }
  HRESULT AddLocatorStyle(const char16_t*, ILocatorStyle*) override { return No(); }
  HRESULT SaveLocator(ILocator*) override { return No(); }
  HRESULT DeleteLocator(const char16_t*) override { return No(); }
  HRESULT RenameLocator(const char16_t*, const char16_t*) override { return No(); }
  HRESULT CopyLocator(const char16_t*, const char16_t*) override { return No(); }
  HRESULT RebuildLocator(const char16_t*, ITrackCancel*) override { return No(); }
  HRESULT AddLocatorWithSuggestions(const char16_t*, ILocator*, const char16_t*, ITrackCancel*,
                                    ILocator**) override {
    return No();
  }
  HRESULT HasCompleterFormat(const char16_t*, VARIANT_BOOL*) override { return No(); }
  HRESULT StoreLocator(ILocator*, const char16_t*, IPropertySet*) override { return No(); }
  HRESULT BuildSuggestions(const char16_t*) override { return No(); }
  HRESULT RemoveSuggestions(const char16_t*) override { return No(); }
  HRESULT GetIndexTableNames(IEnumBSTR**) override { return No(); }
  HRESULT SplitName(const char16_t*, BSTR*, BSTR*) override { return No(); }
  HRESULT PutMetadata(const char16_t*, IPropertySet*) override { return No(); }
  HRESULT GetMetadata(const char16_t*, IPropertySet**) override { return No(); }
  HRESULT GetMetadataFlag(const char16_t*, VARIANT_BOOL*) override { return No(); }
  HRESULT GetMaxNameLength(int32_t*) override { return No(); }
  HRESULT GetIndexTableNameForLocator(const char16_t*, BSTR*) override { return No(); }

 private:
  static HRESULT No() { return E_NOTIMPL; }
};

class StorageWorkspaceName final : public ComObject<ILocatorWorkspaceName, IName> {
 public:
  StorageWorkspaceName(IWorkspace* place, ILocatorWorkspace* locators, Kind kind)
      : place_(place), locators_(locators), kind_(kind) {}
  HRESULT GetWorkspaceName(IWorkspaceName** out) override { return place_->GetWorkspaceName(out); }
  HRESULT GetKind(int32_t* out) override { return *out = kind_, S_OK; }
  HRESULT Open(IUnknown** out) override { return ComPtr<IUnknown>(locators_).CopyTo(out); }

  HRESULT GetPath(BSTR*) override { return E_NOTIMPL; }
  HRESULT SetPath(const char16_t*) override { return E_NOTIMPL; }
  HRESULT SetWorkspaceName(IWorkspaceName*) override { return E_NOTIMPL; }
  HRESULT PutNameString(const char16_t*) override { return E_NOTIMPL; }
  HRESULT GetNameString(BSTR*) override { return E_NOTIMPL; }

 private:
  ComPtr<IWorkspace> place_;
  ComPtr<ILocatorWorkspace> locators_;
  Kind kind_;
};

// The properties by which a locator finds its storage.
inline ComPtr<IPropertySet> NamedLocator(const char16_t* name) {
  ComPtr<IPropertySet> set = NewPropertySet();
  set->SetProperty(u"SafeLocatorName", Variant(name));
  return set;
}

}  // namespace Vrel

#endif  // TESTS_STORAGE_LOCATOR_STORAGE_WORKSPACE_H_
