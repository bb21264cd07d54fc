#include "platform/system/privacy.h"

#include <gmock/gmock.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/xattr.h>

#include <fstream>

#include "in_child.h"
#include "platform/com/failure.h"
#include "platform/system/files.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

constexpr uid_t kOther = 65534;
constexpr gid_t kGroup = 5678;

class Privacy : public testing::Test {
 protected:
  void SetUp() override {
    if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
    ASSERT_EQ(0, chmod(folder.Native().c_str(), 0755));
  }
  std::string Write(const char* name, uid_t owner, gid_t group, mode_t rights) {
    const std::string path = folder.Native() + "/" + name;
    std::ofstream(path) << name;
    EXPECT_EQ(0, chown(path.c_str(), owner, group));
    EXPECT_EQ(0, chmod(path.c_str(), rights));
    return path;
  }
  static mode_t RightsOf(const std::string& path) {
    struct stat status = {};
    EXPECT_EQ(0, lstat(path.c_str(), &status));
    return status.st_mode & 0777;
  }

  TempFolder folder;
};

// The copy has the group of the user, or that of the folder where the folder says so.
TEST_F(Privacy, ACopyGoesToTheGroupOfItsOriginalAlone) {
  const std::string original = Write("original", kOther, kGroup, 0640);
  for (const auto& [group, rights] : {std::pair{gid_t{0}, 0600}, {kGroup, 0640}}) {
    ASSERT_EQ(0, chown(folder.Native().c_str(), 0, group));
    ASSERT_EQ(0, chmod(folder.Native().c_str(), 02755));
    ASSERT_TRUE(CopyFile(ToWide(original), folder / u"copy"));
    EXPECT_EQ(rights, RightsOf(folder.Native() + "/copy"));
    ASSERT_TRUE(DeleteFile(folder / u"copy"));
  }
  // An access list: its user 1234 may read, and the group nothing, though its bits say so.
  constexpr uint32_t kAll = 0xFFFFFFFF;  // an id that names nobody
  const uint32_t list[] = {2,    0x60001, kAll, 0x40002, 1234, 4,
                           kAll, 0x40010, kAll, 0x20,    kAll};  // the version; rights and kind, id
  if (setxattr(original.c_str(), "system.posix_acl_access", list, sizeof(list), 0) != 0) return;
  ASSERT_TRUE(CopyFile(ToWide(original), folder / u"copy"));
  EXPECT_EQ(0600, RightsOf(folder.Native() + "/copy"));
  // All but the user 1234 may read.
  const uint32_t all_others[] = {2,    0x60001, kAll, 0x2,     1234, 0x40004,
                                 kAll, 0x40010, kAll, 0x40020, kAll};
  ASSERT_EQ(
      0, setxattr(original.c_str(), "system.posix_acl_access", all_others, sizeof(all_others), 0));
  ASSERT_TRUE(DeleteFile(folder / u"copy"));
  ASSERT_TRUE(CopyFile(ToWide(original), folder / u"copy"));
  EXPECT_EQ(0600, RightsOf(folder.Native() + "/copy"));
}

// Whoever may write the folder can put another one in its place while something is made of it.
TEST_F(Privacy, WhatWasReadCountsWhateverHasItsNameLater) {
  for (const auto& [original, other] : {std::pair{0600, 0644}, {0644, 0600}}) {
    const AsPrivateAs read({ToWide(Write("original", 0, 0, original))});
    ASSERT_TRUE(DeleteFile(folder / u"original"));
    Write("original", 0, 0, other);
    ASSERT_TRUE(WriteWholeFile(folder / u"made", "x"));
    EXPECT_EQ(original, RightsOf(folder.Native() + "/made"));
    ASSERT_TRUE(DeleteFile(folder / u"made"));
  }
}

// Where locks of other machines may be invisible, too: what is made of a file that is not finished is not its secret.
TEST_F(Privacy, UnfinishedFilesCountNowhere) {
  const int wanted = InChild(false, [&] {
    if (unshare(CLONE_NEWNS) != 0 ||
        mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
        mount("none", folder.Native().c_str(), "ramfs", 0, "mode=755") != 0) {
      return 0;
    }
    FileReplacement made;
    CFile file;
    const AsPrivateAs originals;
    if (ScratchHold::IsPossible(folder / u"") || !made.Begin(folder / u"index", &file)) return 1;
    AsPrivateAs::Add(NativePath(made.Scratch()));  // as an index that is read while it is made
    return made.Finish() ? static_cast<int>(RightsOf(folder.Native() + "/index") >> 3) : 2;
  });
  if (wanted == 0) GTEST_SKIP() << "there is no such file system";
  EXPECT_EQ(0644 >> 3, wanted);
}

