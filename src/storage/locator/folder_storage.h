// A folder of the file system as a storage: its files are the items, its subfolders the nested
// storages. Nothing waits for Commit.
//
//   ComPtr<LE::IFileStorage> storage;
//   if (HRESULT hr = LE::FolderStorage::CreateForFolder(path, "wb", storage.Out()); Failed(hr)) …
//
// One thread at a time may list it; files may be opened from several.
#ifndef STORAGE_LOCATOR_FOLDER_STORAGE_H_
#define STORAGE_LOCATOR_FOLDER_STORAGE_H_

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "interfaces/storage/locator/file_storage.h"
#include "platform/com/com_object.h"
#include "platform/system/files.h"

namespace Vrel {

namespace LE {

// Turns an item's name into one that every file system takes: each byte becomes one unit, and 256
// is added to those with a meaning in paths: "a:b" is the file "aĺb". Null gives E_INVALIDARG.
HRESULT MakeFileNameSafe(const char* name, String* file_name);

class FolderStorage final : public ComObject<IFileStorage> {
 public:
  // "wb" makes a missing folder, whose parent must exist.
  static HRESULT CreateForFolder(const char16_t* path, const char* mode, IFileStorage** out);
  explicit FolderStorage(const char16_t* path) : folder_(path) {}

  HRESULT OpenFile(const char* name, const char* mode, ISequentialFile** out) override;
  HRESULT OpenStorage(const char* name, const char* mode, IFileStorage** out) override;
  // "." and ".." are listed as storages; the buffer must be there.
  HRESULT FindFirst(int32_t* kind, uint64_t* size, char* name, uint32_t name_size) override;
  HRESULT FindNext(int32_t* kind, uint64_t* size, char* name, uint32_t name_size) override;
  HRESULT Commit() override { return S_OK; }

 private:
  const String folder_;
  std::vector<FolderEntry> found_;  // by FindFirst
  size_t next_ = 0;
  bool is_listing_ = false;
};

// Opens a folder as a storage, or a storage file, which can only be read.
class FolderStorageOpener final : public ComObject<IFileStorageOpener> {
 public:
  FolderStorageOpener(std::u16string_view path, std::string_view mode) : path_(path), mode_(mode) {}
  HRESULT OpenStorage(IFileStorage** out) override;
  HRESULT GetStoragePath(const char16_t** out) override;

 private:
  const String path_;
  const std::string mode_;
};

}  // namespace LE

}  // namespace Vrel

#endif  // STORAGE_LOCATOR_FOLDER_STORAGE_H_
