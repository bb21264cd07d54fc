/*
 * Checks the file functions on the real file system, mostly in a temporary folder of each test.
 * Functions that return false leave the cause as the last error, which ErrorOf fetches, while
 * reading and writing through CFile throws. What needs another process, another user or a sudden
 * death runs in InChild, which hands back the number its call returned. The openat below lets a
 * test step in at the moment when a file is made. Tests that change owners need root and are
 * skipped without it.
 */
#include "platform/system/files.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <grp.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/file.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cstdarg>
#include <fstream>
#include <functional>
#include <thread>

#include "in_child.h"
#include "platform/com/failure.h"
#include "platform/system/named_area.h"
#include "platform/system/privacy.h"
#include "temp_folder.h"

// What somebody else does before a new file has its name, or as soon as it has.
static std::function<void(const char*path)> before_made, when_made;

// Takes the place of the library's openat, so that the two hooks run in the middle of the code
// under test. Each hook is emptied before it is called: it runs once, and files that it makes
// itself do not call it again.
extern "C" [[gnu::weak]] int openat(int folder, const char* name, int flags, ...) {
  std::string path;
  if (before_made || when_made) {
    // The hooks need a whole path, but the call has just a descriptor of the folder; the system
    // shows as a link where that leads.
    path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(folder)) / name;
  }
  va_list rest;
  va_start(rest, flags);
  if (flags & O_CREAT && before_made) std::exchange(before_made, nullptr)(path.c_str());
  // The system is called directly, since openat would lead back here.
  const int file = static_cast<int>(syscall(SYS_openat, folder, name, flags, va_arg(rest, int)));
  va_end(rest);
  if (file >= 0 && flags & O_CREAT && when_made) std::exchange(when_made, nullptr)(path.c_str());
  return file;
}

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

void WriteText(const String& path, std::string_view text) {
  std::ofstream(NativePath(path), std::ios::binary) << text;
}

