// A locator can take hours to build. Whatever ends a change of one, the locators that were there
// still find addresses, and nothing half-made stays.
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <chrono>
#include <functional>
#include <thread>

#include "file_locators.h"
#include "full_disk.h"
#include "in_child.h"
#include "no_memory.h"
#include "platform/com/failure.h"
#include "stop_at.h"
#include "workspaces/folder/kept_files.h"

namespace Vrel {

namespace {

// The three files on disk that together hold the locator Streets. Tests that change rights or put
// links in place go through all of them.
constexpr const char16_t* kFiles[] = {u"Streets.lox", u"Streets.loc.xml", u"Streets.loc"};

class WholeLocators : public testing::Test, protected FileLocators {
 protected:
  void SetUp() override {
    AddStreets();
    files = Files();
  }

  // Takes every name with the pattern "*", so that a leftover under an unexpected name shows up as
  // well.
  StringArray Files() const {
    std::vector<FolderEntry> entries;
    StringArray names;
    EXPECT_TRUE(ListFolder(folder / u"", u"*", &entries));
    for (const FolderEntry& entry : entries) names.push_back(entry.name);
    return names;
  }
  HRESULT Copy(ITrackCancel* tracker = nullptr) {
    return workspace->AddLocator(u"Copy", Open().Get(), nullptr, tracker, nullptr);
  }
  // Changes the description and a property, so that the saved definition differs from the one on
  // disk; AreSavedByOneAtATime relies on that difference.
  HRESULT Save() {
    const auto locator = Open();
    locator->SetDescription(u"Changed");
    locator.As<IGeocodingProperties>()->SetMatchIfScoresTie(VARIANT_TRUE);
    return workspace->SaveLocator(locator.Get());
  }
  HRESULT Rename() { return workspace->RenameLocator(u"Streets", u"Roads"); }
  // Compares the names in the folder, not their contents, and so also holds after a save or
  // rebuild that succeeded. It does not hold once a copy or a rename has gone through.
  void ExpectAsBefore(const std::string& what) {
    EXPECT_EQ(u"M",
              TextOf(Geocode(OpenAs<IAddressGeocoding>().Get(), u"120 N Main St").Get(), u"Status"))
        << what;
    EXPECT_EQ(files, Files()) << what;
  }

