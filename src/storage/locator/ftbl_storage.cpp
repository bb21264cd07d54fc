#include "storage/locator/ftbl_storage.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "storage/locator/storage_files.h"
#include "storage/locator/sub_storage.h"

namespace Vrel {

namespace LE {
namespace {

constexpr size_t kNameLimit = 260;  // callers give buffers of this size

bool IsHidden(std::string_view name) { return name.starts_with('.'); }

}  // namespace

// ---- By name -----------------------------------------------------------------------------------

HRESULT FTblStorage::OpenFile(const char* name, const char* mode, ISequentialFile** out) {
  return OpenNamed(name, mode, out);
}

HRESULT FTblStorage::OpenStorage(const char* name, const char* mode, IFileStorage** out) {
  return OpenNamed(name, mode, out);
}

template <class Out>
HRESULT FTblStorage::OpenNamed(const char* name, const char* mode, Out** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (!name || !mode || strnlen(name, kNameLimit) == kNameLimit) return E_INVALIDARG;
  HmAutoLock guard(lock_);
  int32_t id = -1;
  HRESULT hr = Find(name, std::is_same_v<Out, IFileStorage>, &id);
  if (Failed(hr) && (hr != kNoSuchItem || std::string_view(mode) == "rb")) return hr;
  return OpenItem(&id, name, mode, out);
}

HRESULT FTblStorage::Find(std::string_view name, bool as_storage, int32_t* id) {
  const bool finds_hidden = writable_ || directory_.items.size() < 2;
  const auto found = numbers_.find(name);
  if (found == numbers_.end() || (IsHidden(name) && !finds_hidden)) return kNoSuchItem;
  *id = found->second;
  return directory_.items[*id].is_storage == as_storage ? S_OK : kOtherItemKind;
}

HRESULT FTblStorage::FindFirst(int32_t* kind, uint64_t* size, char* name, uint32_t name_size) {
  HmAutoLock guard(lock_);
  next_ = 0;
  return FindNext(kind, size, name, name_size);
}

HRESULT FTblStorage::FindNext(int32_t* kind, uint64_t* size, char* name, uint32_t name_size) {
  if (!kind) return E_POINTER;
  if (name && name_size < 1) return E_INVALIDARG;
  HmAutoLock guard(lock_);
  const std::vector<Directory::Item>& items = directory_.items;
  while (next_ < items.size() && IsHidden(items[next_].name)) ++next_;
  const Directory::Item* item = next_ < items.size() ? &items[next_++] : nullptr;
  *kind = !item ? kNone : item->is_storage ? kStorage : kFile;
  if (size) *size = item ? item->length : 0;
  CopyItemName(item ? item->name : std::string_view(), name, name_size);
  return item ? S_OK : S_FALSE;
}

// ---- Opening -----------------------------------------------------------------------------------

HRESULT FTblStorage::OpenItem(int32_t* id, const char* name, const char* mode,
                              ISequentialFile** out) {
  return GuardOut(out, [&] { *out = OpenBytes(id, name, mode, false).Detach(); });
}

HRESULT FTblStorage::OpenItem(int32_t* id, const char* name, const char* mode, IFileStorage** out) {
  return GuardOut(out, [&] {
    *out = MakeObject<SubStorage>(ComPtr(this), OpenBytes(id, name, mode, true), mode).Detach();
  });
}

ComPtr<ISequentialFile> FTblStorage::OpenBytes(int32_t* id, const char* name, std::string_view mode,
                                               bool as_storage) {
  HmAutoLock guard(lock_);
  const bool reads = mode == "rb";
  if (!reads && mode != "wb" && mode != "a+b") throw StatusError{E_FAIL};
  const bool anew = mode == "wb" || *id < 0;
  if (*id < 0) {
    if (reads) throw StatusError{E_FAIL};
    if (!writable_) throw StatusError{E_UNEXPECTED};
    *id = AddItem(name ? name : '.' + std::to_string(directory_.items.size()), as_storage);
  }
  Directory::Item& item = ItemAt(*id);
  if (item.is_storage != as_storage || (item.openings > 0 && !reads)) throw StatusError{E_FAIL};
  if (!reads && !writable_) throw StatusError{E_UNEXPECTED};
  if (anew) {
    if (item.length > 0) DropBytes(*id);
    item.unwritten = 0;  // until there is a file to write it with
  }

  ComPtr<ISequentialFile> file;
  const uint32_t size = directory_.segment_size;
  if (reads) {
    file = MakeObject<ItemReader>(ComPtr(this), *id, item.length, directory_.segmented ? 0 : size);
  } else {
    file = MakeObject<ItemWriter>(ComPtr(this), *id, anew ? 0 : item.length, size);
    item.has_writer = true;
  }
  ++item.openings;
  if (anew) {  // the segments stay and are written anew
    item.length = 0;
    item.unwritten = -1;
  }
  return file;
}

int32_t FTblStorage::AddItem(std::string_view name, bool as_storage) {
  if (name.size() > Directory::kLongestName) throw StatusError{E_FAIL};
  const int32_t id = static_cast<int32_t>(directory_.items.size());
  Directory::Item item;
  item.name = directory_.names.emplace_back(name);
  item.is_storage = as_storage;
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
