/*
 * Checks how single files and storage items behave when read, written and closed in small steps.
 * CountingStorage stands in as the storage for two tests: its read log shows how far an ItemReader
 * reads ahead, and its refusal of segments shows where a failed write comes to light. The patch
 * test goes through a real FileStore instead and compares the item's bytes and the file's size on
 * disk. Most calls follow one another on one open file, so the position left by one step is where
 * the next begins.
 */
#include "storage/locator/storage_files.h"

#include <gmock/gmock.h>

#include "storage/container_fixture.h"
#include "storage/locator/stores.h"

namespace Vrel {

namespace {

using LE::ISequentialFile;
using testing::ElementsAre;
using testing::Pair;

TEST(PlainFile, OpensByMode) {
  TempFolder folder;
  const String path = folder / u"a";
  const auto file = MakeObject<LE::PlainFile>();
  char buffer[10];
  EXPECT_EQ(HResultFromSystemError(kErrorNotFound), file->Open(path.c_str(), "rb"));
  EXPECT_EQ(E_FAIL, file->Read(buffer, 1));
  ASSERT_EQ(S_OK, file->Open(path.c_str(), "wb"));
  EXPECT_EQ(S_OK, file->Write("0123456789", 10));
  // Six of the ten bytes are skipped, so the next four are "6789" and end exactly at the end of
  // the file. One byte more must then fail.
  EXPECT_EQ(S_OK, file->Seek(6));
  EXPECT_EQ(S_OK, file->Read(buffer, 4));
  EXPECT_EQ("6789", std::string(buffer, 4));
  EXPECT_EQ(E_FAIL, file->Read(buffer, 1));
  EXPECT_EQ(S_OK, file->Close());
  EXPECT_EQ(S_OK, file->Close());
  ASSERT_EQ(S_OK, file->Open(path.c_str(), "rb"));
  EXPECT_EQ(HResultFromSystemError(kErrorInvalidHandle), file->Write("x", 1));
  EXPECT_EQ(E_FAIL, file->Read(buffer, 11));
}

constexpr HRESULT kDiskFull = HResultFromSystemError(kErrorDiskFull);

// A storage that notes what is read of its only item and has no room for more.
class CountingStorage final : public LE::FTblStorage {
 public:
  // The segment size of 100 is larger than the three bytes written below, which therefore wait in
  // memory until the file is closed.
  explicit CountingStorage(std::string bytes) : FTblStorage(true), bytes_(std::move(bytes)) {
    directory_.segment_size = 100;
    is_new_ = true;
  }
  HRESULT ReadAt(int32_t, int64_t offset, uint32_t count, void* buffer) override {
    reads.emplace_back(offset, count);
    // std::string::copy returns how many bytes it really had, so a request that runs past the end
    // turns into E_FAIL rather than a short read.
    return bytes_.copy(static_cast<char*>(buffer), count, offset) == count ? S_OK : E_FAIL;
  }
  void PutSegment(int32_t, int64_t, const void*) override { throw StatusError{kDiskFull}; }
  void WriteDirectory(std::string_view) override {}

  std::vector<std::pair<int64_t, uint32_t>> reads;

 private:
  std::string bytes_;
};

// Steps of 16 KiB in order need few reads, and a jump reads no more than is asked for.
TEST(ReadOnlyItem, ReadsAheadOnlyWhereReadingGoesOn) {
  const std::string bytes = SomeBytes(2'000'000);
  const auto storage = MakeObject<CountingStorage>(bytes);
  const auto file = MakeObject<LE::ItemReader>(storage, 0, bytes.size(), 0);
  std::string read(16384, '\0');
  const auto read_at = [&](size_t place) {
    EXPECT_EQ(S_OK, file->Read(read.data(), 16384));
    EXPECT_EQ(0, bytes.compare(place, 16384, read));
  };
  // These are 100 steps of 16384 bytes. Without reading ahead they would cost 100 reads of the
  // storage instead of the 18 allowed below.
  for (size_t place = 0; place < 1'638'400; place += 16384) read_at(place);
  EXPECT_LE(storage->reads.size(), 18u);
  for (const size_t place : {700'000, 40'000, 1'900'000}) {
    storage->reads.clear();
    EXPECT_EQ(S_OK, file->Seek(place));
    read_at(place);
    EXPECT_THAT(storage->reads, ElementsAre(Pair(place, 16384)));
  }
  storage->reads.clear();
  EXPECT_EQ(S_OK, file->Seek(300'000));
  // The jump to 300000 is followed by 4096 reads of one byte, and one read of the storage must
  // serve them all.
  for (int i = 0; i < 4096; ++i) EXPECT_EQ(S_OK, file->Read(read.data(), 1));
  EXPECT_EQ(1u, storage->reads.size());

  // Beyond the end: what is there, and a failure.
  EXPECT_EQ(E_FAIL, file->Seek(bytes.size() + 1));
  EXPECT_EQ(S_OK, file->Seek(bytes.size() - 5));
  EXPECT_EQ(E_FAIL, file->Read(read.data(), 10));
  EXPECT_EQ(bytes.substr(bytes.size() - 5), read.substr(0, 5));
}

// The first segment's last 5 bytes and the second's first 5 change, and nothing else.
TEST(StorageItem, IsPatchedAcrossSegments) {
  FileStore store;
  std::string bytes = SomeBytes(1500);
  const auto storage = store.Create(1000);
  ComPtr<ISequentialFile> file;
  ASSERT_EQ(S_OK, storage->OpenFile("a", "wb", file.Out()));
  ASSERT_EQ(S_OK, file->Write(bytes.data(), 1500));
  // Bytes 995 to 999 lie in the first segment and 1000 to 1004 in the second.
  ASSERT_EQ(S_OK, file->Seek(995));
  ASSERT_EQ(S_OK, file->Write("0123456789", 10));
  ASSERT_EQ(S_OK, file->Close());
  bytes.replace(995, 10, "0123456789");
  EXPECT_EQ(bytes, ReadItem(storage.Get(), "a"));
  // The 1500 bytes take up two whole segments of 1000, so the half-empty second one counts in
  // full. Patching must not add a segment.
  EXPECT_EQ(4104u + 2000, FileBytes(store.path).size());
}

TEST(StorageItem, TellsThatTheLastWriteFailed) {
  const auto storage = MakeObject<CountingStorage>("");
  ComPtr<ISequentialFile> file;
  ASSERT_EQ(S_OK, storage->OpenFile("a", "wb", file.Out()));
  EXPECT_EQ(S_OK, file->Write("abc", 3));
  // The write only filled the buffer, so Close is the first to meet the full disk. Asking again
  // must give the same error and not S_OK.
  EXPECT_EQ(kDiskFull, file->Close());
  EXPECT_EQ(kDiskFull, file->Close());
}

}  // namespace

}  // namespace Vrel
