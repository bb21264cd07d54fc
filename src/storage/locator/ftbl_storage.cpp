/*
 * Finds items by name in the directory and hands out readers and writers for them, which work by
 * the item's index. Opening for writing marks an item as not whole, FinishItem makes it whole
 * again, and Commit saves the directory only when each item is. Items are not removed here, so an
 * index stays valid.
 */
#include "storage/locator/ftbl_storage.h"

#include <algorithm>
#include <limits>

#include "storage/locator/storage_files.h"

namespace Vrel {

namespace LE {

HRESULT FTblStorage::OpenFile(const char* name, const char* mode, ISequentialFile** out) {
  return GuardOut(out, [&] {
    if (!name || !mode) return E_INVALIDARG;
    std::vector<Directory::Item>& items = directory_.items;
    const auto found = std::ranges::find(items, name, &Directory::Item::name);
    const auto id = static_cast<int32_t>(found - items.begin());
    const int32_t size = directory_.segment_size;
    if (std::string_view(mode) == "rb") {
      if (found == items.end() || !found->is_whole) return E_FAIL;
      *out =
          MakeObject<ItemReader>(ComPtr(this), id, found->length, segmented_ ? 0 : size).Detach();
      return S_OK;
    }
    if (std::string_view(mode) != "wb") return E_FAIL;
    if (!is_new_) return E_UNEXPECTED;
    if (std::string_view(name).size() > Directory::kLongestName) return E_FAIL;
    // The writer is made first: if that fails, no unfinished item stays behind to block Commit. A
    // new item's id is the old size of the list, and emplace_back may invalidate `found`, so the
    // id is used from here on.
    ComPtr<ISequentialFile> file = MakeObject<ItemWriter>(ComPtr(this), id, size);
    if (found == items.end()) items.emplace_back().name = name;
    items[id].is_whole = false;
    *out = file.Detach();
    return S_OK;
  });
}

void FTblStorage::FinishItem(int32_t id, int64_t length) {
  directory_.items[id].length = length;
  directory_.items[id].is_whole = true;
}

HRESULT FTblStorage::ListFiles(std::vector<StoredFile>* out) {
  return Guard([&] {
    out->clear();
    for (const Directory::Item& item : directory_.items) {
      out->push_back({item.name, static_cast<uint64_t>(item.length)});
    }
  });
}

HRESULT FTblStorage::Commit() {
  if (!is_new_) return S_OK;
  return Guard([&] {
    if (!std::ranges::all_of(directory_.items, &Directory::Item::is_whole)) return E_FAIL;
    const std::string image = directory_.Save(segmented_);
    if (image.size() > std::numeric_limits<int32_t>::max()) return E_FAIL;  // would not be read
    WriteDirectory(image);
    // Only after success; a failed Commit leaves the storage marked as new.
    is_new_ = false;
    return S_OK;
  });
}

}  // namespace LE

}  // namespace Vrel
