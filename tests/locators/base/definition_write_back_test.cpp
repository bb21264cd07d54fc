// What hosts have set and assigned, written back into a definition.
#include <gmock/gmock.h>

#include "locators/base/orimund_locator_base.h"
#include "module/values/variants.h"
#include "platform/data/store_fixture.h"
#include "platform/system/files.h"
#include "platform/xml/documents.h"

namespace Vrel {

namespace {

// The queries refer to "Streets" and "LABEL" while the roles are named "streets" and "label", so
// references must be resolved without regard to case. The role "none" has neither a geometry mark
// nor a preferred name, so no column can be found for it. The second query needs the optional
// table role "names" as well.
constexpr char16_t kDefinition[] =
    uR"(<locators><locator><plugins/>
<properties><prop name="Old">1</prop><prop name="MinimumMatchScore">60</prop></properties>
<inputs><input name="City"><recognized_name>Town</recognized_name></input>
 <input name="Floor"><recognized_name>Level</recognized_name></input>
 <default_input name="Line"/></inputs>
<table_roles>
 <table_role name="streets"><table_name>old</table_name><field_roles>
  <field_role name="line" is_geometry="true"/>
  <field_role name="label"><preferred_name>Full name</preferred_name></field_role>
  <field_role name="none"/></field_roles></table_role>
 <table_role name="names" required="false"><field_roles>
  <field_role name="other"><preferred_name>Name</preferred_name></field_role>
 </field_roles></table_role>
</table_roles>
<data_source><queries>
 <query><tables><table role_ref="Streets"/></tables>
  <fields><field field_role_ref="line"/><field field_role_ref="label"/><field field_role_ref="none"/></fields>
  <selection_clause>not <field_ref field_role_ref="LABEL"/> is null</selection_clause></query>
 <query><tables><table role_ref="streets"/><table role_ref="names"/></tables>
  <fields><field field_role_ref="other"/></fields>
  <join_clause dbms="default"><field_ref field_role_ref="label"/>=<field_ref field_role_ref="other"/></join_clause>
  </query>
</queries></data_source></locator></locators>)";

// Makes the protected writing methods and the members they read reachable from the tests.
// UpdateMetadata is overridden only so that the class can be instantiated.
class Locator final : public OrimundLocatorBase {
 public:
  HRESULT UpdateMetadata(IPropertySet*, VARIANT_BOOL, IPropertySet**) override { return E_NOTIMPL; }
  using OrimundLocatorBase::EnsureInitialized;
  using OrimundLocatorBase::recognized_names_;
  using OrimundLocatorBase::table_roles_;
  using OrimundLocatorBase::WriteLocatorSettings;
  using OrimundLocatorBase::WriteQueries;
  using OrimundLocatorBase::WriteTableRole;

 private:
  // Parses its own copy of the definition. What the tests write goes into the fixture's separate
  // document, so a repeated write starts from unchanged settings here and an already changed
  // document there.
  HRESULT Initialize() override {
    definition_ = MakeObject<LE::Configuration>();
    HRESULT hr = definition_->LoadFromString(kDefinition);
    return Failed(hr) ? hr : definition_->SetProperties(properties_.Get());
  }
};

class DefinitionWriteBackTest : public StoreTest {
 protected:
  // The properties must be in place before EnsureInitialized, because Initialize lays them over
  // the definition. One recognized name is an array and the other a plain text, so both kinds of
  // value reach the writer.
  void SetUp() override {
    StoreTest::SetUp();
    ASSERT_EQ(S_OK, LE::ReadTableRoles(element_.Get(), &locator_->table_roles_));
    locator_->recognized_names_ = NewPropertySet();
    locator_->recognized_names_->SetProperty(u"City", StringArrayToSafeArray({u"Ort", u"Stadt"}));
    locator_->recognized_names_->SetProperty(u"Line", Variant(u"Address"));
    const auto properties = NewPropertySet();
    properties->SetProperty(u"DefaultPath", Variant(folder_ / u""));
    properties->SetProperty(u"MailPassword", Variant(u"open sesame"));
    ASSERT_EQ(S_OK, locator_->SetProperties(properties.Get()));
    ASSERT_EQ(S_OK, locator_->EnsureInitialized());
  }
  // Creates the table with the given column, adds a Shape column if wanted, and gives it to the
  // role at that index. The workspace file is made only when missing, so two calls with the same
  // file put their tables side by side. A later call for the same role replaces its table.
  void Assign(size_t role, const char16_t* table, const char16_t* column, bool shapes,
              const char16_t* file = kFile) {
    if (!FileExists(folder_ / file)) {
      ASSERT_EQ(S_OK, CreateWorkspaceFile((folder_ / file).c_str()));
    }
    const ComPtr<IWorkspace> workspace = Open(folder_ / file);
    const auto fields = shapes ? MakeFields({{column, kFieldText, 40}, {u"Shape", kFieldGeometry}})
                               : MakeFields({{column, kFieldText, 40}});
    ComPtr<ITable> made;
    ASSERT_EQ(S_OK, workspace.As<ITableStore>()->CreateTable(table, fields.Get(), nullptr, nullptr,
                                                             nullptr, made.Out()));
    ASSERT_EQ(S_OK, locator_->table_roles_[role]->SetDataset(made.Get()));
  }
  // The texts or attributes that a path selects.
  std::vector<std::string> Texts(const char16_t* path) {
    // Paths are relative to the locator element, and results come in document order, which the
    // expected lists rely on.
    std::vector<std::string> texts;
    ComPtr<IXMLDOMNodeList> nodes;
    element_->selectNodes(path, nodes.Out());
    for (const Node& node : NodesOf(nodes.Get())) texts.push_back(TextOf(node.Get()));
    return texts;
  }

