// The storage file: its bytes, damaged files, and many readers.
#include "storage/locator/file_storage.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <random>
#include <thread>

#include "storage/container_fixture.h"
#include "storage/locator/stores.h"

namespace Vrel {

namespace {

using LE::ISequentialFile;

// As other systems write it.
std::string WithoutSums(std::string file) {
  // Clears everything from the word SUMS to the end of the first page. The word must be there, and
  // no item name may contain it, since the first one found counts. A file treated like this still
  // opens, but its bytes are no longer checked.
  std::fill(file.begin() + file.find("SUMS"), file.begin() + 4096, '\0');
  return file;
}

// The size is one directory page of 4096 bytes, 8 bytes that tell where the next page lies, and
// one segment: 4096 + 8 + 262,144 = 266,248. A segment takes its full length in the file even if
// its item has one byte.
TEST(StorageFile, HasThisLayout) {
  FileStore store;
  Fill(store, 262144, {{"a", "x"}});
  const std::string file = FileBytes(store.path);
  ASSERT_EQ(266'248u, file.size());
  // In order: -1, the segment size, one item, one segment; then the item with its length 1, its
  // first segment 0, its name and a closing zero. After it come the first free segment, -1 for
  // none, and the only segment with its successor -1, its offset 4104 and its length.
  const std::string image = NumberBytes(-1, 262144, 1, 1, int64_t{1}, 0, 0) + "a" +
                            NumberBytes('\0', 0, -1, -1, int64_t{4104}, 262144) + "SUMS";
  EXPECT_EQ(image, file.substr(0, image.size()));
  EXPECT_EQ(NumberBytes(int64_t{-1}) + "x" + std::string(262143, '\0'), file.substr(4096));
}

// Each item fits into one segment of 10 bytes. The directory needs 300 * 49 + 32 = 14,732 bytes,
// which is more than three pages of 4096.
TEST(StorageFile, HasADirectoryOfSeveralPages) {
  FileStore store;
  StoredItems items;
  for (int i = 0; i < 300; ++i) items[std::to_string(1000 + i)] = std::to_string(i);
  Fill(store, 10, items);
  // 300 * (25 + 16 + 8) + 32 bytes are 4 pages, all but the first behind the segments.
  const std::string file = FileBytes(store.path);
  // The segments start at 4104 and take 3000 bytes, so the second page lies at 7104. With its link
  // each further page takes 4104 bytes, and the file ends at 7104 + 3 * 4104 = 19,416.
  const int64_t second = 4104 + 300 * 10;
  EXPECT_EQ(second + 3 * 4104, static_cast<int64_t>(file.size()));
  EXPECT_EQ(NumberBytes(second), file.substr(4096, 8));
  EXPECT_EQ(NumberBytes(second + 4104), file.substr(second + 4096, 8));
  const auto storage = store.Open();
  for (const auto& [name, bytes] : items) EXPECT_EQ(bytes, ReadItem(storage.Get(), name.c_str()));
}

// Laid out by another writer, which has left segments without an item.
TEST(StorageFile, MayHaveFreeSegments) {
  FileStore store;
  const auto segment = [](int32_t next, int64_t offset, uint32_t length) {
    return NumberBytes(next, offset, length);
  };
  // The item of 190 bytes starts in segment 2, which has 100 bytes at 4224 and leads to segment 0
  // with 90 bytes at 4104. The free ones form a chain of their own: 1 is named as its start and
  // leads to 3, where it ends.
  std::string file = NumberBytes(-1, 100, 1, 4, int64_t{190}, 2, 0) + "a" + NumberBytes('\0', 0) +
                     NumberBytes(1) + segment(-1, 4104, 90) + segment(3, 4194, 30) +
                     segment(0, 4224, 100) + segment(-1, 4324, 7);
  file.resize(4096);
  const std::string bytes = SomeBytes(190);
  // The bytes stand in the order of the offsets, not of the item: its last 90, then 30 free ones,
  // its first 100, then 7 free ones. A reader that took the segments by number instead of
  // following the chain would get them wrong.
  WriteBytes(store.path, file + NumberBytes(int64_t{-1}) + bytes.substr(100) +
                             std::string(30, '.') + bytes.substr(0, 100) + std::string(7, '.'));
  EXPECT_EQ(bytes, ReadItem(store.Open().Get(), "a"));
}

// Whoever reads a file takes memory for its length.
TEST(StorageFile, RefusesItemsLongerThanTheirSegments) {
  FileStore store;
  Fill(store, 64, {{"a", SomeBytes(100, 1)}});
  // The sums go first, so that the length itself decides whether the file is refused.
  std::string file = WithoutSums(FileBytes(store.path));
  // 100 bytes in segments of 64 take two of them, which is room for 128. That length still opens,
  // one more does not. It stands at byte 16, behind four numbers of 4 bytes.
  for (const int64_t length : {128, 129}) {
    file.replace(16, 8, NumberBytes(length));
    WriteBytes(store.path, file);
    EXPECT_EQ(length == 128 ? S_OK : E_FAIL, store.TryOpen()) << length;
  }
}

// Whoever writes an item takes memory for a segment.
TEST(StorageFile, HasSegmentsOfAMegabyteAtMost) {
  FileStore store;
  constexpr int32_t kMost = 1'048'576;
  Fill(store, kMost, {{"a", "x"}});
  // Both sizes are just outside the range from 1 to kMost. They have to be refused before the
  // existing file is touched, which the read below proves.
  for (const int32_t size : {0, kMost + 1}) {
    EXPECT_EQ(E_INVALIDARG, MakeObject<LE::FileStorage>()->Create(store.path.c_str(), size));
  }
  EXPECT_EQ("x", ReadItem(store.Open().Get(), "a")) << "the refused one emptied the file";
}

// A changed byte in an index would look like an address that is not there.
TEST(StorageFile, RefusesChangedBytes) {
  FileStore store;
  const StoredItems items = {
      {"large", SomeBytes(20'000, 1)}, {"small", "x"}, {"zeros", std::string(5000, '\0')}};
  Fill(store, 4096, items);
  const std::string sound = FileBytes(store.path);
  std::mt19937 random(7);
  int refused = 0;
  for (int i = 0; i < 1000; ++i) {
    std::string file = sound;
    // The mask is between 1 and 255, never 0, so the byte really changes in each round.
    file[random() % file.size()] ^= static_cast<char>(1 + random() % 255);
    WriteBytes(store.path, file);
    const auto damaged = MakeObject<LE::FileStorage>();
    if (Failed(damaged->Open(store.path.c_str()))) {
      ++refused;
      continue;
    }
    // The file may open although an item is damaged. Then either reading that item fails or its
    // bytes are right; wrong bytes without an error are the one result that is not allowed.
    for (const auto& [name, bytes] : items) {
      std::string read;
      if (Failed(ReadItem(damaged.Get(), name.c_str(), &read))) {
        ++refused;
      } else {
        ASSERT_EQ(bytes, read) << name;
      }
    }
  }
  // The items need 5, 1 and 2 segments, so the file has 4104 + 8 * 4096 = 36,872 bytes, of which
  // 25,001 are item bytes. Changes in the unused rest of a segment need not be noticed, so not
  // every round has to count.
  EXPECT_GT(refused, 500);
}

// Without check sums: whatever is cut or changed, an item is refused or has the right bytes; only
// what lies in the item's own bytes, its name or its length can come out otherwise.
TEST(StorageFile, StandsCutAndChangedFiles) {
  FileStore store;
  StoredItems items;
  for (const char* name : {"a", "b", "c", "d"}) {
    // The seed comes from the name, so each item has bytes of its own, and a segment taken from
    // another item shows up as a difference.
    items[name] = SomeBytes(300, static_cast<uint32_t>(name[0]));
  }
  Fill(store, 64, items);
  const std::string sound = WithoutSums(FileBytes(store.path));
  // The directory ends shortly before this place. The few zeros behind it are included, so that
  // changes just past the last entry are tried too.
  const size_t used = sound.substr(0, 4096).find_last_not_of('\0') + 10;

  std::mt19937 random(5);
  int opened = 0;
  for (int i = 0; i < 1000; ++i) {
    std::string file = sound;
    size_t changed = std::string::npos;
    // Of five rounds one cuts the file, one changes the link to the next directory page at 4096 to
    // 4103, and three change the directory itself. The segments are never changed, so any wrong
    // item byte comes from a wrong way to it.
    if (i % 5 == 0) {
      file.resize(random() % file.size());
    } else {
      changed = i % 5 == 1 ? 4096 + random() % 8 : random() % used;
      file[changed] ^= static_cast<char>(1 + random() % 255);
    }
    WriteBytes(store.path, file);
    const auto damaged = MakeObject<LE::FileStorage>();
    if (Failed(damaged->Open(store.path.c_str()))) continue;
    ++opened;
    for (const auto& [name, bytes] : items) {
      std::string read;
      if (Failed(ReadItem(damaged.Get(), name.c_str(), &read))) continue;
      // A changed length can make the item read shorter or longer than it was. Both sides are cut
      // to the shorter length, and that common part has to agree.
      ASSERT_EQ(bytes.substr(0, read.size()), read.substr(0, bytes.size())) << changed;
    }
  }
  // If nearly all files were refused at once, the comparison above would hardly ever run.
  EXPECT_GT(opened, 100);
}

// The writer has the file to itself until its commit: both opening and creating it again fail with
// a sharing error. Afterwards several readers may have it open, also in different processes.
TEST(StorageFile, IsWrittenByOneProcessAndReadByOthers) {
  FileStore store;
  const std::string bytes = SomeBytes(1'000'000);
  auto storage = store.Create(262144);
  ASSERT_EQ(S_OK, WriteItem(storage.Get(), "a", bytes));
  EXPECT_EQ(HResultFromSystemError(kErrorSharing), store.TryOpen());
  EXPECT_EQ(HResultFromSystemError(kErrorSharing),
            MakeObject<LE::FileStorage>()->Create(store.path.c_str(), 9));
  ASSERT_EQ(S_OK, storage->Commit());
  // The new storage is opened before the assignment lets go of the writer, so the commit alone
  // must have ended its exclusive hold.
  storage = store.Open();
  const pid_t child = fork();
  if (child == 0) {
    std::string found;
    // The child reports through its exit code, because a failed expectation would stay in its own
    // memory. _exit skips the destructors and exit handlers, which are the parent's to run.
    _exit(ReadItem(store.Open().Get(), "a", &found) == S_OK && found == bytes ? 0 : 1);
  }
  int status;
  waitpid(child, &status, 0);
  EXPECT_EQ(0, status);
}

// An empty storage would pass for a locator without records.
TEST(StorageFile, IsNoneBeforeItsCommit) {
  FileStore store, left;  // by a process that was killed
  const auto storage = store.Create(100);
  EXPECT_EQ(S_OK, WriteItem(storage.Get(), "a", "abc"));
  // The copy is made while the writer is still open, but nobody holds the copy itself. So E_FAIL
  // comes from what the file contains and not from a lock.
  WriteBytes(left.path, FileBytes(store.path));
  EXPECT_EQ(E_FAIL, left.TryOpen());
}

TEST(StorageFileThreads, ReadAtOnce) {
  FileStore store;
  std::vector<std::string> items;
  StoredItems stored;
  for (int i = 0; i < 4; ++i) {
    // The items differ in length and content and take 74 segments each, so reads of up to 20,000
    // bytes cross several segment borders.
    items.push_back(SomeBytes(300'000 + i, i));
    stored[std::to_string(i)] = items[i];
  }
  Fill(store, 4096, stored);
  const auto storage = store.Open();
  std::atomic<int> wrong = 0;
  std::vector<std::thread> threads;
  for (uint32_t t = 0; t < 8; ++t) {
    threads.emplace_back([&, t] {
      std::mt19937 random(t);
      std::string read;
      for (int opening = 0; opening < 10; ++opening) {
        const uint32_t item = random() % 4;
        // Each opening has a file object, and with it a reading place, of its own. Only the
        // storage is shared by the threads.
        ComPtr<ISequentialFile> file;
        if (storage->OpenFile(std::to_string(item).c_str(), "rb", file.Out()) != S_OK) ++wrong;
        size_t at = 0;
        for (int i = 0; i < 50; ++i) {
          const uint32_t count = 1 + random() % 20'000;
          // About half of the reads follow the one before without a seek, which tests that the
          // place moves on by count. The seek is forced where the read would pass the end. As
          // count is at most 20,000 and the items have 300,000 bytes or more, the remainder is
          // never taken of 0.
          if (random() % 2 == 0 || at + count > items[item].size()) {
            at = random() % (items[item].size() - count);
            if (file->Seek(at) != S_OK) ++wrong;
          }
          // Clearing the buffer keeps bytes of the previous read from passing for the new ones.
          read.assign(count, '\0');
          if (file->Read(read.data(), count) != S_OK) ++wrong;
          if (items[item].compare(at, count, read) != 0) ++wrong;
          at += count;
        }
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(0, wrong);
}

}  // namespace

}  // namespace Vrel
