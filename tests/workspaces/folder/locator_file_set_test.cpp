/*
 * Checks which files LocatorFileSet lists and which one it finds for a name, given three folders.
 * The fixture fills w, u and s with files of meaningless content, since the choice rests on names,
 * extensions and neighbouring files. ListAll and FindNamed follow different rules: a style in w
 * can be found but is not listed, and an entry in u needs the user's name in front to be found.
 */
#include "workspaces/folder/locator_file_set.h"

#include <gmock/gmock.h>

#include "interfaces/workspaces/entries/locator_workspace.h"
#include "platform/core/path.h"
#include "platform/system/files.h"
#include "platform/system/process.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

class LocatorFileSetTest : public testing::Test {
 protected:
  LocatorFileSetTest() {
    for (const char16_t* sub : {u"w", u"u", u"s"}) CreateFolder(folder / sub);
    // Old has both files of an .mxa and .ixa pair, Alone has just one, and Odd has a pair whose
    // extensions are not accepted. Streets.locb and Streets.loc.xml only resemble a locator's
    // file.
    for (const char16_t* file :
         {u"w/Streets.loc", u"w/Streets.locb", u"w/Streets.loc.xml", u"w/Old.mxa", u"w/Old.ixa",
          u"w/Alone.mxa", u"w/Odd.mxz", u"w/Odd.ixz", u"w/Made.lot", u"u/Roads.loc", u"u/Own.lot",
          u"s/Grid.loc", u"s/Grid.lot", u"s/ROADS.loc", u"s/Roads.lot"}) {
      WriteWholeFile(folder / file, "x");
    }
    // A folder must be passed over even if its name ends like a locator's.
    CreateFolder(folder / u"w/Folder.loc");
  }
  // Paths below the test's folder, as "w/Streets.loc".
  std::string Short(const String& path) const {
    return path.empty() ? "-" : ToUtf8(path.substr((folder / u"").size()));
  }
  std::vector<std::string> List(const LocatorFolders& folders, int32_t kind) const {
    std::vector<std::string> found;
    for (const String& path : LocatorFileSet(folders).ListAll(kind)) found.push_back(Short(path));
    return found;
  }

  // Has to stay above the member built from it, because members are initialized in the order of
  // their declaration.
  TempFolder folder;
  const LocatorFolders all{folder / u"w/", folder / u"u/", folder / u"s/"};
};

TEST_F(LocatorFileSetTest, ListsEntriesOnly) {
  EXPECT_THAT(
      List(all, ILocatorWorkspace::kLocators),
      ElementsAre("w/Streets.loc", "w/Old.mxa", "u/Roads.loc", "s/Grid.loc", "s/ROADS.loc"));
  EXPECT_THAT(List(all, ILocatorWorkspace::kStyles),
              ElementsAre("u/Own.lot", "s/Grid.lot", "s/Roads.lot"));
  // The folder s/ stands in two places and still gives its files once. The fixture creates no S/.
  const LocatorFolders twice{folder / u"s/", folder / u"S/", folder / u"s/"};
  EXPECT_THAT(List(twice, ILocatorWorkspace::kLocators), ElementsAre("s/Grid.loc", "s/ROADS.loc"));
}

TEST_F(LocatorFileSetTest, FindsByName) {
  const String own = GetUserName() + u".";
  // Roads without a prefix passes over u/Roads.loc and ends at s/ROADS.loc. With kBoth a .loc goes
  // before a .lot, as Grid shows. A dash means that nothing was found.
  const struct {
    String name;
    int32_t kind;
    const char* file;
  } cases[] = {
      {u"Streets", ILocatorWorkspace::kBoth, "w/Streets.loc"},
      {u"STREETS", ILocatorWorkspace::kLocators, "w/Streets.loc"},
      {u"Roads", ILocatorWorkspace::kLocators, "s/ROADS.loc"},
      {own + u"Roads", ILocatorWorkspace::kLocators, "u/Roads.loc"},
      {own + u"own", ILocatorWorkspace::kBoth, "u/Own.lot"},
      {u"Grid", ILocatorWorkspace::kBoth, "s/Grid.loc"},
      {u"Grid", ILocatorWorkspace::kStyles, "s/Grid.lot"},
      {u"Made", ILocatorWorkspace::kStyles, "w/Made.lot"},
      {u"Old.mxa", ILocatorWorkspace::kBoth, "w/Old.mxa"},
      {u"Alone.mxa", ILocatorWorkspace::kBoth, "-"},
      {u"*", ILocatorWorkspace::kBoth, "-"},
      {u"../s/Grid", ILocatorWorkspace::kBoth, "-"},
      {u"Folder", ILocatorWorkspace::kBoth, "-"},
      {u"", ILocatorWorkspace::kBoth, "-"},
  };
  for (const auto& each : cases) {
    EXPECT_EQ(each.file, Short(LocatorFileSet(all).FindNamed(each.kind, each.name)))
        << ToUtf8(each.name);
  }
  // Where two names differ only in case, the exact spelling decides. This needs a file system that
  // keeps both files.
  WriteWholeFile(folder / u"w/STREETS.loc", "x");
  EXPECT_EQ("w/Streets.loc", Short(LocatorFileSet(all).FindNamed(2, u"Streets")));
  EXPECT_EQ("w/STREETS.loc", Short(LocatorFileSet(all).FindNamed(2, u"STREETS")));
}

}  // namespace

}  // namespace Vrel
