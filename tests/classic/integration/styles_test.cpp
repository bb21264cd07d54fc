// Styles of classic locators, with the real library and engine behind them.
#include <gmock/gmock.h>

#include "class_for_test.h"
#include "classic/engine/local_locator_lib.h"
#include "classic/integration/address_locator_style.h"
#include "classic/integration/generic_locator_style.h"
#include "classic_streets.h"
#include "interfaces/styles/reference_data_field.h"
#include "interfaces/styles/reference_data_table.h"
#include "module/values/field_names.h"
#include "platform/data/store_fixture.h"

namespace Vrel {

namespace {

// A property that is absent gives "(none)", which keeps it apart from one that holds an empty
// text.
std::string Text(IPropertySet* set, const char16_t* name) {
  Variant value;
  return set->GetProperty(name, value.Out()) == S_OK ? ToUtf8(ToText(value)) : "(none)";
}

class AddressLocatorStyleTest : public StoreTest {
 protected:
  // The style gets its properties but no reference table, so each test starts from an incomplete
  // style. libraries_ is declared before style_ and therefore outlives it.
  AddressLocatorStyleTest() {
    const ComPtr<IPropertySet> properties = ClassicProperties();
    properties->SetProperty(u"EmbedGeocodingRules", Variant(u"True"));
    EXPECT_EQ(S_OK, style_->SetProperties(properties.Get()));
  }
  static StringArray Names(const ComPtr<IFields>& fields) {
    const StringArray names = ListFieldNames(fields.Get());
    return names;
  }

