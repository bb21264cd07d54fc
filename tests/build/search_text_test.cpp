/*
 * Checks how texts are cut into words, how house numbers are recognized and taken out, and how a
 * span is removed from a label. The functions that take something out edit the text in place, so
 * those tests compare what is left as well as what is returned.
 */
#include "build/search_text.h"

#include <gmock/gmock.h>

#include "build/index_generator.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

TEST(SearchText, CutsTextsIntoWords) {
  // Each character of the second argument separates by itself; a run of them makes no empty word,
  // and repeated words stay.
  EXPECT_THAT(SplitWords(u", Main St,, St", u" ,"), ElementsAre(u"Main", u"St", u"St"));
  // Five ideographs; a Latin text with ideographs behind it is a Latin text.
  EXPECT_THAT(SplitWordsCJK(u"12 一二三四五 x", u" "),
              ElementsAre(u"12", u"一二", u"三四", u"五", u"x"));
  // The cut falls after the second ideograph, and the letter between the two stays in the word.
  EXPECT_THAT(SplitWordsCJK(u"一a二b", u" "), ElementsAre(u"一a二", u"b"));
  EXPECT_THAT(SplitWordsCJK(u"a一二三", u" "), ElementsAre(u"a一二三"));

  const CIndexGenerator words;
  // CC comes back once, X and 12 are dropped, and the words are sorted rather than in text order.
  EXPECT_THAT(words.GetTellingWords(u"CC BB X 12 12A CC", u" "), ElementsAre(u"12A", u"BB", u"CC"));
}

TEST(SearchText, TellsHouseNumbersFromOtherWords) {
  for (const char16_t* word : {u"12A", u"1-3", u"A1", u"123", u"12.5", u"1234A"}) {
    EXPECT_TRUE(IsHouseNumberToken(word)) << ToUtf8(word);
  }
  for (const char16_t* word : {u"", u"5", u"12", u"123A", u"MAIN"}) {
    EXPECT_FALSE(IsHouseNumberToken(word)) << ToUtf8(word);
  }
  StringArray words = {u"12A-3", u"12345", u"1234A", u"A12B"};
  AddHouseNumberPrefixes(&words);
  // Prefixes go behind the words given: 12A-3 adds 12A and A12B adds A12, while 12345 and 1234A
  // add nothing.
  EXPECT_THAT(words, ElementsAre(u"12A-3", u"12345", u"1234A", u"A12B", u"12A", u"A12"));
}

TEST(SearchText, TakesTheHouseNumberOutOfAnAddress) {
  // A blank behind the number goes with it, but one before it stays, as in "Main ". A number that
  // is passed over does not end the search: 123456 is skipped and 7 found.
  const struct {
    const char16_t *text, *house, *rest;
  } cases[] = {
      {u"No. 12-14 Main", u"12-14", u"No. Main"},
      {u"12B Main", u"12B", u"Main"},
      {u"12B4 Main", u"12B4", u"Main"},
      {u"Main 1/2", u"1/2", u"Main "},
      {u"12th Street", u"", u"12th Street"},  // an ordinal
      {u"12.5 Main", u"5", u"12.Main"},
      {u"123456 Main", u"", u"123456 Main"},  // more likely a postal code
      {u"123456 Main 7", u"7", u"123456 Main "},
      {u"A12 Main", u"", u"A12 Main"},
      {u"", u"", u""},
  };
  for (const auto& each : cases) {
    String text = each.text;
    EXPECT_EQ(ExtractHouseNumber(&text), each.house) << ToUtf8(each.text);
    EXPECT_EQ(text, each.rest);
  }

  // The number before 號 wins over a later one, so 五 is taken and not 3. Without 號 the number must
  // end the text; a blank behind it is enough to find none.
  const struct {
    const char16_t *text, *house, *rest;
  } chinese[] = {
      {u"中山路12號", u"12", u"中山路號"},
      {u"中山路五號3樓", u"五", u"中山路號3樓"},
      {u"中山路 12B", u"12B", u"中山路 "},
      {u"中山路12 ", u"", u"中山路12 "},
      {u"號", u"", u"號"},
  };
  for (const auto& each : chinese) {
    String text = each.text;
    EXPECT_EQ(SplitTrailingHouseNumber(&text), each.house) << ToUtf8(each.text);
    EXPECT_EQ(text, each.rest);
  }
}

TEST(SearchText, TakesPartsOutOfLabels) {
  // The separator next to the span goes too. The last three labels stay whole: a span of only two
  // characters, a start past the end, and a span from 8 to 13 in a text of 10.
  const struct {
    String label;
    uint16_t start, length;
    String left;
  } cases[] = {{u"Main St, Ulm, 89073", 14, 5, u"Main St, Ulm"},
               {u"Main St, 89073 Ulm", 9, 5, u"Main St, Ulm"},
               {u"Main St, 89073, Ulm", 9, 5, u"Main St, Ulm"},
               {u"89073, Ulm", 0, 5, u"Ulm"},
               {u"89073", 0, 5, u""},
               {u"Ulm, 89", 5, 2, u"Ulm, 89"},
               {u"Ulm", 0xFFFF, 3, u"Ulm"},
               {u"Ulm, 89073", 8, 5, u"Ulm, 89073"}};
  for (const auto& [label, start, length, left] : cases) {
    String text = label;
    RemoveLabelSpan(start, length, &text);
    EXPECT_EQ(text, left) << ToUtf8(label);
  }
}

}  // namespace

}  // namespace Vrel
