// The components of an index as named files, whether they lie in a locator's storage or in one
// mapped container.
//
//   CHndl<CSimpleFileI> file;
//   if (!factory->NewFile(&file) || !file->Open(u"3.ggd", true)) return false;
//
// What answers false or -1 leaves its reason in LastError. Calls on one factory or one file must
// not overlap.
#ifndef INTERFACES_STORAGE_INDEX_FILES_SIMPLE_FILE_FACTORY_H_
#define INTERFACES_STORAGE_INDEX_FILES_SIMPLE_FILE_FACTORY_H_

#include <cstdint>
#include <vector>

#include "interfaces/module/core/counting.h"
#include "platform/core/text.h"

namespace Vrel {

struct CSimpleFileI {
  virtual bool Open(const char16_t* name, bool read_only) = 0;  // not read-only: written anew
  virtual bool Close() = 0;
  // The number of bytes read: fewer only at the end of the file. A failure throws CFileException.
  virtual uint32_t Read(void* buffer, uint32_t count) = 0;
  virtual bool Write(const void* bytes, uint32_t count) = 0;
  virtual int64_t Tell() = 0;                  // -1 on failure
  virtual int64_t GetSize() = 0;               // in bytes, -1 on failure
  virtual bool Seek(uint64_t from_start) = 0;  // in bytes
  virtual bool Flush() = 0;
  virtual CMyUnknownI* GetUnknown() = 0;
  // As Read, from a place of the caller's, and from any thread, whatever others do with the file
  // meanwhile. Returns 0 where the file cannot do that: then only Read helps.
  virtual uint32_t ReadAt(uint64_t from_start, void* buffer, uint32_t count) = 0;

 protected:
  ~CSimpleFileI() = default;
};

struct CSimpleFileFactoryI {
  // A file object to be opened afterwards. A container has none: its components are mapped.
  virtual bool NewFile(CHndl<CSimpleFileI>* out) = 0;
  virtual bool ListFiles(std::vector<String>* names) = 0;
  virtual bool Exists(const char16_t* name) = 0;  // letter case ignored
  virtual const char16_t* GetPath() = 0;          // owned by the factory; null when unbound
  virtual bool IsMapped() = 0;                    // true for the uncompressed container
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CSimpleFileFactoryI() = default;
};

}  // namespace Vrel

#endif  // INTERFACES_STORAGE_INDEX_FILES_SIMPLE_FILE_FACTORY_H_
