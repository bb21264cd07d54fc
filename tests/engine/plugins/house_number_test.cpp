/*
 * Reads house numbers as groups of digits, letters and separators with an optional fraction, and
 * lists the numbers of a range between two of them. A number has to be parsed before its groups
 * are read or a range is made from it. In a range, the number at an index and the index of a
 * number must be inverse to each other, which the tests check for whole ranges.
 */
#include "engine/plugins/house_number.h"

#include <gmock/gmock.h>

namespace Vrel {

namespace {

// The groups between bars, the fraction and its letter; "-" when it is no house number.
std::string Parsed(const char16_t* text) {
  HouseNumber number(text);
  if (!number.Parse()) return "-";
  std::string parts;
  for (size_t i = 0; i < number.group_count(); ++i) parts += ToUtf8(number.Group(i)) + "|";
  if (number.HasFraction()) {
    parts += std::to_string(number.numerator()) + "/" + std::to_string(number.denominator());
  }
  if (number.letter()) parts += static_cast<char>(number.letter());
  return parts;
}

TEST(HouseNumber, Parses) {
  // Spaces before the number go, but one after digits stays in their group. Each letter is a group
  // of its own. A slash makes a fraction when its numerator starts the text or follows a space; in
  // "12/3" it is a separator. Too large a denominator stops at 2147483647.
  const std::pair<const char16_t*, const char*> rows[] = {
      {u"  12a ", "12|A|"},
      {u"12 A", "12 |A|"},
      {u"n50-1", "N|50|-|1|"},
      {u"AB", "A|B|"},
      {u"-5", "05|"},
      {u"12 1/2", "12 |1/2"},
      {u"12½", "12|1/2"},
      {u"12 ⅞b", "12 |7/8B"},
      {u"1/2", "1/2"},
      {u"12/3", "12|/|3|"},
      {u"１２", "１２|"},
      {u"", ""},
      {u"12--3", "-"},
      {u"1.2.3", "-"},
      {u"12 3", "-"},
      {u"12 1/2bc", "-"},
      {u"12#", "-"},
      {u"٣", "-"},
      {u"1-2A3B4C5D6E7F8G9H1I", "-"},  // 20 groups
      {u"1/99999999999999999999", "1/2147483647"},
  };
  for (const auto& [text, expected] : rows) EXPECT_EQ(Parsed(text), expected) << ToUtf8(text);

  // Wide and plain digits mix into one number, a letter counts as its character code, and a number
  // too large for 32 bits stops at the greatest one.
  HouseNumber number(u"４2A99999999999");
  ASSERT_TRUE(number.Parse());
  EXPECT_EQ(number.Value(0), 42);
  EXPECT_EQ(number.Value(1), 'A');
  EXPECT_EQ(number.Value(2), 2147483647);
}

std::optional<HouseRange> Enumerate(const char16_t* from_text, const char16_t* to_text,
                                    ParityMode parity = ParityMode::kDefault) {
  HouseNumber from(from_text), to(to_text);
  EXPECT_TRUE(from.Parse() && to.Parse());
  return HouseRange::Enumerate(from, to, parity);
}

TEST(HouseRange, HasAllNumbersInOrder) {
  struct Row {
    const char16_t* from;
    const char16_t* to;
    ParityMode parity;
    std::vector<const char16_t*> first;
    int32_t size;
    const char16_t* last;
  };
  // From 1-2 to 3-5 there are 98 numbers up to 1-99, then 100 from 2-0 to 2-99, then 6, which
  // makes 204. With letters, 1A to 1Z and 2A to 2C make 26 + 3 = 29.
  const Row rows[] = {
      {u"1-2", u"3-5", ParityMode::kDefault, {u"1-2", u"1-3"}, 204, u"3-5"},
      {u"N1-2", u"N3-5", ParityMode::kDefault, {u"N1-2", u"N1-3"}, 204, u"N3-5"},
      {u"3-5", u"1-2", ParityMode::kDefault, {u"3-5", u"3-4"}, 204, u"1-2"},
      {u"1-1", u"2-3", ParityMode::kOdd, {u"1-1", u"1-3"}, 52, u"2-3"},
      {u"1A", u"2C", ParityMode::kBoth, {u"1A", u"1B"}, 29, u"2C"},
      {u"07-1", u"7-3", ParityMode::kDefault, {u"7-1", u"7-3"}, 2, u"7-3"},
  };
  for (const Row& row : rows) {
    SCOPED_TRACE(ToUtf8(row.from));
    const std::optional<HouseRange> range = Enumerate(row.from, row.to, row.parity);
    ASSERT_TRUE(range);
    ASSERT_EQ(range->size(), row.size);
    for (size_t i = 0; i < row.first.size(); ++i) {
      EXPECT_EQ(range->At(static_cast<int32_t>(i)), row.first[i]);
    }
    EXPECT_EQ(range->At(row.size - 1), row.last);
    // Every number is found where it stands, and none stands twice.
    for (int32_t i = 0; i < row.size; ++i) {
      HouseNumber number(range->At(i));
      ASSERT_TRUE(number.Parse());
      EXPECT_EQ(range->Find(number), i) << ToUtf8(range->At(i));
    }
  }
  EXPECT_FALSE(Enumerate(u"1-2", u"1-5"));
  EXPECT_FALSE(Enumerate(u"1-2", u"3A5"));
  // Here a range exists but is empty, unlike the two cases above that give none, so a caller has
  // to look at the size as well.
  EXPECT_EQ(Enumerate(u"11-2.3", u"13/2.5")->size(), 0);
  EXPECT_TRUE(Enumerate(u"1-1", u"2000000000-2")->IsTooLong());
}

}  // namespace

}  // namespace Vrel
