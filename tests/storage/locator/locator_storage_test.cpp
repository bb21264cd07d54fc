/*
 * Takes a locator's storage through its life: created by a replacement, opened, renamed, deleted
 * and copied. Most tests run twice, with the storage as a .lox file in a folder and as a table in
 * a database. A replacement hands an empty storage to a filler, and only S_OK from it puts the new
 * content in the old one's place. The fixture's helpers write and read a single item "a", whose
 * text tells which storage was found.
 */
#include "storage/locator/locator_storage.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <thread>

#include "full_disk.h"
#include "platform/data/fields.h"
#include "platform/data/tables.h"
#include "recording_progress.h"
#include "storage/locator/folder_storage.h"
#include "storage/locator/storage_workspace.h"
#include "storage/locator/stores.h"

namespace Vrel {

namespace {

using LE::CFileStorageOpener;
using LE::IFileStorage;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

// Locators in a folder and in a database.
class LocatorStorages : public testing::TestWithParam<bool> {
 protected:
  LocatorStorages() : workspace_(MakeObject<StorageWorkspace>()) {
    const bool in_folder = GetParam();
    // In a database the place is the store's own workspace and the folder stays unset. In a folder
    // a workspace opened on that folder takes its place.
    ComPtr<IWorkspace> place = store_.workspace;
    if (in_folder) {
      workspace_->folder = store_.folder / u"";
      EXPECT_EQ(S_OK, CreateObject<IWorkspaceFactory>(kFolderWorkspaceFactoryClass)
                          ->OpenFromPath(workspace_->folder.c_str(), 0, place.Out()));
    }
    name_ = MakeObject<StorageWorkspaceName>(
        place.Get(), workspace_.Get(),
        in_folder ? ILocatorWorkspaceName::kFolder : ILocatorWorkspaceName::kLocalGeodatabase);
    workspace_->name = name_;
  }
  // The name was made with the workspace, and the workspace holds the name. Letting go of it here
  // makes sure that the two cannot keep each other alive.
  ~LocatorStorages() override { workspace_->name.Reset(); }

  HRESULT TryOpen(const char16_t* locator) {
    ComPtr<IFileStorage> storage;
    return OpenLocatorStorage(name_.Get(), NamedLocator(locator).Get(), storage.Out());
  }
  ComPtr<IFileStorage> Open(const char16_t* locator) {
    ComPtr<IFileStorage> storage;
    EXPECT_EQ(S_OK, OpenLocatorStorage(name_.Get(), NamedLocator(locator).Get(), storage.Out()));
    return storage;
  }
  HRESULT Replace(const char16_t* locator, const char* text) {
    return ReplaceLocatorStorage(name_.Get(), NamedLocator(locator).Get(),
                                 [&](IFileStorage* to) { return WriteItem(to, "a", text); });
  }

