/*
 * Pins the block coders for numbers and texts down to their bytes, reads blocks back, and feeds
 * them broken input. Coded and Decoded supply the streams, and the small templates only bind a
 * compressor or decompressor to them. The match finder is held against a plain search that walks
 * the coded tokens beside the source bytes. Token streams built by hand and blocks with flipped
 * bits then test how decoding answers sizes and distances that do not fit.
 */
#include "storage/coders/block_coders.h"

#include <gmock/gmock.h>

#include <random>

#include "storage/coders/coded.h"
#include "storage/coders/group_code.h"
#include "storage/coders/lznl_coder.h"
#include "storage/coders/num_len.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

template <class Compressor, class T>
std::vector<uint32_t> CodedBlock(const std::vector<T>& values) {
  return Coded([&](CCompStream& stream) { Compressor::Compress(values, stream); });
}

// `most` is the largest count the caller accepts: three numbers read with a limit of 2 end in a
// CArchiveException.
template <class Decompressor, class T>
void DecodeBlock(const std::vector<uint32_t>& coded, std::vector<T>& values, uint32_t most) {
  Decoded(coded, [&](CCompStream& in) { Decompressor::Decompress(values, in, most); });
}

// All texts of a block, as a storage splits them.
String DecodeTexts(const std::vector<uint32_t>& coded, uint32_t count) {
  String buffer;
  Decoded(coded, [&](CCompStream& in) {
    // The count stands before the texts in the stream, so it has to be read first; DecodeString
    // goes on from there.
    EXPECT_EQ(QBIndex::CStringDecompressor::ReadCount(in, count), count);
    QBIndex::CStringDecompressor::DecodeString(buffer, in);
  });
  return buffer;
}

using QBIndex::CStringCompressor;
using QBIndex::CUINT32Compressor;
using QBIndex::CUINT32Decompressor;
using QBIndex::CUINT64Compressor;
using QBIndex::CUINT64Decompressor;

TEST(BlockCoders, CodeNumbersBitForBit) {
  struct Case {
    std::vector<uint32_t> numbers;
    const char* bytes;
  };
  for (const Case& c : {Case{{5, 5, 7}, "03 60 00 00 00 40 00 00 00 80 d1 c8 21 40 24 34"},
                        Case{{5, 5}, "02 40 00 00 00 40 00 00 00 20 49 08 24 01 00 00"},
                        Case{{7}, "01 20 00 00 00 20 00 00 00 40 30 09"},
                        Case{{12, 28}, "02 40 00 00 00 40 00 00 00 20 49 c8 40 0c 00 00"},
                        Case{{}, "00 20 00 00 00 20 00 00 00 40 10 00"}}) {
    EXPECT_EQ(Hex(CodedBlock<CUINT32Compressor>(c.numbers)), c.bytes);
  }
  EXPECT_EQ(Hex(CodedBlock<CUINT64Compressor>(std::vector<uint64_t>{24, 40})),
            "02 00 20 08 04 10 01 00");
}

TEST(BlockCoders, ReadBackNumbers) {
  std::vector<uint32_t> numbers;
  DecodeBlock<CUINT32Decompressor>(CodedBlock<CUINT32Compressor>(numbers), numbers, 0);
  EXPECT_THAT(numbers, ElementsAre());
  auto coded = CodedBlock<CUINT32Compressor>(std::vector<uint32_t>{5, 5, 7});
  DecodeBlock<CUINT32Decompressor>(coded, numbers, 3);
  EXPECT_THAT(numbers, ElementsAre(5, 5, 7));
  EXPECT_THROW(DecodeBlock<CUINT32Decompressor>(coded, numbers, 2), CArchiveException);

  // Neighbours here lie further apart than 32 bits reach, and the step from the largest number to
  // 0 wraps to a difference of 1.
  std::vector<uint64_t> offsets{24, uint64_t{1} << 40, ~uint64_t{0}, 0}, read;
  DecodeBlock<CUINT64Decompressor>(CodedBlock<CUINT64Compressor>(offsets), read, 4);
  EXPECT_EQ(read, offsets);
}

TEST(BlockCoders, CodeTextsBitForBit) {
  EXPECT_EQ(
      Hex(CodedBlock<CStringCompressor>(std::vector<String>{String(100, u'a')})),
      "01 59 83 01 02 00 00 00 02 00 00 00 49 c2 60 60 40 00 00 00 40 00 00 00 80 60 27 0c 40 "
      "22 05 00 00 00 0c 00");
  EXPECT_EQ(Hex(CodedBlock<CStringCompressor>(std::vector<String>{})), "00 04 00 00 00 00 00 00");
  // Too short to gain: 0, G7(10) and the units.
  EXPECT_EQ(Hex(CodedBlock<CStringCompressor>(std::vector<String>{u"aa", u""})),
            "02 14 c2 00 c2 00 14 00 14 00 00 00 00 00 00 00");
}

