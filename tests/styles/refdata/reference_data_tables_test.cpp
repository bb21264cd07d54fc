/*
 * Checks the objects that describe a locator's reference data: tables, their fields and their
 * indexes, all read from "RD." entries of one property set. Tables wraps the enumerator under test
 * with a recording library and fetches single objects from it by position. Choosing a dataset for
 * a table writes its name, columns, workspace and index names back into the same set, so most
 * tests act through the objects and then read the set with Value(). A second Tables over that set
 * stands for a locator opened again later.
 */
#include "styles/refdata/reference_data_tables.h"

#include <gmock/gmock.h>

#include <fstream>

#include "interfaces/styles/reference_data_field.h"
#include "interfaces/styles/reference_data_table.h"
#include "locator_lib.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "module/workspaces/workspace_description.h"
#include "new_set.h"
#include "platform/com/com_object.h"
#include "platform/data/arrays.h"
#include "platform/data/names.h"
#include "platform/data/property_set.h"
#include "platform/data/store_fixture.h"
#include "platform/geoprocessing/catalog_filters.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

// "(none)" marks a property that is absent, as opposed to one that is there but empty. Clearing a
// dataset leaves some of each kind.
String Value(const ComPtr<IPropertySet>& set, const char16_t* name) {
  String text;
  GetPropertyAsString(set.Get(), name, &text, u"(none)");
  return text;
}
// Calls the given getter on the object. Any result but S_OK becomes "(fails)", so a test can
// expect a failure like any other text.
template <class Object>
std::string TextOf(Object* object, HRESULT (Object::*get)(BSTR*)) {
  BString text;
  return (object->*get)(text.Out()) == S_OK ? ToUtf8(text) : "(fails)";
}
// The locator library: notes what it is asked to define.
class Library final : public TestLocatorLib {
 public:
  std::string defined;
  HRESULT result = S_OK;

  // Notes the keyword that the set holds at the moment of the call, because a keyword given to
  // Build() is gone from the set again when Build() returns.
  HRESULT DefineLocator(IPropertySet* properties, VARIANT_BOOL refresh, const char16_t* text,
                        ITrackCancel*) override {
    defined = ToUtf8(Format(u"%s, keyword %s, %d", text,
                            Value(ComPtr<IPropertySet>(properties), u"ConfigKeyword"), refresh));
    return result;
  }
};

// The tables of a locator with the objects that hosts get.
struct Tables {
  // The result is kept and not asserted, as several tests pass sets that must be refused. Check
  // status before using the other methods. The set isn't copied here: the tests see changes in the
  // set they passed in.
  explicit Tables(const ComPtr<IPropertySet>& set, bool editable = true)
      : library(MakeObject<Library>()) {
    status = tables.Init(set.Get(), library.Get(), editable);
  }
  // Rewinds the shared enumerator and steps to the wanted table, so index 1 takes two calls of
  // Next. It would disturb a walk through List() that is under way.
  ComPtr<IReferenceDataTable> Table(int index = 0) {
    ComPtr<IReferenceDataTable> table;
    tables.List()->Reset();
    for (; index >= 0; --index) EXPECT_EQ(tables.List()->Next(table.Out()), S_OK);
    return table;
  }
  ComPtr<IReferenceDataField> Field(int index, int table = 0) {
    ComPtr<IEnumReferenceDataField> fields;
    ComPtr<IReferenceDataField> field;
    EXPECT_EQ(Table(table)->Fields(fields.Out()), S_OK);
    fields->Reset();
    for (; index >= 0; --index) EXPECT_EQ(fields->Next(field.Out()), S_OK);
    return field;
  }
  // Gives the first index of the first table, the only one that the tests here need.
  ComPtr<IReferenceDataIndex> Index() {
    ComPtr<IEnumReferenceDataIndex> indexes;
    ComPtr<IReferenceDataIndex> index;
    EXPECT_EQ(Table()->Indexes(indexes.Out()), S_OK);
    indexes->Reset();
    EXPECT_EQ(indexes->Next(index.Out()), S_OK);
    return index;
  }
  // The edit interface of a table is there for a read-only locator too, unlike those of its fields
  // and indexes.
  HRESULT SetDataset(IUnknown* dataset, int table = 0) {
    return Table(table).As<IReferenceDataTableEdit>()->SetDataset(dataset);
  }
  bool IsComplete() {
    VARIANT_BOOL complete = VARIANT_FALSE;
    EXPECT_EQ(tables.IsComplete(&complete), S_OK);
    return complete;
  }

