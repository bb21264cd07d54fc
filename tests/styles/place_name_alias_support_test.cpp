/*
 * Checks the lookup that replaces a place name in an address request by the address stored for it
 * in a table. SetUp fills a small table and hands aliases_ an XML description of it; the rows are
 * read later, by the first lookup or by EnsureAliasTableLoaded(). LookUp() builds a request from
 * plain values and prints the result and the fields as one string. The other tests change the
 * table or the settings behind the object's back to see when it loads again, when it remembers a
 * failure and what it writes to a definition.
 */
#include "styles/place_name_alias_support.h"

#include <gmock/gmock.h>

#include <latch>
#include <thread>

#include "module/diag/locator_log.h"
#include "module/diag/recording_logger.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "platform/data/property_set.h"
#include "platform/data/store_fixture.h"
#include "platform/xml/documents.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

// A table Landmarks of aliases with their address, city and code.
class PlaceNameAliasTest : public StoreTest {
 protected:
  using Row = std::initializer_list<Variant>;

  // The rows cover the hard cases: two aliases that differ only in case, an empty alias and an
  // alias whose city is null.
  void SetUp() override {
    StoreTest::SetUp();
    workspace_ = Open();
    Fill(u"Landmarks", {{u"City Hall", u"1 Market Sq", u"Oldford", 12},
                        {u"CITY HALL", u"7 Main St", u"Newford", 13},
                        {u"", u"9 Nowhere", u"Oldford", 14},
                        {u"Old Mill", u"3 Brook Ln", Variant::Null(), 15}});
    aliases_.ReadAliasTable(Description(u"Landmarks").Get(), u"");
  }
  // Each row gives ALIAS, ADDRESS, CITY and CODE in this order. A failed ASSERT leaves only this
  // function, so the calling test goes on.
  void Fill(const char16_t* name, std::initializer_list<Row> rows) {
    ComPtr<ITable> table;
    ComPtr<ICursor> cursor;
    const ComPtr<IFields> fields = MakeFields({{u"Id", kFieldIdentifier},
                                               {u"ALIAS", kFieldText, 40},
                                               {u"ADDRESS", kFieldText, 40},
                                               {u"CITY", kFieldText, 40},
                                               {u"CODE", kFieldInt32}});
    ASSERT_EQ(workspace_.As<ITableStore>()->CreateTable(name, fields.Get(), nullptr, nullptr,
                                                        nullptr, table.Out()),
              S_OK);
    ASSERT_EQ(table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()), S_OK);
    for (const Row& row : rows) ASSERT_EQ(Insert(cursor.Get(), table.Get(), row, 1), S_OK);
    ASSERT_EQ(cursor->Flush(), S_OK);
  }
  // The address fields pair with the request's fields by position: ADDRESS with Street, City with
  // City, CODE with Zone. The fourth, "none", has no column in the table. The defaults "alias" and
  // "City" differ in case from the columns ALIAS and CITY, so the tests also rely on names being
  // matched without regard to case.
  Node Description(const String& table, const String& alias = u"alias",
                   const String& fields =
                       u"<field>ADDRESS</field><field>City</field><field>CODE"
                       u"</field><field>none</field>") {
    const String text =
        u"<locator><placename_alias_table><workspace_properties><factory_progid>"
        u"vrelTassvirn.FileWorkspaceFactory.1</factory_progid><path>" +
        folder_ / kFile + u"</path></workspace_properties><table>" + table +
        u"</table><alias_field><preferred_name>PLACE</preferred_name><field_name>" + alias +
        u"</field_name></alias_field><address_fields>" + fields +
        u"</address_fields></placename_alias_table></locator>";
    return Top(FromText(text.c_str()));
  }

  // Looks a request up and gives its values behind the result: "S_OK: a|b".
  std::string LookUp(const char16_t* place, std::initializer_list<const char16_t*> values) {
    static constexpr const char16_t* kNames[] = {u"Street", u"City", u"Zone", u"More", u"Most"};
    const ComPtr<IFieldsEdit> fields = NewFields();
    const ComPtr<IPropertySet> request = NewPropertySet();
    size_t count = 0;
    // A null value adds the field but sets no property, while an empty string sets an empty one.
    // The tests need both kinds of missing value.
    for (const char16_t* value : values) {
      const ComPtr<IFieldEdit> field = NewField(kNames[count++], kFieldText);
      // The codes have a caption without text: it is no name.
      field->PutAlias(count == 3 ? u"" : (u"Other" + String(kNames[count - 1])).c_str());
      fields->AddField(field.Get());
      if (value) request->SetProperty(kNames[count - 1], Variant(value));
    }
    // Starts as the caller's own set. A hit must put another set here and a miss must leave the
    // pointer as it is, which the check below tests in both directions.
    ComPtr<IPropertySet> found = request;
    const HRESULT hr = aliases_.FindAliases(place, fields.Get(), &found);
    EXPECT_EQ(hr != S_OK, found == request) << "the host may ask the next address with its request";
    std::string result = hr == S_OK ? "found" : hr == E_FAIL ? "none" : "error";
    for (size_t i = 0; i < count; ++i) {
      String value;
      // A property that is absent prints as "-", one that is empty prints as nothing.
      GetPropertyAsString(found.Get(), kNames[i], &value, u"-");
      result += (i ? "|" : ": ") + ToUtf8(value);
    }
    return result;
  }

  ComPtr<IWorkspace> workspace_;
  LE::PlaceNameAliasSupport aliases_;
};

