/*
 * Tests two class extensions that keep a table of codes in step with a table of streets. One fills
 * fixed Soundex columns that are named in its properties, the other computes columns from
 * expressions. RelatedTables plays the host: Extend replaces the extension while the tables and
 * their rows stay, so one test can go through several settings. After each refusal the stored
 * codes or the number of rows must be as before.
 */
#include "classic/integration/geocoding_index.h"
#include "classic/integration/related_tables.h"
#include "classic/integration/soundex_table.h"
#include "street_definition.h"
#include "temp_folder.h"

namespace Vrel {
namespace {

class IndexTablesTest : public testing::Test {
 protected:
  // A constructor cannot use ASSERT, which returns from the function, so a failure here is noted
  // and the test goes on. folder_ is built by then, since members come before the body.
  IndexTablesTest() { EXPECT_EQ(S_OK, CreateWorkspaceFile((folder_ / u"town.gpkg").c_str())); }

  ComPtr<ITable> NewTable(const char16_t* name, std::initializer_list<const char16_t*> columns) {
    const ComPtr<IFieldsEdit> fields = NewFields();
    fields->AddField(NewField(u"OBJECTID", kFieldIdentifier).Get());
    for (const char16_t* column : columns) fields->AddField(NewField(column, kFieldText, 40).Get());
    ComPtr<ITable> table;
    EXPECT_EQ(S_OK, OpenStreetFile(folder_ / u"town.gpkg")
                        ->CreateTable(name, fields.Get(), nullptr, nullptr, nullptr, table.Out()));
    return table;
  }
  static ComPtr<IPropertySet> Properties(
      std::initializer_list<std::pair<const char16_t*, const char16_t*>> texts) {
    auto set = NewPropertySet();
    for (const auto& [name, text] : texts) set->SetProperty(name, Variant(text));
    return set;
  }

