/*
 * Exercises the locator base that keeps its settings in a definition and opens that definition
 * only when something needs it. The test class supplies the definition from a string, counts the
 * openings and can make them fail on demand. Getters and setters lead to Initialize at their first
 * use, and new properties make the next use open again, which drops values set in between. The
 * later tests cover input fields, reference tables and the copying of one locator into another.
 */
#include "locators/base/orimund_locator_base.h"

#include <gmock/gmock.h>

#include "engine/definition/address_inputs.h"
#include "module/values/variants.h"
#include "module/workspaces/test_locators.h"
#include "platform/data/fields.h"

namespace Vrel {

namespace {

// Connectors are only available while supportsIntersections is true. No scores or offsets are
// given, so the values the tests read are defaults.
constexpr char16_t kDefinition[] =
    u"<locators><locator><desc>Streets</desc><ui><form/></ui><plugins/>"
    u"<properties><prop name=\"supportsIntersections\">true</prop></properties>"
    u"<inputs><default_input name=\"SingleLine\" grammar_ref=\"Line\" "
    u"length=\"200\"><recognized_name>Full</recognized_name>"
    u"</default_input><input name=\"City\" length=\"40\"><recognized_name>Town</recognized_name>"
    u"</input></inputs></locator></locators>";

// Its definition stands in the test.
class Locator final : public OrimundLocatorBase {
 public:
  // What the next opening returns. A test sets it to a failure to act out a definition that cannot
  // be read.
  HRESULT result = S_OK;
  int openings = 0;
  HRESULT UpdateMetadata(IPropertySet*, VARIANT_BOOL, IPropertySet**) override { return E_NOTIMPL; }
  std::vector<ComPtr<LE::TableRoleInfo>>& Tables() { return table_roles_; }
  LE::Configuration& Definition() { return *definition_; }
  String Setting(const char16_t* name) {
    Variant value;
    return definition_->settings().definition.Get()->GetProperty(name, value.Out()) == S_OK
               ? ToText(value)
               : u"(absent)";
  }

