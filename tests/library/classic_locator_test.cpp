// Classic locators as a host has them: made from the shipped style over a table of its own, in
// folders, for single addresses and tables, and in processes that know nothing of each other.
#include <gmock/gmock.h>

#include <cmath>
#include <filesystem>

#include "analyzer_messages.h"
#include "classic_streets.h"
#include "interfaces/classic/engine/locator_lib.h"
#include "interfaces/classic/integration/address_locator_style_value.h"
#include "interfaces/locators/address_candidates.h"
#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/advanced_geocoding.h"
#include "interfaces/locators/analyze_locator.h"
#include "interfaces/locators/batch_geocoding.h"
#include "interfaces/locators/geocoding_properties_impl.h"
#include "interfaces/locators/intersection_geocoding.h"
#include "interfaces/locators/locator_dataset.h"
#include "interfaces/locators/locator_impl.h"
#include "interfaces/locators/place_name_alias.h"
#include "interfaces/locators/reference_data_tables.h"
#include "interfaces/locators/reverse_geocoding.h"
#include "interfaces/locators/rul_locator.h"
#include "interfaces/locators/simple_standardization.h"
#include "interfaces/styles/enum_reference_data_table.h"
#include "interfaces/styles/reference_data_table.h"
#include "interfaces/workspaces/manager/locator_attach.h"
#include "interfaces/workspaces/manager/locator_manager_impl.h"
#include "interfaces/workspaces/names/enum_locator.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "library/loaded_library.h"
#include "library/town_locator.h"
#include "module/values/field_names.h"
#include "new_process.h"
#include "paths.h"
#include "platform/core/saved_objects.h"
#include "platform/data/arrays.h"
#include "platform/data/fields.h"
#include "platform/data/metadata.h"
#include "platform/data/names.h"
#include "platform/data/rows.h"
#include "platform/geoprocessing/values.h"
#include "platform/progress/host_tracker.h"

namespace Vrel {

namespace {

// The last street has a name outside ASCII and no type, and lies at y = 900, so an answer there
// cannot be mistaken for one of the others.
constexpr ClassicStreet kStreets[] = {
    kClassicStreets[0],
    kClassicStreets[1],
    kClassicStreets[2],
    {u"Müllerstraße", u"", {0, 900, 100, 900}},
};

// ---- A host ------------------------------------------------------------------------------------

struct Host {
  Host() { CreateInstance(kLocatorManagerClass, manager.Out()); }
  // A failure is recorded, but the caller still gets the null pointer and goes on with it.
  ComPtr<ILocatorWorkspace> Open(const String& path) {
    ComPtr<ILocatorWorkspace> folder;
    EXPECT_EQ(S_OK, manager->GetLocatorWorkspaceFromPath(path.c_str(), folder.Out()));
    return folder;
  }
  // Members are made in this order and destroyed in reverse, so the library is loaded before the
  // manager is created and outlives it. Turning the two around would break both.
  LoadedLibrary library{VREL_LIBRARY};
  ComPtr<ILocatorManager> manager;
};

// A null text leaves the property out altogether instead of setting an empty one, which is how the
// tests ask without a street or a zone.
ComPtr<IPropertySet> Address(const char16_t* street, const char16_t* zone = nullptr) {
  auto address = NewPropertySet();
  if (street) address->SetProperty(u"Street", Variant(street));
  if (zone) address->SetProperty(u"Zone", Variant(zone));
  return address;
}

// "M 100 51.0204 0.0000", or "U 0" for an empty point.
std::string Describe(IPropertySet* answer) {
  if (!answer) return "null";
  std::string text = TextOf(answer, u"Status") + " " + TextOf(answer, u"Score");
  Variant shape;
  double x = 0, y = 0;
  answer->GetProperty(u"Shape", shape.Out());
  // The kind is checked before punkVal is read, as that member of the union means something only
  // for VT_UNKNOWN.
  const auto point = shape.Kind() == VT_UNKNOWN ? QueryFor<IPoint>(shape.Get().punkVal) : nullptr;
  if (!point) return text + " no shape";
  // Whatever is not S_OK counts as an empty point, and the text then ends after the score, as in
  // "U 0".
  if (point->GetXY(&x, &y) != S_OK) return text;
  // Adding 0.0 turns a negative zero into a positive one, which would otherwise be printed as
  // "-0.0000" and fail the comparison.
  return text + ToUtf8(Format(u" %.4f %.4f", x, y + 0.0));
}

// Failures become text too, with the HRESULT as a signed decimal number, so one comparison covers
// answers and errors. Success codes other than S_OK also read as failed.
std::string Match(ILocator* locator, const char16_t* street, const char16_t* zone = nullptr) {
  ComPtr<IPropertySet> match;
  const HRESULT hr = QueryFor<IAddressGeocoding>(locator)->GeocodeAddress(
      Address(street, zone).Get(), match.Out());
  return hr == S_OK ? Describe(match.Get()) : "failed " + std::to_string(hr);
}

// The scores of all candidates.
std::string Candidates(ILocator* locator, const char16_t* street) {
  // The scores stay in the order of the array with a blank between them, as in "100 100". No
  // candidates give an empty text.
  ComPtr<IArray> found;
  const HRESULT hr =
      QueryFor<IAddressCandidates>(locator)->FindCandidates(Address(street).Get(), found.Out());
  if (hr != S_OK) return "failed " + std::to_string(hr);
  std::string scores;
  for (int32_t i = 0; i < CountOf(found.Get()); ++i) {
    ComPtr<IUnknown> candidate;
    found->Element(i, candidate.Out());
    scores += (i ? " " : "") + TextOf(candidate.As<IPropertySet>().Get(), u"Score");
  }
  return scores;
}

// Keeps the folder that the processes of a test share. In each of them Prepare has to run before a
// Host is made, since the environment belongs to the process and the library is loaded with the
// Host. What a later process finds of an earlier one lies in the files of this folder.
class ClassicLocator : public testing::Test {
 protected:
  // The shipped styles, and a town with its streets.
  void Prepare() {
    setenv("VREL_HOME", VREL_STYLES, 1);
    setenv("XDG_DATA_HOME", ToUtf8(folder_ / u"").c_str(), 1);
    CreateFolder(folder_ / u"town");
    // A second process of the same test keeps the streets of the first, with whatever was stored
    // beside them.
    if (!FileExists(folder_ / u"town/streets.gpkg")) {
      CreateClassicStreets(folder_ / u"town/streets.gpkg", kStreets);
    }
  }
  ComPtr<ILocator> OpenStyle(Host* host) {
    // Needs the namespace in front, because the member of the same name hides the free function.
    return Vrel::OpenStyle(host->manager.Get(), u"classic_streets", folder_ / u"town/streets.gpkg");
  }
  ComPtr<ILocator> MakeLocator(Host* host) {
    ComPtr<ILocator> locator;
    const ComPtr<ILocator> style = OpenStyle(host);
    // The locator lies in the same folder as its streets, under the name Town, by which other
    // processes open it again.
    EXPECT_EQ(S_OK, host->Open(folder_ / u"town")
                        ->AddLocator(u"Town", style.Get(), nullptr, nullptr, locator.Out()));
    return locator;
  }