  // Taken by SetUp once Streets has been added, as ExpectAsBefore compares with it.
  StringArray files;  // in the beginning
};

TEST_F(WholeLocators, SurviveAFullDisk) {
  const struct {
    const char* name;
    // The copy comes last: when it finally succeeds, its files stay, and ExpectAsBefore would fail
    // for whatever followed.
    std::function<HRESULT()> change;
  } changes[] = {{"save", [&] { return Save(); }},
                 {"rebuild", [&] { return workspace->RebuildLocator(u"Streets", nullptr); }},
                 {"copy", [&] { return Copy(); }}};
  for (const auto& each : changes) {
    HRESULT hr = E_FAIL;
    int failed = 0;
    // Tries 16, 48, 144, 432 bytes and so on until the change succeeds, so that it breaks off at
    // ever later points.
    for (rlim_t bytes = 16; Failed(hr); bytes *= 3) {
      {
        // Lives only as long as the change, so that the checks below run without the limit.
        const FullDisk disk(bytes);
        hr = each.change();
      }
      if (Succeeded(hr)) break;
      EXPECT_THAT(ToUtf8(TakeErrorText()), testing::ContainsRegex(FullDisk::kSentence))
          << each.name << " with " << bytes;
      ++failed;
      ExpectAsBefore(each.name + (" with " + std::to_string(bytes)));
    }
    // More than three means that at least the limits 16, 48, 144 and 432 failed; otherwise the
    // loop would have tested hardly anything.
    EXPECT_GT(failed, 3) << each.name;
  }
}

// Nor does the process end, which has to clean up without memory, too.
TEST_F(WholeLocators, SurviveWithoutMemory) {
  // Opened before memory gets short, and used again for each try at saving, so a failed save must
  // leave it fit for the next.
  const ComPtr<ILocator> locator = Open();
  locator->SetDescription(u"Changed");
  const struct {
    const char* name;
    std::function<HRESULT()> change;
  } changes[] = {{"save", [&] { return workspace->SaveLocator(locator.Get()); }},
                 {"rebuild", [&] { return workspace->RebuildLocator(u"Streets", nullptr); }},
                 {"rename", [&] { return Rename(); }}};
  for (const auto& each : changes) {
    HRESULT hr = E_FAIL;
    // Grows by about a third, 20, 27, 37, 50, to hit many different allocations on the way to
    // success.
    for (int64_t allocations = 20; Failed(hr); allocations += 1 + allocations / 3) {
      {
        const NoMemory after(allocations);
        hr = each.change();
      }
      if (Succeeded(hr)) break;
      EXPECT_EQ(E_OUTOFMEMORY, hr) << each.name << " with " << allocations;
      EXPECT_EQ(u"M", TextOf(Geocode(OpenAs<IAddressGeocoding>().Get(), u"120 N Main St").Get(),
                             u"Status"))
          << each.name << " with " << allocations;
    }
  }
}

// Else the locator could get the entry of one and the definition of the other.
TEST_F(WholeLocators, AreSavedByOneAtATime) {
  std::string before, meanwhile, after;
  ASSERT_TRUE(ReadWholeFile(folder / u"Streets.loc", &before));
  // Declared outside the block, since it is joined only after the claim has ended. Joined inside,
  // it would wait for a save that itself waits for the claim.
  std::thread other;
  {
    const LocatorClaim saving(folder / u"", u"Streets");
    other = std::thread([&] { EXPECT_EQ(S_OK, Save()); });
    // Time enough for a save that ignored the claim to write its file, which the comparison of
    // before and meanwhile would then show.
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    // Not an ASSERT: returning here would destroy a thread not yet joined, which ends the process.
    EXPECT_TRUE(ReadWholeFile(folder / u"Streets.loc", &meanwhile));
  }
  other.join();
  ASSERT_TRUE(ReadWholeFile(folder / u"Streets.loc", &after));
  EXPECT_EQ(before, meanwhile);
  // Shows that the save did go through after its wait; without this, a save that did nothing would
  // pass.
  EXPECT_NE(before, after);
  ExpectAsBefore("save");
}

// Whoever waits in vain changes nothing, and is told why.
TEST_F(WholeLocators, StayAsTheyAreWhileSomebodyElseChangesThem) {
  {
    // Held by the very thread that deletes, so it cannot end during the wait, and DeleteLocator
    // has to give up.
    const LocatorClaim others(folder / u"", u"Streets");
    EXPECT_EQ(E_ACCESSDENIED, workspace->DeleteLocator(u"Streets"));
    EXPECT_THAT(ToUtf8(TakeErrorText()), testing::HasSubstr("is being changed by somebody else"));
  }
  ExpectAsBefore("delete");
}

TEST_F(WholeLocators, SurviveACancel) {
  EXPECT_EQ(E_ABORT, Copy(MakeObject<StopAt>(0).Get()));
  ExpectAsBefore("copy");
}

// Nor one where each may replace only his own files: a second name of another user's file could not be taken back.
TEST_F(WholeLocators, SurviveAFolderThatCannotBeWritten) {
  const struct {
    const char* name;
    std::function<HRESULT()> change;
  } changes[] = {{"save", [&] { return Save(); }},
                 {"rebuild", [&] { return workspace->RebuildLocator(u"Streets", nullptr); }},
                 {"copy", [&] { return Copy(); }},
                 {"rename", [&] { return Rename(); }},
                 {"delete", [&] { return workspace->DeleteLocator(u"Streets"); }}};
  // Anybody may write the files themselves, so that a failure comes from the rights of the folder.
  for (const char16_t* file : kFiles) chmod(NativePath(folder / file).c_str(), 0666);
  // With 0555 no names can be added or removed. The leading 01 is the sticky bit: others may add
  // files, but not rename or remove those of another owner.
  for (const mode_t rights : {0555, 01775, 01777}) {
    chown(folder.Native().c_str(), 0, rights == 01775 ? 65534 : 0);
    chmod(folder.Native().c_str(), rights);
    for (const auto& each : changes) {
      // A copy only adds files of its own, which the sticky bit does not prevent, so no failure is
      // expected.
      if (rights != 0555 && each.name == std::string("copy")) continue;
      EXPECT_EQ(1, InChild(true, [&] { return Failed(each.change()) ? 1 : 0; })) << each.name;
      ExpectAsBefore(each.name);
    }
  }
  chmod(folder.Native().c_str(), 0755);
}

TEST_F(WholeLocators, TakeAnyNameThatTheDiskHasRoomFor) {
  // With the 8 characters of ".loc.xml" this makes 254 bytes, where file names commonly may have
  // 255.
  const String longest(246, u'x');  // with ".loc.xml"
  String current = u"Streets";
  // Each round renames the result of the last, and the final name is Streets again, as
  // ExpectAsBefore needs. In UTF-8, 120 times ü takes 240 bytes, 248 with the ending.
  for (const String& name : {String(u"Main Street - 2"), String(u"Zürich Ost"), String(u"東京"),
                             String(120, u'ü'), longest, String(u"Streets")}) {
    EXPECT_EQ(S_OK, workspace->RenameLocator(current.c_str(), name.c_str())) << ToUtf8(name);
    EXPECT_EQ(S_OK, workspace->RebuildLocator(name.c_str(), nullptr)) << ToUtf8(name);
    current = name;
  }
  ExpectAsBefore("renamed back");
  // 248 characters fit with ".lox" or ".loc", 252 bytes, but not with ".loc.xml", 256, so only one
  // of the three names is too long. 130 times ü takes 260 bytes even without an ending.
  for (const String& name : {longest + u"xx", String(130, u'ü')}) {
    EXPECT_TRUE(Failed(workspace->RenameLocator(u"Streets", name.c_str())));
    EXPECT_TRUE(Failed(workspace->CopyLocator(u"Streets", name.c_str())));
    ExpectAsBefore(ToUtf8(name));
  }
}

// Somebody else may have made the links: what is changed takes their place.
TEST_F(WholeLocators, LeaveWhatLinksLeadToAsItIs) {
  TempFolder disk;
  const auto read = [&] {
    std::vector<std::string> bytes(std::size(kFiles));
    for (size_t i = 0; i < bytes.size(); ++i) {
      EXPECT_TRUE(ReadWholeFile(disk / kFiles[i], &bytes[i], kLargestDocument));
    }
    return bytes;
  };
  for (const char16_t* file : kFiles) {
    // The original has to go before a link can take its name.
    ASSERT_TRUE(CopyFile(folder / file, disk / file) && DeleteFile(folder / file));
    std::filesystem::create_symlink(NativePath(disk / file), NativePath(folder / file));
  }
  const auto before = read();
  EXPECT_EQ(S_OK, Save());
  EXPECT_EQ(S_OK, workspace->RebuildLocator(u"Streets", nullptr));
  ExpectAsBefore("linked");
  for (const char16_t* file : kFiles) {
    EXPECT_FALSE(std::filesystem::is_symlink(NativePath(folder / file))) << ToUtf8(file);
  }
  // The bytes behind the links are the same, although both changes succeeded under the linked
  // names.
  EXPECT_EQ(before, read());
}

// What stands where one of the new files has to go.
TEST_F(WholeLocators, SurviveFoldersInTheirWay) {
  // Blocks one ending at a time while the other two are free, so a change may have put some files
  // in place before it meets the folder.
  for (const char16_t* file : {u".lox", u".loc.xml", u".loc"}) {
    const String roads = folder / (u"Roads" + String(file)),
                 copy = folder / (u"Copy" + String(file));
    ASSERT_TRUE(CreateFolder(roads) && CreateFolder(copy));
    EXPECT_TRUE(Failed(Rename())) << ToUtf8(file);
    EXPECT_TRUE(Failed(Copy())) << ToUtf8(file);
    // Removed before the check, which compares with a folder that did not have them.
    ASSERT_TRUE(RemoveFolder(roads) && RemoveFolder(copy));
    ExpectAsBefore(ToUtf8(file));
  }
  // The same rename works once nothing stands in its way, so the folders caused the failures and
  // no remains of them block it.
  EXPECT_EQ(S_OK, Rename());
}

}  // namespace

}  // namespace Vrel
