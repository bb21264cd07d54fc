// One file of a locator's storage: bytes in order, and a second interface for random access.
//
//   ComPtr<LE::ISequentialFile> file;
//   if (HRESULT hr = storage->OpenFile("3.ggd", "rb", file.Out()); Failed(hr)) return hr;
//   HRESULT hr = file->Read(buffer, 1, size);
#ifndef INTERFACES_STORAGE_LOCATOR_SEQUENTIAL_FILE_H_
#define INTERFACES_STORAGE_LOCATOR_SEQUENTIAL_FILE_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

namespace LE {

struct ISequentialFile : IUnknown {
  static constexpr GUID kIid = Uuid("89ACC63E-C2BB-4E3B-935A-482C7A57680C");
  // A path or an item's name, depending on the class, and "rb", "wb" or "a+b".
  virtual HRESULT Open(const char16_t* path, const char* mode) = 0;
  // size * count bytes; fewer than that are a failure. Only a file of a database's storage delivers
  // what is left before its end and succeeds: Tell says how much.
  virtual HRESULT Read(void* buffer, uint32_t size, uint32_t count) = 0;
  virtual HRESULT Write(const void* bytes, uint32_t size, uint32_t count) = 0;
  virtual HRESULT ReadByte(void* buffer) = 0;
  virtual HRESULT GetSize(uint64_t* bytes) = 0;
  virtual HRESULT Reserved() = 0;                      // does nothing
  virtual HRESULT GetBufferSize(uint32_t* bytes) = 0;  // 0 without a buffer
  virtual HRESULT Tell(uint64_t* position) = 0;
  virtual HRESULT Close() = 0;  // reports the last write; a release cannot
};

// The storage's own side of a file that is one of its items.
struct ISubFileImpl : ISequentialFile {
  static constexpr GUID kIid = Uuid("C9EA6DBF-9F41-4442-990E-E1770E09D691");
  using Extends = ISequentialFile;
  // The storage (asked for its IStorageImpl) and the number of the item that hold the bytes.
  virtual HRESULT Attach(IUnknown* storage, int32_t id) = 0;
  // The nested storage that opened the file: closing then goes through it.
  virtual HRESULT AttachOwner(IUnknown* storage, int32_t id) = 0;
};

// Every file has this interface, too.
struct IRandomAccessFile : IUnknown {
  static constexpr GUID kIid = Uuid("FD278955-28F7-44FE-8D42-0ED35C71A9C0");
  // Origin 0 start, 1 position, 2 end; another one gives E_FAIL (a file in memory takes it as 0).
  virtual HRESULT Seek(int64_t offset, int32_t origin) = 0;
};

}  // namespace LE

}  // namespace Vrel

#endif  // INTERFACES_STORAGE_LOCATOR_SEQUENTIAL_FILE_H_
