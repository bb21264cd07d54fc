#include "storage/locator/storage_files.h"

#include <gmock/gmock.h>

#include "storage/container_fixture.h"
#include "storage/locator/stores.h"

namespace Vrel {

namespace {

using LE::IRandomAccessFile;
using LE::ISequentialFile;
using testing::ElementsAre;
using testing::Pair;

TEST(PlainFile, OpensByMode) {
  TempFolder folder;
  const String path = folder / u"a";
  const auto file = MakeObject<LE::PlainFile>();
  char buffer[10];
  EXPECT_EQ(HResultFromSystemError(kErrorNotFound), file->Open(path.c_str(), "r+b"));
  EXPECT_EQ(E_FAIL, file->Open(path.c_str(), "a"));
  EXPECT_EQ(E_FAIL, file->Read(buffer, 1, 1));
  ASSERT_EQ(S_OK, file->Open(path.c_str(), "wb"));
  EXPECT_EQ(S_OK, file->Write("0123456789", 5, 2));
  EXPECT_EQ(E_INVALIDARG, file->Write(buffer, 1 << 31, 2));
  EXPECT_EQ(S_OK, file->Seek(-4, 2));
  EXPECT_EQ(S_OK, file->Read(buffer, 2, 2));
  EXPECT_EQ("6789", std::string(buffer, 4));
  EXPECT_EQ(E_FAIL, file->ReadByte(buffer));
  EXPECT_EQ(S_OK, file->Close());
  EXPECT_EQ(S_OK, file->Close());
  ASSERT_EQ(S_OK, file->Open(path.c_str(), "rb"));
  EXPECT_EQ(E_FAIL, file->Write("x", 1, 1));
  EXPECT_EQ(E_FAIL, file->Read(buffer, 11, 1));
  ASSERT_EQ(S_OK, file->Open(path.c_str(), "r+b"));
  EXPECT_EQ(S_OK, file->Write("x", 1, 1));
  EXPECT_EQ(S_OK, file->Close());
  EXPECT_EQ("x123456789", FileBytes(path));
}

TEST(MemFile, GrowsAndKeepsToItsSize) {
  const auto file = MakeObject<LE::MemFile>();
  char buffer[20];
  ASSERT_EQ(S_OK, file->Write("0123456789", 1, 10));
  const struct {
    int64_t offset;
    int32_t origin;
    HRESULT result;
    uint64_t position;
  } cases[] = {{2, 2, S_OK, 8},    {1, 1, S_OK, 9},          {2, 1, E_FAIL, 9},
               {11, 0, E_FAIL, 9}, {-1, 0, E_FAIL, 9},       {-1, 2, E_FAIL, 9},
               {3, 7, S_OK, 3},    {INT64_MAX, 1, E_FAIL, 3}};
  for (const auto& c : cases) {
    uint64_t position;
    EXPECT_EQ(c.result, file->Seek(c.offset, c.origin));
    EXPECT_EQ(S_OK, file->Tell(&position));
    EXPECT_EQ(c.position, position);
  }
  EXPECT_EQ(E_FAIL, file->Read(buffer, 1, 8));
  EXPECT_EQ(S_OK, file->Write("abcdefgh", 1, 8));
  const uint8_t* bytes;
  uint32_t size;
  EXPECT_EQ(S_OK, file->GetBuffer(&bytes, &size));
  EXPECT_EQ("012abcdefgh", std::string(bytes, bytes + size));
  EXPECT_EQ(E_OUTOFMEMORY, file->Write(buffer, 1 << 31, 1));
  EXPECT_EQ(S_OK, file->Close());
  EXPECT_EQ(E_FAIL, file->Read(buffer, 1, 1));
}

constexpr HRESULT kDiskFull = HResultFromSystemError(kErrorDiskFull);

// A storage of one item that notes what is read and has no room for more.
class CountingStorage final : public LE::FTblStorage {
 public:
  explicit CountingStorage(std::string bytes) : FTblStorage(true), bytes_(std::move(bytes)) {
    directory_.items.resize(1);
    directory_.items[0].length = bytes_.size();
    directory_.segment_size = 100;
    writable_ = true;
  }
  HRESULT ReadAt(int32_t, int64_t offset, int32_t length, int32_t* read, void* buffer) override {
    reads.emplace_back(offset, length);
    *read = static_cast<int32_t>(bytes_.copy(static_cast<char*>(buffer), length, offset));
    return S_OK;
  }
  HRESULT Open(IUnknown*, IUnknown*, IUnknown*, const char16_t*, const char*, int32_t) override {
    return S_OK;
  }
  HRESULT WriteSegment(int32_t, const void*, uint32_t) override { return kDiskFull; }
  HRESULT WriteDirectory(const void*, uint32_t) override { return E_FAIL; }
  HRESULT ReadDirectory(LE::IMemFile**) override { return E_FAIL; }
  HRESULT Commit() override { return S_OK; }

