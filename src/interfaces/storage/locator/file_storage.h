// A locator's private storage: named files and nested storages, in a file, a database table or a
// folder; and the object that opens it whenever it is needed.
//
//   char name[260];
//   int32_t kind = 0;
//   uint64_t size = 0;
//   HRESULT hr = storage->FindFirst(&kind, &size, name, sizeof(name));
//   for (; hr == S_OK; hr = storage->FindNext(&kind, &size, name, sizeof(name))) …
//   if (Failed(hr)) return hr;      // S_FALSE is the end
//
// Item names are 8-bit texts. What was written is there for others after Commit.
#ifndef INTERFACES_STORAGE_LOCATOR_FILE_STORAGE_H_
#define INTERFACES_STORAGE_LOCATOR_FILE_STORAGE_H_

#include <cstdint>

#include "interfaces/storage/locator/sequential_file.h"
#include "platform/com/com.h"

namespace Vrel {

namespace LE {

struct IFileStorage : IUnknown {
  static constexpr GUID kIid = Uuid("FD346CCA-B4F9-4613-B969-D62B3295B3C0");
  enum ItemKind : int32_t { kNone = 0, kFile = 1, kStorage = 2 };
  // "rb" reads, "wb" writes from the start, "a+b" appends.
  virtual HRESULT OpenFile(const char* name, const char* mode, ISequentialFile** out) = 0;
  virtual HRESULT OpenStorage(const char* name, const char* mode, IFileStorage** out) = 0;
  // Starts the listing again. A name longer than the buffer is cut.
  virtual HRESULT FindFirst(int32_t* kind, uint64_t* size, char* name, uint32_t name_size) = 0;
  // At the end S_FALSE, kNone and "".
  virtual HRESULT FindNext(int32_t* kind, uint64_t* size, char* name, uint32_t name_size) = 0;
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
