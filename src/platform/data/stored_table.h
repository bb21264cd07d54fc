// Tables of a GeoPackage.
#ifndef PLATFORM_DATA_STORED_TABLE_H_
#define PLATFORM_DATA_STORED_TABLE_H_

#include <mutex>
#include <optional>

#include "platform/data/class_extensions.h"
#include "platform/data/condition.h"
#include "platform/data/live_objects.h"
#include "platform/data/metadata.h"
#include "platform/data/names.h"
#include "platform/data/stored_row.h"
#include "platform/data/tables.h"
#include "platform/data/workspace.h"

namespace Vrel {

// What a table knows of its workspace. Scratch tables and query results have none.
struct TableOwner {
  int32_t type;  // a WorkspaceType
  String user;   // whose tables they are, of an enterprise workspace
  LiveObjects<CTable> tables;
};

class CTable final
    : public ComObject<ITable, IObjectClass, IDataset, ITableName, ISQLPrivilege, ITableChanges,
                       OnDemand<IFeatureClass>, OnDemand<ITableExtent>, OnDemand<INeedsEditSession>,
                       OnDemand<IMetadata>> {
 public:
  // `workspace` keeps `owner` alive; both may be null.
  CTable(std::shared_ptr<Store> store, TableInfoPtr info, IWorkspace* workspace, TableOwner* owner);
  ~CTable() override;

  // Needs the store's lock, as all that writes. Info does not, so that rows can be made while
  // others write.
  const TableInfoPtr& info() const { return info_; }
  TableInfoPtr Info() const;
  Store& store() const { return *store_; }
  const std::shared_ptr<Store>& shared_store() const { return store_; }
  // The name under which conditions may speak of the table's columns.
  NamedTable Named() const;

  // The number of the row that was added last.
  int64_t LastRow();
  // Fetches one row; a missing one fails.
  void Read(int64_t row_id, RowValues* row);
  // Within a transaction. Gives the new row's number, which is the wanted one unless another row
  // has it; a number beyond 32 bits fails.
  int64_t Insert(const RowValues& row, std::optional<int64_t> wanted = {});
  // Writes what was set since the row was fetched; a row that is gone fails.
  void Update(RowValues& row);

  HRESULT FindField(const char16_t* name, int32_t* out) override;
  HRESULT get_Fields(IFields** out) override;
  HRESULT AddField(IField*) override { return E_NOTIMPL; }
  HRESULT AddIndex(IIndex* index) override;
  HRESULT HasIdentifierField(VARIANT_BOOL* out) override;
  HRESULT GetIdentifierFieldName(BSTR* out) override;
  HRESULT CreateRow(IRow** out) override;
  HRESULT NewRowBuffer(IRowBuffer** out) override;
  HRESULT DeleteRows(IQueryFilter* filter) override;
  HRESULT CountRows(IQueryFilter* filter, int32_t* out) override;
  HRESULT OpenCursor(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** out) override;
  HRESULT OpenUpdateCursor(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** out) override;
  HRESULT OpenInsertCursor(VARIANT_BOOL buffering, ICursor** out) override;

  HRESULT GetRegistrationNumber(int32_t* out) override;
  HRESULT GetExtension(IClassExtension** out) override;
  HRESULT PutExtension(IClassExtension* extension) override;

  HRESULT GetShapeFieldName(BSTR* out) override;
  HRESULT CreateFeature(IFeature** out) override;
  HRESULT NewFeatureBuffer(IFeatureBuffer** out) override;
  HRESULT OpenFeatureUpdateCursor(IQueryFilter* filter, VARIANT_BOOL recycling,
                                  IFeatureCursor** out) override;
  HRESULT OpenFeatureInsertCursor(VARIANT_BOOL buffering, IFeatureCursor** out) override;
  HRESULT GetExtent(IEnvelope** out) override;
  HRESULT GetChanges(int64_t* own, int64_t* others) override;

  HRESULT GetName(BSTR* out) override;
  HRESULT GetFullName(IName** out) override;
  HRESULT GetWorkspace(IWorkspace** out) override { return workspace_.CopyTo(out); }
  HRESULT Delete() override;
  HRESULT Rename(const char16_t* name) override;
  HRESULT PutName(const char16_t*) override { return E_NOTIMPL; }
  HRESULT GetWorkspaceName(IWorkspaceName** out) override;
  HRESULT PutWorkspaceName(IWorkspaceName*) override { return E_NOTIMPL; }

  HRESULT GetPrivileges(int32_t* out) override;
  HRESULT Grant(const char16_t*, int32_t, VARIANT_BOOL) override { return E_NOTIMPL; }
  HRESULT Revoke(const char16_t*, int32_t) override { return E_NOTIMPL; }
  HRESULT NeedsSession(VARIANT_BOOL* out) override;

  HRESULT GetMetadata(IPropertySet** out) override;
  HRESULT PutMetadata(IPropertySet* metadata) override;
  HRESULT Synchronize() override { return S_OK; }

 private:
  void* QueryMore(const GUID& iid) override;
  template <class Face>
  HRESULT NewRow(CRow::Kind kind, Face** out);
  HRESULT OpenReading(IQueryFilter* filter, bool recycling, bool updates, ICursor** out);
  std::string Condition(IQueryFilter* filter) const;
  bool TryInsertAs(int64_t row_id);
  Bounds MeasureExtent();
  void ForgetStatements();

  const std::shared_ptr<Store> store_;
  const bool has_shape_;
  mutable std::mutex info_lock_;  // of the next one, which changes under the store's lock only
  TableInfoPtr info_;             // a new one after Rename
  ComPtr<IWorkspace> workspace_;
  TableOwner* owner_;
  ComPtr<IClassExtension> extension_;

  // The extent of a table whose file does not tell it, for as long as nobody writes.
  Bounds measured_{};
  int64_t measured_at_[2] = {-1, -1};  // as GetChanges gives them

  // Kept for the next call.
  Statement data_version_;
  Statement last_row_;
  Statement insert_;
  std::string update_sql_;
  Statement update_;
  std::vector<Cell> cells_;
  std::string bytes_;
};

}  // namespace Vrel

#endif  // PLATFORM_DATA_STORED_TABLE_H_
