// Opened workspaces: folders and GeoPackages.
#ifndef PLATFORM_DATA_STORED_WORKSPACE_H_
#define PLATFORM_DATA_STORED_WORKSPACE_H_

#include "platform/data/client_connection.h"
#include "platform/data/property_set.h"
#include "platform/data/stored_table.h"
#include "platform/system/privacy.h"

namespace Vrel {

// Answers for one opened folder or GeoPackage, handing out its tables, edit sessions, metadata and
// name handling through one COM object. Open is the entry, and the constructor is private. A
// GeoPackage has a single store in store_; a folder has null there, so code that needs a store has
// to ask StoreOf with a table name instead of using the member. Tables share owner_ and hold a
// reference to the workspace, which therefore lives at least as long as they do.
class CWorkspace final
    : public ComObject<IWorkspace, IDataset, ITableStore, ISqlSyntax, IClone, IWorkspaceMetadata,
                       IWorkspaceMetadataFlag, OnDemand<IEditSession>, OnDemand<IOwnerNames>,
                       OnDemand<IClientConnection>> {
 public:
  // The one object for that class, place and user. Throws StatusError.
  static ComPtr<CWorkspace> Open(const GUID& factory, WorkspaceType type, IPropertySet* properties);
  ~CWorkspace() override;

  // Throws when there is none.
  ComPtr<CTable> FindTable(std::u16string_view name);

  HRESULT GetWorkspaceName(IWorkspaceName** out) override;
  HRESULT GetPathName(BSTR* out) override { return HandOut(path_, out); }
  HRESULT GetType(int32_t* out) override;

  HRESULT GetName(BSTR* out) override;
  HRESULT GetFullName(IName** out) override;
  HRESULT GetWorkspace(IWorkspace** out) override;
  HRESULT Delete() override { return E_NOTIMPL; }
  HRESULT Rename(const char16_t*) override { return E_NOTIMPL; }

  // A missing table comes back as kTableNotFound, whereas FindTable throws for it.
  HRESULT OpenTable(const char16_t* name, ITable** out) override;
  HRESULT CreateTable(const char16_t* name, IFields* fields, const GUID* row_class,
                      const GUID* extension_class, const char16_t* keyword, ITable** out) override;
  HRESULT CreateQuery(IQueryDefinition** out) override;

  HRESULT QualifyTableName(const char16_t* database, const char16_t* owner, const char16_t* table,
                           BSTR* out) override;
  HRESULT SplitTableName(const char16_t* name, BSTR* database, BSTR* owner, BSTR* table) override;
  HRESULT SplitColumnName(const char16_t* name, BSTR* database, BSTR* owner, BSTR* table,
                          BSTR* column) override;
  HRESULT QualifyColumnName(const char16_t* table, const char16_t* column, BSTR* out) override;
  HRESULT GetSpecialCharacter(int32_t which, BSTR* out) override;
  HRESULT GetInvalidCharacters(BSTR* out) override { return HandOut(u"$0123456789", out); }

  HRESULT Clone(IUnknown** out) override;
  HRESULT Assign(IUnknown*) override { return E_NOTIMPL; }
  HRESULT IsEqual(IUnknown* other, VARIANT_BOOL* out) override;
  // Forwards, so equal workspaces count as identical too, and a change to IsEqual changes both
  // answers.
  HRESULT IsIdentical(IUnknown* other, VARIANT_BOOL* out) override { return IsEqual(other, out); }

  HRESULT ReadMetadata(int32_t type, const char16_t* name, IPropertySet** out) override;
  HRESULT StoreMetadata(int32_t type, const char16_t* name, IPropertySet* metadata) override;
  HRESULT CanEditMetadata(int32_t type, const char16_t* name, VARIANT_BOOL* out) override;
  HRESULT DeleteMetadata(int32_t type, const char16_t* name);

  HRESULT StartEditing(VARIANT_BOOL with_undo) override;
  HRESULT StopEditing(VARIANT_BOOL save) override;
  HRESULT IsEditing(VARIANT_BOOL* out) override;
  HRESULT StartOperation() override;
  HRESULT StopOperation() override;
  HRESULT AbortOperation() override;

  HRESULT QualifyTable(const char16_t* table, BSTR* out) override;
  HRESULT IsConnectedUser(const char16_t* owner, VARIANT_BOOL* out) override;
  HRESULT GetClientHandle(QO_Connection** out) override;

 private:
  friend NamedBy NamerOf(IDataset* dataset);
  // Private because Open keeps to one object for each class, place and user; a second one made
  // directly would have an owner_ of its own and so a separate set of tables.
  CWorkspace(const GUID& factory, WorkspaceType type, String path, String user, std::string key,
             ComPtr<IPropertySet> properties, std::shared_ptr<Store> store);
  void* QueryMore(const GUID& iid) override;
  // What was recorded at construction wins over whoever is current at the time of the call; the
  // current one is asked only when nothing was recorded.
  NamedBy Namer() const { return file_.empty() ? OnBehalfOf::Current() : file_; }
  std::shared_ptr<Store> StoreOf(const String& table, bool make);
  String DefinitionOf(std::u16string_view locator) const;
  // Calls with the store that keeps the documents of that type, and the dataset's name in it.
  template <class Body>
  HRESULT WithMetadata(int32_t type, const char16_t* name, Body&& body);
  // Takes the store as an argument since store_ is null in a folder.
  ComPtr<CTable> TableIn(const std::shared_ptr<Store>& store, const String& name);
  template <class Body>
  HRESULT WithStore(Body&& body);

  // The members down to file_ are const and set during construction, so threads may read them
  // without a lock; what the pointers lead to can still change.
  const GUID factory_;
  const String path_;
  const std::string key_;
  const ComPtr<IPropertySet> properties_;
  const std::shared_ptr<Store> store_;  // null for folders
  // Who has led here: names of the workspace and files of a folder are opened later.
  const NamedBy file_ = OnBehalfOf::Current();
  // Each table made with it keeps a plain pointer to this member, so it has to stay at its address
  // until the last of them is gone.
  TableOwner owner_;
  QO_Connection client_;
};

ComPtr<IQueryDefinition> NewQueryDefinition(CWorkspace* workspace);

}  // namespace Vrel

#endif  // PLATFORM_DATA_STORED_WORKSPACE_H_
