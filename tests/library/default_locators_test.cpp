// The list of locators that the installation brings for new maps: empty, with an example that works.
#include <gmock/gmock.h>

#include "interfaces/locators/locator_display_name.h"
#include "interfaces/workspaces/manager/locator_manager.h"
#include "interfaces/workspaces/manager/locator_manager_impl.h"
#include "interfaces/workspaces/names/enum_locator.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "library/loaded_library.h"
#include "new_process.h"
#include "paths.h"
#include "platform/core/create.h"
#include "platform/core/values.h"
#include "platform/system/files.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

// Changes the first occurrence only. When the old text is not found, the assertion leaves this
// function alone: the failure is recorded, the text stays as it was and the caller goes on.
void Replace(const std::string& old, const std::string& with, std::string* text) {
  const size_t at = text->find(old);
  ASSERT_NE(at, text->npos) << old;
  text->replace(at, old.size(), with);
}

StringArray ShownNames() {
  StringArray shown;
  ComPtr<IEnumLocatorName> names;
  // An EXPECT, since the ASSERT macros return without a value and cannot stand in a function that
  // returns one. The loop therefore tests the pointer too, and a failed call gives an empty list.
  EXPECT_EQ(S_OK, CreateObject<ILocatorManager>(kLocatorManagerClass)
                      .As<ILocatorManagerImpl>()
                      ->GetDefaultLocatorNames(names.Out()));
  for (ComPtr<ILocatorName> name; names && names->Next(name.Out()) == S_OK;) {
    BString text;
    name.As<ILocatorDisplayName>()->GetDisplayName(text.Out());
    shown.push_back(text.Str());
  }
  return shown;
}

TEST(DefaultLocators, TheShippedListHasAnExampleThatWorks) {
  InNewProcess([] {
    const TempFolder home;
    // Set before the library is loaded, so that whatever it reads from the environment already
    // points to the temporary folder.
    setenv("XDG_DATA_HOME", home.Native().c_str(), 1);
    setenv("VREL_HOME", home.Native().c_str(), 1);
    const LoadedLibrary library(VREL_LIBRARY);
    const String list = home / u"Locators/DefaultLocators.xml";
    std::string text;
    ASSERT_TRUE(ReadWholeFile(u"" VREL_SHIPPED_STYLES "/DefaultLocators.xml", &text));
    std::filesystem::create_directory(home.Native() + "/Locators");
    ASSERT_TRUE(WriteWholeFile(list, text));
    EXPECT_THAT(ShownNames(), testing::IsEmpty());

    WriteWholeFile(home / u"Town.loc",
                   "Category = Address\nCLSID = {85C5AFF4-4C67-4CE1-A3D6-2A64DAA9EF7F}\nUICLSID =\n"
                   "ServerConnectionURL = http://127.0.0.1/\nServerCredential =\n"
                   "FindServiceName = find.xml\n");
    // Takes the example out of its XML comment. The comment is closed early, after its
    // explanation, and the old closing mark behind the element is dropped, as it would now be
    // stray text. Last, the example's folder becomes the temporary one, where Town.loc lies.
    Replace("left out.\n", "left out. -->\n", &text);
    Replace("</locator_ref>\n  -->", "</locator_ref>", &text);
    Replace("/data/locators", home.Native(), &text);
    ASSERT_TRUE(WriteWholeFile(list, text));
    EXPECT_THAT(ShownNames(), testing::ElementsAre(u"Addresses in our town"));
  });
}

}  // namespace

}  // namespace Vrel
