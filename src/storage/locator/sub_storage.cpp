/*
 * Keeps the names of a nested storage in memory, each with the number of an item in the root, and
 * leaves the opening of items to the root. The constructor loads the names, Open looks one up or
 * appends it, and Commit writes the list back. The deque holds the entries in table order for the
 * listing and for Commit, while the map leads from a name to its position there.
 */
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

SubStorage::SubStorage(ComPtr<FTblStorage> root, ComPtr<ISequentialFile> file,
                       std::string_view mode)
    : root_(std::move(root)), file_(std::move(file)), writable_(false) {
  uint64_t size;
  Check(file_->GetSize(&size));
  if (mode == "rb" || size > 0) ReadTable(size);
  writable_ = mode != "rb";
}

void SubStorage::ReadTable(uint64_t size) {
  Check(file_->Seek(0));
  std::string table;
  while (table.size() < size) {  // piece by piece: a damaged size may say anything
    const size_t start = table.size();
    // For 150000 bytes the pieces are 65536, 65536 and 18928. When a read fails, Check throws
    // before more memory is taken.
    table.resize(start + std::min(size - start, kPiece));
    Check(file_->Read(table.data() + start, static_cast<uint32_t>(table.size() - start)));
  }
  ImageReader in(table);
  for (uint32_t left = in.ReadNumber<uint32_t>(); left > 0; --left) {
    std::string name(in.ReadName(kLongestName));
    AddEntry(std::move(name), in.ReadNumber<int32_t>());
  }
}

HRESULT SubStorage::Commit() {
  HRESULT hr = S_OK;
  // The flag falls before anything is written, so a second call, such as the destructor's after an
  // explicit Commit, writes nothing and returns S_OK, even if the first one failed. Open refuses
  // new names from then on.
  if (std::exchange(writable_, false)) {
    hr = Guard([&] {
      std::string table;
      AppendNumber(&table, static_cast<uint32_t>(entries_.size()));
      for (const Entry& entry : entries_) {
        AppendName(&table, entry.name);
        AppendNumber(&table, entry.item);
      }
      Check(file_->Seek(0));
      Check(file_->Write(table.data(), static_cast<uint32_t>(table.size())));
      return file_->Close();
    });
  }
  file_.Reset();
  return hr;
}

// ---- Opening -----------------------------------------------------------------------------------

HRESULT SubStorage::OpenFile(const char* name, const char* mode, ISequentialFile** out) {
  return Open(name, mode, out);
}
HRESULT SubStorage::OpenStorage(const char* name, const char* mode, IFileStorage** out) {
  return Open(name, mode, out);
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
HRESULT SubStorage::Open(const char* name, const char* mode, Out** out) {
  return GuardOut(out, [&] {
    if (!name || !mode || std::string_view(name).size() > kLongestName) return E_INVALIDARG;
    int32_t item = Find(name, mode);
    const bool is_new = item < 0;
    if (is_new && !writable_) return std::string_view(mode) == "rb" ? E_FAIL : E_UNEXPECTED;
    ComPtr<Out> opened;
    Check(root_->OpenItem(&item, nullptr, mode, opened.Out()));
    // An item gets its name after it did open, under the number that OpenItem left in `item`.
    // Should this throw, `opened` still owns the object and releases it.
    if (is_new) AddEntry(name, item);
    *out = opened.Detach();
    return S_OK;
  });
}

void SubStorage::AddEntry(std::string name, int32_t item) {
  const int32_t number = static_cast<int32_t>(entries_.size());
  entries_.push_back({std::move(name), item});
  // The key is a view of the string in the deque, so it is taken after the move to the final
  // place. Of two equal names in a table the map keeps the first, though both are listed and
  // written.
  numbers_.try_emplace(entries_.back().name, number);
}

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
  return Guard([&] {
    // The index moves on before GetItem can throw, so the call after a failure goes on with the
    // next entry.
    const Entry& entry = entries_[next_++];
    const Directory::Item& item = root_->GetItem(entry.item);
    *kind = item.is_storage ? kStorage : kFile;
    if (size) *size = item.length;
    CopyItemName(entry.name, name, name_size);
  });
}

}  // namespace LE

}  // namespace Vrel
