// A locator's private storage: its files, in one file, a database table or a folder; and the object
// that opens it whenever it is needed.
//
//   std::vector<LE::StoredFile> files;
//   if (HRESULT hr = storage->ListFiles(&files); Failed(hr)) return hr;
//
// Names are 8-bit texts. A storage is read or it is new; others can open a new one after Commit.
#ifndef INTERFACES_STORAGE_LOCATOR_FILE_STORAGE_H_
#define INTERFACES_STORAGE_LOCATOR_FILE_STORAGE_H_

#include <cstdint>
#include <string>
#include <vector>

#include "interfaces/storage/locator/sequential_file.h"
#include "platform/com/com.h"

namespace Vrel {

namespace LE {

struct StoredFile {
  std::string name;
  uint64_t size = 0;  // in bytes
};

struct IFileStorage : IUnknown {
  static constexpr GUID kIid = Uuid("FD346CCA-B4F9-4613-B969-D62B3295B3C0");
  // "rb" reads, "wb" writes from the start.
  virtual HRESULT OpenFile(const char* name, const char* mode, ISequentialFile** out) = 0;
  virtual HRESULT ListFiles(std::vector<StoredFile>* out) = 0;
  virtual HRESULT Commit() = 0;  // saves the directory
};

struct IFileStorageOpener : IUnknown {
  static constexpr GUID kIid = Uuid("529E2125-6AEF-41E9-9907-F10F13CCF64A");
  virtual HRESULT OpenStorage(IFileStorage** out) = 0;
  // A path or a table's name, owned by the opener.
  virtual HRESULT GetStoragePath(const char16_t** out) = 0;
};

}  // namespace LE

}  // namespace Vrel

#endif  // INTERFACES_STORAGE_LOCATOR_FILE_STORAGE_H_
