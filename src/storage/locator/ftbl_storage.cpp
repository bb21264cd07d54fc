#include "storage/locator/ftbl_storage.h"

#include <limits>

#include "storage/locator/storage_files.h"

namespace Vrel {

namespace LE {

HRESULT FTblStorage::OpenFile(const char* name, const char* mode, ISequentialFile** out) {
  return GuardOut(out, [&] {
    if (!name || !mode) return E_INVALIDARG;
    HmAutoLock guard(lock_);
    const std::string_view kind = mode;
    const bool reads = kind == "rb";
    if (!reads && kind != "wb" && kind != "a+b") return E_FAIL;
    if (!reads && !writable_) return E_UNEXPECTED;
    const auto found = numbers_.find(name);
    if (found == numbers_.end() && reads) return kNoSuchItem;
    const bool anew = kind == "wb" || found == numbers_.end();
    const int32_t id = found == numbers_.end() ? AddItem(name) : found->second;
    Directory::Item& item = ItemAt(id);
    if (item.openings > 0 && !reads) return E_FAIL;
    if (anew) {
      if (item.length > 0) DropBytes(id);
      item.unwritten = 0;  // until there is a file to write it with
    }

    ComPtr<ISequentialFile> file;
    const uint32_t size = directory_.segment_size;
    if (reads) {
      file = MakeObject<ItemReader>(ComPtr(this), id, item.length, directory_.segmented ? 0 : size);
    } else {
      file = MakeObject<ItemWriter>(ComPtr(this), id, anew ? 0 : item.length, size);
      item.has_writer = true;
    }
    ++item.openings;
    if (anew) {  // the segments stay and are written anew
      item.length = 0;
      item.unwritten = -1;
    }
    *out = file.Detach();
    return S_OK;
  });
}

int32_t FTblStorage::AddItem(std::string_view name) {
  if (name.size() > Directory::kLongestName) throw StatusError{E_FAIL};
  const int32_t id = static_cast<int32_t>(directory_.items.size());
  Directory::Item item;
  item.name = directory_.names.emplace_back(name);
  item.unwritten = 0;
  directory_.items.push_back(std::move(item));
  numbers_.try_emplace(directory_.items.back().name, id);
  return id;
}

HRESULT FTblStorage::CloseItem(int32_t id) {
  return Guard([&] {
    HmAutoLock guard(lock_);
    Directory::Item& item = ItemAt(id);
    if (item.openings == 0) return kItemNotOpen;
    --item.openings;
    item.has_writer = false;
    return S_OK;
  });
}

HRESULT FTblStorage::ListFiles(std::vector<StoredFile>* out) {
  return Guard([&] {
    out->clear();
    for (const Directory::Item& item : directory_.items) {
      out->push_back({std::string(item.name), static_cast<uint64_t>(item.length)});
    }
  });
}

// ---- By number ---------------------------------------------------------------------------------

Directory::Item& FTblStorage::ItemAt(int32_t id) {
  if (id < 0 || static_cast<size_t>(id) >= directory_.items.size()) throw StatusError{E_FAIL};
  return directory_.items[id];
}

// A segment that could not be written is noted until it or the whole item is written anew.
HRESULT FTblStorage::WriteSegment(int32_t id, int64_t index, const void* bytes,
                                  int64_t item_length) {
  if (!writable_) return E_UNEXPECTED;
  return Guard([&] {
    Directory::Item& item = ItemAt(id);
    const int64_t place = index * directory_.segment_size;
    if (item.unwritten < 0) item.unwritten = place;
    PutSegment(id, index, bytes);
    if (item.unwritten == place) item.unwritten = -1;
    item.length = item_length;
  });
}

// ---- The directory -----------------------------------------------------------------------------

void FTblStorage::LoadDirectory() {
  directory_.Load(ReadDirectory());
  numbers_.clear();
  int32_t id = 0;
  for (const Directory::Item& item : directory_.items) numbers_.try_emplace(item.name, id++);
}

HRESULT FTblStorage::SaveDirectory() {
  return Guard([&] {
    const std::string image = directory_.Save();
    if (image.size() > std::numeric_limits<int32_t>::max()) return E_FAIL;  // would not be read
    WriteDirectory(image);
    return S_OK;
  });
}

}  // namespace LE

}  // namespace Vrel