  ComPtr<Library> library;
  ReferenceDataTables tables;
  HRESULT status;
};

// Only a quoted second part is a display name. Without quotes the whole entry "T,more" is shown,
// while the columns are still found under RD.T. An open quote makes Init fail.
TEST(ReferenceData, EntriesHaveNamesAndDisplayNames) {
  const struct {
    const char16_t *entry, *display_name;  // null: refused
  } kTables[] = {
      {u"T,\"Primary table\"", u"Primary table"},
      {u"T", u"T"},
      {u"T,more", u"T,more"},
      {u"T,\"open", nullptr},
  };
  for (const auto& one : kTables) {
    Tables tables(NewSet({{u"RD.Table", one.entry}, {u"RD.T.Column", Variant()}}));
    ASSERT_EQ(tables.status, one.display_name ? S_OK : E_FAIL) << ToUtf8(one.entry);
    if (!one.display_name) continue;
    EXPECT_EQ(TextOf(tables.Table().Get(), &IReferenceDataTable::DisplayName),
              ToUtf8(one.display_name));
  }
  // The word false makes a field optional in any case of letters, but only as the last part at its
  // proper place: third, or fourth behind a quoted display name. In "Zone,ZIP,x,false" the
  // unquoted ZIP takes the second place and moves false to the fourth, so the field stays
  // required. A trailing comma has the same effect. The identifier and the shape are known by the
  // role's name, as "shape" shows even in small letters.
  const struct {
    const char16_t* entry;
    const char* field;  // role, display name, whether it is required, an identifier, a shape
  } kFields[] = {
      {u"ID,T.ID", "ID/ID/110"},
      {u"shape", "shape/shape/101"},
      {u"Zone,\"ZIP code\",x,false", "Zone/ZIP code/000"},
      {u"Zone,\"ZIP code\",x", "Zone/ZIP code/100"},
      {u"Zone,x,FALSE", "Zone/Zone/000"},
      {u"Zone,ZIP,x,false", "Zone/Zone/100"},
      {u"Zone,x,false,", "Zone/Zone/100"},
      {u"Zone,\"ZIP", nullptr},
  };
  for (const auto& one : kFields) {
    Tables tables(NewSet({{u"RD.Table", u"T"}, {u"RD.T.Column", one.entry}}));
    ASSERT_EQ(tables.status, one.field ? S_OK : E_FAIL) << ToUtf8(one.entry);
    if (!one.field) continue;
    const ComPtr<IReferenceDataField> field = tables.Field(0);
    // VARIANT_TRUE is -1, so the minus signs below turn the three answers into digits: "110" is a
    // required identifier without a shape.
    VARIANT_BOOL required, is_id, is_shape;
    field->Required(&required);
    field->IsID(&is_id);
    field->IsGeometry(&is_shape);
    EXPECT_EQ(TextOf(field.Get(), &IReferenceDataField::Name) + "/" +
                  TextOf(field.Get(), &IReferenceDataField::DisplayName) + "/" +
                  std::to_string(-required) + std::to_string(-is_id) + std::to_string(-is_shape),
              one.field);
    // No column has been chosen for the role yet, and FieldName reports that as a failure, not as
    // an empty text.
    EXPECT_EQ(TextOf(field.Get(), &IReferenceDataField::FieldName), "(fails)");
  }
  // The list of tables may be empty, but the property must exist. Each table named in it also
  // needs its Column property, even if that holds nothing.
  EXPECT_EQ(Tables(NewSet({{u"RD.Table", Variant()}})).status, S_OK);
  EXPECT_EQ(Tables(NewPropertySet()).status, E_FAIL);
  EXPECT_EQ(Tables(NewSet({{u"RD.Table", u"T"}})).status, E_FAIL);
}

