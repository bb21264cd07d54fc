// A storage inside another. Its files are items of the root storage under hidden names; the item of
// the nested storage itself holds only a table of its names:
//
//   u32 entries, and for each: name and a zero, 260 bytes at most; u32 number of the root's item
//
// The root makes it. What was added is there for others after Commit, before the root's own.
#ifndef STORAGE_LOCATOR_SUB_STORAGE_H_
#define STORAGE_LOCATOR_SUB_STORAGE_H_

#include <deque>
#include <string>
#include <string_view>
#include <unordered_map>

#include "storage/locator/ftbl_storage.h"

namespace Vrel {

namespace LE {

class SubStorage final : public ComObject<IFileStorage> {
 public:
  // `file` is the nested storage's own item. Throws what fails.
  SubStorage(ComPtr<FTblStorage> root, ComPtr<ISequentialFile> file, std::string_view mode);
  ~SubStorage() override {
    if (is_abandoned_) writable_ = false;
    Commit();
  }

  // Writes the table and closes its file.
  HRESULT Commit() override;
  // A name in another letter case is found too, except when a file is written anew: a folder may
  // hold both.
  HRESULT OpenFile(const char* name, const char* mode, ISequentialFile** out) override;
  HRESULT OpenStorage(const char* name, const char* mode, IFileStorage** out) override;
  HRESULT FindFirst(int32_t* kind, uint64_t* size, char* name, uint32_t name_size) override;
  HRESULT FindNext(int32_t* kind, uint64_t* size, char* name, uint32_t name_size) override;

 private:
  struct Entry {
    std::string name;
    int32_t item;  // of the root
  };
  void ReadTable(uint64_t size);
  void AddEntry(std::string name, int32_t item);
  int32_t Find(std::string_view name, std::string_view mode) const;
  template <class Out>
  HRESULT Open(const char* name, const char* mode, Out** out);

  const ComPtr<FTblStorage> root_;
  ComPtr<ISequentialFile> file_;  // of the table
  const Unwinding is_abandoned_;
  bool writable_;
  std::deque<Entry> entries_;  // never moved: the names are keys
  std::unordered_map<std::string_view, int32_t> numbers_;
  size_t next_ = 0;  // of the listing
};

}  // namespace LE

}  // namespace Vrel

#endif  // STORAGE_LOCATOR_SUB_STORAGE_H_