  const SharedFolder folder_;
};

// A table of addresses to match, with room for their answers.
ComPtr<ITable> MakeAddresses(const String& path, const char16_t* name,
                             std::initializer_list<const char16_t*> streets) {
  // An existing file is kept, so several tables can go into one, even into that of the streets.
  if (!FileExists(path)) CreateWorkspaceFile(path.c_str());
  const auto fields = NewFields();
  const ComPtr<ISpatialReference> meters = MakeSpatialReference(kMeters);
  // The order of the fields is fixed: ID is 0, Shape 1, Street 2, Status 3 and Score 4. The tests
  // and Rows reach the values by these numbers.
  fields->AddField(NewField(u"ID", kFieldIdentifier).Get());
  fields->AddField(NewShapeField(u"Shape", IGeometry::kPoint, meters.Get()).Get());
  for (const char16_t* text : {u"Street", u"Status"}) {
    fields->AddField(NewField(text, kFieldText, 40).Get());
  }
  fields->AddField(NewField(u"Score", kFieldInt16).Get());
  ComPtr<ITable> table;
  EXPECT_EQ(S_OK, OpenStreetFile(path)->CreateTable(name, fields.Get(), nullptr, nullptr, nullptr,
                                                    table.Out()));
  ComPtr<ICursor> cursor;
  ComPtr<IRowBuffer> row;
  EXPECT_EQ(S_OK, table->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
  for (const char16_t* street : streets) {
    EXPECT_EQ(S_OK, table->NewRowBuffer(row.Out()));
    row->SetValue(2, Variant(street));
    EXPECT_EQ(S_OK, cursor->InsertRow(row.Get(), nullptr));
  }
  // Done before the table is handed on, whose readers use other cursors, and checked so that rows
  // that could not be written show up here.
  EXPECT_EQ(S_OK, cursor->Flush());
  return table;
}

// Tables of place names are given to a locator by name object, not as open tables.
ComPtr<ITableName> NameOf(const ComPtr<ITable>& table) {
  ComPtr<IName> name;
  EXPECT_EQ(S_OK, table.As<IDataset>()->GetFullName(name.Out()));
  return name.As<ITableName>();
}

// For locators of the shipped style, which has just one table of reference data.
ComPtr<IReferenceDataTable> FirstTable(const ComPtr<ILocator>& locator) {
  ComPtr<IEnumReferenceDataTable> tables;
  ComPtr<IReferenceDataTable> table;
  EXPECT_EQ(S_OK, locator.As<IReferenceDataTables>()->GetTables(tables.Out()));
  EXPECT_EQ(S_OK, tables->Next(table.Out()));
  return table;
}

// "150 Main St: M 100 51 0, …" for all rows.
std::string Rows(ITable* table) {
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  std::string text;
  EXPECT_EQ(S_OK, table->OpenCursor(nullptr, VARIANT_FALSE, cursor.Out()));
  // Ends at the first answer that is not S_OK. A failure while reading therefore shows as missing
  // rows in the comparison.
  while (cursor->NextRow(row.Out()) == S_OK) {
    Variant shape, street, status, score;
    row->GetValue(1, shape.Out());
    row->GetValue(2, street.Out());
    row->GetValue(3, status.Out());
    row->GetValue(4, score.Out());
    // Empty values leave their blanks behind: a row that was not matched reads "a:  ", with one
    // blank after the colon and one in front of the missing score.
    text += (text.empty() ? "" : ", ") + ToUtf8(ToText(street)) + ": " + ToUtf8(ToText(status)) +
            " " + ToUtf8(ToText(score));
    double x = 0, y = 0;
    const auto point = shape.Kind() == VT_UNKNOWN ? QueryFor<IPoint>(shape.Get().punkVal) : nullptr;
    // Coordinates are rounded to whole numbers here, 51.0204 to 51, and left out for an empty
    // point, so an unmatched row ends with its score.
    if (point && point->GetXY(&x, &y) == S_OK) text += ToUtf8(Format(u" %.0f %.0f", x, y + 0.0));
  }
  return text;
}

// ---- Tests -------------------------------------------------------------------------------------

TEST_F(ClassicLocator, AnswersInAnotherProcess) {
  // This process only stores the locator. The next one has to open it by its name from the files.
  InNewProcess([&] {
    Prepare();
    Host host;
    ASSERT_TRUE(MakeLocator(&host));
  });
  InNewProcess([&] {
    Prepare();
    Host host;
    ComPtr<ILocator> locator;
    ASSERT_EQ(S_OK, host.Open(folder_ / u"town")->GetLocator(u"Town", locator.Out()));
    // The x is 100 * 50 / 98 = 51.0204, the place of house 150 on a line of length 100 whose
    // numbers run from 100 to 198.
    EXPECT_EQ("M 100 51.0204 0.0000", Match(locator.Get(), u"150 Main St", u"94501"));
    // What some programs have for a missing number.
    const ComPtr<IPropertySet> without_zone = Address(u"150 Main St");
    ComPtr<IPropertySet> match_without;
    // A zone that is not a number has to count as none, not as a text that no street fits.
    without_zone->SetProperty(u"Zone", Variant(std::nan("")));
    locator.As<IAddressGeocoding>()->GeocodeAddress(without_zone.Get(), match_without.Out());
    EXPECT_EQ("M 100 51.0204 0.0000", Describe(match_without.Get()));
    // The best candidate scores 71, as the next line shows, which is too little for a match, so
    // the answer is unmatched with an empty point. Candidates are listed even so.
    EXPECT_EQ("U 0", Match(locator.Get(), u"250 Main St"));
    EXPECT_EQ("71", Candidates(locator.Get(), u"250 Main St").substr(0, 2));
    EXPECT_EQ("M 100 51.0204 900.0000", Match(locator.Get(), u"150 Müllerstraße"));
    // A zone without a street is refused as a call, not answered with an unmatched address.
    EXPECT_EQ("failed " + std::to_string(static_cast<HRESULT>(0x80040204)),
              Match(locator.Get(), nullptr, u"94501"));
    ComPtr<IErrorInfo> info;
    BString text;
    // Has to follow the failed call directly, since later calls may replace the error information
    // of this thread.
    GetErrorInfo(info.Out());
    ASSERT_TRUE(info);
    info->GetDescription(text.Out());
    EXPECT_THAT(ToUtf8(text), testing::HasSubstr("'Street or Intersection'"));

    VARIANT_BOOL is_crossing = VARIANT_FALSE;
    EXPECT_EQ(S_OK, locator.As<IIntersectionGeocoding>()->DetectIntersection(
                        Address(u"Main St & Oak St").Get(), &is_crossing));
    EXPECT_TRUE(is_crossing);
    // The corner of the two streets, where Main St ends at x = 100 and y = 0.
    EXPECT_EQ("M 100 100.0000 0.0000", Match(locator.Get(), u"Main St & Oak St"));

    ComPtr<IPropertySet> parts, nearest;
    EXPECT_EQ(S_OK, locator.As<ISimpleStandardization>()->StandardizeAddress(u"12 N. Elm Ave",
                                                                             parts.Out()));
    EXPECT_EQ("ELM", TextOf(parts.Get(), u"StreetName"));
    const auto crossing = NewPropertySet();
    // Overwrites the parts of the Elm address above with those of 150 Main St. Whatever else the
    // standardizer put into the set stays there and must not spoil the match.
    for (const auto& [name, value] :
         {std::pair(u"House", u"150"), {u"StreetName", u"Main"}, {u"StreetType", u"St"}}) {
      parts->SetProperty(name, Variant(value));
    }
    crossing->SetProperty(u"StreetName1", Variant(u"Main St"));
    // Left without its type on purpose; the crossing is still found with the full score.
    crossing->SetProperty(u"StreetName2", Variant(u"Oak"));
    ComPtr<IPropertySet> match;
    EXPECT_EQ(S_OK,
              locator.As<IAdvancedGeocoding2>()->GeocodeStandardized(parts.Get(), match.Out()));
    EXPECT_EQ("M 100 51.0204 0.0000", Describe(match.Get()));
    EXPECT_EQ(S_OK, locator.As<IAdvancedIntersectionGeocoding>()->GeocodeStandardizedIntersection(
                        crossing.Get(), match.Out()));
    EXPECT_EQ("M 100 100.0000 0.0000", Describe(match.Get()));

    // Hosts ask in any system.
    const ComPtr<ISpatialReference> meters = MakeSpatialReference(u"EPSG:32633");
    const ComPtr<ISpatialReference> degrees = MakeSpatialReference(kWgs84Text);
    const ComPtr<IPoint> point = MakePoint(51, 3, meters.Get());
    // The point is handed over in degrees although the answers are in meters, so the locator has
    // to convert it before it measures distances.
    ASSERT_EQ(S_OK, point->Project(degrees.Get()));
    EXPECT_EQ(S_OK, locator.As<IReverseGeocoding>()->ReverseGeocode(point.Get(), VARIANT_FALSE,
                                                                    nearest.Out()));
    // At x = 51 a line with numbers from 100 to 198 has 100 + 98 * 0.51 = 149.98, so 150 is the
    // nearest number of that side.
    EXPECT_EQ("150 MAIN ST", TextOf(nearest.Get(), u"Street"));
    // Without its type, 150 Main fits two streets equally well, at y = 0 and y = 50. Only the
    // second lies between 40 and 60.
    const ComPtr<IEnvelope> box = MakeEnvelope(0, 40, 100, 60, meters.Get());
    ASSERT_EQ(S_OK, box->Project(degrees.Get()));
    const auto within = Address(u"150 Main");
    within->SetProperty(u"searchExtent", Variant(box));
    ComPtr<IArray> found;
    EXPECT_EQ(S_OK, locator.As<IAddressCandidates>()->FindCandidates(within.Get(), found.Out()));
    EXPECT_EQ(1, CountOf(found.Get()));

    // Of equal ones the nearest.
    for (const auto& [y, answer] :
         {std::pair(20.0, "T 100 51.0204 0.0000"), {30.0, "T 100 51.0204 50.0000"}}) {
      // The point was left in degrees by the projection before. Setting the system first makes the
      // new coordinates meters again; otherwise 51 and y would be taken for degrees.
      point->SetSpatialReference(meters.Get());
      point->SetXY(51, y);
      ASSERT_EQ(S_OK, point->Project(degrees.Get()));
      const auto near = Address(u"150 Main");
      // From y = 20 the street at 0 is 20 away and the one at 50 is 30 away; from y = 30 it is the
      // other way round. The status stays T, as the scores are still equal.
      near->SetProperty(u"location", Variant(point));
      EXPECT_EQ(S_OK, locator.As<IAddressGeocoding>()->GeocodeAddress(near.Get(), match.Out()));
      EXPECT_EQ(answer, Describe(match.Get()));
    }

    point->Project(meters.Get());
    // Far from the streets, of which the last lies at y = 900. Finding nothing is a failure here,
    // unlike an address that is not matched.
    point->SetXY(51, 5000);
    EXPECT_EQ(static_cast<HRESULT>(0x80040217), locator.As<IReverseGeocoding>()->ReverseGeocode(
                                                    point.Get(), VARIANT_FALSE, nearest.Out()));
  });
}

TEST_F(ClassicLocator, AnswersWhereverItsFilesGo) {
  constexpr char kAnswer[] = "M 100 51.0204 0.0000";
  InNewProcess([&] {
    Prepare();
    Host host;
    const auto town = host.Open(folder_ / u"town");
    const ComPtr<ILocator> style = OpenStyle(&host);
    // Opens the locator anew each time, so the answer comes from what is stored under that name
    // now.
    const auto answer = [&](ILocatorWorkspace* from, const char16_t* name) {
      ComPtr<ILocator> locator;
      const HRESULT hr = from->GetLocator(name, locator.Out());
      return hr == S_OK ? Match(locator.Get(), u"150 Main St") : "not opened";
    };
    CreateFolder(folder_ / u"other");
    const auto other = host.Open(folder_ / u"other");
    ComPtr<ILocatorName> name;
    // Goes in as the wish to move and is checked again after the call, as the parameter can be
    // changed there.
    VARIANT_BOOL move = VARIANT_TRUE;
    ASSERT_EQ(S_OK, town->AddLocator(u"Mobile", style.Get(), nullptr, nullptr, nullptr));
    ASSERT_EQ(S_OK, town->GetLocatorName(u"Mobile", name.Out()));
    EXPECT_EQ(S_OK, host.manager.As<ILocatorManagerImpl>()->CopyLocator(name.Get(), other.Get(),
                                                                        &move, nullptr, nullptr));
    EXPECT_TRUE(move);
    EXPECT_EQ(kAnswer, answer(other.Get(), u"Mobile"));
    // A move takes the index along and leaves none behind in the old folder.
    EXPECT_FALSE(FileExists(folder_ / u"town/Mobile.lox"));

    // The second process depends on this: it renames the folder, and the locator has to find its
    // streets beside itself there.
    ASSERT_EQ(S_OK, style.As<IGeocodingProperties>()->SetUseRelativePaths(VARIANT_TRUE));
    ASSERT_EQ(S_OK, town->AddLocator(u"Town", style.Get(), nullptr, nullptr, nullptr));
    EXPECT_TRUE(FileExists(folder_ / u"town/Town.lox"));
    EXPECT_EQ(S_OK, town->RebuildLocator(u"Town", nullptr));
    EXPECT_EQ(kAnswer, answer(town.Get(), u"Town"));
    // Copy is made from Town before that is renamed. From here on each has an index of its own, so
    // deleting Copy must leave City with its own.
    EXPECT_EQ(S_OK, town->CopyLocator(u"Town", u"Copy"));
    EXPECT_EQ(S_OK, town->RenameLocator(u"Town", u"City"));
    EXPECT_EQ(kAnswer, answer(town.Get(), u"Copy"));
    EXPECT_EQ(kAnswer, answer(town.Get(), u"City"));
    EXPECT_FALSE(FileExists(folder_ / u"town/Town.lox"));
    EXPECT_EQ(S_OK, town->DeleteLocator(u"Copy"));
    EXPECT_FALSE(FileExists(folder_ / u"town/Copy.lox"));
    EXPECT_TRUE(FileExists(folder_ / u"town/City.lox"));
  });
  InNewProcess([&] {
    Prepare();
    const auto native = [&](const char16_t* name) { return ToUtf8(folder_ / name); };
    // Follows Prepare, which would otherwise make a new town with streets at the old place, where
    // a locator with a stale path would still find them.
    std::filesystem::rename(native(u"town"), native(u"moved"));
    Host host;
    const auto moved = host.Open(folder_ / u"moved");
    ComPtr<ILocator> locator;
    ASSERT_EQ(S_OK, moved->GetLocator(u"City", locator.Out()));
    EXPECT_EQ(kAnswer, Match(locator.Get(), u"150 Main St"));
    std::string index;
    ASSERT_TRUE(ReadWholeFile(folder_ / u"moved/City.lox", &index));
    // Half an index must not yield answers. The locator still opens, and the damage shows at the
    // first match.
    ASSERT_TRUE(WriteWholeFile(folder_ / u"moved/City.lox", index.substr(0, index.size() / 2)));
    ASSERT_EQ(S_OK, moved->GetLocator(u"City", locator.Out()));
    EXPECT_EQ("failed -558", Match(locator.Get(), u"150 Main St"));
    // A missing index is no error, unlike a damaged one: the locator answers from the streets
    // themselves.
    std::filesystem::remove(native(u"moved/City.lox"));
    ASSERT_EQ(S_OK, moved->GetLocator(u"City", locator.Out()));
    EXPECT_EQ(kAnswer, Match(locator.Get(), u"150 Main St"));

    // Without the streets the locator still opens, since they are needed only for matching, and
    // the error then names the engine as its source.
    std::filesystem::remove(native(u"moved/streets.gpkg"));
    ASSERT_EQ(S_OK, moved->GetLocator(u"City", locator.Out()));
    EXPECT_THAT(Match(locator.Get(), u"150 Main St"), testing::StartsWith("failed"));
    ComPtr<IErrorInfo> info;
    BString source;
    GetErrorInfo(info.Out());
    ASSERT_TRUE(info);
    info->GetSource(source.Out());
    EXPECT_EQ(source, u"LocationEngine");
    EXPECT_TRUE(Failed(locator.As<IAddressGeocoding>()->CheckLocatorValid()));
  });
}

TEST_F(ClassicLocator, KnowsPlacesByTheirNames) {
  InNewProcess([&] {
    Prepare();
    Host host;
    const auto places = MakeAddresses(folder_ / u"town/places.gpkg", u"Places", {u"150 Main St"});
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    ASSERT_EQ(S_OK, places->OpenUpdateCursor(nullptr, VARIANT_FALSE, cursor.Out()));
    ASSERT_EQ(S_OK, cursor->NextRow(row.Out()));
    // Field 3 is Status, which serves as the column of place names here. The row then says that
    // City Hall is 150 Main St.
    row->SetValue(3, Variant(u"City Hall"));
    ASSERT_EQ(S_OK, cursor->UpdateRow(row.Get()));
    const ComPtr<ILocator> style = OpenStyle(&host);
    const auto aliases = style.As<IPlaceNameAlias>();
    // Set on the style before the locator is made from it, so the locator has the place names from
    // the start.
    ASSERT_EQ(S_OK, aliases->SetAliasTable(NameOf(places).Get()));
    EXPECT_EQ(S_OK, aliases->SetAliasColumn(u"Status"));
    EXPECT_EQ(S_OK, aliases->SetAddressColumns(u"Street"));
    EXPECT_EQ(S_OK, style.As<IGeocodingProperties>()->SetUseRelativePaths(VARIANT_TRUE));
    ComPtr<ILocator> locator;
    ASSERT_EQ(S_OK, host.Open(folder_ / u"town")
                        ->AddLocator(u"Town", style.Get(), nullptr, nullptr, locator.Out()));
    // The name is replaced by the address of its row, hence the same point as for 150 Main St.
    EXPECT_EQ("M 100 51.0204 0.0000", Match(locator.Get(), u"City Hall"));
    ComPtr<ITableName> table;
    BString name;
    ASSERT_EQ(S_OK, locator.As<IPlaceNameAlias>()->GetAliasTable(table.Out()));
    table->GetName(name.Out());
    EXPECT_EQ(name, u"Places");
  });
}

// A colleague's locator may name nothing in a closed folder, but the user's copy of it what he adds.
TEST_F(ClassicLocator, OfAColleagueTakesClosedTablesOnceItIsCopied) {
  // Changing the owner of a file to another user takes the rights of root.
  if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  InNewProcess([&] {
    Prepare();
    Host host;
    ASSERT_TRUE(MakeLocator(&host));
    ASSERT_TRUE(CreateFolder(folder_ / u"closed"));
    const auto places = MakeAddresses(folder_ / u"closed/places.gpkg", u"Places", {u"150 Main St"});
    CreateClassicStreets(folder_ / u"closed/streets.gpkg", kStreets);
    ComPtr<ILocator> closed;
    // This locator lies in the open folder town, but its streets lie in the closed one. Town has
    // both in the open folder and serves for comparison.
    ASSERT_EQ(S_OK, host.Open(folder_ / u"town")
                        ->AddLocator(u"Closed",
                                     Vrel::OpenStyle(host.manager.Get(), u"classic_streets",
                                                     folder_ / u"closed/streets.gpkg")
                                         .Get(),
                                     nullptr, nullptr, closed.Out()));
    // The folder above has to be open to others, or everything below it would be out of their
    // reach and the two locators would not differ.
    std::filesystem::permissions(ToUtf8(folder_ / u""), std::filesystem::perms(0755));
    std::filesystem::permissions(ToUtf8(folder_ / u"closed"), std::filesystem::perms(0700));
    for (const auto& file : std::filesystem::directory_iterator(ToUtf8(folder_ / u"town"))) {
      // The files now belong to another user than the one of this process. This comes after the
      // locators were made, so both are complete by then.
      ASSERT_EQ(0, chown(file.path().c_str(), 65534, 65534));
    }
    ComPtr<ILocator> locator, copy;
    // Opened again after the change of owner, because the objects from before were made while the
    // files were still the user's own.
    ASSERT_EQ(S_OK, host.Open(folder_ / u"town")->GetLocator(u"Town", locator.Out()));
    const auto aliases = locator.As<IPlaceNameAlias>();
    ASSERT_EQ(S_OK, aliases->SetAliasTable(NameOf(places).Get()));
    EXPECT_EQ(S_OK, aliases->SetAliasColumn(u"Street"));
    EXPECT_EQ(S_OK, aliases->SetAddressColumns(u"Street"));
    // The copy is written by this process and belongs to its user, so it may use the closed table
    // that was added to it.
    EXPECT_EQ(S_OK, host.Open(folder_ / u"closed")
                        ->AddLocator(u"Copy", locator.Get(), nullptr, nullptr, copy.Out()));
    EXPECT_EQ("M 100 51.0204 0.0000", Match(copy.Get(), u"150 Main St"));
    // The same for the streets themselves.
    ASSERT_EQ(S_OK, host.Open(folder_ / u"town")->GetLocator(u"Closed", closed.Out()));
    const ComPtr<IReferenceDataTable> theirs = FirstTable(closed), table = FirstTable(locator);
    ComPtr<IUnknown> dataset, opened;
    ASSERT_EQ(S_OK, theirs->Dataset(dataset.Out()));
    // Root could read the closed folder itself, so it is the origin of the name that makes this
    // fail, not the file system. Handing the name to another locator does not help either.
    EXPECT_TRUE(Failed(dataset.As<IName>()->Open(opened.Out())));
    EXPECT_TRUE(Failed(table.As<IReferenceDataTableEdit>()->SetDataset(dataset.Get())));
    // Closed cannot be built again because its streets are out of its owner's reach, while Town,
    // with the same owner, can.
    EXPECT_TRUE(Failed(host.Open(folder_ / u"town")->RebuildLocator(u"Closed", nullptr)));
    EXPECT_EQ(S_OK, host.Open(folder_ / u"town")->RebuildLocator(u"Town", nullptr));
  });
}

// Also after it was saved.
TEST_F(ClassicLocator, TellsToolsWhatItsStyleNeeds) {
  InNewProcess([&] {
    Prepare();
    Host host;
    const auto value = CreateObject<IGPValue>(kLocatorStyleValueClass);
    ASSERT_EQ(S_OK, value->SetAsText(u"classic_streets", nullptr));
    const ComPtr<IStream> stream = NewMemoryStream();
    ComPtr<IGPAddressLocatorStyle> loaded;
    ASSERT_EQ(S_OK, SaveObject(stream.Get(), value.Get(), false));
    // After saving, the stream stands behind the object, and loading would find nothing there.
    stream->Seek(0, IStream::kBegin, nullptr);
    ASSERT_EQ(S_OK, LoadObject(stream.Get(), IGPAddressLocatorStyle::kIid,
                               reinterpret_cast<void**>(loaded.Out())));
    // The same questions go to the value that was made from text and to the one read back, so
    // whatever is lost in saving shows as a difference.
    for (const auto& style : {value.As<IGPAddressLocatorStyle>(), loaded}) {
      const auto names = [&](HRESULT hr, const ComPtr<IFields>& fields) {
        EXPECT_EQ(S_OK, hr);
        return ListFieldNames(fields.Get());
      };
      int32_t count = 0;
      BString role;
      ComPtr<IFields> fields;
      Variant preferred;
      style->GetReferenceDataTableCount(&count);
      ASSERT_EQ(1, count);
      style->GetReferenceDataTableName(0, role.Out());
      EXPECT_EQ(role, u"Primary table");
      HRESULT hr = style->GetReferenceDataFields(0, fields.Out());
      EXPECT_THAT(names(hr, fields), testing::Contains(u"Street name"));
      // Fields are asked for by their position, which is looked up by name so that the test does
      // not depend on their order.
      EXPECT_EQ(S_OK, style->GetDefaultFieldName(0, FindField(fields.Get(), u"Street name"),
                                                 preferred.Out()));
      EXPECT_NE(Variant(), preferred);
      hr = style->GetAddressFields(fields.Out());
      // These have to be exactly the two inputs in this order, while the longer lists below may
      // contain more.
      EXPECT_THAT(names(hr, fields), testing::ElementsAre(u"Street", u"Zone"));
      hr = style->GetStandardizeFields(fields.Out());
      EXPECT_THAT(names(hr, fields), testing::IsSupersetOf({u"House", u"StreetName"}));
      hr = style->GetMatchFields(fields.Out());
      EXPECT_THAT(names(hr, fields), testing::IsSupersetOf({u"Shape", u"Status"}));
    }
  });
}

TEST_F(ClassicLocator, ComesBackWithTheTableThatItMatched) {
  InNewProcess([&] {
    Prepare();
    Host host;
    const ComPtr<ILocator> style = OpenStyle(&host);
    ComPtr<ILocator> locator;
    const auto town = host.Open(folder_ / u"town");
    // Both folders move later on, and the locator has to find its streets again from where it
    // lies.
    ASSERT_EQ(S_OK, style.As<IGeocodingProperties>()->SetUseRelativePaths(VARIANT_TRUE));
    ASSERT_EQ(S_OK, town->AddLocator(u"Town", style.Get(), nullptr, nullptr, locator.Out()));
    CreateFolder(folder_ / u"results");
    const auto matched = MakeAddresses(folder_ / u"results/a.gpkg", u"Matched", {u"150 Main St"});
    EXPECT_EQ(S_OK, town.As<ILocatorAttach2>()->AttachLocatorSimple(locator.Get(), matched.Get(),
                                                                    u"Street", u"Status,Score"));
  });
  InNewProcess([&] {
    Prepare();
    // Has to exist before the folders are renamed into it, since a rename makes no parent folders.
    // Town and results keep their places relative to each other, so a path from one to the other
    // still holds.
    CreateFolder(folder_ / u"moved");
    for (const char16_t* name : {u"town", u"results"}) {
      std::filesystem::rename(NativePath(folder_ / name),
                              NativePath(folder_ / (u"moved/" + String(name))));
    }
    Host host;
    ComPtr<ITable> matched;
    ComPtr<IAttachedLocator> attached;
    ComPtr<ILocator> locator;
    ASSERT_EQ(
        S_OK,
        OpenStreetFile(folder_ / u"moved/results/a.gpkg")->OpenTable(u"Matched", matched.Out()));
    ASSERT_EQ(S_OK, host.manager->GetAttachedLocator(matched.Get(), attached.Out()));
    // Guards the call below against S_OK without a locator.
    ASSERT_TRUE(attached);
    EXPECT_EQ(S_OK, attached->GetLocator(locator.Out()));
    EXPECT_EQ("M 100 51.0204 0.0000", Match(locator.Get(), u"150 Main St"));
  });
}

TEST_F(ClassicLocator, KeepsItsSettingsDuringABatch) {
  InNewProcess([&] {
    Prepare();
    Host host;
    const ComPtr<ILocator> locator = MakeLocator(&host);
    const auto batch = locator.As<IBatchLocateEvents>();
    const auto settings = locator.As<IGeocodingProperties>();
    ASSERT_EQ(S_OK, batch->OnBatchStart());
    EXPECT_EQ("T 100 51.0204 0.0000", Match(locator.Get(), u"150 Main"));
    // Two streets fit equally well without the type, which is why the match above has the status T
    // and not M.
    EXPECT_EQ("100 100", Candidates(locator.Get(), u"150 Main"));
    EXPECT_EQ("U 0", Match(locator.Get(), u"250 Main St"));
    // Accepted at once, but without effect until the batch ends. 250 Main St scores 71, which is
    // enough for 60 but not for the minimum before, so it stays unmatched within the batch and is
    // matched right after it.
    EXPECT_EQ(S_OK, settings->SetMinimumMatchScore(60));
    EXPECT_EQ("U 0", Match(locator.Get(), u"250 Main St"));
    EXPECT_EQ(S_OK, batch->OnBatchEnd());
    EXPECT_EQ("M 71", Match(locator.Get(), u"250 Main St").substr(0, 4));
  });
}

TEST_F(ClassicLocator, TellsWhatItNeeds) {
  InNewProcess([&] {
    Prepare();
    Host host;
    const ComPtr<ILocator> locator = MakeLocator(&host);
    ComPtr<ILocatorName> name;
    ComPtr<IPropertySet> metadata;
    BString text;
    ASSERT_EQ(S_OK, host.Open(folder_ / u"town")->GetLocatorName(u"Town", name.Out()));
    ASSERT_EQ(S_OK, name.As<IMetadata>()->GetMetadata(metadata.Out()));
    ASSERT_EQ(S_OK, metadata.As<IXmlPropertySetText>()->GetText(u"", text.Out()));
    // The role is called Primary table. A blank cannot be part of an element's name in XML, so an
    // underscore stands for it.
    EXPECT_THAT(ToUtf8(text), testing::ContainsRegex("<ReferenceData>.*<Primary_table"));

    const auto findings = [&] {
      // A fresh list for each analysis, so the codes of the first do not turn up in the second.
      const auto messages = MakeObject<Messages>();
      EXPECT_EQ(S_OK,
                locator.As<IAnalyzeLocator>()->AnalyzeForServerSharing(messages.Get(), 0, nullptr));
      return messages->Codes();
    };
    constexpr int32_t kInvalid = 96, kUnknownReference = 24020;
    // Other messages are allowed here; only this code must be missing while the streets are there.
    EXPECT_THAT(findings(), testing::Each(testing::Not(kInvalid)));
    std::filesystem::remove(NativePath(folder_ / u"town/streets.gpkg"));
    locator.As<ILocatorImpl>()->GetProperties(metadata.Out());
    // The same properties are set again once the file is gone, as the locator was opened while its
    // streets were still there.
    locator.As<ILocatorImpl>()->SetProperties(metadata.Get());
    EXPECT_THAT(findings(), testing::IsSupersetOf({kInvalid, kUnknownReference}));
  });
}

TEST_F(ClassicLocator, LivesInADatabaseToo) {
  InNewProcess([&] {
    Prepare();
    Host host;
    const String file = folder_ / u"locators.gpkg";
    ASSERT_EQ(S_OK, CreateWorkspaceFile(file.c_str()));
    const auto connection = NewPropertySet();
    connection->SetProperty(u"DATABASE", Variant(file));
    // The user becomes part of the stored names: Town is called ann.Town further down.
    connection->SetProperty(u"USER", Variant(u"ann"));
    ComPtr<IWorkspace> database;
    ComPtr<ILocatorWorkspace> locators;
    ASSERT_EQ(S_OK, CreateObject<IWorkspaceFactory>(kEnterpriseWorkspaceFactoryClass)
                        ->OpenFromProperties(connection.Get(), 0, database.Out()));
    ASSERT_EQ(S_OK, host.manager->GetLocatorWorkspace(database.Get(), locators.Out()));
    ComPtr<ILocator> style = OpenStyle(&host);
    ComPtr<ILocatorStyle> stored;
    ComPtr<IPropertySet> properties;
    style.As<ILocatorImpl>()->GetProperties(properties.Out());
    properties->SetProperty(u"RUL::CLSID", Variant(u"{04FCADCF-ED3B-11D2-9F48-00C04F8ED1C4}"));
    const auto town = host.Open(folder_ / u"town");
    // The changed style is stored in a folder and read back, so the locator below is made from
    // what was kept and not from the object in memory.
    ASSERT_EQ(S_OK, town->AddLocatorStyle(u"Mine", style.As<ILocatorStyle>().Get()));
    ASSERT_EQ(S_OK, town->GetLocatorStyle(u"Mine", stored.Out()));
    style = stored.As<ILocator>();
    // Stored, but single ones are not opened by their name there.
    EXPECT_EQ(kLocatorNotFound,
              locators->AddLocator(u"Town", style.Get(), nullptr, nullptr, nullptr));
    ComPtr<IEnumLocator> all;
    ComPtr<ILocator> locator;
    // The call before failed, yet the locator is stored, so it is reached through the list instead
    // of by its name.
    ASSERT_EQ(S_OK, locators->GetLocators(ILocatorWorkspace::kLocators, nullptr, all.Out()));
    ASSERT_EQ(S_OK, all->Next(locator.Out()));
    EXPECT_EQ("M 100 51.0204 0.0000", Match(locator.Get(), u"150 Main St"));

    ASSERT_TRUE(locator.As<IRulLocator>());
    ComPtr<ILocatorName> name;
    BString text;
    ASSERT_EQ(S_OK, locator.As<ILocatorDataset>()->GetLocatorName(name.Out()));
    name->GetName(text.Out());
    EXPECT_EQ(text, u"ann.Town");
    ComPtr<IUnknown> clone;
    VARIANT_BOOL is_equal = VARIANT_FALSE;
    ASSERT_EQ(S_OK, locator.As<IClone>()->Clone(clone.Out()));
    // The clone must be equal to its original and also answer on its own, which equal settings
    // alone would not show.
    EXPECT_EQ(S_OK, clone.As<IClone>()->IsEqual(locator.Get(), &is_equal));
    EXPECT_TRUE(is_equal);
    EXPECT_EQ("M 100 51.0204 0.0000", Match(clone.As<ILocator>().Get(), u"150 Main St"));

    // A file has no users who could get rights.
    ComPtr<IRulLocatorLibrary> library;
    ASSERT_EQ(S_OK, CreateInstance(kRulLocatorLibClass, library.Out()));
    EXPECT_EQ(E_INVALIDARG, library->SetConnection(nullptr));
    EXPECT_EQ(S_OK, library->SetConnection(database.Get()));
    // Those on a locator are those on the table of its index.
    const auto fields = NewFields();
    fields->AddField(NewField(u"ID", kFieldIdentifier).Get());
    ComPtr<ITable> index;
    int32_t rights = 0;
    properties->SetProperty(u"SafeLocatorName", Variant(u"ann.Town"));
    // Fails while the table ann.Town_lox is missing. The same call succeeds as soon as the table
    // has been created.
    EXPECT_TRUE(Failed(library.As<ILocatorLib>()->GetPrivileges(properties.Get(), &rights)));
    ASSERT_EQ(S_OK, database.As<ITableStore>()->CreateTable(u"ann.Town_lox", fields.Get(), nullptr,
                                                            nullptr, nullptr, index.Out()));
    EXPECT_EQ(S_OK, library.As<ILocatorLib>()->GetPrivileges(properties.Get(), &rights));
    EXPECT_EQ(15, rights);
    // A table of place names lies in the same database.
    const auto aliases = locator.As<IPlaceNameAlias>();
    const ComPtr<ITable> streets = OpenStreetTable(folder_ / u"town/streets.gpkg");
    ComPtr<ITableName> alias_table;
    // This table lies in another file than the locator and is refused. The next one is accepted
    // because it is in the same database; that it is the table of the index does not matter.
    EXPECT_EQ(E_FAIL, aliases->SetAliasTable(NameOf(streets).Get()));
    EXPECT_EQ(S_OK, aliases->SetAliasTable(NameOf(index).Get()));
    EXPECT_EQ(S_OK, aliases->GetAliasTable(alias_table.Out()));
    // The table of the index exists by now, so its absence cannot be the reason for this refusal.
    EXPECT_EQ(-505,
              library.As<ILocatorLib>()->ChangePrivileges(properties.Get(), VARIANT_TRUE, u"bob"));
  });
}

TEST_F(ClassicLocator, MatchesTables) {
  InNewProcess([&] {
    Prepare();
    Host host;
    const ComPtr<ILocator> locator = MakeLocator(&host);
    const auto geocoding = locator.As<IAddressGeocoding>();
    const String file = folder_ / u"addresses.gpkg";
    // One row for each kind of answer: matched, unmatched, matched on another street, and tied
    // because 101 Main lacks its type.
    const auto input =
        MakeAddresses(file, u"Input", {u"150 Main St", u"1 Nowhere", u"198 Oak St", u"101 Main"});
    constexpr char kAnswers[] =
        "150 Main St: M 100 51 0, 1 Nowhere: U 0, 198 Oak St: M 100 100 50, 101 Main: T 100 0 0";
    const auto copies = NewPropertySet();
    copies->SetProperty(u"Street", Variant(u"Street"));
    // The output's fields in an order of its own.
    constexpr char16_t kFields[] = u"Score,Shape,Status";
    const auto match = [&](ITable* output, ITrackCancel* tracker) {
      // The columns stand for the inputs Street and Zone in this order. Nothing after the comma
      // means that the table has no zones.
      return geocoding->MatchTable(input.Get(), u"Street,", nullptr, output, kFields, copies.Get(),
                                   tracker);
    };

    const auto progress = MakeObject<HostProgress>(nullptr);
    const auto tracker = MakeObject<HostTracker>(progress->Identity());
    const auto output = MakeAddresses(file, u"Output", {});
    EXPECT_EQ(S_OK, match(output.Get(), tracker.Get()));
    EXPECT_EQ(kAnswers, Rows(output.Get()));
    // The four rows add up as 2 matched, 1 tied and 1 unmatched; a tied one is not counted as
    // matched too.
    EXPECT_EQ(2, progress->State().matched);
    EXPECT_EQ(1, progress->State().tied);
    EXPECT_EQ(1, progress->State().unmatched);

    // From a host's rows to rows.
    const auto scratch = CreateObject<IRowSink>(kScratchTableClass);
    ComPtr<IFields> fields;
    ComPtr<ICursor> rows;
    output->get_Fields(fields.Out());
    // The scratch table gets the fields of the output in the same order, so Rows can read it by
    // the same numbers.
    ASSERT_EQ(S_OK, scratch.As<ITableCreation>()->Create(fields.Get()));
    ASSERT_EQ(S_OK, input->OpenCursor(nullptr, VARIANT_TRUE, rows.Out()));
    EXPECT_EQ(S_OK, locator.As<IBatchGeocoding>()->MatchRowBatch(
                        rows.Get(), u"Street", scratch.Get(), kFields, copies.Get(), nullptr));
    EXPECT_EQ(kAnswers, Rows(scratch.As<ITable>().Get()));

    // Beside the streets, whose file is open for the matching.
    const auto beside = MakeAddresses(folder_ / u"town/streets.gpkg", u"Beside", {});
    EXPECT_EQ(S_OK, match(beside.Get(), nullptr));
    EXPECT_EQ(kAnswers, Rows(beside.Get()));

    // By key into rows that are there, and in place.
    const auto there = MakeAddresses(file, u"There", {u"a", u"b", u"c", u"d"});
    // The rows have the IDs 1 to 4, and the condition leaves the last two. Rows a and b stay
    // empty, and c and d get the answers for 198 Oak St and 101 Main, with their own texts kept
    // because no columns are copied.
    EXPECT_EQ(S_OK, locator.As<IBatchGeocoding>()->MatchRecordBatch(input.Get(), u"Street", nullptr,
                                                                    there.Get(), kFields, nullptr,
                                                                    u"ID > 2", nullptr));
    EXPECT_EQ("a:  , b:  , c: M 100 100 50, d: T 100 0 0", Rows(there.Get()));
    // Input and output are the same table here, so the answers go into the rows that are being
    // read.
    EXPECT_EQ(S_OK, match(input.Get(), nullptr));
    EXPECT_EQ(kAnswers, Rows(input.Get()));

    // A cancel keeps what was written until then, a failure nothing.
    const auto cancelled = MakeAddresses(file, u"Cancelled", {});
    // Declared before the progress object, whose function refers to it, and filled only
    // afterwards, because the tracker in turn needs the identity of that progress object.
    ComPtr<HostTracker> stop;
    const auto second = MakeObject<HostProgress>([&](const ProgressState& now) {
      // Reached after 150 Main St, which is matched, and 1 Nowhere, which is not. The cancelled
      // run still answers S_OK and keeps these two rows.
      if (now.matched + now.unmatched == 2) stop->Cancel();
    });
    stop = MakeObject<HostTracker>(second->Identity());
    EXPECT_EQ(S_OK, match(cancelled.Get(), stop.Get()));
    EXPECT_EQ("150 Main St: M 100 51 0, 1 Nowhere: U 0", Rows(cancelled.Get()));

    const auto refusing = MakeAddresses(file, u"Refusing", {});
    const auto index = CreateObject<IIndexEdit>(kIndexClass);
    const auto indexed = NewFields();
    // A unique index on Status makes the third row fail: the answers are M, U, M and T, and the
    // second M is refused. The two rows written before it must be gone as well.
    indexed->AddField(NewField(u"Status", kFieldText).Get());
    index->PutName(u"OneOfEach");
    index->PutUnique(VARIANT_TRUE);
    index->PutFields(indexed.Get());
    ASSERT_EQ(S_OK, refusing->AddIndex(index.Get()));
    EXPECT_TRUE(Failed(match(refusing.Get(), nullptr)));
    EXPECT_EQ("", Rows(refusing.Get()));
  });
}

}  // namespace

}  // namespace Vrel