  ComPtr<Locator> locator_ = MakeObject<Locator>();
  // Declared before element_, since members are initialized in order of declaration and element_
  // is looked up in this document.
  Document document_ = FromText(kDefinition);
  Node element_ = Find(document_.Get(), u"locators/locator");
};

TEST_F(DefinitionWriteBackTest, NamesTablesColumnsAndTheirWorkspace) {
  Assign(0, u"1st Streets", u"Full name", true);
  ASSERT_EQ(S_OK, locator_->WriteTableRole(Find(element_.Get(), u"table_roles/table_role").Get()));
  EXPECT_THAT(Texts(u"table_roles/table_role[1]//table_name"), testing::ElementsAre("1st Streets"));
  // The order is that of the field roles: line takes the geometry column, label its preferred
  // name, and none stays empty.
  EXPECT_THAT(Texts(u"table_roles/table_role[1]//field_name"),
              testing::ElementsAre("Shape", "Full name", ""));

  // Twice gives the same.
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(S_OK, locator_->WriteQueries(Find(element_.Get(), u"data_source").Get()));
    // A single table remains: the second query is left out because nothing has been assigned to
    // the optional role "names".
    EXPECT_THAT(Texts(u"data_source//table"), testing::ElementsAre("1st Streets"));
    // Names with a leading digit or a space are quoted as one whole, table and column together.
    EXPECT_THAT(Texts(u"data_source//field"),
                testing::ElementsAre("\"1st Streets.Shape\"", "\"1st Streets.Full name\"", ""));
    EXPECT_THAT(Texts(u"data_source//selection_clause/field_ref/@name"),
                testing::ElementsAre("\"1st Streets.Full name\""));
    // DefaultPath is the folder of the file, so the relative path is the bare file name.
    EXPECT_THAT(Texts(u"data_source/workspace_properties/path"), testing::ElementsAre("town.gpkg"));
  }
  // Absolute, when the locator and its data do not move together.
  locator_->SetUseRelativePaths(VARIANT_FALSE);
  ASSERT_EQ(S_OK, locator_->WriteQueries(Find(element_.Get(), u"data_source").Get()));
  EXPECT_THAT(Texts(u"data_source/workspace_properties/path"),
              testing::ElementsAre(ToUtf8(folder_ / kFile)));
}

TEST_F(DefinitionWriteBackTest, NeedsAllTablesInOneWorkspace) {
  const auto write = [&] {
    return locator_->WriteQueries(Find(element_.Get(), u"data_source").Get());
  };
  EXPECT_EQ(E_FAIL, write());  // nobody has assigned the required one
  Assign(0, u"Streets", u"Full name", true);
  // The column "Other" is not the preferred "Name", so the field role in the join clause has no
  // column and the query cannot be written.
  Assign(1, u"Others", u"Other", false);
  EXPECT_EQ(E_FAIL, write()) << "no column joins the tables";
  Assign(1, u"Names", u"Name", false);
  ASSERT_EQ(S_OK, write());
  // Only the name with a space is quoted; "Names.Name" stands as it is.
  EXPECT_THAT(Texts(u"data_source//join_clause/field_ref/@name"),
              testing::ElementsAre("\"Streets.Full name\"", "Names.Name"));
  // Same table and column as in the call that worked, but in a second file. One set of workspace
  // properties cannot describe both.
  Assign(1, u"Names", u"Name", false, u"other.gpkg");
  EXPECT_EQ(E_FAIL, write());
}

TEST_F(DefinitionWriteBackTest, WritesWhatHostsHaveSet) {
  locator_->SetMinimumMatchScore(70);
  locator_->SetAliasColumn(u"Place");
  // The second round shows that values are replaced in place: 60 becomes 70 once, and no second
  // prop, alias field or recognized name is added.
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(S_OK, locator_->WriteLocatorSettings(element_.Get()));
    EXPECT_THAT(Texts(u"properties/prop[@name='MinimumMatchScore']"), testing::ElementsAre("70"));
    EXPECT_THAT(Texts(u"properties/prop[@name='Old']"), testing::ElementsAre("1"));
    EXPECT_THAT(Texts(u"placename_alias_table/alias_field/field_name"),
                testing::ElementsAre("Place"));
    // Hosts know nothing of a floor.
    EXPECT_THAT(Texts(u"inputs//recognized_name"),
                testing::ElementsAre("Ort", "Stadt", "Level", "Address"));
  }
  // The stored text is neither empty nor the password as the host gave it.
  EXPECT_THAT(Texts(u"properties/prop[@name='MailPassword']"),
              testing::ElementsAre(testing::Not(testing::AnyOf("", "open sesame"))));
}

}  // namespace

}  // namespace Vrel
