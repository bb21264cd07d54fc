#include "platform/system/privacy.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <pwd.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/xattr.h>

#include <array>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <thread>

#include "author_of.h"
#include "in_child.h"
#include "platform/com/failure.h"
#include "platform/system/descriptors.h"
#include "platform/system/files.h"
#include "platform/system/owners.h"
#include "platform/system/process.h"
#include "platform/system/temp_folder_path.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

constexpr uid_t kOther = 7, kNobody = 65534;  // "lp", and all whom a container does not know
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
  // An access list for one user beside the owner and all others. False where the file system has none.
  static bool GiveList(const std::string& path, uint32_t user, uint32_t rights, uint32_t others,
                       const char* kind = "system.posix_acl_access") {
    constexpr uint32_t kNobody = 0xFFFFFFFF;
    // The version, then the rights and kind of each entry, and its id.
    const uint32_t list[] = {2,       0x70001,           kNobody, rights << 16 | 2,
                             user,    others << 16 | 4,  kNobody, (rights | others) << 16 | 16,
                             kNobody, others << 16 | 32, kNobody};
    return setxattr(path.c_str(), kind, list, sizeof(list), 0) == 0;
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
  if (!GiveList(original, 1234, 4, 0)) return;
  ASSERT_TRUE(CopyFile(ToWide(original), folder / u"copy"));
  EXPECT_EQ(0600, RightsOf(folder.Native() + "/copy"));
  // The folder's list gives new files to the same users.
  ASSERT_TRUE(GiveList(folder.Native(), 1234, 4, 0, "system.posix_acl_default"));
  ASSERT_TRUE(DeleteFile(folder / u"copy"));
  ASSERT_TRUE(CopyFile(ToWide(original), folder / u"copy"));
  EXPECT_EQ(0640, RightsOf(folder.Native() + "/copy"));
}

// "All but this group", which the user may be in himself.
TEST_F(Privacy, ACopyStaysClosedToTheGroupThatItsOriginalShutsOut) {
  ASSERT_TRUE(CopyFile(ToWide(Write("original", 0, kGroup, 0604)), folder / u"copy"));
  EXPECT_EQ(0600, RightsOf(folder.Native() + "/copy"));
  EXPECT_FALSE(CopyFile(folder / u"original", ToWide(Write("open", 0, 0, 0644))));
  EXPECT_TRUE(CopyFile(folder / u"original", ToWide(Write("same", 0, kGroup, 0604))));
}

// Who opens it while it is empty reads what comes later.
TEST_F(Privacy, ANewFileIsClosedFromTheBeginning) {
  const AsPrivateAs originals({ToWide(Write("original", 0, 0, 0600))});
  const std::string made = folder.Native() + "/made";
  std::atomic<int> was_open = 0;
  {
    const std::jthread colleague([&](const std::stop_token& end) {
      struct stat status;
      while (!end.stop_requested()) {
        if (stat(made.c_str(), &status) == 0 && status.st_mode & 077) ++was_open;
      }
    });
    for (int i = 0; i < 500; ++i) {
      CFile file;
      ASSERT_TRUE(file.Open(ToWide(made), FileMode::kCreate));
      ASSERT_TRUE(DeleteFile(ToWide(made)));
    }
  }
  EXPECT_EQ(0, was_open);
}

// A colleague has seen the names of our working files, and gives one of them to a closed folder of the user.
TEST_F(Privacy, ANameMakesNothingOurs) {
  const String made = ScratchHold::NewPath(folder / u"");
  ScratchHold hold;
  ASSERT_TRUE(hold.MakeFolder(made));
  ASSERT_TRUE(WriteWholeFile(made + u"/file", "ours"));
  const OnBehalfOf colleague(AuthorOf(Write("his", kOther, 0, 0644)));
  std::string bytes;
  EXPECT_TRUE(ReadWholeFile(made + u"/file", &bytes, 100));
  for (const String& name : {made, made.substr(0, made.size() - 4) + u"0000"}) {
    std::filesystem::rename(NativePath(made), folder.Native() + "/moved");
    ASSERT_TRUE(CreateFolder(name));
    ASSERT_TRUE(WriteWholeFile(name + u"/file", "secret"));
    EXPECT_FALSE(ReadWholeFile(name + u"/file", &bytes, 100));
    std::filesystem::remove_all(NativePath(name));
    std::filesystem::rename(folder.Native() + "/moved", NativePath(made));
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
    ASSERT_EQ(0, chmod(folder.Native().c_str(), 0755));
  }
}

