#include "storage/locator/ftbl_storage.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "platform/core/values.h"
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

HRESULT FTblStorage::OpenFileById(int32_t* id, const char* mode, ISequentialFile** out) {
  return OpenItem(id, {}, mode, out);
}

HRESULT FTblStorage::OpenStorageById(int32_t* id, const char* mode, IFileStorage** out) {
  return OpenItem(id, {}, mode, out);
}

HRESULT FTblStorage::OpenItem(int32_t* id, std::string_view name, const char* mode,
                              ISequentialFile** out) {
  if (!id || !out) return E_POINTER;
  *out = nullptr;
  if (!mode) return E_INVALIDARG;
  return Guard([&] { *out = OpenBytes(id, name, mode, false).Detach(); });
}

HRESULT FTblStorage::OpenItem(int32_t* id, std::string_view name, const char* mode,
                              IFileStorage** out) {
  if (!id || !out) return E_POINTER;
  *out = nullptr;
  if (!mode) return E_INVALIDARG;
  return Guard([&] {
    const ComPtr<ISequentialFile> file = OpenBytes(id, name, mode, true);
    const auto nested = MakeObject<SubStorage>();
    Check(nested->Open(nullptr, Identity(), file.Get(), u"$NULL", mode, 0));
    *out = ComPtr<IFileStorage>(nested).Detach();
  });
}

ComPtr<ISequentialFile> FTblStorage::OpenBytes(int32_t* id, std::string_view name,
                                               std::string_view mode, bool as_storage) {
  HmAutoLock guard(lock_);
  const bool reads = mode == "rb";
  if (!reads && mode != "wb" && mode != "a+b") throw StatusError{E_FAIL};
  const bool anew = mode == "wb" || *id < 0;
  if (*id < 0) {
    if (reads) throw StatusError{E_FAIL};
    if (!writable_) throw StatusError{E_UNEXPECTED};
    const std::string number = (*id == -1 ? "." : "$") + std::to_string(directory_.items.size());
    *id = AddItem(name.data() ? name : number, as_storage);
  }
  Directory::Item& item = ItemAt(*id);
  if (item.is_storage != as_storage || (item.openings > 0 && !reads)) throw StatusError{E_FAIL};
  if (!reads && !writable_) throw StatusError{E_UNEXPECTED};
  if (anew) {
    if (item.length > 0) DropBytes(*id);
    item.unwritten = 0;  // until there is a file to write it with
  }

  ComPtr<ISubFileImpl> file;
  if (reads && directory_.segmented) {
    file = MakeObject<ROSubFile>();
  } else {
    file = MakeObject<SubFile>();
  }
  Check(file->Attach(Identity(), *id));
  Check(file->Open(ToWide(item.name).c_str(), mode.data()));
  ++item.openings;
  if (!reads) item.has_writer = true;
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

HRESULT FTblStorage::GetItemInfo(int32_t id, int32_t* kind, char* name, uint32_t name_size) {
  if (!kind) return E_POINTER;
  if (name && name_size < 1) return E_INVALIDARG;
  const bool exists = id >= 0 && static_cast<size_t>(id) < directory_.items.size();
  *kind = !exists ? kNone : directory_.items[id].is_storage ? kStorage : kFile;
  CopyItemName(exists ? directory_.items[id].name : std::string_view(), name, name_size);
  return S_OK;
}

HRESULT FTblStorage::GetItemLength(int32_t id, int64_t* bytes) {
  if (!bytes) return E_POINTER;
  *bytes = 0;
  return Guard([&] { *bytes = ItemAt(id).length; });
}

HRESULT FTblStorage::SetItemLength(int32_t id, int64_t bytes) {
  return Guard([&] {
    if (bytes < 0 || bytes == std::numeric_limits<int64_t>::max()) return E_FAIL;
    ItemAt(id).length = bytes;
    return S_OK;
  });
}

HRESULT FTblStorage::GetSegmentSize(int32_t, uint32_t* bytes) {
  return HandOut<uint32_t>(directory_.segment_size, bytes);
}

HRESULT FTblStorage::SeekSegment(int32_t id, int32_t index) {
  return Guard([&] { ItemAt(id).cursor = int64_t{std::max(index, 0)} * directory_.segment_size; });
}

HRESULT FTblStorage::ReadCurrentSegment(int32_t id, uint32_t* length, void* buffer) {
  if (!length) return E_POINTER;
  *length = 0;
  return ReadFromCursor(id, directory_.segment_size, length, buffer);
}

HRESULT FTblStorage::ReadRemainingSegments(int32_t id, void* buffer) {
  uint32_t length;
  return ReadFromCursor(id, std::numeric_limits<int32_t>::max(), &length, buffer);
}

HRESULT FTblStorage::ReadFromCursor(int32_t id, int32_t most, uint32_t* length, void* buffer) {
  return Guard([&] {
    const Directory::Item& item = ItemAt(id);
    const int64_t there = std::min<int64_t>(item.length - item.cursor, most);
    if (there <= 0) return E_FAIL;
    int32_t read;
    const HRESULT hr = ReadAt(id, item.cursor, static_cast<int32_t>(there), &read, buffer);
    if (Succeeded(hr)) *length = read;
    return hr;
  });
}

// ---- The directory -----------------------------------------------------------------------------

HRESULT FTblStorage::LoadDirectory() {
  ComPtr<IMemFile> image;
  if (HRESULT hr = ReadDirectory(image.Out()); Failed(hr)) return hr;
  return Guard([&] {
    const uint8_t* bytes;
    uint32_t size;
    Check(image->GetBuffer(&bytes, &size));
    directory_.Load({reinterpret_cast<const char*>(bytes), size});
    numbers_.clear();
    int32_t id = 0;
    for (const Directory::Item& item : directory_.items) numbers_.try_emplace(item.name, id++);
  });
}

HRESULT FTblStorage::SaveDirectory() {
  return Guard([&] {
    const std::string image = directory_.Save();
    if (image.size() > std::numeric_limits<int32_t>::max()) return E_FAIL;  // would not be read
    return WriteDirectory(image.data(), static_cast<uint32_t>(image.size()));
  });
}

}  // namespace LE

}  // namespace Vrel
