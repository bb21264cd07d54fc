/*
 * Tests the number coder from the bottom up: numbers in groups of bits, the Huffman tree with its
 * two header layouts, the split of a difference into a symbol and open bits, and whole sequences.
 * Writing takes two passes, a scan that gathers the numbers and a second that codes the same ones
 * in the same order. Broken headers and symbols are put together bit by bit to show which
 * exception answers them.
 */
#include "storage/coders/num_len.h"

#include <gmock/gmock.h>

#include <limits>
#include <random>

#include "storage/coders/coded.h"
#include "storage/coders/group_code.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

TEST(GroupCode, WritesGroupsLowestFirst) {
  struct Case {
    uint32_t width;
    uint64_t value;
    uint32_t bits;  // all of them, the first lowest
    uint32_t size;
  };
  // The highest bit of each group tells whether another follows. 300 is 2 * 128 + 44: the low
  // group 44 with that bit set is 10101100, then comes 2 as 00000010.
  for (const Case& c :
       {Case{5, 0, 0, 6}, Case{5, 31, 0b011111, 6}, Case{5, 32, 0b000001'100000, 12},
        Case{7, 300, 0b00000010'10101100, 16}, Case{15, 1 << 15, 0x18000, 32}}) {
    auto coded = Coded([&](CCompStream& stream) {
      WriteGroupCode(c.width, c.value, stream);
      // The count is that of the word being filled, so a code of exactly 32 bits leaves 0.
      EXPECT_EQ(stream.GetBitCount(), c.size % 32);
    });
    EXPECT_THAT(coded, ElementsAre(c.bits)) << c.value;
  }
  for (uint64_t value : {uint64_t{0}, uint64_t{0xFFFFFFFF}, uint64_t{1} << 40, ~uint64_t{0}}) {
    for (uint32_t width : {5, 7, 15}) {
      auto coded = Coded([&](CCompStream& stream) { WriteGroupCode(width, value, stream); });
      EXPECT_EQ(
          Decoded(coded,
                  [&](CCompStream& stream) { return ReadGroupCode<uint64_t>(width, stream); }),
          value);
    }
  }
}

// Which of equal weights are joined first shows in the codes.
TEST(HuffmanTree, JoinsEqualWeightsInItsOwnOrder) {
  struct Case {
    std::vector<uint32_t> counts;
    std::vector<std::string> codes;  // the root's branch first
  };
  // With weights 5, 1, 1, 2 the two ones join to 2, that and the other 2 make 4, and 4 joins the
  // 5, giving code lengths 1, 3, 3, 2. A lone symbol is the root itself and has an empty code.
  for (const Case& c :
       {Case{{5, 1, 1, 2}, {"1", "010", "011", "00"}}, Case{{1, 1, 1, 1}, {"00", "01", "10", "11"}},
        Case{{3, 3, 3}, {"10", "11", "0"}}, Case{{2, 2, 1, 1, 1}, {"01", "10", "110", "111", "00"}},
        Case{{7}, {""}}}) {
    CHuffmanTree built, tree;
    built.Build(c.counts);
    for (HeaderLayout layout : {HeaderLayout::kFirst, HeaderLayout::kSecond}) {
      auto coded = Coded([&](CCompStream& out) { built.Write(layout, out); });
      // `tree` is read twice, so a read has to replace what the one before left.
      Decoded(coded, [&](CBitWindow& in) { tree.Read(layout, in); });
      for (size_t i = 0; i < c.codes.size(); ++i) {
        uint32_t node = 0;
        for (char bit : c.codes[i]) node = tree.Child(node, bit - '0');
        ASSERT_TRUE(tree.IsLeaf(node));
        EXPECT_EQ(tree.EntryOf(node), i);
      }
    }
  }
}

TEST(HuffmanTree, RefusesWhatIsNoTree) {
  struct Case {
    const char* what;
    std::vector<uint32_t> numbers;  // of the children, then of the leaves
  };
  // Three leaves make five nodes, 0 to 4, so a child 5 lies beyond them, and an entry 3 lies
  // beyond the entries 0 to 2.
  for (const Case& c : {Case{"a child of itself", {0, 4, 2, 3, 0, 1, 2}},
                        Case{"a child beyond the last node", {5, 1, 2, 3, 0, 1, 2}},
                        Case{"two parents", {4, 1, 4, 3, 0, 1, 2}},
                        Case{"an entry beyond the alphabet", {4, 1, 2, 3, 0, 1, 3}}}) {
    auto coded = Coded([&](CCompStream& out) {
      out.WriteUInt32(3);
      out.WriteUInt32(2);
      for (size_t i = 0; i < 7; ++i) out.Write(c.numbers[i], i < 4 ? 3 : 2);
    });
    CHuffmanTree tree;
    EXPECT_THROW(Decoded(coded, [&](CBitWindow& in) { tree.Read(HeaderLayout::kFirst, in); }),
                 CArchiveException)
        << c.what;
  }
  for (uint32_t count : {0u, 253u, 0xFFFFFFFFu}) {
    CHuffmanTree tree;
    EXPECT_THROW(
        Decoded({count, 2, 0}, [&](CBitWindow& in) { tree.Read(HeaderLayout::kFirst, in); }),
        CArchiveException);
  }
}

TEST(NumLen, SplitsDifferences) {
  struct Case {
    uint32_t difference, symbol, open_bits, open;
  };
  // The lowest bit of a symbol is that of the difference, the next its sign, and symbol / 4 the
  // place of the highest bit unlike the sign. 6 is binary 110: place 2 gives 2 * 4 = 8, and the
  // middle bit, 1, stays open. For negative differences the open bits stand inverted, which is why
  // 0x80000000 has all 29 set.
  for (const Case& c :
       {Case{0, 0, 0, 0}, Case{1, 1, 0, 0}, Case{0u - 2, 2, 0, 0}, Case{0u - 1, 3, 0, 0},
        Case{2, 4, 0, 0}, Case{3, 5, 0, 0}, Case{0u - 4, 6, 0, 0}, Case{0u - 3, 7, 0, 0},
        Case{4, 8, 1, 0}, Case{6, 8, 1, 1}, Case{5, 9, 1, 0}, Case{0x7FFFFFFF, 121, 29, 0x1FFFFFFF},
        Case{0x80000000, 122, 29, 0x1FFFFFFF}}) {
    NumLenParts<uint32_t> parts(c.difference);
    EXPECT_EQ(parts.symbol, c.symbol) << c.difference;
    EXPECT_EQ(parts.open_bits, c.open_bits) << c.difference;
    EXPECT_EQ(parts.open, c.open) << c.difference;
  }
  EXPECT_EQ(NumLenParts<uint64_t>(uint64_t{1} << 63).symbol, 250);
}

template <class T, HeaderLayout kLayout>
void ExpectRoundTrip(const std::vector<T>& values, std::optional<T> base) {
  auto coded = Coded([&](CCompStream& stream) {
    NumLenCompDisp<T, kLayout> out(stream, base);
    out.BeginScan();
    for (T value : values) out.Scan(value);
    out.EndScan();
    // The scan has written nothing yet, so these 3 bits come first in the stream and put the coded
    // block off a word boundary.
    stream.Write(1, 3);
    out.BeginCompress();
    for (T value : values) out.Compress(value);
    out.EndCompress();
    stream.Write(5, 3);
  });
  // Buffers of 1 and 2 words make the reader refill in the middle of long sequences.
  for (uint32_t buffered : {1, 2, 64}) {
    Decoded(
        coded,
        [&](CCompStream& stream) {
          stream.SkipBits(3);
          NumLenDecompDisp<T, kLayout> in(stream);
          in.BeginDecode();
          std::vector<T> read(values.size());
          // Single and block decoding share one state and must be able to follow each other; the 5
          // read after them shows that neither took too many bits.
          size_t half = values.size() / 2;
          for (size_t i = 0; i < half; ++i) read[i] = in.Decode();
          in.DecodeBlock(read.data() + half, read.size() - half);
          ASSERT_EQ(read, values);
          EXPECT_EQ(stream.Read(3), 5);
        },
        buffered);
  }
}

TEST(NumLen, ReadsBackSequencesOfEverySize) {
  std::mt19937_64 random(2);
  auto check = [&]<class T>(T) {
    for (int mode = 0; mode < 5; ++mode) {
      std::vector<T> values;
      for (size_t i = 0; i < (mode == 4 ? 0 : 3000); ++i) {
        switch (mode) {
          case 0:  // every length, so that codes grow longer than a look-up takes
            values.push_back(static_cast<T>(random() >> (random() % 64)));
            break;
          case 1:  // rare large values
            values.push_back(static_cast<T>(random() % 500 ? i : random()));
            break;
          case 2:  // a single symbol, which costs nothing
            values.push_back(0);
            break;
          default:
            values.push_back(static_cast<T>(random() % 4));
        }
      }
      const T far = std::numeric_limits<T>::max() - 5;
      for (const std::optional<T> base : {std::optional<T>(), std::optional(far)}) {
        ExpectRoundTrip<T, HeaderLayout::kSecond>(values, base);
      }
    }
  };
  check(uint32_t{});
  check(uint64_t{});
  ExpectRoundTrip<uint32_t, HeaderLayout::kFirst>({100, 130, 130, 0u - 70}, 1);
}

TEST(NumLen, RefusesSymbolsLongerThanTheNumbers) {
  auto coded = [](uint32_t symbol) {
    return Coded([&](CCompStream& out) {
      out.Write(0, 5);  // no base
      for (uint32_t size : {1, 1}) WriteGroupCode(5, size, out);
      out.Write(0, 1);
      WriteGroupCode(5, 1, out);
      WriteGroupCode(5, symbol, out);
      out.Write(0, 64);
    });
  };
  auto decode = [](CCompStream& stream) {
    CNumLenDecompDispatcher2 in(stream);
    in.BeginDecode();
    return in.Decode();
  };
  // Symbol 120 means highest bit 30 with the open bits all 0, thus 1 << 30. 124 would need bit 31,
  // which is the sign in 32 bits.
  EXPECT_EQ(Decoded(coded(4 * 30), decode), 1u << 30);
  EXPECT_THROW(Decoded(coded(4 * 31), decode), CNotSupportedException);
  EXPECT_THROW(Decoded(coded(4 * 33), decode), CNotSupportedException);
}

}  // namespace

}  // namespace Vrel