// Whoever closes one of them alone can go on saving it.
TEST_F(Privacy, FilesOfALocatorAreOneThing) {
  const AsPrivateAs index({ToWide(Write("St. John.lox", 0, 0, 0600))});
  for (const auto& [file, is_done] : {std::pair("St. John.loc", true),
                                      {"St. John.loc.xml", true},
                                      {"St. John.log", false},
                                      {"St.loc", false}}) {
    EXPECT_EQ(is_done, WriteWholeFile(ToWide(Write(file, 0, 0, 0644)), "x")) << file;
  }
  // So it is in the folder of a group that may read the table.
  const AsPrivateAs table({ToWide(Write("table", 0, kGroup, 0640))});
  ASSERT_EQ(0, chown(folder.Native().c_str(), 0, kGroup) + chmod(folder.Native().c_str(), 0750));
  EXPECT_TRUE(WriteWholeFile(folder / u"St. John.loc", "x")) << ToUtf8(TakeErrorText());
}

bool MayBeNamedIn(const std::string& target, const std::string& file) {
  const OnBehalfOf by(AuthorOf(file));
  std::string bytes;
  return ReadWholeFile(ToWide(target), &bytes, 1 << 20);
}

// A closed folder counts, too: nobody leads the user to what he cannot read himself.
TEST_F(Privacy, NobodyNamesWhatHeMayNotRead) {
  const std::string home = folder.Native() + "/home";
  ASSERT_EQ(0, mkdir(home.c_str(), 0700));
  ASSERT_EQ(0, mkdir((home + "/folder").c_str(), 0700));
  const std::string file = Write("home/file", 0, 0, 0644), own_link = home + "/by_link",
                    inner = Write("home/folder/file", 0, 0, 0644);
  ASSERT_EQ(0, symlink("../by", own_link.c_str()));
  struct Case {
    mode_t closed;  // the folder, which belongs to a group
    uid_t owner;
    gid_t group;
    mode_t rights;
    bool is_allowed;
  };
  for (const auto& [closed, owner, group, rights, is_allowed] :
       {Case{0700, 0, 0, 0644, true}, Case{0700, kOther, 0, 0644, false},
        Case{0755, kOther, 0, 0666, true}, Case{0750, kOther, 0, 0664, false},
        // Who has given his file to a group is in it, also where his account is not known:
        Case{0750, kOther, kGroup, 0644, true},
        // The user's, though others may write it, and he lets them:
        Case{0700, 0, kGroup, 0664, true},
        // Open to all but the group:
        Case{0705, kOther, 0, 0644, true}}) {
    ASSERT_EQ(0, chown(home.c_str(), 0, kGroup));
    ASSERT_EQ(0, chmod(home.c_str(), closed));
    const std::string by = Write("by", owner, group, rights);
    EXPECT_EQ(is_allowed, MayBeNamedIn(file, by)) << std::oct << closed << ' ' << rights;
    EXPECT_EQ(is_allowed, MayBeNamedIn(file, own_link)) << "whoever has made a link to it";
    for (const char* behind_the_same_door : {"home/by", "home/folder/by"}) {
      EXPECT_TRUE(MayBeNamedIn(file, Write(behind_the_same_door, owner, group, rights)));
    }
    EXPECT_EQ(owner == 0, MayBeNamedIn(inner, home + "/by")) << "behind one more";
  }
  // An account that is unknown, or not this one, is in the group of its file, but for one that everybody's folder gives.
  for (const uid_t unknown : {uid_t{54321}, kOther, kNobody}) {
    const std::string shared = Write("home/shared", 0, kGroup, 0640);
    for (const auto& [mode, group, is_allowed] :
         {std::tuple{02770, kGroup, true}, {02770, kGroup + 1, false}, {02777, kGroup, false}}) {
      ASSERT_EQ(0, chmod(home.c_str(), mode));
      EXPECT_EQ(is_allowed, MayBeNamedIn(shared, Write("home/by", unknown, group, 0644))) << mode;
      if (is_allowed) EXPECT_TRUE(MayBeNamedIn(shared, Write("by", unknown, group, 0644)));
    }
  }
  // The owner's other groups count: "man" is in 12.
  ASSERT_EQ(0, chown(home.c_str(), 0, 12));
  for (const mode_t rights : {0750, 0705}) {
    ASSERT_EQ(0, chmod(home.c_str(), rights));
    if (getpwuid(6)) EXPECT_EQ(rights == 0750, MayBeNamedIn(file, Write("by", 6, 0, 0644)));
  }
  // Any of them may let him in, also where another one has no right.
  const uint32_t list[] = {2,  0x70001, ~0u, 4,    ~0u, 0x50008,
                           12, 0x50010, ~0u, 0x20, ~0u};  // see GiveList
  if (setxattr(home.c_str(), "system.posix_acl_access", list, sizeof(list), 0) == 0) {
    if (getpwuid(6)) EXPECT_TRUE(MayBeNamedIn(file, Write("by", 6, 0, 0644)));
  }
  // One user is shut out, or let in: not whoever gives his own file the same list.
  for (const auto& [user, rights, others] : {std::array{6u, 0u, 5u}, {1234u, 5u, 0u}}) {
    if (!GiveList(home, user, rights, others)) break;
    const std::string by = Write("by", 6, 0, 0644);
    EXPECT_TRUE(GiveList(by, user, rights, others));
    EXPECT_FALSE(MayBeNamedIn(file, by)) << user;
    ASSERT_TRUE(DeleteFile(ToWide(by)));
    EXPECT_EQ(others > 0, MayBeNamedIn(file, Write("by", kOther, 0, 0644)));
  }
  removexattr(home.c_str(), "system.posix_acl_access");
  ASSERT_EQ(0, chmod(home.c_str(), 0700));
  // In a folder of a group, too, a file of the user says what he has written.
  const std::string by = Write("by", 0, 0, 0644);
  ASSERT_EQ(0, chown(folder.Native().c_str(), 0, kGroup));
  ASSERT_EQ(0, chmod(folder.Native().c_str(), 02775));
  EXPECT_TRUE(MayBeNamedIn(file, by));
  // But nobody leads through it to what he cannot read, nor through what the process has open.
  const std::string his_link = folder.Native() + "/his_link";
  ASSERT_EQ(0, symlink("by", his_link.c_str()));
  ASSERT_EQ(0, lchown(his_link.c_str(), kOther, 0));
  EXPECT_FALSE(MayBeNamedIn(file, his_link));
  {
    const OnBehalfOf colleague(AuthorOf(Write("his", kOther, 0, 0644)));
    EXPECT_FALSE(MayBeNamedIn(file, by));
    // Nor does he hear what there is, or have it taken for free.
    std::vector<FolderEntry> entries;
    EXPECT_FALSE(ListFolder(ToWide(home), u"*", &entries));
    EXPECT_FALSE(IsFreeOrOurs(ToWide(Write("home/index.lox", 0, 0, 0600)), {u".lox"},
                              [](std::string_view) { return false; }));
    for (const auto& [opened, name] : {std::pair{home, "/file"}, {file, ""}}) {
      const OwnedFile held = open(opened.c_str(), O_RDONLY | O_CLOEXEC);
      std::string bytes;
      EXPECT_FALSE(ReadWholeFile(
          ToWide("/proc/self/fd/" + std::to_string(static_cast<int>(held)) + name), &bytes));
    }
  }
  for (const char* link : {"/link", "/folder"}) {
    const std::string path = folder.Native() + link;
    ASSERT_EQ(0, symlink(link[1] == 'l' ? "home/file" : "home", path.c_str()));
    const String named = ToWide(link[1] == 'l' ? path : path + "/file");
    EXPECT_TRUE(CopyFile(named, folder / u"copy"));
    ASSERT_EQ(0, lchown(path.c_str(), kOther, 0));
    EXPECT_FALSE(CopyFile(named, folder / u"copy"));
    if (link[1] == 'f') {
      EXPECT_FALSE(WriteWholeFile(named, "new") || CreateFolder(ToWide(path + "/new")));
    }
    EXPECT_THAT(ToUtf8(TakeErrorText()), testing::HasSubstr(std::string(link) + " leads to "));
  }

  // Who makes something of a locator of others reads what he has written meanwhile, also for another one that he opens.
  // They do not have him read what a killed process has left.
  ASSERT_EQ(0, chown(by.c_str(), kOther, kOther));
  const OnBehalfOf colleague(AuthorOf(by));
  CTempFolderPath working(ToWide(home));
  FileReplacement next;
  ASSERT_TRUE(working.Create() && next.Begin(ToWide(home + "/next")));
  const String written = JoinPath(working.Text(), u"written");
  ASSERT_TRUE(WriteWholeFile(written, "x"));
  for (const String& made : {written, next.Scratch()}) {
    EXPECT_TRUE(MayBeNamedIn(NativePath(made), by));
  }
  const String left = ToWide(home + "/vrel-" + std::string(32, '0'));
  ASSERT_TRUE(WriteWholeFile(left, "x"));
  EXPECT_FALSE(MayBeNamedIn(NativePath(left), by));
}

