/*
 * Checks how a composite locator is copied to a folder so that it works there on its own, and what
 * becomes of an earlier copy in that place. The fixture builds a client and a server folder with
 * locators of the same names, and a shared folder that the server has registered. A copy asks
 * plain locators where the server has them, while the composites that it asks are copied too, into
 * numbered folders beside it. The tests compare listings, participants and file texts before and
 * after, also when a copy is refused, fails, runs out of memory or is killed halfway. The last
 * test asks which locators a package would take along.
 */
#include "workspaces/manager/self_contained_composite.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include "in_child.h"
#include "killed_process.h"
#include "module/workspaces/test_locators.h"
#include "no_memory.h"
#include "platform/system/temp_folder_path.h"
#include "workspaces/manager/locator_packaging.h"
#include "workspaces/manager/test_composite.h"

namespace Vrel {

namespace {

// The server object maps paths below client to the same paths below server, so both need locators
// of the same names. Each test starts with Outer asking Streets and Inner, and Inner asking
// Streets.
class SelfContainedTest : public CompositeTest {
 protected:
  SelfContainedTest() {
    server->client = folder / u"client";
    server->server = folder / u"server";
    server->registered_part = u"/shared";
    for (const char16_t* name : {u"client", u"server", u"shared"}) {
      CreateFolder(folder / name);
      EXPECT_EQ(S_OK, Add(Open(name).Get(), u"Streets"));
    }
    WriteComposite(folder / u"client", u"Inner", {{u"Streets", folder / u"client"}});
    // The server's Inner still names the client's folder. Its copy can only be right if the paths
    // inside a participant are converted too, not just those of the outer composite.
    WriteComposite(folder / u"server", u"Inner", {{u"Streets", folder / u"client"}});
    WriteComposite(folder / u"client", u"Outer",
                   {{u"Streets", folder / u"client"}, {u"Inner", folder / u"client"}});
  }
  ComPtr<LocatorWorkspace> Open(const char16_t* name) {
    return LocatorWorkspace::Open(folder / name);
  }
  const ComPtr<TestServer> server = MakeObject<TestServer>();
};

TEST_F(SelfContainedTest, ParticipantsAreFoundWhereTheServerHasThem) {
  ComPtr<ILocatorName> copy;
  const auto copy_to = [&](const char16_t* name, const char16_t* place) {
    return manager->CopyCompositeParticipants(NameIn(Open(u"client").Get(), name).Get(),
                                              server.Get(), (folder / place).c_str(), copy.Out());
  };
  // Streets is no composite, so there is nothing to convert. S_FALSE says so, and the listing
  // below shows that no file of it was written.
  EXPECT_EQ(S_FALSE, copy_to(u"Streets", u"copy"));
  EXPECT_EQ(S_OK, copy_to(u"Outer", u"copy"));
  EXPECT_EQ("00 Outer.loc Outer.loc.xml", FilesIn(folder / u"copy"));
  // The composite that Outer asks lies in a numbered folder of its own, so its name cannot clash
  // with locators beside the copy.
  EXPECT_EQ("Inner.loc Inner.loc.xml", FilesIn(folder / u"copy/00"));
  for (const char16_t* file : {u"copy/Outer.loc", u"copy/00/Inner.loc"}) {
    std::string text;
    ReadWholeFile(folder / file, &text);
    EXPECT_NE(std::string::npos, text.find(ToUtf8(folder / u"server"))) << text;
    EXPECT_EQ(std::string::npos, text.find(ToUtf8(folder / u"client"))) << text;
  }
  // Once more: it takes the place of the first one, whose folder stays.
  EXPECT_EQ(S_OK, copy_to(u"Outer", u"copy"));
  // The second copy puts its Inner into a new folder, 01, and takes over the name Outer. The
  // folder 00 is kept although the new copy does not use it.
  EXPECT_EQ("00 01 Outer.loc Outer.loc.xml", FilesIn(folder / u"copy"));
  EXPECT_EQ("Streets Inner", Participants(folder / u"copy", u"Outer"));
  // In its own folder it stays what it is.
  EXPECT_EQ(S_OK, copy_to(u"Inner", u"client"));
  EXPECT_EQ("Streets", Participants(folder / u"client", u"Inner"));
  // No other file of its name gives way.
  CreateFolder(folder / u"own");
  ASSERT_TRUE(WriteWholeFile(folder / u"own/Outer.loc.xml", "mine"));
  EXPECT_EQ(S_OK, copy_to(u"Outer", u"own"));
  // The file named Outer.loc.xml belongs to no locator but blocks the name, so the copy becomes
  // Outer 2 and the file stays.
  EXPECT_EQ("00 Outer 2.loc Outer 2.loc.xml Outer.loc.xml", FilesIn(folder / u"own"));
}

// A composite may ask and name whatever lies beside it, under names like those of copied folders.
TEST_F(SelfContainedTest, WhatAReplacedOneOnlyNamesStays) {
  // One folder looks like the numbered ones of a copy, the other like the folder for the files of
  // a copy named Outer. Their names alone must not get them deleted.
  const String year = folder / u"copy/24", thesis = folder / u"copy/Outer files/thesis.txt";
  std::filesystem::create_directories(NativePath(year));
  std::filesystem::create_directories(NativePath(folder / u"copy/Outer files"));
  ASSERT_EQ(S_OK, Add(LocatorWorkspace::Open(year).Get(), u"Streets"));
  ASSERT_TRUE(WriteWholeFile(thesis, "mine"));
  // The old Outer names both places in its settings. Replacing it must not take what it names for
  // something that it owns.
  WriteComposite(folder / u"copy", u"Outer", {{u"Streets", year}},
                 "UseRelativePaths = False\nCategoryPath = Outer files/thesis.txt\n");
  const std::string before = FilesIn(year);
  ComPtr<ILocatorName> copy;
  EXPECT_EQ(S_OK, manager->CopyCompositeParticipants(NameIn(Open(u"client").Get(), u"Outer").Get(),
                                                     server.Get(), (folder / u"copy").c_str(),
                                                     copy.Out()));
  EXPECT_EQ("Streets Inner", Participants(folder / u"copy", u"Outer"));
  EXPECT_EQ(before, FilesIn(year));
  EXPECT_TRUE(FileExists(thesis));
}

// What others have sent may lie below the folder of the copy, beside the user's own locators.
TEST_F(SelfContainedTest, TheOnesThatItAsksReplaceNone) {
  // The user's Inner lies in loc, between the destination and the sent locators. A copy that kept
  // the folders of its source below the destination could run into it.
  const String mine = folder / u"copy/loc", sent = folder / u"copy/loc/sent";
  std::filesystem::create_directories(NativePath(sent));
  WriteComposite(mine, u"Inner", {{u"Streets", folder / u"shared"}});
  WriteComposite(sent, u"Inner", {{u"Streets", folder / u"client"}});
  WriteComposite(sent, u"Outer", {{u"Inner", sent}});
  std::string before, after;
  ReadWholeFile(mine + u"/Inner.loc", &before);
  ComPtr<ILocatorName> copy;
  EXPECT_EQ(S_OK, manager->CopyCompositeParticipants(
                      NameIn(LocatorWorkspace::Open(sent).Get(), u"Outer").Get(), server.Get(),
                      (folder / u"copy").c_str(), copy.Out()));
  ReadWholeFile(mine + u"/Inner.loc", &after);
  EXPECT_EQ(before, after);
  // The copied Inner went into a fresh numbered folder instead.
  EXPECT_EQ("Inner.loc Inner.loc.xml", FilesIn(folder / u"copy/00"));
}

// Whatever way leads to the folder.
TEST_F(SelfContainedTest, NoParticipantGivesItsPlaceToTheCopy) {
  std::filesystem::create_directory_symlink(NativePath(folder / u"shared"),
                                            NativePath(folder / u"link"));
  ASSERT_EQ(S_OK, Add(Open(u"shared").Get(), u"Roads"));
  // The client's Roads asks the one in shared. A copy into shared under the same name would
  // replace the very locator that it asks.
  WriteComposite(folder / u"client", u"Roads", {{u"Roads", folder / u"shared"}});
  WriteComposite(folder / u"client", u"Streets", {{u"Inner", folder / u"client"}});
  std::string before, after;
  ReadWholeFile(folder / u"shared/Roads.loc", &before);
  // Both names lead to the same folder. Comparing the paths as text would notice the first case
  // and miss the second.
  for (const char16_t* place : {u"shared", u"link"}) {
    ComPtr<ILocatorName> copy;
    EXPECT_EQ(kLocatorExists, manager->CopyCompositeParticipants(
                                  NameIn(Open(u"client").Get(), u"Roads").Get(), server.Get(),
                                  (folder / place).c_str(), copy.Out()));
    ReadWholeFile(folder / u"shared/Roads.loc", &after);
    EXPECT_EQ(before, after);
  }
  EXPECT_EQ("Roads", Participants(folder / u"client", u"Roads"));
}

// Its sender has chosen the name, and only a composite could be an earlier copy.
TEST_F(SelfContainedTest, NoLocatorWithFilesOfItsOwnGivesItsPlace) {
  ComPtr<ILocatorName> copy;
  // Now a composite carries the name of the locator in shared, which has data of its own. The copy
  // has to be refused, and the listing must stay as it was.
  WriteComposite(folder / u"client", u"Streets", {{u"Inner", folder / u"client"}});
  // Inner asked Streets until now, and Streets has just been made to ask Inner. Emptying it keeps
  // the two from asking each other in a circle.
  WriteComposite(folder / u"client", u"Inner", {});
  const std::string before = FilesIn(folder / u"shared");
  EXPECT_EQ(kLocatorExists, manager->CopyCompositeParticipants(
                                NameIn(Open(u"client").Get(), u"Streets").Get(), server.Get(),
                                (folder / u"shared").c_str(), copy.Out()));
  EXPECT_EQ(before, FilesIn(folder / u"shared"));
}

TEST_F(SelfContainedTest, AFailureBringsBackWhatWasReplaced) {
  const auto copy = [&] {
    ComPtr<ILocatorName> copied;
    return manager->CopyCompositeParticipants(NameIn(Open(u"client").Get(), u"Outer").Get(),
                                              server.Get(), (folder / u"copy").c_str(),
                                              copied.Out());
  };
  ASSERT_EQ(S_OK, copy());
  std::string inner, outer;
  ReadWholeFile(folder / u"copy/00/Inner.loc", &inner);
  // Makes the next copy of Inner differ from the first, so that the comparison at the end would
  // notice a new one left in its place.
  WriteComposite(folder / u"server", u"Inner", {{u"Streets", folder / u"shared"}});
  // The outer one cannot be written when the inner one is.
  ASSERT_TRUE(DeleteFile(folder / u"copy/Outer.loc") && DeleteFile(folder / u"copy/Outer.loc.xml"));
  // A folder under this name cannot be replaced by a file, which makes writing the outer composite
  // fail.
  ASSERT_TRUE(CreateFolder(folder / u"copy/Outer.loc.xml"));
  const std::string before = FilesIn(folder / u"copy/00");
  EXPECT_TRUE(Failed(copy()));
  EXPECT_EQ(before, FilesIn(folder / u"copy/00"));
  // Despite its name, the variable receives the second reading of the inner file, to be compared
  // with the first.
  ReadWholeFile(folder / u"copy/00/Inner.loc", &outer);
  EXPECT_EQ(inner, outer);
}

// A file that others may read keeps its rights, and so gets nothing of a private composite.
TEST_F(SelfContainedTest, APrivateOneReplacesNoneOfEverybody) {
  ComPtr<ILocatorName> copied;
  const auto copy = [&] {
    return manager->CopyCompositeParticipants(NameIn(Open(u"client").Get(), u"Outer").Get(),
                                              server.Get(), (folder / u"copy").c_str(),
                                              copied.Out());
  };
  ASSERT_EQ(S_OK, copy());
  std::string before, after;
  ReadWholeFile(folder / u"copy/Outer.loc", &before);
  const std::string original = NativePath(folder / u"client/Outer.loc");
  // The earlier copy keeps its wider rights while the original is now closed to others. Replacing
  // the text of the one by that of the other would open it to them.
  ASSERT_EQ(0, chmod(folder.Native().c_str(), 0755) | chmod(original.c_str(), 0600));
  EXPECT_TRUE(Failed(copy()));
  ReadWholeFile(folder / u"copy/Outer.loc", &after);
  EXPECT_EQ(before, after);
}

// Also when that ends right after the old one was replaced.
TEST_F(SelfContainedTest, WithoutMemoryItLosesNoFolder) {
  // The first is a budget that no copy uses up. The second limits the loop below to the last 19
  // allocations, where the old copy has just been replaced.
  constexpr int64_t kPlenty = 1 << 30, kLast = 20;
  int64_t needed = 0;
  const auto copy = [&](int64_t allocations) {
    ComPtr<ILocatorName> copied;
    const auto name = NameIn(Open(u"client").Get(), u"Outer");
    const String place = folder / u"copy";
    // The name and the path are made before this line, so that only the allocations of the copy
    // itself count against the budget.
    const NoMemory after(allocations);
    const HRESULT hr =
        manager->CopyCompositeParticipants(name.Get(), server.Get(), place.c_str(), copied.Out());
    needed = allocations - NoMemory::left;
    return hr;
  };
  int failures = 0;
  ASSERT_EQ(S_OK, copy(kPlenty));
  // The first run creates the copy and the second replaces it. Only the second count is kept,
  // since the loop below tests replacements.
  ASSERT_EQ(S_OK, copy(kPlenty));
  const int64_t all = needed;
  if (all == 0) GTEST_SKIP() << "allocations are not counted here";
  for (int64_t missing = 1; missing < kLast; ++missing) {
    std::filesystem::remove_all(NativePath(folder / u"copy"));
    ASSERT_EQ(S_OK, copy(kPlenty));
    // Each round starts from a fresh copy and lets its replacement run short. If one needs 500
    // allocations, the rounds allow 499, 498 and so on down to 481.
    failures += Failed(copy(all - missing));
    // Participants marks one that cannot be opened with a question mark, so this also fails when
    // the folder of Inner is lost.
    EXPECT_EQ("Streets Inner", Participants(folder / u"copy", u"Outer")) << missing;
  }
  // Without a single failure the loop would have shown nothing.
  EXPECT_GT(failures, 0);
}

// With all that belongs to it: the files of a broker, and the composites that it asks.
TEST_F(SelfContainedTest, AKilledCopyLeavesTheOldOneOrTheNewOne) {
  // Puts one version into three places: the file that City names, the description of the server's
  // Inner and that of City. A copy that mixes old and new parts can then be recognized.
  const auto write = [&](const char* version) {
    ASSERT_TRUE(WriteWholeFile(folder / u"client/words", std::string(version) + " 1"));
    const std::string lines = "UseRelativePaths = False\nDescription = " + std::string(version);
    WriteComposite(folder / u"server", u"Inner", {{u"Streets", folder / u"client"}}, lines + "\n");
    WriteComposite(folder / u"client", u"City",
                   {{u"Streets", folder / u"client"}, {u"Inner", folder / u"client"}},
                   lines + "\nCategoryPath = " + ToUtf8(folder / u"client/words") +
                       "\nBrokerDataFolder = " + ToUtf8(folder / u"client/data") + "\n");
  };
  std::filesystem::create_directories(NativePath(folder / u"client/data/Freq/Streets"));
  for (const char16_t* file : {u"0.ggd", u"Streets.loc.xml"}) {
    ASSERT_TRUE(
        WriteWholeFile(JoinPath(folder / u"client/data/Freq/Streets", file), "<locators/>"));
  }
  // The destination is given as a relative path. The current folder belongs to the whole process,
  // so it is set back before returning.
  const auto copy = [&] {  // into a folder below the current one
    ComPtr<ILocatorName> copied;
    const std::filesystem::path current = std::filesystem::current_path();
    std::filesystem::current_path(folder.Native());
    const HRESULT hr = manager->CopyCompositeParticipants(
        NameIn(Open(u"client").Get(), u"City").Get(), server.Get(), u"copy", copied.Out());
    std::filesystem::current_path(current);
    return hr;
  };
  // The versions of the copy, of its file and of the composite that it asks.
  const auto find = [&](const char16_t* name = u"City") {
    ComPtr<ICompositeLocator> city;
    ComPtr<ILocator> inner;
    BString own, asked;
    std::string words;
    OpenName(NameIn(Open(u"copy").Get(), name).Get(), city.Out());
    city.As<ILocator>()->GetDescription(own.Out());
    // If the inner composite cannot be opened, the last word stays empty, and the result equals
    // neither of the two that are accepted.
    if (Succeeded(city->FindParticipantLocator(u"Inner", inner.Out()))) {
      inner->GetDescription(asked.Out());
    }
    ComPtr<IPropertySet> properties;
    GetLocatorPropertySet(city.As<ILocator>().Get(), properties.Out());
    ReadWholeFile(TextOf(properties.Get(), u"CategoryPath"), &words);
    // The file holds a text like "old 1", of which only the first word counts. A complete old copy
    // gives "old old old".
    return ToUtf8(own) + " " + words.substr(0, words.find(' ')) + " " + ToUtf8(asked);
  };
  write("old");
  ASSERT_EQ(S_OK, copy());
  ASSERT_EQ("old old old", find());
  write("new");
  TempFolder before;
  const auto options = std::filesystem::copy_options::recursive;
  // Every round needs the same old copy to start from, so it is kept outside the folder that the
  // rounds change.
  std::filesystem::copy(NativePath(folder / u"copy"), before.Native(), options);
  for (const TempFolder* each : {&folder, &before}) chmod(each->Native().c_str(), 0755);
  int calls = 0, replaced = 0;
  // Each round lets the copy live one call longer than the last. The loop ends at the first count
  // at which the copy gets through.
  for (; IsKilledAfter(calls, NativePath(folder / u"copy"), [&] { copy(); }); ++calls) {
    const auto is_whole = [&] {
      const std::string found = find();
      replaced += found == "new new new";
      // City must be the only locator listed, so nothing half written may appear under another
      // name, and its three versions must agree.
      return List(Open(u"copy").Get()) == "City" &&
             (found == "old old old" || found == "new new new");
    };
    // Asked first, since opening the folder from this process might already repair what the kill
    // has left.
    EXPECT_EQ(1, InChild(/*ordinary=*/true, is_whole)) << calls;  // for who cannot repair anything
    EXPECT_TRUE(is_whole()) << calls;
    EXPECT_EQ(S_OK, copy());
    EXPECT_EQ("new new new", find()) << calls;
    // After one more copy only numbered folders, folders for files and the two files of City may
    // remain, as in "00 01 City files City.loc City.loc.xml". Anything temporary would break the
    // pattern.
    EXPECT_THAT(FilesIn(folder / u"copy"),
                testing::MatchesRegex("(0[0-9] )+(City( [0-9])? files )+City.loc City.loc.xml"))
        << calls;
    // Copying recursively without permission to overwrite fails on files that exist, so the folder
    // has to go first.
    std::filesystem::remove_all(NativePath(folder / u"copy"));
    std::filesystem::copy(before.Native(), NativePath(folder / u"copy"), options);
  }
  EXPECT_GT(calls, 10);
  // Some kills must come after the replacement, or only the old copy would have been tested.
  EXPECT_GT(replaced, 0);

  // Under a new name it keeps its folders.
  IsKilledAfter(calls - 1, NativePath(folder / u"copy"), [&] { copy(); });
  // One call less than the full run is the last kill that still hits. What it leaves is noted
  // before the rename, for comparison.
  const std::string last = find();
  EXPECT_EQ(S_OK, Open(u"copy")->RenameLocator(u"City", u"Town"));
  write("next");
  EXPECT_EQ(S_OK, copy());
  // The new City must not clear away folders that the renamed one still uses.
  EXPECT_EQ(last, find(u"Town"));
}

TEST_F(SelfContainedTest, WhatAPackageWouldCopyIsKnownBefore) {
  WriteComposite(folder / u"client", u"Mixed",
                 {{u"Streets", folder / u"shared"}, {u"Inner", folder / u"client"}});
  const struct {
    const char16_t *place, *name;
    const char* copied;
  } cases[] = {
      {u"client", u"Mixed", "Inner Streets Mixed "},
      {u"client", u"Streets", "Streets "},
      {u"shared", u"Streets", ""},
  };
  for (const auto& each : cases) {
    ComPtr<IEnumLocatorName> names;
    std::string joined;
    EXPECT_EQ(S_OK, manager->GetLocatorsToPackage(NameIn(Open(each.place).Get(), each.name).Get(),
                                                  server.Get(), names.Out()));
    for (ComPtr<ILocatorName> name; names->Next(name.Out()) == S_OK;) {
      BString text;
      name->GetName(text.Out());
      joined += ToUtf8(text) + " ";
    }
    EXPECT_EQ(each.copied, joined);
  }
}

}  // namespace

}  // namespace Vrel