TEST_F(PlaceNameAliasTest, PutTheirAddressIntoTheRequest) {
  // Without a place, the first request value is the alias and the others choose among its rows: "
  // city hall " fits rows 12 and 13, "newford" leaves 13, and the answer has the table's spelling.
  // Code "00012" finds 12. With a place, the request's values don't choose: "City Hall" stays
  // ambiguous although Oldford is given, while "old mill " is unique and its null city empties the
  // field. Five request fields are one more than the description has, and even a unique alias then
  // finds nothing.
  const struct {
    const char16_t* place;
    std::initializer_list<const char16_t*> request;
    const char* result;
  } kCases[] = {
      {nullptr, {u" city hall ", u"newford"}, "found: 7 Main St|Newford"},
      {nullptr, {u"City Hall", u"Oldford", u""}, "found: 1 Market Sq|Oldford|12"},
      {nullptr, {u"City Hall", u"Oldford", nullptr}, "found: 1 Market Sq|Oldford|12"},
      {nullptr, {u"City Hall", u"", u"00012"}, "found: 1 Market Sq|Oldford|12"},
      {nullptr, {u"City Hall", nullptr}, "none: City Hall|-"},  // which one?
      {nullptr, {u"City Hall", u"Elsewhere"}, "none: City Hall|Elsewhere"},
      {nullptr, {u"Old Mill", u"Oldford"}, "none: Old Mill|Oldford"},        // its city is empty
      {nullptr, {u"Old Mill", u"", u"15", u"x"}, "found: 3 Brook Ln||15|"},  // no such column
      {nullptr, {u"Old Mill", u"", u"", u"", u""}, "none: Old Mill||||"},
      {nullptr, {u"", u"Oldford"}, "none: |Oldford"},
      {nullptr, {u"Mill"}, "none: Mill"},
      {u"old mill ", {u"x", u"y"}, "found: 3 Brook Ln|"},
      {u"City Hall", {u"x", u"Oldford"}, "none: x|Oldford"},
      {u"", {u"x"}, "none: x"},
  };
  for (const auto& one : kCases) EXPECT_EQ(LookUp(one.place, one.request), one.result);
  ComPtr<IPropertySet> request = NewPropertySet();
  EXPECT_EQ(aliases_.FindAliases(u"x", nullptr, &request), E_INVALIDARG);
}

TEST_F(PlaceNameAliasTest, AreLoadedOnceUntilSomethingChanges) {
  EXPECT_EQ(LookUp(u"Old Mill", {u""}), "found: 3 Brook Ln");
  const ComPtr<ITable> table = OpenTable(workspace_.Get(), u"Landmarks");
  // The rows are gone from the table from here on, so a later hit can only come from those already
  // in memory.
  ASSERT_EQ(table->DeleteRows(nullptr), S_OK);
  ComPtr<ITableName> same, other;
  // A clone is another object with the same content, so this shows that table names are compared
  // by content and not by pointer.
  ASSERT_EQ(
      QueryFor<IClone>(aliases_.AliasTable())->Clone(reinterpret_cast<IUnknown**>(same.Out())),
      S_OK);
  EXPECT_EQ(aliases_.ReplaceAliasTable(same.Get()), S_OK);
  aliases_.SetAliasField(u"Alias");
  EXPECT_EQ(LookUp(u"Old Mill", {u""}), "found: 3 Brook Ln");
  // A real change of the fields drops the loaded rows. The next lookup reads the emptied table and
  // finds nothing.
  aliases_.SetAddressFields({u"CITY"});
  EXPECT_EQ(LookUp(u"Old Mill", {u""}), "none: ");

  // A host may give the opened table, too.
  EXPECT_EQ(aliases_.ReplaceAliasTable(table.As<ITableName>().Get()), S_OK);
  EXPECT_EQ(aliases_.EnsureAliasTableLoaded(), S_OK);
  EXPECT_EQ(aliases_.ReplaceAliasTable(nullptr), S_OK);
  EXPECT_EQ(aliases_.EnsureAliasTableLoaded(), E_FAIL);
}

