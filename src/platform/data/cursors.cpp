/*
 * Reads table rows into pages of memory, hands them out through cursors and writes rows back, with
 * SQLite beneath. CReadCursor::NextRow takes rows from its page and, when that is used up, has
 * PageReader::Read fill another under the store's lock; AppendRow lays out the cells and bytes of
 * one row there. CInsertCursor joins its inserts to a transaction of the store, and its Flush ends
 * that batch and checks that it was kept. ReadQuery copies a query's result into a temporary store
 * and reads it with the same kind of cursor. Paging rests on row numbers: a page starts behind the
 * number read last.
 */
#include "platform/data/cursors.h"

#include <cstring>
#include <limits>

#include "platform/com/failure.h"

namespace Vrel {

namespace {

// Read tests both limits before it takes a row, so the last row of a page may pass the byte limit
// and a single huge row still gets through.
constexpr size_t kPageRows = 512;
constexpr size_t kPageBytes = 256 * 1024;
// While the file sorts for every page, pages are larger and only so many are read that way.
constexpr size_t kSortedPageRows = 16 * 1024;
constexpr size_t kSortedPageBytes = 1024 * 1024;
constexpr int kMostSorts = 8;

}  // namespace

HRESULT FailForLargeNumber(const TableInfo& table, int64_t row_id) {
  return FailWith(E_FAIL,
                  u"The table %s has a row with the identifier %d, beyond 32 "
                  u"bits. Copy it with ogr2ogr -unsetFid: that gives new ones.",
                  table.name, row_id);
}

// ---- PageReader --------------------------------------------------------------------------------

PageReader::PageReader(Store& store, TableInfoPtr info, int64_t end, std::string condition,
                       std::vector<int32_t> fetched)
    : info_(std::move(info)),
      condition_(std::move(condition)),
      fetched_(std::move(fetched)),
      last_(std::numeric_limits<int64_t>::min()),
      end_(end),
      page_bytes_(kPageBytes) {
  Prepare(store, "");
}

// Builds the query for one page. The end, ?2, is bound here because a new statement has no values
// yet; Read binds ?1 for each page. The row number is result column 0, so fetched_[i] stands in
// column i + 1.
void PageReader::Prepare(Store& store, const char* index_use) {
  const std::string& row = info_->row_id;
  std::string select = "SELECT " + row;
  for (int32_t column : fetched_) select += ", " + info_->columns[column].quoted;
  select += " FROM " + info_->quoted + index_use;
  select += " WHERE " + row + " > ?1 AND " + row + " <= ?2";
  // The condition is joined as it stands, so one with an OR at its top level has to bring its own
  // brackets.
  if (!condition_.empty()) select += " AND " + condition_;
  select_ = store.PrepareReading(select + " ORDER BY " + row);
  select_.Bind(2, end_);
}

void PageReader::FailForDamage() const {
  throw StatusError{FailWith(E_FAIL, u"The table %s is damaged.", info_->name)};
}

void PageReader::Read(Store& store, Page* page) {
  page->Clear();
  // The flag is not cleared again: once the rows before the break are handed out, later calls fail
  // here.
  if (is_damaged_) FailForDamage();
  if (is_at_end_) return;
  // After eight pages that needed a sort, the query is prepared anew without indexes. Counting on
  // to nine keeps this from being repeated for the next page.
  if (sorts_ == kMostSorts) {
    Prepare(store, " NOT INDEXED");
    ++sorts_;
  }
  select_.Bind(1, last_);
  const CancellableReading reading(store);
  try {
    while (!is_at_end_ && page->rows.size() < page_rows_ && page->size < page_bytes_) {
      is_at_end_ = !select_.Step();
      if (!is_at_end_) AppendRow(page);
    }
  } catch (...) {
    select_.Reset();
    // The rows before the failure come first; the next page begins with it.
    if (page->rows.empty() && is_damaged_) FailForDamage();
    // With rows in the page the failure is held back. last_ then moves to the last good row, so
    // the next call meets the failing row first, finds its page empty and throws.
    if (page->rows.empty()) throw;
  }
  // SQLite takes no new value for ?1 while a statement is still being stepped, so it is reset on
  // this path as on the failing one.
  select_.Reset();
  // The sum runs over all pages, so generated columns that swell a small file are stopped by their
  // total, even when no single page is large.
  if (computed_bytes_ > 0 && computed_bytes_ > BoundsOfFiles(store.db()).sorted_bytes) {
    throw StatusError{
        FailWith(E_ABORT, u"The table %s computes more than suits its file.", info_->name)};
  }
  if (!page->rows.empty()) last_ = page->rows.back().row_id;
  // The last argument sets SQLite's counter back to zero, so each page is judged by its own sorts.
  if (sqlite3_stmt_status(select_.handle(), SQLITE_STMTSTATUS_SORT, 1) > 0) {
    ++sorts_;
    page_rows_ = kSortedPageRows;
    page_bytes_ = kSortedPageBytes;
  } else {
    // Without sorts the pages grow by 1, 4, 16, 64, 256 and 512 rows. After a sorted page this
    // also brings the size back to 512.
    page_rows_ = std::min(page_rows_ * 4, kPageRows);
    page_bytes_ = kPageBytes;
  }
}

// The store's lock is held, so SQLite's values can be read without asking for the lock at each
// call.
void PageReader::AppendRow(Page* page) {
  // A row is one cell for each column of the table, fetched or not, followed by the bytes of its
  // texts and blobs. The cells are found by column index, not by their place in the query.
  size_t start = page->size;
  size_t cells_size = info_->columns.size() * sizeof(Cell);
  char* cells = page->Append(cells_size);
  // SQLite's type codes start at 1, so the zeroed cell of a column that was not fetched has none
  // of its kinds.
  if (fetched_.size() < info_->columns.size()) std::memset(cells, 0, cells_size);
  sqlite3_stmt* select = select_.handle();
  int64_t row_id = sqlite3_column_int64(select, 0);
  // Only a damaged file has its rows in another order. A page that began behind such a row would
  // give the same rows again, without end.
  if (row_id <= (page->rows.empty() ? last_ : page->rows.back().row_id)) {
    is_damaged_ = true;
    throw StatusError{E_FAIL};
  }
  for (size_t i = 0; i < fetched_.size(); ++i) {
    sqlite3_value* value = sqlite3_column_value(select, static_cast<int>(i) + 1);
    Cell cell;
    cell.kind = static_cast<uint32_t>(sqlite3_value_type(value));
    cell.size = 0;
    cell.integer = 0;
    if (cell.kind == Cell::kInteger) {
      cell.integer = sqlite3_value_int64(value);
    } else if (cell.kind == Cell::kReal) {
      cell.real = sqlite3_value_double(value);
    } else if (cell.kind != Cell::kNull) {
      // The value is asked for before its size: sqlite3_value_text may convert it, and the size
      // then counts the UTF-8 bytes.
      const void* bytes = cell.kind == Cell::kText
                              ? static_cast<const void*>(sqlite3_value_text(value))
                              : sqlite3_value_blob(value);
      cell.size = static_cast<uint32_t>(sqlite3_value_bytes(value));
      if (info_->columns[fetched_[i]].is_generated) computed_bytes_ += cell.size;
      // SQLite also gives null for an empty blob, so null means a lack of memory just where the
      // size is not zero.
      if (cell.size && !bytes) throw std::bad_alloc();
      // Offsets count from behind the cells: the first text of a row gets 0, and one that follows
      // 5 bytes gets 5.
      cell.offset = page->size - start - cells_size;
      if (cell.size) std::memcpy(page->Append(cell.size), bytes, cell.size);
    }
    // The address is reckoned from page->bytes again, so it holds even if an Append has moved the
    // buffer since the cells were laid out.
    std::memcpy(page->bytes.get() + start + fetched_[i] * sizeof(Cell), &cell, sizeof(cell));
  }
  // An identifier is handed out as a 32-bit number.
  if (info_->identifier >= 0 && row_id != static_cast<int32_t>(row_id)) {
    throw StatusError{page->rows.empty() ? FailForLargeNumber(*info_, row_id) : E_FAIL};
  }
  page->rows.push_back({row_id, start, page->size - start});
  // Pads so that the next row's cells are aligned: with an alignment of 8, a size of 45 gets 3
  // bytes and 48 gets none. The entry above leaves the padding out.
  page->Append(-page->size % alignof(Cell));
}

// ---- Cursors -----------------------------------------------------------------------------------

HRESULT CursorBase::FindField(const char16_t* name, int32_t* out) {
  return info_->fields->FindField(name, out);
}

HRESULT CursorBase::GetFields(IFields** out) { return info_->fields.CopyTo(out); }

HRESULT CursorBase::NextRow(IRow** out) {
  return GuardOut(out, [] { return E_NOTIMPL; });
}

CReadCursor::CReadCursor(CTable* table, PageReader reader, bool recycling, bool updates)
    : CursorBase(table, table->info()),
      reader_(std::move(reader)),
      page_(std::make_shared<Page>()),
      recycling_(recycling),
      updates_(updates) {}

HRESULT CReadCursor::NextRow(IRow** out) {
  if (!out) return Refused(E_POINTER);
  *out = nullptr;
  std::lock_guard guard(lock_);
  if (ended_ != S_OK) return ended_;
  HRESULT hr = Guard([&] {
    // This holds on the first call too, when the page is empty and next_ is 0.
    if (next_ == page_->rows.size()) {
      // Into another page: a recycled row may still show the last one.
      if (!spare_ || spare_.use_count() > 1) spare_ = std::make_shared<Page>();
      {
        StoreLock lock(table_->store());
        reader_.Read(table_->store(), spare_.get());
      }
      if (spare_->rows.empty()) return S_FALSE;
      page_.swap(spare_);
      next_ = 0;
    }
    const Page::Entry& entry = page_->rows[next_];
    ComPtr<CRow> row = recycled_;
    if (!row) {
      row = MakeObject<CRow>(CRow::kRow);
      row->Values().Bind(table_, info_);
      if (recycling_) recycled_ = row;
    }
    if (recycling_) {
      // A recycled row looks into the page itself, while a row that the caller keeps takes its
      // values out, since pages are filled anew.
      row->Values().Show(page_, entry);
    } else {
      row->Values().Copy(*page_, entry);
    }
    ++next_;
    *out = row.Detach();
    return S_OK;
  });
  if (hr != S_OK) ended_ = hr;
  return hr;
}

HRESULT CReadCursor::UpdateRow(IRow* row) {
  if (!updates_) return Refused(E_NOTIMPL);
  ComPtr<IStoredValues> stored = QueryFor<IStoredValues>(row);
  if (!stored) return Refused(E_INVALIDARG);
  return Guard([&] {
    Store& store = table_->store();
    StoreLock lock(store);
    WriteScope write(store, WriteScope::kOneStatement);
    table_->Update(stored->Values());
    write.Commit();
    // Marked after the commit, so values whose write failed do not pass for stored ones.
    stored->Values().MarkStored(stored->Values().row_id());
  });
}

// Turns a host's own row into one of ours. Values are matched by position, so the row must have
// its fields in the table's order; the identifier and generated columns are left out.
ComPtr<IStoredValues> CInsertCursor::CopyOf(IRowBuffer* row) {
  ComPtr<IRowBuffer> copy;
  Check(table_->NewRowBuffer(copy.Out()));
  for (int32_t i = 0; i < static_cast<int32_t>(info_->columns.size()); ++i) {
    if (i == info_->identifier || info_->columns[i].is_generated) continue;
    Variant value;
    Check(row->GetValue(i, value.Out()));
    Check(copy->SetValue(i, value));
  }
  return copy.As<IStoredValues>();
}

HRESULT CInsertCursor::InsertRow(IRowBuffer* row, VARIANT* identifier) {
  if (identifier) VariantInit(identifier);
  return Guard([&] {
    if (!row) throw StatusError{FailWith(E_INVALIDARG, u"There is no row to insert.")};
    // A host's own row class may compute its values, under its own locks and from tables of this
    // file, so it is asked before the store is locked.
    ComPtr<IStoredValues> stored = QueryFor<IStoredValues>(row);
    if (!stored) stored = CopyOf(row);
    Store& store = table_->store();
    StoreLock lock(store);
    store.NoticeLoss();
    if (written_in_) written_in_->CheckKept();  // fails until a flush has told it
    written_in_ = store.Join();
    const int32_t place = stored->Values().place;
    // The base is taken once, at the first placed row, and Flush leaves it alone. If the last row
    // is then 40, place 3 becomes row 43, whatever order the places arrive in.
    if (place > 0 && !row_before_) row_before_ = std::max<int64_t>(table_->LastRow(), 0);
    int64_t row_id = table_->Insert(stored->Values(),
                                    place > 0 ? std::optional(*row_before_ + place) : std::nullopt);
    if (place > 0) NotePlace({place, static_cast<int32_t>(row_id)});
    if (identifier) {
      identifier->vt = VT_I4;
      identifier->lVal = static_cast<int32_t>(row_id);
    }
  });
}

// Keeps the length of the run of places from 1 on and, in a heap with the smallest on top, the
// rows behind a gap. After places 1, 2 and 4 the run is 2 and 4 waits; place 3 then takes the run
// to 4 and empties the heap.
void CInsertCursor::NotePlace(const PlacedRow& row) {
  behind_gap_.push(row);
  while (!behind_gap_.empty() && behind_gap_.top().place <= filled_places_ + 1) {
    // The maximum matters for a place that comes twice: it must not shorten the run.
    filled_places_ = std::max(filled_places_, behind_gap_.top().place);
    behind_gap_.pop();
  }
}

HRESULT CInsertCursor::Flush() {
  return Guard([&] {
    Store& store = table_->store();
    StoreLock lock(store);
    // The cursor's state is taken out first, so a failure below is told once and the next batch
    // starts afresh.
    auto written_in = std::exchange(written_in_, nullptr);
    PlacedRows behind_gap = std::exchange(behind_gap_, {});
    store.EndBatch(written_in);
    if (written_in) written_in->CheckKept();
    // Rows still behind a gap are deleted, so that the placed rows which stay have no hole between
    // them.
    if (!behind_gap.empty()) Remove(std::move(behind_gap));
  });
}

// Takes the heap by value because going through it means emptying it; one prepared statement
// serves all its rows.
void CInsertCursor::Remove(PlacedRows rows) {
  Store& store = table_->store();
  const TableInfo& info = *table_->info();
  WriteScope write(store, WriteScope::kSteps);
  store.NoteChange(info);
  Statement remove = store.Prepare("DELETE FROM " + info.quoted + " WHERE " + info.row_id + " = ?");
  for (; !rows.empty(); rows.pop()) {
    remove.Run(rows.top().row_id);
  }
  write.Commit();
}

// ---- Results of queries ------------------------------------------------------------------------

ComPtr<ICursor> ReadQuery(Store& source, const std::string& select, std::vector<Column> columns,
                          bool joined, bool recycling) {
  auto info = std::make_shared<TableInfo>();
  info->quoted = "result";
  info->row_id = "rowid";
  std::string names, places;
  std::vector<int32_t> fetched;
  for (size_t i = 0; i < columns.size(); ++i) {
    // Without a type, so that values stay as they are.
    columns[i].quoted = QuoteName(std::to_string(i));
    // Numbers serve as names, so query columns that share a name do not clash. Two columns give
    // the names 0 and 1, each quoted, and the places "?, ?".
    names += (i ? ", " : "") + columns[i].quoted;
    places += i ? ", ?" : "?";
    fetched.push_back(static_cast<int32_t>(i));
  }
  info->columns = std::move(columns);
  info->Complete(joined);

  std::shared_ptr<Store> result = Store::OpenTemporary();
  StoreLock lock(*result);
  result->Run("CREATE TABLE result (" + names + ")");
  Statement read = source.PrepareReading(select);
  Statement write = result->Prepare("INSERT INTO result VALUES (" + places + ")");
  WriteScope scope(*result, WriteScope::kSteps);
  const CancellableReading reading(source, joined);  // a view may have no end
  while (read.Step()) {
    for (int i = 0; i < static_cast<int>(fetched.size()); ++i) {
      // Binding SQLite's own value carries its type along, with no conversion on the way.
      sqlite3_bind_value(write.handle(), i + 1, sqlite3_column_value(read.handle(), i));
    }
    write.Run();
  }
  scope.Commit();
  // The table gets the temporary store along with the description, and its last row is the end for
  // the reader. The cursor is made without updates.
  auto table = MakeObject<CTable>(result, info, nullptr, nullptr);
  return MakeObject<CReadCursor>(
      table.Get(), PageReader(*result, info, table->LastRow(), "", std::move(fetched)), recycling,
      false);
}

}  // namespace Vrel
