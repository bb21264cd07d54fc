/*
 * Checks what becomes of an index when its locator is copied, renamed, deleted or rebuilt, and
 * which index a locator that is already open goes on using. The tests build a small street table
 * and a locator from it, change one or the other, and then geocode known addresses, where status M
 * means found and U unknown. OAK ST is missing from the first table, so the answer to "8 Oak St"
 * tells an old index from a new one. Child processes serve to end a rebuild midway and to repeat
 * lookups outside this process.
 */
#include <cmath>
#include <functional>

#include "full_disk.h"
#include "in_child.h"
#include "locators/file/file_locator_test.h"
#include "new_process.h"
#include "platform/system/process.h"
#include "stop_at.h"

namespace Vrel {

namespace {

class LocatorEventsTest : public FileLocatorTest {
 protected:
  // Opens the locator by its name on each call, so the answer comes from what is stored under that
  // name now.
  String Find(const char16_t* locator, const char16_t* line = u"120 N Main St") {
    return TextOf(Geocode(OpenAs<IAddressGeocoding>(locator).Get(), line).Get(), u"Status");
  }
  // Changes the table only. The index does not know the street until the locator is rebuilt.
  void AddOakStreet() {
    const Street street{u"OAK ST", u"", u"OAK", u"ST", 2, 98, 0, 0, {-72.59, 42.11, -72.58, 42.11}};
    InsertStreets(OpenStreetTable(folder / u"town.gpkg").Get(), {&street, 1});
  }
};

TEST_F(LocatorEventsTest, ALocatorTakesItsIndexWithIt) {
  AddStreets();
  ASSERT_EQ(S_OK, workspace->CopyLocator(u"Streets", u"Copy"));
  ASSERT_EQ(S_OK, workspace->RenameLocator(u"Streets", u"Roads"));
  EXPECT_EQ(u"M", Find(u"Copy"));
  EXPECT_EQ(u"M", Find(u"Roads"));
  EXPECT_EQ(0, InChild(false, [&] { return Find(u"Roads") == u"M" ? 0 : 1; }));
  EXPECT_FALSE(FileExists(folder / u"Streets.lox"));
  // The index goes with the renamed locator, while the copy has a file of its own and still
  // answers.
  ASSERT_EQ(S_OK, workspace->DeleteLocator(u"Roads"));
  EXPECT_FALSE(FileExists(folder / u"Roads.lox"));
  EXPECT_EQ(u"M", Find(u"Copy"));
}

String LiveDefinition(const String& table, const char16_t* type = u"live") {
  String definition = StreetDefinition(table);
  // StreetDefinition must contain this text: if it were not found, replace would throw for a
  // position out of range.
  const std::u16string_view indexed = u"<data_source type=\"indexed\">";
  return definition.replace(definition.find(indexed), indexed.size(),
                            u"<data_source type=\"" + String(type) + u"\">");
}

// Each of these has no index in a folder, and none to copy or rename.
TEST_F(LocatorEventsTest, ALocatorWithoutAnIndexIsRenamedAndCopied) {
  CreateStreetTable(folder / u"town.gpkg");
  // The type is recognized in capitals as well.
  for (const char16_t* type : {u"live", u"LIVE"}) {
    Store(u"Live", LiveDefinition(folder / u"town.gpkg", type));
    EXPECT_EQ(S_OK, workspace->RenameLocator(u"Live", u"Direct"));
    EXPECT_EQ(S_OK, workspace->CopyLocator(u"Direct", u"Copy"));
    EXPECT_FALSE(FileExists(folder / u"Copy.lox"));
    for (const char16_t* name : {u"Direct", u"Copy"}) {
      EXPECT_EQ(S_OK, workspace->DeleteLocator(name));
    }
  }
}

TEST(LocatorEvents, ALocatorWithoutAnIndexIsRenamedInTheDefaultWorkspace) {
  // The environment belongs to the whole process, so it is changed in a separate one and other
  // tests keep theirs.
  InNewProcess([] {
    const TempFolder home;
    for (const char* name : {"XDG_DATA_HOME", "VREL_HOME"}) setenv(name, home.Native().c_str(), 1);
    FileLocators town;
    CreateStreetTable(town.folder / u"town.gpkg");
    town.Store(u"Live", LiveDefinition(town.folder / u"town.gpkg"));
    const auto defaults = LocatorWorkspace::Open(u"");
    ASSERT_EQ(S_OK,
              defaults->AddLocator(u"Live", town.Open(u"Live").Get(), nullptr, nullptr, nullptr));
    // The default workspace puts the user's name before the name it was given, and the rename
    // takes that off again.
    EXPECT_EQ(S_OK, defaults->RenameLocator((GetUserName() + u".Live").c_str(), u"Direct"));
    EXPECT_TRUE(FileExists(home / u"Vrel/Locators/Direct.loc"));
  });
}

TEST_F(LocatorEventsTest, AFailedRebuildLeavesTheOldIndex) {
  AddStreets();
  AddOakStreet();
  const auto still_old = [&] {
    return Find(u"Streets") == u"M" && Find(u"Streets", u"8 Oak St") == u"U";
  };
  // Asked a million times at most, this tracker never stops the trial run. What is missing from
  // its count afterwards is the number of questions that one rebuild asks.
  auto counter = MakeObject<StopAt>(1000000);
  // The trial runs on a copy, because a finished rebuild would give Streets the new index too
  // early.
  ASSERT_EQ(S_OK, workspace->CopyLocator(u"Streets", u"Trial"));
  ASSERT_EQ(S_OK, workspace->RebuildLocator(u"Trial", counter.Get()));
  const int questions = 1000000 - counter->left;
  // With more than three questions, the four moments tried below are all different: for 4 they are
  // 0, 1, 2 and 3.
  ASSERT_GT(questions, 3);
  for (const int question : {0, 1, questions / 2, questions - 1}) {
    EXPECT_EQ(E_ABORT, workspace->RebuildLocator(u"Streets", MakeObject<StopAt>(question).Get()));
    EXPECT_TRUE(still_old()) << question << " of " << questions;
  }
  // The process ends in the middle.
  EXPECT_EQ(7, InChild(false, [&] {
              // _exit runs no destructors, so nothing can tidy up behind the broken rebuild. The
              // code 7 cannot be mistaken for the 0 of a rebuild that came to its end.
              workspace->RebuildLocator(u"Streets",
                                        MakeObject<StopAt>(questions / 2, [] { _exit(7); }).Get());
              return 0;
            }));
  EXPECT_TRUE(still_old());
  // None of these limits leaves enough room for a rebuild to finish.
  for (const int bytes : {100, 5000, 50000}) {
    const FullDisk disk(bytes);
    EXPECT_TRUE(Failed(workspace->RebuildLocator(u"Streets", nullptr))) << bytes;
    EXPECT_TRUE(still_old()) << bytes;
  }
  // The table is kept in memory while its file is missing and put back afterwards. The rebuild
  // that then succeeds shows that no failure left anything in the way.
  std::string table;
  ASSERT_TRUE(ReadWholeFile(folder / u"town.gpkg", &table));
  ASSERT_TRUE(DeleteFile(folder / u"town.gpkg"));
  EXPECT_TRUE(Failed(workspace->RebuildLocator(u"Streets", nullptr)));
  EXPECT_TRUE(still_old());
  ASSERT_TRUE(WriteWholeFile(folder / u"town.gpkg", table));
  EXPECT_EQ(S_OK, workspace->RebuildLocator(u"Streets", nullptr));
  EXPECT_EQ(u"M", Find(u"Streets", u"8 Oak St"));
}

TEST_F(LocatorEventsTest, WhoHasTheOldIndexOpenGoesOnWithIt) {
  AddStreets();
  // One locator keeps its data to itself and the other shares it with others in the process. Both
  // must stay with the index they opened.
  const auto open = [&](bool share) {
    const auto locator = OpenAs<IAddressGeocoding>();
    locator.As<ILocatorPerformancePropertiesImpl>()->SetShareDataManagers(share);
    return locator;
  };
  // Also checks on each call that the street which was always there is still found.
  const auto finds_oak = [](const ComPtr<IAddressGeocoding>& locator) {
    EXPECT_EQ(u"M", TextOf(Geocode(locator.Get(), u"120 N Main St").Get(), u"Status"));
    return TextOf(Geocode(locator.Get(), u"8 Oak St").Get(), u"Status") == u"M";
  };
  const auto own = open(false), shared = open(true);
  EXPECT_FALSE(finds_oak(own) || finds_oak(shared));
  AddOakStreet();
  ASSERT_EQ(S_OK, workspace->RebuildLocator(u"Streets", nullptr));
  EXPECT_FALSE(finds_oak(own) || finds_oak(shared));
  // Even with sharing, a locator opened after the rebuild must not be given the old data that
  // `shared` still holds.
  EXPECT_TRUE(finds_oak(open(false)) && finds_oak(open(true)));
}

// The definition is the same, but the index tells that "Zig" is a kind of street.
TEST_F(LocatorEventsTest, ARebuiltLocatorKnowsNewWords) {
  AddStreets();
  const auto old = OpenAs<IAddressGeocoding>();
  const auto score = [](const ComPtr<IAddressGeocoding>& locator) {
    return TextOf(Geocode(locator.Get(), u"8 Oak Zig").Get(), u"Score");
  };
  // Taken before the rebuild, so the locator that stays open can be compared with its own earlier
  // answer.
  const String missing = score(old);
  const Street street{u"OAK ZIG", u"", u"OAK", u"ZIG", 2, 98, 0, 0, {-72.59, 42.11, -72.58, 42.11}};
  InsertStreets(OpenStreetTable(folder / u"town.gpkg").Get(), {&street, 1});
  ASSERT_EQ(S_OK, workspace->RebuildLocator(u"Streets", nullptr));
  EXPECT_EQ(u"100", score(OpenAs<IAddressGeocoding>()));
  EXPECT_EQ(missing, score(old));
}

// A phone writes another apostrophe than a keyboard, and tables have both.
TEST_F(LocatorEventsTest, ARebuiltLocatorFoldsItsLettersAndThoseOfRequests) {
  AddStreets();
  const Street streets[] = {
      {u"ʻEWA ST", u"", u"ʻEWA", u"ST", 2, 98, 0, 0, {-72.59, 42.11, -72.58, 42.11}},
      {u"1ST ST", u"", u"１ST", u"ST", 2, 98, 0, 0, {-72.59, 42.12, -72.58, 42.12}}};
  InsertStreets(OpenStreetTable(folder / u"town.gpkg").Get(), streets);
  ASSERT_EQ(S_OK, workspace->RebuildLocator(u"Streets", nullptr));
  const auto locator = OpenAs<IAddressGeocoding>();
  // The requests differ in the apostrophe, in wide digits and spaces and in a space of no width.
  // Each has to reach the full score, so table and request must be folded alike.
  for (const char16_t* text : {u"8 ʻEwa St", u"8 'Ewa St", u"8 ‘Ewa St", u"８ ʻE\u200Bwa\u3000St",
                               u"8 1st St", u"8 １st St"}) {
    EXPECT_EQ(u"100", TextOf(Geocode(locator.Get(), text).Get(), u"Score")) << ToUtf8(text);
  }
}

TEST_F(LocatorEventsTest, ARebuiltLocatorAnswersInItsNewCoordinates) {
  AddStreets();
  const auto locator = OpenAs<IAddressGeocoding>();
  // Returns only x, and 0 if there is no point, which is far from both values expected below.
  const auto place = [&] {
    double x = 0, y = 0;
    const ComPtr<IPropertySet> answer = Geocode(locator.Get(), u"Main St & Elm St");
    if (PointOf(answer.Get())) PointOf(answer.Get())->GetXY(&x, &y);
    return x;
  };
  EXPECT_NEAR(-72.588, place(), 1e-9);
  ASSERT_TRUE(DeleteFile(folder / u"town.gpkg"));
  CreateStreetTable(folder / u"town.gpkg", u"Streets", kStreets, u"EPSG:3857");
  // The open locator is told to rebuild itself, not through the workspace, so this same object has
  // to change over to the new index.
  ASSERT_EQ(S_OK,
            locator.As<ILocatorEvents>()->OnCreate(ILocatorEvents::kRebuild, 0, nullptr, nullptr));
  // The same crossing in metres: -72.588 degrees times about 111319.49 metres per degree is about
  // -8080459.
  EXPECT_NEAR(-8080459, place(), 1);
  // A place given in degrees is found there, too.
  ComPtr<IPropertySet> answer;
  EXPECT_EQ(S_OK, locator.As<IReverseGeocoding>()->ReverseGeocode(NewPoint(-72.5895, 42.1001).Get(),
                                                                  VARIANT_FALSE, answer.Out()));
  EXPECT_EQ(u"118 N MAIN ST, Springfield", TextOf(answer.Get(), u"Match_addr"));
}

TEST_F(LocatorEventsTest, OneIndexHoldsTablesThatLieFarApart) {
  const Street far{u"LAKE AVE", u"", u"LAKE", u"AVE", 2, 98, 0, 0, {15.0, -30.0, 15.01, -30.0}};
  CreateStreetTable(folder / u"town.gpkg");
  CreateStreetTable(folder / u"town.gpkg", u"Far", {&far, 1});
  AddStreets(u"Both", [](String* definition) {
    const size_t begin = definition->find(u"<query>"), end = definition->find(u"</queries>");
    String second = definition->substr(begin, end - begin);
    // Searching from the start each time comes to an end, because the new name does not contain
    // the old one.
    for (size_t at; (at = second.find(u"Streets")) != String::npos;) second.replace(at, 7, u"Far");
    // Inserted just before the closing tag, so the copied query becomes a second one in the same
    // list and reads the table Far.
    definition->insert(end, second);
  });
  EXPECT_EQ(0, InChild(false, [&] {
              const auto locator = OpenAs<IAddressGeocoding>(u"Both");
              const auto near = [&](const char16_t* line, double x, double y) {
                double found[2] = {};
                const ComPtr<IPoint> point = PointOf(Geocode(locator.Get(), line).Get());
                // Within a hundredth of a degree is near enough, since each street is to be told
                // from one on another continent.
                return point && Succeeded(point->GetXY(&found[0], &found[1])) &&
                       std::hypot(found[0] - x, found[1] - y) < 0.01;
              };
              return near(u"8 Lake Ave", 15, -30) && near(u"120 N Main St", -72.589, 42.1) ? 0 : 1;
            }));
}

// A locator whose index is damaged cannot be opened, which is when its user has it built anew.
TEST_F(LocatorEventsTest, ADamagedIndexIsBuiltAnew) {
  AddStreets();
  ASSERT_TRUE(WriteWholeFile(folder / u"Streets.lox", "x"));
  // The index is a single byte now, so the rebuild has to work without reading the old one.
  EXPECT_EQ(S_OK, workspace->RebuildLocator(u"Streets", nullptr));
  EXPECT_EQ(u"M", Find(u"Streets"));
}

}  // namespace

}  // namespace Vrel
