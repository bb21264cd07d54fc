// Reference data from the tables to the records of an index.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "definitions.h"
#include "engine/definition/gdb_query.h"
#include "interfaces/engine/definition/progress_indicator.h"
#include "interfaces/engine/parser/standardizer.h"
#include "platform/com/failure.h"
#include "platform/data/names.h"
#include "platform/data/store_fixture.h"
#include "street_definition.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

// The texts of some fields for all records, "a|b" each; shapes are left out.
StringArray ReadRecords(IQuery* query) {
  StringArray records;
  int32_t count = 0;
  EXPECT_EQ(query->GetFieldCount(&count), S_OK);
  HRESULT hr;
  // The result is kept beyond the loop, since both S_FALSE at the end and an error stop it; the
  // check after the loop tells the two apart.
  while ((hr = query->NextRecord()) == S_OK) {
    String record;
    for (int32_t i = 0; i < count; ++i) {
      Variant value;
      EXPECT_EQ(query->GetValue(i, value.Out()), S_OK);
      if (value.Kind() == VT_UNKNOWN) continue;
      // Null shows as - and so differs from an empty text. The bar is put in only once the record
      // has text, so empty values at the front leave no trace: an empty one and then a give a, not
      // |a.
      record += (record.empty() ? u"" : u"|") + (value.Kind() == VT_NULL ? u"-" : ToText(value));
    }
    records.push_back(record);
  }
  EXPECT_EQ(hr, S_FALSE);
  return records;
}

// The number type comes from the Item of the list's interface, so callers pass just the list. It
// is read to its end and not reset.
template <class I, class T = typename I::Item>
std::vector<T> NumbersOf(I* list) {
  std::vector<T> numbers;
  for (T number; list->Next(&number) == S_OK;) numbers.push_back(number);
  return numbers;
}

// ---- The street locator ------------------------------------------------------------------------

class StreetDataTest : public testing::Test {
 protected:
  // Each test gets a folder and a table of its own, and a definition that names the file with its
  // folder.
  void SetUp() override {
    CreateStreetTable(folder_ / u"town.gpkg");
    definition_ = MakeObject<LE::Configuration>();
    ASSERT_EQ(definition_->LoadFromString(StreetDefinition(folder_ / u"town.gpkg").c_str()), S_OK);
  }

  TempFolder folder_;
  ComPtr<LE::Configuration> definition_;
};