TEST(ReferenceData, IndexesBelongToTheTablesTheyName) {
  // Adds Table1 to the given entries and lists the display names of its indexes, or "(fails)" if
  // Init refuses the set.
  const auto names = [](std::initializer_list<std::pair<const char16_t*, Variant>> more) {
    ComPtr<IPropertySet> set = NewSet(more);
    set->SetProperty(u"RD.Table", Variant(u"Table1"));
    set->SetProperty(u"RD.Table1.Column", Variant());
    Tables tables(set);
    if (Failed(tables.status)) return std::vector<std::string>{"(fails)"};
    ComPtr<IEnumReferenceDataIndex> indexes;
    ComPtr<IReferenceDataIndex> index;
    std::vector<std::string> found;
    tables.Table()->Indexes(indexes.Out());
    while (indexes->Next(index.Out()) == S_OK) {
      found.push_back(TextOf(index.Get(), &IReferenceDataIndex::DisplayName));
    }
    return found;
  };
  const Variant both = StringArrayToSafeArray({u"A,\"Names\"", u"B,x"});
  // Index A counts as one of Table1 because its column text "Table10.Name" begins with that name;
  // B on Table2 doesn't. The index file F isn't listed once there are index tables.
  EXPECT_THAT(names({{u"RD.IdxTable", both},
                     {u"RD.A.IdxColumn", u"Table10.Name"},  // begins with the other's name
                     {u"RD.B.IdxColumn", u"Table2.Name"},
                     {u"RD.IndexFile", u"F"}}),
              ElementsAre("Names"));
  // Without index tables the files are listed. An unquoted rest is cut off here, so "F,more" shows
  // as F, unlike the entry of a table.
  EXPECT_THAT(names({{u"RD.IndexFile", StringArrayToSafeArray({u"F,more", u",G"})}}),
              ElementsAre("F", ",G"));
  EXPECT_THAT(names({}), ElementsAre());
  // An index table needs a second part, which may not be an empty quoted name, and a column entry
  // of its own. Each of these three sets lacks one of them, and Init then refuses the whole set.
  EXPECT_THAT(names({{u"RD.IdxTable", u"A"}, {u"RD.A.IdxColumn", u"Table1"}}),
              ElementsAre("(fails)"));
  EXPECT_THAT(names({{u"RD.IdxTable", u"A,\"\""}, {u"RD.A.IdxColumn", u"Table1"}}),
              ElementsAre("(fails)"));
  EXPECT_THAT(names({{u"RD.IdxTable", u"A,x"}}), ElementsAre("(fails)"));
}

class ReferenceDatasetsTest : public StoreTest {
 protected:
  void SetUp() override {
    StoreTest::SetUp();
    workspace_ = Open();
    streets_ = Create(workspace_.Get(), u"Streets", /*shapes=*/true);
    names_ = Create(workspace_.Get(), u"Names");
  }
  // Two tables: one with an identifier, a shape and a name, one with an optional name.
  ComPtr<IPropertySet> Properties() {
    return NewSet({{u"DefaultPath", folder_ / u""},
                   {u"UseRelativePaths", u"TRUE"},
                   {u"RD.Table", StringArrayToSafeArray({u"T", u"U"})},
                   {u"RD.T.Column", StringArrayToSafeArray({u"ID", u"Shape", u"Street"})},
                   {u"RD.U.Column", u"Other,x,false"},
                   {u"RD.Val.T.Street", StringArrayToSafeArray({u"STREET", u"NAME"})},
                   {u"RD.IdxTable", u"I,x"},
                   {u"RD.I.IdxColumn", u"T.Street"}});
  }

  ComPtr<IWorkspace> workspace_;
  ComPtr<ITable> streets_, names_;
};

