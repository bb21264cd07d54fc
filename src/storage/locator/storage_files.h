// The files of the storages: those of the system, and the items of a storage.
//
//   auto file = MakeObject<LE::PlainFile>();
//   if (HRESULT hr = file->Open(path, "rb"); Failed(hr)) return hr;
//   hr = file->Read(buffer, size);
//
// One thread at a time uses a file. A release closes it and cannot report: who writes calls Close.
#ifndef STORAGE_LOCATOR_STORAGE_FILES_H_
#define STORAGE_LOCATOR_STORAGE_FILES_H_

#include <vector>

#include "platform/core/values.h"
#include "platform/system/files.h"
#include "storage/locator/ftbl_storage.h"

namespace Vrel {

namespace LE {

// A file of the system.
class PlainFile final : public ComObject<ISequentialFile> {
 public:
  // "rb" opens an existing one, "wb" makes or empties it. While one writes, nobody else opens it.
  HRESULT Open(const char16_t* path, const char* mode);

  HRESULT Read(void* buffer, uint32_t count) override {
    return Run([&] { return buffer && file_.Read(buffer, count) == count; });
  }
  HRESULT Write(const void* bytes, uint32_t count) override {
    return Run([&] { return bytes && (file_.Write(bytes, count), true); });
  }
  HRESULT GetSize(uint64_t* bytes) override {
    return Run([&] { return *bytes = file_.GetLength(), true; });
  }
  HRESULT Seek(uint64_t position) override {
    return Run([&] { return file_.Seek(position), true; });
  }
  HRESULT ReadAt(uint64_t offset, uint32_t count, void* buffer) override {
    return Run([&] { return file_.ReadAt(offset, buffer, count) == count; });
  }
  HRESULT Close() override {
    return Run([&] { return file_.Close(), true; });
  }

 private:
  template <class Body>
  static HRESULT Run(Body&& body) {
    return Guard([&] { return body() ? S_OK : E_FAIL; });
  }

  CFile file_;
};

// What the two kinds of items' files have in common: the item and the place in it.
class ItemFile : public ComObject<ISequentialFile> {
 public:
  HRESULT GetSize(uint64_t* bytes) override { return HandOut<uint64_t>(length_, bytes); }
  HRESULT Seek(uint64_t position) override;

 protected:
  ItemFile(ComPtr<FTblStorage> storage, int32_t id, int64_t length)
      : storage_(std::move(storage)), id_(id), length_(length) {}

  ComPtr<FTblStorage> storage_;  // null: the file is closed
  const int32_t id_;
  int64_t length_;
  int64_t position_ = 0;
};

// Writes an item through a buffer of one segment. What is written reaches the storage when the
// segment is full, when another one is needed and at Close. The item is there for readers only after
// Close: a release or a failure leaves half of it, with which the storage is not saved.
class ItemWriter final : public ItemFile {
 public:
  ItemWriter(ComPtr<FTblStorage> storage, int32_t id, uint32_t segment_size);

  HRESULT Read(void*, uint32_t) override { return E_FAIL; }
  HRESULT Write(const void* bytes, uint32_t count) override;
  HRESULT ReadAt(uint64_t, uint32_t, void*) override { return E_NOTIMPL; }
  HRESULT Close() override;

 private:
  HRESULT LoadSegment(int64_t index, bool keep_old);
  HRESULT Flush();

  const uint32_t segment_size_;  // in bytes
  HRESULT failure_ = S_OK;       // the first one: from then on nothing is written
  bool has_changes_ = false;     // the buffer is newer than the storage
  int64_t segment_ = -1;         // the one in the buffer
  std::vector<uint8_t> buffer_;
};

// Reads ahead while one read follows the other, and fetches only what it is asked for after a jump.
// From a table it fetches whole rows.
class ItemReader final : public ItemFile {
 public:
  // `row_size` in bytes, 0 for a storage file.
  ItemReader(ComPtr<FTblStorage> storage, int32_t id, int64_t length, uint32_t row_size)
      : ItemFile(std::move(storage), id, length), row_size_(row_size) {}

  HRESULT Read(void* buffer, uint32_t count) override;
  HRESULT Write(const void*, uint32_t) override { return E_FAIL; }
  HRESULT ReadAt(uint64_t offset, uint32_t count, void* buffer) override;
  HRESULT Close() override;

 private:
  HRESULT Fetch(int64_t offset, uint32_t count, uint8_t* buffer);

  const uint32_t row_size_;
  std::vector<uint8_t> cache_;  // the item's bytes from cache_start_ on
  int64_t cache_start_ = 0;
  int64_t fetched_to_ = 0;  // where the last transfer from the storage ended
  uint32_t ahead_ = 0;      // bytes worth fetching when the next read goes on there
};

}  // namespace LE

}  // namespace Vrel

#endif  // STORAGE_LOCATOR_STORAGE_FILES_H_
