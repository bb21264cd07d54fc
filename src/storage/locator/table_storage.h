// A locator's storage in one table of a database, named after the locator with "_lox".
//
//   auto storage = MakeObject<LE::TableStorage>();
//   HRESULT hr = storage->Open(workspace, u"Town_lox");
//
//   FILEID   the item's number, -1 for the directory (directory.h)
//   SEGID    where in the item the row's bytes begin
//   DATA     a whole segment, but for the directory's end
//
// SEGID has 32 bits: an item ends at 2 GiB, and what would lie behind is refused.
#ifndef STORAGE_LOCATOR_TABLE_STORAGE_H_
#define STORAGE_LOCATOR_TABLE_STORAGE_H_

#include "platform/core/text.h"
#include "platform/data/rows.h"
#include "platform/data/tables.h"
#include "platform/data/workspace.h"
#include "storage/locator/ftbl_storage.h"

namespace Vrel {

struct IMemoryBlob;

namespace LE {

// Whether a table is a storage. Nobody may empty or delete another one that has its name.
bool IsStorageTable(ITable* table);

class TableStorage final : public FTblStorage {
 public:
  TableStorage() : FTblStorage(false) {}

  HRESULT Open(ComPtr<IWorkspace> workspace, const char16_t* table);
  // Makes the table or empties it. Its rows will have that many bytes.
  HRESULT Create(ComPtr<IWorkspace> workspace, const char16_t* table, int32_t segment_size);

  // Fetches whole rows: files read by segments.
  HRESULT ReadAt(int32_t id, int64_t offset, uint32_t count, void* buffer) override;
  void PutSegment(int32_t id, int64_t index, const void* bytes) override;

 private:
  void WriteDirectory(std::string_view image) override;
  HRESULT OpenTable();
  HRESULT MakeTable();
  HRESULT AddIndex();
  ComPtr<IMemoryBlob> ReadRow(int32_t id, int64_t offset);  // null when there is none
  void WriteRow(int32_t id, int64_t offset, const void* bytes, uint32_t length);
  void Flush();

  ComPtr<IWorkspace> workspace_;
  String name_;
  ComPtr<ITable> table_;
  ComPtr<ICursor> inserter_;  // made with the first new row
  ComPtr<IRowBuffer> new_row_;
  uint64_t unflushed_ = 0;      // bytes inserted since the last flush
  bool has_lost_rows_ = false;  // rows that had been reported as written
};

}  // namespace LE

}  // namespace Vrel

#endif  // STORAGE_LOCATOR_TABLE_STORAGE_H_