// Positions count from 0 in the order of GetFieldNames: 0 is Shape, 5 Name, 12 Town, 13 Postal and
// 14 House. The lists below give such positions, so a new or moved field in the street definition
// shifts the numbers here.
TEST_F(StreetDataTest, NumbersTheFieldsAsTheIndexDoes) {
  EXPECT_THAT(
      TextsOf(definition_, &IConfiguration::GetFieldNames),
      ElementsAre(u"Shape", u"Label", u"Extra", u"Dir1", u"Type1", u"Name", u"Type2", u"Dir2",
                  u"Region", u"Start", u"End", u"Side", u"Town", u"Postal", u"House"));
  ComPtr<IStringEnum> list;
  ASSERT_EQ(definition_->GetDictionaryGrammarRefs(list.Out(), true), S_OK);
  ComPtr<IQuery> query;
  ASSERT_EQ(definition_->GetRefDataDescription(query.Out()), S_OK);
  int32_t count = 0;
  EXPECT_EQ(query->GetFieldCount(&count), S_OK);
  EXPECT_EQ(count, 14);  // all but House, which is computed
  BString name, type;
  EXPECT_EQ(query->GetFieldName(5, name.Out()), S_OK);
  EXPECT_EQ(query->GetFieldTypeName(0, type.Out()), S_OK);
  EXPECT_EQ(ToUtf8(name) + " " + ToUtf8(type), "Name geometry");

  const auto description = query.As<IRefDataDescription>();
  ComPtr<ILongEnum> numbers;
  ASSERT_EQ(description->GetDictionaryFieldPositions(numbers.Out()), S_OK);
  // In names: Name, Town, Postal, Dir1, Type1, Type2, Dir2, Region. The order is that of the
  // dictionaries, not of the fields, and CreateDictionaryFieldQuery counts by it: 0 is Name.
  EXPECT_THAT(NumbersOf(numbers.Get()), ElementsAre(5, 12, 13, 3, 4, 6, 7, 8));
  ComPtr<ILongEnumEnum> relationships;
  ASSERT_EQ(description->GetRelationshipFieldPositions(relationships.Out()), S_OK);
  ASSERT_EQ(relationships->Next(numbers.Out()), S_OK);
  // The first relationship holds Name alone, the second Name, Town and Postal; then the list ends.
  EXPECT_THAT(NumbersOf(numbers.Get()), ElementsAre(5));
  ASSERT_EQ(relationships->Next(numbers.Out()), S_OK);
  EXPECT_THAT(NumbersOf(numbers.Get()), ElementsAre(5, 12, 13));
  EXPECT_EQ(relationships->Next(numbers.Out()), S_FALSE);
  ASSERT_EQ(description->GetReverseRelationshipFieldPositions(numbers.Out()), S_OK);
  EXPECT_EQ(NumbersOf(numbers.Get()).size(), 13u);

  ComPtr<IUnknownEnum> spatial;
  ASSERT_EQ(definition_->GetSpatialIndexDescs(spatial.Out()), S_OK);
  ComPtr<IUnknown> item;
  ASSERT_EQ(spatial->Next(item.Out()), S_OK);
  int32_t field = 0;
  int64_t per_x = 0, per_y = 0;
  const char16_t* indexed = nullptr;
  ASSERT_EQ(item.As<ISpatialIndexDesc>()->GetDescription(&field, &indexed, &per_x, &per_y), S_OK);
  EXPECT_EQ(Format("%d %s %d %d", field, indexed, per_x, per_y), u"5 Name 3600 1800");
}

// A row of the table gives two records, L and R, so three rows give six. The right side of ELM
// STREET has no house numbers; its record still comes, with nulls for Start and End.
TEST_F(StreetDataTest, MakesARecordForEachSideOfAStreet) {
  ComPtr<IQuery> query;
  ASSERT_EQ(definition_->GetRefDataDescription(query.Out()), S_OK);
  const StringArray records = ReadRecords(query.Get());
  EXPECT_THAT(records, ElementsAre(u"N MAIN ST||N|-|MAIN|ST|-|MA|100|198|L|Springfield|01101",
                                   u"N MAIN ST||N|-|MAIN|ST|-|MA|101|199|R|Springfield|01101",
                                   u"N MAIN ST||N|-|MAIN|ST|-|MA|200|298|L|Springfield|01101",
                                   u"N MAIN ST||N|-|MAIN|ST|-|MA|201|299|R|Springfield|01101",
                                   u"ELM STREET|||-|ELM|STREET|-|MA|2|48|L|Springfield|01101",
                                   u"ELM STREET|||-|ELM|STREET|-|MA|-|-|R|Springfield|01101"));
  EXPECT_EQ(query->NextRecord(), S_FALSE);
  // Execute goes back to the first record, and with a condition it also selects. After the second
  // Execute below, the reader stands on ELM STREET, which the end of the test relies on.
  EXPECT_EQ(query->Execute(nullptr, nullptr), S_OK);
  EXPECT_EQ(ReadRecords(query.Get()), records);
  EXPECT_EQ(query->Execute(u"name = 'ELM'", nullptr), S_OK);
  EXPECT_EQ(query->NextRecord(), S_OK);

  // Another reader neither moves the first one nor sees its values.
  ComPtr<IQuery> other;
  ASSERT_EQ(definition_->GetRefDataDescription(other.Out()), S_OK);
  EXPECT_EQ(ReadRecords(other.Get()), records);
  Variant label;
  EXPECT_EQ(query->GetValue(1, label.Out()), S_OK);
  EXPECT_EQ(ToText(label), u"ELM STREET");
}

