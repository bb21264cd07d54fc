// Storages in a folder of their own, and short ways to fill and read them.
//
//   FileStore store;
//   auto storage = store.Create(1000);
//   WriteItem(storage.Get(), "3.ggd", bytes);
//   EXPECT_EQ(S_OK, storage->Commit());
//   EXPECT_EQ(bytes, ReadItem(store.Open().Get(), "3.ggd"));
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

// A storage in a file. Open and TryOpen each make a new Storage object, so they see what has
// reached the disk. Open expects success, while TryOpen hands back the result for tests that
// expect a failure.
struct FileStore {
  using Storage = LE::FileStorage;
  TempFolder folder;
  // Built from folder, which must stay declared above it, since members are initialized in the
  // order of their declaration.
  const String path = folder / u"Town.lox";

  HRESULT TryOpen() const { return MakeObject<Storage>()->Open(path.c_str()); }
  ComPtr<Storage> Open() const {
    const auto storage = MakeObject<Storage>();
    EXPECT_EQ(S_OK, storage->Open(path.c_str()));
    return storage;
  }
  ComPtr<Storage> Create(int32_t segment_size) const {
    const auto storage = MakeObject<Storage>();
    EXPECT_EQ(S_OK, storage->Create(path.c_str(), segment_size));
    return storage;
  }
};

// The same calls for a storage in a table of a new database. All storages made here share one
// workspace, which is declared after folder and so is released before the folder is destroyed.
struct TableStore {
  using Storage = LE::TableStorage;
  TempFolder folder;
  ComPtr<IWorkspace> workspace;

  TableStore() {
    const String path = folder / u"town.gpkg";
    EXPECT_EQ(S_OK, CreateWorkspaceFile(path.c_str()));
    EXPECT_EQ(S_OK, CreateObject<IWorkspaceFactory>(kFileWorkspaceFactoryClass)
                        ->OpenFromPath(path.c_str(), 0, workspace.Out()));
  }
  HRESULT TryOpen() const { return MakeObject<Storage>()->Open(workspace, u"Town_lox"); }
  ComPtr<Storage> Open() const {
    const auto storage = MakeObject<Storage>();
    EXPECT_EQ(S_OK, storage->Open(workspace, u"Town_lox"));
    return storage;
  }
  ComPtr<Storage> Create(int32_t segment_size) const {
    const auto storage = MakeObject<Storage>();
    EXPECT_EQ(S_OK, storage->Create(workspace, u"Town_lox", segment_size));
    return storage;
  }
};

// Writes an item in one piece and closes it, which completes it. The first error is returned, and
// after a failed write Close is not called, so the item is left incomplete.
inline HRESULT WriteItem(LE::IFileStorage* storage, const char* name, std::string_view bytes) {
  ComPtr<LE::ISequentialFile> file;
  HRESULT hr = storage->OpenFile(name, "wb", file.Out());
  if (Succeeded(hr)) hr = file->Write(bytes.data(), static_cast<uint32_t>(bytes.size()));
  return Succeeded(hr) ? file->Close() : hr;
}

// Hands errors back to the caller, for tests that expect reading to fail. The overload below
// expects success and names the item if there is none.
inline HRESULT ReadItem(LE::IFileStorage* storage, const char* name, std::string* bytes) {
  ComPtr<LE::ISequentialFile> file;
  if (HRESULT hr = storage->OpenFile(name, "rb", file.Out()); Failed(hr)) return hr;
  uint64_t size = 0;
  if (HRESULT hr = file->GetSize(&size); Failed(hr)) return hr;
  // The limit is checked before memory is taken for the size, and it also keeps the cast to 32
  // bits below from cutting anything off.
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
  // A name listed twice would appear once, with the size listed last.
  for (const LE::StoredFile& file : files) sizes[file.name] = file.size;
  return sizes;
}

using StoredItems = std::map<std::string, std::string>;

// Creates, fills and commits a storage. It returns void because the ASSERT macros need that, and a
// failed one leaves only this function, so the calling test goes on.
template <class Store>
void Fill(const Store& store, int32_t segment_size, const StoredItems& items) {
  const auto storage = store.Create(segment_size);
  for (const auto& [name, bytes] : items) {
    ASSERT_EQ(S_OK, WriteItem(storage.Get(), name.c_str(), bytes));
  }
  ASSERT_EQ(S_OK, storage->Commit());
}

// Bytes that tell where they belong.
inline std::string SomeBytes(size_t count, uint32_t seed = 1) {
  std::string bytes(count, '\0');
  // Each byte is the top 8 bits of a 32-bit state that wraps around. Seed 1 gives the state
  // 1015568748 and so the first byte 60, or '<'. Equal seeds give equal bytes, and a shorter text
  // is the beginning of a longer one.
  for (char& byte : bytes) byte = static_cast<char>((seed = seed * 1664525 + 1013904223) >> 24);
  return bytes;
}

}  // namespace Vrel

#endif  // TESTS_STORAGE_LOCATOR_STORES_H_
