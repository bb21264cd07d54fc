// Storages in a folder of their own, and short ways to fill and read them.
//
//   FileStore store;
//   auto storage = store.Open("wb", 1000);
//   WriteItem(storage.Get(), "3.ggd", bytes);
//   EXPECT_EQ(S_OK, storage->Commit());
//   EXPECT_EQ(bytes, ReadItem(store.Open("rb").Get(), "3.ggd"));
#ifndef TESTS_STORAGE_LOCATOR_STORES_H_
#define TESTS_STORAGE_LOCATOR_STORES_H_

#include <gtest/gtest.h>

#include <map>
#include <string>

#include "platform/core/create.h"
#include "platform/data/workspace.h"
#include "storage/locator/file_storage.h"
#include "storage/locator/table_storage.h"
#include "temp_folder.h"

namespace Vrel {

struct FileStore {
  TempFolder folder;
  const String path = folder / u"Town.lox";

  HRESULT TryOpen(const char* mode, int32_t segment_size, ComPtr<LE::FTblStorage>* out) const {
    const auto storage = MakeObject<LE::FileStorage>();
    *out = storage;
    return storage->Open(path.c_str(), mode, segment_size);
  }
  ComPtr<LE::FTblStorage> Open(const char* mode, int32_t segment_size = 0) const {
    ComPtr<LE::FTblStorage> storage;
    EXPECT_EQ(S_OK, TryOpen(mode, segment_size, &storage));
    return storage;
  }
};

struct TableStore {
  TempFolder folder;
  ComPtr<IWorkspace> workspace;

  TableStore() {
    const String path = folder / u"town.gpkg";
    EXPECT_EQ(S_OK, CreateWorkspaceFile(path.c_str()));
    EXPECT_EQ(S_OK, CreateObject<IWorkspaceFactory>(kFileWorkspaceFactoryClass)
                        ->OpenFromPath(path.c_str(), 0, workspace.Out()));
  }
  HRESULT TryOpen(const char* mode, int32_t segment_size, ComPtr<LE::FTblStorage>* out) const {
    const auto storage = MakeObject<LE::TableStorage>();
    *out = storage;
    return storage->Open(workspace, u"Town_lox", mode, segment_size);
  }
  ComPtr<LE::FTblStorage> Open(const char* mode, int32_t segment_size = 0) const {
    ComPtr<LE::FTblStorage> storage;
    EXPECT_EQ(S_OK, TryOpen(mode, segment_size, &storage));
    return storage;
  }
};

inline HRESULT WriteItem(LE::IFileStorage* storage, const char* name, std::string_view bytes) {
  ComPtr<LE::ISequentialFile> file;
  HRESULT hr = storage->OpenFile(name, "wb", file.Out());
  if (Succeeded(hr)) hr = file->Write(bytes.data(), static_cast<uint32_t>(bytes.size()));
  return Succeeded(hr) ? file->Close() : hr;
}

inline HRESULT ReadItem(LE::IFileStorage* storage, const char* name, std::string* bytes) {
  ComPtr<LE::ISequentialFile> file;
  if (HRESULT hr = storage->OpenFile(name, "rb", file.Out()); Failed(hr)) return hr;
  uint64_t size = 0;
  if (HRESULT hr = file->GetSize(&size); Failed(hr)) return hr;
  if (size > 100'000'000) return E_FAIL;  // a damaged one
  bytes->assign(size, '\0');
  return file->Read(bytes->data(), static_cast<uint32_t>(size));
}
inline std::string ReadItem(LE::IFileStorage* storage, const char* name) {
  std::string bytes;
  EXPECT_EQ(S_OK, ReadItem(storage, name, &bytes)) << name;
  return bytes;
}

inline std::map<std::string, uint64_t> List(LE::IFileStorage* storage) {
  std::vector<LE::StoredFile> files;
  EXPECT_EQ(S_OK, storage->ListFiles(&files));
  std::map<std::string, uint64_t> sizes;
  for (const LE::StoredFile& file : files) sizes[file.name] = file.size;
  return sizes;
}

// Bytes that tell where they belong.
inline std::string SomeBytes(size_t count, uint32_t seed = 1) {
  std::string bytes(count, '\0');
  for (char& byte : bytes) byte = static_cast<char>((seed = seed * 1664525 + 1013904223) >> 24);
  return bytes;
}

}  // namespace Vrel

#endif  // TESTS_STORAGE_LOCATOR_STORES_H_
