/*
 * Takes the storage of a street locator apart into loose files, puts it together again, and copies
 * parts of it: the index of a field, named files or the words of fields. Every test gets a fresh
 * locator in a folder of its own, and the folder for the copy does not exist until the manager
 * makes it. A copy has to be made before it can be imported. Whether the locator survived is
 * judged by geocoding the same address before and after. The last tests deal with access rights
 * and with arguments or files that are missing.
 */
#include "broker/service/locator_broker_data_manager.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <set>

#include "broker/service/recognition_data.h"
#include "file_locators.h"
#include "full_disk.h"
#include "platform/data/arrays.h"

namespace Vrel {

namespace {

using testing::Contains;
using testing::IsEmpty;

ComPtr<IStringList> List(const StringArray& texts = {}) {
  auto list = CreateObject<IStringList>(kStringListClass);
  for (const String& text : texts) EXPECT_EQ(S_OK, list->Add(text.c_str()));
  return list;
}
StringArray TextsOf(IStringList* list) {
  StringArray texts;
  for (int32_t i = 0; i < CountOf(list); ++i) {
    BString text;
    EXPECT_EQ(S_OK, list->Element(i, text.Out()));
    texts.push_back(text.Str());
  }
  return texts;
}

class BrokerData : public testing::Test {
 protected:
  void SetUp() override { town_.AddStreets(); }
  // Returns a sorted set without subfolders, so that two folders can be compared whatever order
  // the system lists them in.
  static std::set<std::string> FilesIn(const String& folder) {
    std::vector<FolderEntry> entries;
    EXPECT_TRUE(ListFolder(folder, u"*", &entries));
    std::set<std::string> names;
    for (const FolderEntry& entry : entries) {
      if (!entry.is_folder) names.insert(ToUtf8(entry.name));
    }
    return names;
  }
  // Geocodes one known address through the locator on disk, which takes both its definition and
  // its storage.
  String Answer() {
    return TextOf(Geocode(town_.OpenAs<IAddressGeocoding>().Get(), u"120 N Main St").Get(),
                  u"Match_addr");
  }