TEST_F(ReferenceDatasetsTest, AreWrittenIntoTheProperties) {
  const ComPtr<IPropertySet> set = Properties();
  Tables tables(set);
  // Complete means that each table has its dataset: not yet here, nor after the first of the two
  // is set below.
  EXPECT_FALSE(tables.IsComplete());
  ASSERT_EQ(tables.SetDataset(streets_.Get()), S_OK);
  EXPECT_EQ(Value(set, u"RD.Val.T"), u"Streets");
  EXPECT_EQ(Value(set, u"RD.Val.T.ID"), u"Id");
  EXPECT_EQ(Value(set, u"RD.Val.T.Shape"), u"Shape");
  // The preferred names were STREET and NAME. The second one fits, and the set gets the column's
  // own spelling.
  EXPECT_EQ(Value(set, u"RD.Val.T.Street"), u"Name");
  EXPECT_EQ(Value(set, u"RD.WorkspaceString"),
            u"ProgID = vrelTassvirn.FileWorkspaceFactory.1; Conn = (DATABASE=town.gpkg)");
  int32_t number = -1;
  // The number goes into the name of the index table: registration number 3 would give
  // GEOCODING_INDEX_x3.
  ASSERT_EQ(streets_.As<IObjectClass>()->GetRegistrationNumber(&number), S_OK);
  ASSERT_GE(number, 0);
  EXPECT_EQ(Value(set, u"RD.Val.I"), Format(u"GEOCODING_INDEX_x%d", number));
  EXPECT_FALSE(tables.IsComplete());
  ASSERT_EQ(tables.SetDataset(names_.Get(), 1), S_OK);
  EXPECT_TRUE(tables.IsComplete());

  // Another day.
  Tables again(set);
  ComPtr<IUnknown> dataset;
  ComPtr<IName> name;
  // The new object has only the property set to go by. It gives a name object and not an open
  // table, so the content is compared with the full name of the dataset.
  ASSERT_EQ(again.Table()->Dataset(dataset.Out()), S_OK);
  ASSERT_EQ(streets_.As<IDataset>()->GetFullName(name.Out()), S_OK);
  EXPECT_TRUE(SameContent(dataset.Get(), name.Get()));

  // Taking the dataset away removes the table's value but leaves the field's value empty.
  // Dataset() then still succeeds and gives null.
  ASSERT_EQ(again.SetDataset(nullptr), S_OK);
  EXPECT_EQ(Value(set, u"RD.Val.T"), u"(none)");
  EXPECT_EQ(Value(set, u"RD.Val.T.Street"), u"");
  ASSERT_EQ(again.Table()->Dataset(dataset.Out()), S_OK);
  EXPECT_FALSE(dataset);
}

TEST_F(ReferenceDatasetsTest, ThatAreRefusedChangeNothing) {
  const ComPtr<IPropertySet> set = Properties();
  Tables tables(set);
  ASSERT_EQ(tables.SetDataset(streets_.Get()), S_OK);
  ComPtr<IPropertySet> before;
  // Taken after a valid choice, so the comparison below shows that a refused dataset is turned
  // down before the first property is written.
  ASSERT_EQ(CopyPropertySet(set.Get(), before.Out()), S_OK);

  ASSERT_EQ(CreateWorkspaceFile((folder_ / u"other.gpkg").c_str()), S_OK);
  const ComPtr<ITable> elsewhere = Create(Open(folder_ / u"other.gpkg").Get(), u"Streets", true);
  EXPECT_EQ(tables.SetDataset(names_.Get()), E_FAIL);         // no shapes
  // There is one workspace entry for all tables. As T already has a dataset in town.gpkg, U can't
  // take one from another file.
  EXPECT_EQ(tables.SetDataset(elsewhere.Get(), 1), E_FAIL);   // another workspace
  EXPECT_EQ(tables.SetDataset(workspace_.Get(), 1), E_FAIL);  // no table
  VARIANT_BOOL same = VARIANT_FALSE;
  EXPECT_EQ(set->IsEqual(before.Get(), &same), S_OK);
  EXPECT_TRUE(same);
  ComPtr<IUnknown> dataset;
  ASSERT_EQ(tables.Table()->Dataset(dataset.Out()), S_OK);
  // T still has its streets, which are a feature class because they have shapes.
  EXPECT_TRUE(dataset.As<IFeatureClassName>());

  // The only table may move, and a new enumerator does not know of the old choice.
  EXPECT_EQ(tables.SetDataset(elsewhere.Get()), S_OK);
  // The set names other.gpkg by now, yet a table from town.gpkg is accepted, since this object has
  // made no choice of its own.
  EXPECT_EQ(Tables(set).SetDataset(names_.Get(), 1), S_OK);
}

