// The files of a storage: finds them by name, opens and lists them. The storage file and the table
// storage derive from it and keep the bytes, in segments of one size, and the directory.
//
// A storage is written once, by one thread. After Commit, which saves the directory, any number of
// threads may open and read it.
#ifndef STORAGE_LOCATOR_FTBL_STORAGE_H_
#define STORAGE_LOCATOR_FTBL_STORAGE_H_

#include <string_view>

#include "interfaces/storage/locator/file_storage.h"
#include "platform/com/com_object.h"
#include "storage/locator/directory.h"

namespace Vrel {

namespace LE {

class FTblStorage : public ComObject<IFileStorage> {
 public:
  HRESULT OpenFile(const char* name, const char* mode, ISequentialFile** out) override;
  HRESULT ListFiles(std::vector<StoredFile>* out) override;
  // Once only: afterwards it does nothing. E_FAIL while a file is being written, or when one could
  // not be written to its end.
  HRESULT Commit() override;

  // ---- For its files: `id` is the item's place in the directory ----

  // All bytes or a failure.
  virtual HRESULT ReadAt(int32_t id, int64_t offset, uint32_t count, void* buffer) = 0;
  // A whole segment, in the place of an old one or behind the last. Throws what fails.
  virtual void PutSegment(int32_t id, int64_t index, const void* bytes) = 0;
  void FinishItem(int32_t id, int64_t length);

 protected:
  explicit FTblStorage(bool segmented) : segmented_(segmented) {}

  virtual void WriteDirectory(std::string_view image) = 0;  // throws what fails

  const bool segmented_;  // the directory has the segments
  Directory directory_;
  bool is_new_ = false;  // there is a directory to be saved
};

}  // namespace LE

}  // namespace Vrel

#endif  // STORAGE_LOCATOR_FTBL_STORAGE_H_
