#include "workspaces/manager/locator_manager.h"

#include "platform/progress/progress.h"
#include "workspaces/folder/folder_test.h"

namespace Vrel {

namespace {

class ManagerTest : public FolderTest {
 protected:
  ManagerTest() { EXPECT_EQ(S_OK, Add(workspace.Get(), u"Streets")); }

  HRESULT Copy(const char16_t* name, ILocatorWorkspace* target, VARIANT_BOOL* move) {
    ComPtr<ILocatorName> source;
    EXPECT_EQ(S_OK, workspace->GetLocatorName(name, source.Out()));
    return manager->CopyLocator(source.Get(), target, move, nullptr, nullptr);
  }

  const ComPtr<LocatorManager> manager = MakeObject<LocatorManager>();
};

TEST_F(ManagerTest, WorkspacesByPath) {
  CreateFolder(folder / u"town");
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
  EXPECT_EQ("Streets Streets Copy Streets Copy 2", List(workspace.Get()));
  EXPECT_TRUE(Opens(workspace.Get(), u"Streets Copy 2"));

  TempFolder other;
  const auto target = LocatorWorkspace::Open(other / u"");
  move = VARIANT_TRUE;
  EXPECT_EQ(S_OK, Copy(u"Streets", target.Get(), &move));
  EXPECT_TRUE(move);
  EXPECT_EQ("Streets Copy Streets Copy 2", List(workspace.Get()));
  EXPECT_TRUE(Opens(target.Get(), u"Streets"));

  failing_call = "OnDelete";
  EXPECT_EQ(S_OK, Copy(u"Streets Copy", target.Get(), &move));
  EXPECT_FALSE(move) << "it could not be removed";
  EXPECT_TRUE(Opens(workspace.Get(), u"Streets Copy"));
}

TEST_F(ManagerTest, CopiesTellTheirProgress) {
  class Bar final : public ComObject<IStepProgressor> {
   public:
    HRESULT PutMessage(const char16_t* text) override { return Note("message", text); }
    HRESULT Show() override { return Note("show"); }
    HRESULT Hide() override { return Note("hide"); }
    HRESULT Step() override { return S_OK; }
    HRESULT PutMinimum(int32_t) override { return S_OK; }
    HRESULT PutMaximum(int32_t) override { return S_OK; }
    HRESULT PutStepValue(int32_t) override { return S_OK; }
    HRESULT PutPosition(int32_t) override { return S_OK; }
  };
  ComPtr<ILocatorName> source;
  workspace->GetLocatorName(u"Streets", source.Out());
  VARIANT_BOOL move = VARIANT_FALSE;
  calls.clear();
  EXPECT_EQ(S_OK, manager->CopyLocatorWithProgress(source.Get(), workspace.Get(), &move, nullptr,
                                                   MakeObject<Bar>().Get()));
  EXPECT_EQ("message Copying address locator 'Streets'...", calls[1]);
  EXPECT_EQ("hide", calls.back());
}

}  // namespace

}  // namespace Vrel