TEST_F(ReferenceDatasetsTest, NameTheirMainIndex) {
  const ComPtr<IWorkspace> folder = Open(folder_ / u"", kFolderWorkspaceFactoryClass);
  const ComPtr<ITable> roads = Create(folder.Get(), u"Roads", /*shapes=*/true);
  const ComPtr<ITable> zones = Create(folder.Get(), u"Zones");
  // The new name comes from the table and the extension from the old name, letters as written
  // there; without an old name it is .aig. In a folder workspace .aig is put behind the whole file
  // name, giving Roads.shp.aig, but another extension replaces .shp, giving Roads.idx. A table in
  // a database has no file extension to keep.
  const struct {
    const ComPtr<ITable>& table;
    const char16_t *old_name, *new_name;
  } kCases[] = {
      {roads, nullptr, u"Roads.shp.aig"},
      {zones, u"Old.AIG", u"Zones.dbf.AIG"},
      {streets_, u"Old.aig", u"Streets.aig"},
      {roads, u"Old.idx", u"Roads.idx"},
  };
  for (const auto& one : kCases) {
    const ComPtr<IPropertySet> set = NewSet({{u"DefaultPath", folder_ / u""},
                                             {u"RD.Table", u"T"},
                                             {u"RD.T.Column", Variant()},
                                             {u"RD.IndexFile", u"F"}});
    if (one.old_name) set->SetProperty(u"RD.IndexFileName", Variant(one.old_name));
    Tables tables(set);
    ASSERT_EQ(tables.SetDataset(one.table.Get()), S_OK);
    EXPECT_EQ(Value(set, u"RD.IndexFileName"), one.new_name);
    VARIANT_BOOL exists = VARIANT_TRUE;
    EXPECT_EQ(tables.Index()->Exists(&exists), S_OK);
    EXPECT_FALSE(exists);
    // A file with one character in it is enough: the index counts as existing as soon as its file
    // is there.
    std::ofstream(ToUtf8(folder_ / one.new_name)) << "x";
    EXPECT_EQ(tables.Index()->Exists(&exists), S_OK);
    EXPECT_TRUE(exists);
  }
}

// Names in an enterprise database have their owner; a read-only locator keeps the one it has.
TEST_F(ReferenceDatasetsTest, NameTheirIndexTables) {
  // This opens the same file as workspace_, but through the enterprise factory and with a user,
  // which puts the owner "ann." before the names.
  const ComPtr<IPropertySet> connection =
      NewSet({{u"DATABASE", folder_ / kFile}, {u"USER", u"ann"}});
  ComPtr<IWorkspace> database;
  ASSERT_EQ(CreateObject<IWorkspaceFactory>(kEnterpriseWorkspaceFactoryClass)
                ->OpenFromProperties(connection.Get(), 0, database.Out()),
            S_OK);
  const ComPtr<ITable> streets = OpenTable(database.Get(), u"Streets");
  int32_t number = -1;
  streets.As<IObjectClass>()->GetRegistrationNumber(&number);
  const ComPtr<IPropertySet> set = Properties();
  // Replaces the default GEOCODING_INDEX_, so that number 3 would give ann.IX_x3.
  set->SetProperty(u"RD.I.Prefix", Variant(u"IX_"));
  Tables tables(set);
  ASSERT_EQ(tables.SetDataset(streets.Get()), S_OK);
  EXPECT_EQ(Value(set, u"RD.Val.I"), Format(u"ann.IX_x%d", number));
  // Starts with the opposite of the expected answer, so a call that succeeds without setting it is
  // noticed.
  VARIANT_BOOL exists = VARIANT_TRUE;
  EXPECT_EQ(tables.Index()->Exists(&exists), S_OK);
  EXPECT_FALSE(exists);
  Create(database.Get(), Value(set, u"RD.Val.I").c_str());
  EXPECT_EQ(tables.Index()->Exists(&exists), S_OK);
  EXPECT_TRUE(exists);
  {
    sqlite3* other = nullptr;
    ASSERT_EQ(SQLITE_OK, sqlite3_open(ToUtf8(folder_ / kFile).c_str(), &other));
    ASSERT_EQ(SQLITE_OK, sqlite3_exec(other, "BEGIN EXCLUSIVE", nullptr, nullptr, nullptr));
    EXPECT_EQ(tables.Index()->Exists(&exists), E_ACCESSDENIED) << "locked is not missing";
    sqlite3_close(other);
  }

  // Only the part behind the last dot is new for a read-only locator: with number 3 this becomes
  // db.bob.IX_x3, although the table belongs to ann.
  set->SetProperty(u"RD.Val.I", Variant(u"db.bob.Old"));
  Tables read_only(set, /*editable=*/false);
  ASSERT_EQ(read_only.SetDataset(streets.Get()), S_OK);
  EXPECT_EQ(Value(set, u"RD.Val.I"), Format(u"db.bob.IX_x%d", number));
}

