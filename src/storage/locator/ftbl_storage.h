// The items of a storage: finds them by name, numbers new ones, opens them as files or nested
// storages and lists them. The storage file and the table storage derive from it and keep the bytes
// and the directory.
//
// Names that begin with "." are hidden: not listed, and a read-only storage of two or more items
// does not find them. A new item without a name is called ".n" or "$n" after its number.
//
// A storage opened with "rb" may be used by several threads, but for listing it; any other by one.
#ifndef STORAGE_LOCATOR_FTBL_STORAGE_H_
#define STORAGE_LOCATOR_FTBL_STORAGE_H_

#include <string_view>
#include <unordered_map>

#include "platform/com/com_object.h"
#include "platform/core/lock.h"
#include "storage/locator/directory.h"
#include "storage/locator/storage_impl.h"
#include "storage/locator/unwinding.h"

namespace Vrel {

namespace LE {

inline constexpr HRESULT kNoSuchItem = static_cast<HRESULT>(0xFFEDCEDD);
inline constexpr HRESULT kOtherItemKind = static_cast<HRESULT>(0xFFEDCEDC);
inline constexpr HRESULT kItemNotOpen = static_cast<HRESULT>(0xFFFFFF8F);

class FTblStorage : public ComObject<IFileStorage, IStorageImpl> {
 public:
  // One open item takes further openings with "rb" only.
  HRESULT OpenFile(const char* name, const char* mode, ISequentialFile** out) override;
  HRESULT OpenStorage(const char* name, const char* mode, IFileStorage** out) override;
  HRESULT FindFirst(int32_t* kind, uint64_t* size, char* name, uint32_t name_size) override;
  HRESULT FindNext(int32_t* kind, uint64_t* size, char* name, uint32_t name_size) override;

  HRESULT OpenStorageById(int32_t* id, const char* mode, IFileStorage** out) override;
  HRESULT OpenFileById(int32_t* id, const char* mode, ISequentialFile** out) override;
  HRESULT GetItemInfo(int32_t id, int32_t* kind, char* name, uint32_t name_size) override;
  HRESULT CloseItem(int32_t id) override;
  HRESULT GetItemLength(int32_t id, int64_t* bytes) override;
  HRESULT SetItemLength(int32_t id, int64_t bytes) override;
  HRESULT GetSegmentSize(int32_t id, uint32_t* bytes) override;
  HRESULT ReadCurrentSegment(int32_t id, uint32_t* length, void* buffer) override;
  HRESULT ReadRemainingSegments(int32_t id, void* buffer) override;
  HRESULT SeekSegment(int32_t id, int32_t index) override;

 protected:
  explicit FTblStorage(bool segmented) : directory_(segmented) {}

  Directory::Item& ItemAt(int32_t id);  // E_FAIL is thrown for a number that no item has
  // Hands the segment at the cursor to the derived class and moves behind it. A failed one is noted
  // until it or the whole item is written anew.
  template <class Write>
  HRESULT WriteAtCursor(int32_t id, uint32_t length, Write write) {
    return Guard([&] {
      Directory::Item& item = ItemAt(id);
      const int64_t place = item.cursor;
      if (item.unwritten < 0) item.unwritten = place;
      write(item);
      item.cursor += length;
      if (item.unwritten == place) item.unwritten = -1;
    });
  }
  // An item that has bytes is about to be written anew.
  virtual void DropBytes(int32_t id) { (void)id; }
  HRESULT LoadDirectory();
  HRESULT SaveDirectory();

  Directory directory_;
  bool writable_ = false;  // there is a directory to be saved
  // Set while an exception unwinds: the destructor then does not commit.
  const Unwinding is_abandoned_;

 private:
  HRESULT Find(std::string_view name, bool as_storage, int32_t* id);
  template <class Out>
  HRESULT OpenNamed(const char* name, const char* mode, Out** out);
  // As a file or as a nested storage; `name` is that of a new item.
  HRESULT OpenItem(int32_t* id, std::string_view name, const char* mode, ISequentialFile** out);
  HRESULT OpenItem(int32_t* id, std::string_view name, const char* mode, IFileStorage** out);
  ComPtr<ISequentialFile> OpenBytes(int32_t* id, std::string_view name, std::string_view mode,
                                    bool as_storage);
  HRESULT ReadFromCursor(int32_t id, int32_t most, uint32_t* length, void* buffer);
  int32_t AddItem(std::string_view name, bool as_storage);

  HmCriticalSection lock_;                                 // openings and the listing
  std::unordered_map<std::string_view, int32_t> numbers_;  // of the first item with that name
  size_t next_ = 0;                                        // of the listing
};

}  // namespace LE

}  // namespace Vrel

#endif  // STORAGE_LOCATOR_FTBL_STORAGE_H_
