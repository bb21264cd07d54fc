// Locators made from styles, down to their index.
#include "locators/style/ref_data_style.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <regex>

#include "assign_tables.h"
#include "build/index_builder.h"
#include "module/values/variants.h"
#include "module/workspaces/test_locators.h"
#include "platform/data/metadata.h"
#include "platform/data/store_fixture.h"
#include "platform/progress/host_tracker.h"
#include "platform/system/files.h"
#include "platform/xml/documents.h"
#include "storage_file.h"
#include "street_locator.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

// Changes only the first occurrence. A failed ASSERT leaves just this function, so the caller goes
// on with the text unchanged, but the test counts as failed.
void Replace(std::string* text, const std::string& from, const std::string& to) {
  const size_t at = text->find(from);
  ASSERT_NE(at, text->npos) << from;
  text->replace(at, from.size(), to);
}

// The street style with a second table, which is optional and has a query of its own.
std::string TwoTables() {
  std::string xml = kStreetStyle;
  // Copies the stretch from begin to the next end marker, renames the quoted words behind the
  // given attributes, and puts the copy right after the original. name="x" becomes name="x_more".
  const auto add = [&](const std::string& begin, const std::string& end, const std::regex& names) {
    const size_t at = xml.find(begin), after = xml.find(end, at) + end.size();
    std::string part = std::regex_replace(xml.substr(at, after - at), names, "$1\"$2_more\"");
    // Makes the copied table role optional. The copied query has no table_role tag, so this leaves
    // it unchanged.
    xml.insert(after, std::regex_replace(part, std::regex("(<table_role )"), "$1required=\"0\" "));
  };
  // The names in the role and the references in the query get the same ending, so the second query
  // points at the second table and its fields.
  add("<table_role ", "</table_role>", std::regex("( name=)\"(\\w+)\""));
  add("<query>", "</query>", std::regex("( role_ref=| field_role_ref=)\"(\\w+)\""));
  return xml;
}

std::vector<ComPtr<LE::RefDataStyle>> ReadStyles(const std::string& xml) {
  std::vector<ComPtr<LE::RefDataStyle>> styles;
  ComPtr<IUnknownEnum> list;
  EXPECT_EQ(S_OK, LE::ReadRefDataStyles(FromText(ToWide(xml).c_str()).Get(), list.Out()));
  // EXPECT_EQ does not stop the function, so the list may still be null here.
  for (ComPtr<IUnknown> style; list && list->Next(style.Out()) == S_OK;) {
    // The tests call members of the class itself, such as Identity(), so the interface is cast
    // down to the RefDataStyle behind it.
    styles.emplace_back(static_cast<LE::RefDataStyle*>(style.As<ILocatorStyle>().Get()));
  }
  return styles;
}

