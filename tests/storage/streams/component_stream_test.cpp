/*
 * Reads the same 400 random bytes through three kinds of component stream and expects equal
 * results. The fixture's Open writes bytes_ to a plain file, a memory storage and a container and
 * returns the streams in that order. On top of them the tests attach arrays and lists of numbers,
 * which must refuse counts, offsets and indexes that go beyond the component.
 */
#include "storage/streams/component_stream.h"

#include <gmock/gmock.h>

#include <random>

#include "memory_storage.h"
#include "storage/container_fixture.h"
#include "storage/index-files/compound_file_factory.h"
#include "storage/index-files/uncompressed_file_factory.h"
#include "storage/streams/stream_array.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

// One component on all roads: a plain file, a file of a storage, a part of a mapped container.
class ComponentStreams : public testing::Test {
 protected:
  ComponentStreams() {
    std::mt19937 random(1);
    for (char& byte : bytes_) byte = static_cast<char>(random());
  }
  // Takes bytes_ as they are at the call, so a test has to change them before. The local handles
  // of both factories are gone on return, so the streams must keep alive whatever they read from.
  std::vector<CHndl<IStreamAdapter>> Open() {
    WriteBytes(folder_ / u"part", bytes_);
    WriteBytes(folder_ / u"container",
               MakeContainer({{u"a", "x"}, {u"part", bytes_}, {u"z", std::string(99, 'y')}}));
    opener_->files["part"] = bytes_;
    const auto compound = MakeEngineObject<CCompoundFileFactory>();
    const auto container = MakeEngineObject<CUncompressedFileFactory>();
    compound->Init(opener_.Get());
    EXPECT_TRUE(container->Init(folder_ / u"container"));
    const auto open = [](const String& name, CSimpleFileFactoryI* factory) {
      // A name that does not exist must fail on each road before the real one is opened.
      EXPECT_FALSE(Try([&] { CreateIndexComponentStream(name + u"x", 3, factory); }));
      const auto stream = CreateIndexComponentStream(name, 3, factory);
      EXPECT_EQ(0u, stream->Tell());
      return stream;
    };
    return {open(folder_ / u"part", nullptr), open(u"part", compound.Get()),
            open(u"part", container.Get())};
  }

  std::string bytes_ = std::string(400, '\0');
  TempFolder folder_;
  ComPtr<MemoryStorageOpener> opener_ = MakeObject<MemoryStorageOpener>();
};

TEST_F(ComponentStreams, GiveTheSameValuesOnAllRoads) {
  std::mt19937 random(2);
  for (const auto& stream : Open()) {
    EXPECT_EQ(bytes_.size(), stream->GetSize());
    uint64_t place = 0;
    for (int i = 0; i < 2000; ++i) {
      // Moves away from the last 20 bytes, so a piece of at most 19 bytes fits: from place 381 on
      // it seeks again.
      if (place > bytes_.size() - 20 || random() % 4 == 0) {
        place = random() % (bytes_.size() - 20);
        stream->Seek(place);
      }
      char read[20];
      const uint32_t size = random() % 20;
      stream->ReadBytes(size, read);
      ASSERT_EQ(bytes_.substr(place, size), std::string(read, size));
      place += size;
      ASSERT_EQ(place, stream->Tell());
    }
    uint64_t last;
    // Four bytes are left and eight are wanted, which must throw and not return a part.
    stream->Seek(bytes_.size() - 4);
    EXPECT_THROW(stream->ReadBytes(sizeof(last), &last), CException);
  }
}

