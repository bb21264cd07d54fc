/*
 * Checks where the program finds its folders, its locale and its messages, with and without the
 * environment variables that steer them. Because the tests change the environment, the umask or
 * even the root folder, they run in processes of their own, and the strongest changes in a further
 * child. Message lookups use the built-in texts first, then a translation file written next to
 * this program for the duration of one test.
 */
#include "platform/core/installation.h"

#include <sys/stat.h>
#include <unicode/ucol.h>
#include <unistd.h>

#include <fstream>

#include "in_child.h"
#include "new_process.h"
#include "platform/core/messages.h"
#include "platform/core/path.h"
#include "platform/system/privacy.h"
#include "platform/system/process.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

TEST(Installation, FromTheEnvironment) {
  InNewProcess([] {
    TempFolder scratch;
    setenv("VREL_HOME", scratch.Native().c_str(), 1);
    // This one ends in a separator and VREL_HOME does not; both folders must come back with
    // exactly one.
    setenv("TMPDIR", (scratch.Native() + "/").c_str(), 1);
    setenv("XDG_DATA_HOME", (scratch.Native() + "/a/b").c_str(), 1);
    setenv("VREL_INSTALLATION", "Tolvane  10.8", 1);
    // Nothing is masked out, so the narrow permissions checked below must come from the mode the
    // code itself sets.
    umask(0);
    const OnBehalfOf colleague({{"/his.loc", 7, 7}});  // who may not read them, and asks first
    EXPECT_EQ(VrelSxS::GetCurrentInstallDir(), scratch / u"");
    EXPECT_EQ(VrelOSDir::GetTempPathW(), scratch / u"");
    EXPECT_EQ(VrelOSDir::GetAppDataRoamingDir(), scratch / u"a/b/");
    // The test creates none of these, so the calls above did, parents included, and each must be
    // closed to others.
    for (const char* folder : {"/a", "/a/b", "/a/b/Vrel"}) {
      EXPECT_EQ(std::filesystem::status(scratch.Native() + folder).permissions(),
                std::filesystem::perms::owner_all);
    }
    String first, second;
    VrelSxS::GetCurrentInstallation(&first, &second);
    // The two parts are split at the blanks, of which there may be several.
    EXPECT_EQ(first + u"|" + second, u"Tolvane|10.8");
  });
}

TEST(Installation, WithoutEnvironment) {
  InNewProcess([] {
    clearenv();
    // Without VREL_HOME the folder of the library that contains ToUpper counts as the
    // installation.
    String here =
        FileSystemPath(LibraryPath(reinterpret_cast<const void*>(&ToUpper))).GetPath(true);
    EXPECT_EQ(VrelSxS::GetCurrentInstallDir(), here);
    EXPECT_EQ(VrelOSDir::GetTempPathW(), u"/tmp/");
    EXPECT_EQ(VrelLocale::GetUILangIDString(), u"");
    // Filled beforehand, so the empty result shows that both are overwritten when nothing is
    // known.
    String first = u"x", second = u"x";
    VrelSxS::GetCurrentInstallation(&first, &second);
    EXPECT_EQ(first + second, u"");
  });
}

// As with "sudo -E", which keeps the home of another user.
TEST(Installation, NoDataInTheHomeOfAnotherUser) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give folders away";
  InNewProcess([] {
    TempFolder home;
    // Open to everyone, so only the foreign owner can be the reason to stay away. Both calls
    // return 0 or -1, so the sum is 0 only if both succeeded.
    ASSERT_EQ(0, chown(home.Native().c_str(), 12345, 12345) + chmod(home.Native().c_str(), 0777));
    // Each variable is tried alone, in a child whose environment holds nothing else.
    for (const char* variable : {"HOME", "XDG_DATA_HOME"}) {
      EXPECT_EQ(0, InChild(true, [&] {
                  clearenv();
                  setenv(variable, home.Native().c_str(), 1);
                  return VrelOSDir::GetSettingsDir() == u"/nonexistent/.local/share/Vrel" ? 0 : 1;
                }));
      // It is not enough to return another path: nothing may have been created here on the way.
      EXPECT_TRUE(std::filesystem::is_empty(home.Native())) << variable;
    }
    // Nor where the account's own home is another's: here that is "/".
    EXPECT_EQ(0, InChild(false, [&] {
                clearenv();
                // After chroot the root folder is the one given to user 12345. This cannot be
                // undone, hence the separate child.
                return chroot(home.Native().c_str()) == 0 &&
                               VrelOSDir::GetSettingsDir() == u"/nonexistent/Vrel"
                           ? 0
                           : 1;
              }));
  });
}

