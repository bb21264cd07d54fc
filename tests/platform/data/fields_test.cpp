/*
 * Checks fields, collections of fields, and the lists that hold several names in one text. A field
 * is tried by itself first, with its start values and the kind of value that goes with its type,
 * and then in collections that are searched by name and alias. A collection made with
 * NewFields(true) also answers to the part of a name behind the dot. The last test sends such a
 * collection through a clone and through a stream, then changes the copies to see that they share
 * nothing with the original.
 */
#include "platform/data/fields.h"

#include <gtest/gtest.h>

#include "platform/com/com_object.h"
#include "platform/core/create.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

namespace {

VARIANT_BOOL Flag(IField* field, HRESULT (IField::*get)(VARIANT_BOOL*)) {
  // 7 is neither VARIANT_TRUE (-1) nor VARIANT_FALSE (0), so a getter that returns S_OK without
  // writing its result is noticed.
  VARIANT_BOOL flag = 7;
  EXPECT_EQ((field->*get)(&flag), S_OK);
  return flag;
}

ComPtr<IFieldEdit> ShapeField(int32_t geometry_type) {
  return NewShapeField(u"Shape", geometry_type, nullptr);
}

TEST(Field, BeginsOpenForEverything) {
  ComPtr<IFieldEdit> field = CreateObject<IFieldEdit>(kFieldClass);
  // Both variables start with something else than the expected value, so the getters have to write
  // even an empty text and a 0.
  BString text(u"old");
  int32_t length = 9;
  EXPECT_EQ(field->GetAlias(text.Out()), S_OK);
  EXPECT_TRUE(text.IsEmpty());
  EXPECT_EQ(field->GetLength(&length), S_OK);
  EXPECT_EQ(length, 0);
  EXPECT_EQ(Flag(field.Get(), &IField::IsNullable), VARIANT_TRUE);
  EXPECT_EQ(Flag(field.Get(), &IField::IsEditable), VARIANT_TRUE);
  EXPECT_EQ(Flag(field.Get(), &IField::IsRequired), VARIANT_FALSE);
  EXPECT_EQ(field->PutType(kFieldIdentifier), S_OK);
  EXPECT_EQ(Flag(field.Get(), &IField::IsEditable), VARIANT_FALSE);
  // The types run from 0 to 10, so 11 is the first number that is refused.
  EXPECT_EQ(field->PutType(11), E_INVALIDARG);
  EXPECT_EQ(field->PutNullable(1), S_OK);  // any other value than 0 is true
  EXPECT_EQ(Flag(field.Get(), &IField::IsNullable), VARIANT_TRUE);
}

TEST(Field, TellsTheKindOfItsValues) {
  // The index is the type of the field: type 4 gives VT_BSTR, and type 9 has no kind of value at
  // all, VT_EMPTY.
  const uint16_t kinds[] = {VT_I2, VT_I4,      VT_R4,      VT_R8,    VT_BSTR, VT_DATE,
                            VT_I4, VT_UNKNOWN, VT_UNKNOWN, VT_EMPTY, VT_BSTR};
  for (int32_t type = 0; type <= 10; ++type) {
    uint16_t kind = 99;
    EXPECT_EQ(NewField(u"F", type)->GetVariantType(&kind), S_OK);
    EXPECT_EQ(kind, kinds[type]) << type;
  }
}

TEST(Fields, FindByNameAndAlias) {
  ComPtr<IFieldsEdit> fields = CreateObject<IFieldsEdit>(kFieldsClass);
  fields->AddField(NewField(u"ID", kFieldIdentifier).Get());
  ComPtr<IFieldEdit> name = NewField(u"T.Name", kFieldText, 40);
  name->PutAlias(u"Street");
  fields->AddField(name.Get());
  fields->AddField(NewField(u"id", kFieldInt32).Get());
  // No field is spelled "Id", so the first that differs in case alone is found, at 0. The same
  // spelling goes before an earlier place: "id" gives 2.
  EXPECT_EQ(FindField(fields.Get(), u"Id"), 0);
  EXPECT_EQ(FindField(fields.Get(), u"id"), 2);
  EXPECT_EQ(FindField(fields.Get(), u"t.name"), 1);
  EXPECT_EQ(FindField(fields.Get(), u"Name"), -1);  // a dot means something in joined names only
  int32_t at = 9;
  EXPECT_EQ(fields->FindFieldByAlias(u"STREET", &at), S_OK);
  EXPECT_EQ(at, 1);
  // A name that is not there is no error: the call succeeds and the index is -1.
  EXPECT_EQ(fields->FindField(u"Other", &at), S_OK);
  EXPECT_EQ(at, -1);

  // The field handed out is the collection's own.
  ComPtr<IField> live;
  ASSERT_EQ(fields->GetField(1, live.Out()), S_OK);
  live.As<IFieldEdit>()->PutName(u"Renamed");
  EXPECT_EQ(FindField(fields.Get(), u"renamed"), 1);
  EXPECT_EQ(fields->GetField(3, live.Out()), E_INVALIDARG);
  EXPECT_EQ(fields->AddField(nullptr), E_INVALIDARG);
}

TEST(Fields, OfAJoinAreFoundByTheBareColumnToo) {
  ComPtr<IFieldsEdit> fields = NewFields(true);
  for (const char16_t* name : {u"A.ID", u"B.Value", u"Value"}) {
    fields->AddField(NewField(name, kFieldInt32).Get());
  }
  EXPECT_EQ(FindField(fields.Get(), u"b.value"), 1);
  // No whole name is "id", so the part of "A.ID" behind the dot counts, again whatever the case.
  EXPECT_EQ(FindField(fields.Get(), u"id"), 0);
  EXPECT_EQ(FindField(fields.Get(), u"Value"), 2);  // the whole name first
  EXPECT_EQ(FindField(fields.Get(), u"Other"), -1);
  EXPECT_EQ(FindField(fields.Get(), u""), -1);
}

TEST(Fields, StandInLists) {
  const StringArray names = {u"Id",       u"",        u"Road, no.", u" outer ",
                             u"6\" pipe", u"\"Old\"", u"a,\"b\",c"};
  String list;
  // ListedName has to quote what would otherwise be lost in the list, such as the comma in "Road,
  // no." or the blanks around " outer ", so that ReadNameList gives back the same names.
  for (const String& name : names) list += (list.empty() ? u"" : u",") + ListedName(name);
  EXPECT_EQ(ReadNameList(list), names) << ToUtf8(list);
  EXPECT_EQ(ReadNameList(u""), StringArray());
  // Commas separate names even when nothing stands between them, so two commas make three names.
  // The empty list above is the exception and has no names.
  EXPECT_EQ(ReadNameList(u",,a"), (StringArray{u"", u"", u"a"}));
  EXPECT_EQ(ReadNameList(u" \"a,b\" ,c d"), (StringArray{u"a,b", u"c d"}));
  // Quotes that are not around a whole name.
  EXPECT_EQ(ReadNameList(u"\"T\".\"F\",\"a,b"), (StringArray{u"\"T\".\"F\"", u"\"a", u"b"}));
}

TEST(Fields, AreCopiedComparedAndSavedWithAllTheyHold) {
  ComPtr<IFieldsEdit> fields = NewFields(true);
  fields->AddField(ShapeField(IGeometry::kLine).Get());
  ComPtr<IFieldEdit> name = NewField(u"T.Name", kFieldText, 40);
  name->PutRequired(VARIANT_TRUE);
  name->PutPrecision(3);
  fields->AddField(name.Get());

  ComPtr<IUnknown> clone, loaded;
  ASSERT_EQ(fields.As<IClone>()->Clone(clone.Out()), S_OK);
  ComPtr<IStream> stream = NewMemoryStream();
  ASSERT_EQ(fields.As<IPersistStream>()->Save(stream.Get(), VARIANT_FALSE), S_OK);
  // Saving leaves the position behind the last byte, and Load would find nothing there.
  stream->Seek(0, IStream::kBegin, nullptr);
  loaded = CreateObject<IUnknown>(kFieldsClass);
  ASSERT_EQ(loaded.As<IPersistStream>()->Load(stream.Get()), S_OK);

  for (const ComPtr<IUnknown>& copy : {clone, loaded}) {
    EXPECT_TRUE(SameContent(copy.Get(), fields.Get()));
    ComPtr<IFields> copied = copy.As<IFields>();
    // This finds "T.Name" by its bare column, so the copy has also kept that it belongs to a join.
    EXPECT_EQ(FindField(copied.Get(), u"Name"), 1);
    ComPtr<IField> shape;
    ComPtr<IGeometryDefinition> definition;
    ASSERT_EQ(copied->GetField(0, shape.Out()), S_OK);
    ASSERT_EQ(shape->GetGeometryDefinition(definition.Out()), S_OK);
    definition->SetGeometryType(IGeometry::kPoint);
    EXPECT_FALSE(SameContent(copy.Get(), fields.Get()));
    // The line type is put back so that the next difference comes from the changed second field
    // alone.
    definition->SetGeometryType(IGeometry::kLine);
    ASSERT_EQ(copied->GetField(1, shape.Out()), S_OK);
    shape.As<IFieldEdit>()->PutRequired(VARIANT_FALSE);
    EXPECT_FALSE(SameContent(copy.Get(), fields.Get()));
  }
}

}  // namespace

}  // namespace Vrel