class RefDataStyleTest : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    // A static local outlives this function, so the builder class is there for all tests of the
    // suite and not only while the suite is set up.
    static ClassForTest<IndexBuilder, kIndexBuilderClass> builder;
    // The street table is made once and shared, so tests should only read it. Whatever a test
    // writes belongs in its own folder_.
    CreateStreetTable((*data_)["town.gpkg"]);
  }

  // What a workspace tells a style before it makes the locator.
  HRESULT Make(LE::RefDataStyle* style, const char16_t* name, ITrackCancel* tracker = nullptr) {
    const auto workspace = MakeObject<TestWorkspaceName>();
    workspace->kind = ILocatorWorkspaceName::kNothing;
    ComPtr<IPropertySet> properties;
    style->SetLocatorWorkspaceName(workspace.Get());
    // The properties are read, changed and set again, so the ones the style already holds are
    // kept.
    style->GetProperties(properties.Out());
    // The name becomes the name of the index file: "Town" gives Town.lox in the folder of the next
    // property.
    properties->SetProperty(u"SafeLocatorName", Variant(name));
    properties->SetProperty(u"DefaultPath", Variant(folder_ / u""));
    style->SetProperties(properties.Get());
    // Only the result of this call is returned, since it is the one that builds the index.
    return style->OnCreate(ILocatorEvents::kCreate, 0, nullptr, tracker);
  }
  // The definition that the workspace then stores.
  Document DefinitionOf(LE::RefDataStyle* style) {
    ComPtr<IPropertySet> metadata;
    Document document;
    // The style gets an empty property set and hands back the one with the definition, whose XML
    // document the tests then search.
    EXPECT_EQ(S_OK, style->UpdateMetadata(CreateObject<IPropertySet>(kXmlPropertySetClass).Get(),
                                          VARIANT_TRUE, metadata.Out()));
    metadata.As<IXmlPropertySet>()->GetDocument(document.Out());
    return document;
  }
  static ComPtr<ITable> Streets() { return OpenStreetTable((*data_)["town.gpkg"]); }
  // Names every entry of the test's folder, so a leftover temporary file would show up as well.
  std::vector<std::string> Files() const {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(folder_.Native())) {
      names.push_back(entry.path().filename());
    }
    // A directory is listed in no particular order, so the names are sorted before they are
    // compared.
    std::ranges::sort(names);
    return names;
  }

  struct Data {
    String operator[](const char* name) const { return folder / ToWide(name); }
    TempFolder folder;
  };
  // Made before any test runs and destroyed when the program ends, which takes the shared folder
  // with it.
  static inline const std::unique_ptr<Data> data_ = std::make_unique<Data>();
  // A new folder for each test, so the expected file lists start from nothing.
  TempFolder folder_;
};

int32_t CountOf(IXMLDOMNode* document, const char16_t* path) {
  ComPtr<IXMLDOMNodeList> nodes;
  document->selectNodes(path, nodes.Out());
  return static_cast<int32_t>(NodesOf(nodes.Get()).size());
}

std::string TextAt(const Document& document, const char16_t* path) {
  return TextOf(Find(document.Get(), path).Get());
}

TEST_F(RefDataStyleTest, MakesALocatorThatFindsAddresses) {
  // Starts from two tables and adds two things to follow: a property that has to reach the
  // locator, and a schema and a comment that nothing uses and that have to be left out.
  std::string xml = TwoTables();
  Replace(&xml, "base=\"one_side\">",
          "base=\"one_side\"><properties><prop name=\"OfSchema\">yes</prop></properties>");
  Replace(&xml, "<mapping_schemas>",
          "<mapping_schemas><!-- unused --><mapping_schema name=\"other\"/>");
  const auto style = ReadStyles(xml)[0];
  // The definition before the first attempt, kept to show that a failed Make does not change the
  // style.
  const std::string before = MarkupOf(DefinitionOf(style.Get()).Get());

  // Without the required table nothing happens at all.
  EXPECT_EQ(E_FAIL, Make(style.Get(), u"Town"));
  EXPECT_THAT(Files(), ElementsAre());
  EXPECT_EQ(before, MarkupOf(DefinitionOf(style.Get()).Get()));

  const ComPtr<ITable> streets = Streets();
  // Both roles get the same street table, the optional second one too, so both roles and both
  // queries reach the definition.
  ASSERT_EQ(S_OK, AssignTables(style->Identity(), {streets.Get(), streets.Get()}));
  ASSERT_EQ(S_OK, style->SetMinimumMatchScore(61));
  ASSERT_EQ(S_OK, Make(style.Get(), u"Town"));
  EXPECT_THAT(Files(), ElementsAre("Town.lox"));
  const Document made = DefinitionOf(style.Get());
  // The finished locator has one ref_data in place of the list of styles. The schema with a base
  // needs that base too, so two named schemas stay, while the unused one and the comment are gone.
  for (const auto& [path, count] : {std::pair(u"/locators/locator/ref_data", 1),
                                    {u"//ref_data_styles", 0},
                                    {u"//ref_data/table_roles/table_role", 2},
                                    {u"//ref_data/data_source/queries/query", 2},
                                    {u"//data_source", 1},
                                    {u"//mapping_schema[@name]", 2},
                                    {u"//mapping_schemas/comment()", 0},
                                    {u"/locators/locator/metadata", 1}}) {
    EXPECT_EQ(CountOf(made.Get(), path), count) << ToUtf8(path);
  }
  EXPECT_EQ(TextAt(made, u"//style_name"), "Sample - Ranges");
  EXPECT_EQ(TextAt(made, u"//style_desc"), TextAt(made, u"/locators/locator/desc"));
  EXPECT_EQ(TextAt(made, u"//prop[@name='OfSchema']"), "yes");
  // The score set through the interface before Make is written down as a property of the locator.
  EXPECT_EQ(TextAt(made, u"//prop[@name='MinimumMatchScore']"), "61");

  // Whoever opens the locator has these two files.
  BString text;
  // The definition goes through its text on purpose, so nothing can depend on objects that only
  // the style holds.
  made->getXml(text.Out());
  const auto definition = MakeObject<LE::Configuration>();
  ASSERT_EQ(S_OK, definition->LoadFromString(text.c_str()));
  ComPtr<IQuery> query;
  ComPtr<IDataManager> index;
  ASSERT_EQ(S_OK, OpenParserWithOwnDataManager(
                      definition.Get(), MakeObject<StorageFile>(folder_ / u"Town.lox", "rb").Get(),
                      true, query.Out(), index.Out()));
  const auto parser = query.As<IParserQuery>();
  // 150 is even and lies within 100 to 198, the range on the left side of the first block of N
  // MAIN ST.
  ASSERT_EQ(S_OK, parser->ParseText(u"150 N Main St", VARIANT_TRUE, VARIANT_FALSE));
  // Contains, because other candidates may stand beside the full match.
  EXPECT_THAT(Answers(parser), testing::Contains(u"100 150 N MAIN ST, Springfield, MA 01101"));

  // A second locator from the same style.
  ASSERT_EQ(S_OK, Make(style.Get(), u"Second"));
  // Making a second locator leaves the index of the first in place, and the definition has its
  // ref_data once and not twice.
  EXPECT_THAT(Files(), ElementsAre("Second.lox", "Town.lox"));
  EXPECT_EQ(CountOf(DefinitionOf(style.Get()).Get(), u"//ref_data"), 1);
}

