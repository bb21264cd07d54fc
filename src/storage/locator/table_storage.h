// A locator's storage in one table of a database, named after the locator with "_lox".
//
//   auto storage = MakeObject<LE::TableStorage>();
//   HRESULT hr = storage->Open(workspace, u"Town_lox", "rb", 0);
//
//   FILEID   the item's number, -1 for the directory (directory.h)
//   SEGID    where in the item the row's bytes begin
//   DATA     a whole segment, but for the directory's end
//
// SEGID has 32 bits: an item ends at 2 GiB, and what would lie behind is refused.
#ifndef STORAGE_LOCATOR_TABLE_STORAGE_H_
#define STORAGE_LOCATOR_TABLE_STORAGE_H_

#include <vector>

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
  ~TableStorage();

  // "rb" reads, "r+b" reads and writes, "wb" makes the table or empties it, with rows of that many
  // bytes.
  HRESULT Open(ComPtr<IWorkspace> workspace, const char16_t* table, const char* mode,
               int32_t segment_size);
  // The storage stays open. Once rows were lost, on a full disk, it fails for good and the table
  // keeps its old directory.
  HRESULT Commit() override;

  // Fetches whole rows: files read by segments.
  HRESULT ReadAt(int32_t id, int64_t offset, uint32_t count, void* buffer) override;

 private:
  void PutSegment(int32_t id, int64_t index, const void* bytes) override;
  std::string ReadDirectory() override;
  void WriteDirectory(std::string_view image) override;
  void DropBytes(int32_t id) override;
  void DeleteBytes(int32_t id);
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
  uint64_t unflushed_ = 0;        // bytes inserted since the last flush
  bool has_lost_rows_ = false;    // rows that had been reported as written
  std::vector<int32_t> dropped_;  // items whose old bytes are gone, since the last Commit
  std::string saved_;             // the directory as it was written last
};

}  // namespace LE

}  // namespace Vrel

#endif  // STORAGE_LOCATOR_TABLE_STORAGE_H_
