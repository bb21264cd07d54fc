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

#include "platform/com/com_object.h"
#include "storage/locator/storage_impl.h"
#include "storage/locator/unwinding.h"

namespace Vrel {

namespace LE {

class SubStorage final : public ComObject<IFileStorage, IStorageImpl> {
 public:
  ~SubStorage() {
    if (is_abandoned_) writable_ = false;
    Commit();
  }

  // `parent` is the root storage, `file` the nested storage's own item.
  HRESULT Open(IUnknown* workspace, IUnknown* parent, IUnknown* file, const char16_t* path,
               const char* mode, int32_t segment_size) override;
  // Writes the table and closes its file.
  HRESULT Commit() override;

  // A name in another letter case is found too, except when a file is written anew: a folder may
  // hold both.
  HRESULT OpenFile(const char* name, const char* mode, ISequentialFile** out) override;
  HRESULT OpenStorage(const char* name, const char* mode, IFileStorage** out) override;
  HRESULT FindFirst(int32_t* kind, uint64_t* size, char* name, uint32_t name_size) override;
  HRESULT FindNext(int32_t* kind, uint64_t* size, char* name, uint32_t name_size) override;
  HRESULT OpenFileById(int32_t* id, const char* mode, ISequentialFile** out) override;
  HRESULT OpenStorageById(int32_t* id, const char* mode, IFileStorage** out) override;

  // Passed on to the root.
  HRESULT GetItemInfo(int32_t id, int32_t* kind, char* name, uint32_t name_size) override;
  HRESULT CloseItem(int32_t id) override;
  HRESULT GetItemLength(int32_t id, int64_t* bytes) override;
  HRESULT SetItemLength(int32_t id, int64_t bytes) override;
  HRESULT GetSegmentSize(int32_t id, uint32_t* bytes) override;
  HRESULT ReadCurrentSegment(int32_t id, uint32_t* length, void* buffer) override;
  HRESULT ReadRemainingSegments(int32_t id, void* buffer) override;
  HRESULT WriteSegment(int32_t id, const void* bytes, uint32_t length) override;
  HRESULT ReadAt(int32_t id, int64_t offset, int32_t length, int32_t* read, void* buffer) override;

  // The root's own.
  HRESULT WriteDirectory(const void*, uint32_t) override { return E_FAIL; }
  HRESULT ReadDirectory(IMemFile**) override { return E_FAIL; }
  HRESULT SeekSegment(int32_t, int32_t) override { return E_FAIL; }

 private:
  struct Entry {
    std::string name;
    int32_t item;  // of the root
  };
  void ReadTable(uint64_t size);
  void AddEntry(std::string name, int32_t item);
  int32_t Find(std::string_view name, std::string_view mode) const;
  HRESULT OpenItem(int32_t* item, const char* mode, ISequentialFile** out);
  HRESULT OpenItem(int32_t* item, const char* mode, IFileStorage** out);
  template <class Out>
  HRESULT OpenByName(const char* name, const char* mode, Out** out);
  template <class Out>
  HRESULT OpenByNumber(int32_t* id, const char* mode, Out** out);
  template <class Call>
  HRESULT AtRoot(int32_t id, Call&& call);

  ComPtr<IStorageImpl> root_;
  ComPtr<ISequentialFile> file_;  // of the table
  const Unwinding is_abandoned_;
  bool writable_ = false;
  std::deque<Entry> entries_;  // never moved: the names are keys
  std::unordered_map<std::string_view, int32_t> numbers_;
  size_t next_ = 0;  // of the listing
};

}  // namespace LE

}  // namespace Vrel

#endif  // STORAGE_LOCATOR_SUB_STORAGE_H_