TEST_F(RefDataStyleTest, BringsItsOwnInputsGrammarAndCategories) {
  std::string xml = kStreetStyle;
  // Inputs, grammar and categories are given inside the style here, so they have to move from
  // there into the locator.
  Replace(
      &xml, "</ref_data_style>",
      "<inputs><default_input name=\"Line\" grammar_ref=\"OneLine\"/><input name=\"Floor\">"
      "<recognized_name>Level</recognized_name></input></inputs>"
      "<multiline_grammar><multiline_def name=\"Own\"><alt/></multiline_def></multiline_grammar>"
      "<categories><category/></categories></ref_data_style>");
  // These elements belong to the locator and not to the style. The alias table comes with a path
  // and a table name, which must not be passed on to a locator made from the style.
  Replace(
      &xml, "<ref_data_styles>",
      "<metadata><idinfo/></metadata><placename_alias_table><workspace_properties><factory_progid>"
      "vrelTassvirn.FileWorkspaceFactory</factory_progid><path>private.gpkg</path>"
      "</workspace_properties><table>patients</table><alias_field><field_name>Place"
      "</field_name></alias_field><address_fields><field>Street</field></address_fields>"
      "</placename_alias_table><version>10.1</version><ref_data_styles>");
  // Takes the description away, so the test can see what is written without one and where a later
  // one is put.
  Replace(&xml, "<desc>Streets with numbers on two sides</desc>", "");
  const auto style = ReadStyles(xml)[0];
  ASSERT_EQ(S_OK, AssignTables(style->Identity(), {Streets().Get()}));
  ASSERT_EQ(S_OK, Make(style.Get(), u"Town"));
  const Document made = DefinitionOf(style.Get());
  // The inputs of the style end up in one inputs element, not in a second one beside others.
  EXPECT_EQ(CountOf(made.Get(), u"//inputs"), 1);
  EXPECT_EQ(TextAt(made, u"//inputs/input[@name='Floor']/recognized_name"), "Level");
  // The multiline grammar has to be the first child of the locator's grammar, not merely somewhere
  // in it.
  EXPECT_EQ(NameOf(Find(made.Get(), u"/locators/locator/grammar/*[1]").Get()), "multiline_grammar");
  EXPECT_EQ(CountOf(made.Get(), u"//multiline_def"), 1);
  EXPECT_EQ(CountOf(made.Get(), u"//categories/category"), 1);
  // The metadata that was already there and the metadata written for the locator come to one
  // element.
  EXPECT_EQ(CountOf(made.Get(), u"/locators/locator/metadata"), 1);
  EXPECT_EQ(TextAt(made, u"//placename_alias_table/alias_field/field_name"), "Place");
  EXPECT_EQ(CountOf(made.Get(), u"//placename_alias_table/table"), 0);  // the user names tables
  EXPECT_EQ(TextAt(made, u"//style_desc"), "");  // without this element it would not open
  ASSERT_EQ(S_OK, style->SetDescription(u"Made on Monday"));
  ASSERT_EQ(S_OK, Make(style.Get(), u"Town"));
  // The new description has to stand in its own place among the children, right before the
  // version, and not at the end.
  EXPECT_EQ(
      NameOf(
          Find(DefinitionOf(style.Get()).Get(), u"//locator/desc/following-sibling::*[1]").Get()),
      "version");
}

