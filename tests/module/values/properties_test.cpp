/*
 * Pins down how values are read from property sets and written to them: as texts, numbers, flags,
 * memory sizes and lists, as pairs of names and values, and under prefixed names. A reader reports
 * a value it cannot use by its result, and the tables also check what its output then holds, since
 * callers may go on with that default. Outputs often start with a value that no row expects, so
 * one that was never written is noticed.
 */
#include "module/values/properties.h"

#include <gmock/gmock.h>

#include "comma_locale.h"
#include "module/values/variants.h"
#include "new_set.h"
#include "platform/core/create.h"
#include "platform/data/property_set.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

TEST(Properties, SingleValues) {
  CommaLocale german;
  // Without a locale that writes a decimal comma the test would prove nothing, so it stops here.
  // With it, 1.5 must still be written and read with a point.
  ASSERT_TRUE(german.IsSet());
  ComPtr<IPropertySet> set = NewSet({{u"number", Variant(1.5)},
                                     {u"digits", Variant(u" 42 ")},
                                     {u"word", Variant(u"yes")},
                                     {u"true", Variant(u"True")},
                                     {u"null", Variant::Null()},
                                     {u"list", StringArrayToSafeArray({u"1"})}});
  struct Row {
    const char16_t* name;
    HRESULT result;
    const char16_t* text;
    int32_t whole;
    double real;
    bool flag;
  };
  // A text that is no number reads as 0 with S_OK. Only the list and the missing property return
  // E_FAIL and bring in the defaults none, -1 and true. 1.5 is rounded to 2, not cut to 1, and a
  // number other than 0 counts as a true flag, also when it is a text such as 42 between blanks.
  const Row rows[] = {
      {u"number", S_OK, u"1.5", 2, 1.5, true},    {u"digits", S_OK, u" 42 ", 42, 42, true},
      {u"word", S_OK, u"yes", 0, 0, false},       {u"true", S_OK, u"True", 0, 0, true},
      {u"null", S_OK, u"", 0, 0, false},          {u"list", E_FAIL, u"none", -1, -1, true},
      {u"absent", E_FAIL, u"none", -1, -1, true},
  };
  for (const Row& row : rows) {
    String text;
    // 7 is neither a default nor an expected result, so a reader that leaves its output alone is
    // caught.
    int32_t whole = 7;
    double real = 7;
    bool flag = false;
    EXPECT_EQ(GetPropertyAsString(set.Get(), row.name, &text, u"none"), row.result);
    EXPECT_EQ(GetPropertyAsLong(set.Get(), row.name, &whole, -1), row.result);
    EXPECT_EQ(GetPropertyAsDouble(set.Get(), row.name, &real, -1), row.result);
    EXPECT_EQ(GetPropertyAsBool(set.Get(), row.name, &flag, true), row.result);
    EXPECT_EQ(text, row.text) << ToUtf8(row.name);
    EXPECT_EQ(whole, row.whole) << ToUtf8(row.name);
    EXPECT_EQ(real, row.real) << ToUtf8(row.name);
    EXPECT_EQ(flag, row.flag) << ToUtf8(row.name);
  }
  Variant value;
  EXPECT_EQ(GetPropertyAsVariant(set.Get(), u"number", &value), S_OK);
  EXPECT_EQ(value, Variant(1.5));
  // A list is refused here too, and the value is emptied, so the 1.5 of the call before must be
  // gone.
  EXPECT_EQ(GetPropertyAsVariant(set.Get(), u"list", &value), E_FAIL);
  EXPECT_EQ(value, Variant());
  uint32_t count = 7;
  // 4e9 lies above 2147483647, the largest int32_t, but fits into 32 bits without a sign.
  EXPECT_EQ(set->SetProperty(u"large", Variant(4e9)), S_OK);
  EXPECT_EQ(GetPropertyAsULong(set.Get(), u"large", &count), S_OK);
  EXPECT_EQ(count, 4000000000u);
  String text = u"kept";
  // Without a set the output is not touched at all, whereas a missing property writes the default
  // into it.
  EXPECT_EQ(GetPropertyAsString(nullptr, u"number", &text), E_INVALIDARG);
  EXPECT_EQ(text, u"kept");
}