std::string ReadText(const String& path) {
  std::ifstream file(NativePath(path), std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

// Returns 0 if the call succeeds and else the error it left. The error is cleared first, so that
// one from an earlier call is not taken for this one's.
template <class Call>
uint32_t ErrorOf(Call&& call) {
  SetLastError(0);
  return call() ? 0 : LastError();
}

TEST(NativePath, TakesBothSeparatorsAndRefusesDrivesAndShares) {
  EXPECT_EQ("/data/Zürich/a.loc", NativePath(u"/data\\Zürich/a.loc"));
  EXPECT_EQ("a/b", NativePath(u"a\\b"));
  // The last path has a NUL in its middle. Its length is given so that it is not cut there, as it
  // would be on its way to the system.
  for (const std::u16string_view path :
       {std::u16string_view(u"C:\\x"), std::u16string_view(u"c:"), std::u16string_view(u"\\\\s\\d"),
        std::u16string_view(u""), std::u16string_view(u"a\0b", 3)}) {
    SetLastError(0);
    EXPECT_EQ("", NativePath(path));
    EXPECT_EQ(kErrorPathNotFound, LastError());
  }
}

TEST(Files, FailuresAreToldApart) {
  TempFolder folder;
  // The calls below run as an ordinary user, who has to get into the folder. Root would not be
  // stopped by the rights of the closed one.
  chmod(folder.Native().c_str(), 0755);
  const String closed = folder / u"closed";
  ASSERT_TRUE(CreateFolder(closed));
  ASSERT_EQ(0, chmod(NativePath(closed).c_str(), 0555));
  WriteText(folder / u"plain", "x");
  const auto open = [](String path, FileMode mode) {
    return [=] { return CFile().Open(path, mode); };
  };
  const struct {
    const char* what;
    std::function<bool()> call;
    // 2 is for a missing last part, 3 for a missing folder before it or a path that is of no use
    // here, 5 for refused access and 183 for what is there already.
    uint32_t error;
  } cases[] = {
      {"create in a missing folder", open(folder / u"none\\a", FileMode::kCreate), 3},
      {"create without rights", open(closed + u"/a", FileMode::kCreate), 5},
      {"open a missing file", open(folder / u"none", FileMode::kRead), 2},
      {"update a missing file", open(folder / u"none", FileMode::kUpdate), 2},
      {"open a folder", open(closed, FileMode::kRead), 5},
      {"open below a file", open(folder / u"plain/a", FileMode::kRead), 3},
      {"make a drive", [] { return CreateFolder(u"C:\\x"); }, 3},
      {"make a folder twice", [&] { return CreateFolder(closed); }, 183},
      {"delete a missing file", [&] { return DeleteFile(folder / u"none"); }, 2},
      {"delete a folder as a file", [&] { return DeleteFile(closed); }, 5},
      {"list a missing folder",
       [&] {
         std::vector<FolderEntry> entries;
         return ListFolder(folder / u"none", u"*", &entries);
       },
       2},
  };
  for (const auto& row : cases) {
    EXPECT_EQ(static_cast<int>(row.error), InChild(true, [&] { return ErrorOf(row.call); }))
        << row.what;
  }
  // This system would take a drive as an ordinary name, so a folder made by mistake would lie in
  // the current one.
  EXPECT_FALSE(std::filesystem::exists("C:"));
  EXPECT_FALSE(std::filesystem::exists("C:\\x"));
}

TEST(Files, ExistWithAndWithoutALastSeparator) {
  TempFolder folder;
  WriteText(folder / u"a", "x");
  EXPECT_TRUE(FileExists(folder / u"a"));
  // A last separator does not turn a file into a folder, nor hide it.
  EXPECT_TRUE(FileExists(folder / u"a\\"));
  EXPECT_FALSE(FolderExists(folder / u"a"));
  EXPECT_TRUE(FolderExists(folder / u""));
  EXPECT_FALSE(FileExists(folder / u""));
  EXPECT_TRUE(FolderExists(u"/"));
}

TEST(Files, MoveKeepsAnExistingTargetUnlessToldToReplace) {
  TempFolder folder;
  const String a = folder / u"a.loc", b = folder / u"b.loc", upper = folder / u"A.loc";
  WriteText(a, "one");
  WriteText(b, "two");
  EXPECT_EQ(kErrorAlreadyExists, ErrorOf([&] { return MoveFile(a, b, false); }));
  EXPECT_EQ("one", ReadText(a));
  EXPECT_EQ("two", ReadText(b));
  EXPECT_TRUE(MoveFile(a, upper, false));
  EXPECT_EQ("one", ReadText(upper));
  EXPECT_FALSE(FileExists(a));
  EXPECT_TRUE(MoveFile(upper, b, true));
  EXPECT_EQ("one", ReadText(b));
  EXPECT_EQ(kErrorNotFound, ErrorOf([&] { return MoveFile(upper, b, true); }));
  std::filesystem::create_hard_link(NativePath(b), NativePath(a));
  // Both names belong to one file. The rename of the system does nothing then and succeeds, so the
  // existing target is no reason to fail and both names stay.
  EXPECT_TRUE(MoveFile(a, b, false));
  EXPECT_TRUE(FileExists(a) && FileExists(b));
}

TEST(Files, CopyReplacesItsTargetButNeverItsSource) {
  TempFolder folder;
  const String a = folder / u"a", b = folder / u"b";
  const std::string text(3'000'000, 'x');
  WriteText(a, text);
  // The target is twice as long as the source, so a copy that did not cut it would leave 3,000,000
  // bytes too many.
  WriteText(b, text + text);
  EXPECT_TRUE(CopyFile(a, b));
  EXPECT_EQ(text, ReadText(b));
  // Opening the target for writing would empty the source before it is read, so this has to be
  // refused first.
  EXPECT_EQ(kErrorSharing, ErrorOf([&] { return CopyFile(a, a); }));
  EXPECT_EQ(text, ReadText(a));
}

// A device given as the target stays one; /dev/null is root's to lose.
TEST(Files, WritingNeverPutsAFileInADevicesPlace) {
  TempFolder folder;
  const String source = folder / u"a", pipe = folder / u"pipe";
  WriteText(source, "text");
  // A pipe stands for the device, as any user can make one.
  ASSERT_EQ(0, mkfifo(NativePath(pipe).c_str(), 0600));
  EXPECT_FALSE(CanWriteWholeFile(pipe));
  EXPECT_EQ(kErrorAccessDenied, ErrorOf([&] { return WriteWholeFile(pipe, "text"); }));
  EXPECT_FALSE(CopyFile(source, pipe));
  EXPECT_TRUE(std::filesystem::is_fifo(NativePath(pipe)));
}

// One would wait for whoever writes into a pipe, or read zeros until the memory is full.
TEST(Files, OnlyOrdinaryFilesAreRead) {
  TempFolder folder;
  const String pipe = folder / u"pipe";
  ASSERT_EQ(0, mkfifo(NativePath(pipe).c_str(), 0600));
  for (const String& path : {pipe, String(u"/dev/zero"), folder / u""}) {
    std::string bytes;
    EXPECT_EQ(kErrorAccessDenied, ErrorOf([&] { return ReadWholeFile(path, &bytes); }))
        << ToUtf8(path);
  }
  std::atomic<bool> has_reader = false;
  // Opening a pipe for writing waits until somebody has it open for reading. If ReadWholeFile
  // opened it for even a moment, the writer would get through and set the flag.
  std::thread writer([&] {
    const OwnedFile file = open(NativePath(pipe).c_str(), O_WRONLY);
    has_reader = true;
  });
  for (int i = 0; i < 100; ++i) {
    std::string bytes;
    EXPECT_FALSE(ReadWholeFile(pipe, &bytes));
    usleep(200);
  }
  EXPECT_FALSE(has_reader) << "who would be gone when it writes";
  // Releases the writer. O_NONBLOCK keeps this open from waiting itself, and it is repeated
  // because each descriptor is closed again at once, perhaps before the writer has passed.
  while (!has_reader)
    const OwnedFile reader = open(NativePath(pipe).c_str(), O_RDONLY | O_NONBLOCK);
  writer.join();
}

// In a folder such as /tmp, only files of the user, of root and of the folder's owner are written. Elsewhere
// people share them on purpose. What a claim says is done with the user's rights, so it has to be his own, as a log there.
TEST(Files, NothingIsDoneForStrangers) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  TempFolder folder;
  constexpr uid_t kUser = 1234, kOther = 65534, kOwner = 4321;
  // The sums are read by their bits: 7 is everything, for the user's own files. In a folder with
  // 01777 a file of root or of the folder's owner gives 2, just the new file, and a stranger's
  // gives 0. In the other folders a stranger's file gives 3, a log and a new file but no claim.
  constexpr struct {
    mode_t mode;
    uid_t maker;
    int done;  // 1: a log, 2: a new file, 4: a claim
  } kCases[] = {{01777, kOther, 0}, {01777, kOwner, 2}, {01777, kUser, 7}, {01777, 0, 2},
                {0777, kOther, 3},  {0775, kOther, 3},  {01775, kOther, 3}};
  const std::string native = folder.Native(), log = native + "/log", left = native + "/left";
  WriteText(folder / u"log", "");
  InChild(false, [&] {
    PathClaim killed;
    // _exit runs no destructors, so the file of the claim stays as if the process had been killed.
    killed.Take(folder / u"left");
    _exit(0);
    return 0;
  });
  // The group is that of the user, who can therefore write the folder with 0775 and 01775 too.
  ASSERT_EQ(0, chown(native.c_str(), kOwner, kUser));
  for (const auto& each : kCases) {
    SCOPED_TRACE(testing::Message() << std::oct << each.mode << " " << std::dec << each.maker);
    for (const std::string& file : {log, left}) {
      ASSERT_EQ(0, chown(file.c_str(), each.maker, kUser));
      // Files of others are writable for all, so that a refusal comes from the rule under test and
      // not from the rights.
      ASSERT_EQ(0, chmod(file.c_str(), each.maker == kUser ? 0644 : 0666));
    }
    ASSERT_EQ(0, chmod(native.c_str(), each.mode));
    EXPECT_EQ(each.done, InChild(false, [&] {
                // The group goes first: without root's rights it could no longer be changed.
                if (setgid(kUser) != 0 || setuid(kUser) != 0) return -1;
                PathClaim claim;
                const int is_finished = claim.TakeOver(folder / u"left") ? 4 : 0;
                // Leave gives up the claim but not its file, which the next case needs again.
                claim.Leave();
                const int is_written = CFile().Open(folder / u"log", FileMode::kCreate) ? 2 : 0;
                return is_finished + is_written + (OpenLog(folder / u"log") ? 1 : 0);
              }));
  }
  // The path of this one may be a stranger's, too, so he would read what is written into his log.
  ASSERT_EQ(0, chown(log.c_str(), kOther, kOther));
  EXPECT_EQ(kErrorAccessDenied,
            ErrorOf([&] { return CFile().Open(folder / u"log", FileMode::kKeep); }));
}

// Such as a service with PrivateUsers: it knows its own account and group alone.
TEST(Files, AContainerLeavesAFileToItsGroup) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  TempFolder folder;
  const std::string file = folder.Native() + "/shared.loc";
  // With the set-group-ID bit in 02770 the system itself gives a new file the folder's group 5678,
  // which the process cannot name. With 0770 the new file would get the user's own group. The
  // second value is the user's id inside: his own, or 0, which makes him root in name alone.
  for (const auto& [mode, user] : {std::pair(02770, "1234"), {0770, "1234"}, {0770, "0"}}) {
    WriteText(ToWide(file), "old");
    ASSERT_EQ(0, chown(file.c_str(), 4321, 5678) | chmod(file.c_str(), 0660));
    ASSERT_EQ(0, chown(folder.Native().c_str(), 4321, 5678) | chmod(folder.Native().c_str(), mode));
    const int is_written = InChild(false, [&] {
      const gid_t group = 5678;
      if (setgroups(1, &group) != 0 || setgid(1234) != 0 || setuid(1234) != 0 ||
          unshare(CLONE_NEWUSER) != 0) {
        return 99;
      }
      // Changing the user has cleared this flag. Without it the files below /proc/self belong to
      // root and the maps could not be written.
      prctl(PR_SET_DUMPABLE, 1);
      // The system takes a group map from an ordinary user only after this.
      std::ofstream("/proc/self/setgroups") << "deny";
      for (const char* map : {"/proc/self/uid_map", "/proc/self/gid_map"}) {
        // The id inside, the id outside and how many: the one id 1234 is known, and no other.
        std::ofstream(map) << user << " 1234 1";
      }
      // Shows whether the map was taken; otherwise another id would come back and the case would
      // prove nothing.
      return std::to_string(geteuid()) == user
                 ? static_cast<int>(WriteWholeFile(ToWide(file), "new"))
                 : 99;
    });
    if (is_written == 99) GTEST_SKIP() << "the system allows no such container";
    // Where it could not leave it to them it writes nothing.
    EXPECT_EQ(mode == 02770, is_written);
    struct stat status = {};
    ASSERT_EQ(0, stat(file.c_str(), &status));
    // Holds in both outcomes, whether the file was replaced or left alone.
    EXPECT_EQ(5678u, status.st_gid);
    EXPECT_EQ(0660u, status.st_mode & 0777);
  }
}

