/*
 * Checks a storage that keeps each item as a file in a folder. Items go in by name and must come
 * back by the same name, through reading as well as through the list, whatever bytes the name has.
 * The opener remembers only a path and looks at it when the storage is asked for, so the path may
 * appear later and may also be a storage file.
 */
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
  // A byte that file names cannot have gets 0x100 added: the colon 0x3A becomes U+013A, 0x07
  // becomes U+0107. Other bytes become the character of the same number, so ü, two bytes in UTF-8,
  // gives two characters.
  EXPECT_EQ(S_OK, LE::MakeFileNameSafe("a:b", &name));
  EXPECT_EQ(u"a\u013Ab", name);
  EXPECT_EQ(S_OK, LE::MakeFileNameSafe("\x07\x7F Zürich", &name));
  EXPECT_EQ(u"\u0107\u007F Z\u00C3\u00BCrich", name);
  EXPECT_EQ(E_INVALIDARG, LE::MakeFileNameSafe(nullptr, &name));

  const auto storage = MakeObject<FolderStorage>((folder / u"").c_str());
  std::string all;
  for (int byte = 1; byte < 256; ++byte) {
    all += static_cast<char>(byte);
    // The names cover the bytes 1 to 100, 101 to 200 and 201 to 255. Zero is left out because it
    // ends a name.
    if (all.size() < 100 && byte < 255) continue;  // file names are short
    EXPECT_EQ(S_OK, WriteItem(storage.Get(), all.c_str(), all));
    EXPECT_EQ(all, ReadItem(storage.Get(), all.c_str()));
    EXPECT_EQ(1u, List(storage.Get()).count(all));
    all.clear();
  }
  // A file of another program keeps its own name.
  WriteBytes(folder / u"Łódź", "x");
  // Ł is U+0141. Taking 0x100 off again would list it as A, so the way back may do that only for
  // characters that stand for a replaced byte.
  EXPECT_EQ(1u, List(storage.Get()).count("Łódź"));
}

TEST(FolderStorage, HoldsItsFiles) {
  TempFolder folder;
  const String path = folder / u"index";
  ComPtr<IFileStorage> storage;
  const auto opener = MakeObject<LE::FolderStorageOpener>(path);
  // The same opener fails while the folder is missing and succeeds once it exists, so a failure is
  // not remembered.
  EXPECT_EQ(E_FAIL, opener->OpenStorage(storage.Out()));
  EXPECT_TRUE(CreateFolder(path));
  ASSERT_EQ(S_OK, opener->OpenStorage(storage.Out()));
  const char16_t* told;
  EXPECT_EQ(S_OK, opener->GetStoragePath(&told));
  EXPECT_EQ(path, told);

  // A folder inside is no item: the list below has only the file, with its size.
  EXPECT_TRUE(CreateFolder(path + u"/sub"));
  EXPECT_EQ(S_OK, WriteItem(storage.Get(), "a", "x"));
  EXPECT_EQ(S_OK, storage->Commit());
  EXPECT_THAT(List(storage.Get()), ElementsAre(Pair("a", 1)));
  ComPtr<LE::ISequentialFile> file;
  EXPECT_EQ(HResultFromSystemError(kErrorNotFound), storage->OpenFile("none", "rb", file.Out()));
}

TEST(FolderStorageOpener, AlsoReadsAStorageFile) {
  FileStore store;
  Fill(store, 100, {{"a", "x"}});
  ComPtr<IFileStorage> storage;
  ASSERT_EQ(S_OK, MakeObject<LE::FolderStorageOpener>(store.path)->OpenStorage(storage.Out()));
  EXPECT_EQ("x", ReadItem(storage.Get(), "a"));
}

}  // namespace

}  // namespace Vrel