TEST_F(ReferenceDatasetsTest, AreBuiltWithAKeyword) {
  const ComPtr<IPropertySet> set = Properties();
  set->SetProperty(u"RD.Val.I", Variant(u"Index"));
  Tables tables(set);
  const ComPtr<IReferenceDataIndex> index = tables.Index();
  // The keyword is in the set only while the library works. There was none before, so the property
  // must be gone again afterwards and not just be empty.
  EXPECT_EQ(index->Build(u"FAST", nullptr), S_OK);
  EXPECT_EQ(tables.library->defined, "Index, keyword FAST, -1");
  EXPECT_EQ(Value(set, u"ConfigKeyword"), u"(none)");
  set->SetProperty(u"ConfigKeyword", Variant(u"OLD"));
  // An empty keyword doesn't replace the one in the set.
  EXPECT_EQ(index->Build(u"", nullptr), S_OK);
  EXPECT_EQ(tables.library->defined, "Index, keyword OLD, -1");
  // The old keyword must come back after a failed build as well, and the library's error must
  // reach the caller unchanged.
  tables.library->result = E_ABORT;
  EXPECT_EQ(index->Build(u"FAST", nullptr), E_ABORT);
  EXPECT_EQ(Value(set, u"ConfigKeyword"), u"OLD");
}

TEST_F(ReferenceDatasetsTest, HandTheirFieldsOn) {
  const ComPtr<IPropertySet> source = Properties(), target = Properties();
  source->SetProperty(u"RD.Val.T.ID", Variant(u"KEY"));
  target->SetProperty(u"RD.Val.T.ID", Variant(u"OLD"));
  // Both to and read_only work on the target set and differ only in the flag.
  Tables from(source), to(target), read_only(target, /*editable=*/false);
  ASSERT_EQ(to.tables.CopyFrom(from.tables.List().Get()), S_OK);
  const auto id = to.Field(0).As<IReferenceDataFieldEdit>();
  Variant preferred;
  ASSERT_EQ(id->PreferredNames(preferred.Out()), S_OK);
  // Copying hands over the source's column as a preferred name. The column already chosen in the
  // target stays, as the next check shows.
  EXPECT_EQ(preferred, Variant(u"KEY"));
  EXPECT_EQ(TextOf(to.Field(0).Get(), &IReferenceDataField::FieldName), "OLD");

  EXPECT_EQ(read_only.tables.CopyFrom(from.tables.List().Get()), E_UNEXPECTED);
  EXPECT_FALSE(read_only.Field(0).As<IReferenceDataFieldEdit>());
  EXPECT_FALSE(read_only.Index().As<IReferenceDataIndexEdit>());
  // One table with one field can't take over two tables, so copying between different layouts
  // fails.
  Tables fewer(NewSet({{u"RD.Table", u"T"}, {u"RD.T.Column", u"ID"}}));
  EXPECT_EQ(fewer.tables.CopyFrom(from.tables.List().Get()), E_FAIL);
}

TEST(ReferenceData, FiltersComeFromTheirClassTexts) {
  Tables tables(NewSet({{u"RD.Table", u"T"},
                        {u"RD.T.Column", u"Shape"},
                        {u"RD.T.Filter", u"vrelMorvex.GxFilterShapefiles"}}));
  ComPtr<IArray> filters, classes;
  ComPtr<IUnknown> item;
  GUID clsid;
  ASSERT_EQ(tables.Table()->Filters(filters.Out()), S_OK);
  // The entry is a class text. The table must have made an object of that class, which its class
  // ID confirms.
  ASSERT_EQ(filters->Element(0, item.Out()), S_OK);
  ASSERT_EQ(item.As<IPersist>()->GetClassID(&clsid), S_OK);
  EXPECT_EQ(clsid, kShapefileFilterClass);
  // The second interface gives the identifiers of the classes in place of the filter objects.
  ASSERT_EQ(tables.Table().As<IReferenceDataTable2>()->FilterClassIDs(classes.Out()), S_OK);
  ASSERT_EQ(classes->Element(0, item.Out()), S_OK);
  EXPECT_TRUE(item.As<IClassIdentifier>());
}

}  // namespace

}  // namespace Vrel