// What an administrator or a member of the group saves stays writable for all who could write it.
TEST(Files, AReplacedFileKeepsItsOwnerGroupAndRights) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  TempFolder folder;
  const String path = folder / u"shared.loc";
  const auto rights = [&] {
    struct stat status = {};
    stat(NativePath(path).c_str(), &status);
    return Format("%d %d %o", status.st_uid, status.st_gid, status.st_mode & 0777);
  };
  WriteText(path, "old");
  ASSERT_EQ(0, chown(NativePath(path).c_str(), 1234, 5678));
  ASSERT_EQ(0, chmod(NativePath(path).c_str(), 0664));
  // Root can give the new file to the old owner, so nothing changes but the text.
  ASSERT_TRUE(WriteWholeFile(path, "root's"));
  EXPECT_EQ(u"1234 5678 664", rights());

  // A replacement is a new file in the folder, so the member has to be able to write there.
  chmod(folder.Native().c_str(), 0777);
  EXPECT_EQ(0, InChild(false, [&] {
              const gid_t group = 5678;
              if (setgroups(1, &group) != 0 || setgid(65534) != 0 || setuid(65534) != 0) return 1;
              return WriteWholeFile(path, "a member's") ? 0 : 2;
            }));
  // The member becomes the owner, as he cannot give files to somebody else, but he can give the
  // file to a group that he is in.
  EXPECT_EQ(u"65534 5678 664", rights());
  EXPECT_EQ("a member's", ReadText(path));

  // Who is not in the group cannot give it the new file: his own group gets no more than all others.
  ASSERT_EQ(0, chown(NativePath(path).c_str(), 65534, 5678));
  ASSERT_EQ(0, chmod(NativePath(path).c_str(), 0664));
  EXPECT_EQ(0, InChild(false, [&] {
              if (setgroups(0, nullptr) != 0 || setgid(65534) != 0 || setuid(65534) != 0) return 1;
              return WriteWholeFile(path, "no member's") ? 0 : 2;
            }));
  // 664 becomes 644: the group is now another one, and it keeps just the 4 that all others have.
  EXPECT_EQ(u"65534 65534 644", rights());

  // An access list: its user 1234 may read, and the group nothing, though its bits say so.
  constexpr uint32_t kAll = 0xFFFFFFFF;  // an id that names nobody
  const uint32_t list[] = {2,    0x60001, kAll, 0x40002, 1234, 4,
                           kAll, 0x40010, kAll, 0x20,    kAll};  // the version; rights and kind, id
  constexpr char kList[] = "system.posix_acl_access";
  // Not every file system keeps such lists; where this one cannot be set, the part that needs it
  // is left out.
  if (setxattr(NativePath(path).c_str(), kList, list, sizeof(list), 0) == 0) {
    // One byte more than the list needs, so that a longer one would show in the size.
    char kept[sizeof(list) + 1] = {};
    ASSERT_TRUE(WriteWholeFile(path, "root's"));
    ASSERT_EQ(ssize_t{sizeof(list)}, getxattr(NativePath(path).c_str(), kList, kept, sizeof(kept)));
    EXPECT_EQ(0, memcmp(list, kept, sizeof(list)));
    // Who is in the list goes on reading what another one writes, be that one in the group or not.
    ASSERT_EQ(0, chown(NativePath(path).c_str(), 65534, 5678));
    EXPECT_EQ(0, InChild(false, [&] {
                if (setgroups(0, nullptr) != 0 || setgid(65534) != 0 || setuid(65534) != 0)
                  return 1;
                return WriteWholeFile(path, "no member's") ? 0 : 2;
              }));
    EXPECT_EQ(ssize_t{sizeof(list)}, getxattr(NativePath(path).c_str(), kList, kept, sizeof(kept)));
    EXPECT_EQ(0, memcmp(list, kept, sizeof(list)));
    // The folder's list is for what is new there.
    ASSERT_EQ(0, removexattr(NativePath(path).c_str(), kList));
    ASSERT_EQ(0,
              setxattr(folder.Native().c_str(), "system.posix_acl_default", list, sizeof(list), 0));
    ASSERT_TRUE(WriteWholeFile(path, "root's"));
    // The system gives the folder's list to a new file as it is made. The replaced file had none,
    // so the new one must not keep it.
    EXPECT_EQ(-1, getxattr(NativePath(path).c_str(), kList, nullptr, 0));
    ASSERT_EQ(0, removexattr(folder.Native().c_str(), "system.posix_acl_default"));
  }

  // But in a folder such as /tmp somebody may have put it there to read what the user writes.
  chmod(folder.Native().c_str(), 01777);
  EXPECT_FALSE(CanWriteWholeFile(path));
  EXPECT_EQ(kErrorAccessDenied, ErrorOf([&] { return WriteWholeFile(path, "root's"); }));
}

// Who may write the folder can give the name of the new file to another one, to have its rights changed.
TEST(Files, AReplacementIsNothingThatOthersGiveItsName) {
  TempFolder folder;
  const String path = folder / u"shared.loc", letter = folder / u"letter";
  WriteText(path, "old");
  WriteText(letter, "private");
  ASSERT_EQ(0, chmod(NativePath(path).c_str(), 0664));
  ASSERT_EQ(0, chmod(NativePath(letter).c_str(), 0600));
  String given;
  // Runs as soon as the new file exists: moves it away and puts the private letter under its name.
  // Code that went on by name would give the letter the rights 0664 and move it to the path of the
  // shared file.
  when_made = [&](const char* made) {
    given = ToWide(made);
    std::filesystem::rename(made, folder.Native() + "/moved");
    std::filesystem::rename(NativePath(letter), made);
  };
  EXPECT_FALSE(WriteWholeFile(path, "new"));
  EXPECT_EQ("old", ReadText(path));
  // The letter is still there under the name it was given, neither deleted nor written over.
  EXPECT_EQ("private", ReadText(given));
  EXPECT_EQ(std::filesystem::perms(0600), std::filesystem::status(NativePath(given)).permissions());
}