  TableStore store_;
  ComPtr<StorageWorkspace> workspace_;
  ComPtr<ILocatorWorkspaceName> name_;
};
INSTANTIATE_TEST_SUITE_P(, LocatorStorages, testing::Bool(),
                         [](const auto& info) { return info.param ? "InAFolder" : "InADatabase"; });

// In a folder the definition file Town.locb moves and goes together with the storage. In a
// database a file of that name has nothing to do with the locator and must stay, which is why the
// expectations compare with GetParam().
TEST_P(LocatorStorages, OpenMoveAndGo) {
  ASSERT_EQ(S_OK, Replace(u"Town", "x"));
  const ComPtr<IPropertySet> town = NamedLocator(u"Town"), city = NamedLocator(u"City");
  const String definition = store_.folder / u"Town.locb";
  CFile().Open(definition, FileMode::kCreate);
  EXPECT_EQ(S_OK, RenameLocatorStorageFiles(name_.Get(), town.Get(), u"City"));
  EXPECT_TRUE(Failed(TryOpen(u"Town")));
  EXPECT_EQ("x", ReadItem(Open(u"City").Get(), "a"));
  EXPECT_EQ(GetParam(), FileExists(store_.folder / u"City.locb"));
  EXPECT_NE(GetParam(), FileExists(definition));
  // The storage has already moved, so there is no Town left to rename.
  EXPECT_TRUE(Failed(RenameLocatorStorageFiles(name_.Get(), town.Get(), u"City")));

  // A definition that an older locator has left there is not the renamed one's.
  CFile().Open(definition, FileMode::kCreate);
  // City now has a storage but no definition, while an old Town.locb lies at the target. In a
  // folder the renaming has to remove it, or Town would get a definition that does not fit its
  // index.
  DeleteFile(store_.folder / u"City.locb");
  EXPECT_EQ(S_OK, RenameLocatorStorageFiles(name_.Get(), city.Get(), u"Town"));
  EXPECT_NE(GetParam(), FileExists(definition));
  // City needs its storage back for the deletion below.
  EXPECT_EQ(S_OK, RenameLocatorStorageFiles(name_.Get(), town.Get(), u"City"));

  EXPECT_EQ(S_OK, DeleteLocatorStorageFiles(name_.Get(), city.Get()));
  // Deleting what is no longer there is an error and not a quiet success.
  EXPECT_EQ(E_FAIL, DeleteLocatorStorageFiles(name_.Get(), city.Get()));
  EXPECT_FALSE(FileExists(store_.folder / u"City.locb"));
  EXPECT_EQ(E_INVALIDARG, DeleteLocatorStorageFiles(name_.Get(), nullptr));
}

TEST_P(LocatorStorages, AreOpenedOnDemand) {
  // Both openers are made before there is a storage. Making one must not fail for that reason, and
  // it finds what was written in the meantime.
  ComPtr<LE::IFileStorageOpener> openers[2];
  ASSERT_EQ(S_OK, CFileStorageOpener::CreateForName(workspace_.Get(), u"Town", openers[0].Out()));
  ASSERT_EQ(S_OK, CFileStorageOpener::CreateForLocator(name_.Get(), NamedLocator(u"Town").Get(),
                                                       openers[1].Out()));
  ASSERT_EQ(S_OK, Replace(u"Town", "x"));
  // The storage is a file Town.lox in the folder, or a table Town_lox, for which the opener gives
  // the bare table name.
  const String expected = GetParam() ? store_.folder / u"Town.lox" : u"Town_lox";
  for (const auto& opener : openers) {
    ComPtr<IFileStorage> storage;
    const char16_t* path;
    ASSERT_EQ(S_OK, opener->GetStoragePath(&path));
    EXPECT_EQ(expected, path);
    ASSERT_EQ(S_OK, opener->OpenStorage(storage.Out()));
    EXPECT_EQ("x", ReadItem(storage.Get(), "a"));
  }
}

// Whatever fails on the way, the old storage stays and nothing else does.
TEST_P(LocatorStorages, AreReplacedWholeOrNotAtAll) {
  const ComPtr<IPropertySet> town = NamedLocator(u"Town");
  // The answer decides how the filler ends: it is returned as it is, but E_OUTOFMEMORY is thrown
  // as bad_alloc. The caller must get the same code either way, so the exception may not leave
  // ReplaceLocatorStorage.
  const auto replace = [&](HRESULT answer, const std::string& text) {
    return ReplaceLocatorStorage(name_.Get(), town.Get(), [&](IFileStorage* storage) {
      // The filler starts with an empty storage even when an old one exists.
      EXPECT_THAT(List(storage), IsEmpty());
      EXPECT_EQ(S_OK, WriteItem(storage, "a", text));
      if (answer == E_OUTOFMEMORY) throw std::bad_alloc();
      return answer;
    });
  };
  // Counting the folder's entries shows temporary files that a failed or finished replacement has
  // left behind.
  const auto files = [&] {
    std::vector<FolderEntry> found;
    EXPECT_TRUE(ListFolder(store_.folder / u"", u"*", &found));
    return found.size();
  };
  const size_t none = files();
  // With no old storage a failed first filling must leave nothing, neither a file nor a storage
  // that can be opened.
  ASSERT_EQ(E_ABORT, replace(E_ABORT, "lost"));
  EXPECT_EQ(none, files());
  EXPECT_TRUE(Failed(TryOpen(u"Town")));
  ASSERT_EQ(S_OK, replace(S_OK, "old"));
  EXPECT_EQ("old", ReadItem(Open(u"Town").Get(), "a"));
  if (!GetParam()) return;  // in a database nothing is ever replaced

  const std::string native = NativePath(store_.folder / u"Town.lox");
  // The new file has to take over these permissions, or a replacement would change who may read
  // the locator.
  std::filesystem::permissions(native, std::filesystem::perms(0640));
  // Stays open over all replacements that follow. It must go on reading the old bytes, so the new
  // storage has to be a new file and not the old one written over.
  const ComPtr<IFileStorage> in_use = Open(u"Town");
  // S_FALSE counts as a success for Succeeded-like checks, yet it means here that the filler did
  // not finish. It is handed back, and the old storage stays.
  EXPECT_EQ(S_FALSE, replace(S_FALSE, "lost"));
  EXPECT_EQ(E_OUTOFMEMORY, replace(E_OUTOFMEMORY, "lost"));
  {
    // The block limits the shortage to this one replacement, so that the later ones can write
    // again.
    const FullDisk full(2000);
    EXPECT_TRUE(Failed(Replace(u"Town", "lost")));
  }
  EXPECT_EQ("old", ReadItem(Open(u"Town").Get(), "a"));
  // This form takes the workspace and a name instead of a locator. Since the filler commits on its
  // own, the commit that belongs to the replacement must bear a second one.
  ASSERT_EQ(S_OK,
            ReplaceLocatorStorage(workspace_.Get(), u"Town", nullptr, [](IFileStorage* storage) {
              EXPECT_EQ(S_OK, WriteItem(storage, "a", "new"));
              return storage->Commit();  // whoever fills it may do so
            }));
  // Compared with the start, Town.lox is the only addition.
  EXPECT_EQ(none + 1, files());
  EXPECT_EQ("new", ReadItem(Open(u"Town").Get(), "a"));
  EXPECT_EQ("old", ReadItem(in_use.Get(), "a"));
  EXPECT_EQ(std::filesystem::perms(0640), std::filesystem::status(native).permissions());
}

// A host may change another locator when it is told of the progress.
TEST_P(LocatorStorages, AreReplacedInStepsWithinEachOther) {
  if (!GetParam()) return;  // in a database nothing is ever replaced
  ASSERT_EQ(S_OK, Replace(u"Town", "old"));
  // Until Finish, Town is filled twice. Whoever opens it in between gets what was written last,
  // here "half".
  IndexReplacement town(store_.folder / u"Town.lox");
  ASSERT_EQ(S_OK, Replace(u"Town", "half"));
  {
    // The second replacement begins and ends within the first. Finishing it may neither finish
    // Town's nor make Town fall back to "old".
    IndexReplacement city(store_.folder / u"City.lox");
    ASSERT_EQ(S_OK, Replace(u"City", "new"));
    EXPECT_EQ("half", ReadItem(Open(u"Town").Get(), "a"));
    EXPECT_TRUE(city.Finish());
  }
  EXPECT_EQ("half", ReadItem(Open(u"Town").Get(), "a"));
  ASSERT_EQ(S_OK, Replace(u"Town", "whole"));
  EXPECT_TRUE(town.Finish());
  EXPECT_EQ("whole", ReadItem(Open(u"Town").Get(), "a"));
  // Opens the files by their paths and not through OpenLocatorStorage, so this shows what finally
  // lies on the disk.
  for (const char16_t* locator : {u"Town", u"City"}) {
    const auto storage = MakeObject<LE::FileStorage>();
    const String path = store_.folder / (locator + String(u".lox"));
    ASSERT_EQ(S_OK, storage->Open(path.c_str()));
    EXPECT_EQ(*locator == u'T' ? "whole" : "new", ReadItem(storage.Get(), "a"));
  }
}

// Whoever copies a locator gets the index that belonged to its definition. A host that changes the
// locator when it is told of the progress finds the present one.
TEST_P(LocatorStorages, AreHeldForTheirCopyOnly) {
  if (!GetParam()) return;  // in a database nothing is ever replaced
  ASSERT_EQ(S_OK, Replace(u"Town", "old"));
  const IndexHold hold(store_.folder / u"Town.lox");
  // The other thread is joined at once, so its replacement is surely complete before the next line
  // reads.
  std::thread([&] { EXPECT_EQ(S_OK, Replace(u"Town", "new")); }).join();
  // The hold keeps the old index for this thread, although the file has a new one by now.
  EXPECT_EQ("old", ReadItem(Open(u"Town").Get(), "a"));
  // A replacement by the holding thread itself ends this view: from here on it reads its own new
  // index, and so do other threads.
  EXPECT_EQ(S_OK, Replace(u"Town", "newest"));
  EXPECT_EQ("newest", ReadItem(Open(u"Town").Get(), "a"));
  std::thread([&] { EXPECT_EQ("newest", ReadItem(Open(u"Town").Get(), "a")); }).join();
}

// A table of the user's that happens to have the name of a locator's storage.
TEST(LocatorStoragesInADatabase, SpareOtherTables) {
  const TableStore store;
  const auto workspace = MakeObject<StorageWorkspace>();
  const ComPtr<ILocatorWorkspaceName> name = MakeObject<StorageWorkspaceName>(
      store.workspace.Get(), workspace.Get(), ILocatorWorkspaceName::kLocalGeodatabase);
  // The table has just a Name field, so by its fields it is no storage.
  const ComPtr<IFieldsEdit> fields = NewFields();
  fields->AddField(NewField(u"Name", kFieldText).Get());
  ComPtr<ITable> table;
  const auto tables = store.workspace.As<ITableStore>();
  ASSERT_EQ(S_OK,
            tables->CreateTable(u"Town_lox", fields.Get(), nullptr, nullptr, u"", table.Out()));
  // The filler would fail in any case, so the error alone proves little. What counts is that
  // cleaning up after it does not delete the user's table, which is opened again below.
  EXPECT_TRUE(Failed(ReplaceLocatorStorage(name.Get(), NamedLocator(u"Town").Get(),
                                           [](IFileStorage*) { return E_ABORT; })));
  EXPECT_EQ(S_OK, tables->OpenTable(u"Town_lox", table.Out()));
}

// The default workspace: a name without a folder, whose locators lie in several.
TEST(DefaultWorkspaceStorages, LieWhereTheLocatorSays) {
  // The workspace itself lies in the first folder, while the locator names the second one as its
  // DefaultPath. The locator's word goes first.
  TempFolder user, system;
  const auto workspace = MakeObject<StorageWorkspace>();
  workspace->folder = user / u"";
  workspace->name =
      MakeObject<StorageWorkspaceName>(nullptr, workspace.Get(), ILocatorWorkspaceName::kNothing);
  const ComPtr<IPropertySet> town = NamedLocator(u"Town");
  town->SetProperty(u"DefaultPath", Variant(system / u""));
  const auto fill = [](IFileStorage* storage) { return WriteItem(storage, "a", "x"); };

  EXPECT_EQ(S_OK, ReplaceLocatorStorage(workspace->name.Get(), town.Get(), fill));
  EXPECT_TRUE(FileExists(system / u"Town.lox"));
  ComPtr<IFileStorage> storage;
  ASSERT_EQ(S_OK, OpenLocatorStorage(workspace->name.Get(), town.Get(), storage.Out()));
  EXPECT_EQ("x", ReadItem(storage.Get(), "a"));
  // Another locator's index keeps its place, one that nobody owns does not.
  for (const char16_t* file : {u"City.lox", u"City.loc"}) WriteWholeFile(system / file, "x");
  // City.loc makes City.lox the index of an existing locator, so the renaming is refused. Once the
  // definition is gone, the same call replaces the index left behind.
  EXPECT_EQ(E_FAIL, RenameLocatorStorageFiles(workspace->name.Get(), town.Get(), u"City"));
  DeleteFile(system / u"City.loc");
  EXPECT_EQ(S_OK, RenameLocatorStorageFiles(workspace->name.Get(), town.Get(), u"City"));
  EXPECT_FALSE(FileExists(system / u"Town.lox"));
  EXPECT_TRUE(FileExists(system / u"City.lox"));

  // By its name alone the workspace finds it.
  EXPECT_EQ(S_OK, ReplaceLocatorStorage(workspace.Get(), u"Town", nullptr, fill));
  // No locator is given here, so DefaultPath plays no part and the workspace's own folder is used.
  EXPECT_TRUE(FileExists(user / u"Town.lox"));
  // Without the property the locator is looked for in the workspace's folder too, and the deletion
  // finds the file just written there.
  town->RemoveProperty(u"DefaultPath");
  EXPECT_EQ(S_OK, DeleteLocatorStorageFiles(workspace->name.Get(), town.Get()));
  EXPECT_FALSE(FileExists(user / u"Town.lox"));
  workspace->name.Reset();
}

TEST(SuggestionsItems, AreKnownByTheirNames) {
  for (const char* name : {"LocsInfo.dat", "Addresses.ggd", "Labels.lfo.offsets", "Labels",
                           "Categories.labels", "searchkeys.hggd"}) {
    EXPECT_TRUE(IsSuggestionsItem(name)) << name;
  }
  // Near misses: an ending alone, as in 3.ggd, is not enough, nor is a name without its ending, as
  // in LocsInfo, nor one with a digit added.
  for (const char* name : {"LocsInfo", "3.ggd", "0.shs", "fields.info", "Addresses2.ggd", ""}) {
    EXPECT_FALSE(IsSuggestionsItem(name)) << name;
  }
}

// A stored name must not lead out of the locator's folder.
TEST_P(LocatorStorages, RefuseNamesThatArePaths) {
  // Both kinds of slashes, a drive letter, the parent folder and the empty name are refused, in a
  // database just as in a folder.
  for (const char16_t* name : {u"..\\Town", u"../Town", u"/Town", u"..", u"", u"C:Town"}) {
    ComPtr<IFileStorage> storage;
    const ComPtr<IPropertySet> locator = NamedLocator(name), town = NamedLocator(u"Town");
    EXPECT_EQ(E_INVALIDARG, OpenLocatorStorage(name_.Get(), locator.Get(), storage.Out()));
    EXPECT_EQ(E_INVALIDARG, OpenLocatorStorageFromName(workspace_.Get(), name, storage.Out()));
    EXPECT_EQ(E_INVALIDARG, DeleteLocatorStorageFiles(name_.Get(), locator.Get()));
    // The new name is checked like the old one. There is no Town here, so E_INVALIDARG also shows
    // that the check comes before the search for the storage.
    EXPECT_EQ(E_INVALIDARG, RenameLocatorStorageFiles(name_.Get(), town.Get(), name));
    // The filler is empty and could not be called, so the name has to be refused first.
    EXPECT_EQ(E_INVALIDARG, ReplaceLocatorStorage(name_.Get(), locator.Get(), {}));
  }
}

TEST(LocatorStorageSettings, GiveTheSegmentSize) {
  const struct {
    Variant kilobytes;
    int32_t bytes;
  } cases[] = {{Variant(64), 65536},    {Variant(u"64"), 65536}, {Variant(4096), 1048576},
               {Variant(0), 262144},    {Variant(-1), 262144},   {Variant(u"large"), 262144},
               {Variant(1e300), 262144}};
  for (const auto& c : cases) {
    const ComPtr<IPropertySet> set = NewPropertySet();
    EXPECT_EQ(262144, GetStorageSegmentSize(set.Get()));
    set->SetProperty(u"StorageSegmentSizeKB", c.kilobytes);
    EXPECT_EQ(c.bytes, GetStorageSegmentSize(set.Get()));
  }
  EXPECT_EQ(262144, GetStorageSegmentSize(nullptr));
}

TEST(CopyStorage, TakesAllFiles) {
  TempFolder first, last;
  FileStore file;
  TableStore table;
  const auto source = MakeObject<LE::FolderStorage>((first / u"").c_str());
  const std::string bytes = SomeBytes(600'000);
  // The names are chosen to be awkward: one has a character that file names cannot have, one is
  // not ASCII, and two differ only in case and must stay two items in every kind of storage.
  for (const auto& [name, text] :
       StoredItems{{"a:b", bytes}, {"ß", "one"}, {"x", "small"}, {"X", "capital"}}) {
    ASSERT_EQ(S_OK, WriteItem(source.Get(), name.c_str(), text));
  }

  // Round trip: folder, file, table, folder.
  const auto in_file = file.Create(262144);
  const auto progress = MakeObject<RecordingProgress>();
  ASSERT_EQ(S_OK, CopyStorage(source.Get(), in_file.Get(), progress.Get()));
  // Progress is counted in bytes over all items: 600,000 + 3 + 5 + 7. At the end the position has
  // to reach the maximum exactly.
  EXPECT_EQ(600'015, progress->maximum);
  EXPECT_EQ(600'015, progress->position);
  // With no questions left the progress asks to stop, and the copy ends with E_ABORT. The target
  // already has all items from the first copy and must still have them, because the rest of the
  // round trip reads from it.
  progress->questions_left = 0;
  EXPECT_EQ(E_ABORT, CopyStorage(source.Get(), in_file.Get(), progress.Get()));
  // The file can be opened for reading only after this commit.
  ASSERT_EQ(S_OK, in_file->Commit());
  const auto in_table = table.Create(262144);
  ASSERT_EQ(S_OK, CopyStorage(file.Open().Get(), in_table.Get()));
  const auto target = MakeObject<LE::FolderStorage>((last / u"").c_str());
  // The function names the items to leave out. It drops x but not X, so names are compared with
  // their case.
  ASSERT_EQ(S_OK, CopyStorage(in_table.Get(), target.Get(), {},
                              [](std::string_view name) { return name == "x"; }));
  EXPECT_EQ(bytes, ReadItem(target.Get(), "a:b"));
  EXPECT_THAT(List(target.Get()), ElementsAre(Pair("X", 7), Pair("a:b", 600'000), Pair("ß", 3)));
}

}  // namespace

}  // namespace Vrel
