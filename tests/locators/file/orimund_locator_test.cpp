/*
 * Builds small street locators on disk, sends them requests through their interfaces and holds the
 * answers against fixed values. A test first creates a street table, stores a definition that
 * points to it and has the workspace rebuild the locator, and only then opens it by name; variants
 * come from editing the definition's text before it is stored. Answers are property sets whose
 * Status reads M for a match, T for a tie and U for no match. The fixture's folder and workspace
 * carry the state between these steps, and some tests rewrite the definition file there to see
 * what an object that is already open, or opened later, makes of it.
 */
#include "locators/file/orimund_locator.h"

#include <gmock/gmock.h>

#include <limits>
#include <thread>

#include "analyzer_messages.h"
#include "assign_tables.h"
#include "engine/plugins/calculate_score.h"
#include "interfaces/engine/definition/string_enum.h"
#include "interfaces/locators/locator_performance_properties_impl.h"
#include "locators/file/file_locator_test.h"
#include "locators/style/ref_data_style.h"
#include "module/diag/locator_log.h"
#include "module/diag/recording_logger.h"
#include "module/values/objects.h"
#include "module/values/variants.h"
#include "module/workspaces/sharing_analyzer.h"
#include "platform/com/failure.h"

namespace Vrel {

namespace {

// The sharing test uses this id twice, for the class it sets up and inside the definition's
// com_clsid element. Both have to be the same for the definition to name that class.
constexpr GUID kForeignClass = Uuid("8C0B3E1F-59A4-4E0E-9B37-2D4C6F7A1E52");

// Held against values that were worked out by hand from the grammar, the weights and the line.
TEST_F(FileLocatorTest, FindsAddressesAndCrossings) {
  AddStreets();
  const auto locator = OpenAs<IAddressGeocoding>();
  constexpr char16_t kHouse[] = u"120 N MAIN ST, Springfield, MA 01101";
  // Whole lines, split fields and a category lead to the same house. The misspelt "Mian" scores
  // 76, one point above the minimum of 75 that the definition sets, so a small change of the
  // weights can turn that row into a miss.
  const struct {
    ComPtr<IPropertySet> request;
    const char16_t *address, *type;
    double score, x, y;
  } cases[] = {
      {NewRequest({{u"Line", u"120 N Main St, Springfield 01101"}}), kHouse, u"StreetAddress", 100,
       -72.589473, 42.100090},
      {NewRequest({{u"Street", u"120 N Main St"}, {u"City", u"Springfield"}, {u"Zip", u"01101"}}),
       kHouse, u"StreetAddress", 100, -72.589473, 42.100090},
      {NewRequest({{u"Line", u"120 N Main St, Springfield"}, {u"category", u"Address"}}), kHouse,
       u"StreetAddress", 100, -72.589473, 42.100090},
      {NewRequest({{u"Line", u"120 Mian Street"}}), kHouse, u"StreetAddress", 76, -72.589473,
       42.100090},
      {NewRequest({{u"Line", u"Main St & Elm St"}}), u"N MAIN ST & ELM STREET, Springfield",
       u"StreetInt", 95.88, -72.588, 42.1},
  };
  for (const auto& each : cases) {
    const auto answer = Geocode(locator.Get(), each.request.Get());
    // The distance between the addresses gives the row's index, 0 to 4, in a failure message. It
    // works because the loop variable is a reference into the array; a copy would have an
    // unrelated address.
    SCOPED_TRACE(&each - cases);
    EXPECT_EQ(u"M", TextOf(answer.Get(), u"Status"));
    EXPECT_EQ(each.address, TextOf(answer.Get(), u"Match_addr"));
    EXPECT_EQ(each.type, TextOf(answer.Get(), u"Addr_type"));
    EXPECT_NEAR(each.score, NumberOf(answer.Get(), u"Score"), 1e-9);
    double x = 0, y = 0;
    // Stops here when there is no point, since the next line calls through it.
    ASSERT_TRUE(PointOf(answer.Get()));
    PointOf(answer.Get())->GetXY(&x, &y);
    EXPECT_NEAR(each.x, x, 1e-6);
    EXPECT_NEAR(each.y, y, 1e-6);
  }
  // A request without a match still gets an answer with a point object in it. The point is empty,
  // not null, so a host has to ask IsEmpty before it reads coordinates.
  const auto none = Geocode(locator.Get(), u"120 Oak Avenue");
  VARIANT_BOOL is_empty = VARIANT_FALSE;
  EXPECT_EQ(u"U", TextOf(none.Get(), u"Status"));
  PointOf(none.Get())->IsEmpty(&is_empty);
  EXPECT_TRUE(is_empty);

  VARIANT_BOOL is_crossing = VARIANT_FALSE;
  const auto crossings = locator.As<IIntersectionGeocoding>();
  for (const auto& each : cases) {
    // The call succeeds whether or not the request names a crossing; the finding is in the out
    // parameter alone. Of the five rows only the last should set it.
    EXPECT_EQ(S_OK, crossings->DetectIntersection(each.request.Get(), &is_crossing));
    // The view makes this a comparison of characters. Two plain pointers would be compared by
    // address.
    EXPECT_EQ(each.type == std::u16string_view(u"StreetInt"), is_crossing != 0);
  }
  // Another word between two streets counts at once.
  const auto with_near = [&] { return Geocode(locator.Get(), u"Main St near Elm St"); };
  // The same words are asked twice of one open object, before and after "near" becomes a
  // connector, so the change has to take effect without opening the locator anew.
  EXPECT_EQ(u"U", TextOf(with_near().Get(), u"Status"));
  EXPECT_EQ(S_OK, locator.As<IGeocodingProperties2>()->SetIntersectionConnectors(u"& near"));
  EXPECT_EQ(u"StreetInt", TextOf(with_near().Get(), u"Addr_type"));
}

// Definitions of earlier versions know no penalty for far numbers. Of houses that are that far none is
// nearer than the others.
TEST_F(FileLocatorTest, WithoutAPenaltyFarNumbersAreTied) {
  AddStreets(u"Streets", [](String* definition) {
    // Lowers the limit so that candidates with a score from 50 up to 75 count as matches too. The
    // quoted text has to stand in the definition in exactly this form, or the limit stays at 75.
    ReplaceAll(definition, u"\"MinimumMatchScore\">75", u"\"MinimumMatchScore\">50");
  });
  const auto answer =
      Geocode(OpenAs<IAddressGeocoding>().Get(), u"19800 N Main St, Springfield, MA 01101");
  EXPECT_EQ(u"T", TextOf(answer.Get(), u"Status"));
}

// The way of a host: a style, its table, a new locator.
TEST_F(FileLocatorTest, AStyleMakesALocatorThatAnswers) {
  CreateStreetTable(folder / u"town.gpkg");
  ASSERT_TRUE(WriteWholeFile(folder / u"sample.lot.xml", kStreetStyle));
  ComPtr<IUnknownEnum> styles;
  ComPtr<IUnknown> style;
  // The parser returns an enumeration, from which the first style is taken. That style gets its
  // table before it is handed to AddLocator, as the new locator is made from it.
  ASSERT_EQ(S_OK, LE::ParseLocatorXml((folder / u"sample.lot.xml").c_str(), styles.Out()));
  ASSERT_EQ(S_OK, styles->Next(style.Out()));
  ASSERT_EQ(S_OK, AssignTables(style.Get(), {OpenStreetTable(folder / u"town.gpkg").Get()}));

  ComPtr<ILocator> made;
  ASSERT_EQ(S_OK, workspace->AddLocator(u"Town", style.As<ILocator>().Get(), nullptr, nullptr,
                                        made.Out()));
  // Asks both the object that AddLocator returned and one opened afterwards by its name. The
  // second shows that the stored locator can answer without the state of the first.
  for (const ComPtr<ILocator>& locator : {made, Open(u"Town")}) {
    const auto answer = Geocode(locator.As<IAddressGeocoding>().Get(), u"120 N Main St");
    EXPECT_EQ(u"120 N MAIN ST, Springfield, MA 01101", TextOf(answer.Get(), u"Match_addr"));
  }
}

// A name of the reference data that the definition's word lists write in another way.
TEST_F(FileLocatorTest, AnExactPresearchStillFindsOtherFormsOfAName) {
  // House 8 lies in the range 2 to 98, so the number fits in all three requests below and the
  // spelling of the name is what is put to the test.
  const Street first{
      u"FIRST ST", u"", u"FIRST", u"ST", 2, 98, 0, 0, {-72.59, 42.11, -72.58, 42.11}};
  CreateStreetTable(folder / u"town.gpkg", u"Streets", {&first, 1});
  for (const bool exact : {false, true}) {
    AddStreets(exact ? u"Exact" : u"Tolerant", [&](String* definition) {
      if (exact) {
        definition->insert(definition->find(u"</properties>"),
                           u"<prop name=\"ExactPresearch\">true</prop>");
      }
    });
    const auto locator = OpenAs<IAddressGeocoding>(exact ? u"Exact" : u"Tolerant");
    // The spellings are the stored name, its form with a digit, and one with two letters swapped.
    // They have to match with the exact presearch as well as without it, so that setting must not
    // cost the tolerance for typing errors.
    for (const char16_t* line : {u"8 First St", u"8 1st St", u"8 Frist St"}) {
      EXPECT_EQ(u"M", TextOf(Geocode(locator.Get(), line).Get(), u"Status"))
          << ToUtf8(line) << exact;
    }
  }
}

// One street has no place, or one that cannot be: the others are found all the same.
TEST_F(FileLocatorTest, FindsNothingWithoutAPlace) {
  constexpr double kInfinite = std::numeric_limits<double>::infinity();
  constexpr double kNoNumber = std::numeric_limits<double>::quiet_NaN();
  // No number, a latitude beyond 90, a huge finite value and infinity are different cases: a
  // comparison with NaN is false whichever way it is written, while the others can be caught by a
  // range check.
  for (const double y : {kNoNumber, 95.0, 1e300, kInfinite}) {
    // The value becomes part of the name, as in Town95, so each round has a table and a locator of
    // its own and finds nothing left by the round before.
    const String name = Format(u"Town%g", y);
    std::vector<Street> streets(std::begin(kStreets), std::end(kStreets));
    streets.push_back({u"OAK ST", u"", u"OAK", u"ST", 2, 98, 0, 0, {-72.60, y, -72.60, y}});
    CreateStreetTable(folder / (name + u".gpkg"), u"Streets", streets);
    Store(name.c_str(), StreetDefinition(folder / (name + u".gpkg")));
    // The rebuild itself has to succeed. One record with an impossible place must not keep the
    // rest of the table from being indexed.
    ASSERT_EQ(S_OK, workspace->RebuildLocator(name.c_str(), nullptr)) << y;
    const auto locator = OpenAs<IAddressGeocoding>(name.c_str());
    double found[2] = {};
    PointOf(Geocode(locator.Get(), u"120 N Main St").Get())->GetXY(&found[0], &found[1]);
    EXPECT_NEAR(42.10009, found[1], 1e-6) << y;
    // 12 lies within Oak Street's range of 2 to 98, so its place is the reason for the miss and
    // not its number.
    EXPECT_EQ(u"U", TextOf(Geocode(locator.Get(), u"12 Oak St").Get(), u"Status")) << y;
  }
}

TEST_F(FileLocatorTest, ListsCandidates) {
  AddStreets();
  const auto locator = OpenAs<IAddressCandidates2>();
  const auto request = NewRequest({{u"Line", u"120 N Main St, Springfield 01101"}});
  ComPtr<IArray> all, matching;
  ASSERT_EQ(S_OK, locator->FindCandidates(request.Get(), all.Out()));
  ASSERT_EQ(S_OK, locator->FindMatchingCandidates(request.Get(), matching.Out()));
  // Strictly more, so at least one candidate falls short of a match. It also means that the list
  // is not empty and that the loop below checks something.
  ASSERT_GT(CountOf(all.Get()), CountOf(matching.Get()));
  // Starting at 100 caps the first score. After that each score becomes the limit for the next:
  // 100, 80, 80, 60 would pass, 80, 100 would not. Equal scores may follow one another.
  double before = 100;
  for (const auto& item : ElementsOf<IPropertySet>(all.Get())) {
    const double score = NumberOf(item.Get(), u"Score");
    EXPECT_LE(score, before);
    EXPECT_GE(score, 50);
    before = score;
    EXPECT_EQ(u"-", TextOf(item.Get(), u"Status")) << "only matches have one";
  }
}

// An answer tells its record and label when the request asks for them; the key of that record leads
// back to it, whatever the text says.
TEST_F(FileLocatorTest, AnAnswerIsFoundAgainByItsRecord) {
  AddStreets(u"Streets", [](String* definition) {
    definition->insert(definition->find(u"</properties>"),
                       u"<prop name=\"ShowElapsedTime\">true</prop>");
  });
  const auto locator = OpenAs<IAddressGeocoding>();
  const auto answer = Geocode(
      locator.Get(), NewRequest({{u"Line", u"12 Elm Street"}, {u"Suggestion_label", u""}}).Get());
  EXPECT_EQ(u"False", TextOf(answer.Get(), u"Timeout_expired"));
  EXPECT_GT(NumberOf(answer.Get(), u"Match_time"), 0);
  // The number of the Elm Street record, which the key below uses to come back to it.
  EXPECT_EQ(4, NumberOf(answer.Get(), u"DBID"));
  EXPECT_THAT(ToUtf8(TextOf(answer.Get(), u"Suggestion_label")), testing::HasSubstr("ELM STREET"));

  MagicKeyRecord key;
  key.source_name = key.sub_source_name = u"Streets";
  key.record_id = 4;
  // The key is captured by reference and encoded at each call, so the new record number set
  // further down takes effect. The line names a house that would match by itself, which shows that
  // the key goes first.
  const auto by_key = [&] {
    const String text = MagicKey::Encode(key);
    return Geocode(locator.Get(),
                   NewRequest({{u"Line", u"120 N Main St"}, {u"magicKey", text.c_str()}}).Get());
  };
  EXPECT_THAT(ToUtf8(TextOf(by_key().Get(), u"Match_addr")), testing::HasSubstr("ELM STREET"));
  // A key whose record does not exist ends in no match. The request does not fall back to its
  // line, although that would have found 120 N Main St.
  key.record_id = 4000;
  EXPECT_EQ(u"U", TextOf(by_key().Get(), u"Status"));
}

// Then a better answer may exist, or one at all.
TEST_F(FileLocatorTest, TellsThatItsSearchRanOutOfTime) {
  AddStreets();
  const ComPtr<ILocator> locator = Open();
  ComPtr<IPropertySet> settings;
  // Reads the complete set, changes it and writes it back, so the other properties go along
  // unchanged. The limit is then altered in this same set for both rounds.
  ASSERT_EQ(S_OK, locator.As<ILocatorImpl>()->GetProperties(settings.Out()));
  settings->SetProperty(u"ShowElapsedTime", Variant(u"True"));
  // The address has no match under either limit, so Status is U both times and Timeout_expired
  // alone tells a finished search from one cut short. With a limit of 0 the time is up at once.
  for (const auto& [limit, told] : {std::pair(u"10000", u"False"), {u"0", u"True"}}) {
    settings->SetProperty(u"SearchTimeout", Variant(limit));
    ASSERT_EQ(S_OK, locator.As<ILocatorImpl>()->SetProperties(settings.Get()));
    const auto answer = Geocode(locator.As<IAddressGeocoding>().Get(), u"7 Nowhere Ave");
    EXPECT_EQ(u"U", TextOf(answer.Get(), u"Status"));
    EXPECT_EQ(told, TextOf(answer.Get(), u"Timeout_expired"));
  }
}

TEST_F(FileLocatorTest, FindsTheAddressAtAPlace) {
  AddStreets();
  const auto locator = OpenAs<IReverseGeocoding>();
  const ComPtr<IPoint> in_degrees = NewPoint(-72.5895, 42.1001);
  const ComPtr<IPoint> in_meters = NewPoint(-72.5895, 42.1001);
  const ComPtr<ISpatialReference> mercator = MakeSpatialReference(u"EPSG:3857");
  // Changes the point itself, so the same place is now given in meters.
  ASSERT_EQ(S_OK, in_meters->Project(mercator.Get()));
  // 720 degrees are two full turns: -792.5895 is the same meridian as -72.5895, as a host may send
  // it from a map that was scrolled around the globe.
  const ComPtr<IPoint> on_turned_map = NewPoint(-72.5895 - 720, 42.1001);
  for (const auto& place : {in_degrees, in_meters, on_turned_map}) {
    double x = 0, y = 0, same_x = 0, same_y = 0;
    // Kept to compare after the call. A locator that projected or wrapped the host's own point,
    // and not a copy, would change x for the second or third place.
    place->GetXY(&x, &y);
    ComPtr<IPropertySet> answer;
    ASSERT_EQ(S_OK, locator->ReverseGeocode(place.Get(), VARIANT_FALSE, answer.Out()));
    EXPECT_EQ(u"118 N MAIN ST, Springfield", TextOf(answer.Get(), u"Match_addr"));
    place->GetXY(&same_x, &same_y);
    EXPECT_EQ(x, same_x) << "the host's point stays where it is";
  }
  ComPtr<IPropertySet> answer;
  // About 0.59 degrees east of the streets. Nothing within reach is a result code of its own with
  // a text for the user, apart from the E_INVALIDARG that a null point gets below.
  EXPECT_EQ(kNothingNear,
            locator->ReverseGeocode(NewPoint(-72, 42).Get(), VARIANT_FALSE, answer.Out()));
  EXPECT_THAT(ToUtf8(TakeErrorText()), testing::HasSubstr("cannot find address"));
  EXPECT_EQ(E_INVALIDARG, locator->ReverseGeocode(nullptr, VARIANT_FALSE, answer.Out()));
  EXPECT_THAT(ToUtf8(TakeErrorText()), testing::HasSubstr("needs an address"));

  // Houses may stand on the other side of their streets.
  const auto offsets = locator.As<IGeocodingProperties>();
  const auto distances = locator.As<IReverseGeocodingProperties>();
  ASSERT_EQ(S_OK, offsets->SetSideOffset(-20));
  // The setter accepts a negative distance. The search then finds nothing near, even for a point
  // that had an address before.
  for (const auto& [distance, result] : {std::pair(15, S_OK), std::pair(-1, kNothingNear)}) {
    ASSERT_EQ(S_OK, distances->SetReverseDistance(distance));
    EXPECT_EQ(result, locator->ReverseGeocode(in_degrees.Get(), VARIANT_FALSE, answer.Out()));
  }
  // These settings stay with the object, and the options below are asked of the same one. With the
  // distance left at -1 they would answer kNothingNear whatever the option says.
  ASSERT_EQ(S_OK, offsets->SetSideOffset(10));
  ASSERT_EQ(S_OK, distances->SetReverseDistance(100));

  // The options name a method or a category.
  const auto with_options = locator.As<IReverseGeocoding2>();
  // Each call gets a fresh set with one option, so no earlier option lingers. The answer is shared
  // with the enclosing test, which looks at it after the calls.
  const auto ask = [&](const char16_t* name, const Variant& value) {
    const auto options = NewPropertySet();
    options->SetProperty(name, value);
    return with_options->ReverseGeocodeWithOptions(in_degrees.Get(), options.Get(), answer.Out());
  };
  EXPECT_EQ(S_OK, ask(u"addrType", u"Address"));
  EXPECT_EQ(S_OK, ask(u"addrType", u""));
  // A value that is no text at all must not make the request fail; the address found is the same
  // as without options.
  EXPECT_EQ(S_OK, ask(u"addrType", false));
  EXPECT_EQ(u"118 N MAIN ST, Springfield", TextOf(answer.Get(), u"Match_addr"));
  EXPECT_EQ(E_FAIL, ask(u"addrType", u"Harbour"));
  // The earlier calls had filled this pointer. After a failure it is null, so a host cannot take
  // the old answer for the new one.
  EXPECT_FALSE(answer);
}

// All that is looked for stays in the coordinates of the reference data.
TEST_F(FileLocatorTest, WritesPlacesInTheCoordinatesThatItsOutputsName) {
  // The two rounds mirror each other: data in degrees with output in meters, then data in meters
  // with output in degrees. A conversion that is left out or done twice shows up in one of them.
  for (const auto& [data, named] :
       {std::pair(kWgs84Text, u"EPSG:3857"), {u"EPSG:3857", u"EPSG:4326"}}) {
    const bool in_degrees = data == kWgs84Text;
    const char16_t* const name = in_degrees ? u"Degrees" : u"Meters";
    // The slash binds tighter than the plus, so the suffix is added to the finished path, as in
    // Degrees.gpkg within the folder.
    const String table = folder / name + u".gpkg";
    CreateStreetTable(table, u"Streets", kStreets, data);
    String definition = StreetDefinition(table);
    ReplaceAll(&definition, u"type=\"geometry\"",
               u"type=\"geometry\" spatial_ref_string=\"" + String(named) + u"\"");
    Store(name, definition);
    ASSERT_EQ(S_OK, workspace->RebuildLocator(name, nullptr));
    const auto locator = OpenAs<IAddressGeocoding>(name);

    // First checks that the answer's point carries the named system, then projects it to degrees
    // so that both rounds compare with the same text. Four decimals are steps of about 11 meters
    // to the north: -72.589473 and 42.100090 become -72.5895 and 42.1001.
    const auto place_of = [&](IPropertySet* answer) {
      const ComPtr<IPoint> point = PointOf(answer);
      ComPtr<ISpatialReference> reference;
      double x = 0, y = 0;
      int32_t code = 0;
      point->GetSpatialReference(reference.Out());
      reference->GetFactoryCode(&code);
      EXPECT_EQ(in_degrees ? 3857 : 4326, code);
      const ComPtr<ISpatialReference> degrees = MakeSpatialReference(kWgs84Text);
      EXPECT_EQ(S_OK, point->Project(degrees.Get()));
      point->GetXY(&x, &y);
      return ToUtf8(Format(u"%.4f %.4f", x, y));
    };
    EXPECT_EQ("-72.5895 42.1001", place_of(Geocode(locator.Get(), u"120 N Main St").Get()));

    // The nearest candidate comes first, on either end of the street.
    for (const double x : {-72.5899, -72.5861}) {
      const auto request = NewRequest({{u"Line", u"N Main St"}});
      request->SetProperty(u"location", Variant(NewPoint(x, 42.1)));
      ComPtr<IArray> all;
      ComPtr<IUnknown> first;
      ASSERT_EQ(S_OK, locator.As<IAddressCandidates>()->FindCandidates(request.Get(), all.Out()));
      ASSERT_EQ(S_OK, all->Element(0, first.Out()));
      EXPECT_EQ(x < -72.588 ? "-72.5890 42.1001" : "-72.5870 42.1001",
                place_of(first.As<IPropertySet>().Get()));
    }

    ComPtr<IPropertySet> answer;
    ASSERT_EQ(S_OK, locator.As<IReverseGeocoding>()->ReverseGeocode(
                        NewPoint(-72.5895, 42.1001).Get(), VARIANT_FALSE, answer.Out()));
    EXPECT_EQ(u"118 N MAIN ST, Springfield", TextOf(answer.Get(), u"Match_addr"));
    EXPECT_EQ("-72.5895 42.1001", place_of(answer.Get()));
  }
}

// A degree to the east is half as long here as one to the north. Data that name no system count as
// degrees.
TEST_F(FileLocatorTest, FindsHousesOnTheGroundAndBeyondThe180thMeridian) {
  // Both streets run north along a meridian, even numbers 2 to 98 on their west side and odd
  // numbers 1 to 99 on their east side. One lies exactly on the 180th meridian, where its two
  // sides have longitudes of opposite sign.
  const Street streets[] = {
      {u"EAST ST", u"", u"EAST", u"ST", 2, 98, 1, 99, {180, 59.999, 180, 60.001}},
      {u"WEST ST", u"", u"WEST", u"ST", 2, 98, 1, 99, {9.9984, 59.999, 9.9984, 60.001}}};
  for (const char16_t* reference : {kWgs84Text, kUnknownReferenceText}) {
    // Compares addresses, which is enough here: the loop variable holds a copy of one of the two
    // pointers.
    const String name = reference == kWgs84Text ? u"Known" : u"Unknown";
    const String table = folder / (name + u".gpkg");
    CreateStreetTable(table, u"Streets", streets, reference);
    Store(name.c_str(), StreetDefinition(table));
    ASSERT_EQ(S_OK, workspace->RebuildLocator(name.c_str(), nullptr));
    const auto locator = OpenAs<IReverseGeocoding>(name.c_str());
    // Each place is 0.0014 degrees beside its street, about 78 meters at latitude 60 but 156 if a
    // degree to the east counted in full. Latitude 60 is halfway along, so the west side gives 50
    // and the east side the odd 51. -179.9986 equals 180.0014, just east of the meridian.
    const std::pair<double, const char16_t*> places[] = {{9.9998, u"51 WEST ST, Springfield"},
                                                         {179.9986, u"50 EAST ST, Springfield"},
                                                         {-179.9986, u"51 EAST ST, Springfield"}};
    for (const auto& [x, found] : places) {
      ComPtr<IPropertySet> answer;
      locator->ReverseGeocode(NewPoint(x, 60).Get(), VARIANT_FALSE, answer.Out());
      EXPECT_EQ(found, TextOf(answer.Get(), u"Match_addr")) << ToUtf8(name) << " " << x;
    }
  }
}

TEST_F(FileLocatorTest, AChangedSettingCountsAtTheNextRequest) {
  AddStreets();
  const auto locator = OpenAs<IAddressGeocoding>();
  const auto settings = locator.As<IGeocodingProperties2>();
  // Asks anew at each call, since the same object is to give different results as its settings
  // change. Without the N the address scores between the two limits used below, 75 and 99.
  const auto status = [&] {
    return TextOf(Geocode(locator.Get(), u"120 Main St").Get(), u"Status");  // without the N
  };
  const auto has_field = [&] {
    ComPtr<IFields> fields;
    // The list of fields is read again each time too, because a setting can add a field to it.
    EXPECT_EQ(S_OK, locator->GetMatchFields(fields.Out()));
    return FindField(fields.Get(), u"Pct_along") >= 0;
  };
  EXPECT_EQ(u"M", status());
  EXPECT_EQ(S_OK, settings->SetMinimumMatchScore(99));
  EXPECT_EQ(u"U", status());
  EXPECT_FALSE(has_field());
  EXPECT_EQ(S_OK, settings->SetWritePercentAlongField(VARIANT_TRUE));
  EXPECT_TRUE(has_field());
  // New properties begin with those of the definition.
  ComPtr<IPropertySet> properties;
  const auto stored = locator.As<ILocatorImpl>();
  ASSERT_EQ(S_OK, stored->GetProperties(properties.Out()));
  // Brings the limit back down from 99, this time through the property set and not through the
  // setter. Both ways have to reach the same running locator.
  properties->SetProperty(u"MinimumMatchScore", Variant(75));
  EXPECT_EQ(S_OK, stored->SetProperties(properties.Get()));
  EXPECT_EQ(u"M", status());
}

TEST_F(FileLocatorTest, ItsObjectsReadTheGrammarOnce) {
  AddStreets(u"Streets", [](String* definition) {
    const std::u16string_view digits = u"<def name=\"Digits\">";
    // Puts a reference to a rule that does not exist right behind the opening tag. Reading the
    // grammar then logs one message about it, so counting these messages counts the readings.
    definition->insert(definition->find(digits) + digits.size(), u"<alt ref=\"Nothing\"/>");
  });
  const auto logger = MakeObject<RecordingLogger>();
  PushLocatorLogger(logger.Get());
  // The three objects are held in the vector and so live at the same time, which lets them use one
  // grammar. The messages are counted before the vector goes away; its end releases the grammar,
  // and that is why the second call reads it once more.
  const auto count_readings = [&](bool share) {
    std::vector<ComPtr<IAddressGeocoding>> objects;
    for (int i = 0; i < 3; ++i) {
      objects.push_back(OpenAs<IAddressGeocoding>());
      objects.back().As<ILocatorPerformancePropertiesImpl>()->SetShareDataManagers(share);
      EXPECT_EQ(u"M", TextOf(Geocode(objects.back().Get(), u"120 N Main St").Get(), u"Status"));
    }
    return std::ranges::count_if(logger->Take(), [](const auto& message) {
      return message.text.starts_with(u"The grammar refers to Nothing");
    });
  };
  // One reading for three objects even when they do not share their data managers: the grammar is
  // shared either way.
  EXPECT_EQ(1, count_readings(false));
  EXPECT_EQ(1, count_readings(true));  // it was gone with its last owner
  PopLocatorLogger();
}

TEST_F(FileLocatorTest, AChangeOfOneObjectIsNoneOfOthers) {
  AddStreets();
  const auto first = OpenAs<IAddressGeocoding>(), second = OpenAs<IAddressGeocoding>();
  const auto answer = [](const ComPtr<IAddressGeocoding>& locator, const char16_t* text) {
    return TextOf(Geocode(locator.Get(), text).Get(), u"Addr_type");
  };
  for (const auto& each : {first, second}) {
    EXPECT_EQ(u"StreetInt", answer(each, u"Main St & Elm St"));
    EXPECT_NE(u"StreetInt", answer(each, u"Main St near Elm St"));
  }
  VARIANT_BOOL is_equal = VARIANT_FALSE;
  EXPECT_EQ(S_OK, first.As<IClone>()->IsEqual(second.Get(), &is_equal));
  EXPECT_TRUE(is_equal);
  // Replaces the list of connectors and does not add to it, so below the first object no longer
  // takes "&" for a crossing.
  EXPECT_EQ(S_OK, first.As<IGeocodingProperties2>()->SetIntersectionConnectors(u"near"));
  EXPECT_EQ(S_OK, first.As<IClone>()->IsEqual(second.Get(), &is_equal));
  EXPECT_FALSE(is_equal);
  // Opened after the change to the first object, and still gets the connectors of the definition.
  const auto third = OpenAs<IAddressGeocoding>();
  EXPECT_NE(u"StreetInt", answer(first, u"Main St & Elm St"));
  EXPECT_EQ(u"StreetInt", answer(first, u"Main St near Elm St"));
  for (const auto& each : {second, third}) {
    EXPECT_EQ(u"StreetInt", answer(each, u"Main St & Elm St"));
    EXPECT_NE(u"StreetInt", answer(each, u"Main St near Elm St"));
  }

  std::string definition;
  ASSERT_TRUE(ReadWholeFile(folder / u"Streets.loc.xml", &definition));
  // Makes the first letter small at each place. The search heeds case, so a changed place is not
  // found again and the loop ends; the length stays the same.
  for (size_t at; (at = definition.find("StreetInt")) != definition.npos;) definition[at] = 's';
  ASSERT_TRUE(WriteWholeFile(folder / u"Streets.loc.xml", definition));
  // A new object reads the changed file, while the second one keeps the definition it was opened
  // with. Whatever they share must therefore depend on the content and not merely on the name.
  EXPECT_EQ(u"streetInt", answer(OpenAs<IAddressGeocoding>(), u"Main St & Elm St"));
  EXPECT_EQ(u"StreetInt", answer(second, u"Main St & Elm St"));
}

TEST_F(FileLocatorTest, ThreadsOpenAndCloseObjectsOfTheirOwn) {
  AddStreets();
  std::vector<std::jthread> threads;
  for (int i = 0; i < 6; ++i) {
    // Both flags are computed when the thread is made, as i moves on while it runs. Six threads
    // cover the four combinations: 0 shares and has its own words, 3 has its own words without
    // sharing, 2 and 4 only share, 1 and 5 do neither.
    threads.emplace_back([&, is_shared = i % 2 == 0, has_own_words = i % 3 == 0] {
      for (int round = 0; round < 10; ++round) {
        // The object ends with the round, so shared data are taken up and let go while other
        // threads use them. The threads are joined when the vector goes out of scope.
        const auto locator = OpenAs<IAddressGeocoding>();
        locator.As<ILocatorPerformancePropertiesImpl>()->SetShareDataManagers(is_shared);
        const char16_t* text = u"Main St & Elm St";
        if (has_own_words) {
          locator.As<IGeocodingProperties2>()->SetIntersectionConnectors(u"near");
          text = u"Main St near Elm St";
        }
        EXPECT_EQ(u"StreetInt", TextOf(Geocode(locator.Get(), text).Get(), u"Addr_type"));
      }
    });
  }
}

TEST_F(FileLocatorTest, AFailedOpeningIsTriedAgain) {
  AddStreets();
  const auto locator = OpenAs<IAddressGeocoding>();
  const auto request = NewRequest({{u"Line", u"120 N Main St"}});
  ComPtr<IPropertySet> answer;
  std::string good;
  // One file is damaged at a time: cut in half, replaced by a single letter, then deleted. It is
  // restored before the next one is tried, or a failure could no longer be put down to the file
  // under test.
  for (const char16_t* file : {u"Streets.lox", u"Streets.loc.xml"}) {
    ASSERT_TRUE(ReadWholeFile(folder / file, &good));
    for (const std::string& bad : {good.substr(0, good.size() / 2), std::string("x")}) {
      ASSERT_TRUE(WriteWholeFile(folder / file, bad));
      EXPECT_TRUE(Failed(locator->GeocodeAddress(request.Get(), answer.Out()))) << ToUtf8(file);
    }
    ASSERT_TRUE(DeleteFile(folder / file));
    const HRESULT hr = locator->GeocodeAddress(request.Get(), answer.Out());
    EXPECT_TRUE(Failed(hr));
    EXPECT_NE(E_OUTOFMEMORY, hr) << ToUtf8(file);
    ASSERT_TRUE(WriteWholeFile(folder / file, good));
  }
  // The object that failed each time before now answers, so it must not keep a failed opening as
  // its final state.
  EXPECT_EQ(S_OK, locator->GeocodeAddress(request.Get(), answer.Out()));
  EXPECT_EQ(S_OK, locator->CheckLocatorValid());
}

TEST_F(FileLocatorTest, TellsWhatSpeaksAgainstSharingIt) {
  // Lives until the end of the test, because the locator named Foreign refers to its class id.
  ClassForTest<CalculateScore, kForeignClass> foreign;
  AddStreets();
  AddStreets(u"Foreign", [](String* definition) {
    const std::u16string_view own = u"<builtin>CalculateScore</builtin>";
    // The same scoring code, named by a class id and no longer as a builtin. How the definition
    // names it is what makes it a custom plugin for the analyzer.
    definition->replace(definition->find(own), own.size(),
                        u"<com_clsid>" + GuidToText(kForeignClass) + u"</com_clsid>");
  });
  AddStreets(u"Broken");
  ASSERT_TRUE(WriteWholeFile(folder / u"Broken.loc.xml", "x"));
  const struct {
    const char16_t* locator;
    std::vector<int32_t> codes;
  } cases[] = {{u"Streets", {}}, {u"Foreign", {kCustomPlugins}}, {u"Broken", {kLocatorIsInvalid}}};
  for (const auto& each : cases) {
    const auto messages = MakeObject<Messages>(), for_server = MakeObject<Messages>();
    const auto locator = OpenAs<IAnalyzeLocator>(each.locator);
    // The analysis succeeds even for the broken locator. What it finds is told in the messages and
    // not by the result.
    EXPECT_EQ(S_OK, locator->AnalyzeForStandaloneSharing(messages.Get()));
    EXPECT_EQ(each.codes, messages->Codes()) << ToUtf8(each.locator);
    EXPECT_EQ(S_OK, locator->AnalyzeForServerSharing(for_server.Get(), 0, nullptr));
    std::vector<int32_t> expected = each.codes;
    // Sharing to a server repeats the findings and adds the notice about copying at the end, so
    // Foreign expects two codes in this order. A locator that cannot be read gets no such notice.
    if (each.locator != std::u16string_view(u"Broken")) expected.push_back(kLocatorWillBeCopied);
    EXPECT_EQ(expected, for_server->Codes()) << ToUtf8(each.locator);
  }
}

TEST_F(FileLocatorTest, OffersWhatItsDefinitionHas) {
  AddStreets();
  AddStreets(u"Plain", [](String* definition) {
    const std::u16string_view setting = u"\"supportsIntersections\">true";
    definition->replace(definition->find(setting), setting.size(),
                        u"\"supportsIntersections\">false");
  });
  const auto locator = Open();
  EXPECT_FALSE(locator.As<ILocatorExtentInfo>()) << "not open yet";
  // The order of these lines matters. The same question for ILocatorExtentInfo is answered no
  // before this one and yes after it, so asking for the crossings is what opens the locator.
  EXPECT_TRUE(locator.As<IIntersectionGeocoding>());
  EXPECT_TRUE(locator.As<ILocatorExtentInfo>());
  EXPECT_FALSE(locator.As<ICompleter>());
  EXPECT_FALSE(locator.As<IRulLocator>());
  EXPECT_FALSE(Open(u"Plain").As<IIntersectionGeocoding>());
  const auto errors = locator.As<ISupportErrorInfo>();
  ASSERT_TRUE(errors);
  EXPECT_EQ(S_OK, errors->InterfaceSupportsErrorInfo(ILocator::kIid));
  // S_FALSE is a success code as well, so the exact value is compared; a mere check for failure
  // could not tell yes from no.
  EXPECT_EQ(S_FALSE, errors->InterfaceSupportsErrorInfo(IAddressGeocoding::kIid));

  ComPtr<IEnumReferenceDataTable> tables;
  ComPtr<IReferenceDataTable> table;
  ComPtr<IUnknown> name;
  ASSERT_TRUE(locator.As<IReferenceDataTables>());
  ASSERT_EQ(S_OK, locator.As<IReferenceDataTables>()->GetTables(tables.Out()));
  ASSERT_EQ(S_OK, tables->Next(table.Out()));
  ASSERT_EQ(S_OK, table->Dataset(name.Out()));
  EXPECT_TRUE(name.As<IDatasetName>());

  ComPtr<IFields> fields;
  const auto crossings = locator.As<IIntersectionGeocoding>();
  ASSERT_EQ(S_OK, crossings->GetIntersectionCandidateFields(fields.Out()));
  // Besides the address, a candidate for a crossing has a side for each of the two streets.
  for (const char16_t* field : {u"Match_addr", u"Side1", u"Side2"}) {
    EXPECT_GE(FindField(fields.Get(), field), 0) << ToUtf8(field);
  }
}

}  // namespace

}  // namespace Vrel