TEST_F(Privacy, AFoldersListSaysWhoseLinksLeadThere) {
  const std::string own = folder.Native() + "/own", link = folder.Native() + "/link";
  ASSERT_EQ(0, mkdir(own.c_str(), 0700) | symlink("own", link.c_str()));
  for (const auto& [listed, group] : {std::pair(kOther, 0u), {kOther, kGroup}, {1234u, 0u}}) {
    ASSERT_EQ(0, lchown(link.c_str(), kOther, group));
    if (!GiveList(own, listed, 7, 0)) return;
    EXPECT_EQ(listed == kOther, WriteWholeFile(ToWide(link + "/file"), "x")) << listed;
  }
}

// He lets a folder that he may write, and his link to one that is closed to him, change places all the time.
TEST_F(Privacy, NothingIsWrittenWhereALinkLeadsMeanwhile) {
  const std::string shared = folder.Native() + "/shared", own = folder.Native() + "/own",
                    link = folder.Native() + "/link";
  ASSERT_EQ(0, mkdir(shared.c_str(), 0755) | mkdir(own.c_str(), 0700) |
                   symlink("own", link.c_str()) | lchown(link.c_str(), kOther, 0));
  const OwnedFile held = open(shared.c_str(), O_PATH | O_CLOEXEC);
  const std::string opened = "/proc/self/fd/" + std::to_string(held) + "/file",
                    closed = Write("own/file", 0, 0, 0644);
  std::atomic<bool> is_done = false;
  std::thread exchange([&] {
    while (!is_done) {
      renameat2(AT_FDCWD, shared.c_str(), AT_FDCWD, link.c_str(), RENAME_EXCHANGE);
    }
  });
  int wrong = 0, deleted = 0;
  for (int i = 0; i < 3000; ++i) {
    std::ofstream(opened) << "shared";
    const String file = ToWide(shared + "/file");
    PathClaim().Take(file + u".saving");
    WriteWholeFile(file + u".new", "x");
    MoveFile(file + u".new", file + u".moved", /*replace=*/true);
    deleted += DeleteFile(file);
    const auto rest = std::filesystem::directory_iterator(own);
    wrong += std::distance(begin(rest), end(rest)) != 1 || access(closed.c_str(), F_OK) != 0;
    if (wrong > 0) break;
  }
  is_done = true;
  exchange.join();
  EXPECT_EQ(0, wrong);
  EXPECT_LT(0, deleted);
}

