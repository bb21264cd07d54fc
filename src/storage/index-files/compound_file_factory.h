// The components of an index as files of a locator's storage.
//
//   auto factory = MakeEngineObject<CCompoundFileFactory>();
//   if (!factory->Init(opener.Get(), false)) return false;
//
// Several threads may look for files and open them in a storage that is only read.
#ifndef STORAGE_INDEX_FILES_COMPOUND_FILE_FACTORY_H_
#define STORAGE_INDEX_FILES_COMPOUND_FILE_FACTORY_H_

#include "interfaces/storage/index-files/simple_file_factory.h"
#include "interfaces/storage/locator/file_storage.h"
#include "platform/core/lock.h"

namespace Vrel {

class CCompoundFileFactory final : public EngineObject<CSimpleFileFactoryI> {
 public:
  // `object` offers LE::IFileStorageOpener. With `close_after_open` the storage is opened anew for
  // every file and goes with it; else it stays open as long as the factory.
  bool Init(IUnknown* object, bool close_after_open);

  // Saves what was written. So does the last release, but it cannot report. All files are closed
  // before, and the factory serves nothing afterwards.
  bool Commit();

  bool NewFile(CHndl<CSimpleFileI>* out) override;
  bool ListFiles(std::vector<String>* names) override;  // nested storages too
  bool Exists(const char16_t* name) override;
  const char16_t* GetPath() override;
  bool IsMapped() override { return false; }

 private:
  bool OpenStorage();

  ComPtr<LE::IFileStorageOpener> opener_;
  ComPtr<LE::IFileStorage> storage_;
  bool close_after_open_ = false;
  HmCriticalSection list_lock_;  // a storage has only one listing at a time
};

}  // namespace Vrel

#endif  // STORAGE_INDEX_FILES_COMPOUND_FILE_FACTORY_H_