TEST(BlockCoders, ReadBackTexts) {
  // A line break ends each text in the decoded buffer and a NUL ends the buffer, so either one
  // inside a text comes back as a space. The length 3 is given because a plain literal would end
  // at its NUL.
  std::vector<String> texts{u"", u"Main St\nEast", String(u"a\0b", 3), u"Straße", u""};
  String expected = u"\nMain St East\na b\nStraße\n\n";
  for (int i = 0; i < 300; ++i) {
    texts.push_back(u"Main St");
    expected += u"Main St\n";
  }
  EXPECT_EQ(DecodeTexts(CodedBlock<CStringCompressor>(texts), 305), expected + u'\0');
  EXPECT_EQ(DecodeTexts(CodedBlock<CStringCompressor>(std::vector<String>{}), 0), String(1, u'\0'));
}

// Streets as a sorted column has them, with numbers for repetitions of every length.
std::vector<String> StreetNames(size_t count) {
  const String names[] = {u"MAIN",      u"NORTH MAIN",        u"MAPLE", u"OLD COUNTY",
                          u"ST JOHNS",  u"PLEASANT",          u"OAK",   u"ÉLAN",
                          u"VT ROUTE ", u"MARTIN LUTHER KING"};
  const String types[] = {u"ST", u"AVE", u"RD", u"LN", u"BOULEVARD", u""};
  std::mt19937 random(3);
  std::vector<String> streets;
  for (size_t i = 0; i < count; ++i) {
    String street = names[random() % 10];
    if (random() % 4 == 0) street += static_cast<char16_t>(u'0' + random() % 10);
    streets.push_back(street + u" " + types[random() % 6]);
  }
  std::sort(streets.begin(), streets.end());
  return streets;
}

// Every earlier place is tried, the nearest first; the coder must find the same by its short cuts.
TEST(LZNLCoder, FindsTheLongestAndNearestMatches) {
  // Four kinds of data: UTF-16 text with the low byte first, a dense mix of two values, long runs
  // of 7 with rare breaks, and a pattern that repeats after 40 bytes with about one byte in nine
  // random.
  std::vector<std::vector<uint8_t>> buffers(4);
  for (const String& street : StreetNames(300)) {
    for (char16_t unit : street + u"\n") {
      buffers[0].push_back(static_cast<uint8_t>(unit));
      buffers[0].push_back(static_cast<uint8_t>(unit >> 8));
    }
  }
  std::mt19937 random(4);
  for (int i = 0; i < 3000; ++i) {
    buffers[1].push_back(random() % 2);
    buffers[2].push_back(random() % 100 ? 7 : random() % 3);
    buffers[3].push_back(static_cast<uint8_t>(random() % 9 ? i % 40 : random()));
  }
  for (const std::vector<uint8_t>& bytes : buffers) {
    auto coded = Coded([&](CCompStream& out) { QBIndex::CLZNLCoder().Encode(bytes, out); });
    Decoded(coded, [&](CCompStream& in) {
      ASSERT_EQ(ReadGroupCode(5, in), bytes.size());
      CNumLenDecompDispatcher distances(in), lengths(in);
      // Both coders share one stream, so they must begin in the order in which they were written,
      // distances first.
      distances.BeginDecode();
      lengths.BeginDecode();
      for (size_t place = 0; place < bytes.size();) {
        // A match is at most 255 bytes long and may run past `place` into the bytes it is itself
        // producing: in a long run of 7s, distance 1 serves for the full 255.
        const size_t limit = std::min<size_t>(bytes.size() - place, 255);
        size_t best = 0, distance = 0;
        for (size_t start = place; start-- > 0;) {
          size_t length = 0;
          while (length < limit && bytes[start + length] == bytes[place + length]) ++length;
          // Only a longer match replaces the one found, so of equal lengths the nearest stays.
          if (length > best) {
            best = length;
            distance = place - start;
          }
        }
        // A set bit announces a match of 3 bytes or more; where none is found, a clear bit and the
        // 8 bits of one byte follow instead.
        ASSERT_EQ(in.ReadBit(), best >= 3) << place;
        if (best >= 3) {
          ASSERT_EQ(distances.Decode(), distance) << place;
          ASSERT_EQ(lengths.Decode(), best) << place;
          place += best;
        } else {
          ASSERT_EQ(in.Read(8), bytes[place++]);
        }
      }
      // The end is a match with distance 0, and no length follows.
      EXPECT_EQ(in.ReadBit(), 1);
      EXPECT_EQ(distances.Decode(), 0);
    });
  }
}

