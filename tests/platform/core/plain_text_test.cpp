#include "platform/core/plain_text.h"

#include <gtest/gtest.h>

namespace Vrel {

namespace {

TEST(PlainText, ReadsWhatSignsStandFor) {
  const struct {
    std::u16string_view text, plain;
  } cases[] = {
      {u"12 Elm St, Barre", u"12 Elm St, Barre"},
      {u"q=12+Elm%20St%2c%C2%A0Montr%C3%A9al&z=17", u"q=12+Elm St,\u00A0Montréal z=17"},
      {u"Montr%E9al", u"Montréal"},  // from a page in Latin letters
      {u"Elm St &amp; 1st&nbsp;St, Montr&eacute;al", u"Elm St & 1st\u00A0St, Montréal"},
      {u"12 O&#39;Brien&#x27;s &#128205;", u"12 O'Brien's  "},
      {u"📍12 Elm St🏠️, Bar\u00ADre\u200E", u"  12 Elm St  , Barre"},
      // What is meant as it stands, and what is cut off.
      {u"50% Ave & 1st; A&B; &#x; &; &#0; &= %00 %2",
       u"50% Ave & 1st; A&B; &#x; &; &#0; &= %00 %2"},
      {u"&#xD83D;12 Elm St&#xDCCD;", u" 12 Elm St "},  // halves of a picture
      {u"12\u001FElm\tSt\u007F", u"12 Elm St "},
      {u"&amp", u"&amp"},
      {u"", u""},
  };
  for (const auto& [text, plain] : cases) EXPECT_EQ(PlainText(text), plain);
}

// Blanks that others put into it neither fill a line nor hide between marks that nobody sees.
TEST(PlainText, IsVisible) {
  const struct {
    std::u16string_view text, visible;
  } cases[] = {
      {u"12 Elm St  Barre", u"12 Elm St  Barre"},
      {u"a\n  rm x\x1b[2J", u"a  rm x [2J"},
      {u"a \u200B \u2060\u00A0\uFE0F\u3164\u2800b", u"a  b"},
      {u"\U00016FE4\U0001D159a", u"a"},
      {u"\u2800\u200D  \u0301\u2800rm x", u"rm x"},
      {u"\u202Ehs\u2028|\U000E0020\U000E0020\U000E0020lruc", u"hs |  lruc"},
      {u"\u0DC1\u0DCA\u200D\u0DBB\u0DD3 \u2764\uFE0F \U0001F3E0 e\u0301",  // marks within words
       u"\u0DC1\u0DCA\u200D\u0DBB\u0DD3 \u2764\uFE0F \U0001F3E0 e\u0301"},
      {u"", u""},
  };
  for (const auto& [text, visible] : cases) EXPECT_EQ(VisibleText(text), visible);
}

TEST(PlainText, FoldsLettersOfPhonesAndScripts) {
  String text =
      u"\uFEFF１\uFE0F\u20E3２，Steven’s `ｏld` ʻEwa\u3000٣١، x\u2011\u2013y\u00A0E\u200Blm "
      u"Montréal Que\u0301bec \u30AB\u3099";
  FoldLetters(&text);
  EXPECT_EQ(text, u"12,Steven's 'old' 'Ewa 31, x--y Elm Montréal Québec \u30AC");
}

}  // namespace

}  // namespace Vrel
