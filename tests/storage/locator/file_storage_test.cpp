// The storage file: its bytes, damaged files, and many readers.
#include "storage/locator/file_storage.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <random>
#include <thread>

#include "full_disk.h"
#include "storage/container_fixture.h"
#include "storage/locator/stores.h"

namespace Vrel {

namespace {

using LE::ISequentialFile;

// The directory of a file in which only page 0 is used.
std::string DirectoryOf(const std::string& file) { return file.substr(0, 4096); }

// As other systems write it.
std::string WithoutSums(std::string file) {
  std::fill(file.begin() + file.find("SUMS"), file.begin() + 4096, '\0');
  return file;
}

TEST(StorageFile, HasThisLayout) {
  FileStore store;
  const std::string end_of_page = NumberBytes(int64_t{-1});
  EXPECT_EQ(S_OK, store.Open("wb", 262144)->Commit());
  const std::string empty = NumberBytes(-1, 262144, 0, 0, -1);
  EXPECT_EQ(empty + std::string(4076, '\0') + end_of_page, FileBytes(store.path));

  auto storage = store.Open("wb", 262144);
  EXPECT_EQ(S_OK, WriteItem(storage.Get(), "a", "x"));
  EXPECT_EQ(S_OK, storage->Commit());
  EXPECT_EQ(E_UNEXPECTED, storage->Commit());
  const std::string file = FileBytes(store.path);
  ASSERT_EQ(266'248u, file.size());
  const std::string image = NumberBytes(-1, 262144, 1, 1, int64_t{1}, 0, 0) + "a" +
                            NumberBytes('\0', 0, -1, -1, int64_t{4104}, 262144);
  EXPECT_EQ(image, file.substr(0, image.size()));
  EXPECT_EQ(end_of_page + "x" + std::string(262143, '\0'), file.substr(4096));
}

TEST(StorageFile, GrowsItsDirectoryPageByPage) {
  FileStore store;
  auto storage = store.Open("wb", 10);
  for (int i = 0; i < 300; ++i) {
    ASSERT_EQ(S_OK, WriteItem(storage.Get(), std::to_string(1000 + i).c_str(), std::to_string(i)));
  }
  ASSERT_EQ(S_OK, storage->Commit());
  // 300 * (25 + 16) + 20 bytes are 4 pages. The first new one leaves 8 bytes behind the segments.
  const std::string file = FileBytes(store.path);
  const int64_t second = 4104 + 300 * 10 + 8;
  EXPECT_EQ(second + 3 * 4104, static_cast<int64_t>(file.size()));
  EXPECT_EQ(NumberBytes(second), file.substr(4096, 8));
  EXPECT_EQ(NumberBytes(second + 4104), file.substr(second + 4096, 8));

  // What is unchanged is written where it was; what is new stands behind everything.
  ASSERT_EQ(S_OK, store.Open("r+b")->Commit());
  EXPECT_EQ(file, FileBytes(store.path));
  storage = store.Open("r+b");
  ASSERT_EQ(S_OK, WriteItem(storage.Get(), "1007", "seven, longer than a segment"));
  storage.Reset();
  storage = store.Open("rb");
  for (int i = 0; i < 300; ++i) {
    EXPECT_EQ(i == 7 ? "seven, longer than a segment" : std::to_string(i),
              ReadItem(storage.Get(), std::to_string(1000 + i).c_str()));
  }
}

// Laid out by another writer: free segments are used first, cut to size; short ones stay free.
TEST(StorageFile, UsesFreeSegments) {
  FileStore store;
  const auto segment = [](int32_t next, int64_t offset, uint32_t length) {
    return NumberBytes(next, offset, length);
  };
  std::string file = NumberBytes(-1, 100, 1, 4, int64_t{90}, 2, 2) + "a" + NumberBytes('\0', 0) +
                     NumberBytes(1) + segment(3, 4104, 250) + segment(0, 4354, 30) +
                     segment(-1, 4384, 100) + segment(-1, 4484, 7);
  file.resize(4096);
  const std::string bytes = SomeBytes(90);
  WriteBytes(store.path, file + NumberBytes(int64_t{-1}) + std::string(280, '.') + bytes +
                             std::string(17, '.'));
  auto storage = store.Open("r+b");
  const std::string more = SomeBytes(450, 3);
  ASSERT_EQ(S_OK, WriteItem(storage.Get(), "b", more));
  ASSERT_EQ(S_OK, storage->Commit());
  EXPECT_EQ(4491u + 3 * 100, FileBytes(store.path).size());
  storage = store.Open("rb");
  EXPECT_EQ(bytes, ReadItem(storage.Get(), "a"));
  EXPECT_EQ(more, ReadItem(storage.Get(), "b"));
}

// Whoever reads a file takes memory for its length.
TEST(StorageFile, RefusesItemsLongerThanTheirSegments) {
  FileStore store;
  auto storage = store.Open("wb", 64);
  EXPECT_EQ(S_OK, WriteItem(storage.Get(), "a", SomeBytes(100, 1)));
  EXPECT_EQ(S_OK, storage->Commit());
  std::string file = WithoutSums(FileBytes(store.path));
  for (const int64_t length : {128, 129}) {
    file.replace(16, 8, NumberBytes(length));
    WriteBytes(store.path, file);
    EXPECT_EQ(length == 128 ? S_OK : E_FAIL, store.TryOpen("rb", 0, &storage)) << length;
  }
}

// A changed byte in an index would look like an address that is not there.
TEST(StorageFile, RefusesChangedBytes) {
  FileStore store;
  std::map<std::string, std::string> items = {
      {"large", SomeBytes(20'000, 1)}, {"small", "x"}, {"zeros", std::string(5000, '\0')}};
  auto storage = store.Open("wb", 4096);
  for (const auto& [name, bytes] : items) {
    ASSERT_EQ(S_OK, WriteItem(storage.Get(), name.c_str(), bytes));
  }
  ASSERT_EQ(S_OK, storage->Commit());
  items["small"] = "another one";
  storage = store.Open("r+b");
  ASSERT_EQ(S_OK, WriteItem(storage.Get(), "small", items["small"]));
  ASSERT_EQ(S_OK, storage->Commit());
  storage.Reset();

  const std::string sound = FileBytes(store.path);
  std::mt19937 random(7);
  int refused = 0;
  for (int i = 0; i < 1000; ++i) {
    std::string file = sound;
    file[random() % file.size()] ^= static_cast<char>(1 + random() % 255);
    WriteBytes(store.path, file);
    ComPtr<LE::FTblStorage> damaged;
    if (Failed(store.TryOpen("rb", 0, &damaged))) {
      ++refused;
      continue;
    }
    for (const auto& [name, bytes] : items) {
      std::string read;
      if (Failed(ReadItem(damaged.Get(), name.c_str(), &read))) {
        ++refused;
      } else {
        ASSERT_EQ(bytes, read) << name;
      }
    }
  }
  EXPECT_GT(refused, 500);
}

// Without check sums: whatever is cut or changed, an item is refused or has the right bytes; only
// what lies in the item's own bytes, its name or its length can come out otherwise.
TEST(StorageFile, StandsCutAndChangedFiles) {
  FileStore store;
  auto storage = store.Open("wb", 64);
  std::map<std::string, std::string> items;
  for (const char* name : {"a", "b", "c", "d"}) {
    items[name] = SomeBytes(300, static_cast<uint32_t>(name[0]));
    ASSERT_EQ(S_OK, WriteItem(storage.Get(), name, items[name]));
  }
  ASSERT_EQ(S_OK, storage->Commit());
  const std::string sound = WithoutSums(FileBytes(store.path));
  const size_t used = DirectoryOf(sound).find_last_not_of('\0') + 10;

  std::mt19937 random(5);
  int opened = 0;
  for (int i = 0; i < 1000; ++i) {
    std::string file = sound;
    size_t changed = std::string::npos;
    if (i % 5 == 0) {
      file.resize(random() % file.size());
    } else {
      changed = i % 5 == 1 ? 4096 + random() % 8 : random() % used;
      file[changed] ^= static_cast<char>(1 + random() % 255);
    }
    WriteBytes(store.path, file);
    ComPtr<LE::FTblStorage> damaged;
    const bool is_written = i % 8 == 0;
    if (Failed(store.TryOpen(is_written ? "r+b" : "rb", 0, &damaged))) {
      damaged.Reset();
      ASSERT_EQ(file, FileBytes(store.path)) << "a directory that was not read is not written";
      continue;
    }
    ++opened;
    for (const auto& [name, bytes] : items) {
      std::string read;
      if (Failed(ReadItem(damaged.Get(), name.c_str(), &read))) continue;
      ASSERT_EQ(bytes.substr(0, read.size()), read.substr(0, bytes.size())) << changed;
    }
    if (!is_written) continue;
    // Writing into it harms no other item.
    const std::string more = SomeBytes(200, random());
    if (Failed(WriteItem(damaged.Get(), "new", more)) || Failed(damaged->Commit())) continue;
    damaged = store.Open("rb");
    ASSERT_EQ(more, ReadItem(damaged.Get(), "new")) << changed;
  }
  EXPECT_GT(opened, 100);
}

TEST(StorageFile, IsWrittenByOneProcessAndReadByOthers) {
  FileStore store;
  const std::string bytes = SomeBytes(1'000'000);
  auto storage = store.Open("wb", 262144);
  ASSERT_EQ(S_OK, WriteItem(storage.Get(), "a", bytes));
  ComPtr<LE::FTblStorage> other;
  EXPECT_EQ(HResultFromSystemError(kErrorSharing), store.TryOpen("rb", 0, &other));
  EXPECT_EQ(HResultFromSystemError(kErrorSharing), store.TryOpen("wb", 9, &other));
  ASSERT_EQ(S_OK, storage->Commit());
  storage = store.Open("rb");
  const pid_t child = fork();
  if (child == 0) {
    ComPtr<LE::FTblStorage> read;
    std::string found;
    _exit(store.TryOpen("rb", 0, &read) == S_OK && ReadItem(read.Get(), "a", &found) == S_OK &&
                  found == bytes
              ? 0
              : 1);
  }
  int status;
  waitpid(child, &status, 0);
  EXPECT_EQ(0, status);
}

// Until Commit the file has the old items, also those that are written anew, and all of Commit's
// changes but the last one leave it so. What was replaced gives its room to the next writer.
TEST(StorageFile, KeepsTheOldItemsUntilCommit) {
  FileStore store;
  auto storage = store.Open("wb", 100);
  const auto fill = [&](int items, const std::string& bytes) {
    for (int i = 0; i < items; ++i) {
      ASSERT_EQ(S_OK, WriteItem(storage.Get(), std::to_string(i).c_str(), bytes));
    }
  };
  const auto check = [&](size_t items, const std::string& bytes) {
    storage = store.Open("rb");
    const auto found = List(storage.Get());
    ASSERT_EQ(items, found.size());
    for (const auto& item : found) ASSERT_EQ(bytes, ReadItem(storage.Get(), item.first.c_str()));
    storage.Reset();
  };
  std::string bytes = SomeBytes(250);
  int count = 10;
  fill(count, bytes);
  ASSERT_EQ(S_OK, storage->Commit());
  // The directory grows from one page to several, stays as long and then changes its first page.
  for (const int more : {190, 0, 1, 0}) {
    const int old_count = std::exchange(count, count + more);
    const std::string old_bytes = std::exchange(bytes, SomeBytes(250 + more % 2, count));
    const std::string old_file = FileBytes(store.path);
    storage = store.Open("r+b");
    fill(count, bytes);
    const std::string stopped = FileBytes(store.path);
    ASSERT_EQ(S_OK, storage->Commit());
    const std::string file = FileBytes(store.path);
    WriteBytes(store.path, stopped);
    check(old_count, old_bytes);
    store.Open("r+b");  // which takes back the room of what was not committed
    EXPECT_GT(old_file.size() + 2 * 4104, FileBytes(store.path).size());
    // Page 0 and its link reach the file one after the other.
    const std::string old_page = old_file.substr(0, 4096), old_link = old_file.substr(4096, 8);
    WriteBytes(store.path, old_page + old_link + file.substr(4104));
    check(old_count, old_bytes);
    WriteBytes(store.path, file.substr(0, 4096) + old_link + file.substr(4104));
    check(count, bytes);
    storage = store.Open("r+b");
    ASSERT_EQ(S_OK, WriteItem(storage.Get(), "0", "never committed"));
    const std::string stopped_again = FileBytes(store.path);
    storage.Reset();
    WriteBytes(store.path, stopped_again);
    check(count, bytes);
    WriteBytes(store.path, old_page + file.substr(4096));
    check(old_count, old_bytes);
    WriteBytes(store.path, file);
    check(count, bytes);
  }
  EXPECT_GT(4u * 300 * count, FileBytes(store.path).size());
}

TEST(StorageFile, KeepsTheOldItemsWhenAnExceptionEndsTheUpdate) {
  FileStore store;
  auto storage = store.Open("wb", 100);
  ASSERT_EQ(S_OK, WriteItem(storage.Get(), "a", "old"));
  ASSERT_EQ(S_OK, storage->Commit());
  const auto update = [&](bool fails) {
    auto opened = store.Open("r+b");
    ComPtr<ISequentialFile> item;
    ASSERT_EQ(S_OK, opened->OpenFile("a", "wb", item.Out()));
    ASSERT_EQ(S_OK, item->Write("new", 3));
    if (fails) throw StatusError{E_FAIL};
  };
  EXPECT_THROW(update(true), StatusError);
  EXPECT_EQ("old", ReadItem(store.Open("rb").Get(), "a"));
  update(false);
  EXPECT_EQ("new", ReadItem(store.Open("rb").Get(), "a"));
}

// Whoever writes an item takes memory for a segment.
TEST(StorageFile, HasSegmentsOfAMegabyteAtMost) {
  FileStore store;
  constexpr int32_t kMost = 1'048'576;
  auto storage = store.Open("wb", kMost);
  ASSERT_EQ(S_OK, WriteItem(storage.Get(), "a", "x"));
  ASSERT_EQ(S_OK, storage->Commit());
  EXPECT_EQ(E_INVALIDARG, store.TryOpen("wb", kMost + 1, &storage));
  EXPECT_EQ("x", ReadItem(store.Open("r+b").Get(), "a")) << "the refused one emptied the file";

  std::string bytes = FileBytes(store.path);
  bytes[7] = 0x20;  // the highest byte of the segment size
  WriteBytes(store.path, bytes);
  EXPECT_EQ(E_FAIL, store.TryOpen("r+b", 0, &storage));
}

// A process that changes and adds items is killed at any moment: what it had committed is there,
// and nothing is half there. --gtest_repeat=1000 tries many moments.
TEST(StorageFile, StandsTheEndOfItsProcess) {
  FileStore store;
  const auto bytes = [](int i) { return SomeBytes(50 + i % 100, i); };
  // The numbered item, and one that always tells the last number.
  const auto add = [&](LE::IFileStorage* to, int i) {
    return Succeeded(WriteItem(to, std::to_string(i).c_str(), bytes(i))) &&
           Succeeded(WriteItem(to, "last", std::to_string(i)));
  };
  int last = 300;  // a directory of several pages
  auto storage = store.Open("wb", 64);
  for (int i = 0; i <= last; ++i) ASSERT_TRUE(add(storage.Get(), i));
  ASSERT_EQ(S_OK, storage->Commit());
  storage.Reset();

  std::mt19937 random(std::random_device{}());
  for (int round = 0; round < 5; ++round) {
    int committed[2];
    ASSERT_EQ(0, pipe(committed));
    const pid_t child = fork();
    if (child == 0) {
      for (int i = last + 1;; ++i) {
        ComPtr<LE::FTblStorage> written;
        if (Failed(store.TryOpen("r+b", 0, &written)) || !add(written.Get(), i) ||
            Failed(written->Commit()) || write(committed[1], "x", 1) != 1) {
          _exit(1);
        }
      }
    }
    close(committed[1]);
    usleep(random() % 20'000);
    kill(child, SIGKILL);
    int status;
    waitpid(child, &status, 0);
    ASSERT_TRUE(WIFSIGNALED(status));
    for (char byte; read(committed[0], &byte, 1) == 1;) ++last;
    close(committed[0]);

    storage = store.Open("rb");
    const int found = std::stoi(ReadItem(storage.Get(), "last"));
    ASSERT_TRUE(found == last || found == last + 1) << found << " instead of " << last;
    last = found;
    ASSERT_EQ(last + 2u, List(storage.Get()).size());
    for (int i = 0; i <= last; ++i) {
      ASSERT_EQ(bytes(i), ReadItem(storage.Get(), std::to_string(i).c_str()));
    }
    storage.Reset();
  }
}

// An empty storage would pass for a locator without records.
TEST(StorageFile, IsNoneBeforeItsFirstCommit) {
  FileStore store, left;  // by a process that was killed
  auto storage = store.Open("wb", 100);
  EXPECT_EQ(S_OK, WriteItem(storage.Get(), "a", "abc"));
  WriteBytes(left.path, FileBytes(store.path));
  ComPtr<LE::FTblStorage> opened;
  for (const char* mode : {"rb", "r+b"}) EXPECT_EQ(E_FAIL, left.TryOpen(mode, 0, &opened));
}

// What a file still holds would be lost.
TEST(StorageFile, IsNotCommittedUnderItsWriters) {
  FileStore store;
  auto storage = store.Open("wb", 100);
  ComPtr<ISequentialFile> file;
  ASSERT_EQ(S_OK, storage->OpenFile("a", "wb", file.Out()));
  EXPECT_EQ(S_OK, file->Write("abc", 3));
  EXPECT_EQ(E_UNEXPECTED, storage->Commit());
  EXPECT_EQ(S_OK, file->Close());
  ASSERT_EQ(S_OK, storage->OpenFile("a", "rb", file.Out()));  // readers lose nothing
  EXPECT_EQ(S_OK, storage->Commit());
  EXPECT_EQ("abc", ReadItem(store.Open("rb").Get(), "a"));
}

// An update that fails for want of room is given up: the file keeps what it had.
TEST(StorageFile, KeepsTheOldItemsOnAFullDisk) {
  FileStore store;
  const std::string old = SomeBytes(250), more = SomeBytes(450, 2);
  ASSERT_EQ(S_OK, WriteItem(store.Open("wb", 100).Get(), "a", old));
  const std::string before = FileBytes(store.path);
  for (const size_t room : {0, 50, 200}) {
    auto storage = store.Open("r+b");
    ComPtr<ISequentialFile> file;
    ASSERT_EQ(S_OK, storage->OpenFile("a", "wb", file.Out()));
    {
      const FullDisk full(before.size() + room);
      EXPECT_TRUE(Failed(file->Write(more.data(), 450)));
    }
    file.Reset();  // there is room again, but half an item is none
    storage.Reset();
    EXPECT_EQ(before, FileBytes(store.path)) << room;
  }
  // Written anew, it is whole.
  auto storage = store.Open("r+b");
  {
    const FullDisk full(FileBytes(store.path).size());
    EXPECT_TRUE(Failed(WriteItem(storage.Get(), "a", more)));
  }
  EXPECT_EQ(S_OK, WriteItem(storage.Get(), "a", more));
  EXPECT_EQ(S_OK, storage->Commit());
  EXPECT_EQ(more, ReadItem(store.Open("rb").Get(), "a"));

  storage = store.Open("wb", 100);
  {
    const FullDisk full(FileBytes(store.path).size());
    EXPECT_TRUE(Failed(WriteItem(storage.Get(), "a", more)));
  }
  storage.Reset();
  EXPECT_EQ(E_FAIL, store.TryOpen("rb", 0, &storage));
}

TEST(StorageFileThreads, ReadAtOnce) {
  FileStore store;
  auto storage = store.Open("wb", 4096);
  std::vector<std::string> items;
  for (int i = 0; i < 4; ++i) {
    items.push_back(SomeBytes(300'000 + i, i));
    ASSERT_EQ(S_OK, WriteItem(storage.Get(), std::to_string(i).c_str(), items[i]));
  }
  ASSERT_EQ(S_OK, storage->Commit());
  storage = store.Open("rb");
  std::atomic<int> wrong = 0;
  std::vector<std::thread> threads;
  for (uint32_t t = 0; t < 8; ++t) {
    threads.emplace_back([&, t] {
      std::mt19937 random(t);
      std::string read;
      for (int opening = 0; opening < 10; ++opening) {
        const uint32_t item = random() % 4;
        ComPtr<ISequentialFile> file;
        if (storage->OpenFile(std::to_string(item).c_str(), "rb", file.Out()) != S_OK) ++wrong;
        for (int i = 0; i < 50; ++i) {
          const uint32_t count = 1 + random() % 20'000;
          const size_t place = random() % (items[item].size() - count);
          read.assign(count, '\0');
          if (random() % 2 == 0 && file->Seek(place) != S_OK) ++wrong;
          uint64_t at;
          file->Tell(&at);
          if (at + count > items[item].size()) continue;
          if (file->Read(read.data(), count) != S_OK) ++wrong;
          if (items[item].compare(at, count, read) != 0) ++wrong;
        }
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(0, wrong);
}

}  // namespace

}  // namespace Vrel
