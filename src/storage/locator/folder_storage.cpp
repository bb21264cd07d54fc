#include "storage/locator/folder_storage.h"

#include <algorithm>

#include "platform/core/path.h"
#include "storage/locator/file_storage.h"
#include "storage/locator/storage_files.h"

namespace Vrel {

namespace LE {
namespace {

constexpr char16_t kMoved = 256;

// Bytes that no file name keeps as they are.
bool IsMoved(uint32_t byte) {
  return (byte >= 1 && byte < 32) ||
         (byte < 128 && std::u16string_view(u"\"*/:<>?\\|").find(static_cast<char16_t>(byte)) !=
                            std::u16string_view::npos);
}

// The reverse. Another program may have made a name that no item leads to: it comes as UTF-8.
std::string ItemName(std::u16string_view file_name) {
  std::string name;
  for (const char16_t unit : file_name) {
    const bool moved = unit >= kMoved && IsMoved(unit - kMoved);
    if (unit >= kMoved && !moved) return ToUtf8(file_name);
    name += static_cast<char>(moved ? unit - kMoved : unit);
  }
  return name;
}

}  // namespace

HRESULT MakeFileNameSafe(const char* name, String* file_name) {
  if (!name) return E_INVALIDARG;
  return Guard([&] {
    file_name->clear();
    for (; *name; ++name) {
      const auto byte = static_cast<uint8_t>(*name);
      *file_name += static_cast<char16_t>(IsMoved(byte) ? byte + kMoved : byte);
    }
  });
}

// ---- FolderStorage -----------------------------------------------------------------------------

HRESULT FolderStorage::CreateForFolder(const char16_t* path, const char* mode, IFileStorage** out) {
  return GuardOut(out, [&] {
    if (!path || !mode) return E_INVALIDARG;
    const bool is_there = FolderExists(path);
    if (!is_there && (std::string_view(mode) != "wb" || !CreateFolder(path))) return E_FAIL;
    *out = MakeObject<FolderStorage>(path).Detach();
    return S_OK;
  });
}

HRESULT FolderStorage::OpenFile(const char* name, const char* mode, ISequentialFile** out) {
  return GuardOut(out, [&] {
    String file_name;
    Check(MakeFileNameSafe(name, &file_name));
    auto file = MakeObject<PlainFile>();
    Check(file->Open(JoinPath(folder_, file_name).c_str(), mode));
    *out = file.Detach();
  });
}

HRESULT FolderStorage::OpenStorage(const char* name, const char* mode, IFileStorage** out) {
  return GuardOut(out, [&] {
    String folder_name;
    Check(MakeFileNameSafe(name, &folder_name));
    return CreateForFolder(JoinPath(folder_, folder_name).c_str(), mode, out);
  });
}

HRESULT FolderStorage::FindFirst(int32_t* kind, uint64_t* size, char* name, uint32_t name_size) {
  return Guard([&] {
    next_ = 0;
    is_listing_ = ListFolder(folder_, u"*", &found_);
    return is_listing_ ? FindNext(kind, size, name, name_size) : E_FAIL;
  });
}

HRESULT FolderStorage::FindNext(int32_t* kind, uint64_t* size, char* name, uint32_t name_size) {
  if (!kind || !size || !name) return E_POINTER;
  if (name_size < 1) return E_INVALIDARG;
  if (!is_listing_) return E_UNEXPECTED;
  return Guard([&] {
    is_listing_ = next_ < found_.size();
    const FolderEntry* entry = is_listing_ ? &found_[next_++] : nullptr;
    *kind = !entry ? kNone : entry->is_folder ? kStorage : kFile;
    *size = entry ? entry->size : 0;
    CopyItemName(entry ? ItemName(entry->name) : std::string(), name, name_size);
    return entry ? S_OK : S_FALSE;
  });
}

// ---- FolderStorageOpener -----------------------------------------------------------------------

HRESULT FolderStorageOpener::OpenStorage(IFileStorage** out) {
  return GuardOut(out, [&] {
    if (mode_ != "rb" || !FileExists(path_)) {
      return FolderStorage::CreateForFolder(path_.c_str(), mode_.c_str(), out);
    }
    auto storage = MakeObject<FileStorage>();
    Check(storage->Open(path_.c_str(), mode_.c_str(), 0));
    *out = ComPtr<IFileStorage>(storage).Detach();
    return S_OK;
  });
}

HRESULT FolderStorageOpener::GetStoragePath(const char16_t** out) {
  if (!out) return E_POINTER;
  *out = path_.c_str();
  return S_OK;
}

}  // namespace LE

}  // namespace Vrel