TEST_F(StreetDataTest, IsKnownByItsTable) {
  ComPtr<IQuery> names;
  BString table, key;
  // Number 0 is the first dictionary, that of Name. The query gives its text with the key of the
  // table row, one record for each row and not for each side.
  ASSERT_EQ(definition_->CreateDictionaryFieldQuery(0, names.Out(), table.Out(), key.Out()), S_OK);
  EXPECT_EQ(ToUtf8(table) + " " + ToUtf8(key), "Streets id");
  EXPECT_THAT(ReadRecords(names.Get()), ElementsAre(u"MAIN|1", u"MAIN|2", u"ELM|3"));
  // The eight dictionaries have the numbers 0 to 7, so 9 is refused.
  EXPECT_EQ(definition_->CreateDictionaryFieldQuery(9, names.Out(), table.Out(), key.Out()),
            E_FAIL);

  ComPtr<IWorkspaceName> name;
  BString path, input;
  ASSERT_EQ(definition_->GetDataSourceName(name.Out()), S_OK);
  EXPECT_EQ(name->GetPath(path.Out()), S_OK);
  EXPECT_EQ(path.Str(), folder_ / u"town.gpkg");
  EXPECT_EQ(definition_->GetDictionaryInputField(u"Town", input.Out()), S_OK);
  EXPECT_EQ(input.Str(), u"City");
  // The case of the field name counts here: Town leads to the input City, town to nothing. S_FALSE
  // answers both for a spelling that is not known and for Name, which has no such input.
  EXPECT_EQ(definition_->GetDictionaryInputField(u"town", input.Out()), S_FALSE);
  EXPECT_EQ(definition_->GetDictionaryInputField(u"Name", input.Out()), S_FALSE);
}

// Whoever sends a definition does not choose among the files of the folder where the user works.
TEST_F(StreetDataTest, LiesBesideTheLocatorAndNotWhereTheUserWorks) {
  // Takes the place of the definition from SetUp, whose text holds the folder. This one knows just
  // the file name, so the table has to be found through DefaultPath.
  definition_ = MakeObject<LE::Configuration>();
  ASSERT_EQ(definition_->LoadFromString(StreetDefinition(u"town.gpkg").c_str()), S_OK);
  const ComPtr<IPropertySet> properties = NewPropertySet();
  properties->SetProperty(u"DefaultPath", Variant(folder_ / u""));
  // The bare name must be found beside the locator with relative paths switched on and off, both
  // for the records and for a dictionary.
  for (const bool relative : {true, false}) {
    ComPtr<IQuery> records, names;
    BString table, key;
    properties->SetProperty(u"UseRelativePaths", Variant(relative));
    ASSERT_EQ(definition_->SetProperties(properties.Get()), S_OK);
    EXPECT_EQ(definition_->GetRefDataDescription(records.Out()), S_OK) << relative;
    EXPECT_EQ(definition_->CreateDictionaryFieldQuery(0, names.Out(), table.Out(), key.Out()),
              S_OK);
  }
}

TEST_F(StreetDataTest, TakesItsNormalizersFromTheGrammar) {
  // Gives no forms where Standardize does not answer S_OK, as for a field without aliases.
  // CreateNormalizer itself must succeed even for such fields.
  auto forms = [&](int32_t field, const char16_t* text) {
    ComPtr<IStandardizer> normalizer;
    ComPtr<IStringEnum> list;
    EXPECT_EQ(definition_->CreateNormalizer(field, normalizer.Out()), S_OK);
    StringArray result;
    if (normalizer->Standardize(text, list.Out()) != S_OK) return result;
    for (BString form; list->Next(form.Out()) == S_OK;) result.push_back(form.Str());
    return result;
  };
  EXPECT_THAT(forms(5, u"Saint James"), ElementsAre(u"St James"));
  EXPECT_TRUE(forms(1, u"Saint James").empty());   // no symbol of the grammar
  EXPECT_TRUE(forms(13, u"Saint James").empty());  // a symbol without aliases
  ComPtr<IStandardizer> none;
  // One past House, the last field at 14.
  EXPECT_EQ(definition_->CreateNormalizer(15, none.Out()), E_FAIL);
}

// ---- Queries -----------------------------------------------------------------------------------

