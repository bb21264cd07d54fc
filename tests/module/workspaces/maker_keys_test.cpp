/*
 * Checks how registry paths below SOFTWARE\Vrel get a segment for the running installation, and
 * how a search among the machine's keys falls back on the user's. The installation is read from an
 * environment variable, so whatever sets it runs in a process of its own and leaves the other
 * tests alone.
 */
#include "module/workspaces/maker_keys.h"

#include <gtest/gtest.h>

#include "new_process.h"
#include "platform/system/errors.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

TEST(MakerKeys, BelongToTheRunningInstallation) {
  InNewProcess([] {
    setenv("VREL_INSTALLATION", "Install 2", 1);
    const String long_name(500, u'x');
    // The blank in the name falls away, giving the segment Install2 after Vrel. Whole segments are
    // compared in any case: Install22 is still mapped, INSTALL2 counts as mapped already, and
    // Vrelton is another maker. An empty second text stands for a refusal, which hands back the
    // path unchanged.
    const struct {
      String path, mapped;
    } cases[] = {
        {u"SOFTWARE\\Vrel\\Geocoding", u"SOFTWARE\\Vrel\\Install2\\Geocoding"},
        {u"\\software\\VREL", u"\\software\\VREL\\Install2"},
        {u"SOFTWARE\\Vrel\\Install22", u"SOFTWARE\\Vrel\\Install2\\Install22"},
        {u"SOFTWARE\\Vrel\\" + long_name, u"SOFTWARE\\Vrel\\Install2\\" + long_name},
        {u"SOFTWARE\\Vrel\\INSTALL2\\Geocoding", u""},
        {u"SOFTWARE\\Vrel\\Install2", u""},
        {u"SOFTWARE\\Vrelton\\Geocoding", u""},
        {u"CLSID\\SOFTWARE\\Vrel", u""},
        {u"", u""},
    };
    for (const auto& [path, mapped] : cases) {
      String out;
      EXPECT_EQ(MapMakerRegistryPath(path, &out), !mapped.empty()) << ToUtf8(path);
      EXPECT_EQ(ToUtf8(out), ToUtf8(mapped.empty() ? path : mapped));
    }
  });
  String path;
  EXPECT_FALSE(MapMakerRegistryPath(u"SOFTWARE\\Vrel\\Geocoding", &path)) << "a single one";
  EXPECT_EQ(path, u"SOFTWARE\\Vrel\\Geocoding");
}

TEST(MakerKeys, OfTheUserServeWhereTheMachineHasNone) {
  InNewProcess([] {
    const TempFolder folder;
    setenv("VREL_INSTALLATION", "Install2", 1);
    setenv("XDG_DATA_HOME", folder.Native().c_str(), 1);
    const std::u16string_view ours = u"SOFTWARE\\Vrel\\Tree", foreign = u"SOFTWARE\\Other";
    HKEY key, made;
    ASSERT_EQ(RegCreateMappedKey(HKEY_CURRENT_USER, ours, &made), 0u);
    ASSERT_EQ(RegCreateMappedKey(HKEY_CURRENT_USER, foreign, &key), 0u);
    EXPECT_EQ(RegOpenMakerKey(HKEY_LOCAL_MACHINE, ours, &key), 0u);
    // It is the very key made for the user. The fallback covers neither foreign paths nor other
    // roots.
    EXPECT_EQ(key, made);
    EXPECT_EQ(RegOpenKeyEx(HKEY_CURRENT_USER, u"SOFTWARE\\Vrel\\Install2\\Tree", &key), 0u);
    EXPECT_EQ(RegOpenMakerKey(HKEY_LOCAL_MACHINE, foreign, &key), kErrorNotFound);
    EXPECT_EQ(RegOpenMakerKey(HKEY_CLASSES_ROOT, ours, &key), kErrorNotFound);

    // Several levels and siblings, so that the deletion has to clear a whole tree.
    for (const char16_t* below : {u"a\\b\\c", u"a\\d", u"e"}) {
      EXPECT_EQ(RegCreateKeyEx(made, below, &key), 0u);
    }
    EXPECT_FALSE(RegDeleteKeyTree(HKEY_LOCAL_MACHINE, foreign));
    // Deletes the user's tree although the machine was named; the foreign key stays.
    EXPECT_TRUE(RegDeleteKeyTree(HKEY_LOCAL_MACHINE, ours));
    EXPECT_EQ(RegOpenMakerKey(HKEY_CURRENT_USER, ours, &key), kErrorNotFound);
    EXPECT_EQ(RegOpenMakerKey(HKEY_CURRENT_USER, foreign, &key), 0u);
  });
}

}  // namespace

}  // namespace Vrel