  ClassForTest<LocalLocatorLib, kLocalLocatorLibClass> libraries_;
  const ComPtr<AddressLocatorStyle> style_ = MakeObject<AddressLocatorStyle>();
};

TEST_F(AddressLocatorStyleTest, TakesAddressesApartWithoutReferenceData) {
  ComPtr<IPropertySet> held, before, parts;
  style_->GetProperties(held.Out());
  // The set that GetProperties returned shows later changes of the style, so the state before has
  // to be copied.
  ASSERT_EQ(S_OK, CopyPropertySet(held.Get(), before.Out()));
  ASSERT_EQ(S_OK, style_->StandardizeAddress(u"12 1/2 N. Elm Ave Apt 4", parts.Out()));
  std::string all;
  for (const char16_t* part : {u"House", u"PreDir", u"StreetName", u"StreetType", u"Addr_type"}) {
    all += Text(parts.Get(), part) + "/";
  }
  // The fraction stays with the house number, the N loses its period, and the words come back in
  // capitals.
  EXPECT_EQ("12 1/2/N/ELM/AVE/A/", all);
  ComPtr<IFields> fields;
  EXPECT_EQ(S_OK, style_->GetStandardizationFields(fields.Out()));
  EXPECT_THAT(Names(fields), testing::IsSupersetOf({u"House", u"StreetName", u"Zone"}));
  EXPECT_EQ(S_OK, style_->GetOutputFields(fields.Out()));
  EXPECT_THAT(Names(fields), testing::IsSupersetOf({u"Shape", u"Status", u"Score"}));
  EXPECT_EQ(S_OK, style_->GetAddressFields(fields.Out()));
  // The address fields must be exactly these two in this order, while the lists above may hold
  // more.
  EXPECT_THAT(Names(fields), testing::ElementsAre(u"Street", u"Zone"));

  // The only trace is an empty class of the query.
  before->SetProperty(u"Query.CLSID", Variant());
  VARIANT_BOOL is_equal = VARIANT_FALSE;
  EXPECT_EQ(S_OK, before->IsEqual(held.Get(), &is_equal));
  EXPECT_TRUE(is_equal);
}

TEST_F(AddressLocatorStyleTest, TakesTablesApart) {
  const ComPtr<IWorkspace> workspace = Open();
  const auto make = [&](const char16_t* name, std::initializer_list<FieldRow> columns) {
    ComPtr<ITable> table;
    EXPECT_EQ(S_OK, workspace.As<ITableStore>()->CreateTable(
                        name, MakeFields(columns).Get(), nullptr, nullptr, nullptr, table.Out()));
    return table;
  };
  const auto input = make(
      u"Input", {{u"ID", kFieldIdentifier}, {u"Number", kFieldInt32}, {u"Road", kFieldText, 40}});
  // The road stands beside the parts made from it, so the same output shows both the parsed and
  // the copied text.
  const auto output = make(u"Output", {{u"ID", kFieldIdentifier},
                                       {u"StreetName", kFieldText, 40},
                                       {u"House", kFieldText, 40},
                                       {u"Road", kFieldText, 40}});
  ComPtr<ICursor> cursor;
  input->OpenInsertCursor(VARIANT_TRUE, cursor.Out());
  Insert(cursor.Get(), input.Get(), {12, u"N Elm Ave"}, 1);
  Insert(cursor.Get(), input.Get(), {7, u"Oak St"}, 1);
  // A null and a zero both count as no house number. In "5th St" the leading digit belongs to the
  // name and must not be taken for one.
  Insert(cursor.Get(), input.Get(), {Variant::Null(), u"Fir St"}, 1);
  Insert(cursor.Get(), input.Get(), {0, u"5th St"}, 1);  // no number
  cursor->Flush();
  // Copied columns go over unchanged: the street becomes "ELM" while Road keeps "N Elm Ave".
  const auto copies = NewPropertySet();
  copies->SetProperty(u"Road", Variant(u"Road"));
  ASSERT_EQ(S_OK, style_->StandardizeTable(input.Get(), u"Number,Road", nullptr, output.Get(),
                                           u"StreetName,House", copies.Get(), nullptr));
  // Column 1 of the output is StreetName and column 2 is House, the order in which
  // StandardizeTable is given them.
  EXPECT_EQ((StringArray{u"ELM", u"OAK", u"FIR", u"5TH"}), ReadColumn(output.Get(), 1));
  EXPECT_EQ((StringArray{u"12", u"7", u"", u""}), ReadColumn(output.Get(), 2));
  EXPECT_EQ((StringArray{u"N Elm Ave", u"Oak St", u"Fir St", u"5th St"}),
            ReadColumn(output.Get(), 3));
}

TEST_F(AddressLocatorStyleTest, CopiesKeepTheChoiceOfTheHost) {
  const auto streets = CreateClassicStreets(folder_ / u"streets.gpkg");
  // Asks the style anew each time, so that a description reflects its present state and not a
  // table kept from before.
  const auto first_table = [](IUnknown* style) {
    ComPtr<IEnumReferenceDataTable> tables;
    ComPtr<IReferenceDataTable> table;
    EXPECT_EQ(S_OK, QueryFor<IReferenceDataTables>(style)->GetTables(tables.Out()));
    tables->Reset();
    tables->Next(table.Out());
    return table;
  };
  // The chosen fields, with a "+" where the style knows several names.
  const auto describe = [&](IUnknown* style) {
    VARIANT_BOOL is_complete = VARIANT_FALSE;
    QueryFor<IReferenceDataTables>(style)->AreTablesComplete(&is_complete);
    ComPtr<IEnumReferenceDataField> fields;
    std::string text = is_complete ? "complete" : "incomplete";
    first_table(style)->Fields(fields.Out());
    fields->Reset();
    for (ComPtr<IReferenceDataField> field; fields->Next(field.Out()) == S_OK;) {
      BString name;
      Variant preferred;
      field->FieldName(name.Out());
      field.As<IReferenceDataFieldEdit>()->PreferredNames(preferred.Out());
      // Several preferred names come as an array and a single one as a plain value, which the
      // array bit of the kind tells apart.
      text += " " + ToUtf8(name) + (preferred.Kind() & VT_ARRAY ? "+" : "");
    }
    return text;
  };
  EXPECT_THAT(describe(style_->Identity()), testing::StartsWith("incomplete"));
  // Choosing the data set is all it takes here to make the tables complete. This choice is what
  // the copies must carry along.
  ASSERT_EQ(
      S_OK,
      first_table(style_->Identity()).As<IReferenceDataTableEdit>()->SetDataset(streets.Get()));
  const std::string chosen = describe(style_->Identity());
  EXPECT_THAT(chosen, testing::AllOf(testing::StartsWith("complete"), testing::HasSubstr("NAME+")));
  ComPtr<IUnknown> clone;
  ASSERT_EQ(S_OK, style_->Clone(clone.Out()));
  EXPECT_EQ(chosen, describe(clone.Get()));
  // The clone has to be a style in its own right and not just a holder of the properties.
  EXPECT_TRUE(clone.As<ILocatorStyle>());

  const auto other = MakeObject<AddressLocatorStyle>();
  // The source is the clone, so the choice has now passed through two copies and must still equal
  // that of the first style.
  EXPECT_EQ(S_OK, other->Assign(clone.Get()));
  EXPECT_EQ(chosen, describe(other->Identity()));
  VARIANT_BOOL is_equal = VARIANT_FALSE;
  EXPECT_EQ(S_OK, other->IsEqual(style_->Identity(), &is_equal));
  EXPECT_TRUE(is_equal);
  const auto plain = MakeObject<GenericLocatorStyle>();
  // A style of another class is refused both as a source and for comparison. The latter is an
  // error and not merely "not equal".
  EXPECT_EQ(E_INVALIDARG, other->Assign(plain->Identity()));
  EXPECT_EQ(E_INVALIDARG, other->IsEqual(plain->Identity(), &is_equal));
}

TEST(GenericLocatorStyle, IsItsProperties) {
  const auto style = MakeObject<GenericLocatorStyle>();
  // The style itself answers as a property set, and what is written through this pointer is its
  // own content. The pointer stays good when SetProperties or Assign replaces the values.
  const auto set = QueryFor<IPropertySet>(style->Identity());
  ASSERT_TRUE(set);
  // The generic style takes no addresses, and must not claim to by offering this interface.
  EXPECT_FALSE(QueryFor<IAddressInputs>(style->Identity()));
  set->SetProperty(u"A", Variant(u"1"));
  ComPtr<IUnknown> clone;
  ComPtr<IPropertySet> copied;
  // The clone is made while A is "1". It keeps that value through the changes below, and Assign
  // brings it back at the end.
  ASSERT_EQ(S_OK, style->Clone(clone.Out()));
  clone.As<ILocatorImpl>()->GetProperties(copied.Out());
  EXPECT_EQ("1", Text(copied.Get(), u"A"));

  // What a style takes is a copy.
  const auto given = NewPropertySet();
  given->SetProperty(u"A", Variant(u"2"));
  ASSERT_EQ(S_OK, style->SetProperties(given.Get()));
  given->SetProperty(u"A", Variant(u"3"));
  EXPECT_EQ("2", Text(set.Get(), u"A"));
  // A bare property set is not a style, even though this style offers the same interface.
  EXPECT_EQ(E_INVALIDARG, style->Assign(NewPropertySet().Get()));
  EXPECT_EQ(S_OK, style->Assign(clone.Get()));
  EXPECT_EQ("1", Text(set.Get(), u"A"));
}

}  // namespace

}  // namespace Vrel
