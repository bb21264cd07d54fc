#include "storage/locator/sub_storage.h"

#include <algorithm>
#include <utility>

#include "platform/core/text.h"
#include "storage/locator/image.h"

namespace Vrel {

namespace LE {
namespace {

constexpr size_t kLongestName = 259;  // in bytes
constexpr uint64_t kPiece = 65536;

}  // namespace

HRESULT SubStorage::Open(IUnknown*, IUnknown* parent, IUnknown* file, const char16_t*,
                         const char* mode, int32_t) {
  root_ = QueryFor<IStorageImpl>(parent);
  file_ = QueryFor<ISequentialFile>(file);
  if (!root_ || !file_ || !mode) return E_INVALIDARG;
  const std::string_view kind = mode;
  return Guard([&] {
    uint64_t size;
    Check(file_->GetSize(&size));
    if (kind == "rb" || size > 0) ReadTable(size);
    writable_ = kind != "rb";
  });
}

void SubStorage::ReadTable(uint64_t size) {
  Check(file_.As<IRandomAccessFile>()->Seek(0, 0));
  std::string table;
  while (table.size() < size) {  // piece by piece: a damaged size may say anything
    const size_t start = table.size();
    table.resize(start + std::min(size - start, kPiece));
    Check(file_->Read(table.data() + start, 1, static_cast<uint32_t>(table.size() - start)));
  }
  ImageReader in(table);
  for (uint32_t left = in.ReadNumber<uint32_t>(); left > 0; --left) {
    std::string name(in.ReadName(kLongestName));
    AddEntry(std::move(name), in.ReadNumber<int32_t>());
  }
}

HRESULT SubStorage::Commit() {
  HRESULT hr = S_OK;
  if (std::exchange(writable_, false)) {
    hr = Guard([&] {
      std::string table;
      AppendNumber(&table, static_cast<uint32_t>(entries_.size()));
      for (const Entry& entry : entries_) {
        AppendName(&table, entry.name);
        AppendNumber(&table, entry.item);
      }
      Check(file_.As<IRandomAccessFile>()->Seek(0, 0));
      Check(file_->Write(table.data(), 1, static_cast<uint32_t>(table.size())));
      return file_->Close();
    });
  }
  file_.Reset();
  return hr;
}

// ---- Opening -----------------------------------------------------------------------------------

HRESULT SubStorage::OpenFile(const char* name, const char* mode, ISequentialFile** out) {
  return OpenByName(name, mode, out);
}
HRESULT SubStorage::OpenStorage(const char* name, const char* mode, IFileStorage** out) {
  return OpenByName(name, mode, out);
}
HRESULT SubStorage::OpenFileById(int32_t* id, const char* mode, ISequentialFile** out) {
  return OpenByNumber(id, mode, out);
}
HRESULT SubStorage::OpenStorageById(int32_t* id, const char* mode, IFileStorage** out) {
  return OpenByNumber(id, mode, out);
}

HRESULT SubStorage::OpenItem(int32_t* item, const char* mode, ISequentialFile** out) {
  return root_->OpenFileById(item, mode, out);
}
HRESULT SubStorage::OpenItem(int32_t* item, const char* mode, IFileStorage** out) {
  return root_->OpenStorageById(item, mode, out);
}

int32_t SubStorage::Find(std::string_view name, std::string_view mode) const {
  if (const auto found = numbers_.find(name); found != numbers_.end()) {
    return entries_[found->second].item;
  }
  if (mode == "wb" || (!writable_ && entries_.size() >= 2)) return -1;
  const String wanted = ToWide(name);
  const auto found = std::find_if(entries_.begin(), entries_.end(), [&](const Entry& entry) {
    return CompareNoCase(ToWide(entry.name), wanted) == 0;
  });
  return found == entries_.end() ? -1 : found->item;
}

template <class Out>
HRESULT SubStorage::OpenByName(const char* name, const char* mode, Out** out) {
  return GuardOut(out, [&] {
    if (!root_ || !name || !mode) return E_INVALIDARG;
    if (std::string_view(name).size() > kLongestName) return E_INVALIDARG;
    int32_t item = Find(name, mode);
    const bool is_new = item < 0;
    if (is_new && !writable_) return std::string_view(mode) == "rb" ? E_FAIL : E_UNEXPECTED;
    ComPtr<Out> opened;
    Check(OpenItem(&item, mode, opened.Out()));
    if (is_new) AddEntry(name, item);
    *out = opened.Detach();
    return S_OK;
  });
}

template <class Out>
HRESULT SubStorage::OpenByNumber(int32_t* id, const char* mode, Out** out) {
  if (!id || !out) return E_POINTER;
  *out = nullptr;
  const std::string_view kind = mode ? mode : "";
  const bool is_new = *id < 0;
  if (!root_ || (is_new && kind != "wb" && kind != "a+b")) return E_INVALIDARG;
  if (is_new && !writable_) return E_UNEXPECTED;
  if (*id >= static_cast<int32_t>(entries_.size())) return E_FAIL;
  return Guard([&] {
    int32_t item = is_new ? -1 : entries_[*id].item;
    ComPtr<Out> opened;
    Check(OpenItem(&item, mode, opened.Out()));
    if (is_new) {
      const int32_t number = static_cast<int32_t>(entries_.size());
      AddEntry("$" + std::to_string(number), item);
      *id = number;
    }
    if (const auto file = opened.template As<ISubFileImpl>()) {
      Check(file->AttachOwner(Identity(), *id));
    }
    *out = opened.Detach();
  });
}

void SubStorage::AddEntry(std::string name, int32_t item) {
  const int32_t number = static_cast<int32_t>(entries_.size());
  entries_.push_back({std::move(name), item});
  numbers_.try_emplace(entries_.back().name, number);
}

// ---- The entries, as the root knows them -------------------------------------------------------

HRESULT SubStorage::FindFirst(int32_t* kind, uint64_t* size, char* name, uint32_t name_size) {
  next_ = 0;
  return FindNext(kind, size, name, name_size);
}

HRESULT SubStorage::FindNext(int32_t* kind, uint64_t* size, char* name, uint32_t name_size) {
  if (!kind) return E_POINTER;
  if (name && name_size < 1) return E_INVALIDARG;
  *kind = kNone;
  if (size) *size = 0;
  CopyItemName({}, name, name_size);
  if (next_ >= entries_.size()) return S_FALSE;
  const Entry& entry = entries_[next_++];
  int64_t length;
  if (HRESULT hr = root_->GetItemLength(entry.item, &length); Failed(hr)) return hr;
  if (size) *size = length;
  CopyItemName(entry.name, name, name_size);
  return root_->GetItemInfo(entry.item, kind, nullptr, 0);
}

template <class Call>
HRESULT SubStorage::AtRoot(int32_t id, Call&& call) {
  if (id < 0 || static_cast<size_t>(id) >= entries_.size()) return E_FAIL;
  const HRESULT hr = call(entries_[id].item);
  return Failed(hr) ? hr : S_OK;
}

HRESULT SubStorage::GetItemInfo(int32_t id, int32_t* kind, char* name, uint32_t name_size) {
  return AtRoot(id, [&](int32_t item) { return root_->GetItemInfo(item, kind, name, name_size); });
}
HRESULT SubStorage::CloseItem(int32_t id) {
  return AtRoot(id, [&](int32_t item) { return root_->CloseItem(item); });
}
HRESULT SubStorage::GetItemLength(int32_t id, int64_t* bytes) {
  return AtRoot(id, [&](int32_t item) { return root_->GetItemLength(item, bytes); });
}
HRESULT SubStorage::SetItemLength(int32_t id, int64_t bytes) {
  return AtRoot(id, [&](int32_t item) { return root_->SetItemLength(item, bytes); });
}
HRESULT SubStorage::GetSegmentSize(int32_t id, uint32_t* bytes) {
  return AtRoot(id, [&](int32_t item) { return root_->GetSegmentSize(item, bytes); });
}
HRESULT SubStorage::ReadCurrentSegment(int32_t id, uint32_t* length, void* buffer) {
  return AtRoot(id, [&](int32_t item) { return root_->ReadCurrentSegment(item, length, buffer); });
}
HRESULT SubStorage::ReadRemainingSegments(int32_t id, void* buffer) {
  return AtRoot(id, [&](int32_t item) { return root_->ReadRemainingSegments(item, buffer); });
}
HRESULT SubStorage::WriteSegment(int32_t id, const void* bytes, uint32_t length) {
  return AtRoot(id, [&](int32_t item) { return root_->WriteSegment(item, bytes, length); });
}
HRESULT SubStorage::ReadAt(int32_t id, int64_t offset, int32_t length, int32_t* read,
                           void* buffer) {
  return AtRoot(id,
                [&](int32_t item) { return root_->ReadAt(item, offset, length, read, buffer); });
}

}  // namespace LE

}  // namespace Vrel
