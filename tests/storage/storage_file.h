// The storage file of a locator, opened anew each time.
//
//   files->Init(MakeObject<StorageFile>(folder / u"town.lox", "wb").Get(), false);
#ifndef TESTS_STORAGE_STORAGE_FILE_H_
#define TESTS_STORAGE_STORAGE_FILE_H_

#include <utility>

#include "storage/locator/file_storage.h"

namespace Vrel {

class StorageFile final : public ComObject<LE::IFileStorageOpener> {
 public:
  StorageFile(String path, const char* mode, int32_t segment_size = 1 << 16)
      : path_(std::move(path)), mode_(mode), segment_size_(segment_size) {}
  HRESULT OpenStorage(LE::IFileStorage** out) override {
    const auto storage = MakeObject<LE::FileStorage>();
    const HRESULT hr =
        storage->Open(nullptr, nullptr, nullptr, path_.c_str(), mode_, segment_size_);
    // Detach hands the reference over to the caller, who has to release it. On failure *out is
    // left untouched.
    if (Succeeded(hr)) *out = ComPtr<LE::IFileStorage>(storage).Detach();
    return hr;
  }
  // The characters belong to path_, so the pointer is valid only while this object lives.
  HRESULT GetStoragePath(const char16_t** out) override { return *out = path_.c_str(), S_OK; }

 private:
  const String path_;
  // Only the pointer is kept: the characters must outlive the object, as a literal such as "wb"
  // does.
  const char* const mode_;
  const int32_t segment_size_;
};

}  // namespace Vrel

#endif  // TESTS_STORAGE_STORAGE_FILE_H_
