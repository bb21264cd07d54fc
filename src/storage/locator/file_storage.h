// A locator's storage in one file, the ".lox" beside the locator.
//
//   auto storage = MakeObject<LE::FileStorage>();
//   HRESULT hr = storage->Create(u"/data/Town.lox", 262144);
//   …                                     // files are written and closed
//   hr = storage->Commit();
//
// The file:
//
//   offset 0   page 0 of the directory (directory.h): 4096 bytes, then the i64 offset of the next
//              page, -1 after the last one
//   then       segments in the order in which they were needed, and further pages. A segment holds
//              bytes of one item and is full but for zeros behind the item's end.
//
// While a storage is written, nobody else opens the file.
//
// Bytes that have changed since then, on a failing disk or in a bad copy, cannot be read: each
// segment is checked when the first of its bytes are read.
#ifndef STORAGE_LOCATOR_FILE_STORAGE_H_
#define STORAGE_LOCATOR_FILE_STORAGE_H_

#include "platform/system/files.h"
#include "storage/locator/ftbl_storage.h"

namespace Vrel {

namespace LE {

class FileStorage final : public FTblStorage {
 public:
  FileStorage() : FTblStorage(true) {}

  HRESULT Open(const char16_t* path);
  // Empties an old one. The segments will have that many bytes.
  HRESULT Create(const char16_t* path, int32_t segment_size);

  HRESULT ReadAt(int32_t id, int64_t offset, uint32_t count, void* buffer) override;
  void PutSegment(int32_t id, int64_t index, const void* bytes) override;

 private:
  void WriteDirectory(std::string_view image) override;
  void CheckSegment(Directory::Item* item, size_t index);
  void CheckPlaces(const std::vector<int64_t>& pages) const;
  void WriteAt(int64_t offset, const void* bytes, uint32_t count);

  CFile file_;
  int64_t end_ = 0;  // of a new one: where the next segment goes
};

}  // namespace LE

}  // namespace Vrel

#endif  // STORAGE_LOCATOR_FILE_STORAGE_H_
