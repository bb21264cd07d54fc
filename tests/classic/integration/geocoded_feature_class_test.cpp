/*
 * Tests the features that a class extension and its row class derive from a table of addresses.
 * The fixture builds streets, addresses and an empty feature table in one file. Attach writes a
 * locator and ties it to both tables, Extend hands over the settings, and Add and Change bring the
 * news of new and edited addresses. The outcome is read back from the last stored feature, not
 * from an object in memory. Extend may come before Attach, but no feature can be made until a
 * locator is attached.
 */
#include "classic/integration/geocoded_feature_class.h"

#include <cmath>

#include "class_for_test.h"
#include "classic/engine/address_locator.h"
#include "classic/engine/local_locator_lib.h"
#include "classic/integration/related_tables.h"
#include "classic_streets.h"
#include "file_locators.h"
#include "interfaces/workspaces/manager/locator_attach.h"
#include "temp_folder.h"
#include "workspaces/folder/locator_workspace.h"
#include "workspaces/manager/locator_manager.h"
#include "workspaces/names/locator_name.h"
#include "workspaces/names/locator_workspace_name.h"

namespace Vrel {
namespace {

// Addresses, and the features that a classic locator has made of them. The locator lies in a folder
// of its own.
class GeocodedFeatureClassTest : public testing::Test {
 protected:
  // Both tables get the same four text columns, so an address can be copied to a column of its own
  // name. Only a table of features has a point, a status and a score besides. The method returns a
  // value, so it can only use EXPECT, and after a failure the caller gets a null table.
  ComPtr<ITable> NewTable(const char16_t* name, bool is_matched,
                          const char16_t* reference = kMeters) const {
    const ComPtr<IFieldsEdit> fields = NewFields();
    fields->AddField(NewField(u"OBJECTID", kFieldIdentifier).Get());
    for (const char16_t* field : {u"Address", u"Zip", u"Remark", u"Match_addr"}) {
      fields->AddField(NewField(field, kFieldText, 80).Get());
    }
    if (is_matched) {
      const ComPtr<ISpatialReference> system = MakeSpatialReference(reference);
      fields->AddField(NewShapeField(u"Shape", IGeometry::kPoint, system.Get()).Get());
      fields->AddField(NewField(u"Status", kFieldText, 1).Get());
      fields->AddField(NewField(u"Score", kFieldInt16).Get());
    }
    ComPtr<ITable> table;
    EXPECT_EQ(S_OK, OpenStreetFile(File())->CreateTable(name, fields.Get(), nullptr, nullptr,
                                                        nullptr, table.Out()));
    return table;
  }
  // A failed ASSERT leaves this method but not the test that called it, so the test runs on
  // without a locator.
  void Attach() {
    const String path = folder_ / u"locators";
    ComPtr<ILocator> locator;
    ASSERT_TRUE(CreateFolder(path));
    ASSERT_EQ(S_OK, WriteLocatorFile(path + u"/Town.loc", u"Address", u"",
                                     ClassicProperties(File()).Get()));
    const auto workspace = LocatorWorkspace::Open(path);
    ASSERT_EQ(S_OK, workspace->GetLocator(u"Town", locator.Out()));
    ASSERT_EQ(S_OK, workspace.As<ILocatorAttach>()->AttachLocator(
                        locator.Get(), features_.Get(), addresses_.Get(), u"Address,Zip", nullptr,
                        nullptr, u"Status,Score", nullptr));
  }
  String File() const { return folder_ / u"town.gpkg"; }
  // With null, UnmatchOnly is left out altogether, and the extension falls back on its own
  // default.
  static ComPtr<IPropertySet> Settings(const char16_t* unmatch_only) {
    auto set = NewPropertySet();
    set->SetProperty(u"OriginalAddressFieldNames", StringArrayToSafeArray({u"Address", u"Zip"}));
    if (unmatch_only) set->SetProperty(u"UnmatchOnly", Variant(unmatch_only));
    return set;
  }
  // "M 100 51.0204 0"
  std::string Place() const {
    // A feature without a point, or with a point that gives no coordinates, ends after the score,
    // as in "U 0". Coordinates are rounded to whole numbers, so 51.0204 is compared as 51.
    std::string text = host_.StoredText(u"Status") + " " + host_.StoredText(u"Score");
    const auto point = ObjectOf<IPoint>(host_.Stored(u"Shape"));
    double x, y;
    if (!point || Failed(point->GetXY(&x, &y))) return text;
    return text + " " + std::to_string(std::lround(x)) + " " + std::to_string(std::lround(y));
  }

