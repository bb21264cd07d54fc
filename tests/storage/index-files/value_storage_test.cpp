/*
 * Writes numbers and texts in blocks, with StoreValues or CCompStorageWriter, and reads them back
 * through several storages, above all CFCCompStorage, which decodes blocks on demand and keeps a
 * limited number of them. The tests of the format pin exact bytes, texts joined by line feeds,
 * several storages in one stream, and damaged input. The tests of the cache watch its memory
 * figures and use a CountingManager to see hits, misses and shortages. Small helpers at the top
 * turn values into streams, streams into storages and storages back into values.
 */
#include <gmock/gmock.h>

#include <atomic>
#include <numeric>
#include <random>
#include <thread>

#include "interfaces/index/search/record_batch.h"
#include "storage/coders/block_coders.h"
#include "storage/coders/coded.h"
#include "storage/coders/group_code.h"
#include "storage/container_fixture.h"
#include "storage/index-files/comp_storage_writer.h"
#include "storage/index-files/fast_storage.h"
#include "storage/index-files/fc_comp_storage.h"
#include "storage/index-files/mm_file.h"
#include "storage/sort/tmp_file_array.h"
#include "storage/test_tracker.h"
#include "storage/written_stream.h"

namespace Vrel {

namespace {

using QBIndex::CCompStorageWriter;
using testing::ElementsAre;

template <class T>
CHndl<CCompFileStream> Store(const std::vector<T>& values, uint32_t per_block, bool wide = true) {
  return WrittenStream([&](CCompFileStream& out) { StoreValues<T>(values, out, per_block, wide); });
}

// Gives the whole stream as 32-bit words, so that tests can compare or damage it; StreamOf turns
// them into a stream again.
std::vector<uint32_t> Words(CCompFileStream& stream) {
  std::vector<uint32_t> words(stream.GetSize() / 4);
  stream.Seek(0);
  stream.ReadBits(words.data(), words.size() * 32);
  return words;
}

CHndl<CCompFileStream> StreamOf(const std::vector<uint32_t>& words) {
  return WrittenStream([&](CCompFileStream& out) {
    for (uint32_t word : words) out.WriteUInt32(word);
  });
}

template <class T>
CHndl<CFCCompStorage<T>> Open(const CHndl<CCompFileStream>& stream, uint32_t most_blocks = 1000,
                              uint64_t start = 0) {
  return MakeEngineObject<CFCCompStorage<T>>(stream, start, most_blocks);
}

// Reads everything in one range and then value by value, and expects both ways to agree.
template <class T>
std::vector<T> ReadAll(QBIndex::CReadOnlyArrayI<T>& storage) {
  std::vector<T> values(storage.GetCount());
  storage.GetRange(0, values.size(), values.data());
  for (size_t i = 0; i < values.size(); ++i) EXPECT_EQ(storage.GetAt(i), values[i]) << i;
  return values;
}

// The seed is the count, so the same count gives the same values again. The random shift mixes
// short and long numbers, so that blocks differ in the bits they need.
std::vector<uint32_t> RandomValues(uint32_t count) {
  std::mt19937 random(count);
  std::vector<uint32_t> values(count);
  for (uint32_t& value : values) value = random() >> random() % 32;
  return values;
}

// ---- The format --------------------------------------------------------------------------------

TEST(ValueStorage, IsWrittenBitForBit) {
  const std::string blocks =
      "02 40 00 00 00 40 00 00 00 20 49 08 24 01 00 00 01 20 00 00 00 20 00 00 00 40 30 09";
  struct Case {
    std::vector<uint32_t> values;
    uint32_t per_block;
    bool wide;
    std::string bytes;
  };
  // The narrow header is three 32-bit numbers: where the directory starts, the count and the
  // values per block. The blocks take 28 bytes, so the directory starts at 12 + 28 = 40, hex 28.
  // The wide header begins with ff ff ff ff and has 64 bits each for start and count, 24 bytes in
  // all, so its directory starts at 52, hex 34. Without values the start is right behind the
  // header, at 12 or 24, and nothing follows.
  for (const Case& c :
       {Case{{5, 5, 7},
             2,
             false,
             "28 00 00 00 03 00 00 00 02 00 00 00 " + blocks +
                 " 02 40 00 00 00 40 00 00 00 20 49 c8 40 0c 00 00"},
        Case{{5, 5, 7},
             2,
             true,
             "ff ff ff ff 34 00 00 00 00 00 00 00 03 00 00 00 00 00 00 00 02 00 00 00 " + blocks +
                 " 02 00 20 08 04 10 01 00"},
        Case{{}, 512, false, "0c 00 00 00 00 00 00 00 00 02 00 00"},
        Case{{},
             512,
             true,
             "ff ff ff ff 18 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 02 00 00"}}) {
    const auto stream = Store(c.values, c.per_block, c.wide);
    EXPECT_EQ(Hex(Words(*stream)), c.bytes);
    EXPECT_EQ(ReadAll(*Open<uint32_t>(stream)), c.values);
  }
}

TEST(ValueStorage, ReadsBackWhatWasStored) {
  // Counts of 511 to 513 lie around a full block of 512, and odd counts take the narrow header. As
  // only three blocks are kept, 5000 values at one per block make the cache drop blocks all the
  // time.
  for (uint32_t count : {1, 511, 512, 513, 5000}) {
    for (uint32_t per_block : {1, 200, 512, 8192}) {
      const std::vector<uint32_t> values = RandomValues(count);
      const auto stream = Store(values, per_block, count % 2 == 0);
      EXPECT_EQ(ReadAll(*Open<uint32_t>(stream, 3)), values) << count << " by " << per_block;
      EXPECT_EQ(ReadAll(*MakeEngineObject<CFastStorage<uint32_t>>(stream, 0)), values);
    }
  }
  const std::vector<uint64_t> large{uint64_t{1} << 40, 0, ~uint64_t{0}, 5};
  EXPECT_EQ(ReadAll(*Open<uint64_t>(Store(large, 3))), large);
  EXPECT_EQ(ReadAll(*MakeEngineObject<CFastStorage<uint64_t>>(large)), large);
}

TEST(ValueStorage, TakesArraysInScratchFiles) {
  TempFolder folder;
  CTmpFileArray<uint32_t> values;
  values.Create(folder / u"values.la", 8);
  for (uint32_t value : RandomValues(1000)) values.Append(value);
  EXPECT_EQ(ReadAll(*Open<uint32_t>(WrittenStream(
                [&](CCompFileStream& out) { StoreValues<uint32_t>(values, out, 64); }))),
            RandomValues(1000));

  for (uint32_t i = 0; i < 20000; ++i) values.Append(i);
  const auto tracker = MakeObject<Tracker>();
  tracker->cancel_at = 0;
  EXPECT_THROW(WrittenStream([&](CCompFileStream& out) {
                 StoreValues<uint32_t>(values, out, 64, true, tracker.Get(), 50);
               }),
               CException);
  // The run is broken off, but the steps it reported still add up to the 50 it was given.
  EXPECT_EQ(std::accumulate(tracker->steps.begin(), tracker->steps.end(), int64_t{0}), 50);
}

// A line feed or a zero unit in one text must not move the ones after it.
TEST(ValueStorage, KeepsTextsApart) {
  // Texts of a block are joined by line feeds, so the writer puts a space in place of a line feed
  // or a zero. The text with the zero is given with its length, as a plain literal would end
  // there.
  const std::vector<String> texts{u"Main St", u"", u"a\nb", String(u"c\0d", 3),
                                  u"Straße",  u"", u"x"};
  const auto storage = Open<String>(Store(texts, 5));
  EXPECT_THAT(ReadAll(*storage),
              ElementsAre(u"Main St", u"", u"a b", u"c d", u"Straße", u"", u"x"));
}

// Blocks of plain numbers are kept as numbers, and others as texts: nobody sees the difference.
TEST(ValueStorage, ReadsTextsAsNumbers) {
  // A number is what gives back the same text: 07 would lose its zero, and 1A and -1 are not just
  // digits. 1000000000 has ten digits, one more than the largest that is taken.
  constexpr int32_t kOther = IRecordBatch::kNoNumber, kEmpty = IRecordBatch::kEmpty;
  const std::vector<String> texts{u"12", u"",           u"999999999", u"0",  u"255", u"",
                                  u"",   u"",           u"7",         u"07", u"1A",  u"",
                                  u"-1", u"1000000000", u"3",         u"4"};
  const std::vector<int32_t> numbers{12,     kEmpty, 999'999'999, 0,      255,    kEmpty,
                                     kEmpty, kEmpty, 7,           kOther, kOther, kEmpty,
                                     kOther, kOther, 3,           4};
  // The block size decides which texts share a block. With one per block 7 stands alone, with two
  // it is together with 07, and the answer must be the same.
  for (const uint32_t per_block : {1, 2, 3, 4, 16}) {
    const auto storage = Open<String>(Store(texts, per_block));
    EXPECT_EQ(ReadAll(*storage), texts);
    std::vector<uint32_t> places(numbers.size());
    std::iota(places.begin(), places.end(), 0);
    std::vector<int32_t> read(numbers.size());
    ASSERT_TRUE(storage->GetNumbers(places, read.data()));
    EXPECT_EQ(read, numbers) << per_block;
    places = {15, 8, 9, 0, 0, 11};
    read.resize(places.size());
    ASSERT_TRUE(storage->GetNumbers(places, read.data()));
    EXPECT_THAT(read, ElementsAre(4, 7, kOther, 12, 12, kEmpty)) << per_block;
    places.push_back(16);
    read.resize(places.size());
    EXPECT_THROW(storage->GetNumbers(places, read.data()), CNotSupportedException);
  }
}

// Line feeds may also stand only between the texts. One text too few is still damage.
TEST(ValueStorage, ReadsTextsWithoutAnEndMark) {
  // Builds a storage of one block by hand. The header promises three texts, and its first word is
  // filled in at the end, when the place of the directory is known.
  const auto open = [](const String& text) {
    return Open<String>(WrittenStream([&](CCompFileStream& out) {
      for (uint32_t word : {0, 3, 3}) out.WriteUInt32(word);
      const uint32_t block = static_cast<uint32_t>(out.AlignToWord());
      WriteGroupCode(7, 3, out);
      out.WriteBit(0);
      WriteGroupCode(7, text.size() * 2, out);
      out.WriteBits(text.data(), text.size() * 16);
      const uint32_t directory = static_cast<uint32_t>(out.AlignToWord());
      QBIndex::CUINT32Compressor().Compress({&block, 1}, out);
      out.AlignToWord();
      out.Seek(0);
      out.WriteUInt32(directory);
    }));
  };
  EXPECT_THAT(ReadAll(*open(u"a\nb\nc")), ElementsAre(u"a", u"b", u"c"));
  EXPECT_THROW(open(u"a\nb")->GetAt(0), CArchiveException);
}

// The columns of a table: their blocks interleave.
TEST(ValueStorage, SharesItsStreamWithOthers) {
  const std::vector<uint32_t> values = RandomValues(1000);
  uint64_t ids_start = 0, names_start = 0, end = 0;
  const auto stream = WrittenStream([&](CCompFileStream& out) {
    // Three odd bits in front, so that the storages cannot count on starting at 0 or on a word
    // boundary.
    out.Write(5, 3);
    CCompStorageWriter<uint32_t> ids(out, 100);
    CCompStorageWriter<String> names(out, 64);
    for (uint32_t value : values) {
      ids.Add(value);
      names.Add(Format("%u", value));
    }
    names.Finish();
    ids.Finish();
    ids_start = ids.GetStart();
    names_start = names.GetStart();
    out.WriteUInt32(77);  // the stream stands behind both
    end = out.AlignToWord();
  });
  EXPECT_EQ(stream->GetSize(), end);

  const auto read_ids = Open<uint32_t>(stream, 2, ids_start);
  const auto read_names = Open<String>(stream, 2, names_start);
  for (size_t i = 0; i < values.size(); ++i) {
    ASSERT_EQ(read_ids->GetAt(i), values[i]);
    ASSERT_EQ(read_names->GetAt(i), Format("%u", values[i]));
  }
}

TEST(ValueStorage, RefusesWhatItCannotDo) {
  const auto stream = WrittenStream([](CCompFileStream& out) {
    EXPECT_THROW(CCompStorageWriter<uint32_t>(out, 0), CNotSupportedException);
    EXPECT_THROW(CCompStorageWriter<uint32_t>(out, 1 << 25), CNotSupportedException);
    // Left without Finish: empty, whatever was added.
    CCompStorageWriter<uint32_t>(out, 1).Add(5);
  });
  EXPECT_EQ(Open<uint32_t>(stream)->GetCount(), 0);

  // A full disk must not pass for a storage.
  CCompFileStream full(CZStream::kWriting);
  // On Linux each write to this device fails for lack of room. StoreValues has to throw by itself
  // and not leave the error for Close.
  full.Open(u"/dev/full", 1024);
  const std::vector<uint32_t> values = RandomValues(100);
  EXPECT_THROW(StoreValues<uint32_t>(values, full, 10), CFileException);

  const auto storage = Open<uint32_t>(Store<uint32_t>({1, 2, 3}, 2));
  uint32_t out[3];
  EXPECT_THROW(storage->GetAt(3), CNotSupportedException);
  EXPECT_THROW(storage->GetRange(1, 3, out), CNotSupportedException);
  // ~0 + 2 wraps around to 1, which looks like a place inside.
  EXPECT_THROW(storage->GetRange(~uint64_t{0}, 2, out), CNotSupportedException);
  EXPECT_THROW(MakeEngineObject<CFastStorage<uint32_t>>(std::vector<uint32_t>(3))->GetAt(3),
               CNotSupportedException);
}

// Cut or with one byte changed: refused, or read as something.
TEST(ValueStorage, SurvivesDamage) {
  std::vector<String> texts;
  for (int i = 0; i < 300; ++i) texts.push_back(Format("%d Main St", i));
  const auto numbers = Words(*Store(RandomValues(300), 32));
  const auto names = Words(*Store(texts, 32, false));
  // Opens the words as a storage and counts the ranges of 32 values that can be read. If opening
  // fails, the count is 0; a range that fails is skipped and the next one tried. The argument type
  // serves only to choose T.
  const auto read = [](auto type, const std::vector<uint32_t>& words) {
    using T = decltype(type);
    int blocks = 0;
    Try([&] {
      const auto storage = Open<T>(StreamOf(words), 2);
      std::vector<T> values(32);
      // A damaged count may be huge, so no more than 1000 values are asked for.
      for (uint64_t i = 0; i < std::min<uint64_t>(storage->GetCount(), 1000); i += 32) {
        const size_t count = std::min<uint64_t>(32, storage->GetCount() - i);
        blocks += Try([&] { storage->GetRange(i, count, values.data()); });
      }
    });
    return blocks;
  };
  // Undamaged, the 300 values give 10 ranges, nine full ones and one of 12. This shows that the
  // loop below has something to read.
  EXPECT_EQ(read(uint32_t{}, numbers), 10);
  EXPECT_EQ(read(String{}, names), 10);
  std::mt19937 random(7);
  for (const auto* whole : {&numbers, &names}) {
    for (uint32_t i = 0; i < 1500; ++i) {
      std::vector<uint32_t> words = *whole;
      if (i < 300) {
        words.resize(words.size() * i / 300);
      } else {  // every other time in the header
        const uint32_t place = random() % (i % 2 ? 24 : words.size() * 4);
        // The mask is 1 to 255 and never 0, so the byte really changes.
        words[place / 4] ^= (1 + random() % 255) << place % 4 * 8;
      }
      whole == &numbers ? read(uint32_t{}, words) : read(String{}, words);
    }
  }
}

// The other blocks stay readable, and the failed one takes no memory.
TEST(ValueStorage, GoesOnAfterADamagedBlock) {
  const std::vector<uint32_t> values = RandomValues(64);
  std::vector<uint32_t> words = Words(*Store(values, 32));
  // The wide header takes words 0 to 5, so word 6 is the first of the first block.
  ++words[6];  // more values than the first block can have
  const auto storage = Open<uint32_t>(StreamOf(words), 1);
  // Value 40 lies in the second block, which fills the only place. The failed read of the first
  // block pushes it out and leaves the place empty, so less memory is used until 40 is read again.
  EXPECT_EQ(storage->GetAt(40), values[40]);
  const uint64_t used = storage->GetMemoryUsed();
  EXPECT_THROW(storage->GetAt(0), CArchiveException);
  EXPECT_LT(storage->GetMemoryUsed(), used);
  EXPECT_EQ(storage->GetAt(40), values[40]);
  EXPECT_EQ(storage->GetMemoryUsed(), used);
}

TEST(ValueStorage, ReadsMappedValuesInPlace) {
  TempFolder folder;
  const std::string values = NumberBytes(uint32_t{7}, uint32_t{8}, uint32_t{0xFFFFFFFF});
  WriteBytes(folder / u"index.dat", "12345678" + values);
  // The stream starts at byte 7 and is moved by 1, so the values begin at byte 8 of the file,
  // where a 32-bit number is aligned. Twelve bytes remain, room for exactly three.
  const auto stream =
      MakeEngineObject<CMMFStream>(MakeEngineObject<CMMFile>(folder / u"index.dat"), 7, 20);
  stream->Seek(1);
  const auto storage = MakeEngineObject<CFUCompStorage<uint32_t>>(stream, 3);
  EXPECT_THAT(ReadAll(*storage), ElementsAre(7, 8, 0xFFFFFFFF));
  stream->Seek(1);
  EXPECT_THROW(MakeEngineObject<CFUCompStorage<uint32_t>>(stream, 4), CNotSupportedException);
  // 2^62 values of 4 bytes are 2^64 bytes, which wraps around to 0.
  EXPECT_THROW(MakeEngineObject<CFUCompStorage<uint32_t>>(stream, uint64_t{1} << 62),
               CNotSupportedException);
}

// ---- The cache ---------------------------------------------------------------------------------

class CountingManager final : public EngineObject<CGGMemoryManagerI> {
 public:
  // Counts only what comes from consumer 5, the index the tests attach with, so a report under
  // another index would be missing in the sums.
  void NoteMiss(uint32_t consumer) override { misses += consumer == 5; }
  void NoteShortage(uint32_t consumer) override { shortages += consumer == 5; }
  void NoteHit(uint32_t consumer, uint32_t count) override { hits += consumer == 5 ? count : 0; }

