/*
 * Opens index components in two ways: as ranges of one container file, through
 * CUncompressedFileFactory, and as single files of a locator's storage, through
 * CCompoundFileFactory. The container tests write a file into a temporary folder, let Init read
 * its directory and then open streams by name. Such streams must go on working when the factory
 * takes another container and, for a file of another user, when the file is cut. Damaged input has
 * to be refused or stay within its bounds. Cases in which a failure could end the process run in a
 * child.
 */
#include <gmock/gmock.h>

#include <atomic>
#include <filesystem>
#include <random>
#include <thread>

#include "full_disk.h"
#include "in_child.h"
#include "memory_storage.h"
#include "platform/com/failure.h"
#include "storage/container_fixture.h"
#include "storage/index-files/compound_file_factory.h"
#include "storage/index-files/uncompressed_file_factory.h"
#include "storage/streams/comp_file_stream.h"
#include "storage/streams/component_stream.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Reads as many bytes as the stream holds from where it stands, so a stream that was read before
// needs Seek(0) first.
std::string ReadAll(CMMFStream& stream) {
  std::string bytes(stream.GetSize(), '\0');
  stream.ReadBytes(static_cast<uint32_t>(bytes.size()), bytes.data());
  return bytes;
}

TEST(UncompressedFileFactory, OpensTheComponentsOfAContainer) {
  TempFolder folder;
  const String path = folder / u"index";
  // The name 3.uggd occurs twice: the first entry wins, it is listed once, and the names come out
  // sorted.
  WriteBytes(
      path,
      MakeContainer({{u"Ä.urel", "one"}, {u"3.uggd", "two"}, {u"3.uggd", "late"}, {u"none", ""}}));
  const auto factory = MakeEngineObject<CUncompressedFileFactory>();
  EXPECT_EQ(nullptr, factory->GetPath());
  EXPECT_FALSE(factory->Init(folder / u"missing"));
  EXPECT_EQ(nullptr, factory->GetPath());
  ASSERT_TRUE(factory->Init(path));
  EXPECT_EQ(path, factory->GetPath());
  EXPECT_THAT(factory->ListFiles(), ElementsAre(u"3.uggd", u"none", u"Ä.urel"));
  EXPECT_TRUE(factory->Exists(u"ä.UREL"));
  EXPECT_FALSE(factory->Exists(u"4.uggd"));

  CHndl<CMMFStream> first, second, empty, none;
  EXPECT_TRUE(OpenIndexFileStream(factory.Get(), u"Ä.urel", &first));
  EXPECT_TRUE(OpenIndexFileStream(factory.Get(), u"3.uggd", &second));
  EXPECT_TRUE(OpenIndexFileStream(factory.Get(), u"none", &empty));
  // Exists ignores case, while opening a stream needs the exact name.
  EXPECT_FALSE(OpenIndexFileStream(factory.Get(), u"ä.urel", &none));
  EXPECT_FALSE(OpenIndexFileStream(MakeEngineObject<CCompoundFileFactory>().Get(), u"x", &none));
  EXPECT_EQ("one", ReadAll(*first));
  EXPECT_EQ("two", ReadAll(*second));
  EXPECT_EQ(0u, empty->GetSize());
  EXPECT_THROW(empty->GetView(0, 1), CNotSupportedException);
  // The next container takes nothing from those who still read the old one.
  WriteBytes(folder / u"other", MakeContainer({}));
  EXPECT_TRUE(factory->Init(folder / u"other"));
  // An empty container is accepted by Init, but listing it throws.
  EXPECT_THROW(factory->ListFiles(), CNotSupportedException);
  first->Seek(0);
  EXPECT_EQ("one", ReadAll(*first));
}