// The file of somebody else, who has waited until its path was found free.
TEST(Files, WhatIsPrivateGoesIntoNoFileThatOthersPutThere) {
  TempFolder folder;
  const String letter = folder / u"letter", path = folder / u"copy";
  ASSERT_EQ(0, chmod(folder.Native().c_str(), 0755));
  WriteText(letter, "private");
  ASSERT_EQ(0, chmod(NativePath(letter).c_str(), 0600));
  // While this lives, what is written is meant to be no more open than the letter, which has 0600.
  const AsPrivateAs original({letter});
  // Runs between the look at the path and the opening of the file. The file then exists with
  // rights for all, and kCreate by itself would be content with it.
  before_made = [](const char* made) {
    WriteText(ToWide(made), "open");
    chmod(made, 0666);
  };
  EXPECT_EQ(kErrorAccessDenied, ErrorOf([&] { return CFile().Open(path, FileMode::kCreate); }));
  EXPECT_EQ("open", ReadText(path));
}

// What a link leads to says only who may not read what takes its place.
TEST(Files, WhatReplacesALinkIsAsPrivateAsBoth) {
  TempFolder folder;
  const String link = folder / u"link", file = folder / u"file", copied = folder / u"copied";
  const auto rights = [&] {
    return std::filesystem::symlink_status(NativePath(link)).permissions();
  };
  // The columns are the rights of the file behind the link, those of the copied file, the mask and
  // the result. What remains is what all three allow: 0600 with 0644 gives 0600, and 0644 under
  // the mask 077 gives 0600 as well.
  for (const auto& [linked, original, mask, wanted] : {std::array{0644, 0644, 022, 0644},
                                                       {0600, 0644, 022, 0600},
                                                       {0644, 0600, 022, 0600},
                                                       {0644, 0644, 077, 0600}}) {
    WriteText(file, "linked");
    WriteText(copied, "copied");
    chmod(NativePath(file).c_str(), linked);
    chmod(NativePath(copied).c_str(), original);
    std::filesystem::remove(NativePath(link));
    std::filesystem::create_symlink("file", NativePath(link));
    const mode_t usual = umask(mask);
    EXPECT_TRUE(CopyFile(copied, link));
    // Put back before the checks, as the mask counts for the whole process.
    umask(usual);
    // The rights are those of the name itself and not of what it leads to, so they also show that
    // a file has taken the place of the link.
    EXPECT_EQ(std::filesystem::perms(wanted), rights());
    EXPECT_EQ("linked", ReadText(file));
    std::filesystem::remove(NativePath(link));
    std::filesystem::create_symlink("file", NativePath(link));
    chmod(NativePath(copied).c_str(), 0600);
    // The copied file starts with 0600 and must keep it: the rights of a link say nothing about
    // who may read.
    GiveRightsOf(NativePath(link), NativePath(copied));  // which are all
    EXPECT_EQ(std::filesystem::perms(0600),
              std::filesystem::status(NativePath(copied)).permissions());
  }
}

// A file that is being written is as large as an index.
TEST(Files, WhatAKilledProcessLeavesGoesWithTheNextReplacement) {
  TempFolder folder;
  if (!ScratchHold::IsPossible(folder / u"")) GTEST_SKIP() << "on this file system they stay";
  const String path = folder / u"Streets.lox", foreign = folder / u"vrel-notes.txt";
  const auto count = [&] {
    std::vector<FolderEntry> entries;
    EXPECT_TRUE(ListFolder(folder / u"", u"*", &entries));
    // The folder itself and the one above are listed too and do not count.
    return entries.size() - 2;
  };
  WriteText(foreign, "kept");
  // This replacement is still under way, and its file must outlast the cleaning that the other one
  // brings about.
  FileReplacement living;
  ASSERT_TRUE(living.Begin(path));
  WriteText(living.Scratch(), "whole");
  InChild(false, [&] {
    FileReplacement killed;
    CFile file;
    if (killed.Begin(path, &file)) file.Write("half", 4);
    _exit(0);
    return 0;
  });
  // The foreign file, the one of the living replacement and the one that the killed process left.
  EXPECT_EQ(3u, count());
  EXPECT_TRUE(WriteWholeFile(folder / u"other", "x"));
  // Still three: the new file has come and the leftover of the killed process has gone.
  EXPECT_EQ(3u, count());
  EXPECT_TRUE(FileExists(foreign));
  EXPECT_TRUE(living.Finish());
  EXPECT_EQ("whole", ReadText(path));
}

