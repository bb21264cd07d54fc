/*
 * Checks character classes, case mapping, comparison, conversion between 8-bit and 16-bit text,
 * trimming and splitting by fixed examples. The character functions look at one 16-bit unit at a
 * time, so half a surrogate pair is a case of its own. The tests share no state and may run in any
 * order.
 */
#include "platform/core/text.h"

#include <gtest/gtest.h>

namespace Vrel {

namespace {

TEST(Characters, Classes) {
  EXPECT_TRUE(IsSpace(u' ') && IsSpace(u'\t') && IsSpace(0x00A0) && IsSpace(0x3000));
  EXPECT_FALSE(IsSpace(0x1C) || IsSpace(0x1F) || IsSpace(u'a') || IsSpace(0));
  EXPECT_TRUE(IsDigit(u'0') && IsDigit(u'9'));
  EXPECT_FALSE(IsDigit(0xFF11));  // a full-width 1
  // A Greek letter, a combining acute accent, a Devanagari vowel sign.
  EXPECT_TRUE(IsAlpha(u'a') && IsAlpha(u'Ω') && IsAlpha(0x0301) && IsAlpha(0x093E));
  EXPECT_FALSE(IsAlpha(u'1') || IsAlpha(u'_') || IsAlpha(u'@') || IsAlpha(u'[') || IsAlpha(0xD800));
  EXPECT_TRUE(IsAlnum(u'1') && IsAlnum(u'é'));
  EXPECT_FALSE(IsAlnum(u'-'));
}

TEST(Characters, CaseMapsOneUnitToOneUnit) {
  // The capital of ß would be two letters, so it stays, as does the lone surrogate. The brace
  // comes right after z and must not be mapped along with the letters.
  String text = u"az{ßÿéı\xD801";
  MakeUpper(&text);
  EXPECT_EQ(text, u"AZ{ßŸÉI\xD801");
  text = u"AZ[ẞŸÉ";
  MakeLower(&text);
  EXPECT_EQ(text, u"az[ßÿé");
}

TEST(Comparison, WithoutLetterCase) {
  // The result is the difference of the capitals: C - D is 67 - 68 = -1. Where one text has ended,
  // the other's unit counts against 0, which gives 67 or -67 for C.
  EXPECT_EQ(CompareNoCase(u"abc", u"ABD"), -1);
  EXPECT_EQ(CompareNoCase(u"abc", u"ab"), 67);
  EXPECT_EQ(CompareNoCase(u"ab", u"abc"), -67);
  EXPECT_EQ(CompareNoCase(u"École", u"éCOLE"), 0);
  EXPECT_EQ(CompareNoCase(ViewOf(nullptr), u""), 0);
  // The extra unit is itself 0, so the difference of units cannot tell these apart; the length has
  // to decide.
  EXPECT_LT(CompareNoCase(u"a", std::u16string_view(u"a\0", 2)), 0);
  EXPECT_EQ(FindNoCase(u"Main Street, main street", u"STREET"), 5u);
  EXPECT_EQ(FindNoCase(u"Main Street, main street", u"STREET", 6), 18u);
  EXPECT_EQ(FindNoCase(u"Main", u"maine"), String::npos);
  EXPECT_EQ(FindNoCase(u"Main", u"m", 9), String::npos);
}

TEST(EightBitText, ToUtf8) {
  EXPECT_EQ(ToUtf8(u"\xD83D\xDE00"), "\xF0\x9F\x98\x80");
  EXPECT_EQ(ToUtf8(u"\xD83Dx"), "\xEF\xBF\xBDx");
  // The limit counts bytes and never cuts a character: a, é and € take 1, 2 and 3, so € needs the
  // full 6.
  EXPECT_EQ(ToUtf8(u"aé€", 3), "aé");
  EXPECT_EQ(ToUtf8(u"aé€", 5), "aé");
  EXPECT_EQ(ToUtf8(u"aé€", 6), "aé€");
}

TEST(EightBitText, ToWideTakesWhatIsNotUtf8AsWestern) {
  EXPECT_EQ(ToWide("aé€\xF0\x9F\x98\x80"), u"aé€\xD83D\xDE00");
  EXPECT_EQ(ToWide("\xE9"), u"é");
  // FF never occurs in UTF-8, so even the valid é in front is read byte by byte, C3 as Ã and A9 as
  // ©.
  EXPECT_EQ(ToWide("é \x80\x9F\xFF"), u"Ã© €Ÿÿ");   // whole, never half and half
  EXPECT_EQ(ToWide("\xC0\xAF"), u"À¯");             // an overlong "/"
  EXPECT_EQ(ToWide("\xED\xA0\x80"), u"\xED\xA0€");  // a surrogate
  EXPECT_EQ(ToWide(std::string_view("a\0b", 3)), std::u16string_view(u"a\0b", 3));
}

TEST(Texts, TrimAndReplace) {
  EXPECT_EQ(Trim(u" \x00A0 a b\t\n"), u"a b");
  EXPECT_EQ(TrimLeft(u"  a "), u"a ");
  EXPECT_EQ(TrimRight(u"  a "), u"  a");
  EXPECT_EQ(Trim(u"  "), u"");
  EXPECT_EQ(Trim(u" \ta\t ", u" "), u"\ta\t");
  String text = u"aaa-a";
  // What was put in is not searched again, or this would never end.
  ReplaceAll(&text, u"a", u"aa");
  EXPECT_EQ(text, u"aaaaaa-aa");
  // An empty pattern changes nothing, though it would match everywhere.
  ReplaceAll(&text, u"", u"x");
  EXPECT_EQ(text, u"aaaaaa-aa");
}

TEST(Texts, DelimitedList) {
  // The first flag trims the parts and the second drops empty ones. Each unit of the delimiters
  // splits by itself. A delimiter at either end leaves an empty part, yet an empty text gives no
  // parts at all.
  EXPECT_EQ(DelimitedList(u"-10.7", u"-", true, false), (StringArray{u"", u"10.7"}));
  EXPECT_EQ(DelimitedList(u"A, ,B", u",", true, true), (StringArray{u"A", u"B"}));
  EXPECT_EQ(DelimitedList(u"A, ,B", u",", true, false), (StringArray{u"A", u"", u"B"}));
  EXPECT_EQ(DelimitedList(u"A, .B:", u",.:", false, false), (StringArray{u"A", u" ", u"B", u""}));
  EXPECT_EQ(DelimitedList(u"", u":", false, false), StringArray{});
}

}  // namespace

}  // namespace Vrel