TEST(UncompressedFileFactory, RefusesOtherFiles) {
  TempFolder folder;
  // One directory entry: begin, end, length of the name and the name itself. The cases below break
  // one of these at a time.
  const std::string entry = NumberBytes(uint64_t{0}, uint64_t{8}, 1, char16_t{'a'});
  const struct {
    const char* what;
    std::string bytes;
    bool sound;
  } cases[] = {
      {"sound", NumberBytes(0x00010000, 1) + entry, true},
      {"a later version", NumberBytes(0x00010001, 1) + entry, false},
      {"a locator's storage", NumberBytes(-1, 1) + entry, false},
      {"nothing", "", false},
      {"more entries than there are", NumberBytes(0x00010000, 0x7FFFFFFF) + entry, false},
      {"an end before the begin", NumberBytes(0x00010000, 1, 9ull, 8ull, 0), false},
      {"an end behind the file", NumberBytes(0x00010000, 1, 0ull, 99ull, 0), false},
      {"a name longer than the file", NumberBytes(0x00010000, 1, 0ull, 8ull, -1), false},
      {"a name with a zero", NumberBytes(0x00010000, 1, 0ull, 8ull, 1, char16_t{0}), false},
  };
  for (const auto& c : cases) {
    WriteBytes(folder / u"index", c.bytes);
    const auto factory = MakeEngineObject<CUncompressedFileFactory>();
    EXPECT_EQ(c.sound, Try([&] { return factory->Init(folder / u"index"); })) << c.what;
  }
  EXPECT_FALSE(MakeEngineObject<CUncompressedFileFactory>()->Init(folder / u""));
}

// A damaged container is refused or gives components that lie within it.
// A locator's storage file is asked first whether it is a container. Whoever copies another one
// over it at that moment must not end the process: what is mapped must not shrink.
TEST(UncompressedFileFactory, ReadsOtherFilesWithoutMappingThem) {
  const TempFolder folder;
  const String path = folder / u"town.lox";
  WriteBytes(path, NumberBytes(-1, 262144, 0, 0, -1));
  EXPECT_EQ(0, InChild(false, [&] {
              const std::string name = NativePath(path);
              std::atomic<bool> is_done = false;
              std::thread copying([&] {
                while (!is_done) {
                  // Touching a mapped page that lies behind the end of its file raises SIGBUS,
                  // hence the child process. After the first cut the file grows back as zeros,
                  // which make no container either.
                  for (const size_t size : {0, 8192}) std::filesystem::resize_file(name, size);
                }
              });
              bool is_container = false;
              for (int i = 0; i < 20'000; ++i) {
                is_container |= MakeEngineObject<CUncompressedFileFactory>()->Init(path);
              }
              // Without this the copying thread would never end and join would wait forever.
              is_done = true;
              copying.join();
              return is_container ? 1 : 0;
            }));
}

