/*
 * Runs addresses, map points and property settings through the locating engine and compares the
 * answers as plain text. EngineClient supplies a small street table in a file: Set changes a
 * property, Locate returns only a code, Find returns the answers with their fields by name, and
 * Locator().FindNearest goes the other way, from a point to an address. A test that needs a client
 * builds its own, so properties and edits of one test do not reach the next. Within a test the
 * order counts, since steps such as building an index, making it older or altering the table leave
 * their state to the checks after them.
 */
#include <gmock/gmock.h>
#include <sqlite3.h>

#include "classic/engine/engine_client.h"
#include "classic/engine/engine_fields.h"
#include "module/values/variants.h"
#include "platform/data/workspace.h"

namespace Vrel {
namespace {

using testing::IsSupersetOf;

using Answer = EngineAnswer;

// Main St runs from (0, 0) to (100, 0), with 100 to 198 on its left and the odd numbers 101 to 199
// on its right. House 150 thus lies at (150 - 100) / 98 * 100 = 51.0204. The whole vector is
// compared, so a second answer or one field more fails, too.
TEST(LocatingTest, FindsAddresses) {
  EngineClient engine;
  EXPECT_EQ(engine.Find({"150 Main St", "94501"}),
            std::vector<Answer>({{{"Shape", "51.0204 0"},
                                  {"Status", "M"},
                                  {"Score", "100"},
                                  {"Match_addr", "150 MAIN ST"},
                                  {"Side", "L"},
                                  {"Addr_type", "StreetAddress"},
                                  {"Ref_ID", "1"}}}));
  // Status M is a match and T a tie between streets of equal score. A number beyond the range is
  // not refused: 250 is placed at the end of Main St, (100, 0), and pays for it with a score of
  // 71. An empty text means that there is no answer.
  const struct {
    const char* address;
    const char* found;  // status, score, place
  } kCases[] = {
      {"150 MAIN STREET", "M 100 51.0204 0"},
      {"  151  main st., apt 4", "M 100 51.0204 0"},
      {"100 Oak St", "M 100 100 0"},
      {"150 Main", "T 100 51.0204 0"},  // St or Ave
      {"Oak Street", "M 100 100 25"},   // no number: in the middle
      {"250 Main St", "M 71 100 0"},    // beyond the end of the street
      {"150 Elm St", ""},
      {"", ""},
  };
  for (const auto& [address, found] : kCases) {
    // Stays empty when Find returns nothing, which is what the cases with an empty text rely on.
    // As a std::string it also makes the comparison with the const char* of the table one of
    // contents, not of pointers.
    std::string text;
    for (Answer& answer : engine.Find({address})) {
      text = answer["Status"] + " " + answer["Score"] + " " + answer["Shape"];
    }
    EXPECT_EQ(found, text) << address;
  }
}

// All streets have one postal code, and names are no numbers.
TEST(LocatingTest, TheColumnOfIdentifiersMayRepeatAndHoldTexts) {
  // With ZIPL as the identifier, every street has 94501, so the rows cannot be told apart by it
  // and Oak St must still be found. With NAME, the identifier is a text that gives no number, and
  // Ref_ID stays empty.
  for (const auto& [column, reference_id] : {std::pair{"ZIPL", "94501"}, {"NAME", ""}}) {
    EngineClient engine;
    engine.Set("RD.Val.Table1.ID", column);
    // The pass without an index file has to come first: once BuildIndex has written the file, it
    // is there for the rest of this engine's life.
    for (const bool has_file : {false, true}) {
      if (has_file) ASSERT_EQ(0, BuildIndex(engine.properties));
      std::vector<EngineAnswer> found = engine.Find({"150 Oak St"});
      ASSERT_EQ(1, found.size()) << column;
      EXPECT_EQ("150 OAK ST", found[0]["Match_addr"]);
      EXPECT_EQ(reference_id, found[0]["Ref_ID"]);
    }
  }
}

// Its digits would be those of another street.
TEST(LocatingTest, AnIdentifierThatIsTooLongHasNoValue) {
  EngineMatch match;
  // Cut down to 32 bits, 2^32 + 7 would become 7, a valid identifier of a different row. An empty
  // value is expected instead.
  match.reference_id = (int64_t{1} << 32) + 7;
  EngineOutput output;
  output.kind = EngineOutput::kReferenceId;
  EXPECT_EQ(VT_EMPTY, ValueOf(EngineSettings(NewPropertySet().Get()), match, output).Kind());
}

// Main St runs along the x axis, so a side offset of 10 moves 150, on the left, to y = 10, and
// 151, on the right, to y = -10. In feet the same 10 becomes 3.048. The end offset draws number
// 100 from x = 0 to x = 10, away from the crossing.
TEST(LocatingTest, FollowsItsProperties) {
  const struct {
    std::vector<std::pair<const char*, const char*>> properties;
    std::vector<std::string> address;
    // 0 when there is a match, otherwise the LE_ code that tells why there is none.
    int32_t code;
    // Only the fields that the case is about; the answer may have more of them.
    Answer first;
  } kCases[] = {
      {{{"SideOffset", "10"}}, {"150 Main St"}, 0, {{"Shape", "51.0204 10"}, {"Side", "L"}}},
      {{{"SideOffset", "10"}}, {"151 Main St"}, 0, {{"Shape", "51.0204 -10"}, {"Side", "R"}}},
      {{{"SideOffset", "10"}, {"SideOffsetUnits", "Feet"}},
       {"150 Main St"},
       0,
       {{"Shape", "51.0204 3.048"}}},
      {{{"EndOffset", "10"}}, {"100 Main St"}, 0, {{"Shape", "10 0"}}},
      {{{"MatchIfScoresTie", "FALSE"}}, {"150 Main"}, LE_NO_MATCH, {}},
      {{}, {"150 Mian St"}, LE_NO_MATCH, {}},
      {{{"SpellingSensitivity", "50"}}, {"150 Mian St"}, 0, {{"Score", "79"}}},
      {{{"MinimumMatchScore", "100"}}, {"150 Main St", "99999"}, LE_LOW_SCORE, {}},
      {{{"WritePercentAlongField", "True"}, {"WriteXYCoordFields", "True"}},
       {"198 Main St"},
       0,
       {{"Pct_along", "100"}, {"X", "100"}, {"Y", "0"}}},
      {{}, {"Main St & Oak St"}, 0, {{"Shape", "100 0"}, {"Addr_type", "StreetInt"}}},
      {{}, {"Main Ave and Oak St"}, 0, {{"Shape", "100 50"}, {"Match_addr", "MAIN AVE & OAK ST"}}},
      {{{"SupportIntersections", "False"}}, {"Main St & Oak St"}, LE_NO_MATCH, {}},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.address[0]);
    EngineClient engine;
    // Each case starts with a new engine, and its properties are in place before the first Locate,
    // so no case sees a setting of the one before.
    for (const auto& [name, value] : test.properties) engine.Set(name, value);
    EXPECT_EQ(test.code, engine.Locate(test.address));
    const std::vector<Answer> answers = engine.Find(test.address);
    // Code 0 has to go with exactly one answer. The assertion also ends the test before answers[0]
    // could be read from an empty vector.
    ASSERT_EQ(test.code == 0, answers.size() == 1);
    if (test.code == 0) {
      EXPECT_THAT(answers[0], IsSupersetOf(test.first));
    }
  }
}

// Candidates come as a list for somebody to choose from: the tie on "150 Main" gives both streets
// instead of one answer with status T, and the field Status is absent altogether. Scores are the
// same as without this mode, 100 within the range and 71 beyond it.
TEST(LocatingTest, GivesAllCandidates) {
  EngineClient engine;
  engine.Set("CandidateMode", "True");
  const std::vector<Answer> answers = engine.Find({"150 Main"});
  ASSERT_EQ(2u, answers.size());
  EXPECT_THAT(answers[0], IsSupersetOf(Answer{{"Match_addr", "150 MAIN ST"}, {"Score", "100"}}));
  EXPECT_THAT(answers[1], IsSupersetOf(Answer{{"Match_addr", "150 MAIN AVE"}, {"Score", "100"}}));
  EXPECT_EQ(0u, answers[0].count("Status"));
  EXPECT_EQ("100", engine.Find({"150 Main St"})[0]["Score"]);
  EXPECT_EQ("71", engine.Find({"250 Main St"})[0]["Score"]);
}

TEST(LocatingTest, LooksOnlyWithinTheExtent) {
  EngineClient engine;
  // The order is least x, least y, greatest x, greatest y. House 150 lies at (51.0204, 0): an
  // extent that ends at x = 50 misses it, one that ends at 52 holds it, and in the third one it
  // lies just on the lower edge, y = 0, which counts as inside.
  const double without[] = {0, -1, 50, 1}, with[] = {0, -1, 52, 1}, on_border[] = {51, 0, 60, 5};
  EXPECT_EQ(LE_NO_MATCH, engine.Locate({"150 Main St"}, without));
  EXPECT_EQ(0, engine.Locate({"150 Main St"}, with));
  EXPECT_EQ(0, engine.Locate({"150 Main St"}, on_border));
  // One of two equal ones is no tie when the other lies outside.
  EXPECT_EQ("M", engine.Find({"150 Main"}, with)[0]["Status"]);
}

// A batch hands the whole address over as a single value.
TEST(LocatingTest, ReadsAWholeLine) {
  EngineClient engine;
  // With 100 as the least score nothing may be lost on the way: the code has to be split off the
  // line, whatever separates it, and has to equal that of the row. The wrong code 99999 costs
  // points and so ends in LE_LOW_SCORE.
  engine.Set("MinimumMatchScore", "100");
  for (const char* line : {"150 Main St 94501 ", "150 Main St,94501", "150,Main,St.94501"}) {
    EXPECT_EQ("150 MAIN ST", engine.Find({line})[0]["Match_addr"]) << line;
  }
  EXPECT_EQ(LE_LOW_SCORE, engine.Locate({"150 Main St 99999"}));
}

// People write all they know into the field for the street.
TEST(LocatingTest, ReadsTownAndCodeBehindTheStreet) {
  EngineClient engine;
  // At 100 the code must be recognised within the street field and agree with the row, whether a
  // flat, a town, a state or a country stands around it. A zone field that holds only a blank is
  // as good as an empty one.
  engine.Set("MinimumMatchScore", "100");
  const struct {
    // An empty third text stands for no answer.
    const char *street, *zone, *found;
  } kCases[] = {
      {"150 Main St 94501", "", "150 MAIN ST"},
      {"150 Main St 94501 Apt 3", " ", "150 MAIN ST"},
      {"150 Main St 94501", "94501", "150 MAIN ST"},
      {"150 Main St, Alameda, CA 94501", "", "150 MAIN ST"},
      {"150 Main St, Apt 3, Alameda", "94501", "150 MAIN ST"},
      {"150 Main St, Alameda, CA 94501, USA", "", "150 MAIN ST"},
      {"150 Main St Alameda CA 94501", "", "150 MAIN ST"},
      {"150 Main St St Helena CA 94501", "", "150 MAIN ST"},
      {"150 Main St 2nd Fl Miami FL 94501", "", "150 MAIN ST"},
      {"Main St & Oak St 94501", "", "MAIN ST & OAK ST"},
      {"Main St & Oak St, Alameda, CA 94501", "", "MAIN ST & OAK ST"},
      {"150 Main St 99999", "", ""},
      {"150 Main St, Alameda", "", ""},  // the table may be that of another town
  };
  for (const auto& [street, zone, address] : kCases) {
    std::vector<Answer> found = engine.Find({street, zone});
    EXPECT_EQ(address, found.empty() ? "" : found[0]["Match_addr"]) << street << "; " << zone;
  }
  // The lower limit shows that the refusals below are no matter of a few lost points: even at 60 a
  // line with another town and code is no match, and neither is a longer name that merely begins
  // with "Main".
  engine.Set("MinimumMatchScore", "60");
  EXPECT_TRUE(engine.Find({"150 Main St, Norwalk, CT 06851", ""}).empty()) << "another town";
  for (const char* street : {"150 Main Hill School Rd", "150 Main Park Estates"}) {
    EXPECT_TRUE(engine.Find({street, "94501"}).empty()) << street;
  }
}

// Where the table has the street in no such zone, it is another street of that name. But along a
// border people take the code of the other side, and zones that no row has may be misspelt.
TEST(LocatingTest, FindsNoStreetInAnotherZone) {
  // The y values matter, as they decide which zones are neighbours. Oak St at y = 0 has 02139. The
  // nearest street with 02141 is Yew St, 45 away, so that code is accepted with 95 points. The
  // only one with 02140 is Elm St, 200 away, so that code rules Oak St out. Elm St has its code
  // without the leading zero, as a column of numbers would leave it, and Ash St has none and is
  // judged by the streets around it.
  constexpr ClassicStreet kTowns[] = {
      {u"OAK", u"ST", {0, 0, 100, 0}, u"02139"},
      {u"ELM", u"ST", {0, 200, 100, 200}, u"2140"},
      {u"OAK", u"AVE", {0, 20, 100, 20}, u"K1A 0B1"},
      {u"BAY", u"ST", {0, 30, 100, 30}, u"Alameda"},
      {u"FIR", u"ST", {0, 40, 100, 40}, u"Berkeley"},
      {u"GREEN MEADOW ACRES", u"", {0, 60, 100, 60}, u"02139"},
      {u"YEW", u"ST", {0, 45, 100, 45}, u"02141"},
      {u"ASH", u"ST", {0, 50, 100, 50}, u""},
  };
  // A code that no row has is weighed by its likeness: 02138 differs from 02139 in one digit and
  // leaves 88 points, while 60601 is refused. Towns work alike: "Alamda" passes with 92, but
  // "Berkeley", which other rows have, and "Alameda Heights" do not. Words between street and
  // town, such as "Lot 5" or "near Oak Ave", must not hide the town.
  const struct {
    const char *street, *zone, *found;  // score and address
  } kCases[] = {
      {"150 Oak St", "02139", "100 150 OAK ST"},
      {"150 Oak St", "2139", "100 150 OAK ST"},
      {"150 Oak St", "02139-4307", "100 150 OAK ST"},
      {"150 Elm St", "02140", "100 150 ELM ST"},
      {"150 Oak", "K1A0B1", "100 150 OAK AVE"},
      {"150 Oak St", "Cambridge, MA 02139", "100 150 OAK ST"},
      {"150 Oak", "Ottawa, ON K1A 0B1", "100 150 OAK AVE"},
      {"150 Oak St", "02138", "88 150 OAK ST"},
      {"150 Oak St", "02140", ""},
      {"150 Oak St", "02141", "95 150 OAK ST"},
      {"150 Oak St", "60601", ""},
      {"150 Oak St 60601", "", ""},
      {"150 Green Meadow Acres 02139", "", "100 150 GREEN MEADOW ACRES"},
      {"150 Green Meadow Acres 60601", "", ""},
      {"150 Bay St", "Alameda", "100 150 BAY ST"},
      {"150 Bay St", "Alameda, California", "100 150 BAY ST"},
      {"150 Bay St", "Alameda, CA 94501", "100 150 BAY ST"},
      {"150 Bay St", "Alameda Heights", ""},
      {"150 Bay St, Alameda Heights, CA 94501", "", ""},
      {"150 Bay St", "Berkeley, CA 94704", ""},
      {"150 Bay St, Alameda", "", "100 150 BAY ST"},
      {"150 Bay St, Lot 5, Alameda, CA 94501, USA", "", "100 150 BAY ST"},
      {"150 Bay St Alameda CA", "", "100 150 BAY ST"},
      {"150 Bay St, Oak Building, Alameda, CA", "", "100 150 BAY ST"},
      {"150 Bay St near Oak Ave Alameda CA", "", "100 150 BAY ST"},
      {"150 Bay St near Oak Ave", "", "100 150 BAY ST"},
      {"150 Bay St/Oak Ave, Berkeley, CA", "", ""},
      {"150 Bay St - Alameda, CA 94501, #4", "", "100 150 BAY ST"},
      {"150 Bay St, Alameda, Berkeley, CA", "", ""},
      {"150 Bay St, Berkeley, CA 94704", "", ""},
      {"150 Bay St, Alameda, New Mexico, USA", "", "100 150 BAY ST"},
      {"150 Oak St, Lot 5, Cambridge, MA 02139", "", "100 150 OAK ST"},
      {"150 Bay St", "Alamda", "92 150 BAY ST"},
      {"150 Bay St", "Berkeley", ""},
      {"150 Bay St", "Chicago", ""},
      {"150 Ash St", "", "100 150 ASH ST"},
      {"150 Ash St", "02139", "94 150 ASH ST"},  // as its neighbours
      {"150 Ash St", "02140", ""},
      {"150 Ash St", "60601", ""},
      {"5150 Oak St", "02139", ""},
  };
  EngineClient engine(kTowns);
  // Below the 88 points of a code that may be misspelt, so that such cases still give an answer.
  engine.Set("MinimumMatchScore", "85");
  // Runs the same cases against each state of the index; the answers and scores must not depend on
  // where the index is kept or how old it is. The text passed in only names the state in a failure
  // message.
  const auto check = [&](const char* index) {
    for (const auto& [street, zone, answer] : kCases) {
      std::vector<Answer> found = engine.Find({street, zone});
      EXPECT_EQ(answer, found.empty() ? "" : found[0]["Score"] + " " + found[0]["Match_addr"])
          << street << "; " << zone << ": " << index;
    }
  };
  check("in memory");
  ASSERT_EQ(0, BuildIndex(engine.properties));
  check("in its file");
  // An index of an older program has no table of zones. With that table dropped, the zones have to
  // come from elsewhere, and the third run expects the very same answers. The connection is closed
  // before the engine turns to the file again.
  engine.MakeIndexOlder();
  sqlite3* db = nullptr;
  ASSERT_EQ(SQLITE_OK, sqlite3_open(ToUtf8(engine.IndexFile()).c_str(), &db));
  EXPECT_EQ(SQLITE_OK, sqlite3_exec(db, "DROP TABLE zones", nullptr, nullptr, nullptr));
  sqlite3_close(db);
  check("of an older program");

  // Among candidates a wrong zone does not remove the street: Oak St comes back for 02140, which
  // gave no answer above.
  engine.Set("CandidateMode", "True");
  EXPECT_EQ("150 OAK ST", engine.Find({"150 Oak St", "02140"})[0]["Match_addr"]);

  // When no row at all has a zone, nothing contradicts the one that was asked for, and the street
  // is found. This differs from Ash St above, whose neighbours have zones.
  constexpr ClassicStreet kWithoutZones[] = {{u"OAK", u"ST", {0, 0, 100, 0}, u""}};
  EngineClient town(kWithoutZones);
  town.Set("MinimumMatchScore", "85");
  EXPECT_EQ("150 OAK ST", town.Find({"150 Oak St", "02139"})[0]["Match_addr"]);
}

// Edits the file over a connection of its own, past the engine, as another program would.
// sqlite3_exec takes several statements separated by semicolons and stops at the first that fails.
// The function has to return void because of ASSERT_EQ, which leaves only this function: the
// calling test goes on, although it is marked as failed.
void Change(const String& file, const char* sql) {
  sqlite3* db = nullptr;
  ASSERT_EQ(SQLITE_OK, sqlite3_open(ToUtf8(file).c_str(), &db));
  EXPECT_EQ(SQLITE_OK, sqlite3_exec(db, sql, nullptr, nullptr, nullptr)) << sqlite3_errmsg(db);
  sqlite3_close(db);
}

// Columns without a role tell the state and the code of a street, too. Of two that contradict each other
// the code counts.
TEST(LocatingTest, FindsNoStreetInAnotherState) {
  // There are two streets named Oak St, in rows 1 and 3, so the address alone would not tell which
  // one was found. That is why find adds Ref_ID to it.
  constexpr ClassicStreet kStreets[] = {
      {u"OAK", u"ST", {0, 0, 100, 0}, u"Newton"},
      {u"ASH", u"RD", {100, 0, 100, 50}, u"Newton"},
      {u"OAK", u"ST", {0, 90, 100, 90}, u"Washington"},
  };
  EngineClient engine(kStreets);
  engine.Set("MinimumMatchScore", "85");
  const auto find = [&](const char* street, const char* zone) {
    std::vector<Answer> found = engine.Find({street, zone});
    return found.empty() ? "" : found[0]["Match_addr"] + " " + found[0]["Ref_ID"];
  };
  // As long as the table has no column for the state, "OH" cannot contradict anything. This must
  // be checked before Change adds the columns.
  EXPECT_EQ("150 OAK ST 1", find("150 Oak St, Newton, OH", "")) << "nothing tells the state";
  // The order of the updates counts: the first fills all rows, the second then overwrites that of
  // Washington. The number 2458 goes into a text column as "2458", without its leading zero, and
  // still has to equal 02458 in an address.
  Change(
      engine.File(),
      "ALTER TABLE Streets ADD COLUMN L_STATE TEXT; ALTER TABLE Streets ADD COLUMN ZIP_CODE TEXT;"
      "UPDATE Streets SET L_STATE = 'Massachusetts', ZIP_CODE = 2458;"
      "UPDATE Streets SET L_STATE = 'VT', ZIP_CODE = '05675' WHERE ZIPL = 'Washington'");
  // The engine has already used the table with its former columns, so it is closed to make it open
  // the table anew.
  engine.Close();
  // A right town needs one more thing to be right, if anything more is given: "OH 02458" passes by
  // its code and "MA 02459" by its state, but "OH" or 43055 alone refuses the street. Without a
  // town there is less to go by, and 02459 is refused, too.
  const struct {
    const char *street, *zone, *found;
  } kCases[] = {
      {"150 Oak St, Newton", "", "150 OAK ST 1"},
      {"150 Oak St, Newton, MA", "", "150 OAK ST 1"},
      {"150 Oak St Newton MA 02459", "", "150 OAK ST 1"},
      {"150 Oak St, Newton, OH 02458", "", "150 OAK ST 1"},
      {"150 Oak St, Newton, OH", "", ""},
      {"150 Oak St Newton Ohio 43055", "", ""},
      {"150 Oak St, Newton 43055", "", ""},
      {"150 Oak St", "Newton, Ohio", ""},
      {"150 Oak St, Newton, OH", "Newton", ""},
      {"150 Oak St, off Forest View Ct", "Newton", "150 OAK ST 1"},
      {"Oak St & Ash Rd, Newton, MA", "", "OAK ST & ASH RD 1"},
      {"Oak St & Ash Rd, Newton, OH", "", ""},
      // Without a town the state or the code has to be right.
      {"150 Oak St, MA", "", "150 OAK ST 1"},
      {"150 Oak St", "-, MA", "150 OAK ST 1"},
      {"Ash Rd", "-", "ASH RD 2"},
      {"150 Oak St 02458", "", "150 OAK ST 1"},
      {"150 Oak St", "Vermont", "150 OAK ST 3"},
      {"150 Oak St, OH", "", ""},
      {"150 Oak St 02459", "", ""},
      // It is a town here.
      {"150 Oak St, Washington", "", "150 OAK ST 3"},
  };
  for (const auto& [street, zone, address] : kCases) {
    EXPECT_EQ(address, find(street, zone)) << street << "; " << zone;
  }
}

// Most tables have codes for their zones, and the town beside them. Other columns that only sound so tell
// nothing.
TEST(LocatingTest, KnowsTheTownOfAStreetWithoutARoleForIt) {
  // Each name that occurs twice differs by its code: Oak St is row 1 in 02458 and row 3 in 05641.
  // The town is added below, in a column that no property mentions.
  constexpr ClassicStreet kStreets[] = {
      {u"OAK", u"ST", {0, 0, 100, 0}, u"02458"},   {u"ASH", u"RD", {100, 0, 100, 50}, u"02458"},
      {u"OAK", u"ST", {0, 90, 100, 90}, u"05641"}, {u"FIR", u"ST", {0, 95, 100, 95}, u"05641"},
      {u"ELM", u"ST", {0, 99, 100, 99}, u"05641"},
  };
  EngineClient engine(kStreets);
  engine.Set("MinimumMatchScore", "85");
  // STATE_RD, ZIPLINE and ESTATE are the decoys: read as state or code, their CO, 43055 and OHIO
  // would contradict the addresses below. The updates overwrite each other in turn, so Elm St,
  // also in 05641, ends with the town "Ed" and not "East Barre".
  Change(engine.File(),
         "ALTER TABLE Streets ADD COLUMN CITY_L TEXT; ALTER TABLE Streets ADD COLUMN STATE_RD TEXT;"
         "ALTER TABLE Streets ADD COLUMN ZIPLINE TEXT; ALTER TABLE Streets ADD COLUMN ESTATE TEXT;"
         "UPDATE Streets SET CITY_L = 'Newton', STATE_RD = 'CO', ZIPLINE = 43055, ESTATE = 'OHIO';"
         "UPDATE Streets SET CITY_L = 'East Barre' WHERE ZIPL = '05641';"
         "UPDATE Streets SET CITY_L = 'Ed' WHERE NAME = 'ELM'");
  const struct {
    const char *street, *zone, *found;
  } kCases[] = {
      {"150 Oak St, Newton", "", "150 OAK ST 1"},
      {"150 Oak St East Barre VT", "", "150 OAK ST 3"},
      {"150 Oak St", "East Barre, VT", "150 OAK ST 3"},
      {"150 Oak St", "East Bare, VT", "150 OAK ST 3"},
      {"150 Oak St", "Newton, MA, 02458", "150 OAK ST 1"},
      {"150 Oak St", "Newton Centre, MA 02458", "150 OAK ST 1"},
      {"150 Oak St", "Newton, MA 02495", "150 OAK ST 1"},  // of post-office boxes
      {"Oak St & Ash Rd, Newton, MA", "", "OAK ST & ASH RD 1"},
      {"150 Elm St", "Ed, VT", "150 ELM ST 5"},  // no state
      {"150 Fir St, Newton", "", ""},
      {"150 Fir St", "Newton, MA", ""},
      {"150 Fir St", "Chicago, IL", ""},
      {"150 Fir St", "Chicago, IL 60601", ""},
  };
  // The second round takes away the roles of the zone columns but not the columns themselves, and
  // expects the same answers. The properties are not restored, so the checks after the loop run
  // without them, too.
  for (const bool has_zones : {true, false}) {
    if (!has_zones) {
      engine.properties->RemoveProperty(u"RD.Val.Table1.LeftZone");
      engine.properties->RemoveProperty(u"RD.Val.Table1.RightZone");
    }
    for (const auto& [street, zone, address] : kCases) {
      std::vector<Answer> found = engine.Find({street, zone});
      EXPECT_EQ(address, found.empty() ? "" : found[0]["Match_addr"] + " " + found[0]["Ref_ID"])
          << street << "; " << zone << "; " << has_zones;
    }
  }
  // With the codes emptied, only the decoy ZIPLINE holds one, 43055. It must not count, so Fir St
  // is found for 05641.
  Change(engine.File(), "UPDATE Streets SET ZIPL = '', ZIPR = ''");
  EXPECT_EQ(1, engine.Find({"150 Fir St", "05641"}).size()) << "nothing tells the code";
  // Under a name that does mean a postal code, the same values count: 43055 contradicts 05641 and
  // the street is gone. The new name contains a blank, hence the quotes, and the engine is closed
  // because it has already seen the old columns.
  Change(engine.File(), "ALTER TABLE Streets RENAME COLUMN ZIPLINE TO \"Código Postal\"");
  engine.Close();
  EXPECT_EQ(0, engine.Find({"150 Fir St", "05641"}).size()) << "which is 43055";
}

// A tower between the street and the next code may have a row for each flat.
TEST(LocatingTest, KnowsTheCodeBesideAStreetAmongManyRows) {
  // The 200 rows of Fir St lie at y = 1, between Oak St at y = 0 and Ash Rd at y = 45. A search
  // for neighbouring zones that looked only at the nearest rows would meet nothing but 02458 and
  // miss 02459.
  std::vector<ClassicStreet> streets(200, {u"FIR", u"ST", {0, 1, 100, 1}, u"02458"});
  streets.push_back({u"OAK", u"ST", {0, 0, 100, 0}, u"02458"});
  streets.push_back({u"ASH", u"RD", {0, 45, 100, 45}, u"02459"});
  EngineClient engine(streets);
  EXPECT_EQ(1, engine.Find({"150 Oak St", "02459"}).size());
  EXPECT_EQ(1, engine.Find({"150 Oak St", "02458"}).size());
}

// With time that grows by the square of its length, such a line would take minutes.
TEST(LocatingTest, ReadsLongLines) {
  EngineClient engine;
  // Each piece is something that can stand behind a street: a state with and without a comma, a
  // remark and a code. At 20000 repeats, the shortest, " CA", already gives a line of some 60000
  // characters.
  for (const char* piece : {", CA", " CA", " near Oak St", " 94501"}) {
    std::string line = "150 Main St";
    for (int i = 0; i < 20000; ++i) line += piece;
    // Whether such a line is a match is left open, as 0 or any negative code passes. What counts
    // is that the call returns within a reasonable time.
    EXPECT_GE(0, engine.Locate({line, ""})) << piece;
  }
}

// What stands behind a street may be a flat, a remark or the town. Without a house number it may be no other
// street.
TEST(LocatingTest, DropsNoOtherStreet) {
  // Neither Oak Ave nor Elm St is in the table, so nothing but the wording tells that they are
  // other streets.
  constexpr ClassicStreet kStreets[] = {
      {u"QUARRY", u"RD", {0, 0, 100, 0}, u"04999"},
      {u"CAMBRIDGE", u"PKWY", {0, 50, 100, 50}, u"04999"},
      {u"HILL", u"CT", {0, 70, 100, 70}, u"04999"},
  };
  EngineClient engine(kStreets);
  engine.Set("MinimumMatchScore", "85");
  // With a house number the first street is the address and the rest a remark, so "near Oak Ave"
  // is dropped. Without one, "Quarry Rd School Oak Ave" may mean Oak Ave, and no answer is better
  // than a wrong one. "Crescent Cambridge" must not become Cambridge Pkwy either.
  const std::pair<const char*, const char*> kCases[] = {
      {"Quarry Rd", "QUARRY RD"},
      {"Quarry Rd School", "QUARRY RD"},
      {"Quarry Rd Port St Lucie", "QUARRY RD"},
      {"150 Quarry Rd near Oak Ave", "150 QUARRY RD"},
      {"150 Quarry Rd off Oak Ave", "150 QUARRY RD"},
      {"150 Quarry Rd between Oak Ave and Elm St", "150 QUARRY RD"},
      {"150 Cambridge Pkwy near Elm St", "150 CAMBRIDGE PKWY"},
      {"150 Hill Ct off Elm St", "150 HILL CT"},
      {"150 Hill Ct Elm St", "150 HILL CT"},
      {"Quarry Rd at Oak Ave", ""},
      {"Quarry Rd opposite Oak", ""},
      {"Quarry Rd School Oak Ave", ""},
      {"Quarry Rd School 345 Oak Way", ""},
      {"Quarry Rd, 345 Oak St", ""},
      {"150 Crescent Cambridge MA", ""},
  };
  for (const auto& [street, address] : kCases) {
    // Town, state and code behind the line must change none of this. Larkhaven is in no row; the
    // code that fits is passed in the zone field each time.
    for (const char* behind : {"", ", Larkhaven", ", Larkhaven, ME 04999"}) {
      std::vector<Answer> found = engine.Find({std::string(street) + behind, "04999"});
      EXPECT_EQ(address, found.empty() ? "" : found[0]["Match_addr"]) << street << behind;
    }
  }
}

// "Elm Ave" in the same zone is not what "Elm St" means, as long as there is an Elm St. A direction may
// have been left out.
TEST(LocatingTest, AStreetRulesOutItsSiblings) {
  // The last value is the first house number, so 150 fits the streets with 100 and 750 those with
  // 700. The pairs are laid out so that the number asked for often fits only the sibling.
  constexpr ClassicStreet kStreets[] = {
      {u"WINSLOW", u"RD", {0, 0, 100, 0}, u"Hertford", 100},
      {u"WINSLOW", u"ST", {0, 50, 100, 50}, u"Hertford", 700},
      {u"N ELM", u"ST", {0, 90, 100, 90}, u"Hertford", 700},
      {u"E ELM", u"ST", {0, 80, 100, 80}, u"Hertford", 100},
      {u"ELM", u"ST", {0, 70, 100, 70}, u"Hertford", 100},
      {u"WINSLOW", u"ST", {0, 60, 100, 60}, u"Troy", 700},
  };
  EngineClient engine(kStreets);
  engine.Set("MinimumMatchScore", "85");
  // "750 Winslow Rd" gives nothing in Hertford, because a Winslow Rd exists there, if only with
  // the numbers from 100. Troy has none, so there Winslow St may be meant. Directions follow the
  // same rule: there is no S Elm St, so N Elm St is accepted, but E Elm St exists and rules it
  // out. "750 Elm St" may lack its direction and finds N Elm St, while 150 goes to Elm St itself
  // without a tie.
  const struct {
    const char *street, *zone, *found;
  } kCases[] = {
      {"150 Winslow Rd", "Hertford", "M 150 WINSLOW RD"},
      {"750 Winslow Rd", "Hertford", ""},
      {"750 Winslow Rd, Hertford", "", ""},
      {"750 Winslow Rd", "Troy", "M 750 WINSLOW ST"},
      {"750 Winslow", "Hertford", "M 750 WINSLOW ST"},
      {"750 S Elm St", "Hertford", "M 750 N ELM ST"},
      {"750 E Elm St", "Hertford", ""},
      {"750 Elm St", "Hertford", "M 750 N ELM ST"},
      {"150 Elm St", "Hertford", "M 150 ELM ST"},
  };
  for (const auto& [street, zone, address] : kCases) {
    std::vector<Answer> found = engine.Find({street, zone});
    EXPECT_EQ(address, found.empty() ? "" : found[0]["Status"] + " " + found[0]["Match_addr"])
        << street << "; " << zone;
  }
}

// Answers keep the letters of the table. An index of an older program has them in its codes, too.
TEST(LocatingTest, PassesOverAccents) {
  constexpr ClassicStreet kStreets[] = {{u"ÉCOLE", u"ST", {0, 0, 100, 0}, u"Québec"},
                                        {u"MONTREAL", u"ST", {0, 50, 100, 50}, u"Quebec"},
                                        {u"ÉCOLE", u"ST", {0, 90, 100, 90}, u"Goiás"}};
  EngineClient engine(kStreets);
  // At 100 an accent that is missing or added may not cost a single point, neither in the street
  // nor in the zone.
  engine.Set("MinimumMatchScore", "100");
  const auto find = [&](const char* street, const char* zone) {
    std::vector<Answer> found = engine.Find({street, zone});
    return found.empty() ? "" : found[0]["Match_addr"] + " " + found[0]["Ref_ID"];
  };
  for (const char* zone : {"Québec", "quebec", "QUÉBEC"}) {
    EXPECT_EQ(find("150 École St", zone), "150 ÉCOLE ST 1") << zone;
    EXPECT_EQ(find("150 Ecole St", zone), "150 ÉCOLE ST 1") << zone;
    EXPECT_EQ(find("150 Montréal St", zone), "150 MONTREAL ST 2") << zone;
  }
  // Two streets are called École, so the zone without its accent has to pick row 3 and not row 1.
  EXPECT_EQ(find("150 Ecole St", "Goias"), "150 ÉCOLE ST 3");

  // The file must exist before it can be made older. E240 is the Soundex code of ECOLE; the update
  // puts the accented letter back into it and into the zone, and the street must still be found
  // through such entries.
  ASSERT_EQ(0, BuildIndex(engine.properties));
  engine.MakeIndexOlder();
  Change(engine.IndexFile(),
         "UPDATE codes SET code = 'É240' WHERE code = 'E240';"
         "UPDATE zones SET zone = 'QUÉBEC' WHERE zone = 'QUEBEC'");
  EXPECT_EQ(find("150 École St", "Québec"), "150 ÉCOLE ST 1");
}

TEST(LocatingTest, KnowsTheTypesOfItsTable) {
  // RDG and LNDG are to be read as types because the table has them in its column of types. Elm Rd
  // and St Johns Lndg both end at (100, 50), so "Elm Rdg & St Johns Lndg" does not fail for want
  // of a crossing: Elm is a Rd, not a Rdg.
  constexpr ClassicStreet kStreets[] = {
      {u"MONKTON", u"RDG", {0, 0, 100, 0}},
      {u"ST JOHNS", u"LNDG", {100, 0, 100, 50}},
      {u"ELM", u"RD", {0, 50, 100, 50}},
  };
  EngineClient engine(kStreets);
  const std::pair<const char*, const char*> kCases[] = {
      {"150 Monkton Rdg", "150 MONKTON RDG"},
      {"150 Monkton Rdg 94501", "150 MONKTON RDG"},
      {"150 Monkton", "150 MONKTON RDG"},
      {"150 St Johns Lndg", "150 ST JOHNS LNDG"},
      {"Monkton Rdg & St Johns Lndg", "MONKTON RDG & ST JOHNS LNDG"},
      {"150 Elm Rdg", ""},
      {"Elm Rdg & St Johns Lndg", ""},
  };
  for (const auto& [street, address] : kCases) {
    std::vector<Answer> found = engine.Find({street, ""});
    EXPECT_EQ(address, found.empty() ? "" : found[0]["Match_addr"]) << street;
  }
}

TEST(LocatingTest, FindsNumberedRoads) {
  // The whole designation stands in the name and the type is empty, except for State St and East
  // St. Those two are there to show that words which also occur in designations still work as
  // names.
  constexpr ClassicStreet kRoads[] = {
      {u"INTERSTATE 70", u"", {0, 0, 100, 0}}, {u"US HWY 40", u"", {0, 10, 100, 10}},
      {u"VT ROUTE 15", u"", {0, 20, 100, 20}}, {u"VT ROUTE 16", u"", {0, 30, 100, 30}},
      {u"ROUTE 9", u"", {0, 40, 100, 40}},     {u"STATE", u"ST", {0, 50, 100, 50}},
      {u"EAST", u"ST", {0, 60, 100, 60}},
  };
  EngineClient engine(kRoads);
  engine.Set("MinimumMatchScore", "80");
  // The kind of road may be abbreviated or left out, as in "US 40" and "Highway 40" for US HWY 40,
  // but the number and any other word have to agree: VT Route 17, Old Route 9 and State Route 15
  // find nothing. Route 9 comes back as RTE 9, unlike the text in the table.
  const std::pair<const char*, const char*> kCases[] = {
      {"150 Interstate 70", "150 INTERSTATE 70"},
      {"150 I-70", "150 INTERSTATE 70"},
      {"150 US Highway 40", "150 US HWY 40"},
      {"150 US 40", "150 US HWY 40"},
      {"150 Highway 40", "150 US HWY 40"},
      {"150 VT 15", "150 VT ROUTE 15"},
      {"150 VT Rte 16", "150 VT ROUTE 16"},
      {"150 Route 9", "150 RTE 9"},
      {"150 East St", "150 EAST ST"},
      {"150 VT Route 17", ""},
      {"150 Old Route 9", ""},
      {"150 State Route 15", ""},
  };
  for (const auto& [street, address] : kCases) {
    // A code or a town behind the road must not be drawn into its designation, nor the number of
    // the road be taken for part of them.
    for (const char* behind : {"", " 94501", ", Jericho, VT 94501"}) {
      std::vector<Answer> found = engine.Find({std::string(street) + behind, ""});
      EXPECT_EQ(address, found.empty() ? "" : found[0]["Match_addr"]) << street << behind;
    }
  }
}

TEST(LocatingTest, TakesAddressesApartWithoutData) {
  // The parts follow from the wording alone. A lone "7" is a street name and no house number, "St"
  // before "Johns" belongs to the name, and "and" separates two streets only where both sides read
  // as such, which "Black and White Rd" does not. A town or state behind the street appears in no
  // part, a code does, as Zone.
  const struct {
    const char* line;
    Answer parts;
  } kCases[] = {
      {"12 1/2 N. Elm Ave Apt 4",
       {{"Addr_type", "A"},
        {"House", "12 1/2"},
        {"PreDir", "N"},
        {"StreetName", "ELM"},
        {"StreetType", "AVE"}}},
      {"5th Street South",
       {{"Addr_type", "A"}, {"StreetName", "5TH"}, {"StreetType", "ST"}, {"SufDir", "S"}}},
      {"7", {{"Addr_type", "A"}, {"StreetName", "7"}}},
      {"4100 Interstate 70 CO",
       {{"Addr_type", "A"}, {"House", "4100"}, {"StreetName", "INTERSTATE 70"}}},
      {"220 Route 15, Jericho, VT",
       {{"Addr_type", "A"}, {"House", "220"}, {"StreetName", "RTE 15"}}},
      {"220 VT 15, Jericho, VT 05465",
       {{"Addr_type", "A"}, {"House", "220"}, {"StreetName", "VT 15"}, {"Zone", "05465"}}},
      {"12 Elm St Norwalk CT",
       {{"Addr_type", "A"}, {"House", "12"}, {"StreetName", "ELM"}, {"StreetType", "ST"}}},
      {"12 St Johns Ave",
       {{"Addr_type", "A"}, {"House", "12"}, {"StreetName", "ST JOHNS"}, {"StreetType", "AVE"}}},
      {"1 Black and White Rd",
       {{"Addr_type", "A"},
        {"House", "1"},
        {"StreetName", "BLACK AND WHITE"},
        {"StreetType", "RD"}}},
      {"Elm Ave@2nd St",
       {{"Addr_type", "I"},
        {"StreetName1", "ELM"},
        {"StreetType1", "AVE"},
        {"StreetName2", "2ND"},
        {"StreetType2", "ST"}}},
  };
  EngineClient engine;
  // Without the table and its workspace there is nothing to look up, so whatever comes back was
  // taken from the line itself.
  engine.properties->RemoveProperty(u"RD.Val.Table1");
  engine.properties->RemoveProperty(u"RD.WorkspaceString");
  engine.Set("Mode", "1");
  for (const auto& [line, parts] : kCases) {
    std::vector<Answer> answers = engine.Find({line});
    ASSERT_EQ(1u, answers.size()) << line;
    // Parts that were not found come back empty. They are removed, so that a case lists only what
    // is filled; as the rest is compared as a whole, a part filled by mistake still fails.
    std::erase_if(answers[0], [](const auto& part) { return part.second.empty(); });
    EXPECT_EQ(parts, answers[0]) << line;
  }
}

TEST(LocatingTest, FindsWhatWasTakenApart) {
  EngineClient engine;
  engine.Set("Mode", "2");
  engine.Set("InputAddressType", "1");
  std::vector<std::string> address;
  // The address has to have one value for each input in the order of the locator, so the list is
  // built from its inputs and not from a fixed order. Inputs that do not matter here get an empty
  // text.
  for (const EngineInput& input : engine.Locator().inputs()) {
    address.push_back(input.name == u"House"        ? "150"
                      : input.name == u"StreetName" ? "Main"
                      : input.name == u"StreetType" ? "Avenue"
                                                    : "");
  }
  EXPECT_EQ("150 MAIN AVE", engine.Find(address)[0]["Match_addr"]);

  engine.Set("InputAddressType", "2");
  // The other address type brings other inputs, so the list is built anew. Oak is given without
  // its type, and Oak St meets Main Ave at (100, 50).
  address.clear();
  for (const EngineInput& input : engine.Locator().inputs()) {
    address.push_back(input.name == u"StreetName1"   ? "Oak"
                      : input.name == u"StreetName2" ? "Main"
                      : input.name == u"StreetType2" ? "Ave"
                                                     : "");
  }
  EXPECT_EQ("100 50", engine.Find(address)[0]["Shape"]);
}

// The rows of a name are kept, but only until somebody changes the table.
TEST(LocatingTest, EditedNumbersCountAtOnce) {
  EngineClient engine;
  ASSERT_EQ(0, BuildIndex(engine.properties));
  // House 250 serves as a probe: 71 while the left side ends at 198, 100 once it runs from 200 to
  // 298. Each step below turns the score over, so rows kept too long show at once.
  const auto score = [&] { return engine.Find({"250 Main St"})[0]["Score"]; };
  // Rewrites the left numbers of the first row, which is Main St. Adding 98 keeps the length of
  // the range, 100 to 198 or 200 to 298.
  const auto move_houses = [&](int32_t first) {
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    ASSERT_EQ(S_OK, engine.table->OpenUpdateCursor(nullptr, VARIANT_FALSE, cursor.Out()));
    ASSERT_EQ(S_OK, cursor->NextRow(row.Out()));
    row->SetValue(FindField(engine.table.Get(), u"L_FROM"), Variant(first));
    row->SetValue(FindField(engine.table.Get(), u"L_TO"), Variant(first + 98));
    ASSERT_EQ(S_OK, cursor->UpdateRow(row.Get()));
  };
  // This call comes before the first edit on purpose, so that the rows have been read once and
  // could be out of date afterwards.
  EXPECT_EQ("71", score());
  move_houses(200);
  EXPECT_EQ("100", score());

  ComPtr<IWorkspace> workspace;
  ASSERT_EQ(S_OK, engine.table.As<IDataset>()->GetWorkspace(workspace.Out()));
  const auto session = workspace.As<IEditSession>();
  ASSERT_EQ(S_OK, session->StartEditing(VARIANT_FALSE));
  move_houses(100);
  EXPECT_EQ("71", score());
  // VARIANT_FALSE discards the edits of the session. The numbers return to 200 to 298, where the
  // last edit outside the session left them, and not to those at the start.
  ASSERT_EQ(S_OK, session->StopEditing(VARIANT_FALSE));
  EXPECT_EQ("100", score()) << "the edit was undone";

  sqlite3* other = nullptr;  // another program
  ASSERT_EQ(SQLITE_OK, sqlite3_open(ToUtf8(engine.File()).c_str(), &other));
  EXPECT_EQ(SQLITE_OK, sqlite3_exec(other, "UPDATE Streets SET L_FROM = 100, L_TO = 198", nullptr,
                                    nullptr, nullptr));
  sqlite3_close(other);
  EXPECT_EQ("71", score());
}

TEST(LocatingTest, GivesTheAddressOfAPlace) {
  EngineClient engine;
  // The side of the point picks even or odd numbers, and the place returned is that of the house,
  // not the foot of the perpendicular. At (98, 20), left of Oak St, 20 / 50 * 98 + 100 = 139.2, so
  // the nearest even number is 140, which lies at 40 / 98 * 50 = 20.4082. The point at x = 1051 is
  // 951 from Oak St: too far for 100 metres, within one kilometre.
  const struct {
    double x, y;
    bool intersection;
    const char *distance, *unit;
    const char* found;  // null: none
  } kCases[] = {
      {51, 3, false, "100", "Meters", "150 MAIN ST, 94501: 51.0204 0"},
      {51, -3, false, "100", "Meters", "151 MAIN ST, 94501: 51.0204 0"},
      {98, 20, false, "100", "Meters", "140 OAK ST, 94501: 100 20.4082"},
      {51, 3, true, "100", "Meters", "MAIN ST & OAK ST, 94501: 100 0"},
      {1051, 3, false, "100", "Meters", nullptr},
      {1051, 3, false, "1", "Kilometers", "107 OAK ST, 94501: 100 3.0612"},
      {51, 3, false, "2", "Meters", nullptr},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(testing::Message() << test.x << " " << test.y << " " << test.distance);
    engine.Set("ReverseDistance", test.distance);
    engine.Set("ReverseDistanceUnits", test.unit);
    const ComPtr<IPoint> point = MakePoint(test.x, test.y);
    ComPtr<IPoint> place;
    StringArray texts;
    // Null in the table has to agree with false from FindNearest; texts and place are read only
    // when something was found.
    ASSERT_EQ(test.found != nullptr,
              engine.Locator().FindNearest(point.Get(), test.intersection, &place, &texts));
    if (test.found) {
      EXPECT_EQ(test.found,
                ToUtf8(texts[0] + u", " + texts[1]) + ": " + EngineClient::TextOf(place.Get()));
    }
  }
}

TEST(LocatingTest, FindsNoHouseWhereThereAreNone) {
  EngineClient engine;
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ASSERT_EQ(S_OK, engine.table->OpenUpdateCursor(nullptr, VARIANT_FALSE, cursor.Out()));
  ASSERT_EQ(S_OK, cursor->NextRow(row.Out()));
  // Numbers from 0 to 0 mean that this side has no houses. The point at y = 3 lies on that side,
  // so the nearest house is 151 on the other one, and house 0 must not be invented.
  for (const char16_t* field : {u"L_FROM", u"L_TO"}) {
    row->SetValue(FindField(engine.table.Get(), field), Variant(0));
  }
  ASSERT_EQ(S_OK, cursor->UpdateRow(row.Get()));
  const ComPtr<IPoint> point = MakePoint(51, 3);
  ComPtr<IPoint> place;
  StringArray texts;
  ASSERT_TRUE(engine.Locator().FindNearest(point.Get(), false, &place, &texts));
  EXPECT_EQ("151 MAIN ST", ToUtf8(texts[0])) << "across the street";
}

TEST(LocatingTest, KnowsPlaceNames) {
  EngineClient engine;
  const ComPtr<IFieldsEdit> fields = NewFields();
  fields->AddField(NewField(u"ALIAS", kFieldText, 60).Get());
  fields->AddField(NewField(u"ADDRESS", kFieldText, 60).Get());
  ComPtr<ITable> table;
  ASSERT_EQ(S_OK,
            OpenStreetFile(engine.File())
                ->CreateTable(u"Places", fields.Get(), nullptr, nullptr, nullptr, table.Out()));
  ComPtr<IRow> row;
  ASSERT_EQ(S_OK, table->CreateRow(row.Out()));
  row->SetValue(FindField(table.Get(), u"ALIAS"), Variant(u"City Hall"));
  row->SetValue(FindField(table.Get(), u"ADDRESS"), Variant(u"150 Main St"));
  ASSERT_EQ(S_OK, row.As<IStoredObject>()->Store());
  engine.Set("PlacenameAlias.Table", "Places");
  Variant workspace;
  engine.properties->GetProperty(u"RD.WorkspaceString", workspace.Out());
  // Both the table and its workspace have to be set, as the place names have properties of their
  // own, apart from those of the streets.
  engine.properties->SetProperty(u"PlacenameAlias.WorkspaceString", workspace);
  engine.Set("PlacenameAlias.AliasColumn", "ALIAS");
  engine.Set("PlacenameAlias.AddressColumns", "ADDRESS");
  // The name is found in any case of letters and replaced by its address, which is then located
  // like one typed in. An address that is no place name goes on as before.
  EXPECT_EQ("150 MAIN ST", engine.Find({"city hall"})[0]["Match_addr"]);
  EXPECT_EQ("198 MAIN ST", engine.Find({"198 Main St"})[0]["Match_addr"]);
  // A table of names that cannot be opened is reported as missing data, not as an address without
  // a match.
  engine.Set("PlacenameAlias.Table", "Gone");
  EXPECT_EQ(LE_NO_REFERENCE_DATA, engine.Locate({"city hall"}));
}

// Points with house numbers, and areas that are known by a number alone.
TEST(LocatingTest, MatchesPointsAndAreas) {
  // Declared before the engine and so destroyed after it, when the engine no longer uses the file
  // in this folder.
  TempFolder folder;
  const String file = folder / u"town.gpkg";
  ASSERT_EQ(S_OK, CreateWorkspaceFile(file.c_str()));
  // Makes a table with a single row. OBJECTID is column 0 and SHAPE column 1, so the texts start
  // at column 2, in the order in which their fields were added.
  const auto create =
      [&](const char16_t* name, int32_t type, const GUID& shape_class, std::vector<double> xy,
          std::initializer_list<std::pair<const char16_t*, const char16_t*>> values) {
        const ComPtr<IFieldsEdit> fields = NewFields();
        fields->AddField(NewField(u"OBJECTID", kFieldIdentifier).Get());
        fields->AddField(NewShapeField(u"SHAPE", type, nullptr).Get());
        for (const auto& [field, value] : values) {
          fields->AddField(NewField(field, kFieldText, 40).Get());
        }
        ComPtr<ITable> table;
        ComPtr<IRow> row;
        ASSERT_EQ(S_OK, OpenStreetFile(file)->CreateTable(name, fields.Get(), nullptr, nullptr,
                                                          nullptr, table.Out()));
        ASSERT_EQ(S_OK, table->CreateRow(row.Out()));
        const auto shape = CreateObject<IGeometry>(shape_class);
        // As gives null for a polygon, which takes the other branch. There xy holds one ring that
        // starts at point 0 and has half as many points as numbers: 10 numbers are 5 points, the
        // last repeating the first to close the ring.
        if (const auto point = shape.As<IPoint>()) {
          point->SetXY(xy[0], xy[1]);
        } else {
          const uint32_t first = 0;
          shape.As<IPointCollection>()->SetPoints(1, &first, xy.size() / 2, xy.data(), nullptr,
                                                  nullptr);
        }
        EXPECT_EQ(S_OK, row->SetValue(1, Variant(shape)));
        int32_t column = 2;
        for (const auto& [field, value] : values) {
          EXPECT_EQ(S_OK, row->SetValue(column++, Variant(value)));
        }
        ASSERT_EQ(S_OK, row.As<IStoredObject>()->Store());
      };
  create(u"Points", IGeometry::kPoint, kPointClass, {3, 4},
         {{u"House", u"12"}, {u"StreetName", u"Main St"}});
  create(u"Pacific", IGeometry::kPoint, kPointClass, {179.9, 1},
         {{u"House", u"7"}, {u"StreetName", u"Reef Rd"}});
  create(u"Areas", IGeometry::kPolygon, kPolygonClass, {0, 0, 0, 2, 2, 2, 2, 0, 0, 0},
         {{u"ZIP", u"94501"}});

  EngineClient engine;
  // Points the engine at another table. A role has the same name as its column here. Roles set for
  // an earlier table stay among the properties, but the list of columns is replaced as a whole and
  // names only those of the present one, with ID in front.
  const auto use = [&](const char* table, std::initializer_list<const char*> roles,
                       const char* input) {
    String workspace;
    FormatWorkspaceDescription(u"vrelTassvirn.FileWorkspaceFactory.1", file, &workspace);
    engine.Set("Fields", input);
    engine.Set("RD.WorkspaceString", ToUtf8(workspace));
    engine.Set("RD.Table", "Table1");
    engine.Set("RD.Val.Table1", table);
    engine.Set("RD.Val.Table1.ID", "OBJECTID");
    StringArray columns = {u"ID"};
    for (const char* role : roles) {
      columns.push_back(ToWide(role));
      engine.Set(std::string("RD.Val.Table1.") + role, role);
    }
    engine.properties->SetProperty(u"RD.Table1.Column", StringArrayToSafeArray(columns));
  };
  const auto nearest = [&](double x) {
    const ComPtr<IPoint> point = MakePoint(x, 1);
    ComPtr<IPoint> place;
    StringArray texts;
    EXPECT_TRUE(engine.Locator().FindNearest(point.Get(), false, &place, &texts));
    return texts.empty() ? "" : ToUtf8(texts[0]) + ": " + EngineClient::TextOf(place.Get());
  };
  use("Points", {"Shape", "House", "StreetName"}, "Street");
  std::vector<Answer> found = engine.Find({"12 Main St"});
  ASSERT_EQ(1u, found.size());
  // A point has its own place, so the answer is exactly (3, 4), with nothing worked out from a
  // range of numbers.
  EXPECT_THAT(found[0], IsSupersetOf(Answer{{"Status", "M"},
                                            {"Score", "100"},
                                            {"Shape", "3 4"},
                                            {"Match_addr", "12 MAIN ST"},
                                            {"Addr_type", "PointAddress"}}));
  // House 14 is not in the table and 12 is only close to it, so the score stays below 90. With the
  // lower limit of before this would not show.
  engine.Set("MinimumMatchScore", "90");
  EXPECT_EQ(LE_LOW_SCORE, engine.Locate({"14 Main St"}));
  engine.Set("ReverseDistanceUnits", "ReferenceDataUnits");
  EXPECT_EQ("12 MAIN ST: 3 4", nearest(1));
  use("Pacific", {"Shape", "House", "StreetName"}, "Street");
  // From -179.9 to 179.9 is 359.8 degrees by plain subtraction but 0.2 across the meridian. The
  // place keeps the longitude of the table.
  EXPECT_EQ("7 REEF RD: 179.9 1", nearest(-179.9)) << "beyond the 180th meridian";

  // An area is matched by its number alone and answers with a point inside it: (1, 1) is the
  // middle of the square from (0, 0) to (2, 2).
  use("Areas", {"Shape", "ZIP"}, "ZIP");
  found = engine.Find({"94501"});
  ASSERT_EQ(1u, found.size());
  EXPECT_EQ("1 1", found[0]["Shape"]);
  EXPECT_EQ("94501", found[0]["Match_addr"]);
  EXPECT_EQ(LE_NO_MATCH, engine.Locate({"10115"}));
  EXPECT_EQ("94501: 1 1", nearest(1));
}

}  // namespace
}  // namespace Vrel
