/*
 * Serves one table or view of a SQLite file as a class with fields, rows, cursors, an extent and
 * metadata. Public methods that run SQL take the store's lock, and those that write open a write
 * scope inside it and commit last, so a failure leaves before the commit. Insert, Update, Read and
 * LastRow take no lock and count on their caller's. The description is replaced under both the
 * store's lock and info_lock_, so code holding the first reads info_ directly and other code goes
 * through Info.
 */
#include "platform/data/stored_table.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "platform/data/cursors.h"
#include "platform/data/metadata_table.h"

namespace Vrel {

// has_shape_ reads the description that info_ then moves away, so it must be declared before info_
// in the class.
CTable::CTable(std::shared_ptr<class Store> store, TableInfoPtr info, IWorkspace* workspace,
               TableOwner* owner)
    : store_(std::move(store)),
      has_shape_(info->shape >= 0),
      info_(std::move(info)),
      workspace_(workspace),
      owner_(owner) {
  CountToZero();
}

// The owner's list holds a plain pointer to this table, so it must be removed before the object is
// gone.
CTable::~CTable() {
  if (owner_) owner_->tables.Remove(this);
}

// The caller gets a share of the description, which stays valid when Rename puts another in its
// place.
TableInfoPtr CTable::Info() const {
  std::lock_guard lock(info_lock_);
  return info_;
}

// Reads info_ without info_lock_, so the caller must hold the store's lock.
NamedTable CTable::Named() const {
  return {info_, info_->quoted + ".", owner_ ? owner_->user : String()};
}

// Feature classes alone have a shape field, and only files that stand alone have sessions.
void* CTable::QueryMore(const GUID& iid) {
  if (has_shape_ && iid == IFeatureClass::kIid) return static_cast<IFeatureClass*>(this);
  if (has_shape_ && iid == ITableExtent::kIid) return static_cast<ITableExtent*>(this);
  if (owner_ && iid == IMetadata::kIid) return static_cast<IMetadata*>(this);
  bool has_sessions = owner_ && owner_->type != kFolderWorkspace;
  if (has_sessions && iid == INeedsEditSession::kIid) return static_cast<INeedsEditSession*>(this);
  return nullptr;
}

// ---- Fields ------------------------------------------------------------------------------------

HRESULT CTable::FindField(const char16_t* name, int32_t* out) {
  return Info()->fields->FindField(name, out);
}

HRESULT CTable::get_Fields(IFields** out) { return Info()->fields.CopyTo(out); }

HRESULT CTable::HasIdentifierField(VARIANT_BOOL* out) {
  return HandOut(Info()->identifier >= 0, out);
}

HRESULT CTable::GetIdentifierFieldName(BSTR* out) {
  // The capture holds the description for the whole call, so the column's name cannot vanish
  // during a rename.
  return GuardOut(out, [&, info = Info()] {
    return info->identifier < 0 ? E_FAIL : HandOut(info->columns[info->identifier].name, out);
  });
}

HRESULT CTable::GetShapeFieldName(BSTR* out) {
  return GuardOut(out, [&, info = Info()] {
    return has_shape_ ? HandOut(info->columns[info->shape].name, out) : E_FAIL;
  });
}

HRESULT CTable::AddIndex(IIndex* index) {
  if (!index) return Refused(E_INVALIDARG);
  return Guard([&] {
    BString name;
    VARIANT_BOOL unique = VARIANT_FALSE, ascending = VARIANT_TRUE;
    ComPtr<IFields> fields;
    Check(index->GetName(name.Out()));
    Check(index->GetUnique(&unique));
    Check(index->GetAscending(&ascending));
    Check(index->GetFields(fields.Out()));
    String index_name = LocalTableName(name, owner_ ? owner_->user : String());
    int32_t count = 0;
    // Without fields the count stays 0 and is refused below.
    if (fields) Check(fields->GetCount(&count));
    if (index_name.empty() || count == 0) return E_INVALIDARG;

    StoreLock lock(*store_);
    std::string columns;
    for (int32_t i = 0; i < count; ++i) {
      ComPtr<IField> field;
      BString column;
      Check(fields->GetField(i, field.Out()));
      if (!field) return E_INVALIDARG;
      Check(field->GetName(column.Out()));
      // Names are looked up and then written as the table spells them, so only its own columns get
      // into the SQL. The one direction goes for each column: a and b, not ascending, give a DESC,
      // b DESC, with both names quoted.
      int32_t at = info_->Find(column);
      if (at < 0) return E_INVALIDARG;
      if (i) columns += ", ";
      columns += QuoteName(info_->columns[at].name) + (ascending ? "" : " DESC");
    }
    WriteScope write(*store_, WriteScope::kOneStatement);
    store_->Run((unique ? "CREATE UNIQUE INDEX " : "CREATE INDEX ") + QuoteName(index_name) +
                " ON " + info_->quoted + " (" + columns + ")");
    write.Commit();
    return S_OK;
  });
}

// ---- Rows --------------------------------------------------------------------------------------

template <class Face>
HRESULT CTable::NewRow(CRow::Kind kind, Face** out) {
  // Nothing is written until the row is stored. The row takes the description as it is now, and
  // QueryInterface adds the reference that the caller receives.
  return GuardOut(out, [&] {
    auto row = MakeObject<CRow>(kind);
    row->Values().Bind(ComPtr<CTable>(this), Info());
    return row->QueryInterface(Face::kIid, reinterpret_cast<void**>(out));
  });
}
HRESULT CTable::CreateRow(IRow** out) { return NewRow(CRow::kRow, out); }
HRESULT CTable::CreateFeature(IFeature** out) { return NewRow(CRow::kRow, out); }
HRESULT CTable::NewRowBuffer(IRowBuffer** out) { return NewRow(CRow::kBuffer, out); }
HRESULT CTable::NewFeatureBuffer(IFeatureBuffer** out) { return NewRow(CRow::kBuffer, out); }

// The largest row number, which OpenReading hands to the page reader when a cursor is opened. The
// statement is kept for the next cursor.
int64_t CTable::LastRow() {
  if (!last_row_) {
    last_row_ = store_->Prepare("SELECT max(" + info_->row_id + ") FROM " + info_->quoted);
  }
  last_row_.Step();
  // max over no rows is NULL. The smallest number stands for it because row numbers may be
  // negative, so 0 or -1 could be real ones.
  int64_t row = last_row_.IsNull(0) ? std::numeric_limits<int64_t>::min() : last_row_.Integer(0);
  // A statement that is not reset would keep its read transaction open.
  last_row_.Reset();
  return row;
}

// Reads one row with all its columns and throws E_FAIL when there is none. The caller holds the
// store's lock.
void CTable::Read(int64_t row_id, RowValues* row) {
  std::vector<int32_t> all(info_->columns.size());
  std::iota(all.begin(), all.end(), 0);
  std::string condition = info_->row_id + " = " + std::to_string(row_id);
  Page page;
  PageReader(*store_, info_, row_id, std::move(condition), std::move(all)).Read(*store_, &page);
  if (page.rows.empty()) throw StatusError{E_FAIL};
  // The page ends with this call, so the row needs a copy of its record.
  row->Copy(page, page.rows[0]);
}

// False when there is such a row already.
bool CTable::TryInsertAs(int64_t row_id) {
  // Parameter 1 is the row number; Insert has bound the others before, and they stay bound for a
  // second run.
  insert_.Bind(1, row_id);
  try {
    insert_.Run();
    return true;
  } catch (const StatusError&) {
    // Read at once, before another call on the connection replaces the code. Only a number that is
    // taken is forgiven; a broken NOT NULL or UNIQUE of another column goes on to the caller.
    const int reason = sqlite3_extended_errcode(store_->db());
    if (reason != SQLITE_CONSTRAINT_PRIMARYKEY && reason != SQLITE_CONSTRAINT_ROWID) throw;
    SetErrorInfo(nullptr);  // the row gets another place
    return false;
  }
}

// Needs the store's lock and a write scope around it. A wanted number is a wish: when it is taken,
// the row gets one from SQLite, and the number it really has is returned.
int64_t CTable::Insert(const RowValues& row, std::optional<int64_t> wanted) {
  if (info_->row_id.empty()) throw StatusError{E_ACCESSDENIED};  // as GetPrivileges says
  const std::vector<Column>& columns = info_->columns;
  // The identifier is left out because the row number is already the first parameter, and SQLite
  // refuses values for generated columns.
  auto is_written = [&](size_t i) {
    return static_cast<int32_t>(i) != info_->identifier && !columns[i].is_generated;
  };
  if (!insert_) {
    // With id as row number and identifier beside a and b, this gives (id, a, b) VALUES (?, ?, ?).
    std::string names = info_->row_id, places = "?";
    for (size_t i = 0; i < columns.size(); ++i) {
      if (!is_written(i)) continue;
      names += ", " + columns[i].quoted;
      places += ", ?";
    }
    insert_ = store_->Prepare("INSERT INTO " + info_->quoted + " (" + names + ") VALUES (" +
                              places + ")");
    cells_.resize(columns.size());
  }

  // May be null, hence the test before bounds are added.
  Transaction::Change* change = store_->NoteChange(*info_);
  bytes_.clear();
  Bounds bounds;
  bool has_bounds = false;
  for (size_t i = 0; i < columns.size(); ++i) {
    if (!is_written(i)) continue;
    const VARIANT* value = row.FindSet(i);
    Variant copy;
    // A value that was not set comes from the fetched record, or is empty in a new row, so a
    // fetched row can be inserted as a copy.
    if (!value) {
      Check(row.GetValue(static_cast<int32_t>(i), copy.Out()));
      value = &copy.Get();
    }
    if (CellFromValue(columns[i], *value, &cells_[i], &bytes_, &bounds)) has_bounds = true;
  }
  // Binding waits until all values are converted, because bytes_ may move while it grows and
  // earlier pointers would then be stale. Counting starts at 1 and is raised first, so columns
  // begin at parameter 2.
  int place = 1;
  for (size_t i = 0; i < columns.size(); ++i) {
    if (is_written(i)) BindCell(insert_, ++place, cells_[i], bytes_.data());
  }
  if (!wanted || !TryInsertAs(*wanted)) {
    // A NULL row number makes SQLite choose one.
    insert_.BindNull(1);
    insert_.Run();
  }
  int64_t row_id = sqlite3_last_insert_rowid(store_->db());
  // Identifiers are handed out with 32 bits: 2147483648 would turn into -2147483648. The row
  // exists by now, so it is deleted before the failure is thrown.
  if (row_id != static_cast<int32_t>(row_id)) {
    store_->Run("DELETE FROM " + info_->quoted + " WHERE " + info_->row_id + " = " +
                std::to_string(row_id));
    throw StatusError{FailForLargeNumber(*info_, row_id)};
  }
  if (has_bounds && change) change->Add(bounds);
  return row_id;
}

// Writes just the columns marked as changed, and succeeds without touching the file when there are
// none. The row may come from another object for the same table, so the store and the stored name
// are compared instead of the table pointer.
void CTable::Update(RowValues& row) {
  bool is_ours = row.table() && row.is_stored() && &row.table()->store() == store_.get() &&
                 row.info()->stored_name == info_->stored_name;
  if (!is_ours) throw StatusError{E_INVALIDARG};
  // Change marks are counted by the row's own description, so its columns are used here.
  const std::vector<Column>& columns = row.info()->columns;
  std::string sql;
  for (size_t i = 0; i < columns.size(); ++i) {
    if (row.IsChanged(i)) sql += (sql.empty() ? "" : ", ") + columns[i].quoted + " = ?";
  }
  if (sql.empty()) return;
  sql = "UPDATE " + info_->quoted + " SET " + sql + " WHERE " + info_->row_id + " = ?";
  // Rows that change the same columns one after the other share the prepared statement.
  if (sql != update_sql_) {
    update_ = store_->Prepare(sql);
    update_sql_ = sql;
  }

  Transaction::Change* change = store_->NoteChange(*info_);
  cells_.resize(columns.size());
  bytes_.clear();
  Bounds bounds;
  bool has_bounds = false;
  for (size_t i = 0; i < columns.size(); ++i) {
    if (!row.IsChanged(i)) continue;
    // FindSet is not null here, since SetValue marks a value as set and changed together.
    if (CellFromValue(columns[i], *row.FindSet(i), &cells_[i], &bytes_, &bounds)) has_bounds = true;
  }
  // Changed columns take the parameters from 1 on and the row number the last: with two of them it
  // is parameter 3.
  int place = 0;
  for (size_t i = 0; i < columns.size(); ++i) {
    if (row.IsChanged(i)) BindCell(update_, ++place, cells_[i], bytes_.data());
  }
  update_.Bind(++place, row.row_id());
  update_.Run();
  // SQLite counts matched rows even if their values stay the same, so 0 means that the row is no
  // longer there.
  if (sqlite3_changes(store_->db()) == 0) throw StatusError{E_FAIL};
  if (has_bounds && change) change->Add(bounds);
}

// ---- Choosing rows -----------------------------------------------------------------------------

std::string CTable::Condition(IQueryFilter* filter) const {
  // Without a filter the text is empty. Callers put the result straight behind WHERE, so it has to
  // be a full condition then too.
  BString text;
  if (filter) Check(filter->GetWhere(text.Out()));
  NamedTable table = Named();
  return ConditionAsSql(text, {&table, 1});
}

namespace {

// For a member whose body reads by the condition, and names it when that fails: people write conditions, so
// it may be the cause.
template <class T, class Body>
HRESULT ReadByCondition(IQueryFilter* filter, T* out, Body&& body) {
  return GuardOut(out, [&] {
    // An error text left from an earlier call would otherwise be quoted as the reason for this
    // one.
    SetErrorInfo(nullptr);
    const HRESULT hr = Guard(body);
    BString text;
    // The result stays as it is unless it is E_FAIL and the filter has a condition to name.
    if (hr != E_FAIL || !filter || filter->GetWhere(text.Out()) != S_OK || text.IsEmpty())
      return hr;
    // Taken before FailWith, which sets a text of its own.
    const String reason = TakeErrorText();
    String condition = text.Str();
    std::ranges::replace(condition, u'"', u'`');  // quotes names as well, and ends no Excerpt
    return FailWith(hr, u"The rows cannot be read with the condition %s%s", condition,
                    Sentence(reason.empty() ? u"." : u": " + reason));
  });
}

}  // namespace

HRESULT CTable::DeleteRows(IQueryFilter* filter) {
  return Guard([&] {
    StoreLock lock(*store_);
    std::string rows = info_->quoted + " WHERE " + Condition(filter);
    // Only prepared and then dropped: a condition that does not pass throws here, before a write
    // scope is open.
    store_->PrepareReading("SELECT 1 FROM " + rows);  // the condition can only read
    WriteScope write(*store_, WriteScope::kSteps);
    Transaction::Change* change = store_->NoteChange(*info_);
    store_->Run("DELETE FROM " + rows);
    // When no row is left, the bounds gathered so far are dropped and the change is marked as
    // covering everything.
    if (change && info_->shape >= 0 &&
        !store_->Prepare("SELECT 1 FROM " + info_->quoted + " LIMIT 1").Step()) {
      *change = {};
      change->covers_all = true;
    }
    write.Commit();
  });
}

HRESULT CTable::CountRows(IQueryFilter* filter, int32_t* out) {
  return ReadByCondition(filter, out, [&] {
    StoreLock lock(*store_);
    Statement count = store_->PrepareReading("SELECT count(*) FROM " + info_->quoted + " WHERE " +
                                             Condition(filter));
    // Lives until the count is done, and the counting happens within the single Step. More rows
    // than 32 bits can tell are given as 2147483647.
    const CancellableReading reading(*store_);
    count.Step();
    *out = static_cast<int32_t>(
        std::min<int64_t>(count.Integer(0), std::numeric_limits<int32_t>::max()));
  });
}

HRESULT CTable::OpenReading(IQueryFilter* filter, bool recycling, bool updates, ICursor** out) {
  return ReadByCondition(filter, out, [&] {
    StoreLock lock(*store_);
    BString names;
    if (filter) Check(filter->GetSubFields(names.Out()));
    std::vector<int32_t> fetched;
    NamedTable named = Named();
    // Tells whether the name is a column. One named twice is fetched once, at its first place.
    const auto fetch = [&](const String& name) {
      const Column* column = nullptr;
      FindColumn(name, {&named, 1}, &column);
      if (!column) return false;
      // The column found lies in info_->columns, which Named shares, so the distance between the
      // pointers is its index.
      const auto at = static_cast<int32_t>(column - info_->columns.data());
      if (std::ranges::find(fetched, at) == fetched.end()) fetched.push_back(at);
      return true;
    };
    // A name that is no column is split at its commas and tried again, so "a,b" quoted as one
    // finds a and b. Parts that are still unknown are passed over.
    for (const String& name : ReadNameList(names)) {
      // AddSubField quotes several names that are added at once as one.
      if (!fetch(name)) std::ranges::for_each(DelimitedList(name, u",", true, true), fetch);
    }
    // No names, or none that is known, means all columns.
    if (fetched.empty()) {
      fetched.resize(info_->columns.size());
      std::iota(fetched.begin(), fetched.end(), 0);
    }
    std::string condition = Condition(filter);

    // All columns of a view are read, whatever the filter names.
    if (info_->row_id.empty()) {  // a view: its rows have no numbers to go by
      std::string select;
      for (const Column& column : info_->columns) {
        select += (select.empty() ? "SELECT " : ", ") + column.quoted;
      }
      select += " FROM " + info_->quoted + " WHERE " + condition;
      *out = ReadQuery(*store_, select, info_->columns, false, recycling).Detach();
      return;
    }
    *out =
        MakeObject<CReadCursor>(
            this, PageReader(*store_, info_, LastRow(), std::move(condition), std::move(fetched)),
            recycling, updates)
            .Detach();
  });
}

HRESULT CTable::OpenCursor(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** out) {
  return OpenReading(filter, recycling, false, out);
}
HRESULT CTable::OpenUpdateCursor(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** out) {
  return OpenReading(filter, recycling, true, out);
}
HRESULT CTable::OpenInsertCursor(VARIANT_BOOL, ICursor** out) {
  // The buffering flag has no effect here.
  return GuardOut(out, [&] {
    StoreLock lock(*store_);
    *out = MakeObject<CInsertCursor>(this).Detach();
  });
}

HRESULT CTable::OpenFeatureUpdateCursor(IQueryFilter* filter, VARIANT_BOOL recycling,
                                        IFeatureCursor** out) {
  // The same cursor as for plain rows, handed out by its other interface.
  return GuardOut(out, [&] {
    ComPtr<ICursor> cursor;
    Check(OpenUpdateCursor(filter, recycling, cursor.Out()));
    *out = cursor.As<IFeatureCursor>().Detach();
  });
}
HRESULT CTable::OpenFeatureInsertCursor(VARIANT_BOOL buffering, IFeatureCursor** out) {
  return GuardOut(out, [&] {
    ComPtr<ICursor> cursor;
    Check(OpenInsertCursor(buffering, cursor.Out()));
    *out = cursor.As<IFeatureCursor>().Detach();
  });
}

// ---- The class as a whole ----------------------------------------------------------------------

// From the name, so that it is the same for every copy of the file and after a VACUUM.
HRESULT CTable::GetRegistrationNumber(int32_t* out) {
  // Case does not count, as units are raised before they are mixed in: both "a" and "A" give
  // 3289118412, and 1141634764 without the top bit. Dropping that bit keeps the number from being
  // negative, so -1 is left for tables that are not listed. Two names may share a number.
  const TableInfoPtr info = Info();
  uint32_t hash = 2166136261u;  // FNV-1a over the units
  for (char16_t unit : info->name) hash = (hash ^ ToUpper(unit)) * 16777619u;
  return HandOut(info->is_listed ? static_cast<int32_t>(hash & 0x7FFFFFFF) : -1, out);
}

HRESULT CTable::GetExtension(IClassExtension** out) {
  StoreLock lock(*store_);
  return extension_.CopyTo(out);
}
HRESULT CTable::PutExtension(IClassExtension* extension) {
  // Declared before the lock and so destroyed after it, when releasing the old extension may run
  // code of its own.
  ComPtr<IClassExtension> other(extension);  // the old one goes outside the lock
  StoreLock lock(*store_);
  std::swap(extension_, other);
  return S_OK;
}

HRESULT CTable::GetExtent(IEnvelope** out) {
  return GuardOut(out, [&] {
    StoreLock lock(*store_);
    const Bounds bounds = MeasureExtent();
    auto envelope = CreateObject<IEnvelope>(kEnvelopeClass);
    if (!envelope) return E_FAIL;
    Check(envelope->SetSpatialReference(info_->columns[info_->shape].reference.Get()));
    // Without shapes the envelope has a reference but no bounds.
    if (!std::isnan(bounds.x_min)) {
      Check(envelope->SetBounds(bounds.x_min, bounds.y_min, bounds.x_max, bounds.y_max));
    }
    *out = envelope.Detach();
    return S_OK;
  });
}

// The first number grows with changes made through this connection, the second differs after
// another connection has committed. S_FALSE says that a transaction is open, so the numbers must
// not be used to keep a result. MeasureExtent calls this with the lock held, so the lock must
// allow the same thread in twice.
HRESULT CTable::GetChanges(int64_t* own, int64_t* others) {
  if (!own || !others) return Refused(E_POINTER);
  return Guard([&] {
    StoreLock lock(*store_);
    if (!data_version_) data_version_ = store_->Prepare("PRAGMA data_version");
    data_version_.Step();
    *own = sqlite3_total_changes64(store_->db());
    *others = data_version_.Integer(0);
    data_version_.Reset();
    // What a transaction undoes does not count as a change.
    return sqlite3_get_autocommit(store_->db()) ? S_OK : S_FALSE;
  });
}

// Not-a-number without any shape.
Bounds CTable::MeasureExtent() {
  // Measuring reads the whole table, so the result is kept until one of the two numbers differs.
  // They count for the whole file, so a write to another table also leads to a new measurement.
  int64_t now[2];
  const HRESULT may_keep = GetChanges(&now[0], &now[1]);
  Check(may_keep);
  if (std::ranges::equal(now, measured_at_)) return measured_;
  // The inner query gives the shape column the short name s. Empty shapes yield NULL, which min
  // and max pass over.
  Statement measure = store_->Prepare(
      "SELECT min(ST_MinX(s)), min(ST_MinY(s)), max(ST_MaxX(s)), max(ST_MaxY(s)) FROM (SELECT " +
      info_->columns[info_->shape].quoted + " s FROM " + info_->quoted + ")");
  const CancellableReading reading(*store_);
  measure.Step();
  // Set after the step, so a cancelled or failed reading leaves the former extent in place.
  measured_ = {NAN, NAN, NAN, NAN};
  if (!measure.IsNull(0)) {
    measured_ = {measure.Real(0), measure.Real(1), measure.Real(2), measure.Real(3)};
  }
  // Inside a transaction the result is returned but not tied to the numbers: a rollback takes the
  // rows back while the count of changes stays, and an extent with undone rows would look current.
  if (may_keep == S_OK) std::ranges::copy(now, measured_at_);
  return measured_;
}

HRESULT CTable::GetName(BSTR* out) { return HandOut(Info()->name, out); }

HRESULT CTable::GetWorkspaceName(IWorkspaceName** out) {
  return GuardOut(out, [&] { return workspace_ ? workspace_->GetWorkspaceName(out) : S_OK; });
}

HRESULT CTable::GetFullName(IName** out) {
  return GuardOut(out, [&] {
    TableInfoPtr info = Info();
    ComPtr<IWorkspaceName> workspace_name;
    Check(GetWorkspaceName(workspace_name.Out()));
    auto name = CreateObject<IDatasetName>(has_shape_ ? kFeatureClassNameClass : kTableNameClass);
    if (!name) return E_FAIL;
    Check(name->PutName(info->name.c_str()));
    Check(name->PutWorkspaceName(workspace_name.Get()));
    // Only the name of a feature class has this interface, so info->shape is a valid index inside.
    if (ComPtr<IFeatureClassName> shapes = name.As<IFeatureClassName>()) {
      Check(shapes->PutShapeFieldName(info->columns[info->shape].name.c_str()));
    }
    return name->QueryInterface(IName::kIid, reinterpret_cast<void**>(out));
  });
}

// The statements carry the table's old name. update_sql_ must go with update_, or Update would
// find the same text and run an empty statement.
void CTable::ForgetStatements() {
  last_row_ = {};
  insert_ = {};
  update_ = {};
  update_sql_.clear();
}

HRESULT CTable::Delete() {
  return Guard([&] {
    StoreLock lock(*store_);
    // SQLite refuses to drop a table while a statement on it is still running.
    ForgetStatements();
    WriteScope write(*store_, WriteScope::kSteps);
    DropStoredTable(*store_, *info_);
    write.Commit();
    // After the commit, so a table that could not be dropped stays in the list.
    if (owner_) owner_->tables.Remove(this);  // a new table of the name is another one
  });
}

HRESULT CTable::Rename(const char16_t* name) {
  // In a folder the table's name is that of its file, which may be open elsewhere.
  if (!owner_ || owner_->type == kFolderWorkspace) return Refused(E_NOTIMPL);
  return Guard([&] {
    StoreLock lock(*store_);
    String new_name = LocalTableName(ViewOf(name), owner_->user);
    ForgetStatements();
    WriteScope write(*store_, WriteScope::kSteps);
    RenameStoredTable(*store_, *info_, new_name);
    // Read back inside the write scope: if the new table cannot be found, the rename is not
    // committed and info_ stays as it was.
    TableInfoPtr renamed = ReadTable(*store_, new_name);
    if (!renamed) return E_FAIL;
    write.Commit();
    // Held just for the exchange, since Info may be called by threads that do not hold the store's
    // lock.
    std::lock_guard info_lock(info_lock_);
    info_ = std::move(renamed);
    return S_OK;
  });
}

HRESULT CTable::GetPrivileges(int32_t* out) {
  // A view has no row numbers to write by, and Insert refuses it for the same reason.
  const bool reads_only = Info()->row_id.empty() || store_->IsReadOnly();
  return HandOut(reads_only ? int32_t{kRead} : kRead | kUpdate | kInsert | kDelete, out);
}

HRESULT CTable::NeedsSession(VARIANT_BOOL* out) { return HandOut(true, out); }

HRESULT CTable::GetMetadata(IPropertySet** out) {
  return GuardOut(out, [&] {
    StoreLock lock(*store_);
    ComPtr<IPropertySet> metadata =
        ReadStoredMetadata(*store_, IWorkspaceMetadata::kTable, info_->name);
    // A table without stored metadata gets an empty set, which the caller can fill and hand to
    // PutMetadata.
    if (!metadata) metadata = CreateObject<IPropertySet>(kXmlPropertySetClass);
    *out = metadata.Detach();
    return *out ? S_OK : E_OUTOFMEMORY;
  });
}

HRESULT CTable::PutMetadata(IPropertySet* metadata) {
  return Guard([&] {
    StoreLock lock(*store_);
    WriteScope write(*store_, WriteScope::kSteps);
    WriteStoredMetadata(*store_, IWorkspaceMetadata::kTable, info_->name, metadata);
    write.Commit();
  });
}

}  // namespace Vrel