 private:
  // Runs the steps in a fixed order: load the text, lay the host's properties over it, then take
  // the document for the inputs. The first failure ends it.
  HRESULT Initialize() override {
    // Counted before the failure check, so failed attempts count as well.
    ++openings;
    if (Failed(result)) return result;
    definition_ = MakeObject<LE::Configuration>();
    ComPtr<IXMLDOMNode> document;
    HRESULT hr = definition_->LoadFromString(kDefinition);
    if (Succeeded(hr)) hr = definition_->SetProperties(properties_.Get());
    if (Succeeded(hr)) hr = definition_->GetDocument(document.Out());
    // Inputs are built only once. A later opening keeps the fields and recognized names already
    // there, including names set by a host.
    if (Failed(hr) || input_fields_) return hr;
    LE::AddressInputs inputs;
    inputs.ReadXml(document.Get());
    inputs.CreateInputFields(input_fields_.Out());
    inputs.CreateDefaultInputField(default_input_field_.Out());
    return inputs.CreateRecognizedNames(recognized_names_.Out());
  }
};

class OrimundLocatorBaseTest : public testing::Test {
 protected:
  ComPtr<Locator> locator_ = MakeObject<Locator>();
};

TEST_F(OrimundLocatorBaseTest, OpensAtItsFirstUseAndAfterNewProperties) {
  int32_t score = 0;
  locator_->result = E_ACCESSDENIED;
  // The failure of the opening reaches the caller unchanged and is not remembered: the next call
  // tries again and succeeds.
  EXPECT_EQ(locator_->GetMinimumMatchScore(&score), E_ACCESSDENIED);
  locator_->result = S_OK;
  EXPECT_EQ(locator_->GetMinimumMatchScore(&score), S_OK);
  EXPECT_EQ(score, 90);
  EXPECT_EQ(locator_->SetMinimumMatchScore(70), S_OK);
  // One failed and one successful opening; the setter after them needed no third.
  EXPECT_EQ(locator_->openings, 2);

  ComPtr<IPropertySet> set = NewPropertySet();
  set->SetProperty(u"a", Variant(1));
  // This marks the definition as outdated but does not open it yet. The getter below does, which
  // makes three openings and turns the 70 back into the default 90.
  EXPECT_EQ(locator_->SetProperties(set.Get()), S_OK);
  set->SetProperty(u"a", Variant(2));  // the locator has a copy
  EXPECT_EQ(locator_->GetMinimumMatchScore(&score), S_OK);
  EXPECT_EQ(locator_->openings, 3);
  EXPECT_EQ(score, 90);
  ComPtr<IPropertySet> kept;
  Variant value;
  locator_->GetProperties(kept.Out());
  EXPECT_EQ(kept->GetProperty(u"a", value.Out()), S_OK);
  EXPECT_EQ(value, Variant(1));
  EXPECT_EQ(locator_->SetProperties(nullptr), E_INVALIDARG);
}

// A composite hands its settings on again when this number has changed.
TEST_F(OrimundLocatorBaseTest, CountsThatItsSettingsAreReadAnew) {
  EXPECT_EQ(locator_->SetReverseDistance(5), S_OK);
  // The 5 set before is lost with the old definition.
  EXPECT_EQ(locator_->SetProperties(NewPropertySet().Get()), S_OK);
  locator_->result = E_FAIL;  // as while its files are being replaced
  EXPECT_EQ(locator_->SetReverseDistance(5), E_FAIL);
  // Taken while the opening still fails, so the number can only move once the settings have really
  // been read again. The getter then finds the default 20, and the number differs.
  const uint64_t before = locator_->CountSettingChanges();
  locator_->result = S_OK;
  double distance = 0;
  EXPECT_EQ(locator_->GetReverseDistance(&distance), S_OK);
  EXPECT_EQ(distance, 20);
  EXPECT_NE(locator_->CountSettingChanges(), before);
}

TEST_F(OrimundLocatorBaseTest, HasTheseSettings) {
  int32_t number = 0;
  double length = 0;
  BString text;
  EXPECT_EQ(locator_->GetMinimumCandidateScore(&number), S_OK);
  EXPECT_EQ(number, 10);
  EXPECT_EQ(locator_->GetSpellingSensitivity(&number), S_OK);
  EXPECT_EQ(number, 80);
  EXPECT_EQ(locator_->GetSideOffset(&length), S_OK);
  EXPECT_EQ(length, 20);
  EXPECT_EQ(locator_->GetSideOffsetUnits(&number), S_OK);
  EXPECT_EQ(number, 3);
  EXPECT_EQ(locator_->GetEndOffset(&number), S_OK);
  EXPECT_EQ(number, 3);
  EXPECT_EQ(locator_->GetEndOffsetUnits(&number), S_OK);
  EXPECT_EQ(number, 0);
  EXPECT_EQ(locator_->GetReverseDistance(&length), S_OK);
  EXPECT_EQ(length, 20);
  EXPECT_EQ(locator_->GetReverseDistanceUnits(&number), S_OK);
  EXPECT_EQ(number, 9);
  EXPECT_EQ(locator_->GetIntersectionConnectors(text.Out()), S_OK);
  EXPECT_EQ(text, u"&");
  EXPECT_EQ(locator_->GetVersion(text.Out()), S_OK);
  EXPECT_EQ(text, u"10.0");
  VARIANT_BOOL flag = VARIANT_FALSE;
  EXPECT_EQ(locator_->GetMatchIfScoresTie(&flag), S_OK);
  EXPECT_EQ(flag, VARIANT_TRUE);

  // What is set stands in the definition.
  EXPECT_FALSE(locator_->Definition().settings().definition.IsChanged());
  // Unlike the match score of the barebone locator, this one has no upper limit of 100 in its
  // setter: 250 is accepted and stored as text.
  EXPECT_EQ(locator_->SetMinimumCandidateScore(10), S_OK);
  EXPECT_EQ(locator_->SetMinimumCandidateScore(250), S_OK);
  EXPECT_EQ(locator_->Setting(u"MinimumCandidateScore"), u"250");
  EXPECT_TRUE(locator_->Definition().settings().definition.IsChanged());
  EXPECT_EQ(locator_->SetWriteXYCoordFields(VARIANT_TRUE), S_OK);
  EXPECT_EQ(locator_->Setting(u"WriteXYCoordFields"), u"True");
  // Distances are rounded to whole numbers, with halves going up, and held at the largest int32_t
  // instead of overflowing. NaN cannot be rounded and is refused.
  for (const auto& [distance, rounded] : {std::pair(3.49, 3), {3.5, 4}, {1e300, INT32_MAX}}) {
    EXPECT_EQ(locator_->SetEndOffsetDistance(distance), S_OK);
    EXPECT_EQ(locator_->GetEndOffset(&number), S_OK);
    EXPECT_EQ(number, rounded);
  }
  EXPECT_EQ(locator_->SetEndOffsetDistance(NAN), E_INVALIDARG);
  // Decimeters have a code of their own in this class. Codes it has no name for are stored as
  // ReferenceDataUnits and read back as 0, so they do not survive the round trip.
  for (const auto& [code, name, read] : {std::tuple(12, u"Decimeters", 12),
                                         {13, u"ReferenceDataUnits", 0},
                                         {-1, u"ReferenceDataUnits", 0}}) {
    EXPECT_EQ(locator_->SetSideOffsetUnits(code), S_OK);
    EXPECT_EQ(locator_->Setting(u"SideOffsetUnits"), name);
    EXPECT_EQ(locator_->GetSideOffsetUnits(&number), S_OK);
    EXPECT_EQ(number, read);
  }
  EXPECT_EQ(locator_->SetIntersectionConnectors(nullptr), E_INVALIDARG);
  // Changed directly in the definition, since the connectors depend on it at the time of the call
  // and not at the opening.
  locator_->Definition().settings().definition.SetProperty(u"supportsIntersections",
                                                           Variant(false));
  EXPECT_EQ(locator_->GetIntersectionConnectors(text.Out()), E_UNEXPECTED);
  EXPECT_EQ(locator_->GetWriteStandardizedAddressField(&flag), E_NOTIMPL);
}

TEST_F(OrimundLocatorBaseTest, SaysWhatARequestMayHold) {
  ComPtr<IFields> fields;
  ComPtr<IField> line;
  Variant names;
  BString name;
  ASSERT_EQ(locator_->GetAddressFields(fields.Out()), S_OK);
  // City is first although the default input precedes it in the definition: the single line field
  // is kept apart and has its own getters.
  EXPECT_EQ(FindField(fields.Get(), u"City"), 0);
  EXPECT_EQ(locator_->GetDefaultInputFieldNames(u"City", names.Out()), S_OK);
  EXPECT_EQ(names, StringArrayToSafeArray({u"Town"}));
  EXPECT_EQ(locator_->GetDefaultInputFieldNames(u"Zone", names.Out()), E_INVALIDARG);
  EXPECT_EQ(locator_->SetDefaultInputFieldNames(u"City", Variant(u"Place")), S_OK);
  EXPECT_EQ(locator_->GetDefaultInputFieldNames(u"City", names.Out()), S_OK);
  // The value comes back as it was given, a plain text, while names from the definition come as an
  // array.
  EXPECT_EQ(names, Variant(u"Place"));
  ASSERT_EQ(locator_->GetSingleLineAddressField(line.Out()), S_OK);
  line->GetName(name.Out());
  EXPECT_EQ(name, u"SingleLine");
  EXPECT_EQ(locator_->GetSingleLineFieldNames(names.Out()), S_OK);
  EXPECT_EQ(names, StringArrayToSafeArray({u"Full"}));
  ComPtr<IXMLDOMNode> form;
  EXPECT_EQ(locator_->GetLocatorUiNode(form.Out()), S_OK);
}

TEST_F(OrimundLocatorBaseTest, KnowsItsReferenceData) {
  // The interface is offered only while there are table roles, so the query must be repeated after
  // they change.
  const auto has_tables = [&] {
    return static_cast<bool>(QueryFor<IReferenceDataTables>(locator_->Identity()));
  };
  VARIANT_BOOL complete = VARIANT_FALSE;
  EXPECT_FALSE(has_tables());
  EXPECT_EQ(locator_->AreTablesComplete(&complete), S_OK);
  // Without table roles nothing is missing, so the tables count as complete.
  EXPECT_EQ(complete, VARIANT_TRUE);

  // Adds a role that has no table yet. Only its required flag varies, which decides whether the
  // missing table matters.
  const auto add = [&](bool required) {
    LE::TableRole role;
    role.name = u"Primary";
    role.required = required;
    role.fields.push_back(MakeObject<LE::FieldRoleInfo>(LE::FieldRole{.name = u"Name",
                                                                      .field_name = {},
                                                                      .display_name = {},
                                                                      .required = true,
                                                                      .preferred_names = {}}));
    locator_->Tables().push_back(MakeObject<LE::TableRoleInfo>(std::move(role)));
  };
  add(false);  // optional and without a table
  EXPECT_TRUE(has_tables());
  EXPECT_EQ(locator_->AreTablesComplete(&complete), S_OK);
  EXPECT_EQ(complete, VARIANT_TRUE);
  // A required role without a table makes the whole set incomplete, whatever the optional one
  // says.
  add(true);
  EXPECT_EQ(locator_->AreTablesComplete(&complete), S_OK);
  EXPECT_EQ(complete, VARIANT_FALSE);
  ComPtr<IEnumReferenceDataTable> tables;
  int32_t count = 0;
  ASSERT_EQ(locator_->GetTables(tables.Out()), S_OK);
  tables->Count(&count);
  // Both roles are listed, with or without a table.
  EXPECT_EQ(count, 2);

  // Place names.
  BString text;
  EXPECT_EQ(locator_->GetAddressColumns(text.Out()), S_OK);
  // A null text means that no columns have been set.
  EXPECT_TRUE(text.IsNull());
  EXPECT_EQ(locator_->SetAddressColumns(u" Street , City"), S_OK);
  EXPECT_EQ(locator_->GetAddressColumns(text.Out()), S_OK);
  EXPECT_EQ(text, u"Street, City");
  // The joined form can be set again as it is: spaces are trimmed before ", " is put between the
  // names, so none pile up.
  EXPECT_EQ(locator_->SetAddressColumns(text.c_str()), S_OK);
  EXPECT_EQ(locator_->GetAddressColumns(text.Out()), S_OK);
  EXPECT_EQ(text, u"Street, City");
  // A blank text clears the columns, and the getter is back at null.
  EXPECT_EQ(locator_->SetAddressColumns(u" "), S_OK);
  EXPECT_EQ(locator_->GetAddressColumns(text.Out()), S_OK);
  EXPECT_TRUE(text.IsNull());

  EXPECT_EQ(locator_->SetGeodatabaseVersion(u"a"), S_OK);
  EXPECT_EQ(locator_->GetGeodatabaseVersion(text.Out()), S_OK);
  EXPECT_EQ(text, u"a");
  // An empty version also clears the value instead of storing an empty text.
  EXPECT_EQ(locator_->SetGeodatabaseVersion(u""), S_OK);
  EXPECT_EQ(locator_->GetGeodatabaseVersion(text.Out()), S_OK);
  EXPECT_TRUE(text.IsNull());
}

TEST_F(OrimundLocatorBaseTest, TakesOverAnotherLocator) {
  locator_->SetName(u"Streets");
  locator_->SetCategory(u"Address");
  locator_->SetDescription(u"All streets");
  auto workspace = MakeObject<TestWorkspaceName>();
  locator_->SetLocatorWorkspaceName(workspace.Get());
  ComPtr<IPropertySet> set;
  locator_->GetProperties(set.Out());
  set->SetProperty(u"a", Variant(1));

  auto copy = MakeObject<Locator>();
  VARIANT_BOOL equal = VARIANT_TRUE;
  EXPECT_EQ(copy->IsEqual(locator_->Identity(), &equal), S_OK);
  EXPECT_EQ(equal, VARIANT_FALSE);
  {
    // The block limits this object to the call of Assign; the comparisons after it run without it.
    ClassForTest<StoredName, kLocatorNameClass> names;
    ASSERT_EQ(copy->Assign(locator_->Identity()), S_OK);
  }
  EXPECT_EQ(copy->IsEqual(locator_->Identity(), &equal), S_OK);
  // Equal in content, though the copy is a separate object and the check for identity further down
  // says so.
  EXPECT_EQ(equal, VARIANT_TRUE);
  BString category;
  copy->GetCategory(category.Out());
  EXPECT_EQ(category, u"Address");
  ComPtr<ILocatorWorkspace> opened;
  // The copy can open the workspace, so Assign has carried over the workspace name too.
  EXPECT_EQ(copy->GetLocatorWorkspace(opened.Out()), S_OK);
  EXPECT_EQ(copy->IsIdentical(locator_->Identity(), &equal), S_OK);
  EXPECT_EQ(equal, VARIANT_FALSE);
  // Set to true first, so that the false below must have been written by the call.
  equal = VARIANT_TRUE;
  // A foreign object is simply unequal here and no error, whereas Assign refuses it.
  EXPECT_EQ(copy->IsEqual(workspace->Identity(), &equal), S_OK);
  EXPECT_EQ(equal, VARIANT_FALSE);
  EXPECT_EQ(copy->Assign(workspace->Identity()), E_NOINTERFACE);
}

}  // namespace

}  // namespace Vrel
