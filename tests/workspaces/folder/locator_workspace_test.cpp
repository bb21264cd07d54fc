/*
 * Drives LocatorWorkspace over real folders and checks which files adding, renaming, copying and
 * deleting leave there. A locator is a .loc file that may have a .loc.xml and a .lox beside it,
 * and a step that fails must leave them all as they were. TestLocator::during_build lets a test
 * act in the middle of Add, in place of a second process. The last test uses the default
 * workspace, where new entries go to the user's folder while installed ones stay in the system
 * folder.
 */
#include "workspaces/folder/locator_workspace.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include "in_child.h"
#include "new_process.h"
#include "platform/com/failure.h"
#include "platform/system/process.h"
#include "storage/locator/locator_storage.h"
#include "workspaces/folder/folder_test.h"

namespace Vrel {

namespace {

TEST_F(FolderTest, ALocatorHasItsFilesUnderOneName) {
  ASSERT_EQ(S_OK, Add(workspace.Get(), u"Streets"));
  // The user's own name in front is accepted and dropped, so the files are called Roads.
  ASSERT_EQ(S_OK, Add(workspace.Get(), (GetUserName() + u".Roads").c_str()));
  EXPECT_EQ("Roads.loc Roads.loc.xml Roads.lox Streets.loc Streets.loc.xml Streets.lox", Files());
  EXPECT_EQ("Roads Streets", List(workspace.Get(), u"ADDRESS"));
  EXPECT_EQ("", List(workspace.Get(), u"Other"));

  BString path;
  EXPECT_EQ(S_OK, workspace->GetIndexTableName(u"streets", path.Out()));
  EXPECT_EQ(folder / u"Streets.lox", path.Str());
  // A change of case alone is a real rename. The entry found under the new name is the same one
  // and must not count as kLocatorExists.
  EXPECT_EQ(S_OK, workspace->RenameLocator(u"streets", u"STREETS"));
  EXPECT_TRUE(Opens(workspace.Get(), u"Streets"));
  EXPECT_EQ("Roads.loc Roads.loc.xml Roads.lox STREETS.loc STREETS.loc.xml STREETS.lox", Files());
  for (const char16_t* name : {u"STREETS", u"Roads"}) {
    EXPECT_EQ(S_OK, workspace->DeleteLocator(name));
  }
  EXPECT_EQ("", Files());
  EXPECT_EQ(kLocatorNotFound, workspace->DeleteLocator(u"*"));
}

TEST_F(FolderTest, NothingIsWrittenOverAnEntryThatCannotBeRead) {
  // This text has no Category, so the entry is not listed. Its name is taken all the same, and Add
  // and RenameLocator have to refuse it or the .lox beside it would be lost.
  WriteWholeFile(folder / u"Streets.loc", "damaged");
  WriteWholeFile(folder / u"Streets.lox", "of that one");
  EXPECT_EQ("", List(workspace.Get()));
  EXPECT_EQ(kLocatorExists, Add(workspace.Get(), u"streets"));
  ASSERT_EQ(S_OK, Add(workspace.Get(), u"Roads"));
  EXPECT_EQ(kLocatorExists, workspace->RenameLocator(u"Roads", u"Streets"));
  std::string text;
  ReadWholeFile(folder / u"Streets.lox", &text);
  EXPECT_EQ("of that one", text);
}

// A host must not take it for deleted.
TEST_F(FolderTest, ALocatorThatCannotBeReadIsThere) {
  ASSERT_EQ(S_OK, Add(workspace.Get(), u"Streets"));
  chmod(ToUtf8(folder / u"Streets.loc").c_str(), 0);
  chmod(ToUtf8(folder / u"").c_str(), 0711);  // its files can be opened, not listed
  // File modes do not hold back a superuser, so the calls are made in a child that runs as an
  // ordinary user.
  EXPECT_EQ(0, InChild(/*ordinary=*/true, [&] {
              ComPtr<ILocator> locator;
              ComPtr<IEnumLocatorName> names;
              // True if GetLocator gives anything but denied access with the file named in the
              // error text. The text is looked at only once the code matches.
              const bool is_found =
                  workspace->GetLocator(u"Streets", locator.Out()) != E_ACCESSDENIED ||
                  TakeErrorText().find(u"Streets.loc: Not allowed") == String::npos;
              const HRESULT hr =
                  workspace->GetLocatorNames(ILocatorWorkspace::kBoth, nullptr, names.Out());
              // 1 tells that GetLocator gave the wrong answer and 2 that the listing did. An empty
              // list would be wrong too, as it looks like a folder without locators.
              return is_found ? 1 : hr == E_ACCESSDENIED ? 0 : 2;
            }));
}

// A folder stands where a file should go.
TEST_F(FolderTest, ABlockedStepLeavesEverythingAsItWas) {
  ASSERT_EQ(S_OK, Add(workspace.Get(), u"Streets"));
  for (const char16_t* blocked : {u"Ways.loc", u"Ways.loc.xml", u"Ways.lox"}) {
    CreateFolder(folder / blocked);
    // With something inside, the blocking folder cannot be removed the way an empty one could.
    CreateFolder(JoinPath(folder / blocked, u"full"));
    const std::string before = Files();
    EXPECT_TRUE(Failed(workspace->RenameLocator(u"Streets", u"Ways"))) << ToUtf8(blocked);
    EXPECT_EQ(before, Files());
    EXPECT_TRUE(Opens(workspace.Get(), u"Streets")) << ToUtf8(blocked);
    if (std::u16string_view(blocked) != u"Ways.lox") {  // the tests' class does not look
      EXPECT_TRUE(Failed(Add(workspace.Get(), u"Ways"))) << ToUtf8(blocked);
      EXPECT_EQ(before, Files());
    }
    std::filesystem::remove_all(NativePath(folder / blocked));
  }
  DeleteFile(folder / u"Streets.lox");
  CreateFolder(folder / u"Streets.lox");
  // The .lox cannot be deleted, so the .loc and .loc.xml must still be there afterwards. Otherwise
  // half a locator would remain.
  EXPECT_EQ(E_FAIL, workspace->DeleteLocator(u"Streets"));
  EXPECT_EQ(u"The file " + (folder / u"Streets.lox") + u" cannot be deleted.", TakeErrorText());
  EXPECT_EQ("Streets.loc Streets.loc.xml Streets.lox", Files());
  RemoveFolder(folder / u"Streets.lox");
  // Puts an ordinary file back, so that the renames below have a whole locator to move.
  WriteWholeFile(folder / u"Streets.lox", "index");

  // What another locator has left behind does not become this one's.
  WriteWholeFile(folder / u"Ways.loc.xml", "<left/>");
  // A leftover file does not stop the rename, unlike the folder of the same name above.
  EXPECT_EQ(S_OK, workspace->RenameLocator(u"Streets", u"Ways"));
  WriteWholeFile(folder / u"Roads.loc.xml", "<left/>");
  // Now the locator has no .loc.xml of its own to put over the one left at Roads. The rename has
  // to remove that one, or Roads would end up with another locator's metadata.
  DeleteFile(folder / u"Ways.loc.xml");
  EXPECT_EQ(S_OK, workspace->RenameLocator(u"Ways", u"Roads"));
  EXPECT_EQ("Roads.loc Roads.lox", Files());
}

// The second one asks while the first is being built, as another process would.
TEST_F(FolderTest, OneNameIsGivenOnce) {
  // Both begin as S_OK, so the checks below fail if the hook never runs.
  HRESULT second = S_OK, renamed = S_OK;
  // Added before the hook is set, so this build does not run it.
  ASSERT_EQ(S_OK, Add(workspace.Get(), u"Ways"));
  TestLocator::during_build = [&] {
    // Both requests come through a second workspace on the same folder. They must be refused
    // although Streets is not finished, and STREETS counts as the same name.
    const auto other = LocatorWorkspace::Open(folder / u"");
    second = Add(other.Get(), u"STREETS");
    renamed = other->RenameLocator(u"Ways", u"Streets");
  };
  EXPECT_EQ(S_OK, Add(workspace.Get(), u"Streets"));
  EXPECT_EQ(kLocatorExists, second);
  EXPECT_EQ(kLocatorExists, renamed);
  EXPECT_TRUE(Opens(workspace.Get(), u"Streets") && Opens(workspace.Get(), u"Ways"));
  EXPECT_EQ("Streets.loc Streets.loc.xml Streets.lox Ways.loc Ways.loc.xml Ways.lox", Files());
}

// A finished one is moved into the folder, which asks nobody.
TEST_F(FolderTest, WhatOthersBringDuringABuildStays) {
  constexpr const char* kNames[] = {"Streets.loc", "Streets.loc.xml", "Streets.lox"};
  // Added only to obtain three valid files, which are kept in memory and then taken away again.
  ASSERT_EQ(S_OK, Add(workspace.Get(), u"Streets"));
  const auto text_of = [&](const std::string& name) {
    std::string text;
    EXPECT_TRUE(ReadWholeFile(folder / ToWide(name), &text, kLargestDocument));
    return text;
  };
  std::vector<std::string> brought;
  for (const char* name : kNames) {
    // The extra line end makes each text differ from the file the first build wrote, so the final
    // comparison shows whether a file was written over.
    brought.push_back(text_of(name) + "\n");
    std::filesystem::remove(folder.Native() + "/" + name);
  }
  // The files appear when Add is already building, so a look at the folder beforehand is not
  // enough to notice them.
  TestLocator::during_build = [&] {
    for (size_t i = 0; i < std::size(kNames); ++i) {
      WriteWholeFile(folder / ToWide(kNames[i]), brought[i]);
    }
  };
  EXPECT_EQ(kLocatorExists, Add(workspace.Get(), u"Streets"));
  for (size_t i = 0; i < std::size(kNames); ++i) EXPECT_EQ(brought[i], text_of(kNames[i]));
}

TEST_F(FolderTest, OlderLocatorsKeepTheirFileNames) {
  // A dot parts the owner from the name, as in ann.Roads, but Roads.mxs stays one name because of
  // its ending. Two dots are refused, and then both results are empty.
  const struct {
    const char16_t* text;
    HRESULT result;
    const char16_t *owner, *name;
  } cases[] = {
      {u"Roads", S_OK, u"", u"Roads"},
      {u"ann.Roads", S_OK, u"ann", u"Roads"},
      {u"Roads.mxs", S_OK, u"", u"Roads.mxs"},
      {u"a.b.c", kBadLocatorName, u"", u""},
  };
  for (const auto& each : cases) {
    BString owner, name;
    EXPECT_EQ(each.result, workspace->SplitName(each.text, owner.Out(), name.Out()));
    EXPECT_EQ(owner, each.owner);
    EXPECT_EQ(name, each.name);
  }
}

TEST_F(FolderTest, AStyleIsNotHiddenByALocatorOfItsName) {
  ClassForTest<TestLocator, kGenericLocatorStyleClass> styles;
  ASSERT_EQ(S_OK, workspace->AddLocatorStyle(u"Streets", NewStyle().As<ILocatorStyle>().Get()));
  EXPECT_EQ("Streets.loc.xml Streets.lot", Files());
  WriteWholeFile(folder / u"Streets.loc", "Category = Address\nCLSID = none\n");
  EXPECT_EQ("Streets", List(workspace.Get())) << "styles of a folder are not listed";
  // Drops the calls recorded while the style was added, so that calls[0] belongs to
  // GetLocatorStyle. A call at all shows that the .lot was used, since the .loc names no usable
  // class.
  calls.clear();
  ComPtr<ILocatorStyle> style;
  workspace->GetLocatorStyle(u"Streets", style.Out());
  EXPECT_EQ("SetLocatorWorkspaceName", calls.empty() ? "" : calls[0]);
  // With the .loc gone, DeleteLocator reaches the style of that name and takes its .loc.xml along.
  DeleteFile(folder / u"Streets.loc");
  EXPECT_EQ(S_OK, workspace->DeleteLocator(u"Streets"));
  EXPECT_EQ("", Files());
}

// ---- The default workspace ---------------------------------------------------------------------

TEST_F(FolderTest, NewLocatorsOfTheDefaultWorkspaceLieInTheUsersFolder) {
  InNewProcess([] {
    TempFolder home;
    // Both variables point to one temporary folder, but the two places stay apart below it:
    // Vrel/Locators is the user's and Locators the system's. Just the second is made here, so the
    // first Add has to create the other.
    setenv("XDG_DATA_HOME", home.Native().c_str(), 1);
    setenv("VREL_HOME", home.Native().c_str(), 1);
    CreateFolder(home / u"Locators");
    const String own = home / u"Vrel/Locators/", system = home / u"Locators/";
    const String name = GetUserName() + u".Roads";

    const auto workspace = LocatorWorkspace::Open(u"");
    ASSERT_EQ(S_OK, Add(workspace.Get(), u"Roads"));
    EXPECT_EQ("Roads.loc Roads.loc.xml Roads.lox", FilesIn(own));
    EXPECT_EQ("", FilesIn(system));
    EXPECT_EQ(ToUtf8(name), List(workspace.Get()));
    EXPECT_TRUE(Opens(workspace.Get(), name.c_str()));
    EXPECT_EQ(kLocatorExists, Add(workspace.Get(), u"Roads"));
    BString index;
    EXPECT_EQ(S_OK, workspace->GetIndexTableName(name.c_str(), index.Out()));
    EXPECT_EQ(own + u"Roads.lox", index.Str());
    // The callback stores nothing and reports success, yet the .lox must no longer hold the text
    // that it had before.
    EXPECT_EQ(S_OK, ReplaceLocatorStorage(workspace.Get(), name.c_str(), nullptr,
                                          [](LE::IFileStorage*) { return S_OK; }));
    std::string bytes;
    ReadWholeFile(own + u"Roads.lox", &bytes);
    EXPECT_NE("index", bytes);
    ComPtr<IPropertySet> metadata;
    EXPECT_EQ(S_OK, workspace->GetMetadata(name.c_str(), metadata.Out()));

    // One that came with the installation is found by its bare name, and its files stay there.
    ASSERT_EQ(S_OK, Add(LocatorWorkspace::Open(system).Get(), u"World"));
    EXPECT_THAT(List(workspace.Get()), testing::HasSubstr("World"));
    EXPECT_TRUE(Opens(workspace.Get(), u"World"));
    // A new World would go to the user's folder, where there is no such file. The name still
    // counts as taken because the system folder has it.
    EXPECT_EQ(kLocatorExists, Add(workspace.Get(), u"World"));
    // A rename keeps an entry in its folder: Earth stays in the system's and Ways in the user's.
    EXPECT_EQ(S_OK, workspace->RenameLocator(u"World", u"Earth"));
    EXPECT_EQ("Earth.loc Earth.loc.xml Earth.lox", FilesIn(system));
    EXPECT_EQ(S_OK, workspace->RenameLocator(name.c_str(), u"Ways"));
    EXPECT_EQ("Ways.loc Ways.loc.xml Ways.lox", FilesIn(own));

    // No names of older locators, which only folders have.
    for (const char16_t* old : {u"mxs", u"MX Addresses"}) {
      // In a folder workspace, an ending such as .mxs belongs to the name. Here the part before
      // the dot is the user, so the qualified form has to open what was added under the bare name.
      const String qualified = GetUserName() + u"." + old;
      ASSERT_EQ(S_OK, Add(workspace.Get(), old));
      EXPECT_TRUE(Opens(workspace.Get(), qualified.c_str())) << ToUtf8(ViewOf(old));
      EXPECT_EQ(S_OK, workspace->DeleteLocator(qualified.c_str()));
    }

    // A copy is a new entry, so it goes to the user's folder although Earth lies in the system's,
    // and it is opened with the user's name in front.
    EXPECT_EQ(S_OK, workspace->CopyLocator(u"Earth", u"Copy"));
    EXPECT_TRUE(Opens(workspace.Get(), (GetUserName() + u".Copy").c_str()));
    for (const String& each :
         {GetUserName() + u".Ways", GetUserName() + u".Copy", String(u"Earth")}) {
      EXPECT_EQ(S_OK, workspace->DeleteLocator(each.c_str()));
    }
    EXPECT_EQ("", FilesIn(own) + FilesIn(system));
  });
}

}  // namespace

}  // namespace Vrel