TEST(Files, AClaimedPathHasOneHolderAtATimeThreads) {
  TempFolder folder;
  const String path = folder / u"Streets.adding";
  // Takes the path and gives it back at once, as the claim is a temporary.
  const auto take = [&] { return PathClaim().Take(path); };
  {
    PathClaim first;
    ASSERT_TRUE(first.Take(path));
    EXPECT_EQ(kErrorSharing, ErrorOf(take));
    // The claim holds against this process, as above, and against another one.
    EXPECT_EQ(kErrorSharing, InChild(false, [&] { return static_cast<int>(ErrorOf(take)); }));
  }
  // A claim that ends in the usual way takes its file with it.
  EXPECT_FALSE(FileExists(path));
  // A process that was killed leaves the file, not the claim.
  InChild(false, [&] {
    PathClaim killed;
    killed.Take(path);
    _exit(0);
    return 0;
  });
  EXPECT_TRUE(FileExists(path));
  // The file is still there but nobody holds it, so it is no obstacle.
  EXPECT_TRUE(take());

  std::atomic<int> holders = 0, most = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      for (int round = 0; round < 500; ++round) {
        PathClaim claim;
        // A refusal is expected here, as the others hold the path now and then.
        if (!claim.Take(path)) continue;
        // Counted while the claim is alive, so two holders at a time would make it 2.
        const int now = ++holders;
        if (now > most) most = now;
        --holders;
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(1, most);
}

// Anybody can send a file with the name of a leftover.
TEST(Files, AClaimTakesOverOnlyWhatWasLeftHere) {
  TempFolder folder;
  if (!ScratchHold::IsPossible(folder / u"")) GTEST_SKIP() << "on this file system nothing counts";
  const String left = folder / u"left", victim = folder / u"victim";
  InChild(false, [&] {
    PathClaim killed;
    killed.Take(left);
    _exit(0);
    return 0;
  });
  WriteText(victim, "kept");
  WriteText(folder / u"empty", "");
  // The copy has the same bytes as the leftover, so the contents alone must not be enough.
  std::filesystem::copy_file(NativePath(left), folder.Native() + "/copied");
  std::filesystem::create_symlink("left", folder.Native() + "/link to it");
  std::filesystem::create_symlink("victim", folder.Native() + "/link");
  ASSERT_EQ(0, mkfifo(NativePath(folder / u"pipe").c_str(), 0444));
  for (const char16_t* name : {u"empty", u"copied", u"link to it", u"link", u"pipe"}) {
    const String path = folder / name;
    // Gives 0 if the path was not taken, 1 if it was taken with something left by a killed
    // process, and 2 if it was taken without.
    const auto is_left = [&](auto take) {
      return InChild(false, [&] {
        alarm(10);  // a pipe would never answer
        PathClaim claim;
        return (claim.*take)(path) ? claim.IsLeft() ? 1 : 2 : 0;
      });
    };
    // TakeOver wants a leftover and refuses all five, and what it refuses has to stay where it is.
    EXPECT_EQ(0, is_left(&PathClaim::TakeOver)) << ToUtf8(path);
    EXPECT_TRUE(std::filesystem::symlink_status(NativePath(path)).type() !=
                std::filesystem::file_type::not_found);
    // Take is content with these paths, but it must not call them left.
    EXPECT_EQ(2, is_left(&PathClaim::Take)) << ToUtf8(path);
  }
  // The link led to this file, which was neither emptied nor written.
  EXPECT_EQ("kept", ReadText(victim));
  // Who may write the folder could give it the name of a claim on something else.
  const String renamed = folder / u"renamed";
  ASSERT_TRUE(MoveFile(left, renamed, false));
  EXPECT_FALSE(PathClaim().TakeOver(renamed));
  // Or move it into another folder, which would be deleted for it.
  const String moved = folder / u"taxes/left";
  ASSERT_TRUE(CreateFolder(folder / u"taxes") && MoveFile(renamed, moved, false));
  EXPECT_FALSE(PathClaim().TakeOver(moved));
  // Back at its own name and folder the same file counts again, so the two refusals came from the
  // place and had not harmed it.
  ASSERT_TRUE(MoveFile(moved, left, false));
  PathClaim next;
  EXPECT_TRUE(next.TakeOver(left) && next.IsLeft());
}

// Who may write the folder needs the lock, whatever the mask of its maker.
TEST(Files, AClaimIsLockedByNobodyWhoMayOnlyRead) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can be two users";
  TempFolder folder;
  const std::string native = folder.Native();
  const struct {
    mode_t rights;
    uid_t owner;
    gid_t group;
    bool may_write;
  } cases[] = {{0755, 0, 1234, false},
               {0755, 65534, 1234, true},
               {0775, 0, 1234, false},
               {0775, 0, 65534, true},
               {0777, 0, 1234, true}};
  // One mask takes almost nothing away and the other everything from group and others; the outcome
  // must be the same for both.
  for (const mode_t mask : {0002, 0077}) {
    const mode_t old = umask(mask);
    for (const auto& [rights, owner, group, may_write] : cases) {
      ASSERT_EQ(0, chmod(native.c_str(), rights) | chown(native.c_str(), owner, group));
      PathClaim claim;
      when_made = [](const char* made) {  // nor before its rights are set
        EXPECT_EQ(std::filesystem::perms(0600), std::filesystem::status(made).permissions());
      };
      ASSERT_TRUE(claim.Take(folder / u"left"));
      // Being able to open the file, if just for reading, is enough to lock it. So who may read it
      // has to follow from who may write the folder.
      EXPECT_EQ(may_write, InChild(/*ordinary=*/true,
                                   [&] { return open((native + "/left").c_str(), O_RDONLY) >= 0; }))
          << std::oct << rights << " " << group;
    }
    umask(old);
  }
}

// Others can give its name to a file that they may write, and a claim was one.
TEST(Files, WhatOthersMayWriteIsNoLogAndNoLeftoverOfTheUser) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can be two users";
  TempFolder folder;
  const String log = folder / u"a.log", left = folder / u"left";
  const std::string native = folder.Native();
  // The last two columns are for kKeep and for OpenLog. They differ in the last case alone: where
  // a group may write the folder, a log with 0644 is refused by kKeep and still opened by OpenLog.
  for (const auto& [folder_rights, rights, is_log, is_open] : {std::tuple{01777, 0600, true, true},
                                                               {01777, 0644, true, true},
                                                               {01777, 0666, false, false},
                                                               {0755, 0644, true, true},
                                                               {0775, 0600, true, true},
                                                               {0775, 0644, false, true}}) {
    ASSERT_EQ(0, chmod(native.c_str(), folder_rights) | chown(native.c_str(), 0, 1234));
    WriteText(log, "");
    ASSERT_EQ(0, chmod(NativePath(log).c_str(), rights));
    EXPECT_EQ(is_log, CFile().Open(log, FileMode::kKeep)) << std::oct << folder_rights << rights;
    FILE* const stream = OpenLog(log);  // which the host has named
    EXPECT_EQ(is_open, stream != nullptr) << std::oct << folder_rights << rights;
    if (stream) fclose(stream);
  }
  ASSERT_EQ(0, chmod(native.c_str(), 01777));
  PathClaim claim;
  ASSERT_TRUE(claim.Take(left));
  // Everybody may write this folder, so everybody has to be able to lock the claim, which takes
  // the right to read but not to write.
  EXPECT_EQ(std::filesystem::perms(0644), std::filesystem::status(NativePath(left)).permissions());
  claim.Leave();
  ASSERT_EQ(0, chmod(NativePath(left).c_str(), 0666));
  EXPECT_FALSE(PathClaim().TakeOver(left));
  // Just the rights change between the two tries, so the refusal above came from them.
  ASSERT_EQ(0, chmod(NativePath(left).c_str(), 0644));
  EXPECT_TRUE(!ScratchHold::IsPossible(left) || PathClaim().TakeOver(left));
}

TEST(Files, NothingWaitsForAnotherUsersPipe) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  TempFolder folder;
  const String pipe = folder / u"Town.saving";
  ASSERT_EQ(0, mkfifo(NativePath(pipe).c_str(), 0444));
  // The mask has taken bits from the mode given to mkfifo, and the pipe has to be open to all, or
  // the rights alone would explain the refusal.
  ASSERT_EQ(0, chmod(NativePath(pipe).c_str(), 0666));
  ASSERT_EQ(0, chown(NativePath(pipe).c_str(), 1234, 1234));
  ASSERT_EQ(0, chmod(folder.Native().c_str(), 01777));
  for (const bool is_log : {false, true}) {
    EXPECT_EQ(kErrorAccessDenied, InChild(/*ordinary=*/true, [&] {
                // Ends a child that hangs, as opening a pipe can wait for its other end without
                // limit.
                alarm(10);
                return static_cast<int>(ErrorOf(
                    [&] { return is_log ? OpenLog(pipe) != nullptr : PathClaim().Take(pipe); }));
              }));
  }
}