// Nor does he give names where he may only read: his link could lead to any folder of the user.
TEST_F(Privacy, NobodyHasFilesChangedThatHeMayOnlyRead) {
  const std::string own = folder.Native() + "/own", link = folder.Native() + "/link";
  ASSERT_EQ(0, mkdir(own.c_str(), 0755) | symlink("own", link.c_str()));
  ASSERT_EQ(0, lchown(link.c_str(), kOther, 0));
  const String file = ToWide(link + "/file"), other = ToWide(link + "/other");
  for (const mode_t rights : {0755, 01777, 0777}) {  // in the second he could delete only his own
    const bool is_allowed = rights == 0777;
    ASSERT_EQ(0, chmod(own.c_str(), rights));
    Write("own/file", 0, 0, 0644);
    EXPECT_EQ(is_allowed, CFile().Open(file, FileMode::kUpdate));
    EXPECT_EQ(is_allowed, PathClaim().Take(other));
    EXPECT_EQ(is_allowed, WriteWholeFile(file, "new"));
    EXPECT_EQ(is_allowed, MoveFile(file, other, /*replace=*/true));
    EXPECT_EQ(is_allowed, DeleteFile(is_allowed ? other : file));
    EXPECT_EQ(is_allowed, CreateFolder(other));
    EXPECT_EQ(is_allowed, RemoveFolder(other));
  }
}

