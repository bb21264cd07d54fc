/*
 * Reads table roles from the XML of a style and checks what they report, which datasets they
 * accept and how a dataset changes them. The fixture reads one definition with two roles before
 * each of its tests: the first has a geometry field, the second has no fields. A test then looks
 * at the parsed data through Role() or asks the COM methods; SetDataset is the step that replaces
 * table and field names. The last test needs no store and passes damaged definitions to
 * ReadTableRoles.
 */
#include "styles/table_role_info.h"

#include <gmock/gmock.h>

#include "module/values/variants.h"
#include "platform/data/arrays.h"
#include "platform/data/property_set.h"
#include "platform/data/store_fixture.h"
#include "platform/geoprocessing/catalog_filters.h"
#include "platform/xml/documents.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

// Streets has no required attribute and still counts as required, while the field Zone without one
// does not. The element other has to be passed over, and TRUE, 1 and true are read alike.
constexpr const char16_t* kRoles =
    uR"(<style><!--x--><table_roles><other/>
  <table_role name="Streets">
    <desc>A street</desc><desc xml:lang="de">Eine Straße</desc>
    <display_name>Street table</display_name>
    <field_roles>
      <field_role name="Shape" is_geometry="TRUE" required="1"/>
      <field_role name="StreetName" required="true">
        <display_name>Street name</display_name>
        <preferred_name>STREET</preferred_name><preferred_name>name</preferred_name>
      </field_role>
      <field_role name="Zone"><preferred_name>ZIP</preferred_name><field_name>old</field_name>
      </field_role>
    </field_roles>
  </table_role>
  <table_role name="Names" required="false"><table_name>N</table_name><field_roles/></table_role>
</table_roles></style>)";

class TableRoleInfoTest : public StoreTest {
 protected:
  void SetUp() override {
    StoreTest::SetUp();
    ASSERT_EQ(LE::ReadTableRoles(Top(FromText(kRoles)).Get(), &roles_), S_OK);
    // The tests index roles_[0] and roles_[1] without a check. A failed ASSERT in SetUp keeps
    // GoogleTest from running the test body.
    ASSERT_EQ(roles_.size(), 2u);
  }
  StringArray FieldNames() {
    StringArray names;
    for (const auto& field : roles_[0]->Role().fields) names.push_back(field->Role().field_name);
    return names;
  }
  std::vector<ComPtr<LE::TableRoleInfo>> roles_;
};

// Takes the getter as a pointer to member, so that one helper serves Name and DisplayName. A
// failing getter is recorded, but the caller goes on.
template <class Object>
String TextOf(Object* object, HRESULT (Object::*get)(BSTR*)) {
  BString text;
  EXPECT_EQ((object->*get)(text.Out()), S_OK);
  return text.Str();
}

TEST_F(TableRoleInfoTest, TellsWhatTheDefinitionSays) {
  const LE::TableRole& streets = roles_[0]->Role();
  EXPECT_TRUE(streets.required && streets.has_shapes);
  EXPECT_EQ(streets.display_name, u"Street table");
  const LE::TableRole& names = roles_[1]->Role();
  EXPECT_FALSE(names.required || names.has_shapes);
  // Without a display_name element the name attribute is shown.
  EXPECT_EQ(names.display_name, u"Names");
  EXPECT_EQ(names.table_name, u"N");

  ComPtr<IEnumReferenceDataField> fields;
  ASSERT_EQ(roles_[0]->Fields(fields.Out()), S_OK);
  std::vector<std::string> walked;
  ComPtr<IReferenceDataField> field;
  while (fields->Next(field.Out()) == S_OK) {
    // VARIANT_TRUE is -1, so %d prints a set flag as -1. "Shape//-1-10/0" thus reads: no display
    // name, geometry -1, required -1, ID 0, no preferred names. Unlike a role, a field does not
    // show its name in place of a display name.
    VARIANT_BOOL geometry, required, is_id;
    field->IsGeometry(&geometry);
    field->Required(&required);
    field->IsID(&is_id);
    Variant preferred;
    StringArray texts;
    EXPECT_EQ(field.As<IReferenceDataFieldEdit>()->PreferredNames(preferred.Out()), S_OK);
    GetBstrArrayFromVariant(preferred, &texts);
    walked.push_back(
        ToUtf8(Format(u"%s/%s/%d%d%d/%d", TextOf(field.Get(), &IReferenceDataField::Name),
                      TextOf(field.Get(), &IReferenceDataField::DisplayName), geometry, required,
                      is_id, texts.size())));
  }
  EXPECT_THAT(walked,
              ElementsAre("Shape//-1-10/0", "StreetName/Street name/0-10/2", "Zone//000/1"));
}

TEST_F(TableRoleInfoTest, ShowsOnlyDatasetsOfTheRightKind) {
  // The role with a geometry field must offer feature classes, the other one tables. The class ID
  // can be had from the filter object and from the list, and both must agree.
  for (int i = 0; i < 2; ++i) {
    ComPtr<IArray> filters, classes;
    ComPtr<IUnknown> item;
    GUID filter, clsid;
    ASSERT_EQ(roles_[i]->Filters(filters.Out()), S_OK);
    ASSERT_EQ(filters->Element(0, item.Out()), S_OK);
    ASSERT_EQ(item.As<IPersist>()->GetClassID(&filter), S_OK);
    ASSERT_EQ(roles_[i]->FilterClassIDs(classes.Out()), S_OK);
    ASSERT_EQ(classes->Element(0, item.Out()), S_OK);
    ASSERT_EQ(item.As<IClassIdentifier>()->Get(&clsid), S_OK);
    EXPECT_EQ(filter, i == 0 ? kFeatureClassFilterClass : kTableFilterClass);
    EXPECT_EQ(clsid, filter);
    EXPECT_EQ(CountOf(filters.Get()), 1);
  }
}