TEST(LZNLCoder, RefusesTokensThatBreakTheirBounds) {
  // A buffer of `size` bytes: one a, then a match, then the end.
  auto coded = [](uint32_t size, uint32_t distance, uint32_t length) {
    return Coded([&](CCompStream& out) {
      WriteGroupCode(5, size, out);
      CNumLenCompDispatcher distances(out, 1), lengths(out, 1);
      // The scan must see the same numbers as the later compress pass, including the 0 that closes
      // the distances.
      distances.BeginScan();
      distances.Scan(distance);
      distances.Scan(0);
      distances.EndScan();
      lengths.BeginScan();
      lengths.Scan(length);
      lengths.EndScan();
      distances.BeginCompress();
      lengths.BeginCompress();
      // The clear flag is the lowest bit and goes first, then the byte: 0x61 << 1 is 0xC2 in 9
      // bits.
      out.Write(u'a' << 1, 9);
      out.WriteBit(1);
      distances.Compress(distance);
      lengths.Compress(length);
      out.WriteBit(1);
      distances.Compress(0);
    });
  };
  struct Case {
    uint32_t size, distance, length;
    bool sound;
  };
  // Only the first adds up: 1 byte and a match of 3 make 4. The others have a distance past the
  // start, 5 bytes for a size of 4, an end after 4 of 6 bytes, a match of only 2, and huge
  // lengths, where 1 + 0xFFFFFFFF wraps to 0 in 32 bits.
  for (const Case& c : {Case{4, 1, 3, true}, Case{4, 2, 3, false}, Case{4, 1, 4, false},
                        Case{6, 1, 3, false}, Case{3, 1, 2, false}, Case{4, 1, 0xFFFFFFFF, false},
                        Case{0xFFFFFFFE, 1, 0xC0000000, false}}) {
    String buffer;
    auto decode = [&](CCompStream& in) { QBIndex::CLZNLDecoder().Decode(buffer, in); };
    if (c.sound) {
      Decoded(coded(c.size, c.distance, c.length), decode);
      EXPECT_EQ(buffer, String(2, u'a' | u'a' << 8));
    } else {
      EXPECT_THROW(Decoded(coded(c.size, c.distance, c.length), decode), CArchiveException)
          << c.size << " " << c.distance << " " << c.length;
    }
  }
}

// Cut at every length and with single bits changed, a block decodes to something or fails cleanly.
template <class Decode>
void Damage(std::vector<uint32_t> coded, Decode decode) {
  std::mt19937 random(5);
  const auto try_decoding = [&](const std::vector<uint32_t>& words) {
    try {
      // Only a CException counts as a refusal; another exception leaves the function and fails the
      // test.
      Decoded(words, decode);
    } catch (const CException&) {
    }
  };
  for (size_t size = 0; size < coded.size(); ++size) {
    try_decoding({coded.begin(), coded.begin() + static_cast<ptrdiff_t>(size)});
  }
  for (int i = 0; i < 1500; ++i) {
    // The heads are where the sizes stand.
    size_t word = random() % (i % 2 ? coded.size() : std::min<size_t>(coded.size(), 20));
    uint32_t bit = 1u << random() % 32;
    // Flipping the same bit again below restores the block, so each try has a single wrong bit.
    coded[word] ^= bit;
    try_decoding(coded);
    coded[word] ^= bit;
  }
  // Runs last and outside the try, so the caller's variables hold the result of the whole block
  // and can be compared after the call.
  Decoded(coded, decode);
}

TEST(BlockCoders, SurviveDamage) {
  std::mt19937 random(5);
  const auto damage_numbers = [&]<class T>(T) {
    std::vector<T> numbers, read;
    for (int i = 0; i < 400; ++i) {
      numbers.push_back(static_cast<T>(uint64_t{random()} << random() % 32 >> random() % 32));
    }
    Damage(CodedBlock<QBIndex::NumberCompressor<T>>(numbers), [&](CCompStream& in) {
      QBIndex::NumberDecompressor<T>::Decompress(read, in, 400);
      EXPECT_LE(read.size(), 400);
    });
    EXPECT_EQ(read, numbers);
  };
  damage_numbers(uint32_t{});
  damage_numbers(uint64_t{});

  String buffer;
  Damage(CodedBlock<CStringCompressor>(StreetNames(200)), [&](CCompStream& in) {
    // The limit is twice the true 200, so a damaged count can stay within it and reach
    // DecodeString.
    QBIndex::CStringDecompressor::ReadCount(in, 400);
    QBIndex::CStringDecompressor::DecodeString(buffer, in);
  });
  EXPECT_EQ(std::count(buffer.begin(), buffer.end(), u'\n'), 200);
}

}  // namespace

}  // namespace Vrel
