/*
 * Packs values of 0 to 64 bits into 32-bit words and reads them back by each kind of call, with
 * PagedWords as the memory behind the stream. Small capacities make values straddle both words and
 * buffers. A writing stream is closed before its PagedWords, because its last, partly filled word
 * is handed over only then.
 */
#include "storage/streams/comp_stream.h"

#include <gmock/gmock.h>

#include <random>

#include "storage/streams/bit_window.h"
#include "storage/streams/paged_words.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

uint64_t LowBits(uint64_t value, uint32_t bits) {
  // A shift by 64 would be undefined, so full width is passed through.
  return bits == 64 ? value : value & ((uint64_t{1} << bits) - 1);
}

TEST(CompStream, PacksValuesLowestBitFirst) {
  PagedWords words(8);
  CCompStream out(CZStream::kWriting, &words);
  uint8_t ones = 0xFF;
  // Three ones and the lowest bit of 7 form the digit F, so each later value is shifted by one
  // digit: 0x12345678 leaves its 1 for the second word. The 100 bits end with 0xA in the fourth,
  // which FlushWord pads with zeros.
  out.WriteBits(&ones, 3);
  out.WriteBit(7);
  out.WriteUInt32(0x12345678);
  out.Write(0xABCDEF0123456789, 64);
  out.FlushWord();
  out.FlushWord();  // an empty word is stored too
  out.WriteBit(1);
  out.Close();
  words.Close();
  EXPECT_THAT(words.storage,
              ElementsAre(0x2345678F, 0x34567891, 0xBCDEF012, 0x0000000A, 0x00000000, 0x00000001));
}

// Every write followed by its read, for all places in a word and all sizes, whatever call reads them.
TEST(CompStream, ReadsBackWhatWasWrittenAcrossWordsAndBuffers) {
  std::mt19937_64 random(1);
  for (uint32_t capacity : {1, 2, 3, 64}) {
    struct Value {
      uint64_t value;
      uint32_t bits;
    };
    std::vector<Value> values;
    PagedWords written(capacity);
    CCompStream out(CZStream::kWriting, &written);
    for (int i = 0; i < 4000; ++i) {
      uint32_t bits = static_cast<uint32_t>(random() % 65);
      values.push_back({LowBits(random(), bits), bits});
      out.Write(values.back().value, bits);
    }
    out.Close();
    written.Close();

    PagedWords words(capacity, written.storage);
    CCompStream in(CZStream::kReading, &words);
    // No step in the header: the window takes a varying number of values and moves i itself, the
    // other calls take one each.
    for (size_t i = 0; i < values.size();) {
      auto [value, bits] = values[i];
      switch (random() % 4) {
        case 0:
          ASSERT_EQ(in.Read(bits), value);
          break;
        case 1: {
          // Cleared first, as fewer than 64 bits need not fill all eight bytes.
          uint64_t bytes = 0;
          in.ReadBits(&bytes, bits);
          ASSERT_EQ(bytes, value);
          break;
        }
        case 2:
          in.SkipBits(bits);
          break;
        default: {
          CBitWindow window(in);
          for (int run = 0; run < 50 && i < values.size() && values[i].bits <= 56; ++run, ++i) {
            // Reading must work with or without a Fill before it.
            if (random() % 2) window.Fill();
            ASSERT_EQ(window.Read(values[i].bits), values[i].value);
          }
          // The stream has to go on right behind the last bit taken from the window, whatever the
          // window had looked at.
          window.Finish();
          continue;
        }
      }
      ++i;
    }
  }
}

TEST(CompStream, LoadsNothingBeyondTheBitsThatAreRead) {
  // One word per refill, so refills tells how many words were asked for. Fill at the end of the
  // first word must not fetch the second. That one gives 3 bits of value 5 and 29 zeros, and is
  // used up exactly.
  PagedWords words(1, {0x80000001, 0x00000005});
  CCompStream in(CZStream::kReading, &words);
  EXPECT_EQ(in.ReadUInt32(), 0x80000001);
  EXPECT_EQ(words.refills, 1);
  CBitWindow window(in);
  window.Fill();
  EXPECT_EQ(words.refills, 1);
  EXPECT_EQ(window.Read(3), 5);
  window.Finish();
  EXPECT_EQ(in.GetBitCount(), 3);
  EXPECT_EQ(in.Read(29), 0);
  EXPECT_EQ(words.refills, 2);
  EXPECT_THROW(in.ReadBit(), CArchiveException);
  EXPECT_THROW(CBitWindow(in).Read(1), CArchiveException);
}

TEST(CompStream, StoresTheLastWordAndReportsItsFailure) {
  PagedWords words(4);
  CCompStream out(CZStream::kWriting, &words);
  out.WriteBit(1);
  out.Close();
  EXPECT_THROW(out.WriteUInt32(1), CNotSupportedException);
  words.Close();
  EXPECT_THAT(words.storage, ElementsAre(1));

  PagedWords full(1);
  full.full = true;
  CCompStream failing(CZStream::kWriting, &full);
  // The bit waits in the stream, so the failing store shows only in Close.
  failing.WriteBit(1);
  EXPECT_THROW(failing.Close(), CException);
}

TEST(CompStream, AppendsTextsAndRefusesDamagedCounts) {
  PagedWords written(16);
  CCompStream out(CZStream::kWriting, &written);
  String text(5000, u'ß');
  for (const String& written : {text, String()}) {
    // One bit ahead of each count keeps the counts and texts off the word boundaries.
    out.Write(1, 1);
    out.WriteUInt32(static_cast<uint32_t>(written.size()));
    out.WriteBits(written.data(), written.size() * 16);
  }
  out.Write(1, 1);
  // A count with no text behind it: reading must end in an exception at the end of the data.
  out.WriteUInt32(0xFFFFFFFF);
  out.Close();
  written.Close();
  PagedWords words(16, written.storage);
  CCompStream in(CZStream::kReading, &words);
  const auto read = [&] {
    String read_text;
    // Widened before multiplying, as 0xFFFFFFFF * 16 would wrap in 32 bits; here it is
    // 68719476720.
    AppendBits(in, uint64_t{in.ReadUInt32()} * 16, read_text);
    return read_text;
  };
  in.SkipBits(1);
  EXPECT_EQ(read(), text);
  in.SkipBits(1);
  EXPECT_EQ(read(), u"");
  in.SkipBits(1);
  EXPECT_THROW(read(), CArchiveException);
}

}  // namespace

}  // namespace Vrel
