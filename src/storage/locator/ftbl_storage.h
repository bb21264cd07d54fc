// The items of a storage: finds them by name, numbers new ones, opens them as files and lists them.
// The storage file and the table storage derive from it and keep the bytes, in segments of one size,
// and the directory.
//
// A storage opened with "rb" may be used by several threads, any other by one.
#ifndef STORAGE_LOCATOR_FTBL_STORAGE_H_
#define STORAGE_LOCATOR_FTBL_STORAGE_H_

#include <string_view>
#include <unordered_map>

#include "interfaces/storage/locator/file_storage.h"
#include "platform/com/com_object.h"
#include "platform/core/lock.h"
#include "storage/locator/directory.h"
#include "storage/locator/unwinding.h"

namespace Vrel {

namespace LE {

inline constexpr HRESULT kNoSuchItem = static_cast<HRESULT>(0xFFEDCEDD);
inline constexpr HRESULT kItemNotOpen = static_cast<HRESULT>(0xFFFFFF8F);

class FTblStorage : public ComObject<IFileStorage> {
 public:
  // One open item takes further openings with "rb" only.
  HRESULT OpenFile(const char* name, const char* mode, ISequentialFile** out) override;
  HRESULT ListFiles(std::vector<StoredFile>* out) override;

  // ---- For its files ----

  HRESULT CloseItem(int32_t id);  // called once for each opening
  // All bytes or a failure. Several threads at once in a storage opened with "rb".
  virtual HRESULT ReadAt(int32_t id, int64_t offset, uint32_t count, void* buffer) = 0;
  // A whole segment; the item then has that length in bytes.
  HRESULT WriteSegment(int32_t id, int64_t index, const void* bytes, int64_t item_length);

 protected:
  explicit FTblStorage(bool segmented) : directory_(segmented) {}

  Directory::Item& ItemAt(int32_t id);  // E_FAIL is thrown for a number that no item has
  // These throw what fails.
  virtual void PutSegment(int32_t id, int64_t index, const void* bytes) = 0;
  virtual std::string ReadDirectory() = 0;
  virtual void WriteDirectory(std::string_view image) = 0;
  // An item that has bytes is about to be written anew.
  virtual void DropBytes(int32_t id) { (void)id; }
  void LoadDirectory();
  HRESULT SaveDirectory();

  Directory directory_;
  bool writable_ = false;  // there is a directory to be saved
  // Set while an exception unwinds: the destructor then does not commit.
  const Unwinding is_abandoned_;

 private:
  int32_t AddItem(std::string_view name);

  HmCriticalSection lock_;                                 // of the openings
  std::unordered_map<std::string_view, int32_t> numbers_;  // of the first item with that name
};

}  // namespace LE

}  // namespace Vrel

#endif  // STORAGE_LOCATOR_FTBL_STORAGE_H_
