// Cursors over stored tables.
#ifndef PLATFORM_DATA_CURSORS_H_
#define PLATFORM_DATA_CURSORS_H_

#include <functional>
#include <mutex>
#include <queue>

#include "platform/data/stored_table.h"

namespace Vrel {

// The failure of a row whose number no identifier field can hold.
HRESULT FailForLargeNumber(const TableInfo& table, int64_t row_id);

// Reads the rows of one table page by page, in the order of their numbers.
//
// Between two pages no statement is open and the next page begins behind the last row, so the table
// may change meanwhile. The first pages are small: many callers want one row. When the file has to
// sort the chosen rows anew for every page, because an index finds them in another order, pages
// grow; when that does not suffice, the rest is read in the order of the table without the index.
class PageReader {
 public:
  // Needs the store's lock. `end` is the number of the last row to read, `condition` SQL or empty
  // for all rows, `fetched` the columns to read.
  PageReader(Store& store, TableInfoPtr info, int64_t end, std::string condition,
             std::vector<int32_t> fetched);
  // Replaces the page; no rows mean the end.
  void Read(Store& store, Page* page);

 private:
  void Prepare(Store& store, const char* index_use);
  void AppendRow(Page* page);
  [[noreturn]] void FailForDamage() const;

  TableInfoPtr info_;
  std::string condition_;
  std::vector<int32_t> fetched_;
  Statement select_;
  int64_t last_;  // the row read last
  int64_t end_;
  size_t page_rows_ = 1;
  size_t page_bytes_;
  int sorts_ = 0;
  bool is_at_end_ = false;
  uint64_t computed_bytes_ = 0;  // by the file, in all rows so far
  bool is_damaged_ = false;      // its rows are not in their order
};

// What all cursors of the layer share: one object answers both interfaces.
class CursorBase : public ComObject<ICursor, IFeatureCursor> {
 public:
  HRESULT FindField(const char16_t* name, int32_t* out) override;
  HRESULT GetFields(IFields** out) override;
  HRESULT NextRow(IRow** out) override;
  HRESULT UpdateRow(IRow*) override { return E_NOTIMPL; }
  HRESULT InsertRow(IRowBuffer*, VARIANT*) override { return E_NOTIMPL; }
  HRESULT Flush() override { return S_OK; }

 protected:
  CursorBase(CTable* table, TableInfoPtr info) : table_(table), info_(std::move(info)) {}
  ComPtr<CTable> table_;
  TableInfoPtr info_;
};

class CReadCursor final : public CursorBase {
 public:
  CReadCursor(CTable* table, PageReader reader, bool recycling, bool updates);
  HRESULT NextRow(IRow** out) override;
  HRESULT UpdateRow(IRow* row) override;

 private:
  std::mutex lock_;  // taken before the store's
  PageReader reader_;
  std::shared_ptr<Page> page_;
  std::shared_ptr<Page> spare_;
  size_t next_ = 0;       // in the page
  HRESULT ended_ = S_OK;  // S_FALSE, or the failure that stays
  ComPtr<CRow> recycled_;
  const bool recycling_;
  const bool updates_;
};

class CInsertCursor final : public CursorBase {
 public:
  explicit CInsertCursor(CTable* table) : CursorBase(table, table->info()) {}
  ~CInsertCursor() override { Flush(); }
  HRESULT InsertRow(IRowBuffer* row, VARIANT* identifier) override;
  HRESULT Flush() override;

 private:
  struct PlacedRow {
    int32_t place, row_id;
    auto operator<=>(const PlacedRow&) const = default;
  };
  using PlacedRows = std::priority_queue<PlacedRow, std::vector<PlacedRow>, std::greater<>>;

  ComPtr<IStoredValues> CopyOf(IRowBuffer* row);
  void NotePlace(const PlacedRow& row);
  void Remove(PlacedRows rows);

  std::shared_ptr<Transaction> written_in_;  // since the last flush
  std::optional<int64_t> row_before_;        // the first place
  int32_t filled_places_ = 0;                // without a gap, from 1 on
  PlacedRows behind_gap_;
};

// Runs a query and gives a cursor over its rows, which are kept in a temporary file. Column i of
// the query is columns[i]. Needs the source's lock.
ComPtr<ICursor> ReadQuery(Store& source, const std::string& select, std::vector<Column> columns,
                          bool joined, bool recycling);

}  // namespace Vrel

#endif  // PLATFORM_DATA_CURSORS_H_
