/*
 * Checks the owning text and Variant types, their conversion to plain and display text, and
 * identifiers written as text. The display form puts the number of the kind in double braces
 * before numbers, so that ParseNumberList can rebuild a value of the same kind. The helpers
 * Display and Parse turn a call and its error code into one result, which lets the tests compare
 * whole tables of cases.
 */
#include "platform/core/values.h"

#include <gtest/gtest.h>

#include <cmath>
#include <stdexcept>

namespace Vrel {

namespace {

TEST(BString, CopiesKeepNullAndEveryUnit) {
  // The length of 4 is given because the text starts with a zero and would otherwise be empty.
  BString null, empty(u""), handle(std::u16string_view(u"\0a\0b", 4));
  BString copy = null, second = empty, third = handle;
  EXPECT_TRUE(copy.IsNull());
  EXPECT_TRUE(copy == empty);  // yet reads as the empty text
  EXPECT_FALSE(second.IsNull());
  EXPECT_EQ(third.View(), std::u16string_view(u"\0a\0b", 4));
  EXPECT_TRUE(BString(static_cast<const char16_t*>(nullptr)).IsNull());

  BSTR out;
  EXPECT_EQ(HandOut(u"x", nullptr), E_POINTER);
  EXPECT_EQ(HandOut(u"", &out), S_OK);
  // An empty text is handed out as a real string; null would mean that there is no text.
  ASSERT_NE(out, nullptr);
  *third.Out() = out;  // frees the old text
  EXPECT_TRUE(third.IsEmpty());
}

static_assert(!std::is_constructible_v<Variant, const char*>, "it would be the boolean true");

TEST(Variant, EqualityIsOfKindAndValue) {
  EXPECT_EQ(Variant(1), Variant(1));
  EXPECT_FALSE(Variant(1) == Variant(1.0));
  EXPECT_EQ(Variant(BString()), Variant(u""));
  EXPECT_FALSE(Variant() == Variant::Null());
  Variant texts = Variant::Array(SafeArrayCreateVector(VT_BSTR, 2));
  SafeArrayPutElement(texts.Get().parray, 1, Variant(u"b"));
  Variant copy = texts;
  EXPECT_EQ(copy, texts);
  // The copy owns an array of its own, so the change must not show in `texts`.
  SafeArrayPutElement(copy.Get().parray, 1, Variant(u"c"));
  EXPECT_FALSE(copy == texts);
}

TEST(Variant, ToText) {
  EXPECT_EQ(ToText(Variant()), u"");
  EXPECT_EQ(ToText(Variant::Null()), u"");
  EXPECT_EQ(ToText(Variant(BString())), u"");
  EXPECT_EQ(ToText(Variant(true)), u"True");
  EXPECT_EQ(ToText(Variant(1.5)), u"1.5");
  EXPECT_EQ(ToText(Variant(-7)), u"-7");
  EXPECT_EQ(ToText(Variant(std::u16string_view(u"a\0b", 3))), std::u16string_view(u"a\0b", 3));
  // Arrays and objects have no plain text. They throw, while empty and null values give an empty
  // text.
  EXPECT_THROW(ToText(Variant::Array(SafeArrayCreateVector(VT_I4, 1))), std::invalid_argument);
  EXPECT_THROW(ToText(Variant(static_cast<IUnknown*>(nullptr))), std::invalid_argument);
}

String Display(const VARIANT& value) {
  BString text;
  HRESULT hr = VariantToDisplayText(&value, text.Out());
  // Puts the error code into the text, so a refused value can be compared like any other:
  // E_INVALIDARG reads "failed 80070057".
  return Failed(hr) ? Format("failed %08x", hr) : text.Str();
}

// A value that `text` reads as, or VT_EMPTY.
Variant Parse(const char16_t* text) {
  Variant value;
  HRESULT hr = ParseNumberList(text, value.Out());
  // Code and value have to agree: a refused text must leave the value empty, and an accepted one
  // must not.
  EXPECT_EQ(hr, value.Kind() == VT_EMPTY ? E_FAIL : S_OK) << ToUtf8(text);
  return value;
}

// Copies the elements as raw memory without converting them, so T must have the size and form of
// `kind`, such as double for VT_R8.
template <class T>
Variant ArrayOf(uint16_t kind, std::initializer_list<T> values) {
  Variant array = Variant::Array(SafeArrayCreateVector(kind, static_cast<uint32_t>(values.size())));
  std::copy(values.begin(), values.end(), static_cast<T*>(SafeArrayAccessData(array.Get().parray)));
  return array;
}

TEST(DisplayText, NumbersReadBack) {
  // The number in braces is the VARTYPE: a VT_I4 of 7 becomes {{3}}7, and true is -1 as in
  // VARIANT_BOOL. Fractions get six decimals, so the values here are ones that six decimals hold
  // exactly.
  const std::pair<Variant, const char16_t*> rows[] = {
      {Variant(7), u"{{3}}7"},
      {Variant(int16_t{-2}), u"{{2}}-2"},
      {Variant(true), u"{{11}}-1"},
      {Variant(4000000000u), u"{{19}}4000000000"},
      {Variant(INT64_MIN), u"{{20}}-9223372036854775808"},
      {Variant(1.5f), u"{{4}}1.500000"},
      {Variant::Date(-1.25), u"{{7}}-1.250000"},
      {ArrayOf(VT_R8, {1.0, 2.0}), u"{{5}}[1.000000,2.000000]"},
      {ArrayOf(VT_UI1, {uint8_t{0}, uint8_t{255}}), u"{{17}}[0,255]"},
      {ArrayOf(VT_I1, {int8_t{-128}}), u"{{16}}[-128]"},
  };
  for (const auto& [value, text] : rows) {
    EXPECT_EQ(Display(value), text);
    EXPECT_EQ(Parse(text), value) << ToUtf8(text);
  }
}

TEST(DisplayText, Texts) {
  EXPECT_EQ(Display(Variant()), u"");
  EXPECT_EQ(Display(Variant(u"a,b")), u"a,b");
  Variant texts = Variant::Array(SafeArrayCreateVector(VT_BSTR, 2));
  SafeArrayPutElement(texts.Get().parray, 0, Variant(u"a"));
  SafeArrayPutElement(texts.Get().parray, 1, Variant(u"b"));
  EXPECT_EQ(Display(texts), u"[a,b]");
  // A single text loses its brackets and looks like a plain text, so this form does not tell the
  // two apart.
  Variant one = Variant::Array(SafeArrayCreateVector(VT_BSTR, 1));
  SafeArrayPutElement(one.Get().parray, 0, Variant(u"a"));
  EXPECT_EQ(Display(one), u"a");
  EXPECT_EQ(Display(Variant::Array(SafeArrayCreateVector(VT_BSTR, 0))), u"");
  EXPECT_EQ(Display(Variant(static_cast<IUnknown*>(nullptr))), u"failed 80070057");
  // Refused for the kind of its elements, although there are none; the empty array of texts above
  // is accepted.
  EXPECT_EQ(Display(Variant::Array(SafeArrayCreateVector(VT_VARIANT, 0))), u"failed 80070057");
}

TEST(DisplayText, ParsesBlanksAndRefusesTheRest) {
  EXPECT_EQ(Parse(u"{{ 3 }} 42 "), Variant(42));
  EXPECT_EQ(Parse(u"{{5}}[ 1.5 , 2 ] "), ArrayOf(VT_R8, {1.5, 2.0}));
  // A missing number counts as 0, so empty brackets give one element and not an empty array.
  EXPECT_EQ(Parse(u"{{3}}[]"), ArrayOf(VT_I4, {0}));
  EXPECT_EQ(Parse(u"{{3}}[,2]"), ArrayOf(VT_I4, {0, 2}));
  // Refused are texts without a kind, kinds that are no numbers such as 8 for VT_BSTR, unknown
  // kinds, open brackets or braces, and anything left over behind the value.
  for (const char16_t* text :
       {u"", u"42", u"{{8}}x", u"{{8}}1", u"{{}}1", u"{{3}1", u"{{3}}", u"{{3}}1 2", u"{{3}}[1",
        u"{{3}}[1;2]", u"{{3}}[1]x", u"{{13}}1", u"{{99}}1", u"{{99}}[1]", u"{{1e99}}1", u"{{-1}}1",
        u"{{6}}1", u"{{12}}[1]"}) {
    EXPECT_EQ(Parse(text), Variant()) << ToUtf8(text);
  }
  EXPECT_EQ(ParseNumberList(nullptr, Variant().Out()), E_FAIL);
  EXPECT_EQ(ParseNumberList(u"{{3}}1", nullptr), E_POINTER);
}

TEST(Identifier, TextAndBack) {
  GUID id;
  ASSERT_TRUE(GuidFromText(u"{6e0d2f5c-6f0b-4d55-9d0b-1f6c1c7a5e01}", &id));
  EXPECT_EQ(GuidToText(id), u"{6E0D2F5C-6F0B-4D55-9D0B-1F6C1C7A5E01}");
  // The braces are required. The failure also clears `id`, which still held the identifier read
  // before.
  EXPECT_FALSE(GuidFromText(u"6E0D2F5C-6F0B-4D55-9D0B-1F6C1C7A5E01", &id));
  EXPECT_TRUE(id.IsZero());
}

}  // namespace

}  // namespace Vrel