  ClassForTest<LocatorManager, kLocatorManagerClass> managers_;
  ClassForTest<LocatorName, kLocatorNameClass> names_;
  ClassForTest<LocatorWorkspaceName, kLocatorWorkspaceNameClass> workspace_names_;
  ClassForTest<AddressLocator, kLocalAddressLocatorClass> locators_;
  ClassForTest<LocalLocatorLib, kLocalLocatorLibClass> libraries_;
  TempFolder folder_;
  // Members are built in the order of declaration: the streets need folder_, and host_ needs both
  // tables. They go in reverse, so the host shuts its extension down while the tables and the
  // folder still exist.
  const ComPtr<ITable> streets_ = CreateClassicStreets(File());
  const ComPtr<ITable> addresses_ = NewTable(u"Addresses", false);
  const ComPtr<ITable> features_ = NewTable(u"Matched", true);
  RelatedTables<GeocodedFeature> host_{features_, addresses_};
};

TEST_F(GeocodedFeatureClassTest, FollowsEditedAddresses) {
  Attach();
  ASSERT_EQ(S_OK, host_.Extend<GeocodedFeatureClassExtension>(Settings(u"False").Get()));
  const ComPtr<IRow> address = host_.Add({{u"Address", u"150 Main St"}, {u"Zip", u"94501"}});
  EXPECT_EQ("M 100 51 0", Place());
  EXPECT_EQ("150 Main St", host_.StoredText(u"Address"));

  // The edit rewrites the feature that is related to this address. It gets a new point and the new
  // text, and the count below stays at 1.
  EXPECT_EQ(S_OK, host_.Change(address, u"Address", u"198 Main St"));
  EXPECT_EQ("M 100 100 0", Place());
  EXPECT_EQ("198 Main St", host_.StoredText(u"Address"));
  EXPECT_EQ(1, host_.Count());

  // Another field: nothing is stored, or it would be matched to a new place.
  AddClassicStreet(streets_.Get(), {u"Elm", u"St", {0, 90, 98, 90}});
  // Remark is not among the address fields of the settings. The features have a column of that
  // name too, and it must stay empty.
  EXPECT_EQ(S_OK, host_.Change(address, u"Remark", u"Side door"));
  EXPECT_EQ("M 100 100 0", Place());
  EXPECT_EQ("", host_.StoredText(u"Remark"));

  EXPECT_EQ(S_OK, host_.Change(address, u"Address", u"150 Nowhere"));
  // An address that is not found also takes the old point away, so no coordinates follow the
  // score.
  EXPECT_EQ("U 0", Place());
}

// The locator's four fields have no column of their own. Nor does an answer replace the address in a
// column that is named like one of its fields.
TEST_F(GeocodedFeatureClassTest, FollowsAddressesOfOneColumn) {
  FileLocators town;
  town.AddStreets();
  for (const auto& [column, street] :
       {std::pair(u"Address", u"150 N Main St"), std::pair(u"Match_addr", u"150 n. main st")}) {
    // The table is named after the column, which keeps the tables of the two passes apart in the
    // one file.
    const ComPtr<ITable> features = NewTable(column, true, kWgs84Text);
    // Four leading commas make four empty entries, so the column stands fifth in the list.
    ASSERT_EQ(S_OK,
              town.workspace.As<ILocatorAttach>()->AttachLocator(
                  town.Open().Get(), features.Get(), addresses_.Get(),
                  (u",,,," + String(column)).c_str(), nullptr, nullptr, u"Status,Score", nullptr));
    // host_ is bound to features_, so each pass needs a host of its own. The addresses are shared,
    // but a host only changes features that it has related itself.
    RelatedTables<GeocodedFeature> host(features, addresses_);
    const ComPtr<IPropertySet> settings = Settings(u"False");
    // The entries pair up by position with the list given to AttachLocator: four empty ones, then
    // the source column.
    settings->SetProperty(u"OriginalAddressFieldNames",
                          StringArrayToSafeArray({u"", u"", u"", u"", u"Address"}));
    ASSERT_EQ(S_OK, host.Extend<GeocodedFeatureClassExtension>(settings.Get()));
    const ComPtr<IRow> address = host.Add({{u"Address", street}});
    EXPECT_EQ("M", host.StoredText(u"Status"));
    // The text must come back as it was typed. In the second pass that is "150 n. main st", in
    // lower case and with its period, even though the column is called Match_addr.
    EXPECT_EQ(ToUtf8(ViewOf(street)), host.StoredText(column));
    EXPECT_EQ(S_OK, host.Change(address, u"Address", u"150 Nowhere"));
    EXPECT_EQ("U", host.StoredText(u"Status"));
    EXPECT_EQ("150 Nowhere", host.StoredText(column));
  }
}

TEST_F(GeocodedFeatureClassTest, OnlyUnmatchesByDefault) {
  Attach();
  ASSERT_EQ(S_OK, host_.Extend<GeocodedFeatureClassExtension>(Settings(u"False").Get()));
  const ComPtr<IRow> address = host_.Add({{u"Address", u"150 Main St"}});
  EXPECT_EQ("M 100 51 0", Place());
  // The feature was made under the other setting and is matched. The new extension has no
  // UnmatchOnly, so an edit copies the text but looks for no new place, although 198 Main St can
  // be found, as the first test shows.
  ASSERT_EQ(S_OK, host_.Extend<GeocodedFeatureClassExtension>(Settings(nullptr).Get()));
  EXPECT_EQ(S_OK, host_.Change(address, u"Address", u"198 Main St"));
  EXPECT_EQ("U 0", Place());
  EXPECT_EQ("198 Main St", host_.StoredText(u"Address"));

  const ComPtr<IPropertySet> off = Settings(u"False");
  // UnmatchOnly is False here, so only UpdateOnEdit can hold the edit back. The change succeeds
  // and the feature keeps the former address.
  off->SetProperty(u"UpdateOnEdit", Variant(u"False"));
  ASSERT_EQ(S_OK, host_.Extend<GeocodedFeatureClassExtension>(off.Get()));
  EXPECT_EQ(S_OK, host_.Change(address, u"Address", u"150 Main St"));
  EXPECT_EQ("198 Main St", host_.StoredText(u"Address"));
}

TEST_F(GeocodedFeatureClassTest, RefusesWhatDoesNotFit) {
  const ComPtr<IPropertySet> settings = Settings(u"False");
  EXPECT_EQ(S_OK, host_.Extend<GeocodedFeatureClassExtension>(settings.Get()));  // no locator yet
  // The second argument is the result expected from the extension. The address itself is stored in
  // any case, and Count looks at the features only.
  host_.Add({{u"Address", u"150 Main St"}}, E_UNEXPECTED);
  EXPECT_EQ(0, host_.Count());

  Attach();
  // Extend installs the new extension even when Init refuses the settings, so the working one is
  // gone and the next address is refused.
  EXPECT_EQ(E_INVALIDARG, host_.Extend<GeocodedFeatureClassExtension>(nullptr));
  host_.Add({{u"Address", u"150 Main St"}}, E_UNEXPECTED);
  EXPECT_EQ(0, host_.Count());
  // A single text does as well as an array. Init does not look for the column, and its absence
  // shows only when an address arrives.
  settings->SetProperty(u"OriginalAddressFieldNames", Variant(u"Street"));
  EXPECT_EQ(S_OK, host_.Extend<GeocodedFeatureClassExtension>(settings.Get()));
  const ComPtr<IRow> address = host_.Add({{u"Address", u"150 Main St"}}, kRelatedFieldMissing);
  EXPECT_EQ(0, host_.Count());

  // A shorter list leaves the other columns empty.
  settings->SetProperty(u"OriginalAddressFieldNames", Variant(u"Address"));
  EXPECT_EQ(S_OK, host_.Extend<GeocodedFeatureClassExtension>(settings.Get()));
  const ComPtr<IRow> matched = host_.Add({{u"Address", u"150 Main St"}, {u"Zip", u"94501"}});
  EXPECT_EQ("M 100 51 0", Place());
  EXPECT_EQ("", host_.StoredText(u"Zip"));

  settings->SetProperty(u"OriginalAddressFieldNames", Variant(u"Street"));
  EXPECT_EQ(S_OK, host_.Extend<GeocodedFeatureClassExtension>(settings.Get()));
  EXPECT_EQ(kRelatedFieldMissing, host_.Change(matched, u"Address", u"198 Main St"));

  settings->SetProperty(u"OriginalAddressFieldNames", Variant(u"Address"));
  EXPECT_EQ(S_OK, host_.Extend<GeocodedFeatureClassExtension>(settings.Get()));
  // The host notes the pair before it returns this error, so its pairs prove nothing here. The
  // count does: no feature may remain that is not related to its address.
  host_.relationship->result = E_ACCESSDENIED;
  host_.Add({{u"Address", u"198 Main St"}}, E_ACCESSDENIED);
  EXPECT_EQ(1, host_.Count());
}

// A row object is the framework's for all but the news, and counts as one object with it.
TEST_F(GeocodedFeatureClassTest, CountsAsOneObjectWithItsRow) {
  // Attach takes over the one reference of the new object without adding another, so the next
  // AddRef gives 2.
  ComPtr<IUnknown> row = ComPtr<IUnknown>::Attach((new GeocodedFeature)->Identity());
  EXPECT_EQ(2u, row->AddRef());
  EXPECT_EQ(1u, row->Release());
  {
    const auto feature = row.As<IFeature>();
    const auto events = feature.As<IRelatedObjectEvents>();
    ASSERT_TRUE(events);
    EXPECT_TRUE(IsSameObject(row.Get(), feature.Get()));
    // Three pointers of three interfaces now share a single count, so one more makes 4. When the
    // block ends, two of them are released.
    EXPECT_EQ(4u, row->AddRef());
    EXPECT_EQ(3u, row->Release());
  }
  EXPECT_EQ(2u, row->AddRef());
  EXPECT_EQ(1u, row->Release());
  EXPECT_EQ(E_POINTER, row.As<IRelatedObjectEvents>()->OnRelatedObjectChanged(nullptr, nullptr));
}

}  // namespace
}  // namespace Vrel