  std::vector<std::pair<int64_t, int32_t>> reads;

 private:
  std::string bytes_;
};

// Steps of 16 KiB in order need few reads, and a jump reads no more than is asked for.
TEST(ReadOnlyItem, ReadsAheadOnlyWhereReadingGoesOn) {
  const std::string bytes = SomeBytes(2'000'000);
  const auto storage = MakeObject<CountingStorage>(bytes);
  ComPtr<ISequentialFile> file;
  int32_t id = 0;
  ASSERT_EQ(S_OK, storage->OpenFileById(&id, "rb", file.Out()));
  const auto places = file.As<IRandomAccessFile>();
  std::string read(16384, '\0');
  const auto read_at = [&](size_t place) {
    EXPECT_EQ(S_OK, file->Read(read.data(), 1, 16384));
    EXPECT_EQ(0, bytes.compare(place, 16384, read));
  };
  for (size_t place = 0; place < 1'638'400; place += 16384) read_at(place);
  EXPECT_LE(storage->reads.size(), 18u);
  for (const size_t place : {700'000, 40'000, 1'900'000}) {
    storage->reads.clear();
    EXPECT_EQ(S_OK, places->Seek(place, 0));
    read_at(place);
    EXPECT_THAT(storage->reads, ElementsAre(Pair(place, 16384)));
  }
  storage->reads.clear();
  EXPECT_EQ(S_OK, places->Seek(300'000, 0));
  for (int i = 0; i < 4096; ++i) EXPECT_EQ(S_OK, file->ReadByte(read.data()));
  EXPECT_EQ(1u, storage->reads.size());

  // Beyond the end: what is there, and a failure.
  EXPECT_EQ(S_OK, places->Seek(5, 2));
  EXPECT_EQ(E_FAIL, file->Read(read.data(), 1, 10));
  uint64_t position;
  EXPECT_EQ(S_OK, file->Tell(&position));
  EXPECT_EQ(bytes.size(), position);
  EXPECT_EQ(bytes.substr(bytes.size() - 5), read.substr(0, 5));
}

// The first segment's last 5 bytes and the second's first 5 change, and nothing else.
TEST(StorageItem, IsPatchedAcrossSegments) {
  FileStore store;
  std::string bytes = SomeBytes(1500);
  auto storage = store.Open("wb", 1000);
  ComPtr<ISequentialFile> file;
  ASSERT_EQ(S_OK, storage->OpenFile("a", "wb", file.Out()));
  ASSERT_EQ(S_OK, file->Write(bytes.data(), 1, 1500));
  ASSERT_EQ(S_OK, file.As<IRandomAccessFile>()->Seek(995, 0));
  ASSERT_EQ(S_OK, file->Write("0123456789", 1, 10));
  ASSERT_EQ(S_OK, file->Close());
  bytes.replace(995, 10, "0123456789");
  EXPECT_EQ(bytes, ReadItem(storage.Get(), "a"));
  EXPECT_EQ(4104u + 2000, FileBytes(store.path).size());
}

TEST(StorageItem, TellsThatTheLastWriteFailed) {
  const auto storage = MakeObject<CountingStorage>("");
  ComPtr<ISequentialFile> file;
  int32_t id = 0;
  for (int i = 0; i < 2; ++i) {  // a file that failed leaves the item free for the next
    ASSERT_EQ(S_OK, storage->OpenFileById(&id, "wb", file.Out()));
    EXPECT_EQ(S_OK, file->Write("abc", 1, 3));
    EXPECT_EQ(kDiskFull, file->Close());
    EXPECT_EQ(kDiskFull, file->Close());
    file.Reset();
  }
  EXPECT_TRUE(Failed(
      MakeObject<LE::FileStorage>()->Open(nullptr, nullptr, nullptr, u"/dev/full", "wb", 100)));
}

}  // namespace

}  // namespace Vrel
