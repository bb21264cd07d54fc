// A locator's storage in one file, the ".lox" beside the locator.
//
//   auto storage = MakeObject<LE::FileStorage>();
//   HRESULT hr = storage->Open(u"/data/Town.lox", "wb", 262144);
//   …                                     // files are written and closed
//   hr = storage->Commit();               // a release commits too, but cannot report a failure
//
// The file:
//
//   offset 0   page 0 of the directory (directory.h): 4096 bytes, then the i64 offset of the next
//              page, -1 after the last one
//   then       segments and further pages in the order in which they were needed. A segment holds
//              bytes of one item and is full but for zeros behind the item's end.
//
// What is written anew in an existing storage goes to other segments; the old ones are free after
// Commit, for the next one who writes. So the file never shrinks, but for what was not committed:
// the next one who writes cuts that off.
//
// While a storage is written, nobody else opens the file. Whenever the process ends, the file has
// the items of the last Commit, and without one it cannot be opened. The same holds when bytes of
// an item could not be written: Commit then fails.
//
// Bytes that have changed since then, on a failing disk or in a bad copy, cannot be read: each
// segment is checked when the first of its bytes are read from a storage opened with "rb".
#ifndef STORAGE_LOCATOR_FILE_STORAGE_H_
#define STORAGE_LOCATOR_FILE_STORAGE_H_

#include <atomic>
#include <optional>

#include "platform/system/files.h"
#include "storage/locator/ftbl_storage.h"

namespace Vrel {

namespace LE {

class FileStorage final : public FTblStorage {
 public:
  FileStorage() : FTblStorage(true) {}
  ~FileStorage();

  // "rb" reads, "r+b" reads and writes, "wb" begins anew, with segments of that many bytes.
  HRESULT Open(const char16_t* path, const char* mode, int32_t segment_size);
  // Afterwards the storage serves nothing. E_UNEXPECTED, and it stays open, while a file or nested
  // storage in it is being written: close those before.
  HRESULT Commit() override;

  HRESULT ReadAt(int32_t id, int64_t offset, uint32_t count, void* buffer) override;

 private:
  void PutSegment(int32_t id, int64_t index, const void* bytes) override;
  std::string ReadDirectory() override;
  void WriteDirectory(std::string_view image) override;

  // Where bytes of an item lie in the file, up to the segment's end; none behind the last one.
  struct Stretch {
    int64_t offset = 0;
    uint32_t length = 0;
  };
  Stretch Locate(const Directory::Item& item, int64_t place) const;
  void CheckSegment(const Directory::Item& item, size_t index);
  bool IsKept(int32_t segment) const;
  void MoveSegment(Directory::Item* item, size_t index);
  int32_t TakeSegment();
  void LoadSound();
  void CheckPlaces();
  void WriteAt(int64_t offset, const void* bytes, uint32_t count);
  void CutAt(int64_t end);

  CFile file_;
  std::vector<std::atomic<bool>> is_sound_;  // segments that were checked
  std::vector<int64_t> pages_;               // where the directory's pages lie
  int64_t end_ = 0;       // where the next bytes go: behind all written and reserved ones
  int64_t kept_end_ = 0;  // of what was there at the opening
  std::optional<int64_t> second_page_;  // where it really is, when page 0 has a wrong link
  bool is_update_ = false;              // there are old items to keep until Commit
  std::vector<bool> kept_;              // their segments
  std::vector<int32_t> replaced_;       // those of them that no item needs any more
};

}  // namespace LE

}  // namespace Vrel

#endif  // STORAGE_LOCATOR_FILE_STORAGE_H_
