// What a locator's storage does whether it is a file or a table.
#include <gmock/gmock.h>

#include <random>

#include "full_disk.h"
#include "storage/locator/stores.h"

namespace Vrel {

namespace {

using LE::ISequentialFile;
using testing::ElementsAre;
using testing::Pair;

// Runs each test below once with a FileStore and once with a TableStore. Both offer Create, Open
// and TryOpen with the same meaning, which is all the tests may use, and googletest builds a new
// fixture for each test, so no test sees another's storage.
template <class Store>
class LocatorStorage : public testing::Test {
 protected:
  Store store_;
};
using Stores = testing::Types<FileStore, TableStore>;
TYPED_TEST_SUITE(LocatorStorage, Stores);

// Writes and overwrites at random places of several files, and compares with texts in memory.
TYPED_TEST(LocatorStorage, KeepsEveryByte) {
  // The seed is fixed, so a failing run can be repeated with the same sequence of numbers.
  std::mt19937 random(7);
  const auto below = [&](size_t limit) { return random() % limit; };
  StoredItems expected;
  const auto storage = this->store_.Create(100);
  for (int i = 0; i < 20; ++i) {
    // Twenty rounds share ten names, so at least ten rounds open a name that was used before.
    // Opening with "wb" must then drop the old bytes, as clear() does for the expected text.
    const std::string name(1, static_cast<char>('a' + below(10)));
    std::string& bytes = expected[name];
    bytes.clear();
    ComPtr<ISequentialFile> file;
    ASSERT_EQ(S_OK, storage->OpenFile(name.c_str(), "wb", file.Out()));
    for (int step = 0; step < 12; ++step) {
      size_t position = bytes.size();
      // About half the steps go back into what is written. The position may equal the size but
      // never exceeds it, so no gap arises.
      if (below(2) == 0) position = below(bytes.size() + 1);
      ASSERT_EQ(S_OK, file->Seek(position));
      // About one write in five is 0, 100, 200 or 300 bytes long, whole multiples of the segment
      // size, where mistakes at the borders show. The others have 0 to 259 bytes.
      const std::string written = SomeBytes(below(5) == 0 ? 100 * below(4) : below(260), random());
      ASSERT_EQ(S_OK, file->Write(written.data(), written.size()));
      bytes.resize(std::max(bytes.size(), position + written.size()));
      bytes.replace(position, written.size(), written);
      uint64_t size;
      ASSERT_EQ(S_OK, file->GetSize(&size));
      ASSERT_EQ(bytes.size(), size);
    }
    ASSERT_EQ(S_OK, file->Close());
    ASSERT_EQ(bytes, ReadItem(storage.Get(), name.c_str()));
  }
  ASSERT_EQ(S_OK, storage->Commit());
  // A second commit with nothing new to save must succeed as well.
  EXPECT_EQ(S_OK, storage->Commit());
  for (const auto& [name, bytes] : expected) {
    // Each item is read through a storage opened afresh, so the bytes come from what was committed
    // and not from the writer's memory.
    ASSERT_EQ(bytes, ReadItem(this->store_.Open().Get(), name.c_str()));
  }
}

TYPED_TEST(LocatorStorage, FindsFilesByName) {
  const std::string longest(255, 'n');
  const auto storage = this->store_.Create(50);
  ComPtr<ISequentialFile> file;
  EXPECT_EQ(S_OK, WriteItem(storage.Get(), longest.c_str(), "one"));
  // 255 bytes is the longest name, and one more is refused.
  EXPECT_EQ(E_FAIL, WriteItem(storage.Get(), (longest + "n").c_str(), "one"));
  EXPECT_EQ(S_OK, WriteItem(storage.Get(), "Straße", "two"));
  EXPECT_EQ(E_FAIL, storage->OpenFile("a", "a+b", file.Out()));
  EXPECT_EQ(E_FAIL, storage->OpenFile("STRASSE", "rb", file.Out()));
  EXPECT_EQ(S_OK, storage->Commit());

  const auto read = this->store_.Open();
  // List sorts by bytes, so the capital "S" comes before "n" whatever order the storage lists them
  // in.
  EXPECT_THAT(List(read.Get()), ElementsAre(Pair("Straße", 3), Pair(longest, 3)));
  // A storage that was opened rather than created takes no writing, and the refused attempt leaves
  // the item readable.
  EXPECT_EQ(E_UNEXPECTED, read->OpenFile("Straße", "wb", file.Out()));
  EXPECT_EQ("two", ReadItem(read.Get(), "Straße"));
}

// What a file still holds would be lost, and half a file must not pass for a whole one.
TYPED_TEST(LocatorStorage, IsSavedWithWholeFilesOnly) {
  const auto storage = this->store_.Create(100);
  EXPECT_TRUE(Failed(this->store_.TryOpen()));
  ComPtr<ISequentialFile> file, reader;
  ASSERT_EQ(S_OK, storage->OpenFile("a", "wb", file.Out()));
  EXPECT_EQ(S_OK, file->Write("abc", 3));
  EXPECT_EQ(E_FAIL, storage->OpenFile("a", "rb", reader.Out()));
  EXPECT_EQ(E_FAIL, storage->Commit());
  // Releasing the file without Close does not finish it. The item stays incomplete and blocks
  // Commit until it has been written anew and closed, as happens below.
  file.Reset();
  EXPECT_EQ(E_FAIL, storage->Commit());
  EXPECT_TRUE(Failed(this->store_.TryOpen()));
  EXPECT_EQ(S_OK, WriteItem(storage.Get(), "a", "whole"));
  EXPECT_EQ(S_OK, storage->Commit());
  EXPECT_EQ("whole", ReadItem(this->store_.Open().Get(), "a"));
}

TYPED_TEST(LocatorStorage, TellsOfAFullDisk) {
  auto storage = this->store_.Create(100'000);
  ComPtr<ISequentialFile> file;
  ASSERT_EQ(S_OK, storage->OpenFile("a", "wb", file.Out()));
  {
    const FullDisk full(0);
    // The error may show at the write, at the close or at the commit, depending on what each
    // storage buffers. Only success of all three would be wrong, and && stops at the first
    // failure.
    const bool written = Succeeded(file->Write("new", 3)) && Succeeded(file->Close());
    EXPECT_FALSE(written && Succeeded(storage->Commit()));
  }
  // The limit is gone by now, yet the commit must still fail, because the lost bytes do not come
  // back.
  EXPECT_TRUE(Failed(storage->Commit()));
  file.Reset();
  storage.Reset();  // nobody else opens a file that is being written
  EXPECT_TRUE(Failed(this->store_.TryOpen()));
}

}  // namespace

}  // namespace Vrel
