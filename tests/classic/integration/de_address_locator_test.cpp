/*
 * Checks that the data element of an address locator keeps its content through binary streams,
 * copies, documents and XML. Each test fills an element with NewElement, sends it on one of these
 * ways and compares the outcome with ExpectAllOf. Older formats are covered by writing for an
 * earlier version, which drops the single-line field, and by a stream put together by hand. Target
 * elements are used again within a test, so a load also has to replace what an earlier one left
 * behind.
 */
#include "classic/integration/de_address_locator.h"

#include "class_for_test.h"
#include "classic/integration/value_streams.h"
#include "module/values/variants.h"
#include "platform/data/arrays.h"
#include "platform/data/store_fixture.h"
#include "platform/xml/xml_serializer.h"

namespace Vrel {

namespace {

// Makes a new object at each call, so tables from two calls can be compared only by content.
ComPtr<IDataElement> NewTable() {
  const auto table = CreateObject<IDataElement>(kTableElementClass);
  table->PutName(u"Customers");
  return table;
}
const ComPtr<IFields> kInputs = MakeFields({{u"Street", kFieldText, 40}, {u"City", kFieldText}});
const ComPtr<IFields> kMatch = MakeFields({{u"Status", kFieldText, 1}, {u"Shape", kFieldGeometry}});
const Variant kStreetNames = StringArrayToSafeArray({u"Address", u"Street"});

ComPtr<DEAddressLocator> NewElement() {
  auto element = MakeObject<DEAddressLocator>();
  element->PutName(u"Town");
  element->SetAsText(u"/data/Town.loc", nullptr);
  element->SetLocatorFlag(VARIANT_TRUE);
  element->SetAddressFields(kInputs.Get());
  element->SetMatchFields(kMatch.Get());
  element->SetDefaultInputFieldName(u"Street", kStreetNames);
  // A single name as plain text, where Street has an array of two: both forms are stored.
  element->SetDefaultInputFieldName(u"Line", Variant(u"Whole"));
  element->SetAddressTable(NewTable().Get());
  element->SetSingleLineField(NewField(u"Line", kFieldText, 200).Get());
  return element;
}

// Compares the two as wholes and then reads single values against fixed ones, so that a part lost
// in both elements is noticed too.
void ExpectAllOf(DEAddressLocator& expected, DEAddressLocator& element) {
  EXPECT_TRUE(AreEqual(&element, expected.Identity()));
  BString texts[2];
  element.GetName(texts[0].Out());
  element.GetAsText(texts[1].Out());
  EXPECT_EQ(texts[0], u"Town");
  EXPECT_EQ(texts[1], u"/data/Town.loc");
  Variant names;
  EXPECT_EQ(S_OK, element.GetDefaultInputFieldName(u"Street", names.Out()));
  EXPECT_EQ(kStreetNames, names);
  ComPtr<IUnknown> table;
  EXPECT_EQ(S_OK, element.GetAddressTable(table.Out()));
  EXPECT_TRUE(SameContent(NewTable().Get(), table.Get()));
}

TEST(DEAddressLocator, ComesBackFromStreamsAndCopies) {
  const auto element = NewElement(), loaded = MakeObject<DEAddressLocator>();
  // S_OK means that there are unsaved changes and S_FALSE that there are none. Saving, and loading
  // below, must clear the mark.
  EXPECT_EQ(S_OK, element->IsDirty());
  const std::string bytes = Saved(*element);
  EXPECT_EQ(S_FALSE, element->IsDirty());
  ASSERT_EQ(S_OK, LoadInto(*loaded, bytes));
  EXPECT_EQ(S_FALSE, loaded->IsDirty());
  ExpectAllOf(*element, *loaded);
  // Starts as true, so the check passes only if the call has written its answer. The two elements
  // are equal but not the same object.
  VARIANT_BOOL identical = VARIANT_TRUE;
  element->IsIdentical(loaded->Identity(), &identical);
  EXPECT_FALSE(identical);
  // Another kind of element is an invalid argument, not merely an unequal one.
  EXPECT_EQ(E_INVALIDARG, element->IsEqual(NewTable().Get(), &identical));

  ComPtr<IUnknown> copy;
  ASSERT_EQ(S_OK, element->Clone(copy.Out()));
  ExpectAllOf(*element, *DEAddressLocator::From(copy.Get()));
  // One name in place of two is enough to make the elements differ.
  loaded->SetDefaultInputFieldName(u"Street", Variant(u"Road"));
  EXPECT_FALSE(AreEqual(element.Get(), loaded->Identity()));
  // Property sets, as which the names are stored, know no letter case.
  loaded->SetDefaultInputFieldName(u"STREET", Variant(u"Road"));
  EXPECT_EQ(S_OK, LoadInto(*loaded, Saved(*loaded)));

  ExpectCleanFailures(*loaded, bytes, {});
  std::string later = bytes;
  // Raises the number that the stream starts with by one, and such a stream has to be refused.
  ++later[0];
  EXPECT_EQ(E_FAIL, LoadInto(*loaded, later));
  EXPECT_EQ(S_OK, loaded->Empty());
  VARIANT_BOOL empty = VARIANT_FALSE;
  loaded->IsEmpty(&empty);
  EXPECT_TRUE(empty);
  Variant names;
  // After Empty the name is reported as missing, not returned as an empty value.
  EXPECT_EQ(E_UNEXPECTED, loaded->GetDefaultInputFieldName(u"Street", names.Out()));
}

TEST(DEAddressLocator, IsAnElementOfItsOwnInDocuments) {
  // Has to last for the whole test, as ReadObject must create an element of this class.
  const ClassForTest<DEAddressLocator, kAddressLocatorElementClass> elements;
  const auto serializer = CreateObject<IObjectXmlSerializer>(kObjectXmlSerializerClass);
  const auto element = NewElement();
  BString text;
  ComPtr<IUnknown> read;
  ASSERT_EQ(S_OK, serializer->WriteObject(element->Identity(), text.Out()));
  // Position 0 means that the document starts with the element's own tag.
  EXPECT_EQ(0u, ToUtf8(text).find("<DEAddressLocator ")) << ToUtf8(text);
  ASSERT_EQ(S_OK, serializer->ReadObject(text.c_str(), nullptr, nullptr, read.Out()));
  ExpectAllOf(*element, *DEAddressLocator::From(read.Get()));
}

TEST(DEAddressLocator, OlderDocuments) {
  const auto element = NewElement(), loaded = MakeObject<DEAddressLocator>();
  // For version 0 nothing is written at all.
  EXPECT_EQ("", Saved(*element, 0));
  ASSERT_EQ(S_OK, LoadInto(*loaded, Saved(*element, 8)));
  ComPtr<IField> line;
  EXPECT_EQ(E_UNEXPECTED, loaded->GetSingleLineField(line.Out()));
  // The stream for version 8 had no such field, so it is taken from the expected element before
  // the two are compared.
  element->SetSingleLineField(nullptr);
  ExpectAllOf(*element, *loaded);

  // The first version kept the names one by one.
  const ComPtr<IStream> stream = NewMemoryStream();
  // The values have no labels in the stream, so the order of these calls is the format itself.
  SaveNumber<int16_t>(stream.Get(), 1);
  SaveNumber<int16_t>(stream.Get(), 1);
  WriteString(stream.Get(), u"Town");
  WriteString(stream.Get(), u"/data/Town.loc");
  SaveNumber<VARIANT_BOOL>(stream.Get(), VARIANT_TRUE);
  SaveObject(stream.Get(), kInputs.Get(), false);
  SaveObject(stream.Get(), kMatch.Get(), false);
  // The size so far is the offset of the count written next. Both offsets are handed to
  // ExpectCleanFailures below.
  const size_t field_count = BytesOf(stream.Get()).size();
  SaveNumber<int32_t>(stream.Get(), 1);
  WriteString(stream.Get(), u"Street");
  const size_t name_count = BytesOf(stream.Get()).size();
  // The count comes before its names, Address and Street, in the order of kStreetNames.
  SaveNumber<int32_t>(stream.Get(), 2);
  WriteString(stream.Get(), u"Address");
  WriteString(stream.Get(), u"Street");
  SaveObject(stream.Get(), NewTable().Get(), false);
  const std::string bytes = BytesOf(stream.Get());
  // Clears what the stream for version 8 left, so that the comparison sees only what this stream
  // brings.
  loaded->Empty();
  ASSERT_EQ(S_OK, LoadInto(*loaded, bytes));
  ExpectAllOf(*element, *loaded);
  ExpectCleanFailures(*loaded, bytes, {field_count, name_count});
}

TEST(DEAddressLocator, ComesBackFromXml) {
  const auto element = NewElement(), read = MakeObject<DEAddressLocator>();
  String xml;
  ASSERT_EQ(S_OK, ThroughXml(*element, u"9", read.Get(), &xml));
  ExpectAllOf(*element, *read);
  // The target still holds the single-line field from version 9. Reading a text without it must
  // remove it, or the comparison below fails.
  ASSERT_EQ(S_OK, ThroughXml(*element, u"8", read.Get(), &xml));
  EXPECT_EQ(String::npos, xml.find(u"SingleLineField"));
  element->SetSingleLineField(nullptr);
  ExpectAllOf(*element, *read);

  // Gives a function that changes the XML text. It keeps the replacement pointer by value, as it
  // runs after rename has returned.
  const auto rename = [](const char16_t* to) {
    return [=](String* text) { ReplaceAll(text, u"MatchFields type=\"Fields\"", to); };
  };
  EXPECT_EQ(E_FAIL,
            ThroughXml(*element, u"9", read.Get(), nullptr, rename(u"MatchFields type=\"Field\"")));
  // The failed read must leave the element with its former content.
  ExpectAllOf(*element, *read);
  element->SetMatchFields(nullptr);
  // The target had match fields until now, so a text without them has to clear them and still be
  // read with success.
  EXPECT_EQ(S_OK, ThroughXml(*element, u"9", read.Get()));
  ComPtr<IFields> fields;
  EXPECT_EQ(E_UNEXPECTED, read->GetMatchFields(fields.Out()));
}

}  // namespace

}  // namespace Vrel
