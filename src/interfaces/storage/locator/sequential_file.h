// One file of a locator's storage.
//
//   ComPtr<LE::ISequentialFile> file;
//   if (HRESULT hr = storage->OpenFile("3.ggd", "rb", file.Out()); Failed(hr)) return hr;
//   HRESULT hr = file->Read(buffer, size);
#ifndef INTERFACES_STORAGE_LOCATOR_SEQUENTIAL_FILE_H_
#define INTERFACES_STORAGE_LOCATOR_SEQUENTIAL_FILE_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

namespace LE {

struct ISequentialFile : IUnknown {
  static constexpr GUID kIid = Uuid("89ACC63E-C2BB-4E3B-935A-482C7A57680C");
  virtual HRESULT Read(void* buffer, uint32_t count) = 0;  // at the end what is left, and E_FAIL
  virtual HRESULT Write(const void* bytes, uint32_t count) = 0;
  virtual HRESULT GetSize(uint64_t* bytes) = 0;
  virtual HRESULT Seek(uint64_t position) = 0;  // E_FAIL for one behind the end
  // For several threads, beside the position: all bytes or a failure. E_NOTIMPL: this file is for one
  // thread at a time.
  virtual HRESULT ReadAt(uint64_t offset, uint32_t count, void* buffer) = 0;
  virtual HRESULT Close() = 0;  // reports the last write; a release cannot
};

}  // namespace LE

}  // namespace Vrel

#endif  // INTERFACES_STORAGE_LOCATOR_SEQUENTIAL_FILE_H_