// Who goes on reading what another user has saved.
TEST_F(Privacy, WhoeverIsOnTheListOfHisFileKeepsIt) {
  ASSERT_EQ(0, chmod(folder.Native().c_str(), 0777));
  for (const uint32_t named : {uint32_t{kOther}, 1233u}) {
    const std::string file = Write("file", kOther, kOther, 0660);
    const uint32_t list[] = {2,    0x70001, ~0u,     0x60002, named, 0x60002, 1234,
                             0x04, ~0u,     0x60010, ~0u,     0x20,  ~0u};  // see GiveList
    if (setxattr(file.c_str(), "system.posix_acl_access", list, sizeof(list), 0) != 0) return;
    EXPECT_EQ(named == kOther, 1 == InChild(false, [&] {
                                 return setgid(1234) == 0 && setuid(1234) == 0 &&
                                        WriteWholeFile(ToWide(file), "x");
                               }));
    ASSERT_TRUE(DeleteFile(ToWide(file)));
  }
}

// His code runs here in any case. A service often runs as another account than the one that installs it.
TEST_F(Privacy, WhoHasInstalledTheLibraryNamesWhatTheServiceHasClosed) {
  const std::string closed = Write("closed", 0, 0, 0600);
  const std::string library = ToUtf8(LibraryPath(reinterpret_cast<const void*>(&IsFriend)));
  const std::string by = Write("by", kOther, 0, 0644);
  EXPECT_FALSE(MayBeNamedIn(closed, by));
  const int is_followed = InChild(false, [&] {
    if (unshare(CLONE_NEWNS) != 0 ||
        mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
        mount(by.c_str(), library.c_str(), nullptr, MS_BIND, nullptr) != 0) {
      return 99;
    }
    return static_cast<int>(MayBeNamedIn(closed, by));
  });
  if (is_followed == 99) GTEST_SKIP() << "the system allows no such container";
  EXPECT_EQ(1, is_followed);
}

TEST_F(Privacy, WhatEverybodyReadsTellsOfClosedFolders) {
  const std::string home = folder.Native() + "/home";
  ASSERT_EQ(0, mkdir(home.c_str(), 0700));
  const AsPrivateAs originals({ToWide(Write("home/file", 0, 0, 0640))});
  for (const auto& [group, rights, count] :
       {std::tuple{gid_t{0}, 0640, 0}, {gid_t{0}, 0644, 1}, {kGroup, 0640, 0}}) {
    EXPECT_EQ(count, AsPrivateAs::ClosedTo(Write("made", 0, group, rights)).size()) << group;
  }
}

// In a container of the user's own all other users have one number, root as well. Some systems have /home -> var/home.
TEST_F(Privacy, LinksOfRootAreFollowedByWhoeverCannotTellHim) {
  constexpr uid_t kUser = 1234;
  const std::string root = folder.Native();
  std::filesystem::create_directories(root + "/var/home/own");
  Write("var/home/own/file", kUser, kUser, 0644);
  ASSERT_EQ(0, chown((root + "/var/home/own").c_str(), kUser, kUser));
  ASSERT_EQ(0, chmod((root + "/var/home/own").c_str(), 0700));
  ASSERT_EQ(0, symlink("var/home", (root + "/home").c_str()));
  ASSERT_EQ(0, symlink("../home/own", (root + "/var/link").c_str()));
  const int followed = InChild(false, [&] {
    const int processes = open("/proc", O_PATH);
    if (unshare(CLONE_NEWNS) != 0 ||
        mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
        mount(root.c_str(), root.c_str(), nullptr, MS_BIND, nullptr) != 0 ||
        chdir(root.c_str()) != 0 || syscall(SYS_pivot_root, ".", ".") != 0 ||
        umount2(".", MNT_DETACH) != 0 || setuid(kUser) != 0 || unshare(CLONE_NEWUSER) != 0) {
      return 99;
    }
    prctl(PR_SET_DUMPABLE, 1);
    const int map = openat(processes, "self/uid_map", O_WRONLY);
    if (write(map, "1234 1234 1", 11) != 11) return 99;
    return MayRead("/home/own/file") + 2 * MayRead("/var/link/file");
  });
  if (followed == 99) GTEST_SKIP() << "the system allows no such container";
  EXPECT_EQ(1 + 2, followed);
}

}  // namespace

}  // namespace Vrel