TEST_F(PlaceNameAliasTest, AreNotLoadedAgainAfterAFailure) {
  // The null alias in the second row is what makes the loading fail.
  Fill(u"Nulls", {{u"Mill", u"a", u"b", 1}, {Variant::Null(), u"c", u"d", 2}});
  aliases_.ReadAliasTable(Description(u"Nulls").Get(), u"");
  const auto logger = MakeObject<RecordingLogger>();
  PushLocatorLogger(logger.Get());
  EXPECT_EQ(aliases_.EnsureAliasTableLoaded(), E_UNEXPECTED);
  PopLocatorLogger();
  EXPECT_EQ(logger->Take().size(), 1) << "requests go on without place names";
  // Removes the cause of the failure. The next call still fails, now with E_FAIL, because the
  // first failure is remembered.
  ASSERT_EQ(OpenTable(workspace_.Get(), u"Nulls")->DeleteRows(nullptr), S_OK);
  EXPECT_EQ(aliases_.EnsureAliasTableLoaded(), E_FAIL);
  // Forgets the failure but keeps the table and its fields, so the emptied table loads without
  // being described again.
  aliases_.Reset();
  EXPECT_EQ(aliases_.EnsureAliasTableLoaded(), S_OK);
  // An empty table needs no alias field, others do.
  aliases_.ReadAliasTable(Description(u"Nulls", u"none").Get(), u"");
  EXPECT_EQ(aliases_.EnsureAliasTableLoaded(), S_OK);
  aliases_.ReadAliasTable(Description(u"Landmarks", u"none").Get(), u"");
  EXPECT_TRUE(Failed(aliases_.EnsureAliasTableLoaded()));
  aliases_.ReadAliasTable(Description(u"Missing").Get(), u"");
  EXPECT_EQ(LookUp(u"Old Mill", {u""}), "none: ") << "the first request goes on, too";
}

TEST_F(PlaceNameAliasTest, AreTriedAgainWhenTheTableWasLocked) {
  sqlite3* other = nullptr;
  ASSERT_EQ(SQLITE_OK, sqlite3_open(ToUtf8(folder_ / kFile).c_str(), &other));
  // The exclusive transaction keeps other connections from reading the file until it ends.
  ASSERT_EQ(SQLITE_OK, sqlite3_exec(other, "BEGIN EXCLUSIVE", nullptr, nullptr, nullptr));
  EXPECT_EQ(aliases_.EnsureAliasTableLoaded(), E_ACCESSDENIED);
  // Closing the connection ends its open transaction and with it the lock. Nothing is reset before
  // the next call, so a locked table, unlike a null alias, must not be remembered as a failure.
  sqlite3_close(other);
  EXPECT_EQ(aliases_.EnsureAliasTableLoaded(), S_OK);
}

TEST_F(PlaceNameAliasTest, AreDescribedInTheDefinition) {
  const Node locator = Top(FromText(u"<locator><placename_alias_table/><inputs/></locator>"));
  // The empty element that was there is replaced, not filled: the new one stands behind inputs.
  // The path is written relative to the given folder.
  ASSERT_EQ(aliases_.WriteAliasTableXml(locator.Get(), folder_ / u"", /*relative_paths=*/true),
            S_OK);
  EXPECT_EQ(MarkupOf(locator.Get()),
            "<locator><inputs/><placename_alias_table><workspace_properties><factory_progid>"
            "vrelTassvirn.FileWorkspaceFactory.1</factory_progid><path>town.gpkg</path>"
            "</workspace_properties><table>Landmarks</table><alias_field><preferred_name>PLACE"
            "</preferred_name><field_name>alias</field_name></alias_field><address_fields><field>"
            "ADDRESS</field><field>City</field><field>CODE</field><field>none</field>"
            "</address_fields></placename_alias_table></locator>");
  // A second object reads what the first one wrote, so the relative path must resolve against the
  // same folder.
  LE::PlaceNameAliasSupport read;
  read.ReadAliasTable(locator.Get(), folder_ / u"");
  EXPECT_EQ(read.EnsureAliasTableLoaded(), S_OK);
  EXPECT_EQ(read.AliasField(), u"alias");
  EXPECT_THAT(read.AddressFields(), ElementsAre(u"ADDRESS", u"City", u"CODE", u"none"));
  EXPECT_EQ(read.DefaultFieldNames(), StringArrayToSafeArray({u"PLACE"}));

  // A definition without the element clears what was read before. Writing then leaves out the
  // workspace and the table but keeps the empty field elements.
  read.ReadAliasTable(Top(FromText(u"<locator/>")).Get(), u"");
  EXPECT_FALSE(read.AliasTable());
  EXPECT_EQ(read.AliasField(), u"");
  ASSERT_EQ(read.WriteAliasTableXml(locator.Get(), u"", true), S_OK);
  EXPECT_EQ(MarkupOf(Find(locator.Get(), u"placename_alias_table").Get()),
            "<placename_alias_table><alias_field><field_name/></alias_field><address_fields/>"
            "</placename_alias_table>");
}

TEST_F(PlaceNameAliasTest, ManyThreadsLookThemUpFirst) {
  // Holds the threads until all eight have arrived, so that they meet the table while it isn't
  // loaded yet. The threads are declared after the latch and therefore join before it is
  // destroyed.
  std::latch start(8);
  std::vector<std::jthread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&] {
      start.arrive_and_wait();
      EXPECT_EQ(LookUp(nullptr, {u"City Hall", u"Newford"}), "found: 7 Main St|Newford");
    });
  }
}

}  // namespace

}  // namespace Vrel
