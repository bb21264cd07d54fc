// What a locator's storage does whether it is a file or a table.
#include <gmock/gmock.h>

#include <random>

#include "full_disk.h"
#include "storage/locator/stores.h"

namespace Vrel {

namespace {

using LE::ISequentialFile;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

template <class Store>
class LocatorStorage : public testing::Test {
 protected:
  Store store_;
};
using Stores = testing::Types<FileStore, TableStore>;
TYPED_TEST_SUITE(LocatorStorage, Stores);

// Writes, overwrites, appends and reads at random places of several items, over several openings,
// and compares with texts in memory.
TYPED_TEST(LocatorStorage, KeepsEveryByte) {
  std::mt19937 random(7);
  const auto below = [&](size_t limit) { return random() % limit; };
  std::map<std::string, std::string> expected;
  for (int session = 0; session < 4; ++session) {
    auto storage = this->store_.Open(session == 0 ? "wb" : "r+b", 100);
    for (int i = 0; i < 8; ++i) {
      const std::string name(1, static_cast<char>('a' + below(5)));
      std::string& bytes = expected[name];
      ComPtr<ISequentialFile> file;
      const bool anew = below(4) == 0 || bytes.empty();
      if (anew) bytes.clear();
      ASSERT_EQ(S_OK, storage->OpenFile(name.c_str(), anew ? "wb" : "a+b", file.Out()));
      size_t position = bytes.size();
      for (int step = 0; step < 12; ++step) {
        if (below(2) == 0) {
          position = below(bytes.size() + 1);
          ASSERT_EQ(S_OK, file->Seek(position));
        }
        const size_t count = below(5) == 0 ? 100 * below(4) : below(260);
        if (below(3) == 0) {
          std::string read(count, '\0');
          const std::string there = bytes.substr(position, count);
          ASSERT_EQ(there.size() == count ? S_OK : E_FAIL, file->Read(read.data(), count));
          ASSERT_EQ(there, read.substr(0, there.size()));
          position += there.size();
        } else {
          const std::string written = SomeBytes(count, random());
          ASSERT_EQ(S_OK, file->Write(written.data(), count));
          if (position + count > bytes.size()) bytes.resize(position + count);
          bytes.replace(position, count, written);
          position += count;
        }
        uint64_t told, size;
        ASSERT_EQ(S_OK, file->Tell(&told));
        ASSERT_EQ(S_OK, file->GetSize(&size));
        ASSERT_EQ(position, told);
        ASSERT_EQ(bytes.size(), size);
      }
      if (below(2) == 0) {
        ASSERT_EQ(S_OK, file->Close());
      }
    }
    if (session % 2 == 0) {
      ASSERT_EQ(S_OK, storage->Commit());
    }
    storage.Reset();
    storage = this->store_.Open("rb");
    for (const auto& [name, bytes] : expected) {
      ASSERT_EQ(bytes, ReadItem(storage.Get(), name.c_str()));
    }
  }
}

TYPED_TEST(LocatorStorage, FindsItemsByName) {
  auto storage = this->store_.Open("wb", 50);
  ComPtr<ISequentialFile> file;
  EXPECT_EQ(E_FAIL, storage->OpenFile("a", "r+b", file.Out()));
  const std::string longest(255, 'n');
  EXPECT_EQ(S_OK, WriteItem(storage.Get(), longest.c_str(), "one"));
  EXPECT_EQ(E_FAIL, WriteItem(storage.Get(), (longest + "n").c_str(), "one"));
  EXPECT_EQ(S_OK, WriteItem(storage.Get(), "Straße", "two"));
  EXPECT_EQ(LE::kNoSuchItem, storage->OpenFile("STRASSE", "rb", file.Out()));
  EXPECT_EQ(S_OK, storage->Commit());
  storage.Reset();

  storage = this->store_.Open("rb");
  EXPECT_THAT(List(storage.Get()), ElementsAre(Pair("Straße", 3), Pair(longest, 3)));
  EXPECT_EQ(E_UNEXPECTED, storage->OpenFile("Straße", "wb", file.Out()));
  EXPECT_EQ(E_UNEXPECTED, storage->OpenFile("new", "wb", file.Out()));
  EXPECT_EQ("two", ReadItem(storage.Get(), "Straße"));
}

TYPED_TEST(LocatorStorage, OneWritesOrManyRead) {
  auto storage = this->store_.Open("wb", 50);
  ComPtr<ISequentialFile> writer, first, second, other;
  ASSERT_EQ(S_OK, storage->OpenFile("a", "wb", writer.Out()));
  const std::string bytes = SomeBytes(130);
  ASSERT_EQ(S_OK, writer->Write(bytes.data(), 70));
  EXPECT_EQ(E_FAIL, storage->OpenFile("a", "wb", other.Out()));
  // Readers meet what has reached the storage, and the writer does not notice them.
  ASSERT_EQ(S_OK, storage->OpenFile("a", "rb", first.Out()));
  std::string read(50, '\0');
  EXPECT_EQ(S_OK, first->Read(read.data(), 50));
  EXPECT_EQ(bytes.substr(0, 50), read);
  ASSERT_EQ(S_OK, writer->Write(bytes.data() + 70, 60));
  ASSERT_EQ(S_OK, writer->Close());
  EXPECT_EQ(E_FAIL, storage->OpenFile("a", "wb", other.Out()));
  ASSERT_EQ(S_OK, storage->OpenFile("a", "rb", second.Out()));
  EXPECT_EQ(S_OK, first->Close());
  EXPECT_EQ(E_FAIL, storage->OpenFile("a", "a+b", other.Out()));
  EXPECT_EQ(S_OK, second->Close());
  EXPECT_EQ(S_OK, second->Close());
  EXPECT_EQ(LE::kItemNotOpen, storage->CloseItem(0));
  EXPECT_EQ(bytes, ReadItem(storage.Get(), "a"));
  EXPECT_EQ(S_OK, storage->OpenFile("a", "a+b", other.Out()));
}

// Bytes that were lost when a file was released are told by Commit. What is left of them never
// passes for the item: it is the old one or fails.
TYPED_TEST(LocatorStorage, TellsOfAFullDisk) {
  const std::string old = SomeBytes(250);
  auto storage = this->store_.Open("wb", 100'000);
  for (const char* name : {"a", "b"}) ASSERT_EQ(S_OK, WriteItem(storage.Get(), name, old));
  ASSERT_EQ(S_OK, storage->Commit());
  storage.Reset();
  storage = this->store_.Open("r+b");
  ComPtr<ISequentialFile> file;
  ASSERT_EQ(S_OK, storage->OpenFile("b", "wb", file.Out()));
  {
    const FullDisk full(0);
    file->Write("new", 3);
    file.Reset();
  }
  EXPECT_TRUE(Failed(storage->Commit()));
  storage.Reset();
  storage = this->store_.Open("rb");
  EXPECT_EQ(old, ReadItem(storage.Get(), "a"));
  std::string read;
  EXPECT_TRUE(Failed(ReadItem(storage.Get(), "b", &read)) || read == old);
}

TYPED_TEST(LocatorStorage, RefusesOtherModes) {
  ComPtr<LE::FTblStorage> storage;
  EXPECT_TRUE(Failed(this->store_.TryOpen("rb", 100, &storage)));
  EXPECT_TRUE(Failed(this->store_.TryOpen("r+b", 100, &storage)));
  this->store_.Open("wb", 100);
  for (const char* mode : {"", "ab", "a+b", "w"}) {
    EXPECT_EQ(E_FAIL, this->store_.TryOpen(mode, 100, &storage)) << mode;
  }
  EXPECT_EQ(E_INVALIDARG, this->store_.TryOpen("wb", 0, &storage));
  EXPECT_THAT(List(this->store_.Open("rb").Get()), IsEmpty());
}

}  // namespace

}  // namespace Vrel