TEST(Properties, FlagsWrittenByHand) {
  struct Row {
    Variant value;
    int flag;  // -1: refused
  };
  // Case is ignored, and one pair of quotes may stand around the word. Blanks may surround the
  // bare word or stand inside the quotes, but not outside them. The number 1 is refused, although
  // GetPropertyAsBool above takes numbers as flags.
  const Row rows[] = {
      {Variant(u"true"), 1},
      {Variant(u"TRUE"), 1},
      {Variant(u"\"true\""), 1},
      {Variant(u" true "), 1},
      {Variant(u"\" False \""), 0},
      {Variant(true), 1},
      {Variant(u" \"true\" "), -1},
      {Variant(u"yes"), -1},
      {Variant(1), -1},
      {Variant(u""), -1},
      {StringArrayToSafeArray({u"true", u"true"}), -1},
  };
  for (const Row& row : rows) {
    ComPtr<IPropertySet> set = NewSet({{u"flag", row.value}});
    // Each value is read with both defaults while the flag starts as the opposite, so a refused
    // row passes only if the default is really written.
    for (bool absent : {false, true}) {
      bool flag = !absent;
      EXPECT_EQ(GetPropertyBoolDefault(set.Get(), u"flag", &flag, absent),
                row.flag < 0 ? E_FAIL : S_OK);
      EXPECT_EQ(flag, row.flag < 0 ? absent : row.flag == 1) << ToUtf8(VariantToText(row.value));
    }
  }
  ComPtr<IPropertySet> set = NewPropertySet();
  bool flag = false;
  EXPECT_EQ(GetPropertyBoolDefault(set.Get(), u"flag", &flag, true), E_FAIL);
  EXPECT_TRUE(flag);
  // What is written here has to be a form that the strict reader accepts. The default is true at
  // the next reading, so a false can only come from the stored value.
  EXPECT_EQ(SetPropertyBoolText(set.Get(), u"flag", false), S_OK);
  EXPECT_EQ(GetPropertyBoolDefault(set.Get(), u"flag", &flag, true), S_OK);
  EXPECT_FALSE(flag);
}

TEST(Properties, SizesOfMemory) {
  struct Row {
    Variant value;
    HRESULT result;
    uint64_t bytes;
  };
  // Units grow in steps of 1024, so 1.5 MB is 1.5 * 1048576 = 1572864 bytes. Case and the blank
  // before the unit do not matter. A size too large for 64 bits is held at the greatest uint64_t
  // instead of failing, and an empty text is 0 bytes with S_OK. Negative sizes, lists and the unit
  // TB fail and leave 0.
  const Row rows[] = {
      {Variant(1000), S_OK, 1000},
      {Variant(u"1.5 MB"), S_OK, 1572864},
      {Variant(u"256mb"), S_OK, 268435456},
      {Variant(u"2 GB "), S_OK, 2147483648},
      {Variant(u"10kb"), S_OK, 10240},
      {Variant(u"100 TB"), E_FAIL, 0},
      {Variant(u"1e30 GB"), S_OK, ~uint64_t{0}},
      {Variant(u""), S_OK, 0},
      {Variant(u"much"), E_FAIL, 0},
      {Variant(u"-1 MB"), E_FAIL, 0},
      {Variant(-1), E_FAIL, 0},
      {StringArrayToSafeArray({u"1 MB"}), E_FAIL, 0},
  };
  for (const Row& row : rows) {
    ComPtr<IPropertySet> set = NewSet({{u"RuntimeMemoryLimit", row.value}});
    uint64_t bytes = 1;
    EXPECT_EQ(GetPropertyByteCount(set.Get(), u"RuntimeMemoryLimit", &bytes), row.result);
    EXPECT_EQ(bytes, row.bytes) << ToUtf8(VariantToText(row.value));
    // A size that cannot be read gives the default of 512 * 1048576 = 536870912 bytes. The empty
    // text was read successfully as 0, so there the limit is 0 and not the default.
    EXPECT_EQ(GetRuntimeMemoryLimit(set.Get()), row.result == S_OK ? row.bytes : 536870912);
  }
  EXPECT_EQ(GetRuntimeMemoryLimit(nullptr), 536870912u);
  EXPECT_EQ(GetRuntimeMemoryLimit(NewPropertySet().Get()), 536870912u);
}