TEST(Conditions, AreJoined) {
  // Both sides are put in brackets, so an OR inside one keeps its meaning: a OR b joined with c
  // gives (a OR b) AND (c). A blank side is dropped and the other comes back as it was, without
  // brackets.
  EXPECT_EQ(LE::AndConditions(LE::AndConditions(u"J", u"S"), u"M"), u"((J) AND (S)) AND (M)");
  EXPECT_EQ(LE::AndConditions(u"J", u" "), u"J");
  EXPECT_EQ(LE::AndConditions(u"", u"S"), u"S");
}

// Runs definitions over tables that the tests make themselves. Fill makes a table in the
// workspace, Query and Define build the XML that maps its columns to the fields of the schema, and
// GetRefDataDescription on the result gives the records to read.
class QueriesTest : public StoreTest {
 protected:
  void SetUp() override {
    StoreTest::SetUp();
    workspace_ = Open();
  }

  // Rows of an identifier that counts from 1, a text, a number and a point at (x, x).
  void Fill(const char16_t* name, std::initializer_list<std::pair<const char16_t*, double>> rows,
            const char16_t* number = u"Size") {
    const ComPtr<IFields> fields = MakeFields({{u"Id", kFieldIdentifier},
                                               {u"Text", kFieldText, 40},
                                               {number, kFieldDouble},
                                               {u"Place", kFieldGeometry}});
    ComPtr<ITable> table;
    ASSERT_EQ(S_OK, workspace_.As<ITableStore>()->CreateTable(name, fields.Get(), nullptr, nullptr,
                                                              nullptr, table.Out()));
    ComPtr<ICursor> cursor;
    ASSERT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
    for (const auto& [text, x] : rows) {
      ASSERT_EQ(S_OK, Insert(cursor.Get(), table.Get(),
                             {Variant(text), Variant(x), Variant(MakePoint(x, x))}, 1));
    }
    ASSERT_EQ(S_OK, cursor->Flush());
  }

  // Over a schema with the fields Shape, Name, Size, which need not be there, and a clause.
  ComPtr<LE::Configuration> Define(const String& queries, const String& clause = {}) {
    // The data source refers to places as Places, and Query refers to Size as size, so these names
    // must be matched without regard to case. Size alone is not required, so a query may lack it.
    const String path = folder_ / kFile;
    return MakeDefinition(
        u"<mapping_schemas><mapping_schema name='places'><fields><field name='Shape'/>"
        u"<field name='Name'/><field name='Size' required='false'/></fields>" +
        clause +
        u"</mapping_schema></mapping_schemas><data_source><mapping_schema ref='Places'/>"
        u"<workspace_properties><factory_progid>vrelTassvirn.FileWorkspaceFactory</factory_progid>"
        u"<path>" +
        path + u"</path></workspace_properties><queries>" + queries + u"</queries></data_source>");
  }
  // Lists the fields in another order than the schema does; records still come in schema order, so
  // the tests expect Name before Size. The arguments go in as they are, so a caller must escape
  // what XML would take for markup.
  static String Query(const String& table, const String& size, const String& more = {}) {
    return u"<query><tables><table>" + table + u"</table></tables><fields><field ref='size'>" +
           size + u"</field><field ref='Shape'>" + table + u".Place</field><field ref='Name'>" +
           table + u".Text</field></fields>" + more + u"</query>";
  }

  ComPtr<IWorkspace> workspace_;
};