  TempFolder folder_;
};

TEST_F(IndexTablesTest, CodesFollowTheirStreets) {
  const auto streets = NewTable(u"Streets", {u"Name", u"ZipL", u"ZipR"});
  RelatedTables<GeocodingIndexObject> host(NewTable(u"Codes", {u"Code", u"CodeL", u"CodeR"}),
                                           streets);
  const ComPtr<IPropertySet> settings = Properties({{u"StreetNameFieldName", u"Name"},
                                                    {u"SoundexFieldName", u"Code"},
                                                    {u"LeftZoneFieldName", u"ZipL"},
                                                    {u"RightZoneFieldName", u"ZipR"},
                                                    {u"LeftZoneSoundexFieldName", u"CodeL"}});
  ASSERT_EQ(S_OK, host.Extend<GeocodingIndexClassExtension>(settings.Get()));
  host.Add({{u"Name", u"Robert"}, {u"ZipL", u"Main"}});
  // R stays, b gives 1, r gives 6 and t gives 3, while the vowels are passed over.
  EXPECT_EQ("R163", host.StoredText(u"Code"));
  EXPECT_EQ("", host.StoredText(u"CodeL"));  // only both sides together

  settings->SetProperty(u"RightZoneSoundexFieldName", Variant(u"CodeR"));
  ASSERT_EQ(S_OK, host.Extend<GeocodingIndexClassExtension>(settings.Get()));
  const ComPtr<IRow> street =
      host.Add({{u"Name", u"Main"}, {u"ZipL", u"Main"}, {u"ZipR", Variant::Null()}});
  // Codes of zones have five characters and those of names four: M, then 5 for the n, then zeros.
  EXPECT_EQ("M5000", host.StoredText(u"CodeL"));
  // A null zone gives a null code, not one made of zeros.
  EXPECT_EQ(VT_NULL, host.Stored(u"CodeR").Kind());
  EXPECT_EQ(S_OK, host.Change(street, u"Name", u"Pfister"));
  // The f has the same digit as the P before it and is dropped. Then s, t and r give 2, 3 and 6.
  EXPECT_EQ("P236", host.StoredText(u"Code"));
  EXPECT_EQ(2, host.Count());

  // A field that is not there stores nothing, and says so.
  settings->SetProperty(u"StreetNameFieldName", Variant(u"Nomen"));
  ASSERT_EQ(S_OK, host.Extend<GeocodingIndexClassExtension>(settings.Get()));
  EXPECT_EQ(kRelatedFieldMissing, host.Change(street, u"Name", u"Lee"));
  EXPECT_EQ("P236", host.StoredText(u"Code"));
  // A street that gives no code must not be related either, so the number of pairs is taken before
  // the attempt.
  const size_t related = host.relationship->pairs.size();
  host.Add({{u"Name", u"Lee"}}, kRelatedFieldMissing);
  EXPECT_EQ(related, host.relationship->pairs.size()) << "to a row that is not there";
  EXPECT_EQ(2, host.Count());

  // A missing column of the code table is noticed by Extend itself, a missing column of the
  // streets only when a row comes. The refused extension is installed all the same and answers
  // with E_UNEXPECTED.
  settings->SetProperty(u"SoundexFieldName", Variant(u"Gone"));
  EXPECT_EQ(kRelatedFieldMissing, host.Extend<GeocodingIndexClassExtension>(settings.Get()));
  host.Add({{u"Name", u"Lee"}}, E_UNEXPECTED);  // and no empty row
  EXPECT_EQ(2, host.Count());
  EXPECT_EQ(E_INVALIDARG,
            host.Extend<GeocodingIndexClassExtension>(Properties({{u"x", u"y"}}).Get()));
}

TEST_F(IndexTablesTest, ComputedColumnsTakeValuesAsTheyAre) {
  const auto streets = NewTable(u"Streets", {u"STREET"});
  const auto codes = NewTable(u"Codes", {u"SOUNDEX", u"PLAIN"});
  RelatedTables<GeocodingIndexObject> host(codes, streets);
  // The names resolve in two steps: the column Code of Idx1 leads through RD.Val.Idx1.Code to
  // SOUNDEX, and $Table1.Name through RD.Val.Table1.Name to STREET.
  const ComPtr<IPropertySet> settings = Properties({{u"RD.Func", u"Soundex,lib,Soundex,\"Sound\""},
                                                    {u"RD.IdxTable", u"Idx1,\"Index table\""},
                                                    {u"RD.Val.Idx1.Code", u"SOUNDEX"},
                                                    {u"RD.Val.Idx1.Plain", u"PLAIN"},
                                                    {u"RD.Val.Table1.Name", u"STREET"}});
  settings->SetProperty(
      u"RD.Idx1.IdxColumn",
      StringArrayToSafeArray({u"Code,x,y,@Soundex($Table1.Name)", u"Plain,x,y,$Table1.Name"}));
  ASSERT_EQ(S_OK, host.Extend<SoundexTableClassExtension>(settings.Get()));
  const ComPtr<IRow> street = host.Add({{u"STREET", u"Main (Old) \"St\""}});
  // The code goes on past the bracket: n gives 5, and l and d of "Old" give 4 and 3. Had the value
  // ended at the bracket, it would be M500.
  EXPECT_EQ("M543", host.StoredText(u"SOUNDEX"));

  // The derived row comes from the host.
  auto change = [&](const Variant& name) {
    // Other than Change of the host, this calls the extension directly and hands it the code row
    // of the first pair. It asks for the extension at each call, so it reaches the one installed
    // last.
    street->SetValue(FindField(streets.Get(), u"STREET"), name);
    return host.extension().As<IRelatedObjectClassEvents2>()->OnRelatedObjectChanged(
        host.relationship.Get(), street.Get(), host.relationship->pairs[0].second.Get());
  };
  EXPECT_EQ(S_OK, change(u"@Rm(x)"));
  // A value that looks like a call is stored as it is and not evaluated.
  EXPECT_EQ("@Rm(x)", host.StoredText(u"PLAIN"));
  EXPECT_EQ(S_OK, change(Variant::Null()));
  EXPECT_EQ("0000", host.StoredText(u"SOUNDEX"));

  settings->SetProperty(u"RD.Idx1.IdxColumn", Variant(u"Code,x,y,@Rm($Table1.Name)"));
  ASSERT_EQ(S_OK, host.Extend<SoundexTableClassExtension>(settings.Get()));
  // Extend accepts the unknown function, and only computing the column fails. The code stored
  // before remains.
  EXPECT_EQ(static_cast<HRESULT>(LE_NOT_POSSIBLE), change(u"Lee"));
  EXPECT_EQ("0000", host.StoredText(u"SOUNDEX"));

  // This definition has three parts where the others have four, so it is refused at once.
  settings->SetProperty(u"RD.Idx1.IdxColumn", Variant(u"Code,x,@Soundex($Table1.Name)"));
  EXPECT_EQ(E_INVALIDARG, host.Extend<SoundexTableClassExtension>(settings.Get()));
  EXPECT_EQ(E_UNEXPECTED, change(u"Lee"));
  EXPECT_EQ("0000", host.StoredText(u"SOUNDEX"));
  // The faulty column is still set, yet the result is that of the function. So functions are
  // judged before columns.
  settings->SetProperty(u"RD.Func", Variant(u"Rm,lib,Rm,\"\""));
  EXPECT_EQ(static_cast<HRESULT>(LE_NOT_POSSIBLE),
            host.Extend<SoundexTableClassExtension>(settings.Get()));
}

}  // namespace
}  // namespace Vrel