TEST(Properties, OneOrSeveralTexts) {
  ComPtr<IPropertySet> set =
      NewSet({{u"two", StringArrayToSafeArray({u"a", u"b"})},
              {u"null", Variant::Null()},
              {u"quoted", Variant(u"(a b\"")},
              {u"numbers", Variant::Array(SafeArrayCreateVector(VT_R8, 2))}});
  StringArray texts{u"old"};
  String text = u"old";
  EXPECT_EQ(GetPropertyStrings(set.Get(), u"two", &texts), S_OK);
  EXPECT_THAT(texts, ElementsAre(u"a", u"b"));
  // Two texts cannot be given as a single one, so this fails instead of picking the first.
  EXPECT_EQ(GetPropertySingleText(set.Get(), u"two", &text), E_FAIL);
  // Null reads as one empty text here, while GetPropertyVariant lists no texts for it.
  EXPECT_EQ(GetPropertyStrings(set.Get(), u"null", &texts), S_OK);
  EXPECT_THAT(texts, ElementsAre(u""));
  EXPECT_EQ(GetPropertyVariant(set.Get(), u"null").texts.size(), 0u);
  for (const char16_t* name : {u"numbers", u"absent"}) {
    // A list of numbers and a missing property both fail and clear the array, so nothing of an
    // earlier reading is left in it.
    EXPECT_EQ(GetPropertyStrings(set.Get(), name, &texts), E_FAIL);
    EXPECT_THAT(texts, ElementsAre());
  }
  EXPECT_EQ(GetPropertySingleText(set.Get(), u"quoted", &text), S_OK);
  EXPECT_EQ(text, u"(a b\"");
  // Given the opening parenthesis, the reader takes off the first and the last character, although
  // a quote closes what a parenthesis opened. Without that argument the text stays whole.
  EXPECT_EQ(GetPropertySingleText(set.Get(), u"quoted", &text, u'('), S_OK);
  EXPECT_EQ(text, u"a b");

  // Blanks around the items go, but the empty item between the two commas is kept, so b stays the
  // third one.
  EXPECT_EQ(ParseDelimitedToSafeArray(set.Get(), u"list", u" a ,,b"), S_OK);
  EXPECT_EQ(GetPropertyStrings(set.Get(), u"list", &texts), S_OK);
  EXPECT_THAT(texts, ElementsAre(u"a", u"", u"b"));
}

TEST(Properties, FromNamesAndValues) {
  ComPtr<IPropertySet> set = NewPropertySet();
  // Names that differ only in case are one property: Field, FIELD and fiElD collect a, c and the
  // empty value in this order, under the spelling that came last. Whole names are compared, so
  // field2 stays apart.
  const std::pair<String, String> pairs[] = {
      {u"Field", u"a"}, {u"other", u"b"}, {u"FIELD", u"c"}, {u"field2", u"d"}, {u"fiElD", u""}};
  ASSERT_EQ(PropertySetFromNameValuePairs(pairs, set.Get()), S_OK);
  PropertySetIterator all;
  ASSERT_EQ(all.Load(set.Get()), S_OK);
  // The order of the names in the set is left open, so the pairs are compared unordered. The order
  // of the values under one name does count.
  std::vector<std::pair<String, StringArray>> found;
  for (size_t i = 0; i < all.Names().size(); ++i) {
    found.emplace_back(all.Names()[i], StringArray());
    GetBstrArrayFromVariant(all.Values()[i], &found.back().second);
  }
  EXPECT_THAT(found, testing::UnorderedElementsAre(
                         std::pair(String(u"fiElD"), StringArray{u"a", u"c", u""}),
                         std::pair(String(u"field2"), StringArray{u"d"}),
                         std::pair(String(u"other"), StringArray{u"b"})));
}

TEST(Properties, AsNamesAndTexts) {
  const ComPtr<IPropertySet> set =
      NewSet({{u"Table", Variant(u"Streets")},
              {u"geocodepath", StringArrayToSafeArray({u"C:\\a", u"D:\\b"})},
              {u"Fields", StringArrayToSafeArray({u"Straße", u"", u"Zone"})},
              {u"Flag", Variant(true)},
              {u"Score", Variant(1.5)},
              {u"Null", Variant::Null()},
              {u"Object", Variant(NewPropertySet())},
              {u"Numbers", Variant::Array(SafeArrayCreateVector(VT_R8, 2))}});
  std::vector<NameValuePair> pairs;
  ASSERT_EQ(PropertySetToNameValuePairs(set.Get(), &pairs), S_OK);
  // A list gives one pair for each element, empty ones included, with the name repeated. Null, the
  // object and the array of numbers give no pair and no error. The pairs follow the order in which
  // the properties were given.
  EXPECT_EQ(pairs, (std::vector<NameValuePair>{{u"Table", u"Streets"},
                                               {u"geocodepath", u"C:\\a"},
                                               {u"geocodepath", u"D:\\b"},
                                               {u"Fields", u"Straße"},
                                               {u"Fields", u""},
                                               {u"Fields", u"Zone"},
                                               {u"Flag", u"true"},
                                               {u"Score", u"1.5"}}));
}

