/*
 * Checks how the manager finds locator workspaces and how it copies or moves locators between
 * them. The fixture stores the locator Streets in its folder, and Copy looks up a name there and
 * hands it to the manager. The move flag goes both ways: it asks for the original to be removed,
 * and afterwards tells whether that happened. Further tests cover the paths that a moved locator
 * keeps to its index or participants, and the progress that is shown.
 */
#include "workspaces/manager/locator_manager.h"

#include "new_process.h"
#include "platform/progress/host_tracker.h"
#include "workspaces/manager/test_composite.h"

namespace Vrel {

namespace {

class ManagerTest : public FolderTest {
 protected:
  ManagerTest() { EXPECT_EQ(S_OK, Add(workspace.Get(), u"Streets")); }

  // The caller reads the flag again afterwards, so it is passed on as a pointer.
  HRESULT Copy(const char16_t* name, ILocatorWorkspace* target, VARIANT_BOOL* move) {
    ComPtr<ILocatorName> source;
    EXPECT_EQ(S_OK, workspace->GetLocatorName(name, source.Out()));
    return manager->CopyLocator(source.Get(), target, move, nullptr, nullptr);
  }

  const ComPtr<LocatorManager> manager = MakeObject<LocatorManager>();
};

TEST_F(ManagerTest, WorkspacesByPath) {
  CreateFolder(folder / u"town");
  // An empty path is accepted, while a missing folder and the file of a locator are not.
  const struct {
    String path;
    HRESULT result;
  } cases[] = {{folder / u"town", S_OK},
               {u"", S_OK},
               {folder / u"none", E_FAIL},
               {folder / u"Streets.loc", E_FAIL}};
  for (const auto& each : cases) {
    ComPtr<ILocatorWorkspace> found;
    EXPECT_EQ(each.result, manager->GetLocatorWorkspaceFromPath(each.path.c_str(), found.Out()));
    // The pointer is set exactly when the call succeeds.
    EXPECT_EQ(each.result == S_OK, bool(found));
  }
  ComPtr<IWorkspace> files;
  ComPtr<ILocatorWorkspace> found;
  CreateObject<IWorkspaceFactory>(kFolderWorkspaceFactoryClass)
      ->OpenFromPath((folder / u"").c_str(), 0, files.Out());
  ASSERT_EQ(S_OK, manager->GetLocatorWorkspace(files.Get(), found.Out()));
  EXPECT_EQ("Streets", List(found.Get()));
}

TEST_F(ManagerTest, CopiesGetNamesOfTheirOwn) {
  VARIANT_BOOL move = VARIANT_FALSE;
  EXPECT_EQ(S_OK, Copy(u"Streets", workspace.Get(), &move));
  EXPECT_EQ(S_OK, Copy(u"Streets", workspace.Get(), &move));
  // A taken name gets " Copy", and the next copy counts on from 2.
  EXPECT_EQ("Streets Streets Copy Streets Copy 2", List(workspace.Get()));
  EXPECT_TRUE(Opens(workspace.Get(), u"Streets Copy 2"));
  // One that cannot be read keeps its name as well.
  WriteWholeFile(folder / u"Streets Copy 3.loc", "damaged");
  EXPECT_EQ(S_OK, Copy(u"Streets", workspace.Get(), &move));
  // Deleting it proves the name: number 3 was taken by the damaged file, so the copy became number
  // 4.
  EXPECT_EQ(S_OK, workspace->DeleteLocator(u"Streets Copy 4"));

  TempFolder other;
  const auto target = LocatorWorkspace::Open(other / u"");
  // The name is free in the other folder, so the locator keeps it, and the original disappears.
  // The damaged file does not show up in the list below.
  move = VARIANT_TRUE;
  EXPECT_EQ(S_OK, Copy(u"Streets", target.Get(), &move));
  EXPECT_TRUE(move);
  EXPECT_EQ("Streets Copy Streets Copy 2", List(workspace.Get()));
  EXPECT_TRUE(Opens(target.Get(), u"Streets"));

  // From here on the removal fails. The copy itself still counts as a success, and the cleared
  // flag is the sign that the original is left.
  failing_call = "OnDelete";
  EXPECT_EQ(S_OK, Copy(u"Streets Copy", target.Get(), &move));
  EXPECT_FALSE(move) << "it could not be removed";
  EXPECT_TRUE(Opens(workspace.Get(), u"Streets Copy"));
}

TEST_F(ManagerTest, AnIndexOfTheReferenceDataStaysWhereItIs) {
  // The index is given relative to the folder of the locator. After the move the same text would
  // lead into the new folder, so the full path of the old place must be written instead.
  WriteWholeFile(folder / u"Old.loc",
                 "Category = Address\nRD.IndexFileName = data\\streets.aig\nCLSID = " +
                     ToUtf8(GuidToText(kTestLocatorClass)));
  TempFolder other;
  const auto target = LocatorWorkspace::Open(other / u"");
  VARIANT_BOOL move = VARIANT_TRUE;
  ComPtr<ILocator> moved;
  EXPECT_EQ(S_OK, Copy(u"Old", target.Get(), &move));
  EXPECT_TRUE(move);
  ASSERT_EQ(S_OK, target->GetLocator(u"Old", moved.Out()));
  EXPECT_EQ(folder / u"data/streets.aig",
            TextOf(static_cast<TestLocator*>(moved.Get())->properties.Get(), u"RD.IndexFileName"));
}

TEST(OlderLocators, KeepTheIndexThatTheirCopiesRead) {
  InNewProcess([] {
    ClassForTest<TestLocator, kTestLocatorClass> locators;
    ClassForTest<LocatorName, kLocatorNameClass> names;
    ClassForTest<LocatorWorkspaceName, kLocatorWorkspaceNameClass> workspace_names;
    ClassForTest<LocatorManager, kLocatorManagerClass> managers;
    TempFolder home, other;
    // Changes the environment, which is why the test runs in a process of its own.
    setenv("VREL_HOME", home.Native().c_str(), 1);
    CreateFolder(home / u"Locators");
    WriteWholeFile(home / u"Locators/Generic.kds",
                   "Category = Address\nCLSID = " + ToUtf8(GuidToText(kTestLocatorClass)));
    WriteWholeFile(home / u"Old.ixs", "index");
    // The sections refer to each other by number: the table in section 3 lists its field as 4, its
    // index as 5 and its query as 6.
    WriteWholeFile(home / u"Old.mxs",
                   "V3.1\n(ODB.1\n)\n(MSrc.2\n)\n(MTab.3\nName:Lanes\nStanRules:a\nMatchRules:b\n"
                   "MFieldList:4\nMIndexList:5\nMQueryList:6\n)\n(MField.4\nFieldName:N\n)\n"
                   "(MIndex.5\nIndexName:I\nIndexType:1\n)\n(MQuery.6\nQuery:q\n)\n");
    ComPtr<ILocatorName> old;
    VARIANT_BOOL move = VARIANT_TRUE;
    ASSERT_EQ(S_OK, LocatorWorkspace::Open(home / u"")->GetLocatorName(u"Old.mxs", old.Out()));
    EXPECT_EQ(S_OK,
              MakeObject<LocatorManager>()->CopyLocator(
                  old.Get(), LocatorWorkspace::Open(other / u"").Get(), &move, nullptr, nullptr));
    // A move was asked for, but the old index is still needed by the copy, so the original stays
    // and the flag is cleared. The copy of "Old.mxs" is stored as "Old_mxs.loc".
    EXPECT_FALSE(move);
    EXPECT_TRUE(FileExists(home / u"Old.ixs") && FileExists(other / u"Old_mxs.loc"));
  });
}

// Participants that a composite names by the way from its own folder.
class MovedCompositeTest : public CompositeTest {};
TEST_F(MovedCompositeTest, FindsItsParticipants) {
  for (const char16_t* name : {u"town", u"town/data", u"town/new"}) CreateFolder(folder / name);
  ASSERT_EQ(S_OK, Add(LocatorWorkspace::Open(folder / u"town/data").Get(), u"Streets"));
  const auto old_place = LocatorWorkspace::Open(folder / u"town");
  const auto new_place = LocatorWorkspace::Open(folder / u"town/new");
  // A composite without the setting behaves like one that has it switched off.
  const struct {
    const char16_t* name;
    const char* settings;
    bool goes_with_its_folder;  // and the participants'
  } cases[] = {{u"Relative", "UseRelativePaths = True\n", true},
               {u"Fixed", "UseRelativePaths = False\n", false},
               {u"Silent", "", false}};
  for (const auto& each : cases) {
    WriteComposite(folder / u"town", each.name, {{u"Streets", u"data"}}, each.settings);
    VARIANT_BOOL move = VARIANT_TRUE;
    // The composite goes one folder deeper while its participants stay in town/data, so a relative
    // way has to be adapted to the new place.
    EXPECT_EQ(S_OK, manager->CopyLocator(NameIn(old_place.Get(), each.name).Get(), new_place.Get(),
                                         &move, nullptr, nullptr));
    EXPECT_TRUE(move);
    EXPECT_EQ("Streets", Participants(folder / u"town/new", each.name));
  }
  // Now composites and participants move together. A relative way still holds, while a full path
  // names a folder that is gone, which shows as "Streets?".
  std::filesystem::rename(NativePath(folder / u"town"), NativePath(folder / u"city"));
  for (const auto& each : cases) {
    EXPECT_EQ(each.goes_with_its_folder ? "Streets" : "Streets?",
              Participants(folder / u"city/new", each.name));
  }
}

TEST_F(ManagerTest, CopiesTellTheirProgress) {
  ComPtr<ILocatorName> source;
  workspace->GetLocatorName(u"Streets", source.Out());
  VARIANT_BOOL move = VARIANT_FALSE;
  // The index used below counts from here, so notes of earlier calls have to go first.
  calls.clear();
  const auto bar = MakeObject<HostProgress>([](const ProgressState& now) {
    Note(now.is_shown ? "shown:" : "hidden:", now.message.c_str());
  });
  EXPECT_EQ(S_OK, manager->CopyLocatorWithProgress(source.Get(), workspace.Get(), &move, nullptr,
                                                   bar.Get()));
  EXPECT_EQ("shown: Copying address locator 'Streets'...", calls[2]);
  // The bar must end up hidden and without a message.
  EXPECT_EQ("hidden: ", calls.back());
}

}  // namespace

}  // namespace Vrel