  std::atomic<uint64_t> misses{0};
  std::atomic<uint64_t> shortages{0};
  std::atomic<uint64_t> hits{0};
};

// Misses of the reads since the last call. All blocks take the same memory.
struct CacheFixture {
  explicit CacheFixture(uint32_t most_blocks)
      : values(MakeValues()), storage(Open<uint32_t>(Store(values, 10), most_blocks)) {
    storage->AttachMemoryManager(5, manager.Get());
  }
  ~CacheFixture() { storage->AttachMemoryManager(0, nullptr); }
  uint64_t Misses(std::initializer_list<uint32_t> blocks) {
    const uint64_t before = manager->misses;
    for (uint32_t block : blocks) EXPECT_EQ(storage->GetAt(block * 10 + 3), values[block * 10 + 3]);
    return manager->misses - before;
  }

  static std::vector<uint32_t> MakeValues() {
    std::vector<uint32_t> values(1000);
    // Counts down from 0x800003E7 to 0x80000000, so all values need 32 bits and no block is
    // smaller than another.
    std::iota(values.rbegin(), values.rend(), 0x80000000);
    return values;
  }

  const std::vector<uint32_t> values;
  CHndl<CountingManager> manager = MakeEngineObject<CountingManager>();
  CHndl<CFCCompStorage<uint32_t>> storage;
};

TEST(ValueStorageCache, ForgetsWhatWasUsedLongestAgo) {
  CacheFixture cache(3);
  // Block 0 is the oldest after these reads, but the next line reads it again before 3 needs a
  // place, so 1 is dropped.
  EXPECT_EQ(cache.Misses({0, 1, 0, 1, 2}), 3);
  EXPECT_EQ(cache.Misses({0, 3}), 1);  // 1 goes
  EXPECT_EQ(cache.Misses({0, 3}), 0);
  EXPECT_EQ(cache.Misses({1}), 1);  // 2 goes
  EXPECT_EQ(cache.Misses({0, 3, 1}), 0);
  EXPECT_EQ(cache.Misses({2}), 1);
  // What is not told yet is told at the end.
  cache.storage->AttachMemoryManager(0, nullptr);
  // The calls above read 5 + 2 + 2 + 1 + 3 + 1 = 14 values, and each must have been told once, as
  // hit or miss.
  EXPECT_EQ(cache.manager->hits + cache.manager->misses, 14);
  EXPECT_EQ(cache.Misses({7}), 0);
}

TEST(ValueStorageCache, KeepsItsMemoryLimit) {
  CacheFixture cache(50);
  CFCCompStorage<uint32_t>& storage = *cache.storage;
  const uint64_t empty = storage.GetMemoryUsed();
  for (uint32_t i = 0; i < 1000; i += 10) storage.GetAt(i);
  const uint64_t block = (storage.GetMemoryUsed() - empty) / 50;
  EXPECT_GE(block, 10 * sizeof(uint32_t));
  EXPECT_EQ(storage.GetMemoryLimit(), storage.GetMemoryUsed());
  EXPECT_EQ(storage.GetMemoryWanted(), empty + 100 * block);

  struct Case {
    uint64_t limit;
    uint64_t blocks;
  };
  // Half a block more makes no difference, ten blocks are kept however low the limit is, and more
  // than the 100 existing ones cannot be filled.
  for (const Case& c :
       {Case{empty + 30 * block, 30}, Case{empty + 40 * block + block / 2, 40}, Case{empty, 10},
        Case{0, 10}, Case{empty + 1000 * block, 100}, Case{empty + 20 * block, 20}}) {
    storage.SetMemoryLimit(c.limit);
    // A lower limit frees memory at once, while a higher one is filled only by reading.
    EXPECT_LE(storage.GetMemoryUsed(), empty + c.blocks * block) << "at once";
    for (uint32_t i = 0; i < 1000; i += 10) storage.GetAt(i);
    EXPECT_EQ(storage.GetMemoryUsed(), empty + c.blocks * block);
    EXPECT_EQ(storage.GetMemoryLimit(), storage.GetMemoryUsed());
  }
}

// Texts differ in length, so the number of blocks must follow.
TEST(ValueStorageCache, CountsWhatTextsTake) {
  std::vector<String> texts;
  // Lengths grow from 0 to 399, so the characters of a block of 20 texts take from nothing up to
  // about 16,000 bytes. A number of blocks that suits the first ones would be far too large for
  // the last.
  for (int i = 0; i < 4000; ++i) texts.push_back(String(i / 10, u'a'));
  const auto storage = Open<String>(Store(texts, 20));
  const uint64_t limit = 200000;
  storage->SetMemoryLimit(limit);
  for (size_t i = 0; i < texts.size(); i += 7) {
    ASSERT_EQ(storage->GetAt(i), texts[i]);
    ASSERT_LE(storage->GetMemoryUsed(), limit + limit / 10);
  }
  EXPECT_GE(storage->GetMemoryUsed(), limit * 3 / 4);
}

// The blocks of shapes take less memory when all of them are decoded.
struct ShrinkingBlock {
  struct View {
    View(const void*, uint8_t) {}
  };
  uint64_t GetMemory() const { return memory; }
  const void* GetData() const { return this; }
  uint8_t GetDataShift() const { return 0; }
  uint64_t memory;
};

class ShrinkingBlocks final : public BlockCache<ShrinkingBlock> {
 public:
  ShrinkingBlocks() { StartCache(100, 0, 1, 10000); }
  // A new block enters the cache with 30000 and is then set to 10000, as if the rest of it had
  // been decoded. UpdateMemory has to follow, so that the cache counts the new size.
  void Read(uint32_t number) {
    const auto use = [](ShrinkingBlock::View) {};
    if (UseCached(number, use)) return;
    ShrinkingBlock* loaded = nullptr;
    const auto load = [&](ShrinkingBlock& block) {
      block.memory = 30000;
      loaded = &block;
    };
    UseLoaded(number, load, use);
    loaded->memory = 10000;
    UpdateMemory(number);
  }
};

// A new block that is larger than the others takes their place though there was room for one more of
// them. The manager gives memory only to those that tell so.
TEST(BlockCache, TellsThatLargeBlocksReplaceOthers) {
  const auto manager = MakeEngineObject<CountingManager>();
  ShrinkingBlocks blocks;
  blocks.SetMemoryLimit(500000);
  blocks.AttachMemoryManager(5, manager.Get());
  // Settled blocks of 10000 would fill the limit with 50. With 48 of them, 20000 are free, but a
  // new one needs 30000 at first. Going round 100 blocks, no read finds its block, hence 1000
  // misses.
  for (uint32_t i = 0; i < 1000; ++i) blocks.Read(i % 100);
  EXPECT_EQ(manager->misses, 1000);
  EXPECT_GT(manager->shortages, 900);
  blocks.AttachMemoryManager(0, nullptr);
}

// Most columns hold house numbers or postal codes. What a block was decoded from must not stay.
TEST(ValueStorageCache, KeepsNumbersWithoutTheirTexts) {
  std::vector<String> texts;
  for (int i = 0; i < 4096; ++i) texts.push_back(ToWide(std::to_string(10000 + i)));
  const auto storage = Open<String>(Store(texts, 512));
  const uint64_t empty = storage->GetMemoryUsed();
  EXPECT_EQ(ReadAll(*storage), texts);
  // Less than 3 bytes per text: 16-bit numbers fit, since 14095 is the largest, but not the five
  // 16-bit units of each text.
  EXPECT_LT(storage->GetMemoryUsed() - empty, texts.size() * 3);
}

// Three storages of one stream, read while their limits change and managers come and go.
TEST(ValueStorageThreads, ReadTheSameStream) {
  const std::vector<uint32_t> values = RandomValues(3000);
  std::vector<uint64_t> starts;
  const auto stream = WrittenStream([&](CCompFileStream& out) {
    for (uint32_t per_block : {16, 100, 512}) {
      starts.push_back(out.AlignToWord());
      StoreValues<uint32_t>(values, out, per_block);
    }
  });
  std::vector<CHndl<CFCCompStorage<uint32_t>>> storages;
  const auto manager = MakeEngineObject<CountingManager>();
  for (uint64_t start : starts) {
    storages.push_back(Open<uint32_t>(stream, 1, start));
    storages.back()->AttachMemoryManager(5, manager.Get());
  }

  constexpr uint32_t kThreads = 8, kReads = 3000;
  std::atomic<uint32_t> wrong{0}, reading{kThreads};
  std::vector<std::thread> threads;
  for (uint32_t seed = 0; seed < kThreads; ++seed) {
    threads.emplace_back([&, seed] {
      std::mt19937 random(seed);
      uint32_t range[8];
      for (uint32_t i = 0; i < kReads; ++i) {
        const uint32_t index = random() % (values.size() / 16) * 16;
        CFCCompStorage<uint32_t>& storage = *storages[random() % 3];
        if (i % 2 == 0) {
          wrong += storage.GetAt(index) != values[index];
        } else {
          storage.GetRange(index, 1, range);
          wrong += range[0] != values[index];
        }
      }
      --reading;
    });
  }
  for (uint32_t i = 0; reading > 0; ++i) {
    storages[i % 3]->SetMemoryLimit(i % 7 * 20000);
    storages[i % 3]->AttachMemoryManager(5, manager.Get());
    std::this_thread::yield();
  }
  for (std::thread& thread : threads) thread.join();
  // Detaching makes the storages tell the hits they still hold back, so that the sum below is
  // complete: 8 * 3000 = 24,000 reads.
  for (const auto& storage : storages) storage->AttachMemoryManager(0, nullptr);
  EXPECT_EQ(wrong, 0);
  EXPECT_EQ(manager->hits + manager->misses, kThreads * kReads);
}

}  // namespace

}  // namespace Vrel