TEST_F(ComponentStreams, HoldArraysInPlaceOrInMemory) {
  for (const uint64_t offset : {0, 3, 8}) {
    for (auto& stream : Open()) {
      StreamArray<uint32_t> values;
      values.Attach(stream, 90, offset);
      EXPECT_EQ(offset + 360, stream->Tell());
      // Whole values behind the offset: (400 - 3) / 4 = 99. Offset 3 also puts them at an odd
      // place.
      const uint64_t most = (bytes_.size() - offset) / 4;
      EXPECT_THROW(values.Attach(stream, most + 1, offset), CNotSupportedException);
      // Both sums would wrap round in 64 bits: 2^62 values of 4 bytes come to 0, and 8 bytes from
      // 2^64 - 4 on end at 4.
      EXPECT_THROW(values.Attach(stream, uint64_t{1} << 62, offset), CNotSupportedException);
      EXPECT_THROW(values.Attach(stream, 2, ~uint64_t{0} - 3), CNotSupportedException);
      // Taken after three refused calls, which must have left the 90 values alone. It must also
      // outlive the changes to values and the release of the stream below.
      const StreamArray<uint32_t> copy = values;
      values.Attach(stream, most, offset);
      EXPECT_EQ(most, values.GetCount());
      values = StreamArray<uint32_t>();
      stream.Reset();
      ASSERT_EQ(90u, copy.GetCount());
      for (uint64_t i = 0; i < 90; ++i) {
        ASSERT_EQ(bytes_.substr(offset + i * 4, 4), NumberBytes(copy[i]));
      }
      EXPECT_THROW(copy[90], CNotSupportedException);
    }
  }
  const StreamArray<uint16_t> own(std::vector<uint16_t>{5, 6});
  EXPECT_EQ(6, own[1]);
  EXPECT_THROW(own[2], CNotSupportedException);
}

TEST_F(ComponentStreams, HoldListsInPlaceOrInMemory) {
  // Lists of 3, 0 and 1 values; then one of odd length, one that ends before it begins, and one
  // that goes beyond the component.
  const std::string table =
      NumberBytes(28, 34, 34, 36, 37, 36, 4000, uint64_t{0x000A'0009'0008'0007});
  // Seven offsets counted from the start of the table, then the values. List i runs from offset i
  // to offset i + 1: bytes 28 to 34 hold 7, 8 and 9, 34 to 34 nothing, 34 to 36 the 10. The table
  // has to be in place before Open copies the bytes.
  bytes_.replace(6, table.size(), table);
  const auto streams = Open();
  StreamCellArray mapped, own;
  // The plain file is refused here, while the part of the mapped container is accepted below.
  EXPECT_THROW(mapped.Attach(streams[0], 6, 6), CNotSupportedException);
  // n lists need n + 1 offsets: 98 lists would take 396 bytes, and only 394 follow byte 6.
  EXPECT_THROW(mapped.Attach(streams[2], (bytes_.size() - 6) / 4, 6), CNotSupportedException);
  EXPECT_THROW(mapped.Attach(streams[2], ~uint64_t{0}, 6), CNotSupportedException);
  mapped.Attach(streams[2], 6, 6);
  const std::vector<std::vector<uint16_t>> lists = {{7, 8, 9}, {}, {10}};
  for (const auto& list : lists) own.Append(list);
  EXPECT_EQ(6u, mapped.GetCount());
  EXPECT_EQ(3u, own.GetCount());
  for (size_t i = 0; i < lists.size(); ++i) {
    ASSERT_EQ(lists[i].size(), own[i].GetCount());
    ASSERT_EQ(lists[i].size(), mapped[i].GetCount());
    for (size_t k = 0; k < lists[i].size(); ++k) {
      EXPECT_EQ(lists[i][k], own[i][k]);
      EXPECT_EQ(lists[i][k], mapped[i][k]);
    }
    EXPECT_THROW(own[i][lists[i].size()], CNotSupportedException);
  }
  // Attach accepted the table as a whole; unsound lists are refused when they are asked for. 6 is
  // the first index past the end.
  for (const uint64_t unsound : {3, 4, 5, 6}) {
    EXPECT_THROW(mapped[unsound], CNotSupportedException);
  }
  EXPECT_THROW(own[3], CNotSupportedException);
}

}  // namespace

}  // namespace Vrel
