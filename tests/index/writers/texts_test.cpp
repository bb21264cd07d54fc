/*
 * Tests the stores that hold texts in temporary files during a build, and the splitting of keys
 * into words. FileStringStorage gives texts back by number, NumberedTexts sorts texts into such a
 * storage together with the numbers they came with, and FieldValues is written once and then read
 * from the start as often as needed. SplitKeyIntoWords works in memory alone.
 */
#include <gmock/gmock.h>

#include <map>
#include <numeric>
#include <set>

#include "index/writers/field_values.h"
#include "index/writers/file_string_storage.h"
#include "index/writers/key_words.h"
#include "index/writers/numbered_texts.h"
#include "storage/test_tracker.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

TEST(FileStringStorage, GivesTextsBackWhileOthersCome) {
  TempFolder folder;
  CFileStringStorage texts;
  texts.Create(folder / u"texts");
  const String kLong(100'000, u'x');
  texts.Append(u"");
  texts.Append(kLong);
  EXPECT_EQ(texts.Get(0), u"");
  texts.Append(u"Oak");
  EXPECT_EQ(texts.Get(2), u"Oak");
  EXPECT_EQ(texts.Get(1), kLong);
  EXPECT_EQ(texts.GetCount(), 3);
  EXPECT_THROW(texts.Get(3), CNotSupportedException);

  // Creating it again at the same path drops the old texts and leaves no file visible in the
  // folder.
  texts.Create(folder / u"texts");
  EXPECT_EQ(texts.GetCount(), 0);
  EXPECT_TRUE(std::filesystem::is_empty(folder.Native()));
}

// Also texts that continue others, with units around those of the numbers behind them.
TEST(NumberedTexts, AreSortedByUnitsAndSayWhereEachCameFrom) {
  TempFolder folder;
  NumberedTexts texts(ToWide(folder.Native()));
  // Map and set keep texts and numbers ascending and once each, which is just the order and the
  // uniqueness that Sort has to produce.
  std::map<String, std::set<uint32_t>> expected;
  uint32_t random = 1;
  for (uint32_t i = 0; i < 3000; ++i) {
    String text;
    // Ends when the top two bits are zero, one time in four, so texts have three units on average
    // and many are empty or repeated.
    for (; (random = random * 1664525 + 1013904223) >> 30 != 0;) {
      constexpr char16_t kUnits[] = {1, 2, u'a', u'B', 0xFFFF};
      text += kUnits[(random >> 8) % 5];
    }
    // Gives 0, 0x10001 or 0x20002. The halves 1 and 2 are also units of the texts, so a number
    // mistaken for more text would spoil the order.
    const uint32_t number = (random >> 4) % 3 * 0x10001;
    texts.Add(text, number);
    expected[text].insert(number);
  }

  CFileStringStorage unique;
  unique.Create(folder / u"unique");
  CTmpFileArray<UIntPair> origins;
  origins.Create(folder / u"origins");
  auto tracker = MakeObject<Tracker>();
  texts.Sort(unique, origins, tracker.Get(), 150);
  // Sort must report exactly the 150 steps it was given, however it divides them.
  EXPECT_EQ(std::accumulate(tracker->steps.begin(), tracker->steps.end(), 0), 150);

  ASSERT_EQ(unique.GetCount(), expected.size());
  uint32_t key = 0;
  uint64_t next = 0;
  for (const auto& [text, numbers] : expected) {
    EXPECT_EQ(unique.Get(key), text);
    // The first half of a pair is the place of the text in unique, the second a number it was
    // added with.
    for (uint32_t number : numbers) EXPECT_EQ(origins.At(next++), (UIntPair{key, number}));
    ++key;
  }
  EXPECT_EQ(next, origins.GetCount());
}

TEST(NumberedTexts, StopWhenCancelled) {
  TempFolder folder;
  NumberedTexts texts(ToWide(folder.Native()));
  texts.Add(u"Oak", 0);
  CFileStringStorage unique;
  unique.Create(folder / u"unique");
  CTmpFileArray<UIntPair> origins;
  auto tracker = MakeObject<Tracker>();
  tracker->cancel_at = 0;
  EXPECT_THROW(texts.Sort(unique, origins, tracker.Get(), 150), CException);
  EXPECT_EQ(unique.GetCount(), 0);
}

TEST(FieldValues, ComeBackAsOftenAsWanted) {
  // The digits are those of the longest value, but 0 as soon as one value is blank, has a leading
  // zero or is not a number.
  const struct {
    StringArray values;
    size_t digits;
  } cases[] = {
      {{}, 0},
      {{u"12", u"12", u"7", u"12"}, 2},
      {{u"0"}, 1},
      {{u"12", u"", u""}, 0},
      {{u"12", u"07"}, 0},
      {{u"12 A", u"7", u"7"}, 0},
  };
  TempFolder folder;
  for (const auto& [stored, digits] : cases) {
    FieldValues values(folder / u"3.values");
    for (const String& value : stored) values.Add(value);
    EXPECT_EQ(values.GetDigits(), digits);
    // The first round stops halfway, so BeginRead must return to the start and not go on from
    // there.
    for (size_t read : {stored.size() / 2, stored.size()}) {
      values.BeginRead();
      for (size_t i = 0; i < read; ++i) EXPECT_EQ(values.Next(), stored[i]);
    }
    EXPECT_THROW(values.Next(), CException);
    // Once reading has begun, no more values are taken.
    EXPECT_THROW(values.Add(u"8"), CException);
  }
}

TEST(KeyWords, ArePartedAndAscendingAndOnce) {
  std::vector<String> words;
  SplitKeyIntoWords(u"- North-East  Road North\t", {}, u" -", &words);
  EXPECT_THAT(words, ElementsAre(u"East", u"North", u"Road"));
  // The words of the call before are replaced, not added to.
  SplitKeyIntoWords(u"--", {}, u" -", &words);
  EXPECT_THAT(words, ElementsAre());
  // A separator beyond 16 bits has a half in common with the letter.
  SplitKeyIntoWords(u"\U00010400\U00010401", {}, u"\U00010402", &words);
  // All three characters begin with the unit 0xD801, so a comparison unit by unit would cut this
  // word apart.
  EXPECT_THAT(words, ElementsAre(u"\U00010400\U00010401"));

  SplitKeyIntoWords(
      u" North East Road ",
      [](const String& key, StringArray* forms) {
        // The key arrives without its outer blanks. The words of the added form join those of the
        // key, and capitals sort before small letters.
        EXPECT_EQ(key, u"North East Road");
        forms->push_back(u"N EAST RD");
      },
      u" ", &words);
  EXPECT_THAT(words, ElementsAre(u"EAST", u"East", u"N", u"North", u"RD", u"Road"));
}

}  // namespace

}  // namespace Vrel
