/*
 * Checks Format, which fills printf-like placeholders from typed values, and the conversions
 * between numbers and text. Where printf has a defined answer, snprintf supplies the expected
 * text; where Format goes its own way, for mixed text types or values that do not fit, the results
 * are spelled out. ExpectNumber runs each input through the UTF-16 and the UTF-8 reader, so both
 * must agree on the value and on where they stop. Written numbers are read back to close the
 * circle.
 */
#include <gtest/gtest.h>

#include <cfloat>
#include <cstring>
#include <random>

#include "comma_locale.h"
#include "platform/core/values.h"

namespace Vrel {

namespace {

TEST(Format, PrintsWhatTheValuesAre) {
  EXPECT_EQ(Format("%S [%s]", "f", u"Straße"), u"f [Straße]");
  // The value's own type sets its width: 2^40 is printed whole whatever size a long has.
  EXPECT_EQ(Format(u"%ld %lu", int32_t{-1}, uint64_t{1} << 40), u"-1 1099511627776");
  // The placeholder decides about the sign: the same 32 bits are -1 for %d and 4294967295 for %u.
  EXPECT_EQ(Format("%d %u", 0xFFFFFFFFu, -1), u"-1 4294967295");
  EXPECT_EQ(Format("%s|%ls", static_cast<const char*>(nullptr), String(u"é")), u"(null)|é");
  EXPECT_EQ(Format("%c%lC%c", 'a', u'ß', 66), u"aßB");
  EXPECT_EQ(Format("%I64u %I64d %02lld", UINT64_MAX, INT64_MIN, 7),
            u"18446744073709551615 "
            u"-9223372036854775808 07");
  EXPECT_EQ(Format("Größe: %d%s", 3, BString(u" m")), u"Größe: 3 m");
  EXPECT_EQ(Format("%s", std::string(100000, 'x')).size(), 100000u);
}

// The C library is the judge of flags, width and precision.
TEST(Format, AgreesWithPrintf) {
  auto expected = [](const char* format, auto... values) {
    // The longest result is DBL_MAX with %.17f: 309 digits, the point and 17 more, well within
    // 600.
    char buffer[600];
    std::snprintf(buffer, sizeof(buffer), format, values...);
    return std::string(buffer);
  };
  for (const char* format : {"%d", "%5d|", "%-8u|", "%08x", "%#X", "%#o", "%+d", "% d", "%.4d",
                             "%08.3d|", "%#06x", "%+05d", "%.0d|", "%i", "%o"}) {
    // Zero prints nothing with %.0d, and INT32_MIN has no positive counterpart to negate into.
    for (int value : {0, 7, -1, 4711, INT32_MIN}) {
      EXPECT_EQ(ToUtf8(Format(format, value)), expected(format, value)) << format;
    }
  }
  for (const char* format : {"%f", "%g", "%e", "%.2f", "%5.3f", "%.17f", "%10.1f|", "%-10g|",
                             "%010.2f", "%+g", "%#g", "%#.0f", "%E", "%G", "%#.3e", "%.0f"}) {
    // -0.0 must keep its sign, and 2.5 with %.0f is a tie that snprintf settles.
    for (double value : {0.0, -0.0, 0.5, -117.195, 1e307, 3.0, 2.5, 1e-7, 123456789.0, DBL_MAX,
                         double{INFINITY}, double{NAN}}) {
      EXPECT_EQ(ToUtf8(Format(format, value)), expected(format, value)) << format;
    }
  }
  // A negative width from an argument means left-aligned: -4 turns "a" into "a" and three blanks.
  EXPECT_EQ(ToUtf8(Format("%*.*f|%-*d|%*s", 8, 2, 1.005, 5, 3, -4, "a")),
            expected("%*.*f|%-*d|%*s", 8, 2, 1.005, 5, 3, -4, "a"));
  // Spelled out because snprintf counts bytes: "é" is one unit here and gets four blanks, but it
  // has two bytes in UTF-8.
  EXPECT_EQ(ToUtf8(Format("%45s%-8lu|%.2s|%-5s|", "x", 12ul, "abc", "é")),
            std::string(44, ' ') + "x12      |ab|é    |");
}

TEST(Format, LeavesThePlaceholderOfAValueThatIsMissingOrDoesNotFit) {
  EXPECT_EQ(Format("%s %s %d", "x"), u"x %s %d");
  EXPECT_EQ(Format("%d", "text"), u"%d");
  // A value that does not fit is used up all the same: 1 goes to %s and "b" to %5.1ld, so 3 still
  // reaches %d.
  EXPECT_EQ(Format("%s and %5.1ld, %d", 1, "b", 3), u"%s and %5.1ld, 3");
  EXPECT_EQ(Format("%*d", "a", 1), u"%*d");
  // An unknown placeholder stays as it is. Of the last three percent signs, two make one and the
  // third stands alone.
  EXPECT_EQ(Format("100%, 50 %y %d%%%", 1), u"100%, 50 %y 1%%");
  // Width and precision beyond the range leave the placeholder instead of overflowing or asking
  // for huge memory.
  EXPECT_EQ(Format("%99999999999999999999d %.2000000000f", 1, 1.0),
            u"%99999999999999999999d %.2000000000f");
  // %n writes through a pointer in C; here it is mere text and takes no value, so "a" is left for
  // %s.
  EXPECT_EQ(Format("%n%s", "a"), u"%na");
}

TEST(Numbers, DoNotDependOnTheLocaleOfTheProcess) {
  CommaLocale german;
  // Without the locale the checks below would prove nothing.
  ASSERT_TRUE(german.IsSet());
  EXPECT_EQ(Format("%f", 0.5), u"0.500000");
  EXPECT_EQ(ToNumber<double>(u"0.5"), 0.5);
  EXPECT_EQ(ValueToUSString(1.5), u"1.5");
  EXPECT_EQ(ToText(Variant(1.5)), u"1.5");
}

// Expects number from the start of text and rest as the part not read, for both encodings.
template <class T>
void ExpectNumber(std::u16string_view text, T number, std::u16string_view rest) {
  std::u16string_view wide_rest;
  EXPECT_EQ(ToNumber<T>(text, &wide_rest), number) << ToUtf8(text);
  EXPECT_EQ(wide_rest, rest) << ToUtf8(text);
  std::string narrow = ToUtf8(text);
  std::string_view narrow_rest;
  EXPECT_EQ(ToNumber<T>(std::string_view(narrow), &narrow_rest), number) << narrow;
  EXPECT_EQ(narrow_rest, ToUtf8(rest)) << narrow;
}

TEST(Numbers, ReadWhole) {
  ExpectNumber<int32_t>(u" -12x", -12, u"x");
  ExpectNumber<int32_t>(u"", 0, u"");
  // If no number is found, the rest is the whole text, including the blanks that were skipped.
  ExpectNumber<int32_t>(u" abc", 0, u" abc");
  ExpectNumber<int32_t>(u"-", 0, u"-");
  // Too large a number becomes the nearest limit, but all its digits are consumed.
  ExpectNumber<int32_t>(u"99999999999", INT32_MAX, u"");
  ExpectNumber<int32_t>(u"-2147483649", INT32_MIN, u"");
  ExpectNumber<int64_t>(u"-9223372036854775808", INT64_MIN, u"");
  ExpectNumber<int64_t>(u"9223372036854775808", INT64_MAX, u"");
  ExpectNumber<uint32_t>(u"4294967295.", UINT32_MAX, u".");
  // An unsigned type does not take the minus sign, so nothing is read; there is no wrapping
  // around.
  ExpectNumber<uint32_t>(u"-5", 0, u"-5");
  ExpectNumber<uint64_t>(u"18446744073709551616", UINT64_MAX, u"");
}

TEST(Numbers, ReadReal) {
  ExpectNumber<double>(u"\t1e307", 1e307, u"");
  // The exponent is taken with its sign and digits, giving -150; the second "e" has no part in it.
  ExpectNumber<double>(u"-1.5e+2e", -150, u"e");
  ExpectNumber<double>(u".5.", 0.5, u".");
  // The point belongs to the number, but an "e" without digits does not.
  ExpectNumber<double>(u"5.e", 5, u"e");
  ExpectNumber<double>(u"1,5", 1, u",5");
  ExpectNumber<double>(u"0x10", 0, u"x10");
  for (const char16_t* none : {u".", u"inf", u"nan", u"-e5", u"+", u" ."}) {
    ExpectNumber<double>(none, 0, none);
  }
  // Overflow gives the largest finite number, never infinity, and underflow gives zero.
  ExpectNumber<double>(u"1e999", DBL_MAX, u"");
  ExpectNumber<double>(u"-1e99999999999999999999", -DBL_MAX, u"");
  ExpectNumber<double>(u"1e-999", 0, u"");
  // A zero stays zero however large its exponent is.
  ExpectNumber<double>(u"0e999", 0, u"");
  ExpectNumber<double>(String(400, u'9'), DBL_MAX, u"");
  ExpectNumber<double>(u"0." + String(400, u'0') + u"1", 0, u"");
  ExpectNumber<double>(u"4.9406564584124654e-324", 4.9406564584124654e-324, u"");
}

TEST(Numbers, TheFewestDigitsReadBackAsTheSameNumber) {
  // One digit fewer would read back as a neighbouring number.
  EXPECT_EQ(ValueToUSString(0.1 + 0.2), u"0.30000000000000004");
  // The fixed seed makes a failure repeatable.
  std::mt19937_64 random(1);
  for (int i = 0; i < 100000; ++i) {
    // Random bits rather than random numbers reach all magnitudes, including the tiniest. NaN and
    // the infinities are skipped, as no digits stand for them.
    uint64_t bits = random();
    double value;
    std::memcpy(&value, &bits, sizeof(value));
    if (value != value || value > DBL_MAX || value < -DBL_MAX) continue;
    ASSERT_EQ(ToNumber<double>(ValueToUSString(value)), value);
  }
}

}  // namespace

}  // namespace Vrel