// In a path they would lead to another place.
TEST(Files, NamesWithASeparatorAreNotListed) {
  TempFolder folder;
  // On this system a backslash is an ordinary letter, so this is a single name. NativePath would
  // make separators of them, and the path would lead two folders up.
  std::ofstream(folder.Native() + "/..\\..\\.bashrc") << "x";
  std::vector<FolderEntry> entries;
  EXPECT_TRUE(ListFolder(folder / u"", u"*", &entries));
  EXPECT_EQ(2u, entries.size());  // the folder itself and the one above
}

TEST(Files, FoldersAreListedByPattern) {
  TempFolder folder;
  for (const auto* name : {u"a.loc", u"B.LOC", u"a.locb", u"Addresses", u"Addresses.ggd"}) {
    WriteText(folder / name, "four");
  }
  const auto list = [&](std::u16string_view pattern) {
    std::vector<FolderEntry> entries;
    EXPECT_TRUE(ListFolder(folder / u"", pattern, &entries));
    std::vector<std::string> names;
    for (const FolderEntry& entry : entries) names.push_back(ToUtf8(entry.name));
    return names;
  };
  // Case does not count in patterns, and the extension has to match to its end: a.locb stays out.
  EXPECT_THAT(list(u"*.loc"), ElementsAre("a.loc", "B.LOC"));
  EXPECT_THAT(list(u"addresses"), ElementsAre("Addresses"));
  // Sorted without regard to case, so Addresses comes before B.LOC.
  EXPECT_THAT(list(u"*"),
              ElementsAre(".", "..", "a.loc", "a.locb", "Addresses", "Addresses.ggd", "B.LOC"));
  // No match is an empty list and not a failure, as the lambda expects success.
  EXPECT_THAT(list(u"none"), IsEmpty());
}

// One that came out of an archive may lead to any file of the user, or to where others read a new one.
TEST(Files, NothingIsWrittenWhereALinkLeads) {
  // One target exists and the other does not. Through the link to the missing one, an open that
  // creates files would make it there.
  for (const char* target : {"old", "new"}) {
    TempFolder folder;
    const String link = folder / u"Town.lox";
    WriteText(folder / u"old", "due");
    ASSERT_EQ(0, chmod(NativePath(folder / u"old").c_str(), 0602));
    std::filesystem::create_symlink(target, NativePath(link));
    // Each of these would write in place and so into the target of the link.
    for (const FileMode mode : {FileMode::kUpdate, FileMode::kCreate, FileMode::kKeep}) {
      EXPECT_FALSE(CFile().Open(link, mode));
    }
    EXPECT_EQ(nullptr, OpenLog(link));
    // Writing the whole file is allowed, since it puts a new file where the link was instead of
    // following it.
    EXPECT_TRUE(CanWriteWholeFile(link) && WriteWholeFile(link, "whole"));
    EXPECT_FALSE(std::filesystem::is_symlink(NativePath(link)));
    if (target == std::string("old")) {  // private there, and given to strangers
      const auto rights = std::filesystem::status(NativePath(link)).permissions();
      EXPECT_EQ(0600, static_cast<int>(rights));
    }
    EXPECT_EQ("whole", ReadText(link));
    EXPECT_EQ("due", ReadText(folder / u"old"));
    // Nothing has appeared where the dangling link led.
    EXPECT_FALSE(FileExists(folder / u"new"));
  }
}

TEST(Files, LiesBelowWhereLinksLead) {
  TempFolder folder;
  const std::string native = folder.Native();
  for (const char* each : {"/loc/shared", "/loc/.m2", "/locked"}) {
    std::filesystem::create_directories(native + each);
  }
  for (const char16_t* file : {u"a.xml", u"loc/a.xml", u"loc/shared/a.xml", u"loc/.m2/a.xml",
                               u"loc/.a.xml", u"locked/a.xml"}) {
    WriteText(folder / file, "<a/>");
  }
  std::filesystem::create_symlink("../a.xml", native + "/loc/link.xml");
  std::filesystem::create_symlink("shared/a.xml", native + "/loc/inner.xml");
  std::filesystem::create_directory_symlink("..", native + "/loc/up");
  std::filesystem::create_directory_symlink("loc", native + "/other");
  // What counts is where a path ends after links and dots: link.xml and up lead out, while
  // inner.xml stays inside. The folder locked merely begins with the same letters, names that
  // begin with a dot are refused, and so is what does not exist.
  for (const auto& [path, lies_below] :
       std::initializer_list<std::pair<const char16_t*, bool>>{{u"loc/a.xml", true},
                                                               {u"loc/shared/a.xml", true},
                                                               {u"loc/inner.xml", true},
                                                               {u"other/shared/../a.xml", true},
                                                               {u"loc/link.xml", false},
                                                               {u"loc/up/a.xml", false},
                                                               {u"loc/../a.xml", false},
                                                               {u"locked/a.xml", false},
                                                               {u"loc/.m2/a.xml", false},
                                                               {u"loc/.a.xml", false},
                                                               {u"loc/missing.xml", false}}) {
    EXPECT_EQ(lies_below, LiesBelow(folder / path, folder / u"loc")) << ToUtf8(path);
    // The same folder, named through a link and with a separator at its end, has to give the same
    // answers.
    EXPECT_EQ(lies_below, LiesBelow(folder / path, folder / u"other/")) << ToUtf8(path);
  }
  EXPECT_FALSE(LiesBelow(folder / u"a.xml", u""));
}

TEST(Files, LinksAreMarkedInLists) {
  TempFolder folder;
  ASSERT_TRUE(CreateFolder(folder / u"real"));
  WriteText(folder / u"file", "four");
  std::filesystem::create_directory_symlink("real", folder.Native() + "/to_folder");
  std::filesystem::create_symlink("file", folder.Native() + "/to_file");
  std::filesystem::create_symlink("nowhere", folder.Native() + "/to_nothing");
  std::vector<FolderEntry> entries;
  ASSERT_TRUE(ListFolder(folder / u"", u"*", &entries));
  std::string seen;
  for (const FolderEntry& entry : entries) {
    // The size is 4 for the text "four", so a link to the file shows the size of its target. A
    // link that leads nowhere is listed as well.
    seen += ToUtf8(entry.name) + (entry.is_folder ? " folder" : "") +
            (entry.is_link ? " link" : "") + (entry.size == 4 ? " 4" : "") + ";";
  }
  EXPECT_EQ(
      ". folder;.. folder;file 4;real folder;to_file link 4;to_folder folder link;to_nothing link;",
      seen);
}

// ---- CFile -------------------------------------------------------------------------------------