TEST_F(TableRoleInfoTest, ChoosesFieldsOfItsDataset) {
  const ComPtr<IWorkspace> workspace = Open();
  const ComPtr<ITable> streets = Create(workspace.Get(), u"Streets", /*shapes=*/true);
  const ComPtr<ITable> plain = Create(workspace.Get(), u"Plain");
  ComPtr<IName> name;
  ASSERT_EQ(streets.As<IDataset>()->GetFullName(name.Out()), S_OK);

  EXPECT_EQ(roles_[0]->SetDataset(nullptr), S_OK);
  EXPECT_FALSE(roles_[0]->Role().dataset);
  ASSERT_EQ(roles_[0]->SetDataset(name.Get()), S_OK);
  // STREET is not matched, so StreetName takes its second preferred name, in the spelling of the
  // table: name becomes Name. Zone finds no ZIP and keeps old from its field_name.
  EXPECT_THAT(FieldNames(), ElementsAre(u"Shape", u"Name", u"old"));
  EXPECT_EQ(roles_[0]->Role().table_name, u"Streets");
  ComPtr<IUnknown> dataset;
  ASSERT_EQ(roles_[0]->Dataset(dataset.Out()), S_OK);
  EXPECT_TRUE(SameContent(dataset.Get(), name.Get()));

  // What is no table changes nothing.
  const ComPtr<IUnknown> others[] = {NewArray(), CreateObject<IDatasetName>(kTableNameClass),
                                     workspace};
  // The name object among them is of a table's class, but has neither a name nor a workspace, and
  // that is not enough.
  for (const ComPtr<IUnknown>& other : others) {
    EXPECT_TRUE(Failed(roles_[0]->SetDataset(other.Get())));
    EXPECT_EQ(roles_[0]->Role().table_name, u"Streets");
  }

  ASSERT_EQ(roles_[0]->SetDataset(plain.Get()), S_OK);  // the table itself
  EXPECT_FALSE(roles_[0]->Role().has_shapes);
  // Blanks around the name are cut off. The names Shape and old outlast the change to another
  // dataset.
  EXPECT_EQ(roles_[0]->Role().fields[1]->SetFieldName(u"  City "), S_OK);
  EXPECT_THAT(FieldNames(), ElementsAre(u"Shape", u"City", u"old"));
}

TEST_F(TableRoleInfoTest, KeepsTheContainerInAFolder) {
  const ComPtr<IWorkspace> file = Open(),
                           folder = Open(folder_ / u"", kFolderWorkspaceFactoryClass);
  Create(file.Get(), u"Streets", /*shapes=*/true);
  ComPtr<IWorkspaceName> workspace;
  ASSERT_EQ(folder->GetWorkspaceName(workspace.Out()), S_OK);
  const auto container = CreateObject<IDatasetName>(kContainerNameClass);
  container->PutName(u"town");
  container->PutWorkspaceName(workspace.Get());
  const auto name = CreateObject<ITableName>(kFeatureClassNameClass);
  name->PutName(u"Streets");
  name->PutWorkspaceName(workspace.Get());
  // The name of the container goes before that of the class, with a colon between: town and
  // Streets give town:Streets.
  name.As<IFeatureClassName>()->PutContainer(container.Get());
  ASSERT_EQ(roles_[0]->SetDataset(name.Get()), S_OK);
  EXPECT_EQ(roles_[0]->Role().table_name, u"town:Streets");
}

TEST(TableRoles, OfADamagedDefinitionFail) {
  const struct {
    const char16_t* content;
    HRESULT result;
    // Roles read before the error stay in the list. Where the field in role b has no name, the
    // call fails with role a already read, hence 1.
    size_t read;
  } kCases[] = {
      {u"", E_FAIL, 0},
      {u"<table_roles/><table_roles/>", E_FAIL, 0},
      {u"<table_roles/>", S_OK, 0},
      {u"<table_roles><table_role><field_roles/></table_role></table_roles>", E_FAIL, 0},
      {u"<table_roles><table_role name='a'/></table_roles>", E_FAIL, 0},
      {u"<table_roles><table_role name='a'><field_roles/></table_role>"
       u"<table_role name='b'><field_roles><field_role/></field_roles></table_role></table_roles>",
       E_FAIL, 1},
      {u"<table_roles><table_role name='a' "
       u"required='maybe'><field_roles/></table_role></table_roles>",
       DISP_E_TYPEMISMATCH, 0},
      {u"<table_roles><table_role name='a'><table_name/><table_name/><field_roles/></table_role>"
       u"</table_roles>",
       E_FAIL, 0},
  };
  for (const auto& one : kCases) {
    std::vector<ComPtr<LE::TableRoleInfo>> roles;
    // XML allows a single root, so this wrapper is what lets a case have no table_roles element or
    // two of them.
    const String text = u"<style>" + String(one.content) + u"</style>";
    EXPECT_EQ(LE::ReadTableRoles(Top(FromText(text.c_str())).Get(), &roles), one.result)
        << ToUtf8(text);
    EXPECT_EQ(roles.size(), one.read) << ToUtf8(text);
  }
}

}  // namespace

}  // namespace Vrel
