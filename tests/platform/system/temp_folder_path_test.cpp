#include "platform/system/temp_folder_path.h"

#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <atomic>
#include <fstream>
#include <thread>
#include <vector>

#include "in_child.h"
#include "killed_process.h"
#include "platform/core/installation.h"
#include "platform/system/errors.h"
#include "platform/system/files.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

namespace fs = std::filesystem;

TEST(TempFolderPath, IsItsUsersAloneAndGoesWithAllContent) {
  String path;
  {
    CTempFolderPath folder, other;
    path = folder.Text();
    EXPECT_NE(path, other.Text());
    EXPECT_TRUE(path.starts_with(VrelOSDir::GetTempPathW()));
    EXPECT_FALSE(FolderExists(path));
    ASSERT_TRUE(folder.Create());
    struct stat status;
    ASSERT_EQ(stat(NativePath(path).c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0700u);
    fs::create_directories(NativePath(path) + "/a/b/c");
    std::ofstream(NativePath(path) + "/a/b/file\xFF.dat") << "x";  // a name that is no UTF-8
  }
  EXPECT_FALSE(FolderExists(path));
}

TEST(TempFolderPath, OfAKilledProcessGoesWithTheNextOne) {
  TempFolder parent;
  if (!ScratchHold::IsPossible(parent / u"")) GTEST_SKIP() << "on this file system they stay";
  CTempFolderPath living(parent / u"");
  ASSERT_TRUE(living.Create());
  InChild(false, [&] {
    CTempFolderPath killed(parent / u"");
    if (killed.Create()) std::ofstream(NativePath(killed.Text()) + "/labels.dat") << "x";
    _exit(0);
    return 0;
  });
  const auto count = [&] { return std::distance(fs::directory_iterator(parent.Native()), {}); };
  EXPECT_EQ(count(), 2);
  CTempFolderPath next(parent / u"");
  ASSERT_TRUE(next.Create());
  EXPECT_EQ(count(), 2);
  EXPECT_TRUE(FolderExists(living.Text()));
}

// Who may write the folder can give any folder in it a name that says that it can be deleted.
TEST(TempFolderPath, TakesNoOtherFolderForALeftover) {
  TempFolder parent;
  const std::string name = parent.Native() + "/vrel-0123456789abcdef0123456789abcde";
  for (const char* last : {"0", "1"}) {
    fs::create_directories(name + last + "/taxes");
    ASSERT_EQ(chmod((name + last).c_str(), 0700), 0);
  }
  if (geteuid() == 0) ASSERT_EQ(chown((name + "1").c_str(), 65534, 65534), 0);
  CTempFolderPath next(parent / u"");
  ASSERT_TRUE(next.Create());
  EXPECT_TRUE(fs::exists(name + "0/taxes") && fs::exists(name + "1/taxes"));
}

// Who may write the folder can give the name of a working folder to another one meanwhile.
TEST(TempFolderPath, IsDeletedWhateverHasItsNameLater) {
  TempFolder parent;
  const std::string taxes = parent.Native() + "/taxes", moved = parent.Native() + "/moved";
  std::string name;
  {
    CTempFolderPath folder(parent / u"");
    ASSERT_TRUE(folder.Create());
    name = NativePath(folder.Text());
    std::ofstream(name + "/labels.dat") << "x";
    fs::create_directory(taxes);
    std::ofstream(taxes + "/2025.txt") << "due";
    fs::rename(name, moved);
    fs::rename(taxes, name);
  }
  EXPECT_TRUE(fs::exists(name + "/2025.txt"));
  EXPECT_FALSE(fs::exists(moved + "/labels.dat"));
}

// Or at once, before its maker has opened it.
TEST(TempFolderPath, HoldsNothingThatOthersGiveItsName) {
  TempFolder parent;
  const std::string taxes = parent.Native() + "/taxes";
  fs::create_directory(taxes);
  std::ofstream(taxes + "/2025.txt") << "due";
  does_call_before = true;
  StoppedProcess making(0, parent.Native(), [&] {
    CTempFolderPath folder(parent / u"");
    return folder.Create() ? 0 : 1;
  });
  does_call_before = false;
  ASSERT_TRUE(making.IsStopped());
  for (const auto& made : fs::directory_iterator(parent.Native())) {
    if (made.path() != taxes)
      fs::rename(taxes, made.path());  // it takes the place of the empty one
  }
  EXPECT_EQ(making.Continue(), 0);
  const auto left = fs::directory_iterator(parent.Native());
  ASSERT_NE(left, fs::directory_iterator());
  EXPECT_TRUE(fs::exists(left->path() / "2025.txt"));
}

// On a disk without owners, all folders are those of who has connected it.
TEST(TempFolderPath, IsHeldWhoeverOwnsIt) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  TempFolder parent;
  const String path = ScratchHold::NewPath(parent / u"");
  ASSERT_TRUE(CreateFolder(path));
  ASSERT_EQ(chown(NativePath(path).c_str(), 65534, 65534), 0);
  EXPECT_TRUE(ScratchHold().Take(path));
}

