/*
 * Checks VariantChangeType for numbers, texts, truth values and dates, through tables of cases.
 * Change converts into a target that already holds a text, so that both a replaced and an
 * untouched target can be told. ExpectConversions uses it for conversions that succeed and then
 * repeats each one in place; the failures and their status codes have a table of their own. The
 * last test runs some cases again under a locale with a decimal comma.
 */
#include <gtest/gtest.h>

#include <cfloat>
#include <cmath>
#include <limits>

#include "comma_locale.h"
#include "platform/core/values.h"

namespace Vrel {

namespace {

// Converts a copy of `value`; on failure checks that the target kept what it held.
HRESULT Change(const Variant& value, uint16_t kind, Variant* out) {
  // Detach hands over a raw VARIANT that nobody frees; Attach below takes it back into an owner,
  // whether the conversion worked or not.
  VARIANT target = Variant(u"kept").Detach();
  HRESULT hr = VariantChangeType(&target, &value.Get(), kind);
  *out = Variant::Attach(target);
  if (Failed(hr)) {
    EXPECT_EQ(*out, Variant(u"kept"));
  }
  return hr;
}

struct Case {
  Variant from;
  Variant to;
};

void ExpectConversions(std::initializer_list<Case> cases) {
  for (const Case& c : cases) {
    Variant got;
    EXPECT_EQ(Change(c.from, c.to.Kind(), &got), S_OK);
    EXPECT_EQ(got, c.to) << ToUtf8(ToText(c.from)) << " became " << ToUtf8(ToText(got));
    // Source and target are the same here, so a conversion that cleared its target before it had
    // read the source would lose the value.
    VARIANT same = Variant(c.from).Detach();
    EXPECT_EQ(VariantChangeType(&same, &same, c.to.Kind()), S_OK);
    EXPECT_EQ(Variant::Attach(same), c.to);
  }
}

// Halves go to the even neighbour: 2.5 becomes 2 and 3.5 becomes 4. 9007199254740993 is 2^53 + 1,
// which a double cannot hold, so whole numbers in texts must not pass through one. A double is
// written with at most 15 digits, which turns 0.1 + 0.2 into 0.3. DBL_MAX rounded to 15 digits
// lies above DBL_MAX, and still has to be read as DBL_MAX instead of overflowing.
TEST(Convert, GivesTheValueOfTheOtherKind) {
  // Day 0 is 1899-12-30, and the fraction counts forward from midnight even for negative days:
  // -1.25 is the day before, at a quarter of the day, 06:00. Times are rounded to seconds, so
  // 45351.9999999 carries over into March 1.
  ExpectConversions({
      {Variant(u" 1.5 "), Variant(1.5)},
      {Variant(u"-2e3"), Variant(-2000.0)},
      {Variant(u"+.5"), Variant(0.5)},
      {Variant(u"9007199254740993"), Variant(int64_t{9007199254740993})},
      {Variant(u"-9223372036854775808"), Variant(INT64_MIN)},
      {Variant(u"18446744073709551615"), Variant(UINT64_MAX)},
      {Variant(u"1e3"), Variant(int32_t{1000})},
      {Variant(2.5), Variant(int32_t{2})},
      {Variant(3.5), Variant(int32_t{4})},
      {Variant(-2147483648.0), Variant(INT32_MIN)},
      {Variant(0.1f), Variant(double{0.1f})},
      {Variant(), Variant(int32_t{0})},
      {Variant(), Variant(false)},
      {Variant(), Variant(u"")},
      {Variant(true), Variant(int32_t{-1})},
      {Variant(0.25), Variant(true)},
      {Variant(true), Variant(u"True")},
      {Variant(u"TRUE"), Variant(true)},
      {Variant(u"0"), Variant(false)},
      {Variant(u"2"), Variant(true)},
      {Variant(0.1 + 0.2), Variant(u"0.3")},
      {Variant(0.1f), Variant(u"0.1")},
      {Variant(100.0), Variant(u"100")},
      {Variant(-0.0), Variant(u"0")},
      {Variant(UINT64_MAX), Variant(u"18446744073709551615")},
      {Variant(INT64_MIN), Variant(u"-9223372036854775808")},
      {Variant(u"1.79769313486232e+308"), Variant(DBL_MAX)},
      {Variant::Date(45351.5), Variant(u"2024-02-29T12:00:00")},
      {Variant::Date(45351.9999999), Variant(u"2024-03-01T00:00:00")},
      {Variant::Date(-1.25), Variant(u"1899-12-29T06:00:00")},
      {Variant::Date(-693593.5), Variant(u"0001-01-01T12:00:00")},
      {Variant::Date(45351.5), Variant(45351.5)},
      {Variant(u"2024-02-29 12:00:00"), Variant::Date(45351.5)},
      {Variant(u"1899-12-29T06:00:00"), Variant::Date(-1.25)},
      {Variant(u"2024-02-29"), Variant::Date(45351)},
  });
  Variant empty;
  ASSERT_EQ(Change(Variant(), VT_BSTR, &empty), S_OK);
  // Looks at the pointer itself, as a null BSTR can compare as equal to an empty one.
  EXPECT_NE(empty.Get().bstrVal, nullptr);
}

TEST(Convert, FailsAndLeavesTheTarget) {
  // A text that is no number or date, or a kind that has no counterpart, is a mismatch; a value
  // that is understood but does not fit is an overflow. So the text nan is a mismatch and the
  // number NaN an overflow. 9223372036854775808.0 is 2^63, one more than an int64_t holds. The
  // text of three units ends in a zero unit and must not pass as 12.
  const struct {
    Variant from;
    uint16_t kind;
    HRESULT hr;
  } cases[] = {
      {Variant(u"12-14"), VT_R8, DISP_E_TYPEMISMATCH},
      {Variant(u"1,234"), VT_R8, DISP_E_TYPEMISMATCH},
      {Variant(u"0x10"), VT_R8, DISP_E_TYPEMISMATCH},
      {Variant(u""), VT_R8, DISP_E_TYPEMISMATCH},
      {Variant(u"-"), VT_R8, DISP_E_TYPEMISMATCH},
      {Variant(u"nan"), VT_R8, DISP_E_TYPEMISMATCH},
      {Variant(u"inf"), VT_R8, DISP_E_TYPEMISMATCH},
      {Variant(BString(std::u16string_view(u"12\0", 3))), VT_I4, DISP_E_TYPEMISMATCH},
      {Variant(u"yes"), VT_BOOL, DISP_E_TYPEMISMATCH},
      {Variant(u"2023-02-29"), VT_DATE, DISP_E_TYPEMISMATCH},
      {Variant(u"2024-02-29T24:00:00"), VT_DATE, DISP_E_TYPEMISMATCH},
      {Variant(u"0000-12-31"), VT_DATE, DISP_E_TYPEMISMATCH},
      {Variant(u"18446744073709551616"), VT_UI8, DISP_E_OVERFLOW},
      {Variant(u"-9223372036854775809"), VT_I8, DISP_E_OVERFLOW},
      {Variant(int32_t{-1}), VT_UI4, DISP_E_OVERFLOW},
      {Variant(3000000000.0), VT_I4, DISP_E_OVERFLOW},
      {Variant(9223372036854775808.0), VT_I8, DISP_E_OVERFLOW},
      {Variant(std::nan("")), VT_I4, DISP_E_OVERFLOW},
      {Variant(1e39), VT_R4, DISP_E_OVERFLOW},
      {Variant(std::numeric_limits<double>::infinity()), VT_BSTR, DISP_E_OVERFLOW},
      {Variant::Date(1e9), VT_BSTR, DISP_E_OVERFLOW},
      {Variant::Null(), VT_BSTR, DISP_E_TYPEMISMATCH},
      {Variant::Null(), VT_I4, DISP_E_TYPEMISMATCH},
      {Variant(static_cast<IUnknown*>(nullptr)), VT_BSTR, DISP_E_TYPEMISMATCH},
      {Variant::Array(SafeArrayCreateVector(VT_UI1, 1)), VT_BSTR, DISP_E_TYPEMISMATCH},
      {Variant(), VT_UNKNOWN, DISP_E_TYPEMISMATCH},
      {Variant(int32_t{1}), VT_ARRAY | VT_I4, DISP_E_TYPEMISMATCH},
  };
  for (const auto& c : cases) {
    Variant got;
    // The distance from the start of the table is the number of the case.
    EXPECT_EQ(Change(c.from, c.kind, &got), c.hr) << "case " << &c - cases;
  }
}

TEST(Convert, DoesNotCareForTheLocale) {
  CommaLocale german;
  // Without the locale installed the test would pass and prove nothing.
  ASSERT_TRUE(german.IsSet());
  ExpectConversions({{Variant(1.5), Variant(u"1.5")}, {Variant(u"1.5"), Variant(1.5)}});
  Variant got;
  EXPECT_EQ(Change(Variant(u"1,5"), VT_R8, &got), DISP_E_TYPEMISMATCH);
}

}  // namespace

}  // namespace Vrel