// The queries are read one after the other as one stream. None has no rows and is passed over.
// Lakes maps no size, so its record ends with an empty value, and its field Other is unknown to
// the schema and ignored.
TEST_F(QueriesTest, FollowOneAnother) {
  Fill(u"Towns", {{u"Ulm", 10}, {u"Bern", 7}});
  Fill(u"None", {});
  Fill(u"Lakes", {{u"Como", 9}});
  const auto definition =
      Define(Query(u"Towns", u"Towns.Size") + Query(u"None", u"None.Size") +
             u"<query><tables><table>Lakes</table></tables><fields><field ref='Name'>Text</field>"
             u"<field ref='Shape'>Place</field><field ref='Other'>Size</field></fields></query>");
  ComPtr<IQuery> query;
  ASSERT_EQ(definition->GetRefDataDescription(query.Out()), S_OK);

  struct Progress final : ComObject<IRealRecordsProgressor> {
    HRESULT OnRecordsRead(uint32_t count) override {
      counts.push_back(count);
      return S_OK;
    }
    std::vector<uint32_t> counts;
  };
  auto progress = MakeObject<Progress>();
  // Round 0 reads without progress; the Execute after it hands the progress over, and round 1
  // reads with it. The counts run on across the queries: 2 for Bern, 3 for Como.
  for (int round = 0; round < 2; ++round) {
    EXPECT_THAT(ReadRecords(query.Get()), ElementsAre(u"Ulm|10", u"Bern|7", u"Como|"));
    ASSERT_EQ(query->Execute(nullptr, progress.Get()), S_OK);
  }
  EXPECT_THAT(progress->counts, ElementsAre(1, 2, 3));
  ShapeExtent extent;
  ASSERT_EQ(query->GetExtent(&extent), S_OK);
  // Bern at 7 and Ulm at 10 set the bounds; Como at 9 lies between.
  EXPECT_EQ(Format("%g %g %g %g", extent.x_min, extent.y_min, extent.x_max, extent.y_max),
            u"7 7 10 10");
  ComPtr<ICoordref> reference;
  ASSERT_EQ(query->GetCoordref(reference.Out()), S_OK);
  BString text;
  EXPECT_EQ(reference->GetText(text.Out()), S_OK);
  const ComPtr<ISpatialReference> made = MakeSpatialReference(text.c_str());
  int32_t code = 0;
  EXPECT_EQ(made->GetFactoryCode(&code), S_OK);
  EXPECT_EQ(code, 4326);
}

// Houses and streets often come from two offices.
TEST_F(QueriesTest, GiveTheirShapesInTheSystemOfTheFirst) {
  // On the second table's plane, the border of its extent is bent.
  Street far[] = {kStreets[0], kStreets[1], kStreets[2]};
  const double lines[][4] = {{-90, 30, -89, 30}, {-70, 30, -71, 30}, {-80, 45, -80, 46}};
  for (int i = 0; i < 3; ++i) std::ranges::copy(lines[i], far[i].line);
  const String path = folder_ / kFile;
  CreateStreetTable(path, u"Degrees", std::span(kStreets, 1));
  CreateStreetTable(path, u"Meters", far, u"EPSG:5070");
  String queries;
  for (const char16_t* table : {u"Degrees", u"Meters"}) {
    queries += Format(
        u"<query><tables><table>%s</table></tables><fields><field ref='Shape'>wkt</field>"
        u"<field ref='Name'>name</field></fields></query>",
        table);
  }
  ComPtr<IQuery> query;
  ASSERT_EQ(Define(queries)->GetRefDataDescription(query.Out()), S_OK);
  ShapeExtent extent;
  ASSERT_EQ(query->GetExtent(&extent), S_OK);
  // Records come in the order of the queries. The second table is in EPSG:5070, a plane in metres,
  // yet its lines must come back in degrees like that of the first.
  std::vector<Street> expected{kStreets[0], far[0], far[1], far[2]};
  for (const Street& street : expected) {
    ASSERT_EQ(query->NextRecord(), S_OK);
    Variant value;
    ASSERT_EQ(query->GetValue(0, value.Out()), S_OK);
    const auto line = QueryFor<IPointCollection>(value.Get().punkVal);
    ASSERT_TRUE(line);
    double xy[4] = {};
    ASSERT_EQ(line->GetPoints(nullptr, xy, nullptr, nullptr), S_OK);
    for (int i = 0; i < 4; ++i) {
      EXPECT_NEAR(xy[i], street.line[i], 1e-7);
      // Odd places hold y, even ones x. The extent must also hold the points that were brought
      // over from the plane.
      EXPECT_GE(xy[i], i % 2 ? extent.y_min : extent.x_min);
      EXPECT_LE(xy[i], i % 2 ? extent.y_max : extent.x_max);
    }
  }
  EXPECT_EQ(query->NextRecord(), S_FALSE);
}