// Alternate names in a table of their own, and no name that could stand in a query as it is.
TEST_F(RefDataStyleTest, JoinsTablesWhateverTheirNames) {
  // The names begin with a digit or contain blanks, a hyphen or quotes, so a query works only if
  // it quotes each of them. The two roles are joined by "1st key" and "Place-Id".
  const auto style = ReadStyles(R"(<locators><locator><name>Sample</name><plugins/>
<inputs><default_input name="Line" grammar_ref="Line"/></inputs>
<ref_data_styles><ref_data_style><name>Joined</name><table_roles>
 <table_role name="places"><field_roles><field_role name="point" is_geometry="true"/>
  <field_role name="key"><preferred_name>1st key</preferred_name></field_role></field_roles></table_role>
 <table_role name="names"><field_roles>
  <field_role name="other key"><preferred_name>Place-Id</preferred_name></field_role>
  <field_role name="name"><preferred_name>Full name</preferred_name></field_role></field_roles></table_role>
 </table_roles><data_source><mapping_schema ref="names"/><queries><query>
  <tables><table role_ref="places"/><table role_ref="names"/></tables>
  <fields><field ref="Shape" field_role_ref="point"/><field ref="Name" field_role_ref="name"/></fields>
  <join_clause><field_ref field_role_ref="key"/>=<field_ref field_role_ref="other key"/></join_clause>
 </query></queries></data_source></ref_data_style></ref_data_styles>
<mapping_schemas><mapping_schema name="names" geom_type="point">
 <fields><field name="Shape"/><field name="Name" grammar_ref="Name"/></fields>
 <index><dictionary ref="Name" search="true"/><relationship><field_ref ref="Name"/></relationship>
  <reverse_relationship><field_ref ref="Name"/></reverse_relationship></index>
</mapping_schema></mapping_schemas>
<grammar><section><def name="Name"/><def name="Line"><alt ref="Name"/></def></section></grammar>
</locator></locators>)")[0];
  const String file = folder_ / u"a.gpkg";
  ASSERT_EQ(S_OK, CreateWorkspaceFile(file.c_str()));
  ComPtr<IWorkspace> workspace;
  ComPtr<ITable> places, names;
  ComPtr<ICursor> cursor;
  CreateObject<IWorkspaceFactory>(kFileWorkspaceFactoryClass)
      ->OpenFromPath(file.c_str(), 0, workspace.Out());
  const auto store = workspace.As<ITableStore>();
  ASSERT_EQ(S_OK, store->CreateTable(
                      u"1st places",
                      MakeFields({{u"1st key", kFieldInt32}, {u"Shape", kFieldGeometry}}).Get(),
                      nullptr, nullptr, nullptr, places.Out()));
  ASSERT_EQ(S_OK,
            store->CreateTable(
                u"Other \"names\"",
                MakeFields({{u"Place-Id", kFieldInt32}, {u"Full name", kFieldText, 40}}).Get(),
                nullptr, nullptr, nullptr, names.Out()));
  // The position of the first value is looked up by name instead of assumed, so a column that the
  // store puts in front does no harm.
  const int32_t first_place = FindField(places.Get(), u"1st key");
  const int32_t first_name = FindField(names.Get(), u"Place-Id");
  places->OpenInsertCursor(VARIANT_TRUE, cursor.Out());
  ASSERT_EQ(S_OK, Insert(cursor.Get(), places.Get(), {Variant(7), Variant(MakePoint(1, 2))},
                         first_place));
  // The rows are flushed before the same variable takes the cursor of the other table.
  ASSERT_EQ(S_OK, cursor->Flush());
  names->OpenInsertCursor(VARIANT_TRUE, cursor.Out());
  for (const char16_t* name : {u"City Hall", u"Old Town Hall"}) {
    // Both names carry key 7, the key of the only place, so the join has to give two records for
    // one point.
    ASSERT_EQ(S_OK, Insert(cursor.Get(), names.Get(), {Variant(7), Variant(name)}, first_name));
  }
  ASSERT_EQ(S_OK, cursor->Flush());
  // Lets go of the last insert cursor before the locator reads the tables.
  cursor.Reset();

  ASSERT_EQ(S_OK, AssignTables(style->Identity(), {places.Get(), names.Get()}));
  ASSERT_EQ(S_OK, Make(style.Get(), u"Places"));
  const auto definition = MakeObject<LE::Configuration>();
  ASSERT_EQ(S_OK, definition->LoadFromDocument(DefinitionOf(style.Get()).Get(), nullptr));
  // The loaded definition is given the same folder that Make gave to the style.
  definition->settings().definition.Get()->SetProperty(u"DefaultPath", Variant(folder_ / u""));
  ComPtr<IQuery> records;
  ASSERT_EQ(S_OK, definition->GetRefDataDescription(records.Out()));
  StringArray found;
  for (Variant name; records->NextRecord() == S_OK;) {
    // The values follow the fields of the query: 0 is the shape and 1 the name.
    EXPECT_EQ(S_OK, records->GetValue(1, name.Out()));
    found.push_back(ToText(name));
  }
  EXPECT_THAT(found, ElementsAre(u"City Hall", u"Old Town Hall"));
}