// Others may have written them, after the user has chosen his table or the class of his locator.
TEST(Properties, PrefixesChangeNoChoice) {
  // Each name is stored only behind the prefix, and after the call the plain name must still be
  // missing. Ref::CLSID is among them because its entry is Ref::Ref::CLSID: with one prefix taken
  // off, a second call could turn it into CLSID.
  for (const char16_t* name :
       {u"CLSID", u"ServerConnectionURL", u"ServerCredential", u"HotFix.Password",
        u"ConnectionFile", u"rd.workspacestring", u"RD.Val.Table1", u"RD.Table",
        u"RD.IndexFileName", u"PlacenameAlias.Table", u"CL.Locator", u"DefaultPath", u"Ref::CLSID",
        u"SafeLocatorName", u"LocatorWorkspaceString"}) {
    ComPtr<IPropertySet> set = NewSet({{(u"Ref::" + String(name)).c_str(), Variant(u"theirs")}});
    String text;
    // S_FALSE tells that nothing was taken over, against S_OK in the next test.
    ASSERT_EQ(GetPrefixedProperties(set.Get(), u"Ref", nullptr), S_FALSE);
    EXPECT_NE(GetPropertyAsString(set.Get(), name, &text), S_OK) << ToUtf8(name);
  }
}

TEST(Properties, Prefixes) {
  ComPtr<IPropertySet> set = NewSet({{u"Ref::Path", Variant(u"x")},
                                     {u"REF::Table", Variant(7)},
                                     {u"Reference::Path", Variant(u"y")},
                                     {u"Style::CLSID", Variant(u"{1}")}});
  // Prefixes match in any case but only up to their colons, so Reference::Path is not taken for
  // ref. A CLSID, turned away under the first prefix in the test above, is let through under the
  // second one.
  ASSERT_EQ(GetPrefixedProperties(set.Get(), u"ref", u"Style"), S_OK);
  int32_t count = 0;
  set->Count(&count);
  // The four prefixed entries stay and three plain ones join them, 4 + 3 = 7.
  EXPECT_EQ(count, 7);
  String text;
  for (auto [name, value] : {std::pair(u"Path", u"x"), {u"Table", u"7"}, {u"CLSID", u"{1}"}}) {
    EXPECT_EQ(GetPropertyAsString(set.Get(), name, &text), S_OK);
    EXPECT_EQ(text, value);
  }
}

TEST(Properties, FileBasedLocators) {
  // The index counts as present once the property holds a text, even an empty one, but not when it
  // is null or an empty list. Otherwise the class id decides, and another last digit is enough for
  // a no. A text that is no class id and a missing set give false without an error.
  const std::pair<ComPtr<IPropertySet>, bool> rows[] = {
      {NewSet({{u"RD.LocatorIndex", Variant(u"")}}), true},
      {NewSet({{u"RD.LocatorIndex", StringArrayToSafeArray({u"a", u"b"})}}), true},
      {NewSet({{u"RD.LocatorIndex", StringArrayToSafeArray({})}}), false},
      {NewSet({{u"RD.LocatorIndex", Variant::Null()}}), false},
      {NewSet({{u"CLSID", Variant(u"{da70b7e3-10b2-42e3-bff7-6c81355862bc}")}}), true},
      {NewSet({{u"CLSID", Variant(u"{DA70B7E3-10B2-42E3-BFF7-6C81355862BD}")}}), false},
      {NewSet({{u"CLSID", Variant(u"none")}}), false},
      {nullptr, false},
  };
  for (const auto& [set, expected] : rows) EXPECT_EQ(HasLocatorIndex(set.Get()), expected);

  ComPtr<IPropertySet> set = NewPropertySet();
  String keyword;
  EXPECT_EQ(SetConfigKeyword(set.Get(), u"FAST"), S_OK);
  EXPECT_EQ(GetPropertyAsString(set.Get(), u"ConfigKeyword", &keyword), S_OK);
  EXPECT_EQ(keyword, u"FAST");
  // An empty keyword clears the property. Had it been stored as an empty text, the reading below
  // would return S_OK.
  EXPECT_EQ(SetConfigKeyword(set.Get(), u""), S_OK);
  EXPECT_EQ(GetPropertyAsString(set.Get(), u"ConfigKeyword", &keyword), E_FAIL);
}

}  // namespace

}  // namespace Vrel
