/*
 * Checks how the engine turns typed text into labels of streets and places, without the COM layer.
 * A test fills town_ with labels and grammar, Open writes them as an index and loads it into
 * engine_, and Suggest runs a search, sorts the records and returns their texts. Changes to town_
 * have no effect until the index is written and loaded again. Most tests pin down one way of
 * reading words, numbers, codes or countries; the last two try random input and damaged files,
 * where the engine has to come back with an answer or an error.
 */
#include "suggest/gg_completer.h"

#include <gmock/gmock.h>

#include <cmath>
#include <random>

#include "suggest/town_index.h"

namespace Vrel {

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

constexpr GeoPoint kTown = {44.05, -72.5};
// One degree of latitude is about 111.2 km, and at 44 degrees north one of longitude is about 80
// km. Near(20) therefore lies 0.18 degrees north of the town.
GeoPoint Near(double north, double east = 0) {  // in km
  return {kTown.latitude + north / 111.2, kTown.longitude + east / 80};
}

class Completer : public testing::Test {
 protected:
  // Tests that add collections call Write and Load themselves, because those files have to be in
  // the folder after the one and before the other.
  void Open() {
    town_.Write();
    Load();
  }
  void Load() {
    // A failed ASSERT leaves only this method, so the test goes on with an engine that did not
    // load. The same engine may be initialised again, and the new index then replaces the old one.
    ASSERT_EQ(S_OK, engine_.Init({.path = town_.Path(),
                                  .config_folder = {},
                                  .config_name = u"Town",
                                  .category = town_.categories},
                                 {}));
  }
  // Returns the records in the order of the engine, without sorting. The request is a copy, so the
  // default of 5 for a missing number does not reach the caller.
  std::vector<SuggestionRecord> Search(SuggestionRequest request) {
    if (request.most_records == 0) request.most_records = 5;
    std::vector<SuggestionRecord> records;
    EXPECT_EQ(S_OK, engine_.Search(request, &records));
    return records;
  }
  StringArray Suggest(SuggestionRequest request) {
    StringArray texts;
    std::vector<SuggestionRecord> records = Search(std::move(request));
    // Being stable, the sort keeps the order of the engine among records that compare equal.
    std::stable_sort(records.begin(), records.end(), CompareSuggestionRecords);
    for (const SuggestionRecord& record : records) texts.push_back(record.text);
    return texts;
  }
  StringArray Suggest(const char16_t* text) { return Suggest({.text = text}); }

