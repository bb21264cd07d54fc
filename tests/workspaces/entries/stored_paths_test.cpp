/*
 * Checks which places CheckStoredPaths lets a locator file name, depending on who owns the file.
 * It builds a shared folder that everyone can read and a home that only root can enter, then tries
 * one property at a time. Each case runs with the locator file owned by root, who runs the test,
 * and by another user. The first must always pass, the second only where the place is not in the
 * closed home.
 */
#include "workspaces/entries/stored_paths.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "module/values/properties.h"
#include "new_process.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"
#include "platform/data/workspace.h"
#include "platform/system/files.h"
#include "platform/system/process.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

// A colleague's locator names what only the user can read, in each way in which locators name anything.
TEST(StoredPaths, LeadNobodyIntoAClosedFolder) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  // The environment, the working folder and the user's data folder are changed for the whole
  // process, so this runs in one of its own.
  InNewProcess([] {
    const TempFolder folder;
    const String home = folder / u"home", by = folder / u"by.loc", shared = folder / u"";
    const String own = JoinPath(home, u"Vrel/Locators/Mine.loc");
    // Makes the closed home the place of the user's own locators, where Mine.loc lies.
    setenv("XDG_DATA_HOME", ToUtf8(home).c_str(), 1);
    std::filesystem::create_directories(ToUtf8(JoinPath(home, u"Vrel/Locators")));
    ASSERT_EQ(S_OK, CreateWorkspaceFile(JoinPath(home, u"own.gpkg").c_str()));
    ASSERT_TRUE(WriteWholeFile(own, "") && WriteWholeFile(by, ""));
    ASSERT_EQ(0, chmod(folder.Native().c_str(), 0755));
    ASSERT_EQ(0, chmod(ToUtf8(home).c_str(), 0700));
    std::filesystem::current_path(ToUtf8(home));  // where the user works

    // The same "own.gpkg" is open after the first prefix, which looks beside the locator, and
    // closed after the second, where the working folder counts.
    const String file = u"ProgID = vrelTassvirn.FileWorkspaceFactory.1; ",
                 server = u"ProgID = vrelPlenvor.RulWorkspaceFactory.1; ";
    for (const auto& [name, value, is_open] :
         std::initializer_list<std::tuple<const char16_t*, String, bool>>{
             {u"RD.WorkspaceString", file + u"Path = home/own.gpkg", false},
             {u"RD.WorkspaceString", file + u"Path = own.gpkg", true},  // beside the locator
             {u"RD.WorkspaceString", file + u"Conn = (DATABASE=home/own.gpkg)", false},
             {u"PlacenameAlias.WorkspaceString", server + u"Conn = (DATABASE=own.gpkg)", false},
             {u"CL.A.LocWks", u"Type=Local;Path=\"home\"", false},
             {u"CL.A.LocWks", u"home", false},
             {u"CL.A.LocWks", u"Type=Database;Wks=(" + file + u"Path = home/own.gpkg)", false},
             {u"CL.A.LocWks", u"Type=Database;Wks=(" + server + u"Conn = (DATABASE=own.gpkg))",
              false},
             {u"CL.A.LocWks", u"Type=Local;Path=\"\"", false},
             {u"CL.Installed.LocWks", u"Type=Local;Path=\"\"", true},
             {u"CL.A.ConfigPath", home, false},
             {u"CL.A.ConfigPath", home + String(1, u'\0'), false},
             {u"CL.A.LocWk\u017F", home, false},  // the letter S to a property set
             {u"RD.IndexFileName", u"home/own.gpkg", false},
             // One place to one kind of locators, and another to the next.
             {u"RD.WorkspaceString",
              u"Type=Local;Path=\"x;" + file + u"Conn = (DATABASE=home/own.gpkg);y=\"", false},
             {u"CL.A.LocWks", u"Type=Local=/../home/;Path=x/..", false},
             {u"BrokerDataFolder", home, false},
             {u"HotFix.FeatureService", u"own.gpkg", false}}) {
      const ComPtr<IPropertySet> properties = NewPropertySet();
      // A is named after the user's own locator, quotes included, and Installed after some other.
      // That is why an empty local path is refused for A and allowed for Installed.
      properties->SetProperty(u"CL.A.Name", Variant(u"\"" + GetUserName() + u".Mine\""));
      properties->SetProperty(u"CL.Installed.Name", Variant(u"Other"));
      // Comes last and adds the one property under test to the two names.
      properties->SetProperty(name, Variant(value));
      // 0 is the user running the test; 65534 stands for the colleague.
      for (const uid_t owner : {0, 65534}) {
        ASSERT_EQ(0, chown(ToUtf8(by).c_str(), owner, 0));
        EXPECT_EQ(is_open || owner == 0 ? S_OK : E_ACCESSDENIED,
                  StatusOf([&] { CheckStoredPaths(properties.Get(), shared, by); }))
            << ToUtf8(name) << " = " << ToUtf8(value);
      }
    }
  });
}

}  // namespace

}  // namespace Vrel
