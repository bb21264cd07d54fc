// Locators of the tests' class in a real folder, with the real names and manager.
#ifndef TESTS_WORKSPACES_FOLDER_FOLDER_TEST_H_
#define TESTS_WORKSPACES_FOLDER_FOLDER_TEST_H_

#include "interfaces/workspaces/names/enum_locator.h"
#include "platform/system/temp_folder_path.h"
#include "workspaces/entries/test_store.h"
#include "workspaces/folder/locator_workspace.h"
#include "workspaces/manager/locator_manager.h"
#include "workspaces/names/locator_name.h"
#include "workspaces/names/locator_workspace_name.h"

namespace Vrel {

class FolderTest : public LocatorTest {
 protected:
  static HRESULT Add(ILocatorWorkspace* to, const char16_t* name) {
    return to->AddLocator(name, NewStyle().Get(), nullptr, nullptr, nullptr);
  }
  // True when the locator can be got and the index named after its SafeLocatorName exists as a
  // file. The cast is unchecked, so what the workspace returns must be a TestLocator.
  static bool Opens(ILocatorWorkspace* from, const char16_t* name) {
    ComPtr<ILocator> locator;
    if (Failed(from->GetLocator(name, locator.Out()))) return false;
    const auto* opened = static_cast<TestLocator*>(locator.Get());
    return FileExists(opened->Index(TextOf(opened->properties.Get(), u"SafeLocatorName")));
  }
  // Names of all locators and styles, joined by blanks.
  static std::string List(ILocatorWorkspace* workspace, const char16_t* category = nullptr) {
    ComPtr<IEnumLocatorName> names;
    EXPECT_EQ(S_OK, workspace->GetLocatorNames(ILocatorWorkspace::kBoth, category, names.Out()));
    std::string joined;
    // Any result but S_OK ends the loop, an error as well as the end of the list. Nothing is
    // sorted here, so whoever compares the text relies on the order of the enumerator.
    for (ComPtr<ILocatorName> name; names->Next(name.Out()) == S_OK;) {
      BString text;
      name->GetName(text.Out());
      joined += (joined.empty() ? "" : " ") + ToUtf8(text);
    }
    return joined;
  }

  // Members are made in this order and destroyed in the reverse one: these three exist before the
  // workspace is opened and until it is gone.
  ClassForTest<LocatorName, kLocatorNameClass> names_;
  ClassForTest<LocatorWorkspaceName, kLocatorWorkspaceNameClass> workspace_names_;
  ClassForTest<LocatorManager, kLocatorManagerClass> managers_;
  ComPtr<LocatorWorkspace> workspace = LocatorWorkspace::Open(folder / u"");
};

}  // namespace Vrel

#endif  // TESTS_WORKSPACES_FOLDER_FOLDER_TEST_H_