TEST(CFile, ASecondWriterIsRefusedAndTheFirstOnesBytesStay) {
  TempFolder folder;
  const String path = folder / u"a.loc";
  CFile first;
  ASSERT_TRUE(first.Open(path, FileMode::kCreate));
  first.Write("whole", 5);
  const auto second = [&](FileMode mode) {
    return ErrorOf([&] { return CFile().Open(path, mode); });
  };
  for (const FileMode mode :
       {FileMode::kCreate, FileMode::kKeep, FileMode::kUpdate, FileMode::kRead}) {
    // The refusal holds within the process and, as 32, for another one. kRead is refused as well
    // while somebody writes.
    EXPECT_EQ(kErrorSharing, second(mode));
    EXPECT_EQ(32, InChild(false, [&] { return second(mode); }));
  }
  // kCreate empties a file, but it must not do so before it knows that nobody else has it open.
  EXPECT_EQ("whole", ReadText(path));
  first.Close();

  CFile reader;
  ASSERT_TRUE(reader.Open(path, FileMode::kRead));
  // Readers may share the file, but a writer has to wait until they are gone.
  EXPECT_EQ(0u, second(FileMode::kRead));
  EXPECT_EQ(kErrorSharing, second(FileMode::kUpdate));
  EXPECT_EQ(kErrorSharing, second(FileMode::kCreate));
  EXPECT_EQ("whole", ReadText(path));
  reader.Close();
  // kKeep leaves the bytes where they are; kCreate below cuts the file to nothing.
  EXPECT_EQ(0u, second(FileMode::kKeep));
  EXPECT_EQ("whole", ReadText(path));
  EXPECT_EQ(0u, second(FileMode::kCreate));
  EXPECT_EQ("", ReadText(path));
}

// Everybody who may read a file can lock it so.
TEST(CFile, IsReadWhateverLocksOtherReadersTake) {
  TempFolder folder;
  const String path = folder / u"a.lox";
  WriteText(path, "whole");
  const int other = open(NativePath(path).c_str(), O_RDONLY);
  struct flock all = {};
  all.l_type = F_RDLCK;
  // The system keeps the two kinds of locks apart, so both are taken here. With a length of 0 the
  // second reaches to the end of the file, however far that is.
  EXPECT_EQ(0, flock(other, LOCK_EX));
  EXPECT_EQ(0, fcntl(other, F_OFD_SETLK, &all));
  std::string bytes;
  EXPECT_TRUE(ReadWholeFile(path, &bytes));
  EXPECT_EQ("whole", bytes);
  close(other);
}

// The system drops them with any descriptor of the file that the process closes: databases are locked so.
TEST(CFile, ReadingLeavesTheProcessItsLocks) {
  TempFolder folder;
  const String path = folder / u"town.gpkg";
  // The length is given because the text ends with a NUL that belongs to it.
  const std::string rows("SQLite format 3\0", 16);
  WriteText(path, rows);
  const OwnedFile database = open(NativePath(path).c_str(), O_RDWR);
  // Sets or asks for a lock on one byte at 1 << 30, far behind the end of the file, which the
  // system allows. When asked, it returns the kind of a lock that stands in the way, or F_UNLCK.
  const auto lock = [&](int how, short type) {
    struct flock place = {type, SEEK_SET, /*l_start=*/1 << 30, /*l_len=*/1, /*l_pid=*/0};
    EXPECT_EQ(0, fcntl(database, how, &place));
    return place.l_type;
  };
  const auto count_open = [] {
    const std::filesystem::directory_iterator all("/proc/self/fd");
    return std::distance(begin(all), end(all));
  };
  const auto before = count_open();
  for (const short type : {F_RDLCK, F_WRLCK}) {
    lock(F_SETLK, type);
    for (int i = 0; i < 20; ++i) {
      std::string bytes;
      EXPECT_TRUE(ReadWholeFile(path, &bytes));
      EXPECT_EQ(rows, bytes);
    }
    // A question of the F_OFD kind sees the lock of this very process as a foreign one. Had some
    // close dropped it, F_UNLCK would come back.
    EXPECT_EQ(type, lock(F_OFD_GETLK, F_WRLCK));
    // One descriptor stays open for all twenty reads instead of being closed, as closing it would
    // drop the lock.
    EXPECT_EQ(before + 1, count_open());
    EXPECT_TRUE(CFile().Open(path, FileMode::kUpdate)) << "no reader is left";
  }
  lock(F_SETLK, F_UNLCK);
  CFile other;  // its lock counts as one of another process
  EXPECT_TRUE(other.Open(path, FileMode::kRead));
  for (const int kept : {1, 0}) {
    // A store may lock it at any time.
    const auto store = kept ? KeepLocksOf(NativePath(path)) : nullptr;
    std::string bytes;
    EXPECT_TRUE(ReadWholeFile(path, &bytes));
    // One is for the other file object. A further one stays open just while the store is held;
    // without it, and with no lock left, reading closes what it opened.
    EXPECT_EQ(before + 1 + kept, count_open());
  }
}

TEST(CFile, ReadsWritesAndCutsBeyondFourGiB) {
  TempFolder folder;
  CFile file;
  ASSERT_TRUE(file.Open(folder / u"big", FileMode::kCreate));
  // 5 GiB does not fit into 32 bits: a position cut to them would land at 1 GiB.
  constexpr uint64_t kFar = 5ull << 30;
  // Seeking behind the end is allowed; the gap takes no space on most file systems and reads as
  // zeros.
  file.Seek(kFar);
  file.Write("0123456789", 10);
  EXPECT_EQ(kFar + 10, file.GetLength());
  EXPECT_EQ(kFar + 10, file.GetPosition());
  char buffer[100] = {};
  file.Seek(kFar + 4);
  EXPECT_EQ(6u, file.Read(buffer, 100));
  EXPECT_STREQ("456789", buffer);
  EXPECT_EQ(0u, file.Read(buffer, 100));
  file.Seek(kFar - 30);
  // 30 bytes of the gap and the 10 written ones.
  EXPECT_EQ(40u, file.Read(buffer, 100));
  EXPECT_EQ(7u, file.ReadAt(kFar + 3, buffer, 100));
  EXPECT_EQ(0, memcmp("3456789", buffer, 7));
  // ReadAt has not moved the position, which is still where the read before it ended.
  EXPECT_EQ(kFar + 10, file.GetPosition());

  file.Seek(3);
  // Cuts at the current position, which was just set to 3.
  file.SetEndOfFile();
  EXPECT_EQ(3u, file.GetLength());
  EXPECT_THROW(file.Seek(UINT64_MAX), CFileException);
  // A seek that fails leaves the position as it was.
  EXPECT_EQ(3u, file.GetPosition());
  file.Flush();
}