TEST_F(QueriesTest, JoinTablesAndSelect) {
  Fill(u"Towns", {{u"Ulm", 1}, {u"Bern", 2}, {u"Rom", 3}});
  Fill(u"More Names", {{u"Ulma", 1}, {u"Berna", 2}, {u"Roma", 3}});
  const String fields =
      u"<fields><field ref='Shape'>Towns.Place</field><field ref='Size'>Towns.Size</field>"
      u"<field ref='Name'>\"More Names.Text\"</field></fields>";
  const String tables = u"<tables><table>Towns</table><table>More Names</table></tables>";
  const String join = u"<join_clause>Towns.Id = \"More Names.Id\"</join_clause>";
  const auto definition = Define(
      u"<query>" + tables + fields + join +
          u"<selection_clause dbms='Oracle'>nonsense</selection_clause>"
          u"<selection_clause><field_ref ref='name'/> &lt;&gt; 'Berna' OR 1 = 2</selection_clause>"
          u"</query>",
      u"<selection_clause dbms='FileGDB'><field_ref ref='Size'/>&lt; 3</selection_clause>");
  ComPtr<IQuery> query;
  ASSERT_EQ(definition->GetRefDataDescription(query.Out()), S_OK);
  // The join pairs Ulma 1, Berna 2 and Roma 3. The schema's clause drops Roma, the query's drops
  // Berna, and the one for Oracle is not used. Joined without brackets, the condition would read:
  // join AND not Berna OR 1 = 2 AND Size below 3. AND binds tighter than OR, so Roma would come
  // through.
  EXPECT_THAT(ReadRecords(query.Get()), ElementsAre(u"Ulma|1"));

  // Several tables need a join, one has none.
  EXPECT_EQ(Define(u"<query>" + tables + fields + u"</query>")->GetRefDataDescription(query.Out()),
            E_FAIL);
  EXPECT_EQ(Define(Query(u"Towns", u"Size", join))->GetRefDataDescription(query.Out()), E_FAIL);
}

// A join reads all its records at once, and a build executes each query before it reads it.
TEST_F(QueriesTest, ReadNoJoinTwice) {
  // Stands between the query and the store and counts the queries asked for. Opening a table is
  // passed on uncounted, and the methods not needed here give E_NOTIMPL.
  struct Counter final : ComObject<IWorkspace, ITableStore> {
    explicit Counter(const ComPtr<IWorkspace>& workspace) : store(workspace.As<ITableStore>()) {}
    HRESULT GetWorkspaceName(IWorkspaceName**) override { return E_NOTIMPL; }
    HRESULT GetPathName(BSTR*) override { return E_NOTIMPL; }
    HRESULT GetType(int32_t*) override { return E_NOTIMPL; }
    HRESULT OpenTable(const char16_t* name, ITable** out) override {
      return store->OpenTable(name, out);
    }
    HRESULT CreateTable(const char16_t*, IFields*, const GUID*, const GUID*, const char16_t*,
                        ITable**) override {
      return E_NOTIMPL;
    }
    HRESULT CreateQuery(IQueryDefinition** out) override {
      ++queries;
      return store->CreateQuery(out);
    }
    const ComPtr<ITableStore> store;
    int queries = 0;
  };
  Fill(u"Towns", {{u"Ulm", 1}, {u"Bern", 2}});
  Fill(u"Names", {{u"Ulma", 1}, {u"Berna", 2}});
  const auto store = MakeObject<Counter>(workspace_);
  const auto query =
      MakeObject<LE::GDBQuery>(LE::GDBQuery::Definition{ComPtr<IWorkspace>(store),
                                                        {u"Towns", u"Names"},
                                                        {u"Towns.Place", u"Names.Text"},
                                                        u"Towns.Id = Names.Id"});
  ASSERT_EQ(S_OK, query->Execute(nullptr, nullptr));
  ASSERT_EQ(S_OK, query->Execute(u"", nullptr));
  EXPECT_EQ(1, store->queries);
  ASSERT_EQ(S_OK, query->Execute(u"Names.Id > 1", nullptr));
  EXPECT_THAT(ReadRecords(query.Get()), ElementsAre(u"Berna"));
  ASSERT_EQ(S_OK, query->Execute(u"Names.Id > 1", nullptr));
  EXPECT_THAT(ReadRecords(query.Get()), ElementsAre(u"Berna"));
  // One query for the first two calls, whose condition is the same and whose records nobody had
  // read in between; one for the new condition; and one for the last call, as the records of that
  // condition had been read by then.
  EXPECT_EQ(3, store->queries);
}