// Others go on reading what they read, and nothing else.
TEST_F(Privacy, WhatOthersReadIsNotReplacedByWhatTheyMayNot) {
  struct Case {
    gid_t group;
    mode_t original, replaced;
    bool is_done;
  };
  for (const auto& [group, original, replaced, is_done] :
       {Case{0, 0600, 0644, false}, Case{0, 0644, 0644, true}, Case{0, 0600, 0600, true},
        Case{kGroup, 0640, 0640, true}, Case{kGroup, 0640, 0644, false},
        Case{kGroup, 0600, 0640, false}}) {
    const std::string from = Write("from", 0, group, original),
                      to = Write("to", 0, group, replaced);
    EXPECT_EQ(is_done, CopyFile(ToWide(from), ToWide(to))) << std::oct << original << replaced;
    EXPECT_EQ(replaced, RightsOf(to));
    if (is_done) continue;
    EXPECT_EQ(kErrorAccessDenied, LastError());
    EXPECT_THAT(ToUtf8(TakeErrorText()), testing::HasSubstr("/from, of which it would be made"));
    // In a closed folder nobody else reads it.
    ASSERT_EQ(0, chmod(folder.Native().c_str(), 0700));
    EXPECT_TRUE(CopyFile(ToWide(from), ToWide(to)));
    // Nor do two groups keep out their common members.
    ASSERT_EQ(0, chown(folder.Native().c_str(), 0, kGroup + 1));
    ASSERT_EQ(0, chmod(folder.Native().c_str(), 0750));
    EXPECT_FALSE(CopyFile(ToWide(from), ToWide(to)));
    ASSERT_EQ(0, chmod(folder.Native().c_str(), 0755));
  }
}

// Whoever may write where a locator lies can put a link in the place of its index, or of a folder on the way there.
TEST_F(Privacy, ALinkOfOthersOpensNoClosedFolder) {
  const std::string home = folder.Native() + "/home", shared = folder.Native() + "/shared";
  ASSERT_EQ(0, mkdir(home.c_str(), 0700));
  ASSERT_EQ(0, mkdir(shared.c_str(), 0755));
  Write("home/file", 0, 0, 0644);
  ASSERT_EQ(0, symlink("../home/file", (shared + "/file").c_str()));
  ASSERT_EQ(0, symlink("../home", (shared + "/folder").c_str()));
  ASSERT_EQ(0, symlink("shared/folder", (folder.Native() + "/mine").c_str()));
  for (const auto& [maker, rights, wanted] :
       {std::tuple{0, 0755, 0644}, {0, 0775, 0600}, {kOther, 01777, 0600}, {0, 01777, 0644}}) {
    for (const char* link : {"/file", "/folder"}) {
      ASSERT_EQ(0, lchown((shared + link).c_str(), maker, 0));
    }
    ASSERT_EQ(0, chmod(shared.c_str(), rights));
    for (const char16_t* name : {u"shared/file", u"shared/folder/file", u"mine/file"}) {
      ASSERT_TRUE(CopyFile(folder / name, folder / u"copy"));
      EXPECT_EQ(wanted, RightsOf(folder.Native() + "/copy")) << ToUtf8(ViewOf(name)) << rights;
      ASSERT_TRUE(DeleteFile(folder / u"copy"));
    }
  }
}

// A closed folder counts, too: nobody who may write elsewhere leads the user to what lies there.
TEST_F(Privacy, NobodyNamesWhatHeMayNotRead) {
  const std::string mine = folder.Native() + "/mine", shared = folder.Native() + "/shared";
  for (const std::string& each : {mine, shared}) ASSERT_EQ(0, mkdir(each.c_str(), 0755));
  const std::string file = Write("mine/file", 0, 0, 0644), by = Write("shared/by", 0, 0, 0644);
  const auto may = [&](mode_t closed, uid_t owner, gid_t group, mode_t rights) {
    EXPECT_EQ(0, chmod(mine.c_str(), closed));
    EXPECT_EQ(0, chown(shared.c_str(), owner, group));
    EXPECT_EQ(0, chmod(shared.c_str(), rights));
    return MayBeNamedIn(file, by);
  };
  EXPECT_TRUE(may(0700, 0, kGroup, 0755));
  EXPECT_TRUE(may(0755, kOther, kGroup, 0775));
  EXPECT_FALSE(may(0700, kOther, kGroup, 0755));
  EXPECT_FALSE(may(0700, kOther, kGroup, 0555));  // he can take the right again
  EXPECT_FALSE(may(0700, 0, kGroup, 0775));
  EXPECT_FALSE(may(0700, 0, 0, 0777));
  EXPECT_TRUE(may(0700, 0, 0, 01777));  // there nobody changes the file
}

}  // namespace

}  // namespace Vrel
