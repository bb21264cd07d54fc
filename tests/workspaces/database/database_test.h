// Databases of both kinds with locators of the tests' class, whose index is a table.
#ifndef TESTS_WORKSPACES_DATABASE_DATABASE_TEST_H_
#define TESTS_WORKSPACES_DATABASE_DATABASE_TEST_H_

#include "workspaces/folder/folder_test.h"

namespace Vrel {

// Gives each test a database file in its folder, opens it through the factory that the test names
// and lets the LocatorManager make a locator workspace of the result. Open can be called again
// within a test, for the same file and another user. Opened and MessageOfThread turn a list of
// locators and the thread's error into plain strings that are compared in one line.
class DatabaseTest : public FolderTest {
 protected:
  // The member file has its value by now, as members are initialised before the body of the
  // constructor runs.
  DatabaseTest() { CreateWorkspaceFile(file.c_str()); }

  ComPtr<IWorkspace> Open(const GUID& factory, const char16_t* user = u"ann") {
    const auto properties = NewPropertySet();
    properties->SetProperty(u"DATABASE", Variant(file));
    properties->SetProperty(u"USER", Variant(user));
    ComPtr<IWorkspace> opened;
    EXPECT_EQ(S_OK, CreateObject<IWorkspaceFactory>(factory)->OpenFromProperties(properties.Get(),
                                                                                 0, opened.Out()));
    return opened;
  }
  ComPtr<ILocatorWorkspace> LocatorsOf(const ComPtr<IWorkspace>& database) {
    ComPtr<ILocatorWorkspace> locators;
    EXPECT_EQ(S_OK, manager->GetLocatorWorkspace(database.Get(), locators.Out()));
    return locators;
  }
  // Names of the opened locators, joined by blanks.
  static std::string Opened(const ComPtr<ILocatorWorkspace>& from, int32_t kind,
                            const char16_t* category = nullptr) {
    ComPtr<IEnumLocator> locators;
    EXPECT_EQ(S_OK, from->GetLocators(kind, category, locators.Out()));
    std::string joined;
    // A null list ends the loop at once, so a failed GetLocators gives an empty string besides the
    // failed check.
    for (ComPtr<ILocator> locator; locators && locators->Next(locator.Out()) == S_OK;) {
      BString name;
      locator->GetName(name.Out());
      joined += (joined.empty() ? "" : " ") + ToUtf8(name);
    }
    return joined;
  }
  static String MessageOfThread() {
    ComPtr<IErrorInfo> info;
    BString text;
    GetErrorInfo(info.Out());
    // Without an error on the thread the result is an empty string.
    if (info) info->GetDescription(text.Out());
    return text.Str();
  }
  static constexpr char16_t kNotHere[] =
      u"Working with locators in geodatabases is no longer supported.";

  const String file = folder / u"town.gdb";
  const ComPtr<LocatorManager> manager = MakeObject<LocatorManager>();
  ClassForTest<TestLocator, kGenericLocatorStyleClass> styles_;
};

}  // namespace Vrel

#endif  // TESTS_WORKSPACES_DATABASE_DATABASE_TEST_H_
