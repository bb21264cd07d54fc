// The components of an index as files of a locator's storage.
//
//   auto factory = MakeEngineObject<CCompoundFileFactory>();
//   factory->Init(opener.Get());
//
// Several threads may look for files and open them in a storage that is only read.
#ifndef STORAGE_INDEX_FILES_COMPOUND_FILE_FACTORY_H_
#define STORAGE_INDEX_FILES_COMPOUND_FILE_FACTORY_H_

#include "interfaces/storage/index-files/simple_file_factory.h"
#include "interfaces/storage/locator/file_storage.h"

namespace Vrel {

class CCompoundFileFactory final : public EngineObject<CSimpleFileFactoryI> {
 public:
  // The storage stays open as long as the factory. Throws its failure.
  void Init(LE::IFileStorageOpener* opener);

  // Saves what was written. All files are closed before. Throws the failure of the storage.
  void Commit();

  HRESULT OpenFile(const char16_t* name, bool read_only, LE::ISequentialFile** out) override;
  std::vector<String> ListFiles() override;
  bool Exists(const char16_t* name) override;
  const char16_t* GetPath() override;
  bool IsMapped() override { return false; }

 private:
  ComPtr<LE::IFileStorageOpener> opener_;
  ComPtr<LE::IFileStorage> storage_;
};

}  // namespace Vrel

#endif  // STORAGE_INDEX_FILES_COMPOUND_FILE_FACTORY_H_
