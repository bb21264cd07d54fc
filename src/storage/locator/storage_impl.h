// How a storage serves its own files and nested storages: items by number, their bytes in segments
// of one size. Nobody else calls it.
//
//   hr = storage->ReadAt(id, offset, length, &read, buffer);
//   hr = storage->SeekSegment(id, 3);
//   if (Succeeded(hr)) hr = storage->WriteSegment(id, bytes, segment_size);
//
// An item has one cursor however many files are open on it, so the one that writes places it before
// each use, and readers do without.
#ifndef STORAGE_LOCATOR_STORAGE_IMPL_H_
#define STORAGE_LOCATOR_STORAGE_IMPL_H_

#include <string_view>

#include "interfaces/storage/locator/file_storage.h"

namespace Vrel {

namespace LE {

// A file in memory; also an ISequentialFile and an IRandomAccessFile.
struct IMemFile : IUnknown {
  static constexpr GUID kIid = Uuid("CA740AA7-1C5D-4329-B254-1512DD685E45");
  // Valid until the file changes.
  virtual HRESULT GetBuffer(const uint8_t** bytes, uint32_t* size) = 0;
  virtual HRESULT Reserve(uint32_t size) = 0;
};

struct IStorageImpl : IUnknown {
  static constexpr GUID kIid = Uuid("37364893-630A-4E7F-A021-1E2906BA40F1");
  // Binds a new storage to the store behind it: `workspace` for a table, `parent` and `file` for a
  // nested storage, `path` for a file or table. "rb" reads, "r+b" reads and writes, "wb" begins
  // anew, with segments of that many bytes.
  virtual HRESULT Open(IUnknown* workspace, IUnknown* parent, IUnknown* file, const char16_t* path,
                       const char* mode, int32_t segment_size) = 0;
  // A negative number makes a new item and returns its number.
  virtual HRESULT OpenStorageById(int32_t* id, const char* mode, IFileStorage** out) = 0;
  virtual HRESULT OpenFileById(int32_t* id, const char* mode, ISequentialFile** out) = 0;
  // kNone and "" for a number that no item has. `name` may be null.
  virtual HRESULT GetItemInfo(int32_t id, int32_t* kind, char* name, uint32_t name_size) = 0;
  virtual HRESULT CloseItem(int32_t id) = 0;  // called once for each opening, by the file
  virtual HRESULT GetItemLength(int32_t id, int64_t* bytes) = 0;
  virtual HRESULT SetItemLength(int32_t id, int64_t bytes) = 0;
  virtual HRESULT GetSegmentSize(int32_t id, uint32_t* bytes) = 0;
  // The bytes of the segment at the cursor, or all from the cursor on. The cursor stays.
  virtual HRESULT ReadCurrentSegment(int32_t id, uint32_t* length, void* buffer) = 0;
  virtual HRESULT ReadRemainingSegments(int32_t id, void* buffer) = 0;
  // At most one segment, at the cursor, which moves behind it.
  virtual HRESULT WriteSegment(int32_t id, const void* bytes, uint32_t length) = 0;
  virtual HRESULT WriteDirectory(const void* image, uint32_t length) = 0;
  virtual HRESULT ReadDirectory(IMemFile** out) = 0;
  virtual HRESULT SeekSegment(int32_t id, int32_t index) = 0;
  // Any bytes of an item: all of them or a failure. Several threads at once in a storage opened
  // with "rb".
  virtual HRESULT ReadAt(int32_t id, int64_t offset, int32_t length, int32_t* read,
                         void* buffer) = 0;
};

// A file whose bytes several threads read at once, beside its own position.
struct ISharedFile : IUnknown {
  static constexpr GUID kIid = Uuid("EF03837E-C91C-47FC-BF9A-BE874D7B48E5");
  // All `count` bytes or a failure. E_NOTIMPL: this one is for one thread at a time.
  virtual HRESULT ReadAt(int64_t offset, uint32_t count, void* buffer) = 0;
};

// An item's name into a caller's buffer, cut to fit; null is allowed.
inline void CopyItemName(std::string_view item, char* name, uint32_t name_size) {
  if (name && name_size > 0) name[item.copy(name, name_size - 1)] = 0;
}

}  // namespace LE

}  // namespace Vrel

#endif  // STORAGE_LOCATOR_STORAGE_IMPL_H_