// A table without street names makes no locator of streets, until the host says which column it is.
TEST_F(RefDataStyleTest, NeedsAColumnForEachRequiredField) {
  std::string xml = kStreetStyle;
  // The table has a column called name and none called road, so the required field finds no column
  // by itself.
  Replace(&xml, "<preferred_name>name</preferred_name>", "<preferred_name>road</preferred_name>");
  const auto style = ReadStyles(xml)[0];
  ASSERT_EQ(S_OK, AssignTables(style->Identity(), {Streets().Get()}));
  EXPECT_EQ(E_FAIL, Make(style.Get(), u"Town"));
  // The missing column is noticed before any index file is left behind.
  EXPECT_THAT(Files(), ElementsAre());

  ComPtr<IEnumReferenceDataTable> tables;
  ComPtr<IReferenceDataTable> table;
  ComPtr<IEnumReferenceDataField> fields;
  ASSERT_EQ(S_OK, style->GetTables(tables.Out()));
  ASSERT_EQ(S_OK, tables->Next(table.Out()));
  ASSERT_EQ(S_OK, table->Fields(fields.Out()));
  for (ComPtr<IReferenceDataField> field; fields->Next(field.Out()) == S_OK;) {
    BString role;
    field->Name(role.Out());
    // The column is set on the field that the style hands out. The next Make with the same style
    // then succeeds without the tables being assigned again.
    if (role.View() == u"nm") field.As<IReferenceDataFieldEdit>()->SetFieldName(u"name");
  }
  EXPECT_EQ(S_OK, Make(style.Get(), u"Town"));
}

