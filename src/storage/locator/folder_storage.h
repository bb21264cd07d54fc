// A folder of the file system as a storage of its files. Nothing waits for Commit.
//
//   ComPtr<LE::IFileStorage> storage;
//   if (HRESULT hr = LE::FolderStorage::CreateForFolder(path, storage.Out()); Failed(hr)) …
#ifndef STORAGE_LOCATOR_FOLDER_STORAGE_H_
#define STORAGE_LOCATOR_FOLDER_STORAGE_H_

#include <string>
#include <string_view>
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
  static HRESULT CreateForFolder(const char16_t* path, IFileStorage** out);  // which must exist
  explicit FolderStorage(const char16_t* path) : folder_(path) {}

  HRESULT OpenFile(const char* name, const char* mode, ISequentialFile** out) override;
  HRESULT ListFiles(std::vector<StoredFile>* out) override;
  HRESULT Commit() override { return S_OK; }

 private:
  const String folder_;
};

// Opens a folder as a storage, or a storage file, which can only be read.
class FolderStorageOpener final : public ComObject<IFileStorageOpener> {
 public:
  explicit FolderStorageOpener(std::u16string_view path) : path_(path) {}
  HRESULT OpenStorage(IFileStorage** out) override;
  HRESULT GetStoragePath(const char16_t** out) override;

 private:
  const String path_;
};

}  // namespace LE

}  // namespace Vrel

#endif  // STORAGE_LOCATOR_FOLDER_STORAGE_H_
