/*
 * Exercises a registry of keys and text values that is kept in an SQLite file below the data
 * folder. The environment is pointed at a scratch folder before any test runs, and the tests of
 * this process then share that one file, so each works under key names of its own. The first tests
 * cover lookup, order and deletion through the calls alone. The later ones fork or use child
 * processes and touch the file itself, to check concurrent writers, access rights, damage and
 * locks.
 */
#include "platform/system/registry.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>

#include "in_child.h"
#include "platform/com/class_table.h"
#include "platform/com/failure.h"
#include "platform/core/text.h"
#include "platform/core/values.h"
#include "platform/system/errors.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

// The registry lies in the user's data folder, which a process reads once: before the first test.
const std::string& DataFolder() {
  static const TempFolder folder;
  return folder.Native();
}
// The initializer runs before main, and so before a test can open the registry. The folder is a
// static inside a function, hence it exists by the time its path is needed here.
const int in_scratch = setenv("XDG_DATA_HOME", DataFolder().c_str(), 1);

HKEY Make(HKEY parent, const char16_t* path) {
  HKEY key = 0;
  EXPECT_EQ(0u, RegCreateKeyEx(parent, path, &key));
  return key;
}

StringArray Children(HKEY key) {
  StringArray names;
  // The count of names found so far is also the next index. The loop ends at any error, so the
  // same index is asked once more to prove that it was the end of the list.
  String name;
  while (RegEnumKeyEx(key, names.size(), &name) == 0) names.push_back(name);
  EXPECT_EQ(kErrorNoMoreFiles, RegEnumKeyEx(key, names.size(), &name));
  return names;
}

TEST(Registry, KeysAreFoundWithoutLetterCaseAndListedByName) {
  const HKEY vrel = Make(HKEY_CURRENT_USER, u"Software\\Vrel");
  HKEY found;
  EXPECT_EQ(0u, RegOpenKeyEx(HKEY_CURRENT_USER, u"software\\VREL", &found));
  EXPECT_EQ(vrel, found);
  EXPECT_EQ(kErrorNotFound, RegOpenKeyEx(HKEY_LOCAL_MACHINE, u"Software\\Vrel", &found));
  EXPECT_EQ(kErrorNotFound, RegOpenKeyEx(HKEY_CURRENT_USER, u"Software\\None\\Vrel", &found));
  EXPECT_EQ(vrel, Make(HKEY_CURRENT_USER, u"\\SOFTWARE\\Vrel"));

  const HKEY list = Make(vrel, u"List");
  // A high surrogate without its partner is not valid UTF-16, yet the name must come back
  // unchanged. It sorts last, while C follows b, although its code unit is the smaller one.
  const String half_a_pair = {char16_t{0xD800}};
  for (const String& name : {String(u"b"), String(u"C"), String(u"a"), half_a_pair}) {
    Make(list, name.c_str());
  }
  EXPECT_EQ((StringArray{u"a", u"b", u"C", half_a_pair}), Children(list));
  // The key still has children, so it is refused rather than deleted with them.
  EXPECT_EQ(kErrorAccessDenied, RegDeleteKey(vrel, u"list"));
  EXPECT_EQ(0u, RegDeleteKey(list, u"A"));
  EXPECT_EQ((StringArray{u"b", u"C", half_a_pair}), Children(list));
  EXPECT_EQ(kErrorNotFound, RegDeleteKey(list, u"a"));
  EXPECT_EQ(kErrorAccessDenied, RegDeleteKey(HKEY_CURRENT_USER, u""));
}

TEST(Registry, TextsAreFoundWithoutLetterCaseAndGoWithTheirKey) {
  const HKEY key = Make(HKEY_LOCAL_MACHINE, u"Values");
  EXPECT_EQ(0u, RegWriteText(key, nullptr, u"Zürich"));
  EXPECT_EQ(0u, RegWriteText(key, u"Folder", u"one"));
  EXPECT_EQ(0u, RegWriteText(key, u"FOLDER", u"two"));

  String text;
  EXPECT_TRUE(RegReadText(HKEY_LOCAL_MACHINE, u"values", nullptr, &text));
  EXPECT_EQ(u"Zürich", text);
  EXPECT_TRUE(RegReadText(key, u"", u"folder", &text));
  EXPECT_EQ(u"two", text);
  EXPECT_FALSE(RegReadText(key, u"", u"Other", &text));

  EXPECT_EQ(0u, RegDeleteKey(HKEY_LOCAL_MACHINE, u"Values"));
  // The handle outlives its key: writing through it fails and does not bring the key back. A new
  // key of the same name starts without the old values.
  EXPECT_EQ(kErrorNotFound, RegWriteText(key, u"Folder", u"three"));
  Make(HKEY_LOCAL_MACHINE, u"Values");
  EXPECT_FALSE(RegReadText(HKEY_LOCAL_MACHINE, u"Values", u"Folder", &text));
}

TEST(Registry, BeginsWithTheNamesOfTheLayersClasses) {
  for (const PlatformClass& entry : PlatformClasses()) {
    if (!entry.prog_id) continue;
    const String id = GuidToText(entry.clsid), name = entry.prog_id;
    String text;
    EXPECT_TRUE(RegReadText(HKEY_CLASSES_ROOT, (name + u"\\CLSID").c_str(), nullptr, &text));
    EXPECT_EQ(id, text);
    EXPECT_TRUE(
        RegReadText(HKEY_CLASSES_ROOT, (u"CLSID\\" + id + u"\\ProgID").c_str(), nullptr, &text));
    EXPECT_EQ(name, text);
    const StringArray names = Children(HKEY_CLASSES_ROOT);
    EXPECT_NE(names.end(), std::find(names.begin(), names.end(), name));
  }
}

