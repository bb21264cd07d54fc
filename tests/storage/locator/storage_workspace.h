// A folder or database of locators, as far as their storages ask for it.
//
//   auto workspace = MakeObject<StorageWorkspace>();
//   workspace->folder = folder / u"";
//   workspace->name = MakeObject<StorageWorkspaceName>(place, workspace.Get(), kind);
//   …
//   workspace->name.Reset();                         // both hold each other
#ifndef TESTS_STORAGE_LOCATOR_STORAGE_WORKSPACE_H_
#define TESTS_STORAGE_LOCATOR_STORAGE_WORKSPACE_H_

#include "interfaces/workspaces/entries/locator_workspace_impl.h"
#include "module/workspaces/test_locators.h"
#include "platform/core/path.h"
#include "platform/core/values.h"
#include "platform/data/names.h"
#include "platform/data/property_set.h"
#include "platform/data/workspace.h"

namespace Vrel {

// Stands in for a workspace of which a storage needs just the place of its index table. The other
// calls of the interface answer E_NOTIMPL, so code that begins to depend on one of them gets an
// error and not an invented value.
class StorageWorkspace final : public TestWorkspace<ILocatorWorkspaceImpl> {
 public:
  String folder;  // empty for a database

  // Decides between the two kinds of storage. For the locator "Town" an empty folder gives the
  // table name "Town_lox", and a folder gives the path of "Town.lox" inside it.
  HRESULT GetIndexTableName(const char16_t* locator, BSTR* out) override {
    return HandOut(
        folder.empty() ? locator + String(u"_lox") : JoinPath(folder, locator + String(u".lox")),
        out);
  }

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

// Leads from a locator workspace to the workspace that holds its data, and back again through
// Open. Both are held by ComPtr, so a StorageWorkspace that keeps this object as its name forms a
// cycle that reference counting alone cannot free.
class StorageWorkspaceName final : public ComObject<ILocatorWorkspaceName, IName> {
 public:
  StorageWorkspaceName(IWorkspace* place, ILocatorWorkspace* locators, Kind kind)
      : place_(place), locators_(locators), kind_(kind) {}
  HRESULT GetWorkspaceName(IWorkspaceName** out) override { return place_->GetWorkspaceName(out); }
  // The comma operator stores the kind first and then makes S_OK the value returned.
  HRESULT GetKind(int32_t* out) override { return *out = kind_, S_OK; }
  // Hands out the existing locator workspace each time and opens nothing, so a caller sees the
  // folder that the test has set.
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
  // The set holds this one property, so code under test that looks for another finds nothing put
  // there by this helper.
  set->SetProperty(u"SafeLocatorName", Variant(name));
  return set;
}

}  // namespace Vrel

#endif  // TESTS_STORAGE_LOCATOR_STORAGE_WORKSPACE_H_