  // Must stay before path_ and copy_, which are built from its folder.
  FileLocators town_;
  const String path_ = town_.folder / u"Streets.loc";
  const String copy_ = town_.folder / u"copy";
  const ComPtr<LocatorBrokerDataManager> manager_ = MakeObject<LocatorBrokerDataManager>();
};

TEST_F(BrokerData, TakesALocatorsStorageApartAndPutsItTogether) {
  const String answer = Answer();
  // Without a real address here the comparisons below would also hold for a locator that never
  // worked.
  ASSERT_NE(u"-", answer);
  ASSERT_EQ(S_OK, manager_->CopyStorageToFolder(path_.c_str(), copy_.c_str()));
  EXPECT_THAT(FilesIn(copy_), Contains("datafieldsinfo.fld"));
  const auto before = std::filesystem::current_path();
  // The working folder belongs to the whole process, so it is put back right after the call. The
  // check between is an EXPECT, as an ASSERT would leave the test before that.
  std::filesystem::current_path(town_.folder.Native());
  EXPECT_EQ(S_OK, manager_->CopyStorageToFolder(u"./Streets.loc", copy_.c_str()));  // once more
  std::filesystem::current_path(before);

  // A disk without room leaves the locator as it is.
  {
    // The limit holds only inside this block, so the geocoding after it has room again.
    FullDisk full(4096);
    EXPECT_TRUE(Failed(manager_->ImportFolderIntoLocatorStorage(copy_.c_str(), path_.c_str())));
  }
  EXPECT_EQ(answer, Answer());
  // With the storage gone, the import has to build it from the copied files alone.
  ASSERT_TRUE(DeleteFile(town_.folder / u"Streets.lox"));
  // Taken before the foreign file is added. The import must leave that file out, so a new copy
  // from the storage has exactly these names again.
  const std::set<std::string> index = FilesIn(copy_);
  ASSERT_TRUE(WriteWholeFile(copy_ + u"/.profile", "what others want the user to run"));
  ASSERT_EQ(S_OK, manager_->ImportFolderIntoLocatorStorage(copy_.c_str(), path_.c_str()));
  EXPECT_EQ(answer, Answer());
  const String home = town_.folder / u"home";
  ASSERT_EQ(S_OK, manager_->CopyStorageToFolder(path_.c_str(), home.c_str()));
  EXPECT_EQ(index, FilesIn(home));
}

TEST_F(BrokerData, CopiesTheFilesOfFields) {
  // The entry already in the list shows that ListIndexFieldNames adds behind it and does not clear
  // the list.
  const auto fields = List({u"First"});
  ASSERT_EQ(S_OK, manager_->ListIndexFieldNames(path_.c_str(), fields.Get()));
  const StringArray names = TextsOf(fields.Get());
  ASSERT_LT(13u, names.size());
  EXPECT_EQ(u"First", names[0]);

  // Names that no field has are no error. They just copy nothing.
  ASSERT_EQ(S_OK, manager_->CopyFieldIndexFiles(path_.c_str(), copy_.c_str(),
                                                List({u"Nowhere", u""}).Get()));
  EXPECT_THAT(FilesIn(copy_), IsEmpty());
  ASSERT_EQ(S_OK, manager_->CopyStorageToFolder(path_.c_str(), copy_.c_str()));
  const std::set<std::string> all = FilesIn(copy_);
  for (size_t i = 1; i < names.size(); ++i) {
    const String part = copy_ + ToWide(std::to_string(i));
    ASSERT_EQ(S_OK,
              manager_->CopyFieldIndexFiles(path_.c_str(), part.c_str(), List({names[i]}).Get()));
    std::set<std::string> expected;
    for (const std::string& file : all) {
      // The first entry is the "First" from above, so names[1] belongs to the files that begin
      // with "0.". The dot matters: without it "1" would also take the files of "10.".
      if (file.starts_with(std::to_string(i - 1) + ".")) expected.insert(file);
    }
    EXPECT_EQ(expected, FilesIn(part)) << ToUtf8(names[i]);
  }
}

// Three names lead to one file. It has the name from the storage in lower case, not the spelling
// of the request, and no.ggd, which is not there, does not make the call fail.
TEST_F(BrokerData, CopiesNamedFiles) {
  ASSERT_EQ(S_OK, manager_->CopyNamedStorageFiles(
                      path_.c_str(), copy_.c_str(),
                      List({u"DataFieldsInfo.FLD", u"datafieldsinfo", u"no.ggd"}).Get()));
  EXPECT_EQ(std::set<std::string>{"datafieldsinfo.fld"}, FilesIn(copy_));
}

TEST_F(BrokerData, WritesDownTheWordsOfFields) {
  // A name without a field is ignored as long as another one is good. By itself it is an error, as
  // the end of this test shows.
  const auto wanted = List({u"Name", u"Nowhere"});
  ASSERT_EQ(S_OK, manager_->StoreWords(path_.c_str(), copy_.c_str(), wanted.Get()));
  const LocatorFreqData words = LocatorFreqData::Load(copy_);
  EXPECT_LT(0u, words.GetWordFrequency(u"Main"));
  EXPECT_EQ(0u, words.GetWordFrequency(u"Springfield"));  // a town

  // Also when other fields, such as the numbers of houses, have no words at all.
  const String all = copy_ + u" of all";
  // Adds the names of all the fields to the two in the list, so the towns are now counted too.
  ASSERT_EQ(S_OK, manager_->ListIndexFieldNames(path_.c_str(), wanted.Get()));
  ASSERT_EQ(S_OK, manager_->StoreWords(path_.c_str(), all.c_str(), wanted.Get()));
  EXPECT_LT(0u, LocatorFreqData::Load(all).GetWordFrequency(u"Springfield"));

  EXPECT_EQ(E_INVALIDARG,
            manager_->StoreWords(path_.c_str(), (copy_ + u"2").c_str(), List({u"Nowhere"}).Get()));
  // The fields are checked before anything is written, so a refused call leaves no folder behind.
  EXPECT_FALSE(FolderExists(copy_ + u"2"));
}

TEST_F(BrokerData, WhatIsCopiedIsAsPrivateAsTheLocator) {
  namespace fs = std::filesystem;
  // Only the owner may read the storage now, and each file made from it must be just as closed.
  fs::permissions(town_.folder.Native() + "/Streets.lox", fs::perms(0600));
  ASSERT_EQ(S_OK, manager_->CopyStorageToFolder(path_.c_str(), copy_.c_str()));
  // Stored below the copy, so that one walk through the folders sees both kinds of files.
  ASSERT_EQ(S_OK, manager_->StoreWords(path_.c_str(), (copy_ + u"/words").c_str(),
                                       List({u"Name"}).Get()));
  int files = 0;
  for (const auto& file : fs::recursive_directory_iterator(NativePath(copy_))) {
    if (!file.is_regular_file()) continue;
    EXPECT_EQ(fs::perms(0600), file.status().permissions()) << file.path();
    ++files;
  }
  // Makes sure that the loop has really seen files, as an empty folder would pass it too.
  EXPECT_LT(10, files);

  // Nor does it go into files or a locator that others read.
  for (const fs::path place : {NativePath(copy_), town_.folder.Native()}) {
    fs::permissions(place, fs::perms(0755));
  }
  // Now the locator is open to all but the copied files are still private, so the import would
  // show their content to others.
  fs::permissions(town_.folder.Native() + "/Streets.lox", fs::perms(0644));
  EXPECT_EQ(E_ACCESSDENIED, manager_->ImportFolderIntoLocatorStorage(copy_.c_str(), path_.c_str()));
  const String open = town_.folder / u"open";
  ASSERT_EQ(S_OK, manager_->CopyStorageToFolder(path_.c_str(), open.c_str()));
  // The other way round: the files in this folder were copied from an open locator and can be read
  // by all, so a private one must not be written over them.
  fs::permissions(town_.folder.Native() + "/Streets.lox", fs::perms(0600));
  EXPECT_EQ(E_ACCESSDENIED, manager_->CopyStorageToFolder(path_.c_str(), open.c_str()));
}

TEST_F(BrokerData, RefusesWhatIsNotThere) {
  const char16_t* path = path_.c_str();
  const char16_t* copy = copy_.c_str();
  EXPECT_EQ(E_INVALIDARG, manager_->CopyStorageToFolder(path, nullptr));
  EXPECT_EQ(E_INVALIDARG, manager_->CopyFieldIndexFiles(path, copy, nullptr));
  EXPECT_EQ(E_INVALIDARG, manager_->CopyNamedStorageFiles(nullptr, copy, List().Get()));
  EXPECT_EQ(E_INVALIDARG, manager_->ListIndexFieldNames(path, nullptr));
  EXPECT_EQ(E_INVALIDARG, manager_->ImportFolderIntoLocatorStorage(nullptr, path));
  // The calls refused above were given this folder but did not create it.
  EXPECT_FALSE(FolderExists(copy_));

  const String answer = Answer();
  // There is no folder to import from, and the locator must come through the attempt unchanged.
  EXPECT_TRUE(Failed(manager_->ImportFolderIntoLocatorStorage(copy, path)));
  EXPECT_EQ(answer, Answer());
  EXPECT_TRUE(Failed(manager_->CopyStorageToFolder((town_.folder / u"No.loc").c_str(), copy)));
  EXPECT_TRUE(
      Failed(manager_->ListIndexFieldNames((town_.folder / u"No.loc").c_str(), List().Get())));
}

}  // namespace

}  // namespace Vrel
