// What the library itself asks of a workspace: names, index tables, metadata.
#ifndef INTERFACES_WORKSPACES_ENTRIES_LOCATOR_WORKSPACE_IMPL_H_
#define INTERFACES_WORKSPACES_ENTRIES_LOCATOR_WORKSPACE_IMPL_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct IEnumBSTR;
struct IPropertySet;

struct ILocatorWorkspaceImpl : IUnknown {
  static constexpr GUID kIid = Uuid("DED652C8-6F36-42A2-866F-B842F04EAB5A");
  virtual HRESULT GetIndexTableNames(IEnumBSTR** out) = 0;  // databases; may be null
  // Where a locator's storage is. Databases: the name and "_lox"; folders: the full path of the
  // ".lox" file.
  virtual HRESULT GetIndexTableName(const char16_t* name, BSTR* out) = 0;
  virtual HRESULT SplitName(const char16_t* qualified_name, BSTR* owner, BSTR* name) = 0;
  virtual HRESULT PutMetadata(const char16_t* name, IPropertySet* metadata) = 0;
  virtual HRESULT GetMetadata(const char16_t* name, IPropertySet** out) = 0;
  virtual HRESULT GetMetadataFlag(const char16_t* name, VARIANT_BOOL* has_metadata) = 0;
  // 256; enterprise databases 31, local geodatabases 32.
  virtual HRESULT GetMaxNameLength(int32_t* units) = 0;
  // The name that the workspace gives the index table of a locator.
  virtual HRESULT GetIndexTableNameForLocator(const char16_t* name, BSTR* out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_WORKSPACES_ENTRIES_LOCATOR_WORKSPACE_IMPL_H_