TEST(CFile, FailuresAreThrownWithTheirCause) {
  // Returns the error that the call throws. If it throws none, kErrorOther comes back, which none
  // of the checks below expects.
  const auto cause = [](auto&& call) {
    try {
      call();
    } catch (const CFileException& failure) {
      return failure.error;
    }
    return uint32_t{kErrorOther};
  };
  CFile full;
  // This device can be opened, but each write to it fails as on a full disk.
  ASSERT_TRUE(full.Open(u"/dev/full", FileMode::kUpdate));
  EXPECT_EQ(kErrorDiskFull, cause([&] { full.Write("x", 1); }));

  CFile closed;
  char byte;
  EXPECT_EQ(kErrorNotOpen, cause([&] { closed.Read(&byte, 1); }));
  EXPECT_EQ(kErrorNotOpen, cause([&] { closed.Write(&byte, 1); }));
  EXPECT_EQ(kErrorNotOpen, cause([&] { closed.Seek(0); }));
  EXPECT_EQ(kErrorNotOpen, cause([&] { closed.GetLength(); }));
  EXPECT_EQ(kErrorNotOpen, cause([&] { closed.Flush(); }));
  // Closing a file that is not open has to pass without an exception.
  closed.Close();
}

// Those between here and the host know only that something failed, or take it for damage.
TEST(CFile, TellsWhatTheMachineRanOutOf) {
  CFile full;
  ASSERT_TRUE(full.Open(u"/dev/full", FileMode::kUpdate));
  EXPECT_THROW(full.Write("x", 1), CFileException);
  // The cause can be fetched after the exception has been caught, for callers that learn just of a
  // failure.
  EXPECT_EQ(u"The disk is full: /dev/full.", TakeErrorText());

  // The sanitizer has seen all objects by now: it looks at new ones by a file.
  rlimit files = {};
  ASSERT_EQ(0, getrlimit(RLIMIT_NOFILE, &files));
  // The hard limit stays as it is, since an ordinary user could not raise it again.
  const rlimit none = {0, files.rlim_max};
  ASSERT_EQ(0, setrlimit(RLIMIT_NOFILE, &none));
  const bool is_open = CFile().Open(u"/proc/self/status", FileMode::kRead);
  // Restored before the checks, which may need files themselves.
  ASSERT_EQ(0, setrlimit(RLIMIT_NOFILE, &files));
  EXPECT_FALSE(is_open);
  EXPECT_EQ(u"Too many open files: /proc/self/status.", TakeErrorText());
}

TEST(CFile, TakesNoPlaceOfClosedStreams) {
  const TempFolder folder;
  EXPECT_EQ(0, InChild(/*ordinary=*/false, [&] {
              // The system gives the lowest free number to the next file. A file with the number 1
              // would receive whatever the process prints.
              for (const int stream : {0, 1, 2}) close(stream);
              CFile made, next, scratch;
              const NamedArea area(u"streams", 1, 100, [](void*) {});
              const bool is_done = made.Open(folder / u"a", FileMode::kCreate) &&
                                   next.CreateNew(folder / u"b") &&
                                   scratch.CreateScratch(folder / u"c") && area.Memory();
              // Each write has to fail, which shows that none of the four has ended up under a
              // number of the streams.
              for (const int stream : {0, 1, 2}) {
                if (write(stream, "hello", 5) >= 0) return 2;
              }
              return is_done ? 0 : 1;
            }));
}

TEST(CFile, NewFilesAndLogsBelongToTheirOwnerOnly) {
  TempFolder folder;
  const auto rights = [](const String& path) {
    struct stat status = {};
    stat(NativePath(path).c_str(), &status);
    return status.st_mode & 0777;
  };
  const String path = folder / u"new";
  ASSERT_TRUE(CFile().CreateNew(path));
  EXPECT_EQ(0600u, rights(path));
  EXPECT_EQ(kErrorAlreadyExists, ErrorOf([&] { return CFile().CreateNew(path); }));
  EXPECT_EQ(kErrorPathNotFound, ErrorOf([&] { return CFile().CreateNew(folder / u"none/new"); }));

  ASSERT_TRUE(CFile().Open(folder / u"log", FileMode::kKeep));
  EXPECT_EQ(0600u, rights(folder / u"log"));
}

// Archives can give one more name to any file of the user.
TEST(CFile, WhatIsWrittenInPlaceHasOneName) {
  TempFolder folder;
  WriteText(folder / u"letter.txt", "Dear Anna,");
  std::filesystem::create_hard_link(folder.Native() + "/letter.txt", folder.Native() + "/log");
  for (const FileMode mode : {FileMode::kUpdate, FileMode::kCreate, FileMode::kKeep}) {
    // The file has two names, and writing through one would change what the other shows.
    EXPECT_EQ(kErrorAccessDenied, ErrorOf([&] { return CFile().Open(folder / u"log", mode); }));
  }
  EXPECT_EQ(nullptr, OpenLog(folder / u"log"));
  EXPECT_EQ("Dear Anna,", ReadText(folder / u"letter.txt"));
  ASSERT_TRUE(DeleteFile(folder / u"letter.txt"));
  // With the other name gone the same file is accepted, so the refusal was for the second name
  // alone.
  EXPECT_TRUE(CFile().Open(folder / u"log", FileMode::kCreate));
}

TEST(CFile, ScratchFilesHaveNoNameAndNoPast) {
  TempFolder folder;
  WriteText(folder / u"kept", "kept");
  // The name is taken by a link, which must not lead the scratch file into the kept one.
  std::filesystem::create_symlink("kept", folder.Native() + "/scratch");
  CFile first, second;
  ASSERT_TRUE(first.CreateScratch(folder / u"scratch"));
  first.Write("first", 5);
  // The same path a second time gives another, empty file, and the first keeps its 5 bytes.
  ASSERT_TRUE(second.CreateScratch(folder / u"scratch"));
  EXPECT_EQ(0u, second.GetLength());
  EXPECT_EQ(5u, first.GetLength());
  struct stat status;
  ASSERT_EQ(0, fstat(first.Descriptor(), &status));
  EXPECT_EQ(0600u, status.st_mode & 0777);
  std::vector<FolderEntry> left;
  ASSERT_TRUE(ListFolder(folder / u"", u"*", &left));
  // Beside those two just the kept file is left: the link has gone, and neither scratch file has a
  // name.
  ASSERT_EQ(3u, left.size());  // with "." and ".."
  EXPECT_EQ("kept", ReadText(folder / u"kept"));
  EXPECT_EQ(kErrorAccessDenied, ErrorOf([&] { return first.CreateScratch(folder / u""); }));
  EXPECT_EQ(kErrorPathNotFound, ErrorOf([&] { return first.CreateScratch(folder / u"none/x"); }));
}

TEST(OpenLog, WritesAtTheEnd) {
  TempFolder folder;
  // Opened anew for each line, so the second would write over the first if the log did not
  // continue at its end.
  for (const char* line : {"one\r\n", "two\r\n"}) {
    FILE* file = OpenLog(folder / u"log.txt");
    ASSERT_NE(nullptr, file);
    fputs(line, file);
    fclose(file);
  }
  EXPECT_EQ("one\r\ntwo\r\n", ReadText(folder / u"log.txt"));
  EXPECT_EQ(kErrorAccessDenied, ErrorOf([&] { return OpenLog(folder / u"") != nullptr; }));
}

}  // namespace

}  // namespace Vrel