TEST(UserLocale, WithoutALanguageSortsLettersNotCodes) {
  InNewProcess([] {
    clearenv();
    UErrorCode status = U_ZERO_ERROR;
    UCollator* collator = ucol_open(UserLocale(), &status);
    ASSERT_TRUE(U_SUCCESS(status));
    // At secondary strength case does not count, so "a" equals "A". By code "a" (97) would come
    // after "B" (66); sorted as letters it comes before.
    ucol_setStrength(collator, UCOL_SECONDARY);
    EXPECT_EQ(ucol_strcoll(collator, u"a", 1, u"A", 1), UCOL_EQUAL);
    EXPECT_EQ(ucol_strcoll(collator, u"a", 1, u"B", 1), UCOL_LESS);
    ucol_close(collator);
    // The capital lies outside Latin-1, so a conversion limited to single bytes would miss it.
    EXPECT_EQ(ToUpper(u'ÿ'), u'Ÿ');
  });
}

TEST(Messages, BuiltIn) {
  EXPECT_EQ(LoadMessage(nullptr, 1001), u"Insufficient permissions for writing file '%s'");
  EXPECT_EQ(LoadMessage(nullptr, 1173), u"Ready-To-Use Services\\Geocoding\\");
  EXPECT_EQ(LoadMessage(nullptr, 1110), u"Locator engine error -560");
  EXPECT_EQ(LoadMessage(nullptr, 999), u"");
  // 1000 to 1201 is the whole range; the numbers just outside give an empty text rather than an
  // error.
  EXPECT_EQ(LoadMessage(nullptr, 1202), u"");
  for (uint32_t number = 1000; number <= 1201; ++number) {
    EXPECT_NE(LoadMessage(nullptr, number), u"") << number;
  }
}

constexpr char kHere = 0;  // an address in this program

TEST(Messages, Translated) {
  const auto* module = static_cast<const void*>(&kHere);
  InNewProcess([&] {
    // LC_ALL would take precedence over LC_MESSAGES.
    unsetenv("LC_ALL");
    setenv("LC_MESSAGES", "qqz_DE.UTF-8", 1);
    // Only the language, "qqz", is part of the file name; country and encoding are dropped.
    std::string path =
        ToUtf8(FileSystemPath(LibraryPath(module)).GetPath(true)) + "messages.qqz.txt";
    // Mixes what a hand-edited file may hold: a byte order mark, both kinds of line end, a
    // comment, a tab as separator, escapes, a line without a valid number and a number without
    // text.
    std::ofstream(path) << "\uFEFF1001 Keine Rechte für '%s'\r\n# comment\r\n1046\tFehler %d\\n\n"
                           "1173 Dienste\\\\neu\\\n\n12x\n1030";
    auto table = VrelLocale::LoadLocalizedRes(module);
    // Removed before the assertions, so a failure leaves no file behind; the table no longer needs
    // it.
    std::filesystem::remove(path);
    ASSERT_TRUE(table);
    EXPECT_EQ(LoadMessage(table.get(), 1001), u"Keine Rechte für '%s'");
    EXPECT_EQ(LoadMessage(table.get(), 1046), u"Fehler %d\n");
    // The doubled backslash becomes one, so the "n" after it does not make a line break, and the
    // single one at the end stays.
    EXPECT_EQ(LoadMessage(table.get(), 1173), u"Dienste\\neu\\");
    // A number without text falls back to the built-in message.
    EXPECT_EQ(LoadMessage(table.get(), 1030), u"A locator with this name does not exist.");
    EXPECT_FALSE(VrelLocale::LoadLocalizedRes(module));  // the file is gone
  });
}

}  // namespace

}  // namespace Vrel
