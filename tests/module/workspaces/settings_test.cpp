/*
 * Checks where the folder of the locators is found, which build versions are accepted and which
 * releases count as older than 9.2. The folder tests change environment variables and registry
 * keys, so each runs in a new process with a temporary folder for the user's data. Their steps
 * build on each other: folders and keys made early decide the later answers.
 */
#include "module/workspaces/settings.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "interfaces/locators/locator_metadata.h"
#include "new_process.h"
#include "platform/com/com_object.h"
#include "platform/core/path.h"
#include "platform/core/values.h"
#include "platform/system/files.h"
#include "platform/system/privacy.h"
#include "platform/system/registry.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

TEST(Settings, LocatorFolder) {
  InNewProcess([] {
    TempFolder temp;
    setenv("XDG_DATA_HOME", temp.Native().c_str(), 1);
    setenv("VREL_HOME", temp.Native().c_str(), 1);
    // The language decides which subfolder is looked for further down.
    setenv("LC_ALL", "de_DE.UTF-8", 1);
    EXPECT_EQ(GetDefaultLocatorFolder(false), temp / u"Vrel/Locators/");
    // Asking for the user's folder has created it.
    EXPECT_TRUE(FolderExists(temp / u"Vrel/Locators/"));
    // No folder beside the library: that of the installation is given, there or not.
    EXPECT_EQ(GetDefaultLocatorFolder(true), temp / u"Locators/");

    HKEY key = 0;
    ASSERT_EQ(RegCreateKeyEx(HKEY_CURRENT_USER,
                             u"Software\\Vrel\\Vrel10.8\\Kovrantel\\Locator\\Settings", &key),
              0u);
    RegWriteText(key, u"LocatorDirectory", temp / u"own");
    EXPECT_EQ(GetLocatorFolderPath(false), temp / u"own/");
    // As soon as a subfolder for the language exists it is preferred, and own/ becomes own/de/.
    ASSERT_TRUE(CreateFolder(temp / u"own/de"));
    EXPECT_EQ(GetLocatorFolderPath(false), temp / u"own/de/");
    {
      const OnBehalfOf colleague({{"/his.loc", 7, 7}});
      EXPECT_EQ(GetLocatorFolderPath(false), temp / u"own/de/");
      colleague.Check(S_OK);  // or his locator would be refused
    }
    // A folder whose parent is missing is passed over, and the answer is the installation's
    // folder, not the user's Vrel/Locators/ from the start.
    RegWriteText(key, u"LocatorDirectory", temp / u"no/parent");
    EXPECT_EQ(GetDefaultLocatorFolder(false), temp / u"Locators/");
  });
}

// Each of several installations side by side has settings of its own.
TEST(Settings, LocatorFolderOfThisInstallation) {
  InNewProcess([] {
    TempFolder temp;
    setenv("XDG_DATA_HOME", temp.Native().c_str(), 1);
    setenv("VREL_INSTALLATION", "Second 2", 1);
    // Both keys get a value, so reading the common one would give other/ and not just a default.
    // The blank of "Second 2" is dropped in the key.
    for (const auto& [installation, name] : {std::pair(u"", u"other"), {u"Second2\\", u"own"}}) {
      const String path =
          Format(u"Software\\Vrel\\%sVrel10.8\\Kovrantel\\Locator\\Settings", installation);
      HKEY key;
      ASSERT_EQ(RegCreateKeyEx(HKEY_CURRENT_USER, path.c_str(), &key), 0u);
      RegWriteText(key, u"LocatorDirectory", temp / name);
    }
    EXPECT_EQ(GetDefaultLocatorFolder(false), temp / u"own/");
    EXPECT_EQ(GetDefaultLocatorFolder(true), temp / u"own/");  // the machine has none
  });
}

TEST(Settings, BuildVersions) {
  struct Row {
    const char16_t* text;
    bool accepted;
  };
  const Row rows[] = {
      {u"", true},          {u"10", true},         {u"10.8", true},     {u"10.8.0.0", true},
      {u"10.8.0.1", false}, {u"10.8.1", false},    {u"10.9", false},    {u"10.0-10.8", true},
      {u"-10.7", false},    {u"-10.8", true},      {u"10.9-11", false}, {u"9-10-11", false},
      {u"10.8-", false},    {u"1.2.3.4.5", false},
  };
  for (const Row& row : rows) EXPECT_EQ(CheckBuildVersion(row.text), row.accepted);
  EXPECT_TRUE(CheckBuildVersion(u"10.3", {10, 2, 0}));
  EXPECT_FALSE(CheckBuildVersion(u"10.3", {9, 9, 0}));
}

TEST(Settings, OldReleases) {
  class OldLocator final : public ComObject<IVrelLocatorReleaseInfo> {
   public:
    // Keeps only the pointer, which is enough for the literals in the table.
    explicit OldLocator(const char16_t* text) : text_(text) {}
    HRESULT GetVersion(BSTR* out) override { return HandOut(text_, out); }

   private:
    const char16_t* text_;
  };
  // The parts are compared as numbers, since as a text 10.0 would sort before 9.2. A bare 9 is
  // older than 9.2, and an empty version counts as old, as does a missing locator.
  const std::pair<const char16_t*, bool> rows[] = {
      {u"9.1", true}, {u"9.2", false}, {u"9", true}, {u"10.0", false}, {u"", true}, {u"8.9", true}};
  for (auto [text, old] : rows) {
    EXPECT_EQ(IsReleaseOlderThan92(MakeObject<OldLocator>(text).Get()), old) << ToUtf8(text);
  }
  EXPECT_TRUE(IsReleaseOlderThan92(nullptr));
}

}  // namespace

}  // namespace Vrel