  TownIndex town_;
  CGGCompleter engine_;
};

TEST_F(Completer, SuggestsAddresses) {
  const auto street = [](const char16_t* text, const char16_t* code, GeoPoint place) {
    return TownLabel{.text = text, .places = {place}, .house_number = 0, .postal_code = code};
  };
  town_.labels = {street(u"Main St, Springfield, IL, 62701", u"62701", Near(1)),
                  street(u"Main St, Shelby, IL, 62565", u"62565", Near(30)),
                  street(u"N Oak Ave, Springfield, IL, 62701", u"62701", Near(2)),
                  street(u"Goose Pond Rd, Fairfax, VT, 05454", u"05454", Near(3))};
  Open();
  const String main = u"12 Main St, Springfield, IL";
  // The last word may be cut off, "street" equals "St", and a town that no label has does not
  // spoil the match of the street.
  for (const char16_t* text : {u"12 mai", u"12 main stre", u"12 Main St.", u"12 main st spr",
                               u"12 main street, springfield", u"12 main st bigtown"}) {
    EXPECT_THAT(Suggest(text), Contains(main)) << ToUtf8(text);
  }
  // The postal code is part of the label but is shown only when it is typed: 627 begins 62701,
  // while the texts above get the label without it.
  EXPECT_THAT(Suggest(u"12 main st springfield il 627"),
              Contains(u"12 Main St, Springfield, IL, 62701"));
  // The words may stand in another order, and the town then rules out the Main St in Shelby.
  EXPECT_THAT(Suggest(u"12 springfield main"), ElementsAre(main));
  // The leading N may be left out when typing, and the answer still has it.
  EXPECT_THAT(Suggest(u"12 oak ave"), ElementsAre(u"12 N Oak Ave, Springfield, IL"));
  EXPECT_THAT(Suggest(u"goose pond roa"), ElementsAre(u"Goose Pond Rd, Fairfax, VT"));
  EXPECT_THAT(Suggest(u"12 elm"), IsEmpty());
  // Text of separators only has no word to look for and must not match everything.
  EXPECT_THAT(Suggest(u" , "), IsEmpty());
}

// The last word may become another one, and stands behind a word that was left out.
TEST_F(Completer, CompletesTheLastWordInEachTown) {
  const auto add = [&](const String& town) {
    town_.labels.push_back(
        {.text = u"Oak Rd, " + town + u", VT", .places = {Near(1)}, .house_number = 0});
  };
  // These 500 labels share street and state with the two that are sought, so those must be found
  // by their town and not by looking at the first few streets.
  for (int i = 100; i < 600; ++i) add(Format(u"Town%d", i));
  add(u"Strafford");
  add(u"Ulm");
  Open();
  EXPECT_EQ(Suggest(u"12 oak road str")[0], u"12 Oak Rd, Strafford, VT");  // not "St"
  EXPECT_EQ(Suggest(u"12 oak ul")[0], u"12 Oak Rd, Ulm, VT");
}

TEST_F(Completer, ForgivesATypingError) {
  // The first table names pairs of letters that may be swapped, at no penalty. In the second,
  // letters of the group may stand for one another, and noise letters may be missing or added. So
  // "mian" has AI swapped, "moin" has O for A, "mainn" has an N too many and "min" lacks its A.
  town_.grammar +=
      u"<spelling><character_equivalency_table name='suggest_swapped'><entry from='AI' to='IA'/>"
      u"<entry from='ST' to='TS'/>"
      u"<allowed_penalties list='0'/></character_equivalency_table><character_equivalency_table "
      u"name='suggest_errors'><entry type='group' from='AEIMNOSTX' to='A'/>"
      u"<noise_chars list='AEIMNOSTX'/><allowed_penalties list='1'/>"
      u"</character_equivalency_table></spelling>";
  for (const char16_t* text : {u"Main St, Avon, ME", u"Mast Rd, Avon, ME", u"Elm St, Avon, ME"}) {
    town_.labels.push_back({.text = text, .places = {Near(1)}, .house_number = 0});
  }
  Open();
  for (const char16_t* text :
       {u"12 mian", u"12 moin", u"12 mainn", u"12 min st", u"12 main ts av", u"12 nain st",
        u"12 main st, aovn", u"avon 12 mian", u"me avon, 12 nain st"}) {
    const StringArray found = Suggest(text);
    ASSERT_FALSE(found.empty()) << ToUtf8(text);
    EXPECT_EQ(found[0], u"12 Main St, Avon, ME") << ToUtf8(text);
  }
  // What is spelt as typed stands alone, wherever the words are.
  EXPECT_THAT(Suggest(u"12 mas"), ElementsAre(u"12 Mast Rd, Avon, ME"));
  EXPECT_THAT(Suggest(u"12 avon mai"), ElementsAre(u"12 Main St, Avon, ME"));

  // Words that labels have in short are mended, too.
  town_.labels = {{.text = u"Elm St N, Avon", .places = {Near(1)}, .house_number = 0},
                  {.text = u"Ulm, Switzerland", .places = {Near(1)}}};
  Open();
  EXPECT_THAT(Suggest(u"avon elm nortx"), ElementsAre(u"Elm St N, Avon"));
  // X stands for T here; both are letters of the group.
  EXPECT_THAT(Suggest(u"ulm swixzerland"), ElementsAre(u"Ulm, Switzerland"));

  // A right word may look like many others.
  town_.labels = {{.text = u"Mat St, Avon", .places = {Near(1)}, .house_number = 0}};
  // Each of these differs from Mat in one letter of the group, such as N for T in Man or S for M
  // in Sat. The label with the right word must not be lost among them while "avom" is mended.
  for (const char16_t* name : {u"Man", u"Mas", u"Max", u"Nat", u"Sat"}) {
    town_.labels.push_back({.text = name, .places = {Near(1)}, .house_number = 0});
  }
  Open();
  EXPECT_THAT(Suggest(u"mat avom"), ElementsAre(u"Mat St, Avon"));
}

TEST_F(Completer, PassesOverApartments) {
  // Adds the words that announce an apartment. Flat is also the name of a street below, so the
  // word alone does not decide.
  town_.grammar += u"<section desc='Unit words'><alt>Apt</alt><alt>Flat</alt></section>";
  town_.labels = {{.text = u"Elm St, Avon, ME", .places = {Near(1)}, .house_number = 0},
                  {.text = u"Flat Rd, Avon, ME", .places = {Near(1)}, .house_number = 0}};
  Open();
  // The number next to the unit word, or behind #, belongs to the apartment and is dropped, before
  // or after the street. The other number, 12, is the house.
  for (const char16_t* text : {u"apt 4, 12 elm", u"APT. 4b 12 elm st", u"12 elm st apt 4",
                               u"12 elm st #4, avon", u"#4 12 elm st"}) {
    EXPECT_THAT(Suggest(text), ElementsAre(u"12 Elm St, Avon, ME")) << ToUtf8(text);
  }
  // Here the only number follows "apt", so none is left for the house.
  EXPECT_THAT(Suggest(u"apt 12 elm st"), ElementsAre(u"Elm St, Avon, ME"));
  // No number follows "flat", so it is read as the beginning of Flat Rd.
  EXPECT_THAT(Suggest(u"12 flat"), ElementsAre(u"12 Flat Rd, Avon, ME"));
  // Once the apartment is taken away nothing is left to search for.
  EXPECT_THAT(Suggest(u"apt 4"), IsEmpty());
}

TEST_F(Completer, LeavesOutOtherCountries) {
  town_.grammar +=
      u"<section desc='Country names ISO2'><def name='CHE'><alt>CH</alt></def></section>";
  const auto street = [](const char16_t* text, const char16_t* country) {
    return TownLabel{.text = text, .places = {Near(1)}, .house_number = 0, .country = country};
  };
  town_.labels = {street(u"Main St, Avon, ME", u"USA"), street(u"Main St, Basel, BS", u"CHE"),
                  street(u"Main St, Ulm, BW", u"DEU")};
  Open();
  // An empty list sets no limit. Entries may be codes or names in either case, separated by
  // commas. A country without labels adds nothing, but does not lift the limit: FRA alone finds no
  // street.
  const struct {
    const char16_t* countries;
    StringArray found;
  } cases[] = {
      {u"", {u"Main St, Avon, ME", u"Main St, Basel, BS", u"Main St, Ulm, BW"}},
      {u"USA", {u"Main St, Avon, ME"}},
      {u"united states", {u"Main St, Avon, ME"}},
      {u"ch", {u"Main St, Basel, BS"}},
      {u"DEU, Switzerland", {u"Main St, Basel, BS", u"Main St, Ulm, BW"}},
      {u"FRA", {}},
      {u"FRA, DEU", {u"Main St, Ulm, BW"}},
  };
  for (const auto& each : cases) {
    // By the first letters, and by words in another order.
    for (const char16_t* text : {u"main", u"st main"}) {
      // The labels differ only in town and country and have no order to rely on, so the comparison
      // ignores it.
      EXPECT_THAT(Suggest({.text = text, .countries = each.countries}),
                  testing::UnorderedElementsAreArray(each.found))
          << ToUtf8(each.countries) << ": " << ToUtf8(text);
    }
  }
}

TEST_F(Completer, FitsHouseNumbersAndPostalCodesIntoLabels) {
  // The field house_number is the position in the label where the number goes. "Hauptstr." has 9
  // characters, so the 7 lands behind them and gives "Hauptstr. 7". A position of 0 puts it before
  // the label.
  town_.labels = {// The number goes behind the name of the street, as in German.
                  {.text = u"Hauptstr., 89073 Ulm",
                   .places = {Near(1)},
                   .house_number = 9,
                   .postal_code = u"89073"},
                  {.text = u"Elm Rd, Avon, ME, 14966",
                   .places = {Near(2)},
                   .house_number = 0,
                   .postal_code = u"14966"},
                  {.text = u"Oak Rd, York, NH, 04966",
                   .places = {Near(2)},
                   .house_number = 0,
                   .postal_code = u"04966"},
                  {.text = u"VT Route 100, Dover, VT", .places = {Near(3)}, .house_number = 0}};
  Open();
  EXPECT_THAT(Suggest(u"7 hauptstr"), ElementsAre(u"Hauptstr. 7, Ulm"));
  // A number in the name of a street is no house.
  EXPECT_THAT(Suggest(u"vt route 100"), ElementsAre(u"VT Route 100, Dover, VT"));
  // The first 100 is the house and the second stays part of the name.
  EXPECT_THAT(Suggest(u"100 vt route 100"), ElementsAre(u"100 VT Route 100, Dover, VT"));
  EXPECT_THAT(Suggest(u"12 elm"), ElementsAre(u"12 Elm Rd, Avon, ME"));
  // The whole code is typed, so it is no house and is shown in the label.
  EXPECT_THAT(Suggest(u"elm rd avon me 14966"), ElementsAre(u"Elm Rd, Avon, ME, 14966"));
  // A single number is the postal code when it nearly is, and else the house.
  EXPECT_THAT(Suggest(u"elm rd avon me 1496"), ElementsAre(u"Elm Rd, Avon, ME, 14966"));
  EXPECT_THAT(Suggest(u"elm rd avon me 149"), ElementsAre(u"149 Elm Rd, Avon, ME"));
  // Behind the street a number is a code when there is such a code, and else the house.
  EXPECT_THAT(Suggest(u"elm rd 14966"), ElementsAre(u"Elm Rd, Avon, ME, 14966"));
  EXPECT_THAT(Suggest(u"elm rd 14967"), ElementsAre(u"14967 Elm Rd, Avon, ME"));
  // Of two numbers before the street, the one that is a code of the label is the code, and the
  // other is the house.
  EXPECT_THAT(Suggest(u"14966 12 elm rd"), ElementsAre(u"12 Elm Rd, Avon, ME, 14966"));
  // With the same number on both sides, the one in front is the house and the one behind is the
  // code.
  EXPECT_THAT(Suggest(u"14966 elm rd 14966"), ElementsAre(u"14966 Elm Rd, Avon, ME, 14966"));
  // No house has a number that begins with a zero.
  EXPECT_THAT(Suggest(u"oak rd 0"), ElementsAre(u"Oak Rd, York, NH, 04966"));
  // This is no code of the label, and it cannot be a house because of the zero, so it is dropped
  // and the street is still found.
  EXPECT_THAT(Suggest(u"oak rd 04967"), ElementsAre(u"Oak Rd, York, NH"));
  EXPECT_THAT(Suggest(u"04967 oak"), ElementsAre(u"Oak Rd, York, NH"));
  // The fraction belongs to the number of the house and stays with it.
  EXPECT_THAT(Suggest(u"47 1/2 elm"), ElementsAre(u"47 1/2 Elm Rd, Avon, ME"));

  const SuggestionRecord record = Search({.text = u"12 elm"})[0];
  EXPECT_TRUE(record.house_number_inserted);
  EXPECT_EQ(record.magic_key.source_name, u"Town");
  // Records count from 1000 in the order of the labels, and Elm Rd is the second.
  EXPECT_EQ(record.magic_key.record_id, 1001);
  EXPECT_NEAR(record.magic_key.y, Near(2).latitude, 1e-6);
}

TEST_F(Completer, TakesNoPostalCodeForAHouseWhereLabelsHaveNone) {
  // The index then has no codes to compare a number with. 05464 begins with a zero and is left out
  // on either side of the street, while 12 is still taken for the house.
  town_.has_codes = false;
  town_.labels = {{.text = u"Carlton Ave, Avon", .places = {Near(1)}, .house_number = 0}};
  Open();
  EXPECT_THAT(Suggest(u"carlton ave 05464"), ElementsAre(u"Carlton Ave, Avon"));
  EXPECT_THAT(Suggest(u"12 carlton ave 05464"), ElementsAre(u"12 Carlton Ave, Avon"));
  EXPECT_THAT(Suggest(u"carlton ave 12"), ElementsAre(u"12 Carlton Ave, Avon"));
  EXPECT_THAT(Suggest(u"05464 carlton ave"), ElementsAre(u"Carlton Ave, Avon"));
}

TEST_F(Completer, KnowsStreetsThatAreNamedByNumbers) {
  StringArray streets = {u"US Road 7, Ulm, VT", u"US Road 7A, Ulm, VT", u"1st St, Ulm, VT",
                         u"12th St, Ulm, VT"};
  // Makes 26 roads, from US Road 2 in AAA to the one in ZZZ. For "us road 7" any of them could be
  // offered with the house 7, which would push the real US Road 7 out.
  for (char16_t town = u'A'; town <= u'Z'; ++town) {
    streets.push_back(u"US Road 2, " + String(3, town) + u", VT");
  }
  for (const String& street : streets) {
    town_.labels.push_back({.text = street, .places = {Near(1)}, .house_number = 0});
  }
  Open();
  // No house 7 of another road.
  for (const char16_t* text : {u"us road 7", u"us rd 7"}) {
    EXPECT_EQ(Suggest(text)[0], u"US Road 7, Ulm, VT") << ToUtf8(text);
  }
  // With the number typed twice, the first is the house and the second names the road.
  EXPECT_EQ(Suggest(u"7 us road 7")[0], u"7 US Road 7, Ulm, VT");
  // Without its first words, beside roads that begin with the typed ones.
  for (int number = 120; number < 150; ++number) {
    town_.labels.push_back(
        {.text = Format(u"Road %d, Ulm, VT", number), .places = {Near(1)}, .house_number = 0});
  }
  Open();
  EXPECT_EQ(Suggest(u"12 road 7")[0], u"12 US Road 7, Ulm, VT");
  EXPECT_EQ(Suggest(u"road 7")[0], u"US Road 7, Ulm, VT");
  EXPECT_EQ(Suggest(u"road 7a")[0], u"US Road 7A, Ulm, VT");
  // An ordinal is recognised while it is being typed. Other streets such as 12th St may come as
  // well, so the test asks only that the right one is among them.
  for (const char16_t* text : {u"40 1", u"40 1s", u"40 1st", u"40 1st s"}) {
    EXPECT_THAT(Suggest(text), Contains(u"40 1st St, Ulm, VT")) << ToUtf8(text);
  }
}

// Many streets have the same name without the number.
TEST_F(Completer, TakesTheFirstNumberForTheNameOfAStreet) {
  town_.labels = {{.text = u"7 Hills Rd, Ulm", .places = {Near(1)}, .house_number = 0}};
  // Ten streets are called Hills Rd without a number, and each could be offered with 7 as its
  // house. The label in which the 7 belongs to the name must not be crowded out by them.
  for (int i = 100; i < 110; ++i) {
    town_.labels.push_back(
        {.text = Format(u"Hills Rd, Town%d", i), .places = {Near(1)}, .house_number = 0});
  }
  Open();
  for (const char16_t* text : {u"7 hil", u"7 hills road"}) {
    EXPECT_THAT(Suggest(text), Contains(u"7 Hills Rd, Ulm")) << ToUtf8(text);
  }
}

// Also when a road in the area of that code has the number.
TEST_F(Completer, ReadsTheHouseBehindAPostalCodeWhileTheStreetIsTyped) {
  // Both streets share the code, so 12 could be a house on Elm Rd or the number of VT Route 12.
  // Only the letters that follow decide, and a single "e" has to be enough.
  for (const char16_t* street : {u"Elm Rd", u"VT Route 12"}) {
    town_.labels.push_back({.text = street + String(u", Avon, VT, 14966"),
                            .places = {Near(1)},
                            .house_number = 0,
                            .postal_code = u"14966"});
  }
  Open();
  for (const char16_t* text : {u"14966 12 e", u"14966, 12 elm", u"14966 12 elm rd"}) {
    const StringArray found = Suggest(text);
    ASSERT_FALSE(found.empty()) << ToUtf8(text);
    EXPECT_EQ(found[0], u"12 Elm Rd, Avon, VT, 14966") << ToUtf8(text);
  }
}

// The beginning of a postal code is taken for the house, and the 77 still names the road.
TEST_F(Completer, KeepsTheNumberOfARoadBesideThatOfAHouse) {
  // The 99 roads differ only in their number, so dropping the 77 would make them all alike.
  for (int road = 1; road < 100; ++road) {
    town_.labels.push_back({.text = Format(u"US Road %d, Ulm, VT, 89073", road),
                            .places = {Near(1)},
                            .house_number = 0,
                            .postal_code = u"89073"});
  }
  Open();
  for (const char16_t* text :
       {u"us road 77, ulm vt 890", u"road 77, ulm vt 890", u"road 77 ulm 12"}) {
    const StringArray found = Suggest(text);
    ASSERT_FALSE(found.empty()) << ToUtf8(text);
    // Looks for a part of the text, because a house number may stand before it.
    EXPECT_THAT(ToUtf8(found[0]), testing::HasSubstr("US Road 77, Ulm")) << ToUtf8(text);
  }
}

TEST_F(Completer, FindsPostalCodesByTheirFormats) {
  // In a format 9 stands for a digit and X for a letter; other characters stand for themselves.
  const StringArray formats = {u"99999", u"X9X 9X9", u"999-99"};
  const struct {
    const char16_t* text;
    StringArray codes;
  } cases[] = {{u"main st 12345", {u"12345"}},
               {u"k1a 0b1", {u"k1a 0b1"}},
               {u"k1a  0b1", {}},
               {u"123-45,12345", {u"123-45", u"12345"}},
               {u"123456", {}},
               {u"", {}}};
  // Codes come back as typed and in the order of the text. Small letters match an X. Two blanks do
  // not match the one in the format, and 123456 holds no code because its digits go on beyond
  // five.
  for (const auto& [text, codes] : cases) EXPECT_EQ(FindPostalCodes(text, formats), codes);
}

TEST_F(Completer, ShowsTheBestLabelOfAPlace) {
  // The highest bit of a related entry marks the main one. Both names of the town list the entries
  // 0 and 1 and mark 0, so the town is shown once although both of its names match.
  constexpr uint32_t kMain = 0x80000000;
  town_.has_addresses = false;
  // Two names of one town, under one search label and under two.
  town_.labels = {
      {.text = u"Sankt Gallen, CHE", .places = {Near(1)}, .rank = 4, .related = {0 | kMain, 1}},
      {.text = u"St Gallen, CHE", .places = {Near(1)}, .rank = 4, .related = {0 | kMain, 1}},
      {.text = u"Sargans, CHE", .places = {Near(9)}, .rank = 6}};
  Open();
  EXPECT_THAT(Suggest(u"sankt"), ElementsAre(u"Sankt Gallen, CHE"));
  EXPECT_THAT(Suggest(u"gallen"), SizeIs(1));
  // The ranks 4 and 6 decide the order, the lower one first.
  EXPECT_THAT(Suggest(u"sa"), ElementsAre(u"Sankt Gallen, CHE", u"Sargans, CHE"));
}

TEST_F(Completer, TakesTheNameOfACountryForItsPlaces) {
  town_.has_addresses = false;
  town_.labels = {{.text = u"Chester, USA", .places = {Near(1)}, .rank = 1},
                  {.text = u"Che Guevara, Cuba", .places = {Near(1)}, .rank = 1},
                  {.text = u"Switzerland Point, USA", .places = {Near(2)}, .rank = 9},
                  {.text = u"Sankt Gallen, Sankt Gallen, CHE", .places = {Near(3)}, .rank = 4},
                  {.text = u"Zug, CHE", .places = {Near(4)}, .rank = 6}};
  Open();
  // The label that begins with the typed word comes first in spite of its rank 9. The places whose
  // label ends in the code CHE follow, by their ranks 4 and 6.
  EXPECT_THAT(
      Suggest(u"switzerland"),
      ElementsAre(u"Switzerland Point, USA", u"Sankt Gallen, Sankt Gallen, CHE", u"Zug, CHE"));
  EXPECT_THAT(Suggest(u"zug switzerland"), ElementsAre(u"Zug, CHE"));
  // The same letters are a country code and the beginning of a name, and the first reading must
  // not shut out the second.
  EXPECT_THAT(Suggest(u"che"), Contains(u"Chester, USA"));
}

TEST_F(Completer, TakesNoCountryForAState) {
  town_.has_addresses = false;
  ReplaceAll(&town_.grammar, u"name='CHE'", u"name='OR'");  // a code of both
  town_.labels = {{.text = u"Oregon City", .places = {Near(1)}, .rank = 1},
                  {.text = u"Cite, Switzerland", .places = {Near(1)}, .rank = 1}};
  Open();
  // The full name means only the country, so no Oregon is offered. The code OR below can be
  // either, and the city must then be among the answers.
  EXPECT_THAT(Suggest(u"switzerland ci"), ElementsAre(u"Cite, Switzerland"));
  EXPECT_THAT(Suggest(u"or ci"), Contains(u"Oregon City"));
}

// RD is a code here, and what "road" is among streets.
TEST_F(Completer, TakesNoStreetForACountry) {
  ReplaceAll(&town_.grammar, u"name='CHE'", u"name='RD'");
  town_.labels = {{.text = u"Elm Rd, Avon, ME", .places = {Near(1)}, .house_number = 0}};
  Open();
  // If "road" were turned into the code RD and read as a country, this street would be lost.
  EXPECT_THAT(Suggest(u"12 elm road"), ElementsAre(u"12 Elm Rd, Avon, ME"));
}

TEST_F(Completer, PutsNearAndImportantPlacesFirst) {
  town_.has_addresses = false;
  // The places lie 20 km apart towards the north. As 7 and 29 have no common factor, the numbers 0
  // to 28 get different ranks; 29 gets 1 + 203 % 29 = 1 again, the same as Avon 0.
  for (uint32_t i = 0; i < 30; ++i) {
    town_.labels.push_back(
        {.text = Format(u"Avon %u, USA", i), .places = {Near(20.0 * i)}, .rank = 1 + (i * 7) % 29});
  }
  Open();
  // The first of the ranks 1 to 29, wherever they are.
  EXPECT_EQ(Suggest(u"avon")[0], u"Avon 0, USA");
  // Avon 10 lies exactly there, at 20 * 10 km, and the next ones are 20 km away, beyond the
  // distance of 5 km. It comes first although its rank is 1 + 70 % 29 = 13.
  EXPECT_EQ(Suggest({.text = u"avon", .location = Near(200), .distance = 5000})[0],
            u"Avon 10, USA");
  // The box reaches from 95 to 205 km north, which takes in the places at 100 to 200 km, the
  // numbers 5 to 10. Its corners are given as south, west, north, east.
  for (const String& text : Suggest(
           {.text = u"avon", .extent = GeoBox{Near(95).latitude, -80, Near(205).latitude, 0}})) {
    EXPECT_THAT((StringArray{u"Avon 5, USA", u"Avon 6, USA", u"Avon 7, USA", u"Avon 8, USA",
                             u"Avon 9, USA", u"Avon 10, USA"}),
                Contains(text));
  }
  // Only 30 labels exist, so a higher limit must return them all without filling up.
  EXPECT_THAT(Suggest({.text = u"avon", .most_records = 50}), SizeIs(30));
  EXPECT_THAT(Suggest({.text = u"avon", .most_records = 3}), SizeIs(3));
}

TEST(SuggestionsIndex, ScalesDefaultRanks) {
  EXPECT_EQ(ScaleDefaultRank(kNoId, 3, 7), 4);
  EXPECT_EQ(ScaleDefaultRank(kNoId, 3, 250), 42);
  EXPECT_EQ(ScaleDefaultRank(0, 3, 7), 3);
  EXPECT_EQ(ScaleDefaultRank(7, 500, 600), 70);
  // Even with kNoId for the last two arguments the result has to stay a usable number and not wrap
  // round.
  EXPECT_EQ(ScaleDefaultRank(7, kNoId, kNoId), 700000000);
}

TEST_F(Completer, OffersCategoriesAndPlacesOfThem) {
  town_.has_addresses = false;
  town_.categories = u"Food";
  town_.others =
      u"<categories><category name='Food'><category name='Cafe'/><category name='Bakery'/>"
      u"</category></categories>";
  // The type of a label is a position in this list: 1 is CAFE and 0 is BAKERY. Blue Lake has none
  // and must not turn up for a type.
  town_.types = {u"BAKERY", u"CAFE", u"FOOD"};
  town_.labels = {{.text = u"Blue Bean", .places = {Near(1)}, .rank = 5, .type = 1},
                  {.text = u"Corner House", .places = {Near(3)}, .rank = 5, .type = 1},
                  {.text = u"Golden Loaf", .places = {Near(2)}, .rank = 5, .type = 0},
                  {.text = u"Blue Lake", .places = {Near(2)}, .rank = 5}};
  // Written and loaded in two steps, so that the collections are in the folder when the engine
  // reads it.
  town_.Write();
  town_.WriteCollection(u"Categories", {{u"Bakery", 3}, {u"Cafe", 2}, {u"Food", 1}});
  town_.WriteCollection(u"Business", {{u"Cafe Noir", 4}});
  Load();

  // Names to search for come without a place.
  const std::vector<SuggestionRecord> names = Search({.text = u"caf"});
  // The two are Cafe and Cafe Noir, one from each collection. Without a location the cafes
  // themselves are not listed.
  ASSERT_THAT(names, SizeIs(2));
  for (const SuggestionRecord& name : names) {
    EXPECT_TRUE(name.is_collection);
    EXPECT_EQ(name.magic_key.x, 0);
  }
  // Near a location the places of the type come, too.
  const SuggestionRequest nearby = {.text = u"cafe", .location = kTown, .distance = 10000};
  EXPECT_THAT(Suggest(nearby), testing::IsSupersetOf({u"Blue Bean", u"Corner House", u"Cafe"}));
  // The first word is taken for the type and the second for the name. Blue Lake has the name but
  // not the type.
  EXPECT_THAT(Suggest({.text = u"cafe blue", .location = kTown, .distance = 10000}),
              ElementsAre(u"Blue Bean"));

  // A category alone is enough: with no text its places are listed.
  EXPECT_THAT(Suggest({.category = u"bakery"}), ElementsAre(u"Golden Loaf"));
  EXPECT_THAT(Suggest({.text = u"blue", .category = u"cafe"}), ElementsAre(u"Blue Bean"));
  // A category that is not known finds nothing, instead of being ignored.
  EXPECT_THAT(Suggest({.text = u"blue", .category = u"hotel"}), IsEmpty());
}

TEST_F(Completer, TakesAShortNumberForAHouseNearby) {
  town_.labels = {{.text = u"Elm Rd, Avon, 14966",
                   .places = {Near(1)},
                   .house_number = 0,
                   .postal_code = u"14966"},
                  {.text = u"Oak Rd, Avon", .places = {Near(90)}, .house_number = 0}};
  Open();
  // Also when the postal code begins with it.
  for (const char16_t* text : {u"12", u"149"}) {
    // With a location and a distance of 5 km, a number alone is offered as a house on the streets
    // around. Elm Rd is 1 km away; Oak Rd at 90 km is out of reach.
    EXPECT_THAT(Suggest({.text = text, .location = kTown, .distance = 5000}),
                ElementsAre(String(text) + u" Elm Rd, Avon"));
  }
  // Without a location there is nothing to tie the number to.
  EXPECT_THAT(Suggest(u"12"), IsEmpty());
}

// Whatever is typed, wherever.
TEST_F(Completer, AnswersAnyInput) {
  // The labels bring in edge cases of their own: a place beside the 180th meridian, one on the
  // pole, and a label where the number goes inside the text, at position 8 before the last
  // character.
  town_.labels = {{.text = u"12th St, Avon, ME, 04966",
                   .places = {Near(1)},
                   .house_number = 0,
                   .postal_code = u"04966"},
                  {.text = u"St. John Ave, Avon, ME, 04966",
                   .places = {{-16.8, 179.99}},
                   .house_number = 0,
                   .postal_code = u"04966"},
                  {.text = u"台北市中山路1-號", .places = {{25.0, 121.5}}, .house_number = 8},
                  {.text = u"Zürich, Switzerland", .places = {{90, 0}}}};
  Open();
  // Among the pieces are half of a surrogate pair and U+FFFF, which are not valid characters but
  // can occur in a UTF-16 string.
  const std::u16string_view pieces[] = {
      u"12",    u"th", u" ",  u",",  u"st",   u"St.",  u"avon", u"me",     u"maine",
      u"04966", u"0",  u"jo", u"台", u"北市", u"中山", u"路",   u"1",      u"-",
      u"/",     u"號", u"一", u"2",  u"ü",    u"ß",    u"'",    u"\xD800", u"\xFFFF",
      u"n",     u"(",  u")",  u"*",  u"swi",  u"\t",
  };
  // The fixed seed gives the same inputs in each run, so a failure can be repeated.
  std::mt19937 random(1);
  // Gives zero, both limits, twice the limit, a usual value, NaN or infinity. For a latitude these
  // are 0, -90, 90, 180 and 36 before the last two.
  const auto any = [&](double most) {
    const double values[] = {0, -most, most, 2 * most, 0.4 * most, NAN, INFINITY};
    return values[random() % std::size(values)];
  };
  size_t found = 0;
  for (int i = 0; i < 1500; ++i) {
    // A value of 0 is replaced by 5 in Search.
    SuggestionRequest request = {.most_records = static_cast<uint32_t>(random() % 60)};
    for (size_t count = random() % 12; count > 0; --count) {
      request.text += pieces[random() % std::size(pieces)];
    }
    if (random() % 2) request.location = GeoPoint{any(90), any(180)};
    // The corners are drawn independently, so the north may lie below the south.
    if (random() % 4 == 0) request.extent = GeoBox{any(90), any(180), any(90), any(180)};
    if (random() % 8 == 0) request.countries = request.text;
    if (random() % 8 == 0) request.category = request.text;
    request.distance = any(60000);
    // Search itself expects S_OK, so an error for odd input would fail the test. The count shows
    // that the inputs are not so odd that nothing is found.
    found += !Search(request).empty();
  }
  EXPECT_GT(found, 30);
}

// Whatever is damaged: the engine refuses the index, or answers.
TEST_F(Completer, SurvivesDamagedIndexes) {
  town_.categories = u"Food";
  town_.others =
      u"<categories><category name='Food'><category name='Cafe'/></category></categories>";
  town_.types = {u"CAFE", u"FOOD"};
  town_.labels = {{.text = u"Elm Rd, Avon, 04966",
                   .places = {Near(1), Near(9, 9)},
                   .rank = 5,
                   .house_number = 0,
                   .postal_code = u"04966",
                   .type = 0,
                   .country = u"USA"},
                  {.text = u"Oak Ave, Avon, 04966",
                   .places = {Near(5)},
                   .rank = 3,
                   .house_number = 0,
                   .postal_code = u"04966",
                   .type = 1,
                   .related = {0},
                   .country = u"USA"}};
  // Reaches one degree in each direction, so the places of both labels lie inside.
  const GeoBox around = {kTown.latitude - 1, kTown.longitude - 1, kTown.latitude + 1,
                         kTown.longitude + 1};
  const SuggestionRequest requests[] = {
      {.text = u"12 el", .location = kTown, .distance = 10000, .most_records = 5},
      {.text = u"avon 12 oak", .countries = u"USA", .extent = around, .most_records = 5},
      {.text = u"cafe elm", .location = kTown, .extent = around, .most_records = 5},
      {.text = u"avon", .category = u"Cafe", .location = kTown, .most_records = 5},
      {.text = u"cafe", .most_records = 5}};
  int loaded = 0, answered = 0;
  // Runs through both kinds of index, as the same labels are written differently with and without
  // addresses.
  for (const bool has_addresses : {true, false}) {
    town_.has_addresses = has_addresses;
    town_.Write();
    town_.WriteCollection(u"Categories", {{u"Cafe", 2}, {u"Food", 1}});
    std::vector<FolderEntry> files;
    ASSERT_TRUE(ListFolder(town_.Path(), u"*", &files));
    for (const FolderEntry& file : files) {
      if (file.is_folder) continue;
      // Keeps the intact content, which is needed again after the damaged variants.
      const std::string bytes = FileBytes(town_.folder() / file.name);
      ForDamagedBytes(bytes, 4, [&](const std::string& damaged) {
        WriteBytes(town_.folder() / file.name, damaged);
        // A new engine for each variant, so that nothing loaded earlier can hide the damage.
        CGGCompleter engine;
        if (Failed(engine.Init({.path = town_.Path(), .config_name = u"Town", .category = u"Food"},
                               {}))) {
          // Refusing the index is a proper outcome, so this is no failure.
          return;
        }
        ++loaded;
        std::vector<SuggestionRecord> records;
        for (const SuggestionRequest& request : requests) {
          // An error from the search is allowed too; only answers with records are counted. What
          // matters is that each call returns.
          answered += engine.Search(request, &records) == S_OK && !records.empty();
        }
        std::vector<uint32_t> ids;
        // The result is not looked at, because a damaged index may give any. The call only has to
        // come back.
        engine.FindRecords(u"Elm Rd, Avon", &ids);
      });
      // Puts the file back before the next one is damaged, so only one is damaged at a time.
      WriteBytes(town_.folder() / file.name, bytes);
    }
  }
  EXPECT_GT(loaded, 30);
  // Five requests go to each engine that loaded, and on average more than one must be answered.
  // Otherwise the damage would stop the searches before they got far into the data.
  EXPECT_GT(answered, loaded);
}

}  // namespace

}  // namespace Vrel
