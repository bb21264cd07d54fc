/*
 * Converts Variants to texts and back: one value to one text, a value to a list of texts, a long
 * text to an array of pieces that is joined again, and a field of a row to a BString. Output
 * variables are reused from call to call and often start with old content, so a conversion that
 * forgets to clear or replace them shows up.
 */
#include "module/values/variants.h"

#include <gmock/gmock.h>

#include "platform/com/com_object.h"
#include "platform/data/property_set.h"
#include "platform/data/rows.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

TEST(Variants, Texts) {
  const std::pair<Variant, const char16_t*> rows[] = {
      {Variant(), u""},
      {Variant::Null(), u""},
      {Variant(1.5), u"1.5"},
      {Variant(true), u"True"},
      {Variant(std::u16string_view(u"a")), u"a"},
      {Variant(StringArrayToSafeArray({u"a"})), u""},
  };
  for (const auto& [value, text] : rows) EXPECT_EQ(VariantToText(value), text);
}

TEST(Variants, ListsOfTexts) {
  StringArray texts{u"old"};
  EXPECT_EQ(GetBstrArrayFromVariant(Variant::Null(), &texts), S_OK);
  EXPECT_THAT(texts, ElementsAre());
  EXPECT_EQ(GetBstrArrayFromVariant(Variant(7), &texts), S_OK);
  EXPECT_THAT(texts, ElementsAre(u"7"));

  Variant array = StringArrayToSafeArray({u"a", u"", u"b c"});
  // This write works only if the empty element is an allocated BSTR; a null pointer in its place
  // would crash the test.
  static_cast<BSTR*>(SafeArrayAccessData(array.Get().parray))[1][0] = 0;
  EXPECT_EQ(GetBstrArrayFromVariant(array, &texts), S_OK);
  EXPECT_THAT(texts, ElementsAre(u"a", u"", u"b c"));
  VARIANT reference{};
  // The reference only points at the array's VARIANT and owns nothing, so the array has to outlive
  // it.
  reference.vt = VT_BYREF | VT_VARIANT;
  reference.byref = const_cast<VARIANT*>(&array.Get());
  EXPECT_EQ(GetBstrArrayFromVariant(reference, &texts), S_OK);
  EXPECT_EQ(texts.size(), 3u);

  // Numbers are no pointers to texts.
  Variant numbers = Variant::Array(SafeArrayCreateVector(VT_I4, 3));
  // Read as a BSTR, this element would be followed as the address 77.
  static_cast<int32_t*>(SafeArrayAccessData(numbers.Get().parray))[0] = 77;
  EXPECT_EQ(GetBstrArrayFromVariant(numbers, &texts), E_FAIL);
  EXPECT_THAT(texts, ElementsAre());
}

TEST(Variants, LongTextsInPieces) {
  // A piece holds at most 254 units, and the last one is shorter than that even if it ends up
  // empty: 508 gives 254, 254 and 0, while a text of exactly 254 stays one plain BSTR.
  const std::pair<size_t, std::vector<size_t>> rows[] = {
      {0, {0}}, {254, {254}}, {255, {254, 1}}, {508, {254, 254, 0}}, {600, {254, 254, 92}},
  };
  for (const auto& [length, expected] : rows) {
    String text(length, u'a');
    // Marks the start of the second piece, so that pieces joined in the wrong order give a
    // different text.
    if (length > 254) text[254] = u'b';
    const Variant stored = StringToVariantChunked(text);
    EXPECT_EQ(stored.Kind(), length < 255 ? VT_BSTR : VT_ARRAY | VT_BSTR);
    StringArray pieces;
    GetBstrArrayFromVariant(stored, &pieces);
    std::vector<size_t> sizes;
    for (const String& piece : pieces) sizes.push_back(piece.size());
    EXPECT_EQ(sizes, expected);
    String read;
    EXPECT_EQ(VariantToString(stored, &read), S_OK);
    EXPECT_EQ(read, text);
  }
  String read = u"old";
  EXPECT_EQ(VariantToString(Variant::Array(SafeArrayCreateVector(VT_I4, 1)), &read), E_FAIL);
  EXPECT_EQ(read, u"");
}

TEST(Variants, OfRowsAsTexts) {
  class Row final : public ComObject<IRowBuffer> {
   public:
    HRESULT GetValue(int32_t index, VARIANT* out) override {
      static const Variant kValues[] = {u"Elm", 2.5, Variant::Null(), NewPropertySet()};
      return index < 4 ? kValues[index].CopyTo(out) : E_INVALIDARG;
    }
    HRESULT SetValue(int32_t, const VARIANT&) override { return E_NOTIMPL; }
    HRESULT GetFields(IFields**) override { return E_NOTIMPL; }
  };
  const auto row = MakeObject<Row>();
  BString text;
  EXPECT_EQ(RowGetValueAsString(row.Get(), 0, &text), S_OK);
  EXPECT_EQ(text, u"Elm");
  EXPECT_EQ(RowGetValueAsString(row.Get(), 1, &text), S_OK);
  EXPECT_EQ(text, u"2.5");
  // The row's own error comes through, and the text of the last good read stays.
  EXPECT_EQ(RowGetValueAsString(row.Get(), 4, &text), E_INVALIDARG);
  EXPECT_EQ(text, u"2.5");
  // The text still holds 2.5 here. A null and an object both succeed and reset it to a null BSTR.
  for (int32_t index : {2, 3}) {
    EXPECT_EQ(RowGetValueAsString(row.Get(), index, &text), S_OK);
    EXPECT_TRUE(text.IsNull());
  }
}

}  // namespace

}  // namespace Vrel