TEST(Registry, TwoProcessesWriteAtOnce) {
  // In processes of their own, so that both also meet when the file is made.
  std::vector<pid_t> writers;
  for (int writer = 0; writer < 2; ++writer) {
    writers.push_back(fork());
    // Only the parent goes on with the loop. The children leave by _exit, which runs no static
    // destructors, among them that of the data folder that the others still use.
    if (writers.back() != 0) continue;
    for (int i = 0; i < 500; ++i) {
      HKEY key;
      const String path = Format(u"Both\\%d from %d", i, writer);
      if (RegCreateKeyEx(HKEY_CURRENT_USER, path.c_str(), &key) != 0) _exit(1);
    }
    _exit(0);
  }
  for (const pid_t writer : writers) {
    int status;
    waitpid(writer, &status, 0);
    // Zero means a normal exit with code 0; a writer that failed with 1 would give 256 here.
    EXPECT_EQ(0, status);
  }
  HKEY both;
  ASSERT_EQ(0u, RegOpenKeyEx(HKEY_CURRENT_USER, u"Both", &both));
  // Two writers with 500 names each, from "0 from 0" to "499 from 1", none of them shared.
  EXPECT_EQ(1000u, Children(both).size());

  struct stat status = {};
  // The write-ahead log holds recent changes in plain form, so it must be as closed as the
  // database.
  for (const char* name : {"/Vrel/registry.sqlite", "/Vrel/registry.sqlite-wal"}) {
    ASSERT_EQ(0, stat((DataFolder() + name).c_str(), &status));
    EXPECT_EQ(0600u, status.st_mode & 0777);
  }
}

// It names libraries to load.
TEST(Registry, OfAnotherUserIsNotRead) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  HKEY key;
  ASSERT_EQ(0u, RegCreateKeyEx(HKEY_CURRENT_USER, u"Theirs", &key));
  const std::string theirs = DataFolder() + "/Vrel/registry.sqlite";
  ASSERT_EQ(0, chown(theirs.c_str(), 65534, 65534));
  EXPECT_EQ(int{kErrorAccessDenied}, InChild(false, [&] {
              return static_cast<int>(RegOpenKeyEx(HKEY_CURRENT_USER, u"Theirs", &key));
            }));
  // Later tests use the same file, so it has to belong to root again.
  ASSERT_EQ(0, chown(theirs.c_str(), 0, 0));
}

// Most callers go on without it. What else has failed must not be told as its damage.
TEST(Registry, LeavesTheReasonOfOthersWhenItIsDamaged) {
  HKEY key;
  ASSERT_EQ(0u, RegCreateKeyEx(HKEY_CURRENT_USER, u"Damaged", &key));
  const std::string file = DataFolder() + "/Vrel/registry.sqlite", whole = file + ".whole";
  EXPECT_EQ(0, InChild(false, [&] {
              std::filesystem::copy_file(file, whole);
              std::filesystem::resize_file(file, 4096);  // the first page
              FailWith(E_FAIL, u"Another failure.");
              const bool is_found = RegOpenKeyEx(HKEY_CURRENT_USER, u"Damaged", &key) == 0;
              const bool is_lost = TakeErrorText() != u"Another failure.";
              std::filesystem::rename(whole, file);
              // Zero is success, 1 means that the key was found in spite of the damage, 2 that the
              // earlier error text was replaced, and 3 both.
              return is_found + 2 * is_lost;
            }));
}

// A host that goes into the background forks, its first process ends, and the second one goes on.
// It must be known to SQLite in other processes, or they cut the memory that it shares with them.
TEST(Registry, IsHeldByAForkedProcessToo) {
  HKEY key;
  ASSERT_EQ(0u, RegCreateKeyEx(HKEY_CURRENT_USER, u"Before", &key));
  // The child reports through the first pipe, then waits at the second, so that it is alive and
  // holds its lock while the parent looks.
  int ready[2], done[2];
  ASSERT_EQ(0, pipe(ready) + pipe(done));
  const pid_t child = fork();
  if (child == 0) {
    char found = RegOpenKeyEx(HKEY_CURRENT_USER, u"Before", &key) == 0 ? 'y' : 'n';
    const bool told = write(ready[1], &found, 1) == 1;
    _exit(told && read(done[0], &found, 1) == 1 ? 0 : 1);
  }
  char found = 0;
  EXPECT_EQ(1, read(ready[0], &found, 1));
  EXPECT_EQ('y', found);
  const int memory = open((DataFolder() + "/Vrel/registry.sqlite-shm").c_str(), O_RDWR);
  struct flock lock = {};
  lock.l_type = F_WRLCK;
  // F_GETLK takes no lock but describes one that would conflict, and never one of the calling
  // process. A lock inherited in name only would therefore leave F_UNLCK here. The zeroed start
  // and length cover the whole file.
  EXPECT_EQ(0, fcntl(memory, F_GETLK, &lock));
  EXPECT_EQ(F_RDLCK, lock.l_type);
  EXPECT_EQ(child, lock.l_pid);
  close(memory);
  EXPECT_EQ(1, write(done[1], "x", 1));
  int status;
  waitpid(child, &status, 0);
  EXPECT_EQ(0, status);
  for (const int end : {ready[0], ready[1], done[0], done[1]}) close(end);
}

}  // namespace

}  // namespace Vrel