// Areas are answered by a point in them.
TEST_F(RefDataStyleTest, MakesLocatorsOfAreas) {
  // The locator answers with a point though its table holds polygons: the schema passes the stored
  // shape to the plugin called middle, which computes a point from it.
  const auto style = ReadStyles(R"(<locators><locator><name>Sample</name>
<plugins><plugin name="middle"><builtin>CalculatePolygonCentroid</builtin></plugin></plugins>
<inputs><default_input name="Line" grammar_ref="Line"/></inputs>
<ref_data_styles><ref_data_style><name>Areas</name><table_roles>
 <table_role name="areas"><field_roles><field_role name="area" is_geometry="true" required="true"/>
  <field_role name="name" required="true"><preferred_name>name</preferred_name></field_role>
 </field_roles></table_role></table_roles>
 <data_source type="indexed"><mapping_schema ref="areas"/><queries><query>
  <tables><table role_ref="areas"/></tables>
  <fields><field ref="Shape" field_role_ref="area"/><field ref="Name" field_role_ref="name"/></fields>
 </query></queries></data_source></ref_data_style></ref_data_styles>
<mapping_schemas><mapping_schema name="areas" geom_type="polygon">
 <fields><field name="Shape"/><field name="Name" grammar_ref="Name"/></fields>
 <index><dictionary ref="Name" search="true"/><relationship><field_ref ref="Name"/></relationship>
  <reverse_relationship><field_ref ref="Name"/></reverse_relationship></index>
 <outputs><output component="Shape" type="geometry"/></outputs>
 <get_geometry_method ref="middle"><parameter><field_value ref="Shape"/></parameter>
 </get_geometry_method>
</mapping_schema></mapping_schemas>
<grammar><section><def name="Name"/><def name="Line"><alt><elt ref="Name" search_context="a"/>
 <result><search_value ref="a"/></result></alt></def></section></grammar></locator></locators>)")
      [0];
  const String file = folder_ / u"a.gpkg";
  ASSERT_EQ(S_OK, CreateWorkspaceFile(file.c_str()));
  ComPtr<IWorkspace> workspace;
  ComPtr<ITable> areas;
  ComPtr<ICursor> cursor;
  CreateObject<IWorkspaceFactory>(kFileWorkspaceFactoryClass)
      ->OpenFromPath(file.c_str(), 0, workspace.Out());
  const ComPtr<IFields> fields =
      MakeFields({{u"name", kFieldText, 40}, {u"shape", kFieldGeometry}});
  ComPtr<IField> shape_field;
  ComPtr<IGeometryDefinition> areas_only;
  // Field 1 is the shape column. Its geometry type has to be narrowed to polygons before the table
  // is created from these fields.
  fields->GetField(1, shape_field.Out());
  shape_field->GetGeometryDefinition(areas_only.Out());
  areas_only->SetGeometryType(IGeometry::kPolygon);
  ASSERT_EQ(S_OK, workspace.As<ITableStore>()->CreateTable(u"Areas", fields.Get(), nullptr, nullptr,
                                                           nullptr, areas.Out()));
  // Two squares: a whole one, and one with its middle cut out.
  auto whole = CreateObject<IPointCollection>(kPolygonClass),
       ring = CreateObject<IPointCollection>(kPolygonClass);
  // Each ring is closed, with its first point repeated at the end. The first five points go
  // clockwise around a square from 0 to 4; the other five go the opposite way around a square from
  // 1 to 3, which makes them a hole.
  const double xy[] = {0, 0, 0, 4, 4, 4, 4, 0, 0, 0, 1, 1, 3, 1, 3, 3, 1, 3, 1, 1};
  const uint32_t starts[] = {0, 5};
  // Both shapes read the same array: the whole square takes one part of five points, the ring two
  // parts and all ten.
  whole->SetPoints(1, starts, 5, xy, nullptr, nullptr);
  ring->SetPoints(2, starts, 10, xy, nullptr, nullptr);
  areas->OpenInsertCursor(VARIANT_TRUE, cursor.Out());
  const int32_t first = FindField(areas.Get(), u"name");
  ASSERT_EQ(S_OK, Insert(cursor.Get(), areas.Get(), {u"Green", Variant(whole)}, first));
  ASSERT_EQ(S_OK, Insert(cursor.Get(), areas.Get(), {u"Ring", Variant(ring)}, first));
  ASSERT_EQ(S_OK, cursor->Flush());
  // The cursor is released before the locator is made from the table.
  cursor.Reset();

  ASSERT_EQ(S_OK, AssignTables(style->Identity(), {areas.Get()}));
  ASSERT_EQ(S_OK, Make(style.Get(), u"Areas"));
  const auto definition = MakeObject<LE::Configuration>();
  ASSERT_EQ(S_OK, definition->LoadFromDocument(DefinitionOf(style.Get()).Get(), nullptr));
  ComPtr<IQuery> query;
  ComPtr<IDataManager> index;
  ASSERT_EQ(S_OK, OpenParserWithOwnDataManager(
                      definition.Get(), MakeObject<StorageFile>(folder_ / u"Areas.lox", "rb").Get(),
                      true, query.Out(), index.Out()));
  for (const char16_t* name : {u"Green", u"Ring"}) {
    Variant found;
    ASSERT_EQ(S_OK, query.As<IParserQuery>()->ParseText(name, VARIANT_TRUE, VARIANT_FALSE));
    ASSERT_EQ(S_OK, query->NextRecord()) << ToUtf8(name);
    ASSERT_EQ(S_OK, query->GetValue(IQuery::kCandidate, found.Out()));
    ComPtr<IGeometry> shape;
    double x = 0, y = 0;
    ASSERT_EQ(S_OK, ObjectOf<ICandidate>(found)->GetShape(shape.Out()));
    ASSERT_TRUE(shape.As<IPoint>());
    shape.As<IPoint>()->GetXY(&x, &y);
    // The larger of the two distances from (2, 2), so all points on a square around the middle
    // have the same value: 1 on the edge of the hole and 2 on the outer edge.
    const double from_middle = std::max(std::abs(x - 2), std::abs(y - 2));
    // A view compares the characters; two plain pointers would be compared by address.
    if (name == std::u16string_view(u"Green")) {
      EXPECT_LT(from_middle, 1e-6);
    } else {
      // The middle of the ring lies in its hole, so the answer has to be moved into the band
      // around it. A point at (0.5, 2) gives 1.5 and passes, while (2, 2) gives 0 and does not.
      EXPECT_TRUE(from_middle > 1 && from_middle < 2) << x << " " << y;
    }
  }
}

TEST_F(RefDataStyleTest, KeepsTheOldIndexWhenABuildFails) {
  const auto style = ReadStyles(kStreetStyle)[0];
  ASSERT_EQ(S_OK, AssignTables(style->Identity(), {Streets().Get()}));
  ASSERT_EQ(S_OK, Make(style.Get(), u"Town"));
  std::string before, after;
  ReadWholeFile(folder_ / u"Town.lox", &before);
  const auto tracker = MakeObject<HostTracker>(nullptr);
  // Cancelled before the build begins, so the first question about it already ends the build.
  tracker->Cancel();
  // The first name has an index to lose and the second has none, so the two calls check that the
  // old file is kept and that no new one is started.
  EXPECT_EQ(E_ABORT, Make(style.Get(), u"Town", tracker.Get()));
  EXPECT_EQ(E_ABORT, Make(style.Get(), u"New", tracker.Get()));
  ReadWholeFile(folder_ / u"Town.lox", &after);
  // Compared with == inside EXPECT_TRUE, so a difference does not print two binary files.
  EXPECT_TRUE(before == after);
  // Neither New.lox nor any temporary file may be left.
  EXPECT_THAT(Files(), ElementsAre("Town.lox"));
}

}  // namespace

}  // namespace Vrel
