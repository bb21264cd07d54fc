// The components of an index as named files, whether they lie in a locator's storage or in one
// mapped container.
//
//   ComPtr<LE::ISequentialFile> file;
//   if (HRESULT hr = factory->OpenFile(u"3.ggd", true, file.Out()); Failed(hr)) return hr;
//
// A list of files that cannot be read is thrown, never told as none. Calls on one factory must not overlap, but for
// OpenFile of a storage that is only read.
#ifndef INTERFACES_STORAGE_INDEX_FILES_SIMPLE_FILE_FACTORY_H_
#define INTERFACES_STORAGE_INDEX_FILES_SIMPLE_FILE_FACTORY_H_

#include <cstdint>
#include <vector>

#include "interfaces/module/core/counting.h"
#include "interfaces/storage/locator/sequential_file.h"
#include "platform/core/text.h"

namespace Vrel {

struct CSimpleFileFactoryI {
  // Not read-only: written anew. A container has no files: its components are mapped.
  virtual HRESULT OpenFile(const char16_t* name, bool read_only, LE::ISequentialFile** out) = 0;
  virtual std::vector<String> ListFiles() = 0;
  virtual bool Exists(const char16_t* name) = 0;  // letter case ignored
  virtual const char16_t* GetPath() = 0;          // owned by the factory; null when unbound
  virtual bool IsMapped() = 0;                    // true for the uncompressed container
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CSimpleFileFactoryI() = default;
};

}  // namespace Vrel

#endif  // INTERFACES_STORAGE_INDEX_FILES_SIMPLE_FILE_FACTORY_H_