TEST(UncompressedFileFactory, OfAnotherUserMayBeCutMeanwhile) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  TempFolder folder;
  const std::string bytes(100'000, 'x');
  WriteBytes(folder / u"index", MakeContainer({{u"3.urel", bytes}}));
  ASSERT_EQ(0, chown(NativePath(folder / u"index").c_str(), 65534, 65534));
  {
    // A copy of the container, over 100,000 bytes, finds no room while full lives. The block ends
    // it before the next Init.
    const FullDisk full(4096);
    const HRESULT hr =
        Guard([&] { MakeEngineObject<CUncompressedFileFactory>()->Init(folder / u"index"); });
    EXPECT_THAT(ToUtf8(ReasonOf(hr)), testing::HasSubstr("has no room for a copy of"));
  }
  EXPECT_EQ(7, InChild(false, [&] {
              const auto factory = MakeEngineObject<CUncompressedFileFactory>();
              CHndl<CMMFStream> stream;
              if (!factory->Init(folder / u"index") ||
                  !OpenIndexFileStream(factory.Get(), u"3.urel", &stream)) {
                return 0;
              }
              // The file is emptied after the component was opened, and its 100,000 bytes must
              // still be there. 7 means success, 0 a refused container or other bytes.
              std::filesystem::resize_file(NativePath(folder / u"index"), 0);
              return ReadAll(*stream) == bytes ? 7 : 0;
            }));

  // An administrator's index of a whole country is as welcome.
  WriteBytes(folder / u"index", MakeContainer({{u"3.urel", bytes}}));
  // Grows the file behind its container to a size that a signed 32-bit number cannot hold.
  std::filesystem::resize_file(NativePath(folder / u"index"), 3'000'000'000);
  EXPECT_TRUE(MakeEngineObject<CUncompressedFileFactory>()->Init(folder / u"index"));
}

TEST(UncompressedFileFactory, StandsCutAndChangedFiles) {
  TempFolder folder;
  const std::string sound =
      MakeContainer({{u"3.uggd", std::string(50, 'a')}, {u"3.urel", std::string(9, 'b')}});
  std::mt19937 random(1);
  for (int i = 0; i < 600; ++i) {
    std::string bytes = sound;
    // Even rounds cut the file to a random shorter length, odd ones put a random value in one
    // byte, which may by chance be the old one. The fixed seed gives the same files in each run.
    if (i % 2 == 0) {
      bytes.resize(random() % bytes.size());
    } else {
      bytes[random() % bytes.size()] = static_cast<char>(random());
    }
    WriteBytes(folder / u"index", bytes);
    const auto factory = MakeEngineObject<CUncompressedFileFactory>();
    StringArray names;
    const bool is_read = Try([&] {
      CheckDone(factory->Init(folder / u"index"));
      names = factory->ListFiles();
    });
    // Refusal is fine. What was accepted must open under each listed name and give no more bytes
    // than the file has.
    if (!is_read) continue;
    for (const String& name : names) {
      CHndl<CMMFStream> stream;
      ASSERT_TRUE(OpenIndexFileStream(factory.Get(), name, &stream));
      ASSERT_LE(ReadAll(*stream).size(), bytes.size());
    }
  }
}

TEST(MappedComponent, NeverReadsBesideItself) {
  TempFolder folder;
  std::mt19937 random(1);
  std::string bytes(40, '\0');
  for (char& byte : bytes) byte = static_cast<char>(random());
  WriteBytes(folder / u"index", bytes);
  const auto file = MakeEngineObject<CMMFile>(folder / u"index");
  // The component is bytes 8 to 39 of the file, thus 32 bytes or 256 bits.
  CMMFStream stream(file, 8, 40);
  // An empty view at the very end is allowed, one behind it is not. The last two wrap around: ~0 +
  // 2 is 1 and 1 + ~0 is 0, so a check of the plain sum would let them through.
  for (const auto& [offset, count, inside] : {std::tuple(0ull, 32ull, true),
                                              {32ull, 0ull, true},
                                              {31ull, 2ull, false},
                                              {33ull, 0ull, false},
                                              {~0ull, 2ull, false},
                                              {1ull, ~0ull, false}}) {
    if (inside) {
      EXPECT_EQ(file->GetData() + 8 + offset, stream.GetView(offset, count));
    } else {
      EXPECT_THROW(stream.GetView(offset, count), CNotSupportedException);
    }
  }
  // Bits count from the lowest one of each byte: place 13 is bit 5 of byte 9 in the file.
  const auto bit = [&](uint64_t place) { return bytes[8 + place / 8] >> place % 8 & 1; };
  for (uint64_t place = 0; place <= 256; ++place) {
    for (const uint64_t count : {0, 1, 7, 8, 9, 31, 64, 100}) {
      // 13 bytes hold 104 bits, more than the longest read of 100. The bits from count on must
      // still be 0 afterwards.
      uint8_t read[13] = {};
      if (place + count > 256) {
        EXPECT_THROW(stream.ReadBitsAt(place / 8, place % 8, count, read), CNotSupportedException);
        EXPECT_THROW(stream.ReadNumberAt(place / 8, place % 8, static_cast<uint32_t>(count)),
                     CNotSupportedException);
        continue;
      }
      stream.ReadBitsAt(place / 8, place % 8, count, read);
      for (uint64_t i = 0; i < 104; ++i) {
        ASSERT_EQ(i < count ? bit(place + i) : 0, read[i / 8] >> i % 8 & 1);
      }
      if (count > 64) continue;
      uint64_t number;
      // Takes the first 8 bytes as a little-endian number, the order in which ReadNumberAt has to
      // put the bits.
      std::memcpy(&number, read, sizeof(number));
      ASSERT_EQ(number, stream.ReadNumberAt(place / 8, place % 8, static_cast<uint32_t>(count)));
    }
  }
  // The bit offset must be below 8, even though bit 8 of byte 0 would be the same as bit 0 of byte
  // 1.
  EXPECT_THROW(stream.ReadBitsAt(0, 8, 1, bytes.data()), CNotSupportedException);
  EXPECT_THROW(stream.ReadBitsAt(0, 0, ~0ull, bytes.data()), CNotSupportedException);
  stream.Seek(30);
  uint32_t number;
  // 30 + 4 exceeds 32, and the failed read leaves the position as it was.
  EXPECT_THROW(stream.ReadBytes(sizeof(number), &number), CNotSupportedException);
  EXPECT_EQ(30u, stream.Tell());
  EXPECT_THROW(CMMFStream(file, 8, 41), CArchiveException);
  EXPECT_THROW(CMMFStream(file, 9, 8), CArchiveException);
}

TEST(CompoundFileFactory, KeepsComponentsInALocatorsStorage) {
  const auto opener = MakeObject<MemoryStorageOpener>();
  const auto factory = MakeEngineObject<CCompoundFileFactory>();
  ComPtr<LE::ISequentialFile> file;
  EXPECT_EQ(E_FAIL, StatusOf([&] { factory->Init(nullptr); }));
  EXPECT_EQ(E_FAIL, factory->OpenFile(u"ä.ggd", true, file.Out()));
  EXPECT_EQ(nullptr, factory->GetPath());
  factory->Init(opener.Get());
  CCompFileStream out(CZStream::kWriting);
  out.Open(u"ä.ggd", 2, factory.Get());
  for (uint32_t i = 0; i < 5; ++i) out.WriteUInt32(i);
  // Byte 4 is the second number, so 9 replaces the 1 and the numbers after it stay.
  out.Seek(4);
  out.WriteUInt32(9);
  out.Close();
  EXPECT_EQ(NumberBytes(0, 9, 2, 3, 4), opener->files["ä.ggd"]);
  EXPECT_EQ(1, opener->opened);
  EXPECT_THAT(factory->ListFiles(), ElementsAre(u"ä.ggd"));
  EXPECT_TRUE(factory->Exists(u"Ä.GGD"));
  EXPECT_FALSE(factory->Exists(u"b.ggd"));
  EXPECT_EQ(String(u"/town.lox"), factory->GetPath());
}

TEST(CompoundFileFactory, PassesOnWhatTheStorageReports) {
  const auto opener = MakeObject<MemoryStorageOpener>();
  const auto factory = MakeEngineObject<CCompoundFileFactory>();
  factory->Init(opener.Get());
  const auto open = [&] { return CreateIndexComponentStream(u"3.ggd", 16, factory.Get()); };
  EXPECT_THROW(open(), CFileException);

  opener->files["3.ggd"] = NumberBytes(1, 2, 3, 4);
  opener->good_reads = 0;
  const CHndl<IStreamAdapter> stream = open();
  uint32_t number;
  // Opening succeeds without a good read, so the failure first shows here.
  EXPECT_THROW(stream->ReadBytes(sizeof(number), &number), CFileException);
  opener->good_reads = -1;  // and the next attempt reads from the right place
  stream->ReadBytes(sizeof(number), &number);
  EXPECT_EQ(1u, number);

  opener->failure = HResultFromSystemError(kErrorDiskFull);
  EXPECT_EQ(opener->failure, StatusOf([&] { factory->ListFiles(); }));
  CCompFileStream out(CZStream::kWriting);
  out.Open(u"4.ggd", 16, factory.Get());
  out.WriteUInt32(1);
  // The write above does not throw yet, the failure shows in Close. The exception is caught by
  // hand because its error number is compared, too.
  try {
    out.Close();
    ADD_FAILURE();
  } catch (const CFileException& failure) {
    EXPECT_EQ(kErrorDiskFull, failure.error);
  }
}

}  // namespace

}  // namespace Vrel
