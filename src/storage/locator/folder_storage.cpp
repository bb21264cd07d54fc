/*
 * Serves the files of a folder as the items of a storage, and opens a path as either kind of
 * storage. Item names pass through MakeFileNameSafe on the way to the file system and through
 * ItemName on the way back, so both must agree on IsMoved. The opener decides by what lies at its
 * path when it is asked.
 */
#include "storage/locator/folder_storage.h"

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
    // One unit that MakeFileNameSafe cannot have made settles it for the whole name: 353 is 256 +
    // 97, but the letter 97 is not moved.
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
      // Unsigned, so that a byte such as 228 becomes the unit 228 and not a negative number. It
      // stays below 256 and ItemName can tell it from a moved one.
      const auto byte = static_cast<uint8_t>(*name);
      *file_name += static_cast<char16_t>(IsMoved(byte) ? byte + kMoved : byte);
    }
  });
}

// ---- FolderStorage -----------------------------------------------------------------------------

HRESULT FolderStorage::CreateForFolder(const char16_t* path, IFileStorage** out) {
  return GuardOut(out, [&] {
    if (!FolderExists(path)) return E_FAIL;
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

HRESULT FolderStorage::ListFiles(std::vector<StoredFile>* out) {
  return Guard([&] {
    std::vector<FolderEntry> entries;
    if (!ListFolder(folder_, u"*", &entries)) return E_FAIL;
    // Only after the folder could be listed: a failure before this leaves the caller's list as it
    // was.
    out->clear();
    for (const FolderEntry& entry : entries) {
      if (!entry.is_folder) out->push_back({ItemName(entry.name), entry.size});
    }
    return S_OK;
  });
}

// ---- FolderStorageOpener -----------------------------------------------------------------------

HRESULT FolderStorageOpener::OpenStorage(IFileStorage** out) {
  return GuardOut(out, [&] {
    // What is no file is taken for a folder; if there is none either, the result is E_FAIL.
    if (!FileExists(path_)) return FolderStorage::CreateForFolder(path_.c_str(), out);
    auto storage = MakeObject<FileStorage>();
    Check(storage->Open(path_.c_str()));
    *out = ComPtr<IFileStorage>(storage).Detach();
    return S_OK;
  });
}

HRESULT FolderStorageOpener::GetStoragePath(const char16_t** out) {
  // The text belongs to the opener and lasts as long as it does.
  if (!out) return E_POINTER;
  *out = path_.c_str();
  return S_OK;
}

}  // namespace LE

}  // namespace Vrel