// Somebody who looks for leftovers may take a folder for one before its owner holds it.
TEST(TempFolderPathThreads, CanAllBeMadeAtOnce) {
  TempFolder parent;
  std::atomic<int> made = 0;
  {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i) {
      threads.emplace_back([&] {
        for (int j = 0; j < 200; ++j) made += CTempFolderPath(parent / u"").Create();
      });
    }
  }
  EXPECT_EQ(made, 8 * 200);
}

// Who hears that another process has it would try one name after the other without end.
TEST(ScratchHold, TellsThatAFolderCannotBeOpened) {
  TempFolder parent;
  // The sanitizer looks at new kinds of objects by a file of its own: it sees those of a failure now.
  CFile full;
  ASSERT_TRUE(full.Open(u"/dev/full", FileMode::kUpdate));
  EXPECT_THROW(full.Write("x", 1), CFileException);
  full.Abort();
  rlimit files;
  getrlimit(RLIMIT_NOFILE, &files);
  const int next = dup(0);
  close(next);
  for (rlim_t free = 0; free < 4; ++free) {
    ScratchHold hold;
    const rlimit few = {next + free, files.rlim_max};
    setrlimit(RLIMIT_NOFILE, &few);
    const bool is_made = hold.MakeFolder(ScratchHold::NewPath(parent / u""));
    const uint32_t error = LastError();
    setrlimit(RLIMIT_NOFILE, &files);
    EXPECT_EQ(is_made, free > 2);
    const SystemCall failed = free == 0 ? SystemCall::kCreate : SystemCall::kOpen;
    if (!is_made) EXPECT_EQ(error, SystemErrorFromErrno(EMFILE, failed));
    hold.Delete();
    EXPECT_TRUE(fs::is_empty(parent.Native()));
  }
}

// Others who may write it can delete nothing there themselves.
TEST(ScratchHold, LeavesClosedFoldersThatOthersHaveMovedIntoIt) {
  TempFolder parent;
  const std::string made = parent.Native() + "/made", taxes = made + "/moved/taxes";
  for (const mode_t rights : {0755, 02775, 0777}) {
    ScratchHold hold;
    ASSERT_TRUE(hold.MakeFolder(ToWide(made)));
    for (const std::string& folder : {made, made + "/moved", made + "/own", taxes}) {
      fs::create_directory(folder);
      ASSERT_EQ(0, chmod(folder.c_str(), folder == taxes ? 0700 : rights));
      std::ofstream(folder + "/file") << "x";
    }
    EXPECT_EQ(rights == 0755, hold.Delete()) << std::oct << rights;
    EXPECT_EQ(rights != 0755, fs::exists(taxes + "/file"));
    EXPECT_FALSE(fs::exists(made + "/own"));
    fs::remove_all(made);
  }
}

TEST(ScratchHold, DeletesNothingOutsideOfItsFolder) {
  const auto remove = [](const String& path) {
    ScratchHold hold;
    if (hold.Take(path)) hold.Delete();
  };
  TempFolder folder;
  fs::path root = folder.Native();
  fs::create_directories(root / "kept/deep");
  fs::create_directories(root / "tree/deep");
  fs::create_directory_symlink(root / "kept", root / "tree/deep/link");
  fs::create_directory_symlink(root / "kept", root / "link");
  remove(folder / u"tree");
  EXPECT_FALSE(fs::exists(root / "tree"));
  remove(folder / u"link/");
  EXPECT_TRUE(fs::exists(root / "link/deep"));
  remove(folder / u"missing");

  fs::path before = fs::current_path();
  fs::current_path(root / "kept");
  remove(u"");
  EXPECT_TRUE(fs::exists(root / "kept/deep"));
  remove(u"deep");  // against the current folder
  EXPECT_FALSE(fs::exists(root / "kept/deep"));
  fs::current_path(before);
}

}  // namespace

}  // namespace Vrel
