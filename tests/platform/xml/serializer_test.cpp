/*
 * Writes objects as XML, reads them back and checks that the content is the same, and that texts
 * which cannot be read give the expected result and no object. The round trips go through
 * ThroughAFile, where the XML is placed in a larger document and saved to disk, so escaping has to
 * survive the parser and the file as well as the serializer. A class defined here for one test
 * shows that neither reading nor writing accepts it. The last test works one level lower and looks
 * up members of a single element by name.
 */
#include "class_for_test.h"
#include "platform/com/value_object.h"
#include "platform/core/create.h"
#include "platform/data/arrays.h"
#include "platform/data/property_set.h"
#include "platform/data/store_fixture.h"
#include "platform/xml/documents.h"
#include "platform/xml/xml_serializer.h"

namespace Vrel {

namespace {

ComPtr<IObjectXmlSerializer> NewSerializer() {
  return CreateObject<IObjectXmlSerializer>(kObjectXmlSerializerClass);
}

// The array is put straight into the VARIANT that the Variant holds, type and pointer together. An
// empty list still gives an array, one without elements, which is a different value from an empty
// Variant.
Variant TextArray(std::initializer_list<const char16_t*> texts) {
  Variant array;
  VARIANT* value = array.Out();
  value->vt = VT_ARRAY | VT_BSTR;
  value->parray = SafeArrayCreateVector(VT_BSTR, static_cast<uint32_t>(texts.size()));
  uint32_t i = 0;
  for (const char16_t* text : texts) SafeArrayPutElement(value->parray, i++, Variant(text));
  return array;
}

// Written, put into a document that is saved, loaded from there, and read.
ComPtr<IUnknown> ThroughAFile(IUnknown* object) {
  TempFolder folder;
  BString text, found;
  EXPECT_EQ(S_OK, NewSerializer()->WriteObject(object, text.Out()));
  const Document written = FromText(text.c_str()), file = FromText(u"<Cache><a/></Cache>");
  Node content;
  written->firstChild(content.Out());
  EXPECT_EQ(S_OK, Find(file.Get(), u"Cache/a")->insertBefore(content.Get(), nullptr));
  EXPECT_EQ(S_OK, file->save((folder / u"a.xml").c_str()));
  // Taken from the saved file and not from `file`, which is still in memory; otherwise the disk
  // would have no part in the comparison.
  Find(FromFile(folder / u"a.xml").Get(), u"Cache/a/*")->getXml(found.Out());
  ComPtr<IUnknown> read;
  // A second serializer, so reading can use nothing that the first one may have kept from writing.
  EXPECT_EQ(S_OK, NewSerializer()->ReadObject(found.c_str(), nullptr, nullptr, read.Out()));
  return read;
}

TEST(ObjectXmlSerializer, GivesBackEveryValueUnitByUnit) {
  const auto point = MakePoint(8.5, 47.25);
  const ComPtr<ISpatialReference> reference = MakeSpatialReference(kWgs84Text);
  point->SetSpatialReference(reference.Get());
  const auto nested = NewPropertySet(), set = NewPropertySet();
  nested->SetProperty(u"Fields", Variant(MakeFields({{u"City", kFieldText, 40}})));
  // `nested` is used twice, in this list and as a value of its own, so the set with all values
  // holds the same object in two places.
  const ComPtr<IArray> list = NewArray();
  list->Add(nested.Get());
  VARIANT date;
  VariantInit(&date);
  date.vt = VT_DATE;
  // The fraction comes to about 10666.67 seconds, so a time rounded to whole seconds would be a
  // different value.
  date.dblVal = 45000.123456789;
  // Values that are easily lost on the way. XML 1.0 has no place for \x01, a lone surrogate or
  // U+FFFF, and a parser turns \r\n into \n; the text \000D only looks like an escape and must
  // stay as it is. -9007199254740993 is -(2^53 + 1), which a double cannot hold, and ~0 does not
  // fit into a signed integer. An array without texts, an empty Variant, a null and a null object
  // are four different things.
  const std::pair<const char16_t*, Variant> values[] = {
      {u"empty text", Variant(u"")},
      {u"blank", Variant(u" ")},
      {u"line end", Variant(u"\n")},
      {u"markup", Variant(u" <&]]>\r\n\x01 \\000D \xD800 \xD83D\xDE00 \xFFFF ")},
      {u"a name \r with \x02 odd & units\n", Variant(1)},
      {u"real", Variant(0.1)},
      {u"float", Variant(0.1f)},
      {u"endless", Variant(-std::numeric_limits<double>::infinity())},
      {u"flag", Variant(true)},
      {u"whole", Variant(int64_t{-9007199254740993})},
      {u"unsigned", Variant(~uint64_t{0})},
      {u"date", Variant(date)},
      {u"nothing", Variant()},
      {u"null", Variant::Null()},
      {u"no texts", TextArray({})},
      {u"one text", TextArray({u"\r"})},
      {u"two texts", TextArray({u"a", u""})},
      {u"set", Variant(nested)},
      {u"list", Variant(list)},
      {u"place", Variant(point)},
      {u"no object", Variant(static_cast<IUnknown*>(nullptr))},
  };
  // Each value travels alone first, so a failure names it; the set with all of them follows after
  // the loop.
  for (const auto& [name, value] : values) {
    const ComPtr<IPropertySet> one = NewPropertySet();
    one->SetProperty(name, value);
    set->SetProperty(name, value);
    EXPECT_TRUE(SameContent(one.Get(), ThroughAFile(one.Get()).Get())) << ToUtf8(name);
  }
  EXPECT_TRUE(SameContent(set.Get(), ThroughAFile(set.Get()).Get()));
}

TEST(ObjectXmlSerializer, GivesBackFieldsAndTheirCollections) {
  const ComPtr<IFields> fields = MakeFields(
      {{u"Id", kFieldIdentifier}, {u"Name", kFieldText, 40}, {u"Shape", kFieldGeometry}});
  EXPECT_TRUE(SameContent(fields.Get(), ThroughAFile(fields.Get()).Get()));
  for (int32_t i = 0; i < 3; ++i) {
    ComPtr<IField> field;
    fields->GetField(i, field.Out());
    const ComPtr<IUnknown> read = ThroughAFile(field.Get());
    EXPECT_TRUE(SameContent(field.Get(), read.Get()));
    // Guards the comparison itself: it has to tell a single field from the collection, or the
    // expectations above would prove nothing.
    EXPECT_FALSE(SameContent(fields.Get(), read.Get()));
  }
}

TEST(ObjectXmlSerializer, RefusesWhatItCannotRead) {
  struct Case {
    const char16_t* xml;
    HRESULT result;
  };
  // Only the second row succeeds, and even there the object is null. The others fail because
  // something is absent or does not fit its place, such as a property without a value, a kind that
  // is no number, or a collection where a single field belongs.
  const Case cases[] = {
      {u"", E_FAIL},
      {u"<Unknown/>", S_OK},  // null
      {u"<PropertySet><Property name='a'/></PropertySet>", E_FAIL},
      {u"<PropertySet><Property name='a'><Value kind='x'/></Property></PropertySet>", E_FAIL},
      {u"<PropertySet><Property name='a'><Value kind='8205'><Item kind='3'>1</Item></Value>"
       u"</Property></PropertySet>",
       E_FAIL},
      {u"<PropertySet><Property name='a'><Value kind='13'><Object type='Stream'>AAA</Object>"
       u"</Value></Property></PropertySet>",
       E_FAIL},
      {u"<PropertySet><Property name='a'><Value kind='8' escaped='true'>\\00</Value></Property>"
       u"</PropertySet>",
       E_FAIL},
      {u"<Fields><Items type='ArrayOfField'><Field type='Fields'/></Items></Fields>", E_FAIL},
  };
  for (const Case& each : cases) {
    ComPtr<IUnknown> read;
    EXPECT_EQ(each.result, NewSerializer()->ReadObject(each.xml, nullptr, nullptr, read.Out()))
        << ToUtf8(each.xml);
    EXPECT_FALSE(read);
  }
}

// Counts its constructions in `made`, which is how the test notices that a document brought an
// instance to life. The counter is static and never set back.
class ClassOfTheHost final : public ValueObject<ClassOfTheHost, IClassIdentifier> {
 public:
  static constexpr GUID kClass = Uuid("11111111-1111-1111-1111-111111111111");
  static inline int made = 0;
  ClassOfTheHost() { ++made; }
  HRESULT Put(const GUID&) override { return S_OK; }
  HRESULT Get(GUID*) override { return S_OK; }
  void CopyFrom(const ClassOfTheHost&) {}
  bool Equals(const ClassOfTheHost&) const { return true; }
  void SaveContent(IStream*) const {}
  void LoadContent(IStream*) {}
};

// Whoever wrote the document would choose what reads his bytes.
TEST(ObjectXmlSerializer, KnowsNoClassesOfTheHost) {
  const ClassForTest<ClassOfTheHost, ClassOfTheHost::kClass> known;
  for (const char16_t* document :
       {u"<Stream>ERERERERERERERERERERERER</Stream>",
        u"<Stream>YWArjwCr0hGH9AAA+HUXIAEAAAARERERERERERERERERERER</Stream>"}) {  // in an array
    ComPtr<IUnknown> read;
    EXPECT_TRUE(Failed(NewSerializer()->ReadObject(document, nullptr, nullptr, read.Out())));
  }
  // Has to stand before the MakeObject below, whose constructor call raises the counter.
  EXPECT_EQ(0, ClassOfTheHost::made);
  // Nor is a document written that could not be read.
  BString text;
  EXPECT_TRUE(
      Failed(NewSerializer()->WriteObject(MakeObject<ClassOfTheHost>()->Identity(), text.Out())));
}

TEST(XmlSerializer, FindsMembersByNameInAnyOrder) {
  const Document document = FromText(
      u"<DEAddressLocator version='8'><Flag>true</Flag><Text>a</Text>"
      u"<Fields type='Fields'/></DEAddressLocator>");
  XmlSerializer members(Top(document).Get());
  String text;
  bool flag = false;
  ComPtr<IUnknown> object;
  EXPECT_EQ(8, members.GetVersion());
  // Text is asked for before Flag, although Flag comes first in the document.
  EXPECT_EQ(S_OK, members.ReadText(u"Text", &text));
  EXPECT_EQ(u"a", text);
  EXPECT_EQ(S_OK, members.ReadFlag(u"Flag", &flag));
  EXPECT_TRUE(flag);
  // A missing member is S_FALSE, not an error. One that is there but has another type than the
  // caller asks for is E_FAIL, and that refusal does not use it up: the last call still reads it.
  EXPECT_EQ(S_FALSE, members.ReadText(u"Missing", &text));
  EXPECT_EQ(S_FALSE, members.ReadObject(u"Missing", u"Fields", object.Out()));
  EXPECT_EQ(E_FAIL, members.ReadObject(u"Fields", u"Field", object.Out()));
  EXPECT_EQ(S_OK, members.ReadObject(u"Fields", u"Fields", object.Out()));
}

}  // namespace

}  // namespace Vrel