TEST_F(QueriesTest, SayThatATableHasNoShapes) {
  ComPtr<ITable> table;
  ASSERT_EQ(S_OK, workspace_.As<ITableStore>()->CreateTable(
                      u"Bare", MakeFields({{u"Id", kFieldIdentifier}, {u"Name", kFieldText}}).Get(),
                      nullptr, nullptr, nullptr, table.Out()));
  const auto query =
      MakeObject<LE::GDBQuery>(LE::GDBQuery::Definition{workspace_, {u"Bare"}, {u"Name"}, u""});
  EXPECT_EQ(E_FAIL, query->Execute(nullptr, nullptr));
  EXPECT_EQ(ToUtf8(TakeErrorText()), "The reference table Bare has no shapes.");
}

TEST_F(QueriesTest, ReadAndSelectColumnsOfAnyName) {
  int number = 0;
  // A word of SQL, a dot inside, a dot at the end, and a comma with a space: each could be misread
  // if split at the wrong place or passed on bare.
  for (const char16_t* name : {u"Order", u"Size.m", u"Nr.", u"Length, m"}) {
    SCOPED_TRACE(ToUtf8(name));
    // Each name gets a table of its own, Towns1 to Towns4, since the workspace lasts for the whole
    // test.
    const String table = Format(u"Towns%d", ++number);
    Fill(table.c_str(), {{u"Ulm", 1}, {u"Bern", 2}}, name);
    const auto definition =
        Define(Query(table, u"\"" + table + u"." + name + u"\"",
                     u"<selection_clause><field_ref ref='Size'/> &gt; 1</selection_clause>"));
    ComPtr<IQuery> query;
    ASSERT_EQ(definition->GetRefDataDescription(query.Out()), S_OK);
    EXPECT_THAT(ReadRecords(query.Get()), ElementsAre(u"Bern|2"));
  }
}

TEST_F(QueriesTest, LeaveOutWhatNoTableHolds) {
  Fill(u"Towns", {{u"Ulm", 10}});
  // Once the XML is parsed, the text is NONE in angle brackets and stands for no column. The
  // record keeps a place for the field with an empty value, and the unmapped list gives size as
  // the query spells it.
  auto definition = Define(Query(u"Towns", u"&lt;NONE&gt;"));
  ComPtr<IQuery> query;
  ASSERT_EQ(definition->GetRefDataDescription(query.Out()), S_OK);
  EXPECT_THAT(ReadRecords(query.Get()), ElementsAre(u"Ulm|"));
  EXPECT_THAT(TextsOf(definition, &IConfiguration::GetUnmappedFieldRefs), ElementsAre(u"size"));
  // A field that one query lacks and another has is there.
  definition = Define(Query(u"Towns", u"") + Query(u"Towns", u"Size"));
  EXPECT_TRUE(TextsOf(definition, &IConfiguration::GetUnmappedFieldRefs).empty());
  ASSERT_EQ(definition->GetRefDataDescription(query.Out()), S_OK);
  // Both queries read Towns, so Ulm comes twice, first without the size and then with it.
  EXPECT_THAT(ReadRecords(query.Get()), ElementsAre(u"Ulm|", u"Ulm|10"));

  // A column or table that does not exist is not treated as an unmapped field: asking for the
  // description fails.
  EXPECT_TRUE(Failed(Define(Query(u"Towns", u"Height"))->GetRefDataDescription(query.Out())));
  EXPECT_TRUE(Failed(Define(Query(u"Villages", u"Size"))->GetRefDataDescription(query.Out())));
  // The value of a required field is missing in all queries: the index would number its fields
  // wrong.
  EXPECT_EQ(Define(u"")->GetRefDataDescription(query.Out()), E_FAIL);
}

}  // namespace

}  // namespace Vrel
