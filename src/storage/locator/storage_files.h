// The files of the storages: one of the system, one in memory, and the items of a storage.
//
//   auto file = MakeObject<LE::PlainFile>();
//   if (HRESULT hr = file->Open(path, "rb"); Failed(hr)) return hr;
//   hr = file->Read(buffer, 1, size);
//
// One thread at a time uses a file. A release closes it and cannot report: who writes calls Close.
#ifndef STORAGE_LOCATOR_STORAGE_FILES_H_
#define STORAGE_LOCATOR_STORAGE_FILES_H_

#include <memory>
#include <vector>

#include "platform/com/com_object.h"
#include "platform/system/files.h"
#include "storage/locator/storage_impl.h"

namespace Vrel {

namespace LE {

// A file of the system. "r…" opens an existing one, with "+" for writing too, "w…" makes or empties
// it. While one writes, nobody else opens it.
class PlainFile final : public ComObject<ISequentialFile, IRandomAccessFile> {
 public:
  HRESULT Open(const char16_t* path, const char* mode) override;
  HRESULT Read(void* buffer, uint32_t size, uint32_t count) override;
  HRESULT Write(const void* bytes, uint32_t size, uint32_t count) override;
  HRESULT ReadByte(void* buffer) override { return Read(buffer, 1, 1); }
  HRESULT GetSize(uint64_t* bytes) override;
  HRESULT Reserved() override { return S_OK; }
  HRESULT GetBufferSize(uint32_t* bytes) override;
  HRESULT Tell(uint64_t* position) override;
  HRESULT Close() override;
  HRESULT Seek(int64_t offset, int32_t origin) override;  // from the end: a negative offset

 private:
  CFile file_;
};

// A file in memory, usable as it is made. Up to 2 GiB.
class MemFile final : public ComObject<ISequentialFile, IRandomAccessFile, IMemFile> {
 public:
  HRESULT Open(const char16_t*, const char*) override { return S_OK; }
  HRESULT Read(void* buffer, uint32_t size, uint32_t count) override;
  HRESULT Write(const void* bytes, uint32_t size, uint32_t count) override;
  HRESULT ReadByte(void* buffer) override { return Read(buffer, 1, 1); }
  HRESULT GetSize(uint64_t* bytes) override;
  HRESULT Reserved() override { return S_OK; }
  HRESULT GetBufferSize(uint32_t* bytes) override;
  HRESULT Tell(uint64_t* position) override;
  HRESULT Close() override;                               // empties it
  HRESULT Seek(int64_t offset, int32_t origin) override;  // from the end: the offset counts back
  HRESULT GetBuffer(const uint8_t** bytes, uint32_t* size) override;
  HRESULT Reserve(uint32_t size) override;

 private:
  std::vector<uint8_t> bytes_;
  size_t position_ = 0;
};

// What the two kinds of items' files have in common: the item and the place in it.
class ItemFile : public ComObject<ISubFileImpl, IRandomAccessFile, ISharedFile> {
 public:
  HRESULT ReadByte(void* buffer) override { return Read(buffer, 1, 1); }
  HRESULT GetSize(uint64_t* bytes) override;
  HRESULT Reserved() override { return S_OK; }
  HRESULT Tell(uint64_t* position) override;
  HRESULT Seek(int64_t offset, int32_t origin) override;  // within the item; from the end: back
  HRESULT Attach(IUnknown* storage, int32_t id) override;
  HRESULT AttachOwner(IUnknown* storage, int32_t id) override;
  HRESULT ReadAt(int64_t, uint32_t, void*) override { return E_NOTIMPL; }

 protected:
  HRESULT CloseItem();

  ComPtr<IStorageImpl> storage_;
  ComPtr<IStorageImpl> owner_;  // the nested storage that opened the file, if any
  int32_t id_ = -1;
  int32_t owner_id_ = -1;
  int64_t length_ = 0;
  int64_t position_ = 0;
  bool is_open_ = false;
};

// Reads and writes an item through a buffer of one segment. What is written reaches the storage
// when the segment is full, when another one is needed and at Close.
class SubFile final : public ItemFile {
 public:
  ~SubFile() override;

  // "rb", "wb" or "a+b"; the last two also read.
  HRESULT Open(const char16_t* name, const char* mode) override;
  // At the item's end fewer bytes and S_OK: Tell says how many came.
  HRESULT Read(void* buffer, uint32_t size, uint32_t count) override;
  HRESULT Write(const void* bytes, uint32_t size, uint32_t count) override;
  HRESULT GetBufferSize(uint32_t* bytes) override;
  HRESULT Close() override;  // a failed last write leaves the file open

 private:
  HRESULT LoadSegment(int64_t index, bool keep_old);
  HRESULT Flush();

  bool read_only_ = false;
  bool has_changes_ = false;   // the buffer is newer than the storage
  bool has_failed_ = false;    // the last attempt to write them failed
  int64_t segment_ = -1;       // the one in the buffer
  uint32_t segment_size_ = 0;  // in bytes
  std::vector<uint8_t> buffer_;
};

// Reads an item of a storage file. Reads ahead while one read follows the other, and fetches only
// what it is asked for after a jump.
class ROSubFile final : public ItemFile {
 public:
  ~ROSubFile() override { Close(); }

  HRESULT Open(const char16_t* name, const char* mode) override;  // "rb"
  // Beyond the end: what is there, and E_FAIL.
  HRESULT Read(void* buffer, uint32_t size, uint32_t count) override;
  HRESULT Write(const void*, uint32_t, uint32_t) override { return E_FAIL; }
  HRESULT GetBufferSize(uint32_t* bytes) override;  // E_FAIL
  HRESULT ReadAt(int64_t offset, uint32_t count, void* buffer) override;
  HRESULT Close() override;

 private:
  HRESULT Fetch(int64_t offset, uint32_t count, uint8_t* buffer);

  std::vector<uint8_t> cache_;  // the item's bytes from cache_start_ on
  int64_t cache_start_ = 0;
  int64_t fetched_to_ = 0;  // where the last transfer from the storage ended
  uint32_t ahead_;          // bytes worth fetching when the next read goes on there
};

}  // namespace LE

}  // namespace Vrel

#endif  // STORAGE_LOCATOR_STORAGE_FILES_H_
