#include "storage/locator/folder_storage.h"

#include <gmock/gmock.h>

#include "storage/container_fixture.h"
#include "storage/locator/stores.h"

namespace Vrel {

namespace {

using LE::FolderStorage;
using LE::IFileStorage;
using testing::ElementsAre;
using testing::Pair;

TEST(FolderStorage, GivesEveryItemAFileNameAndBack) {
  TempFolder folder;
  String name;
  EXPECT_EQ(S_OK, LE::MakeFileNameSafe("a:b", &name));
  EXPECT_EQ(u"a\u013Ab", name);
  EXPECT_EQ(S_OK, LE::MakeFileNameSafe("\x07\x7F Zürich", &name));
  EXPECT_EQ(u"\u0107\u007F Z\u00C3\u00BCrich", name);
  EXPECT_EQ(E_INVALIDARG, LE::MakeFileNameSafe(nullptr, &name));

  ComPtr<IFileStorage> storage;
  ASSERT_EQ(S_OK, FolderStorage::CreateForFolder((folder / u"index").c_str(), "wb", storage.Out()));
  std::string all;
  for (int byte = 1; byte < 256; ++byte) {
    all += static_cast<char>(byte);
    if (all.size() < 100 && byte < 255) continue;  // file names are short
    EXPECT_EQ(S_OK, WriteItem(storage.Get(), all.c_str(), all));
    EXPECT_EQ(all, ReadItem(storage.Get(), all.c_str()));
    EXPECT_EQ(1u, List(storage.Get()).count(all));
    all.clear();
  }
  // A file of another program keeps its own name.
  WriteBytes(folder / u"index/Łódź", "x");
  EXPECT_EQ(1u, List(storage.Get()).count("Łódź"));
}

TEST(FolderStorage, HoldsItsFiles) {
  TempFolder folder;
  const String path = folder / u"index";
  ComPtr<IFileStorage> storage;
  EXPECT_EQ(E_FAIL, FolderStorage::CreateForFolder(path.c_str(), "rb", storage.Out()));
  EXPECT_EQ(E_FAIL,
            FolderStorage::CreateForFolder((folder / u"no/index").c_str(), "wb", storage.Out()));
  const auto opener = MakeObject<LE::FolderStorageOpener>(path, "wb");
  ASSERT_EQ(S_OK, opener->OpenStorage(storage.Out()));
  const char16_t* told;
  EXPECT_EQ(S_OK, opener->GetStoragePath(&told));
  EXPECT_EQ(path, told);

  EXPECT_TRUE(CreateFolder(path + u"/sub"));
  EXPECT_EQ(S_OK, WriteItem(storage.Get(), "a", "x"));
  EXPECT_EQ(S_OK, storage->Commit());
  EXPECT_THAT(List(storage.Get()), ElementsAre(Pair("a", 1)));
  ComPtr<LE::ISequentialFile> file;
  EXPECT_EQ(HResultFromSystemError(kErrorNotFound), storage->OpenFile("none", "rb", file.Out()));
}

TEST(FolderStorageOpener, AlsoReadsAStorageFile) {
  FileStore store;
  ASSERT_EQ(S_OK, WriteItem(store.Open("wb", 100).Get(), "a", "x"));
  ComPtr<IFileStorage> storage;
  ASSERT_EQ(S_OK,
            MakeObject<LE::FolderStorageOpener>(store.path, "rb")->OpenStorage(storage.Out()));
  EXPECT_EQ("x", ReadItem(storage.Get(), "a"));
  EXPECT_EQ(E_FAIL,
            MakeObject<LE::FolderStorageOpener>(store.path, "wb")->OpenStorage(storage.Out()));
}

}  // namespace

}  // namespace Vrel
