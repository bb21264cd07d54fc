// The components of an index that lie uncompressed in one container file.
//
//   auto factory = MakeEngineObject<CUncompressedFileFactory>();
//   if (!factory->Init(path)) …                     // no such container: a locator's storage?
#ifndef STORAGE_INDEX_FILES_UNCOMPRESSED_FILE_FACTORY_H_
#define STORAGE_INDEX_FILES_UNCOMPRESSED_FILE_FACTORY_H_

#include <map>

#include "interfaces/storage/index-files/simple_file_factory.h"
#include "storage/index-files/mm_file.h"

namespace Vrel {

// The container, little-endian:
//
//   uint32 version 0x00010000
//   uint32 number of entries
//   per entry: uint64 begin, uint64 end     of the component's bytes in the file
//              uint32 units, the name       UTF-16, without a zero
//   the components, anywhere behind
class CUncompressedFileFactory final : public EngineObject<CSimpleFileFactoryI> {
 public:
  // False when there is no container at the path. Throws, and the factory is as it was, when that
  // cannot be read.
  bool Init(const String& path);

  HRESULT OpenFile(const char16_t*, bool, LE::ISequentialFile**) override { return E_NOTIMPL; }
  std::vector<String> ListFiles() override;  // an empty container is refused
  bool Exists(const char16_t* name) override;
  const char16_t* GetPath() override { return file_ ? path_.c_str() : nullptr; }
  bool IsMapped() override { return true; }

 private:
  friend bool OpenIndexFileStream(CSimpleFileFactoryI*, const String&, CHndl<CMMFStream>*);

  struct Range {
    uint64_t begin, end;
  };
  String path_;
  CHndl<CMMFile> file_;
  std::map<String, Range> components_;
};

// One component of a CUncompressedFileFactory at its start; false for another factory or an unknown
// name. Letter case counts.
bool OpenIndexFileStream(CSimpleFileFactoryI* factory, const String& name, CHndl<CMMFStream>* out);

}  // namespace Vrel

#endif  // STORAGE_INDEX_FILES_UNCOMPRESSED_FILE_FACTORY_H_
