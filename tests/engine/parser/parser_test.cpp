/*
 * Runs whole parsers on small indexes and checks which addresses they find, in which order, and
 * how they end on bad input, failing reads or lack of time. A StreetLocator is built from rows of
 * Street and a function that edits the XML of its definition. OpenParser gives a parser, which
 * takes a text, a record or a place. Its answers are then read through IQuery, directly or by
 * helpers such as Best. A search area stays set for later requests until it is replaced or
 * cleared. Methods of a test's own are registered with StandInMethod before the definition that
 * names them is loaded.
 */
#include "engine/parser/parser.h"

#include <gmock/gmock.h>

#include <chrono>
#include <random>
#include <thread>

#include "interfaces/module/diag/locator_logger.h"
#include "module/diag/locator_log.h"
#include "stand_in_methods.h"
#include "street_locator.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

// One index for all tests that do not change their definition.
StreetLocator& Town() {
  // Built when it is first asked for and kept until the program ends. Tests may set areas on the
  // parsers they open from it, but must not change the locator itself.
  static StreetLocator town;
  return town;
}

ComPtr<IPropertySet> MakeRecord(
    const std::vector<std::pair<const char16_t*, const char16_t*>>& row) {
  const ComPtr<IPropertySet> record = NewPropertySet();
  for (const auto& [name, value] : row) record->SetProperty(name, Variant(value));
  return record;
}

// The best answers, each as its address; "?" in front of those that are not perfect.
StringArray Best(const ComPtr<IParserQuery>& parser, const char16_t* text) {
  EXPECT_EQ(S_OK, parser->ParseText(text, VARIANT_TRUE, VARIANT_FALSE)) << ToUtf8(text);
  StringArray answers = Answers(parser);
  for (String& answer : answers) {
    // An answer begins with its score and a blank. "100 4 ELM STREET" loses four characters, and
    // "77.5 121 N MAIN ST" becomes "?121 N MAIN ST". The score has to be looked at before it is
    // cut off.
    const bool perfect = answer.starts_with(u"100 ");
    answer.erase(0, answer.find(u' ') + 1);
    if (!perfect) answer.insert(0, u"?");
  }
  return answers;
}

TEST(ParserTest, FindsAddresses) {
  StreetLocator standardized({}, true);  // its records are stored in parts
  // Both ways to store the records must lead to the same answers.
  for (StreetLocator* town : {&Town(), &standardized}) {
    const ComPtr<IParserQuery> parser = town->OpenParser();
    // Small letters, blanks in front, "north" for N and the full name of the state cost nothing. A
    // misspelt name still finds its street, but not as a perfect answer. An unknown street and an
    // empty text have no answers, and yet the request itself succeeds, as Best checks.
    const struct {
      const char16_t* text;
      StringArray answers;
    } kCases[] = {
        {u"120 N Main St, Springfield 01101", {u"120 N MAIN ST, Springfield, MA 01101"}},
        {u"  120 north MAIN street springfield massachusetts",
         {u"120 N MAIN ST, Springfield, MA 01101"}},
        {u"201 N Main St", {u"201 N MAIN ST, Springfield, MA 01101"}},
        {u"120 N Mian St", {u"?120 N MAIN ST, Springfield, MA 01101"}},
        {u"4 Elm St", {u"4 ELM STREET, Springfield, MA 01101"}},
        {u"4 Elm St, 01101", {u"4 ELM STREET, Springfield, MA 01101"}},
        {u"4 Oak St", {}},
        {u"", {}},
    };
    for (const auto& each : kCases) {
      EXPECT_EQ(Best(parser, each.text), each.answers) << ToUtf8(each.text);
    }
    // Its records are on both sides of two streets.
    EXPECT_THAT(Best(parser, u"N Main St"), SizeIs(testing::Gt(0)));
  }
}

// The index may lead from both together to the records, and has the state in one form only.
TEST(ParserTest, FindsAStreetByItsStateHoweverThatIsWritten) {
  StreetLocator town([](String* xml) {
    const String of_name = u"<relationship><field_ref ref=\"Name\"/></relationship>";
    // Without this text in the definition nothing would lead from name and state together to the
    // records, and the test would pass without testing that.
    ASSERT_NE(xml->find(of_name), xml->npos);
    ReplaceAll(
        xml, of_name,
        of_name +
            u"<relationship><field_ref ref=\"Name\"/><field_ref ref=\"Region\"/></relationship>");
    // VT becomes a state that the grammar knows but no record has. The last text is thus
    // understood, and must still find nothing.
    ReplaceAll(xml, u"<def name=\"Region\" optimize=\"true\">",
               u"<def name=\"Region\" optimize=\"true\"><alt>VT</alt>");
  });
  const ComPtr<IParserQuery> parser = town.OpenParser();
  const StringArray found{u"4 ELM STREET, Springfield, MA 01101"};
  for (const char16_t* text : {u"4 Elm St, MA", u"4 Elm St, massachusetts", u"4 Elm St"}) {
    EXPECT_EQ(Best(parser, text), found) << ToUtf8(text);
  }
  EXPECT_EQ(Best(parser, u"4 Elm St, VT"), StringArray());
}

// A town leads to its postal codes. To a field without a dictionary, or one that is not stored, it leads nowhere,
// and the street is found without it.
TEST(ParserTest, FindsRecordsByWhatTheirFieldsShare) {
  // Builds a town whose search for "Town" also shares the field given first. The field given
  // second, if any, is taken out of those that can be read back from a record.
  const auto parse = [](const char16_t* shared, const char16_t* not_stored) {
    StreetLocator town([&](String* xml) {
      ReplaceAll(
          xml, u"<def name=\"TownPart\"><alt ref=\"Town\"",
          u"<def name=\"TownPart\"><alt ref=\"Town\" search_shared=\"" + String(shared) + u"\"");
      // The same field reference may also stand further up in the definition. The search starts at
      // the reverse relationship, so that the forward ones keep theirs.
      const size_t stored = xml->find(u"<reverse_relationship>");
      const String field = u"<field_ref ref=\"" + String(not_stored) + u"\"/>";
      // An empty name means that nothing is taken out.
      if (*not_stored) xml->erase(xml->find(field, stored), field.size());
    });
    return Best(town.OpenParser(), u"4 Elm St, Springfield");
  };
  EXPECT_THAT(parse(u"Postal", u""), ElementsAre(u"4 ELM STREET, Springfield, MA 01101"));
  // With any of these the street is found, but the town does not count as matched, which shows in
  // the question mark.
  for (const char16_t* shared : {u"House", u"Region", u"None"}) {
    EXPECT_THAT(parse(shared, u""), ElementsAre(u"?4 ELM STREET, Springfield, MA 01101"))
        << ToUtf8(shared);
  }
  // What is not stored cannot be shared. It is missing from the printed address, too.
  EXPECT_THAT(parse(u"Postal", u"Postal"), ElementsAre(u"?4 ELM STREET, Springfield, MA"));
}

// All locators of a style have one grammar.
TEST(ParserTest, KnowsTheWordsOfItsOwnIndexAlone) {
  constexpr Street kOak[] = {
      {u"OAK ZORK", u"", u"OAK", u"ZORK", 2, 48, 0, 0, {-72.59, 42.1, -72.58, 42.1}}};
  StreetLocator other({}, false, 0, kOak);
  ComPtr<IXMLDOMNode> document;
  ASSERT_EQ(S_OK, Town().definition->GetDocument(document.Out()));
  // The definition is replaced by one that is loaded from the document of the other locator. Both
  // now have the same grammar, while each keeps its own index, and only one of these has the word
  // Zork.
  other.definition = MakeObject<LE::Configuration>();
  ASSERT_EQ(S_OK, other.definition->LoadFromDocument(document.Get(), nullptr));
  // Both parsers are open at once and are asked in turn, so words that one of them has learnt from
  // its index would show up in the other.
  const ComPtr<IParserQuery> parser = Town().OpenParser(), of_other = other.OpenParser();
  EXPECT_EQ(Best(of_other, u"4 Oak Zork"), StringArray{u"4 OAK ZORK, Springfield, MA 01101"});
  // The grammar is the same as for the text before, but this index has no Zork, so nothing may be
  // found.
  EXPECT_EQ(Best(parser, u"4 Elm Zork"), StringArray());
  EXPECT_EQ(Best(parser, u"4 Elm St"), StringArray{u"4 ELM STREET, Springfield, MA 01101"});
}

TEST(ParserTest, FindsAddressesInFields) {
  const ComPtr<IParserQuery> parser = Town().OpenParser();
  const auto parse = [&](const std::vector<std::pair<const char16_t*, const char16_t*>>& row) {
    EXPECT_EQ(S_OK, parser->ParseRecord(MakeRecord(row).Get(), VARIANT_TRUE, VARIANT_FALSE));
    return Answers(parser);
  };
  const auto found = ElementsAre(u"100 4 ELM STREET, Springfield, MA 01101");
  // Fields that are missing rule nothing out, and a town may also stand behind the street in the
  // street's own field. A field with another town does rule the street out, although the street
  // itself fits.
  EXPECT_THAT(parse({{u"Street", u"4 Elm St"}, {u"City", u"Springfield"}, {u"Zip", u"01101"}}),
              found);
  EXPECT_THAT(parse({{u"Street", u"4 Elm St"}}), found);
  EXPECT_THAT(parse({{u"Street", u"4 Elm St, Springfield"}}), found);
  EXPECT_THAT(parse({{u"Street", u"4 Elm St"}, {u"City", u"Boston"}}), IsEmpty());
}

// As those of earlier versions are.
TEST(ParserTest, FindsLettersThatTheIndexHasNotFolded) {
  const Street street{u"ʻEWA ST", u"", u"ʻEWA", u"ST", 2, 98, 0, 0, {-72.59, 42.11, -72.58, 42.11}};
  StreetLocator town({}, false, 0, {&street, 1});
  EXPECT_THAT(Best(town.OpenParser(), u"4 ʻEwa St"),
              ElementsAre(u"4 ʻEWA ST, Springfield, MA 01101"));
}

TEST(ParserTest, SaysWhatKindOfAddressItFound) {
  const ComPtr<IParserQuery> parser = Town().OpenParser();
  ASSERT_EQ(S_OK, parser->ParseText(u"120 N Main St", VARIANT_TRUE, VARIANT_FALSE));
  const ComPtr<IQuery> query = parser.As<IQuery>();
  // After a request the parser stands before its first answer, so NextRecord has to come before
  // the candidate is read. The S_FALSE further down tells that there is no second answer.
  ASSERT_EQ(S_OK, query->NextRecord());
  Variant value;
  ASSERT_EQ(S_OK, query->GetValue(IQuery::kCandidate, value.Out()));
  const ComPtr<IPropertySet> candidate = ObjectOf<IPropertySet>(value);
  // A candidate hands out its parts by name. An input component is given as it was typed, "Main",
  // while the matched address has the name as the index stores it, "MAIN".
  const struct {
    const char16_t* name;
    const char16_t* text;
  } kProperties[] = {{u"Addr_type", u"StreetAddress"},
                     {u"House", u"120"},
                     {u"Match_addr", u"120 N MAIN ST, Springfield, MA 01101"},
                     {u"input_component.Road.Name", u"Main"},
                     {u"std_input_component.Type2", u"St"}};
  for (const auto& each : kProperties) {
    ASSERT_EQ(S_OK, candidate->GetProperty(each.name, value.Out())) << ToUtf8(each.name);
    EXPECT_EQ(ToText(value), each.text) << ToUtf8(each.name);
  }
  EXPECT_EQ(S_FALSE, query->NextRecord());
  ASSERT_EQ(S_OK, query->GetValue(IQuery::kTimedOut, value.Out()));
  EXPECT_EQ(value, Variant(false));
}

// Nobody else can ask for it, so most parsers need not know what each symbol has matched.
TEST(ParserTest, TellsWhatASymbolHasMatchedToADefinitionThatReadsIt) {
  for (const bool is_read : {false, true}) {
    std::string text;
    StreetLocator town([&](String* xml) {
      const String read =
          u"<output component=\"input_component.House\" type=\"string\" length=\"9\"/>";
      if (is_read)
        ReplaceAll(xml, u"<output component=\"Score\"", read + u"<output component=\"Score\"");
      ReplaceAll(xml, u"<metadata/>", u"<metadata></metadata>");
      // Taken after the other changes, since the definition is loaded a second time from this
      // text, then in parts.
      text = ToUtf8(*xml);
    });
    town.definition = MakeObject<LE::Configuration>();
    ASSERT_EQ(S_OK, town.definition->LoadFromParts(LE::ReadInParts(text, u"")));
    const ComPtr<IParserQuery> parser = town.OpenParser();
    ASSERT_EQ(S_OK, parser->ParseText(u"120 N Main St", VARIANT_TRUE, VARIANT_FALSE));
    const ComPtr<IQuery> query = parser.As<IQuery>();
    ASSERT_EQ(S_OK, query->NextRecord());
    Variant candidate, house;
    ASSERT_EQ(S_OK, query->GetValue(IQuery::kCandidate, candidate.Out()));
    // The result is not checked, because the property may well be missing. What counts is the
    // value: the text of the house number if an output reads that component, and an empty one if
    // none does.
    ObjectOf<IPropertySet>(candidate)->GetProperty(u"input_component.House", house.Out());
    EXPECT_EQ(ToText(house), is_read ? u"120" : u"");
  }
}

TEST(ParserTest, RefusesTextsThatDoNotFit) {
  StreetLocator town(
      [](String* xml) { ReplaceAll(xml, u"name=\"City\"", u"name=\"City\" required=\"true\""); });
  const ComPtr<IParserQuery> parser = town.OpenParser();
  // 200 characters are the most that the input takes. That text is parsed, even if it finds
  // nothing, and one with 201 is refused.
  const String longest(200, u'x');
  EXPECT_EQ(S_OK, parser->ParseText(longest.c_str(), VARIANT_TRUE, VARIANT_FALSE));
  EXPECT_EQ(static_cast<HRESULT>(0x80041000),
            parser->ParseText((longest + u"x").c_str(), VARIANT_TRUE, VARIANT_FALSE));
  // The record has no City, which this definition requires, so it is refused before a search could
  // find the street.
  EXPECT_EQ(static_cast<HRESULT>(0x80040204),
            parser->ParseRecord(MakeRecord({{u"Street", u"4 Elm St"}}).Get(), VARIANT_TRUE,
                                VARIANT_FALSE));
  // A refused request leaves no answers behind, neither its own nor those of an earlier one.
  EXPECT_THAT(Answers(parser), IsEmpty());
}

// The original goes while its copies work, and nobody waits for a first request.
TEST(ParserThreads, CopiesAnswerAsOneParser) {
  constexpr const char16_t* kTexts[] = {u"120 N Main St", u"4 Elm St, Springfield", u"N Mian St",
                                        u"Main St & Elm St", u"299 N Main Street 01101"};
  ComPtr<IParserQuery> original = Town().OpenParser();
  std::vector<ComPtr<IParserQuery>> copies(8);
  for (ComPtr<IParserQuery>& copy : copies) ASSERT_EQ(S_OK, original->Clone(copy.Out()));
  // From here on only the copies hold what they share with the original.
  original.Reset();
  // It gets its full size before the threads start. Each thread then writes to its own element
  // only, so no lock is needed, and the lists are read after all threads have been joined.
  std::vector<std::vector<StringArray>> answers(copies.size());
  std::vector<std::thread> threads;
  for (size_t i = 0; i < copies.size(); ++i) {
    threads.emplace_back([&, i] {
      // Three rounds of five texts give 15 lists of answers for each copy. The list at index 5 is
      // therefore that of the first text in the second round.
      for (int round = 0; round < 3; ++round) {
        for (const char16_t* text : kTexts) {
          copies[i]->ParseText(text, VARIANT_FALSE, VARIANT_FALSE);
          answers[i].push_back(Answers(copies[i]));
        }
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  for (const auto& each : answers) EXPECT_EQ(each, answers[0]);
  // Without this the comparison above would also hold for copies that find nothing at all.
  EXPECT_THAT(answers[0][0], testing::Not(IsEmpty()));
  EXPECT_EQ(answers[0][0], answers[0][std::size(kTexts)]);  // the same again
}

TEST(ParserTest, TellsItsCopiesOfNewWords) {
  StreetLocator town([](String* xml) {
    // House numbers may now also be words of the symbol Digit, which at first has only the word
    // "one".
    ReplaceAll(xml, u"<def name=\"House\">", u"<def name=\"House\"><alt ref=\"Digit\"/>");
    ReplaceAll(xml, u"<def name=\"Word\">",
               u"<def name=\"Digit\"><alt>one</alt></def><def name=\"Word\">");
  });
  const ComPtr<IParserQuery> parser = town.OpenParser();
  ComPtr<IParserQuery> copy;
  ASSERT_EQ(S_OK, parser->Clone(copy.Out()));
  EXPECT_THAT(Best(copy, u"four Elm St"), IsEmpty());
  // The list is cut at the commas and takes the place of the old words. The copy was made before
  // this call and must learn of it: it now understands "four", and no longer "one".
  ASSERT_EQ(S_OK, parser->DefineSymbol(u"Digit", u"three,four", u","));
  EXPECT_THAT(Best(copy, u"four Elm St"), SizeIs(1));
  EXPECT_THAT(Best(copy, u"one Elm St"), IsEmpty());
}

TEST(ParserTest, KeepsRecordsOutsideTheExtentOut) {
  const ComPtr<IParserQuery> parser = Town().OpenParser();
  const ComPtr<IEnvelope> extent = MakeEnvelope(-72.5885, 42.0999, -72.585, 42.1001);
  ASSERT_EQ(S_OK, parser->SetSearchArea(extent.Get(), nullptr, 0));
  EXPECT_THAT(Best(parser, u"201 N Main St"), SizeIs(1));
  // The box is changed and then handed over again. The test does not rely on the parser noticing a
  // change in a box that it already has.
  extent->SetBounds(10, 10, 11, 11);
  ASSERT_EQ(S_OK, parser->SetSearchArea(extent.Get(), nullptr, 0));
  EXPECT_THAT(Best(parser, u"201 N Main St"), IsEmpty());
  // Null for both box and place lifts the limits again, and the street is back.
  ASSERT_EQ(S_OK, parser->SetSearchArea(nullptr, nullptr, 0));
  EXPECT_THAT(Best(parser, u"201 N Main St"), SizeIs(1));

  // The place of the house counts, not that of its street.
  Street slope = kStreets[0];
  // Raises the far end of the line, so that the street runs up to the north. Its bounding box then
  // covers much ground where none of its houses stand.
  slope.line[3] += 0.002;
  StreetLocator hill({}, false, 0, std::span(&slope, 1));
  const ComPtr<IParserQuery> uphill = hill.OpenParser();
  // This box lies within the reach of the street, but not where house 120 stands. The second box,
  // a little farther west, does hold the house.
  extent->SetBounds(-72.5885, 42.1, -72.588, 42.1005);
  ASSERT_EQ(S_OK, uphill->SetSearchArea(extent.Get(), nullptr, 0));
  EXPECT_THAT(Best(uphill, u"120 N Main St"), IsEmpty());
  extent->SetBounds(-72.5895, 42.1, -72.589, 42.1007);
  ASSERT_EQ(S_OK, uphill->SetSearchArea(extent.Get(), nullptr, 0));
  EXPECT_THAT(Best(uphill, u"120 N Main St"), SizeIs(1));
}

std::pair<double, double> FindPlace(const ComPtr<IParserQuery>& parser, const char16_t* text,
                                    VARIANT_BOOL best_only = VARIANT_TRUE) {
  // The caller gets the point of the first answer alone, so both the search and the order of its
  // answers decide what comes back.
  EXPECT_EQ(S_OK, parser->ParseText(text, best_only, VARIANT_FALSE));
  Variant value;
  EXPECT_EQ(S_OK, parser.As<IQuery>()->NextRecord());
  EXPECT_EQ(S_OK, parser.As<IQuery>()->GetValue(IQuery::kCandidate, value.Out()));
  ComPtr<IGeometry> shape;
  EXPECT_EQ(S_OK, ObjectOf<ICandidate>(value)->GetShape(shape.Out()));
  std::pair<double, double> place;
  EXPECT_EQ(S_OK, shape.As<IPoint>()->GetXY(&place.first, &place.second));
  return place;
}

// A missing house lies between two others: those of the nearest town, and none outside the extent.
TEST(ParserTest, PlacesAMissingHouseBetweenItsNeighbours) {
  std::vector<Street> houses;
  for (const char16_t* city : {u"Springfield", u"Easton"}) {
    for (const int32_t number : {10, 20}) {
      Street& house = houses.emplace_back(kStreets[0]);
      house.city = city;
      // Such a row stands for a single house: the range on the left begins and ends with its
      // number, the right side has no numbers, and the line shrinks to a point.
      house.left_from = house.left_to = number;
      house.right_from = house.right_to = 0;
      house.line[0] = house.line[2] = city[0] == u'E' ? -71 : -72;
      house.line[1] = house.line[3] = 42 + 0.001 * number;
    }
  }
  StreetLocator road({}, false, 0, houses);
  const ComPtr<IParserQuery> parser = road.OpenParser();
  // Houses 10 and 20 stand at 42.01 and 42.02, so 14 belongs at 42.01 + 0.4 * 0.01 = 42.014. An
  // extent that ends at 42.015 still holds that point. One that ends at 42.011 does not, and the
  // answer falls back to the place of house 10.
  const struct {
    double end, near, x, y;
  } cases[] = {{42.015, -72, -72, 42.014}, {42.015, -71, -71, 42.014}, {42.011, -71, -71, 42.01}};
  for (const auto& each : cases) {
    const ComPtr<IEnvelope> extent = MakeEnvelope(-73, 42, -70, each.end);
    // The place stands at house 10 of one of the two towns and so decides which of them is meant.
    const ComPtr<IPoint> place = MakePoint(each.near, 42.01);
    ASSERT_EQ(S_OK, parser->SetSearchArea(extent.Get(), place.Get(), 0.1));
    const auto [x, y] = FindPlace(parser, u"14 N Main St");
    EXPECT_NEAR(x, each.x, 0.0001);
    EXPECT_NEAR(y, each.y, 0.0001);
    EXPECT_EQ(S_FALSE, parser.As<IQuery>()->NextRecord());  // the other town is no rival
  }
}

// A street that is better spelt, or has the town that was asked for, is the answer wherever it lies: also of a country
// with very many records of its kind near the place.
TEST(ParserTest, FindsTheSameNearAPlaceAmongVeryManyRecords) {
  Street far = kStreets[0], near = kStreets[0];
  // Elements 0 and 2 of a line are the x of its two ends. Adding the same to both moves the street
  // east without turning it.
  for (const int x : {0, 2}) far.line[x] += 2;
  near.name = u"MIAN";
  near.full_name = u"N MIAN ST";
  // The first row is the street with the right spelling, 2 degrees from the place, and the others
  // are misspelt and close by. The answer must be the same whether there are 2 or 5,002 of these.
  for (const size_t count : {3, 5'003}) {
    std::vector<Street> streets(count, near);
    streets[0] = far;
    StreetLocator town({}, false, 0, streets);
    const ComPtr<IParserQuery> parser = town.OpenParser();
    const ComPtr<IPropertySet> request =
        MakeRecord({{u"Street", u"120 N Main St"}, {u"City", u"Springfield"}});
    const ComPtr<IPoint> place = MakePoint(-72.589, 42.1);
    ASSERT_EQ(S_OK, parser->SetSearchArea(nullptr, place.Get(), 0.01));
    ASSERT_EQ(S_OK, parser->ParseRecord(request.Get(), VARIANT_TRUE, VARIANT_FALSE));
    EXPECT_THAT(Answers(parser), ElementsAre(u"100 120 N MAIN ST, Springfield, MA 01101"));
  }
}

// Hundreds of towns may have the same house. The nearest one comes first, however late it is found.
TEST(ParserTest, ListsTheNearestOfManyHouses) {
  std::vector<Street> streets(300, kStreets[0]);
  for (size_t i = 0; i < streets.size(); ++i) {
    // Each street lies 0.0001 degrees east of the one before it, so the last is 299 * 0.0001 =
    // 0.0299 degrees from the first.
    for (const int x : {0, 2}) streets[i].line[x] += 1e-4 * static_cast<double>(i);
  }
  StreetLocator country({}, false, 0, streets);
  const ComPtr<IParserQuery> parser = country.OpenParser();
  const ComPtr<ISpatialReference> degrees = MakeSpatialReference(kWgs84Text);
  // The east end of the last row, so the nearest house belongs to a record that comes late in the
  // index.
  const ComPtr<IPoint> place = MakePoint(streets.back().line[2], 42.1, degrees.Get());
  ASSERT_EQ(S_OK, parser->SetSearchArea(nullptr, place.Get(), 0.01));
  const auto nearest = FindPlace(parser, u"120 N Main St");
  // The houses of the early rows lie far to the west of this line's beginning. An answer east of
  // it comes from the last few rows.
  EXPECT_GT(nearest.first, streets.back().line[0]);
  // Asking for the whole list instead of the best must not change which answer comes first.
  EXPECT_EQ(FindPlace(parser, u"120 N Main St", VARIANT_FALSE), nearest);
}

TEST(ParserTest, ListsWhatIsNoMatchBehindAllMatches) {
  Street streets[] = {kStreets[0], kStreets[0]};
  // The first street stays near the place but has a wrong name and a wrong type. The second one
  // keeps both and is moved 2 degrees away.
  streets[0].name = u"MIAN";
  streets[0].suffix_type = u"AVE";
  streets[0].full_name = u"N MIAN AVE";
  for (const int x : {0, 2}) streets[1].line[x] += 2;
  StreetLocator town({}, false, 0, streets);
  const ComPtr<IParserQuery> parser = town.OpenParser();
  const ComPtr<IPoint> place = MakePoint(-72.589, 42.1);
  ASSERT_EQ(S_OK, parser->SetSearchArea(nullptr, place.Get(), 0.01));
  const ComPtr<IPropertySet> request =
      MakeRecord({{u"Street", u"120 N Main St"}, {u"City", u"Springfield"}});
  ASSERT_EQ(S_OK, parser->ParseRecord(request.Get(), VARIANT_FALSE, VARIANT_FALSE));
  // The score goes before the distance: both answers of the distant street come before the first
  // one of the near street. Number 121 on the other side costs 22.5 points on either street, 100
  // to 77.5 and 70 to 47.5.
  EXPECT_THAT(Answers(parser), ElementsAre(u"100 120 N MAIN ST, Springfield, MA 01101",
                                           u"77.5 121 N MAIN ST, Springfield, MA 01101",
                                           u"70 120 N MIAN AVE, Springfield, MA 01101",
                                           u"47.5 121 N MIAN AVE, Springfield, MA 01101"));
}

// "5 Mile Rd" is another number of Mile Rd, unless only better answers count: then it is the street
// of that name.
TEST(ParserTest, ReadsOnWhereAnUnknownNumberIsNotEnough) {
  Street streets[] = {kStreets[2], kStreets[2]};
  for (Street& street : streets) street.suffix_type = u"RD";
  streets[0].name = u"MILE";
  streets[0].full_name = u"MILE RD";
  // This range does not contain the number 5, so as a house on Mile Rd the text can only get the
  // nearest number, 100, and no perfect score.
  streets[0].left_from = 100;
  streets[0].left_to = 198;
  streets[1].name = u"5 MILE";
  streets[1].full_name = u"5 MILE ROAD";
  for (const auto& [minimum, answer] : {std::pair{u"75", u"?100 MILE RD, Springfield, MA 01101"},
                                        std::pair{u"100", u"5 MILE ROAD, Springfield, MA 01101"}}) {
    StreetLocator town(
        [&](String* xml) {
          ReplaceAll(xml, u"\"MinimumMatchScore\">75", u"\"MinimumMatchScore\">" + String(minimum));
          // With a weight of 0.5 in place of 15 a wrong number costs very little. 100 MILE RD then
          // passes a minimum of 75, but it can never pass one of 100, and the search has to read
          // on.
          ReplaceAll(xml, u"<elt ref=\"House\" weight=\"15\"/>",
                     u"<elt ref=\"House\" weight=\"0.5\"/>");
        },
        false, 0, streets);
    // Both sides of a street may answer.
    EXPECT_THAT(Best(town.OpenParser(), u"5 Mile Rd, Springfield"),
                testing::AllOf(testing::Not(IsEmpty()), testing::Each(answer)));
  }
}

// Each text can be read in two ways, of which the second one takes the second number for that of the
// house. Both find the same records, by searches of these names.
void ReadInTwoWays(String* xml, const char16_t* first = u"a", const char16_t* second = u"a") {
  // The weight of 0 lets the second number be read without a gain or loss for the score. Of "120
  // 4444 N Main St" the first way takes 120 for the house, the second way 4444.
  const String house = u"<elt ref=\"House\" weight=\"15\"/>",
               other = u"<elt ref=\"Digits\" weight=\"0\"/>";
  // Gives the end of an alternative, with its closing tag. The road is looked up in the search
  // context of that name, and the result is made from what this context has found. If both ways
  // get the same name, they share one context.
  const auto search = [](const char16_t* name, const char16_t* tag) {
    return Format(
        u"<elt ref=\"Road\" weight=\"40\" search_context=\"%s\"/><result tag=\"%s\">"
        u"<search_value ref=\"%s\"/><format_ref ref=\"one\"/></result></alt>",
        name, tag, name);
  };
  ReplaceAll(xml, u"<def name=\"Forms\">",
             u"<def name=\"Forms\"><alt>" + house + other + search(first, u"First") + u"<alt>" +
                 other + house + search(second, u"Second"));
}

// The second parse looks for 100 among the same houses, and has nothing better.
TEST(ParserTest, PlacesAMissingHouseByTheNumberThatFoundIt) {
  std::vector<Street> houses;
  for (const int32_t number : {10, 20, 90, 110}) {
    Street& house = houses.emplace_back(kStreets[0]);
    // As one point for each house, at 42 plus 0.0001 times the number.
    house.left_from = house.left_to = number;
    house.right_from = house.right_to = 0;
    house.line[0] = house.line[2] = -72;
    house.line[1] = house.line[3] = 42 + 0.0001 * number;
  }
  StreetLocator road([](String* xml) { ReadInTwoWays(xml); }, false, 0, houses);
  const ComPtr<IParserQuery> parser = road.OpenParser();
  // Number 14 lies between 10 and 20, at 42 + 0.0001 * 14 = 42.0014. Had the number of the second
  // parse been used, the point would be near 42.01.
  EXPECT_NEAR(FindPlace(parser, u"14 100 N Main St").second, 42.0014, 1e-6);
}

// Parses that can find nothing are left out, unless all of them are logged: the answers are the same.
TEST(ParserTest, LosesNothingWithHopelessParses) {
  const auto change = [](String* xml) {
    // Two names give each way of reading a search of its own, so that one of them can be hopeless
    // while the other finds something.
    ReadInTwoWays(xml, u"a", u"b");
    // Errors are forgiven later.
    ReplaceAll(xml, u"<def name=\"Road\">",
               u"<def name=\"Road\"><alt><elt ref=\"Name\" search_exact=\"true\" weight=\"30\" "
               u"post_separator=\"required\"/><elt ref=\"Type2\" weight=\"4\"/></alt>");
  };
  // Each town lacks streets that the other one has, or has one of a similar name.
  std::vector<Street> streets(kStreets, std::end(kStreets));
  for (const auto& [name, full_name] :
       {std::pair{u"ELMA", u"ELMA STREET"}, {u"MAIN", u"MAIN STREET"}, {u"OAK", u"OAK STREET"}}) {
    streets.push_back(kStreets[2]);
    streets.back().name = name;
    streets.back().full_name = full_name;
    streets.back().city = u"Easton";
  }
  StreetLocator town(change, false, 0, streets);
  // The same town with the debug switch on, so that hopeless parses are run as well. Its answers
  // are the measure for the faster parser.
  StreetLocator logged(
      [&](String* xml) {
        change(xml);
        ReplaceAll(xml, u"<grammar>", u"<debug>true</debug><grammar>");
      },
      false, 0, streets);
  const ComPtr<IParserQuery> parser = town.OpenParser(), slow = logged.OpenParser();
  constexpr const char16_t* kWords[] = {u"120",   u"4",   u"N",      u"Main",        u"Mian",
                                        u"Elm",   u"St",  u"Easton", u"Springfield", u"Eastn",
                                        u"01101", u"Oak", u"&",      u"MA"};
  // A fixed seed gives the same 500 texts in each run, so a difference can be looked into again.
  std::mt19937 random(1);
  size_t found = 0;
  for (int i = 0; i < 500; ++i) {
    String text;
    // Three to six words, drawn with repeats and in no sensible order. Many such texts cannot be
    // an address, which is what makes parses hopeless.
    for (int words = 3 + random() % 4; words > 0; --words) {
      text += String(kWords[random() % std::size(kWords)]) + u" ";
    }
    const StringArray answers = Best(parser, text.c_str());
    EXPECT_EQ(answers, Best(slow, text.c_str())) << ToUtf8(text);
    found += answers.size();
  }
  // Two empty lists are equal as well. This makes sure that enough of the texts really had answers
  // to compare.
  EXPECT_GT(found, 50u);
  found = 0;
  // 5 * 4 * 3 = 60 crossings with right, shortened and misspelt names, since random words seldom
  // make a crossing.
  for (const char16_t* first : {u"N Main", u"Mian", u"Elm St", u"Elma", u"Oak St"}) {
    for (const char16_t* second : {u"Main St", u"N Main St", u"Elm", u"Oka St"}) {
      for (const char16_t* town : {u"Springfield", u"Eastn, MA", u"01101"}) {
        const String text = Format(u"%s & %s, %s", first, second, town);
        const StringArray answers = Best(parser, text.c_str());
        EXPECT_EQ(answers, Best(slow, text.c_str())) << ToUtf8(text);
        found += answers.size();
      }
    }
  }
  EXPECT_GT(found, 5u);
}

TEST(ParserTest, GivesWhatItHasWhenTimeIsUp) {
  // Each word can be read in two ways, and no parse has a result.
  StreetLocator town([](String* xml) {
    const String limit = u"\"SearchTimeout\">60000";
    // If the limit had another value here, it would not be shortened, and the test would run for
    // as long as the definition allows.
    ASSERT_NE(xml->find(limit), xml->npos);
    ReplaceAll(xml, limit, u"\"SearchTimeout\">50");
    // At each x the maze can go on by the plain word or by the pattern, so 60 of them have 2^60
    // readings. None can be gone through in 50 milliseconds.
    ReplaceAll(xml, u"<def name=\"Forms\">",
               u"<def name=\"Maze\"><alt><elt>x</elt><elt ref=\"Maze\"/></alt>"
               u"<alt><elt>`x`</elt><elt ref=\"Maze\"/></alt><alt/></def>"
               u"<def name=\"Forms\"><alt ref=\"Maze\"/>");
  });
  const ComPtr<IParserQuery> parser = town.OpenParser();
  // Unlike a candidate, this value can be read without a call of NextRecord before it.
  const auto has_expired = [&] {
    Variant expired;
    EXPECT_EQ(S_OK, parser.As<IQuery>()->GetValue(IQuery::kTimedOut, expired.Out()));
    return expired == Variant(true);
  };
  // On a busy machine a short search may stand still for as long, too. It is asked again then.
  const auto ends_in_time = [&](const std::function<void()>& search) {
    for (int i = 0; i < 100; ++i) {
      search();
      if (!has_expired()) return true;
    }
    return false;
  };
  const auto start = std::chrono::steady_clock::now();
  EXPECT_THAT(Best(parser, String(60, u'x').c_str()), IsEmpty());
  // The limit before the change was 60000 milliseconds, the same minute. Staying below it shows
  // that the shorter limit is the one in force.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::minutes(1));
  EXPECT_TRUE(has_expired());
  const double place[] = {-72.5895, 42.1001};
  // The request before this one ran out of time. A new one must begin with its full time and take
  // back the sign that time was up, for a place as well as for a text.
  EXPECT_TRUE(ends_in_time(
      [&] { EXPECT_EQ(S_OK, parser->ReverseGeocode(u"Address", place, 0.001, 0.001)); }));
  EXPECT_THAT(Best(parser, String(60, u'x').c_str()), IsEmpty());
  StringArray found;
  EXPECT_TRUE(ends_in_time([&] { found = Best(parser, u"4 Elm St"); }));
  EXPECT_THAT(found, SizeIs(1));
}

// A parser that reads the words of its index writes a line into the log, for which it has to wait once.
struct SlowLog final : ComObject<ILocatorLogger> {
  HRESULT LogMessage(int32_t, int32_t, const char16_t*, const char16_t*) override {
    // The exchange sets the flag and gives its old value, so only the first message waits.
    if (!std::exchange(has_waited, true)) std::this_thread::sleep_for(std::chrono::seconds(2));
    return S_OK;
  }
  // Says yes to each kind of message, so that the parser has no reason to leave out the line that
  // makes it wait.
  HRESULT WillLog(int32_t, VARIANT_BOOL* out) override { return *out = VARIANT_TRUE, S_OK; }
  HRESULT LogMessageWithElapsed(int32_t, int32_t, double, const char16_t*,
                                const char16_t*) override {
    return E_NOTIMPL;
  }
  bool has_waited = false;
};

TEST(ParserTest, HasItsWholeTimeForTheFirstSearch) {
  StreetLocator town([](String* xml) {  // a pattern is no word
    // The limit of 1.5 seconds is shorter than the 2 seconds that the logger waits. If reading the
    // words counted as part of the search, no time would be left for it.
    ReplaceAll(xml, u"\"SearchTimeout\">60000", u"\"SearchTimeout\">1500");
    ReplaceAll(xml, u"<def name=\"Region\" optimize=\"true\">",
               u"<def name=\"Region\" optimize=\"true\"><alt>`[0-9]#`</alt>");
  });
  const auto log = MakeObject<SlowLog>();
  // Has to be in place before the parser is opened, because the log line may come then or with the
  // first search. It is popped below, before the log goes.
  PushLocatorLogger(log.Get());
  const StringArray found = Best(town.OpenParser(), u"4 Elm St");
  PopLocatorLogger();
  // Without this the test would also pass if the parser had never written to the log, and so had
  // never been held up.
  EXPECT_TRUE(log->has_waited);
  EXPECT_THAT(found, SizeIs(1));
}

// Adds the method "wait" of this class to a definition, and shortens the time for a search, in milliseconds.
void AddWaitMethod(String* xml, const char16_t* method_class, const String& timeout) {
  // Works on a definition that still has the limit of 60000.
  ReplaceAll(xml, u"\"SearchTimeout\">60000", u"\"SearchTimeout\">" + timeout);
  ReplaceAll(xml, u"<plugins>",
             u"<plugins><plugin name=\"wait\"><com_clsid>" + String(method_class) +
                 u"</com_clsid></plugin>");
}

// Of a long street the most promising house is compared first, and others are passed over for it.
TEST(ParserTest, KeepsTheBestHouseWhenTimeIsUp) {
  constexpr const char16_t* kWait = u"{6B0C2D11-3E4F-4A5B-8C6D-7E8F9A0B1D09}";
  StandInMethod::Register(kWait, [](const StandInMethod::Call& call) {
    // One call takes longer than the 500 milliseconds of a whole search, so time is up as soon as
    // one house has been looked at. The method hands its argument on unchanged and thus has no
    // influence on the match itself.
    std::this_thread::sleep_for(std::chrono::milliseconds(600));
    *call.out = call.Argument(0).Detach();
    return S_OK;
  });
  std::vector<Street> houses(300, kStreets[0]);
  for (int32_t i = 0; i < 300; ++i) {
    // The even numbers from 1000 to 1000 + 2 * 299 = 1598. The house that is asked for is the last
    // row, so a search that went through the rows in order would not get to it in time.
    houses[i].left_from = houses[i].left_to = 1000 + 2 * i;
    houses[i].right_from = houses[i].right_to = 0;
  }
  StreetLocator town(
      [&](String* xml) {
        AddWaitMethod(xml, kWait, u"500");
        // The number is now passed through the slow method whenever the symbol House has to give
        // its value.
        ReplaceAll(xml, u"<def name=\"House\"><alt ref=\"Digits\"/>",
                   u"<def name=\"House\"><alt><elt ref=\"Digits\"/><result><method ref=\"wait\">"
                   u"<parameter><component_value component=\"_1\"/></parameter></method></result>"
                   u"</alt>");
      },
      false, 0, houses);
  const ComPtr<IParserQuery> parser = town.OpenParser();
  StringArray found;
  // On a busy machine time may be up before anything is compared.
  for (int i = 0; i < 10 && found.empty(); ++i) found = Best(parser, u"1598 N Main St");
  EXPECT_THAT(found, ElementsAre(u"1598 N MAIN ST, Springfield, MA 01101"));
}

// Of a country's streets those in the state are read first, and all others only where they may be better.
TEST(ParserTest, KeepsTheCrossingOfTheStateWhenTimeIsUp) {
  constexpr const char16_t* kWait = u"{6B0C2D11-3E4F-4A5B-8C6D-7E8F9A0B1D0B}";
  // Static, so that the registered function can use it without a capture. It counts over all tries
  // of this test.
  static int calls;
  StandInMethod::Register(kWait, [](const StandInMethod::Call& call) {
    ++calls;
    // Again longer than the limit of 500 milliseconds. The box that is handed back is so large
    // that it keeps no crossing out.
    std::this_thread::sleep_for(std::chrono::milliseconds(600));
    *call.out = Variant(MakeEnvelope(-1e9, -1e9, 1e9, 1e9)).Detach();
    return S_OK;
  });
  StreetLocator town([&](String* xml) {
    AddWaitMethod(xml, kWait, u"500");
    // Makes the slow method a parameter of the method that finds crossings, which therefore waits
    // for it.
    ReplaceAll(xml, u"</method><format_ref ref=\"pair\"/>",
               u"<parameter><method ref=\"wait\"/></parameter></method><format_ref ref=\"pair\"/>");
    // Adds a way to the records by name, town and state together. With it the streets of the state
    // can be read apart from those that only share the name.
    ReplaceAll(
        xml, u"<relationship><field_ref ref=\"Name\"/></relationship>",
        u"<relationship><field_ref ref=\"Name\"/></relationship><relationship><field_ref "
        u"ref=\"Name\"/><field_ref ref=\"Town\"/><field_ref ref=\"Region\"/></relationship>");
  });
  const ComPtr<IParserQuery> parser = town.OpenParser();
  StringArray found;
  // Stops at the first try that has an answer. Ten tries make up for a busy machine, on which time
  // may be up before the first crossing.
  for (int i = 0; i < 10 && found.empty(); ++i)
    found = Best(parser, u"N Mian Ave & Elm Ave, Springfield, MA");
  EXPECT_THAT(found, SizeIs(1));
  EXPECT_GT(calls, 1);
}

// Where thousands of houses have one place, such as that of their town.
TEST(ParserTest, LooksAtTheClockWhileItMeasuresHouses) {
  constexpr const char16_t* kWait = u"{6B0C2D11-3E4F-4A5B-8C6D-7E8F9A0B1D0A}";
  // Counts the houses that were measured, since each of them needs a call of the slow method.
  static int calls;
  StandInMethod::Register(kWait, [](const StandInMethod::Call& call) {
    ++calls;
    // A thousand houses at 1 millisecond each would take a second, 20 times the limit of 50
    // milliseconds.
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    *call.out = call.Argument(2).Detach();
    return S_OK;
  });
  StreetLocator town(
      [&](String* xml) {
        AddWaitMethod(xml, kWait, u"50");
        ReplaceAll(xml, u"<reverse_geocoding>",
                   u"<reverse_geocoding><reverse_geocoding_method name=\"Slow\"><method "
                   u"ref=\"wait\"/><outputs/></reverse_geocoding_method>");
      },
      false, 0, std::vector<Street>(1000, kStreets[0]));
  const double place[] = {-72.5895, 42.1001};
  const ComPtr<IParserQuery> parser = town.OpenParser();
  for (int i = 0; i < 10 && calls == 0; ++i) {  // on a busy machine time may be up before
    // Success includes S_FALSE, which is the answer when time was up before anything was found.
    EXPECT_TRUE(Succeeded(parser->ReverseGeocode(u"Slow", place, 0.001, 0.001)));
  }
  EXPECT_GT(calls, 0);
  // Fewer calls than houses show that the search has stopped in the middle of the list, and not
  // only after it.
  EXPECT_LT(calls, 1000);
}

// Each way to read the text keeps what the better one made of a record.
TEST(ParserTest, KeepsWhatTheBetterParseSays) {
  // Both readings use one search context here, so the second one meets the same records again.
  StreetLocator town([](String* xml) { ReadInTwoWays(xml); });
  const ComPtr<IParserQuery> parser = town.OpenParser();
  // 4444 is no number of this street, so the reading that takes 120 for the house is the better
  // one. In the first text that is the reading that runs first, in the second text the other one,
  // and its tag has to win in both.
  for (const auto& [text, tag] :
       {std::pair{u"120 4444 N Main St", u"First"}, {u"4444 120 N Main St", u"Second"}}) {
    EXPECT_THAT(Best(parser, text), ElementsAre(u"120 N MAIN ST, Springfield, MA 01101"));
    const ComPtr<IQuery> query = parser.As<IQuery>();
    Variant value, type;
    // Best has already read the answers to their end, so the text is parsed again to stand before
    // the first one.
    parser->ParseText(text, VARIANT_TRUE, VARIANT_FALSE);
    ASSERT_EQ(S_OK, query->NextRecord());
    ASSERT_EQ(S_OK, query->GetValue(IQuery::kCandidate, value.Out()));
    ASSERT_EQ(S_OK, ObjectOf<IPropertySet>(value)->GetProperty(u"Addr_type", type.Out()));
    EXPECT_EQ(type, Variant(tag));
  }
  // The second parse takes its records from the first: what lies elsewhere stays out there, too.
  const ComPtr<IEnvelope> elsewhere = MakeEnvelope(10, 10, 11, 11);
  ASSERT_EQ(S_OK, parser->SetSearchArea(elsewhere.Get(), nullptr, 0));
  EXPECT_THAT(Best(parser, u"120 4444 N Main St"), IsEmpty());
}

TEST(ParserTest, FindsWhatAnotherSearchHasFound) {
  // With two names the readings do not share a context. Whichever of them fits has to find the
  // street by its own search.
  StreetLocator town([](String* xml) { ReadInTwoWays(xml, u"a", u"b"); });
  const ComPtr<IParserQuery> parser = town.OpenParser();
  for (const char16_t* text : {u"120 4444 N Main St", u"4444 120 N Main St"}) {
    EXPECT_THAT(Best(parser, text), ElementsAre(u"120 N MAIN ST, Springfield, MA 01101"));
  }
}

// The addresses that have the best score of all.
StringArray BestOf(const ComPtr<IParserQuery>& parser, const char16_t* text, bool best_only) {
  EXPECT_EQ(S_OK, parser->ParseText(text, best_only ? VARIANT_TRUE : VARIANT_FALSE, VARIANT_FALSE));
  const ComPtr<IQuery> query = parser.As<IQuery>();
  StringArray best;
  double best_score = 0;
  while (query->NextRecord() == S_OK) {
    Variant value;
    double score = 0;
    BString address;
    EXPECT_EQ(S_OK, query->GetValue(IQuery::kCandidate, value.Out()));
    const ComPtr<ICandidate> candidate = ObjectOf<ICandidate>(value);
    EXPECT_EQ(S_OK, candidate->GetScore(&score));
    EXPECT_EQ(S_OK, candidate->GetMatchAddress(address.Out()));
    // The first answer sets the score, and only later answers with exactly that score join it.
    // This relies on answers that come in the order of their scores.
    if (best.empty()) best_score = score;
    if (score == best_score) best.push_back(address.Str());
  }
  return best;
}

// A long street. Its locator reads texts in two ways, and hands out so many candidates.
StreetLocator MakeLongStreet(const String& most) {
  // 1,250 rows for 625 houses.
  constexpr int32_t kCount = 1'250;
  std::vector<Street> houses;
  for (int32_t row = 0; row < kCount; ++row) {
    const int32_t i = row / 2;  // each house comes twice, as one answer
    Street house = kStreets[0];
    // Every third house is on the AVE and every fifth one in Easton, so a text with a type or a
    // town fits some of the houses better than others.
    house.suffix_type = i % 3 == 0 ? u"AVE" : u"ST";
    if (i % 5 == 0) house.city = u"Easton";
    // 7 and 1,250 have no common factor, so no number comes for two different houses. House 0 gets
    // 10, house 1 gets 38, and house 179 gets 10 + 4 * (1253 % 1250) = 22.
    house.left_from = house.left_to = 10 + 4 * (i * 7 % kCount);  // in no order
    house.right_from = house.right_to = 0;
    house.line[1] = house.line[3] += i * 1e-5;  // two answers at one place would be one
    houses.push_back(house);
  }
  return StreetLocator(
      [&](String* xml) {
        ReadInTwoWays(xml);
        ReplaceAll(xml, u"\"SearchTimeout\">500", u"\"SearchTimeout\">60000");
        // The number of candidates to hand out comes from the caller. That of perfect ones is set
        // so high that it does not cut the list, and the penalty for distance is the same in each
        // locator made here.
        ReplaceAll(xml, u"<properties>",
                   u"<properties><prop name=\"MaxCandidates\">" + most +
                       u"</prop><prop name=\"MaxPerfectCandidates\">9999</prop>"
                       u"<prop name=\"MatchHouseToRange:DistanceScoring:FarPenalty\">0.1</prop>");
      },
      false, 0, houses);
}

// Most houses are told by their numbers and never looked at. That must not change which ones are the
// best.
TEST(ParserTest, FindsTheBestOfManyHouses) {
  StreetLocator town = MakeLongStreet(u"9999");
  const ComPtr<IParserQuery> parser = town.OpenParser();
  for (const char16_t* text : {u"5006 N Main St", u"3001 N Main St, Easton", u"20000 N Main St",
                               u"2502 N Mian Ave", u"50 Main Ave, Springfield",
                               // The first reading finds no such house, the second one does.
                               u"8011 1302 N Main St"}) {
    // The best of the complete list are the measure for the request that wants the best only. The
    // order among equal ones is left open.
    const StringArray best = BestOf(parser, text, false);
    // Two empty lists would be equal, too.
    EXPECT_FALSE(best.empty());
    EXPECT_THAT(BestOf(parser, text, true), testing::UnorderedElementsAreArray(best))
        << ToUtf8(text);
  }
}

// Nor which ones are handed out where few are wanted.
TEST(ParserTest, HandsOutTheFirstOfManyCandidates) {
  constexpr size_t kMost = 30;
  // The two locators differ only in how many candidates they hand out.
  StreetLocator town = MakeLongStreet(u"9999"), short_lists = MakeLongStreet(u"30");
  const ComPtr<IParserQuery> all = town.OpenParser(), first = short_lists.OpenParser();
  for (const char16_t* text :
       {u"Main St", u"N Mian Ave", u"3001 N Main St, Easton", u"20000 N Main St",
        u"2502 N Mian Ave", u"8011 1302 N Main St", u"1302 8011 N Main St"}) {
    const auto find = [&](const ComPtr<IParserQuery>& parser) {
      EXPECT_EQ(S_OK, parser->ParseText(text, VARIANT_FALSE, VARIANT_FALSE));
      return Answers(parser);
    };
    StringArray expected = find(all);
    // With more than 60 answers the cut at 30 falls well inside the list, and the short list
    // really has something to leave out.
    EXPECT_GT(expected.size(), 2 * kMost) << ToUtf8(text);
    // The short list must be the beginning of the long one, in the same order, and not just any 30
    // of its candidates.
    expected.resize(kMost);
    EXPECT_EQ(find(first), expected) << ToUtf8(text);
  }
}

// Takes its memory from where the last one left it.
struct ReplacedCandidate final : Candidate {
  // Uses the block that the last candidate has given back, so a new candidate gets the address of
  // the one that just went. The class is final, so a block kept here always has the right size.
  static void* operator new(size_t size) {
    void* const place = std::exchange(left, nullptr);
    return place ? place : ::operator new(size);
  }
  // Keeps this block for the next candidate and frees the one that was kept before. If there was
  // none, a null pointer is freed, which does nothing.
  static void operator delete(void* place) { ::operator delete(std::exchange(left, place)); }
  static inline void* left = nullptr;
};

// The second of three candidates is refused and goes. The third is none that has its address yet.
TEST(ParserTest, FinishesEachCandidate) {
  constexpr const char16_t* kMake = u"{6B0C2D11-3E4F-4A5B-8C6D-7E8F9A0B1D07}";
  StandInMethod::Register(kMake, [](const StandInMethod::Call& call) {
    const auto candidate = MakeObject<ReplacedCandidate>();
    candidate->score = ToNumber<double>(call.Text(0));
    *call.out = Variant(static_cast<ICandidate*>(candidate.Get())).Detach();
    return S_OK;
  });
  StreetLocator town([&](String* xml) {
    ReplaceAll(
        xml, u"<plugins>",
        u"<plugins><plugin name=\"make\"><com_clsid>" + String(kMake) + u"</com_clsid></plugin>");
    String forms = u"<def name=\"Forms\">";
    // The 0.7 is worse than the 0.8 before it, so it is refused and freed, and the 0.9 is made in
    // its memory. A parser that knew finished candidates by their pointers would take the third
    // for the second and leave it without a type.
    for (const char16_t* score : {u"0.8", u"0.7", u"0.9"}) {
      // The tag is the score as text, so the type of the answer tells which alternative it came
      // from.
      forms += Format(
          u"<alt>xyz<result tag=\"%s\"><method ref=\"make\"><parameter><value>%s</value>"
          u"</parameter></method></result></alt>",
          score, score);
    }
    ReplaceAll(xml, u"<def name=\"Forms\">", forms);
  });
  const ComPtr<IParserQuery> parser = town.OpenParser();
  ASSERT_EQ(S_OK, parser->ParseText(u"xyz", VARIANT_TRUE, VARIANT_FALSE));
  const ComPtr<IQuery> query = parser.As<IQuery>();
  Variant value, type;
  ASSERT_EQ(S_OK, query->NextRecord());
  ASSERT_EQ(S_OK, query->GetValue(IQuery::kCandidate, value.Out()));
  ASSERT_EQ(S_OK, ObjectOf<IPropertySet>(value)->GetProperty(u"Addr_type", type.Out()));
  EXPECT_EQ(type, Variant(u"0.9"));
}

// A locator of coordinates has neither tables nor an index.
TEST(ParserTest, NeedsNoReferenceData) {
  constexpr const char16_t* kMake = u"{6B0C2D11-3E4F-4A5B-8C6D-7E8F9A0B1D08}";
  StandInMethod::Register(kMake, [](const StandInMethod::Call& call) {
    const auto candidate = MakeObject<Candidate>();
    // The first parameter is x and the second one y. The definition below passes them in the order
    // in which they stand in the text.
    const ComPtr<IPoint> point =
        MakePoint(ToNumber<double>(call.Text(0)), ToNumber<double>(call.Text(1)));
    candidate->score = 1;
    candidate->SetShape(point.Get());
    *call.out = Variant(static_cast<ICandidate*>(candidate.Get())).Detach();
    return S_OK;
  });
  const auto definition = MakeObject<LE::Configuration>();
  // The comma between the two numbers is an element of its own. The numbers are therefore
  // components _1 and _3, and _2 is the comma.
  ASSERT_EQ(S_OK,
            definition->LoadFromString(
                (u"<locators><locator><plugins><plugin name='make'><com_clsid>" + String(kMake) +
                 u"</com_clsid></plugin></plugins>"
                 u"<inputs><default_input name='Line' grammar_ref='Place'/></inputs>"
                 u"<grammar><section><def name='Number'><alt>`[0-9.]+`</alt></def>"
                 u"<def name='Place'><alt><elt ref='Number'/>,<elt ref='Number'/>"
                 u"<result tag='LatLong'><method ref='make'>"
                 u"<parameter><component_value component='_1'/></parameter>"
                 u"<parameter><component_value component='_3'/></parameter></method>"
                 u"<format><component_value component='X'/>"
                 u"<component_value component='Y' pre_separator=' '/></format></result></alt></def>"
                 u"</section></grammar><outputs><output component='Shape' type='geometry'"
                 u" spatial_ref_string='EPSG:4326'/></outputs></locator></locators>")
                    .c_str()));
  ComPtr<IQuery> query;
  ComPtr<IDataManager> index;
  ASSERT_EQ(S_OK, OpenParserWithOwnDataManager(definition.Get(), nullptr, true, query.Out(),
                                               index.Out()));
  // Opening the parser succeeds, but there is no index to hand out, and the pointer stays empty.
  EXPECT_FALSE(index);
  const auto parser = query.As<IParserQuery>();
  EXPECT_EQ(Best(parser, u"12.5, 48"), StringArray{u"12.5 48"});
  // A text that does not fit the grammar is no failure of the request: Best expects S_OK and an
  // empty list.
  EXPECT_EQ(Best(parser, u"here"), StringArray());
  // Making a copy must do without an index as well.
  ComPtr<IParserQuery> copy;
  ASSERT_EQ(S_OK, parser->Clone(copy.Out()));
  EXPECT_EQ(Best(copy, u"12.5, 48"), StringArray{u"12.5 48"});
}

// Each result stands for what is in it, as deep as the text is long.
TEST(ParserTest, RefusesResultsThatLieTooDeep) {
  const auto definition = MakeObject<LE::Configuration>();
  // Each x but the last opens one more level, whose result is that of the level inside it. The
  // length of 9999 in the input makes sure that the long text is not refused for its length.
  ASSERT_EQ(S_OK,
            definition->LoadFromString(
                u"<locators><locator><plugins/><inputs>"
                u"<default_input name='Line' grammar_ref='All' length='9999'/></inputs>"
                u"<grammar><section><def name='All'><alt><elt>x</elt><elt ref='All'/><result>"
                u"<component_value component='_2'/></result></alt><alt>x</alt></def></section>"
                u"</grammar><outputs><output component='Shape' type='geometry'"
                u" spatial_ref_string='EPSG:4326'/></outputs></locator></locators>"));
  ComPtr<IQuery> query;
  ASSERT_EQ(S_OK,
            OpenParserWithOwnDataManager(definition.Get(), nullptr, true, query.Out(), nullptr));
  const auto parser = query.As<IParserQuery>();
  EXPECT_EQ(S_OK, parser->ParseText(String(100, u'x').c_str(), VARIANT_TRUE, VARIANT_FALSE));
  // The depth grows with the text, and with it the need for stack. 100 levels are computed, while
  // 5,000 end the request with a failure code and not with a crash.
  EXPECT_EQ(E_FAIL, parser->ParseText(String(5000, u'x').c_str(), VARIANT_TRUE, VARIANT_FALSE));
}

// The method asks twice for the result of the next element, which fails in the same way.
TEST(ParserTest, ComputesResultsThatFailOnce) {
  constexpr const char16_t* kFail = u"{6B0C2D11-3E4F-4A5B-8C6D-7E8F9A0B1D09}";
  // The registered function refers to this local, so it must not be called once the test is over.
  int calls = 0;
  StandInMethod::Register(kFail, [&](const StandInMethod::Call& call) {
    ++calls;
    // Asks for parameter 0 twice, the result of the next level, which is made by this same method.
    for (int i : {0, 0}) call.arguments->GetValue(i, call.out);
    return E_FAIL;
  });
  const auto definition = MakeObject<LE::Configuration>();
  ASSERT_EQ(S_OK,
            definition->LoadFromString(
                (u"<locators><locator><plugins><plugin name='fail'><com_clsid>" + String(kFail) +
                 u"</com_clsid></plugin></plugins>"
                 u"<inputs><default_input name='Line' grammar_ref='All'/></inputs>"
                 u"<grammar><section><def name='All'><alt><elt>x</elt><elt ref='All'/><result>"
                 u"<method ref='fail'><parameter><component_value component='_2'/></parameter>"
                 u"</method></result></alt><alt>x</alt></def></section></grammar><outputs>"
                 u"<output component='Shape' type='geometry' spatial_ref_string='EPSG:4326'/>"
                 u"</outputs></locator></locators>")
                    .c_str()));
  ComPtr<IQuery> query;
  ASSERT_EQ(S_OK,
            OpenParserWithOwnDataManager(definition.Get(), nullptr, true, query.Out(), nullptr));
  query.As<IParserQuery>()->ParseText(u"xxxxxxxxxx", VARIANT_TRUE, VARIANT_FALSE);
  // Ten letters make nine levels with the method, and the last x has a plain result. If a failed
  // result were computed again each time it is asked for, the calls would double with each level:
  // 1 + 2 + 4 + ... + 256 = 511.
  EXPECT_EQ(calls, 9);
}

// That is no unreadable index: one bad request does not end a batch.
TEST(ParserTest, StandsPlacesThatAreNone) {
  const ComPtr<IParserQuery> parser = Town().OpenParser();
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  const ComPtr<IEnvelope> extent = MakeEnvelope(-kInfinity, -kInfinity, kInfinity, kInfinity);
  const ComPtr<IPoint> place = MakePoint(kInfinity, 42.1);
  // A box alone, a place alone, and both. The casts give the null pointers a type, so that the
  // pairs have one type in common.
  for (const auto& [box, point] : {std::pair{extent.Get(), static_cast<IPoint*>(nullptr)},
                                   {static_cast<IEnvelope*>(nullptr), place.Get()},
                                   {extent.Get(), place.Get()}}) {
    // The parser may refuse such an area at once. If it takes it, the request may end in any way
    // but with the code for an unreadable index.
    if (Failed(parser->SetSearchArea(box, point, 0.01))) continue;
    EXPECT_NE(kIndexUnreadable, parser->ParseText(u"120 N Main St", VARIANT_FALSE, VARIANT_FALSE));
  }
  // The parser must still be fit for use after these requests, so the area is cleared and an
  // ordinary address is asked for.
  ASSERT_EQ(S_OK, parser->SetSearchArea(nullptr, nullptr, 0));
  EXPECT_THAT(Best(parser, u"120 N Main St"), SizeIs(1));
}

// Whichever read of a request fails: the answer is complete, or there is none.
TEST(ParserTest, TellsAnUnreadableIndexFromOneWithoutTheAddress) {
  StreetLocator town({}, false, 8'000);
  const HRESULT kTooManyFiles = HResultFromSystemError(kErrorOther + EMFILE);
  const ComPtr<IPoint> place = MakePoint(-72.59, 42.1);
  // Once without and once with a place, since the two kinds of request may read different parts of
  // the index.
  for (IPoint* location : {static_cast<IPoint*>(nullptr), place.Get()}) {
    StringArray expected;
    int failures = 0;
    for (int read = 0, unread = 1;; ++read) {
      // A new parser for each round, so that nothing read in an earlier round spares this one a
      // read.
      const ComPtr<IParserQuery> parser = town.OpenParser(false);
      ASSERT_EQ(S_OK, parser->SetSearchArea(nullptr, location, 0.01));
      ASSERT_EQ(S_OK, parser.As<IQuery>()->SetMemoryBudget(0));  // everything is read when needed
      if (expected.empty()) {
        ASSERT_EQ(S_OK, parser->ParseText(u"120 N Main St", VARIANT_FALSE, VARIANT_FALSE));
        expected = Answers(parser);
        ASSERT_THAT(expected, SizeIs(4));
        // The first round only learns the right answers, with no read failing. The loop adds 1
        // again, so the next round starts with read 0.
        --read;
        continue;
      }
      // So many reads succeed before one fails: 0 lets the very first fail, and each round moves
      // the failure one read further.
      town.storage->good_reads = read;
      // The two kinds of failure take turns. After an odd count the general failure has to come
      // out as an unreadable index. After an even one, the lack of file handles has to come out as
      // it is, since it says nothing about the index.
      town.storage->read_failure = read % 2 ? E_FAIL : kTooManyFiles;
      const HRESULT hr = parser->ParseText(u"120 N Main St", VARIANT_FALSE, VARIANT_FALSE);
      // Stops the failures and takes what is left of the count. If it has not gone below zero, the
      // request was through before its reads were used up.
      unread = std::exchange(town.storage->good_reads, -1);
      // A request may get over a failed read, but then it has to have the complete answer. One
      // that fails must have no answers at all.
      if (hr == S_OK) {
        EXPECT_EQ(Answers(parser), expected) << "read " << read;
      } else {
        EXPECT_EQ(hr, read % 2 ? kIndexUnreadable : kTooManyFiles) << "read " << read;
        EXPECT_THAT(Answers(parser), IsEmpty());
        ++failures;
      }
      // The same parser, now without failures. If it had kept something half read, the answer
      // would differ here.
      ASSERT_EQ(S_OK, parser->ParseText(u"120 N Main St", VARIANT_FALSE, VARIANT_FALSE));
      EXPECT_EQ(Answers(parser), expected) << "after read " << read;
      if (unread >= 0) break;  // the request takes no more reads
    }
    // Makes sure that at least one of the failures did reach the caller.
    EXPECT_GT(failures, 0);
  }
}

// A record that knows its number and nothing else. What the candidate needs beyond that has to
// come from the index of the parser.
struct RecordId final : ComObject<IDatabaseRecord> {
  explicit RecordId(uint32_t number) : id(number) {}
  HRESULT GetRecordId(uint32_t* out) override { return HandOut(id, out); }
  HRESULT GetFieldValue(uint32_t, const char16_t**) override { return E_NOTIMPL; }
  HRESULT GetShape(int32_t, IPrimitiveShape**) override { return E_NOTIMPL; }
  const uint32_t id;
};

TEST(ParserTest, MakesACandidateOfARecord) {
  const ComPtr<IParserQuery> parser = Town().OpenParser();
  // The six records of the town count from 0. The first four are those of N Main St, and 4 is one
  // of Elm Street.
  ASSERT_EQ(S_OK, parser->CandidateFromRecord(MakeObject<RecordId>(4u).Get()));
  EXPECT_THAT(Answers(parser), ElementsAre(u"100 ELM STREET, Springfield, MA 01101"));
  // 6 is one past the last record. The request fails, and the candidate of the request before it
  // is gone, too.
  EXPECT_TRUE(Failed(parser->CandidateFromRecord(MakeObject<RecordId>(6u).Get())));
  EXPECT_THAT(Answers(parser), IsEmpty());
}

TEST(ParserTest, PutsTheNearestCandidatesFirst) {
  const ComPtr<IParserQuery> parser = Town().OpenParser();
  for (const double x : {-72.5899, -72.5861}) {  // at either end of the street
    const ComPtr<IPoint> place = MakePoint(x, 42.1);
    ASSERT_EQ(S_OK, parser->SetSearchArea(nullptr, place.Get(), 0.01));
    ASSERT_EQ(S_OK, parser->ParseText(u"N Main St", VARIANT_FALSE, VARIANT_FALSE));
    const ComPtr<IQuery> query = parser.As<IQuery>();
    Variant value;
    ASSERT_EQ(S_OK, query->NextRecord());
    ASSERT_EQ(S_OK, query->GetValue(IQuery::kCandidate, value.Out()));
    ComPtr<IGeometry> shape;
    ASSERT_EQ(S_OK, ObjectOf<ICandidate>(value)->GetShape(shape.Out()));
    double found_x = 0, y = 0;
    ASSERT_EQ(S_OK, shape.As<IPoint>()->GetXY(&found_x, &y));
    // The two places lie 0.0038 degrees apart, so an answer from the wrong end would be out of
    // this tolerance.
    EXPECT_NEAR(found_x, x, 0.0015);
  }
}

void ExpectFirstAnswerAt(double x, const ComPtr<IParserQuery>& parser) {
  // Needs a parser whose answers have not been read yet, since it takes the next one for the
  // first. An ASSERT that fails here leaves only this function, and the caller goes on.
  const ComPtr<IQuery> query = parser.As<IQuery>();
  Variant value;
  ComPtr<IGeometry> shape;
  double found_x = 0, y = 0;
  ASSERT_EQ(S_OK, query->NextRecord());
  ASSERT_EQ(S_OK, query->GetValue(IQuery::kCandidate, value.Out()));
  ASSERT_EQ(S_OK, ObjectOf<ICandidate>(value)->GetShape(shape.Out()));
  ASSERT_EQ(S_OK, shape.As<IPoint>()->GetXY(&found_x, &y));
  EXPECT_NEAR(found_x, x, 0.01);
}

TEST(ParserTest, FindsTheNearestOfManyCrossings) {
  std::vector<Street> streets;
  for (int i = 0; i < 4; ++i) {
    for (Street street : kStreets) {
      // Four copies of the town, each 1 degree east of the one before, so the same crossing exists
      // four times. The places below are near the first, the third and the fourth copy.
      for (const int x : {0, 2}) street.line[x] += i;
      streets.push_back(street);
    }
  }
  StreetLocator town({}, false, 0, streets);
  const ComPtr<IParserQuery> parser = town.OpenParser();
  for (const double x : {-72.59, -70.59, -69.59}) {
    const ComPtr<IPoint> place = MakePoint(x, 42.1);
    ASSERT_EQ(S_OK, parser->SetSearchArea(nullptr, place.Get(), 0.5));
    for (const VARIANT_BOOL best_only : {VARIANT_TRUE, VARIANT_FALSE}) {
      ASSERT_EQ(S_OK, parser->ParseText(u"N Main St & Elm Street", best_only, VARIANT_FALSE));
      ExpectFirstAnswerAt(x, parser);
    }
    // Half a degree to either side of a place holds the crossing of one copy only, and the box
    // alone must do what the place did before.
    const ComPtr<IEnvelope> box = MakeEnvelope(x - 0.5, 42, x + 0.5, 43);
    ASSERT_EQ(S_OK, parser->SetSearchArea(box.Get(), nullptr, 0));
    EXPECT_THAT(Best(parser, u"N Main St & Elm Street"), SizeIs(1));
    // The answers were used up by Best, so the same text is parsed once more.
    ASSERT_EQ(S_OK, parser->ParseText(u"N Main St & Elm Street", VARIANT_TRUE, VARIANT_FALSE));
    ExpectFirstAnswerAt(x, parser);
  }
}

// Two perfect candidates are enough to say that there are several, but not which one is the nearest.
TEST(ParserTest, FindsTheNearestOfManyThatArePerfect) {
  std::vector<Street> streets;
  for (int i = 0; i < 8; ++i) {
    // Even rows have house 120 and odd rows do not. So 120 stands near -72.59, -70.59, -68.59 and
    // -66.59.
    streets.push_back(kStreets[i % 2]);  // with 120, and without it
    for (const int x : {0, 2}) streets.back().line[x] += i;
  }
  // Fewer are handed out than there are.
  StreetLocator town(
      [](String* xml) {
        // Two are handed out while four are perfect. A search that stopped at the first two would
        // miss the nearest one for the places farther east.
        ReplaceAll(xml, u"</properties>", u"<prop name=\"MaxCandidates\">2</prop></properties>");
      },
      false, 0, streets);
  const ComPtr<IParserQuery> parser = town.OpenParser();
  for (const double x : {-72.59, -70.59, -66.59}) {
    const ComPtr<IPoint> place = MakePoint(x, 42.1);
    ASSERT_EQ(S_OK, parser->SetSearchArea(nullptr, place.Get(), 0.5));
    ASSERT_EQ(S_OK, parser->ParseText(u"120 N Main St", VARIANT_TRUE, VARIANT_FALSE));
    ExpectFirstAnswerAt(x, parser);
  }
}

// Near a place a street without its direction comes before the street itself far away, but not
// before the street itself, nor one with an error, nor when it is no match at all.
TEST(ParserTest, TakesTheNearestOfCloseScores) {
  std::vector<Street> streets(4, kStreets[0]);
  // Moves a street east by x degrees, takes its direction away and gives it a new name. Street 0
  // is left alone and is the only one that has the N.
  const auto set = [&](size_t i, double x, const char16_t* full_name, const char16_t* name) {
    streets[i].line[0] += x;
    streets[i].line[2] += x;
    streets[i].full_name = full_name;
    streets[i].prefix_dir = u"";
    streets[i].name = name;
  };
  set(1, 2, u"MAIN ST", u"MAIN");
  set(2, 4, u"MIAN ST", u"MIAN");
  set(3, 0.001, u"MAIN ST", u"MAIN");
  const auto change = [](String* xml) {
    // With 0.1 in place of 2 a missing direction costs very little. The score of MAIN ST is then
    // so close to that of N MAIN ST that the distance may decide between them.
    ReplaceAll(xml, u"<elt ref=\"Dir1\" weight=\"2\"", u"<elt ref=\"Dir1\" weight=\"0.1\"");
  };
  StreetLocator town(change, false, 0, streets);
  StreetLocator strict(
      [&](String* xml) {
        // With a minimum of 100 even this small loss makes a street no match, so nearness cannot
        // help it any more.
        change(xml);
        ReplaceAll(xml, u"\"MinimumMatchScore\">75", u"\"MinimumMatchScore\">100");
      },
      false, 0, streets);
  ComPtr<IParserQuery> parser = town.OpenParser();
  const auto find = [&](double x, const char16_t* text = u"120 N Main St") {
    // The first argument is the distance in degrees east of the town, so 2 is at the MAIN ST
    // there, 4 at the misspelt one, and 9 is far from all four streets.
    const ComPtr<IPoint> place = MakePoint(-72.589 + x, 42.1);
    EXPECT_EQ(S_OK, parser->SetSearchArea(nullptr, place.Get(), 0.5));
    return Best(parser, text);
  };
  const String own = u"120 N MAIN ST, Springfield, MA 01101";
  // MAIN ST is only 0.001 degrees away from the street itself, and yet the exact one has to win
  // where both are near.
  EXPECT_THAT(find(0), ElementsAre(own));
  // Here the street itself is 2 degrees away, and the close match without its N takes the first
  // place.
  EXPECT_THAT(find(2), ElementsAre(u"?120 MAIN ST, Springfield, MA 01101"));
  // The near street has a misspelt name. That is too much to be made up by nearness, so the exact
  // one far away wins.
  EXPECT_THAT(find(4), ElementsAre(own));
  EXPECT_THAT(find(9), ElementsAre(own));
  // Of equal ones those that lie elsewhere are no rivals.
  EXPECT_THAT(find(2, u"120 Main St"), testing::SizeIs(1));
  // Without a direction in the text both streets named MAIN fit equally. Neither is near this
  // place, so both are handed out.
  EXPECT_THAT(find(9, u"120 Main St"), testing::SizeIs(2));
  ASSERT_EQ(S_OK, parser->SetSearchArea(nullptr, nullptr, 0));
  EXPECT_THAT(Best(parser, u"120 N Main St"), ElementsAre(own));
  parser = strict.OpenParser();
  // The same place as the second one above, but the near street is no match under the strict
  // minimum.
  EXPECT_THAT(find(2), ElementsAre(own));
}

// ---- Places ------------------------------------------------------------------------------------

struct Found {
  String house;
  double x = 0, y = 0;
};
std::vector<Found> FindNear(const ComPtr<IParserQuery>& parser, const char16_t* method, double x,
                            double y, double maximum) {
  const double place[] = {x, y};
  // The first distance is a tenth larger than the second, which is the maximum that the caller
  // gave.
  const HRESULT hr = parser->ReverseGeocode(method, place, maximum * 1.1, maximum);
  const ComPtr<IQuery> query = parser.As<IQuery>();
  std::vector<Found> all;
  while (query->NextRecord() == S_OK) {
    Variant value, house;
    EXPECT_EQ(S_OK, query->GetValue(IQuery::kCandidate, value.Out()));
    const auto candidate = ObjectOf<ICandidate>(value);
    ComPtr<IGeometry> shape;
    EXPECT_EQ(S_OK, candidate->GetShape(shape.Out()));
    ObjectOf<IPropertySet>(value)->GetProperty(u"House", house.Out());
    // The entry is made before the point is looked at, so the number of entries is that of the
    // answers even if one of them has no point.
    all.push_back({ToText(house)});
    const ComPtr<IPoint> point = shape.As<IPoint>();
    if (!point) {
      ADD_FAILURE() << "no point";
    } else {
      EXPECT_EQ(S_OK, point->GetXY(&all.back().x, &all.back().y));
    }
  }
  // S_OK must come with at least one answer and S_FALSE with none. An unknown method gives E_FAIL
  // and therefore cannot be tested through this helper.
  EXPECT_EQ(hr, all.empty() ? S_FALSE : S_OK);
  return all;
}

TEST(ParserTest, FindsTheHouseNearestToAPlace) {
  const ComPtr<IParserQuery> parser = Town().OpenParser();
  const std::vector<Found> found = FindNear(parser, u"Address", -72.5895, 42.1001, 0.0009);
  ASSERT_EQ(found.size(), 1);
  EXPECT_EQ(found[0].house, u"118");
  EXPECT_NEAR(found[0].x, -72.589506, 1e-5);
  // The house stands a little to the north of its street, which lies at 42.1.
  EXPECT_NEAR(found[0].y, 42.100090, 1e-5);
  EXPECT_THAT(FindNear(parser, u"Address", -72.5, 42.2, 0.0009), IsEmpty());
  const double place[] = {-72.5895, 42.1001};
  // A name that the definition does not have is a failure, and not an empty answer.
  EXPECT_EQ(E_FAIL, parser->ReverseGeocode(u"Nothing", place, 1, 1));

  // The place of an earlier request ranks nothing any more.
  const auto rank = [&] {
    EXPECT_EQ(S_OK, parser->ReverseGeocode(u"Address", place, 0.001, 0.001));
    const ComPtr<IQuery> query = parser.As<IQuery>();
    Variant value;
    double number = 0;
    EXPECT_EQ(S_OK, query->NextRecord());
    EXPECT_EQ(S_OK, query->GetValue(IQuery::kCandidate, value.Out()));
    EXPECT_EQ(S_OK, ObjectOf<ICandidate>(value)->GetRank(&number));
    return number;
  };
  const double own = rank();
  const ComPtr<IPoint> earlier = MakePoint(-72.58, 42.1);
  // The area is left set on purpose. The rank of the house found by place has to be the same as
  // before, although this other place now belongs to the parser.
  ASSERT_EQ(S_OK, parser->SetSearchArea(nullptr, earlier.Get(), 0.01));
  EXPECT_THAT(Best(parser, u"120 N Main St"), SizeIs(1));
  EXPECT_EQ(rank(), own);
}

// What is computed from the range of a street is only where a house may stand.
TEST(ParserTest, PrefersHousesThatAreKnown) {
  std::vector<Street> streets{kStreets[0], kStreets[0]};
  streets[1].left_from = streets[1].left_to = 777;
  streets[1].right_from = streets[1].right_to = 0;
  // The line shrinks to a point, so 777 is a known house and not a number computed from a range.
  std::ranges::copy(std::initializer_list{-72.58942, 42.1001, -72.58942, 42.1001}, streets[1].line);
  StreetLocator town({}, false, 0, streets);
  const ComPtr<IParserQuery> parser = town.OpenParser();
  const auto find = [&](double x, double y) {
    const std::vector<Found> found = FindNear(parser, u"Address", x, y, 0.0009);
    // If there is not exactly one answer, the count takes the place of the number, so a failure
    // tells how many there were.
    return found.size() == 1 ? found[0].house : Format("%u houses", found.size());
  };
  EXPECT_EQ(find(-72.5895, 42.1001), u"777");  // 7 m away, and 118 would stand 1 m away
  EXPECT_EQ(find(-72.5896, 42.1001), u"112");  // 15 m
  // 52 m away, and 46 m: it lies beyond those places that are looked at first.
  EXPECT_EQ(find(-72.589747, 42.1005), u"777");
}

// Also where no dictionary tells them apart.
TEST(ParserTest, FindsCrossingsOfStreetsThatDifferInTheirTypes) {
  // The two streets have the same name and meet in one point, (-72.581, 42.1). Only the type tells
  // them apart.
  constexpr Street kParks[] = {
      {u"PARK ST", u"", u"PARK", u"ST", 2, 48, 0, 0, {-72.580, 42.100, -72.581, 42.100}},
      {u"PARK AVE", u"", u"PARK", u"AVE", 2, 48, 0, 0, {-72.581, 42.100, -72.581, 42.102}}};
  // The first round leaves the definition as it is. The second one takes out the dictionary for
  // the type, so that the streets cannot be told apart through it.
  for (const char16_t* dictionary : {u"", u"<dictionary ref=\"Type2\"/>"}) {
    StreetLocator town([&](String* xml) { ReplaceAll(xml, dictionary, u""); }, false, 0, kParks);
    EXPECT_THAT(Best(town.OpenParser(), u"Park St & Park Ave"),
                ElementsAre(u"PARK ST & PARK AVE, Springfield"));
  }
}

// Of very many lines those come first that have the type, too; the others count where these cross nothing.
TEST(ParserTest, FindsCrossingsOfAFrequentName) {
  // Park Ave meets Elm St in (-72.58, 42.2). Oak St is far from both.
  std::vector<Street> streets = {
      {u"PARK AVE", u"", u"PARK", u"AVE", 2, 48, 0, 0, {-72.58, 42.1, -72.58, 42.2}},
      {u"ELM ST", u"", u"ELM", u"ST", 2, 48, 0, 0, {-72.58, 42.2, -72.57, 42.2}},
      {u"OAK ST", u"", u"OAK", u"ST", 2, 48, 0, 0, {-72, 43, -72, 43.1}}};
  for (int i = 0; i < 600; ++i) {
    // 600 pieces of Park St, joined end to end. The first one begins at (-72, 43), the south end
    // of Oak St.
    streets.push_back(
        {u"PARK ST", u"", u"PARK", u"ST", 2, 48, 0, 0, {-72 - 0.1 * i, 43, -72.1 - 0.1 * i, 43}});
  }
  StreetLocator town({}, false, 0, streets);
  const ComPtr<IParserQuery> parser = town.OpenParser();
  EXPECT_THAT(Best(parser, u"Park Ave & Elm St"), ElementsAre(u"PARK AVE & ELM ST, Springfield"));
  // Park Ave does not reach Oak St, but Park St does. The crossing is found with the wrong type,
  // and is therefore not perfect.
  EXPECT_THAT(Best(parser, u"Park Ave & Oak St"), ElementsAre(u"?PARK ST & OAK ST, Springfield"));
}

TEST(ParserTest, FindsCrossings) {
  const ComPtr<IParserQuery> parser = Town().OpenParser();
  // The names come in the order of the text, each as the index stores it.
  EXPECT_EQ(Best(parser, u"Elm St & N Main St, Springfield"),
            StringArray{u"ELM STREET & N MAIN ST, Springfield"});
  // One street without a record is enough for no answer, even if the other one exists.
  EXPECT_EQ(Best(parser, u"Main St & Oak St"), StringArray());
  const std::vector<Found> found = FindNear(parser, u"Intersection", -72.5885, 42.1001, 0.0009);
  ASSERT_EQ(found.size(), 1);
  EXPECT_NEAR(found[0].x, -72.588, 1e-5);
  EXPECT_NEAR(found[0].y, 42.1, 1e-5);
  // 0.0019 degrees west of the crossing, which is more than the maximum of 0.0009.
  EXPECT_THAT(FindNear(parser, u"Intersection", -72.5899, 42.1001, 0.0009), IsEmpty());
}

// Requests whose answers are no records: places that methods make, some of them from an address.
TEST(ParserTest, FindsPlacesThatMethodsMake) {
  StreetLocator town([](String* xml) {
    ReplaceAll(xml, u"</plugins>",
               uR"(
 <plugin name="move"><builtin>DirectedOffset</builtin></plugin>
 <plugin name="walk"><builtin>DistanceAlongStreet</builtin></plugin>
 <plugin name="place"><builtin>LatLongPlugin</builtin></plugin>
 <plugin name="grid"><builtin>CreatePointMGRS</builtin></plugin></plugins>)");
    // Words between symbols count as components, too. In "50 m east of ..." the number is _1, the
    // words are _2 and the address is _3. With coordinates the latitude is typed first, so the
    // method gets _2 as its x and _1 as its y.
    ReplaceAll(xml, u"<def name=\"OneLine\">",
               uR"(
 <def name="OneLine">
  <alt separator_list=" "><elt ref="Degrees"/><elt ref="Degrees"/><result tag="LatLong">
   <method ref="place"><parameter><component_value component="_2"/></parameter>
    <parameter><value/></parameter><parameter><component_value component="_1"/></parameter>
   </method></result></alt>
  <alt separator_list=" ">Grid<elt ref="Words"/><result tag="Grid">
   <method ref="grid"><init_properties>
    <prop name="GZDand100kmIDOption">1</prop><prop name="GZDDefaultValue">18T</prop>
    <prop name="HundredKmIDDefaultValue">XM</prop><prop name="WriteXYCoordFields">true</prop>
   </init_properties><parameter><component_value component="_2"/></parameter></method>
   </result></alt>
  <alt><elt ref="Digits" weight="0"/>m east of<elt ref="Address" weight="100"/>
   <result tag="Offset"><method ref="move">
    <parameter><component_value component="_1"/></parameter>
    <parameter><value type="int">9</value></parameter>
    <parameter><value type="float">90</value></parameter>
    <parameter><component_value component="_3"/></parameter></method></result></alt>
  <alt><elt ref="Digits" weight="0"/>m along<elt ref="Road" search_context="b"/>east from<elt
   ref="Address" weight="100"/><result tag="Along"><method ref="walk">
    <parameter><search_value ref="b" original_values="true"/></parameter>
    <parameter><component_value component="_1"/></parameter>
    <parameter><value>Meters</value></parameter>
    <parameter><value type="float">90</value></parameter>
    <parameter><component_value component="_5"/></parameter></method></result></alt>)");
    // Gives the grammar an address that can stand inside another form. Its result is made from
    // search "a", and the weights of its two parts add up to 100.
    ReplaceAll(xml, u"<section desc=\"Pieces\">",
               uR"(<section desc="Pieces">
 <def name="Degrees"><alt>`[-0-9.]+`</alt></def>
 <def name="Address"><alt ref="AddressParts" separator_list=",.;"/></def>
 <def name="AddressParts"><alt><elt ref="Numbered" weight="55"/><elt ref="Zone" weight="45"/>
  <result><search_value ref="a"/><format_ref ref="one"/></result>
  </alt></def>)");
  });
  const ComPtr<IParserQuery> parser = town.OpenParser();
  // The grid text lacks zone and square, which come from the default values: 18T, XM and the ten
  // digits. 50 m are about 0.0006 degrees of longitude here and 200 m about 0.0024, so the last
  // two places both lead back to house 150 at about -72.5890.
  const struct {
    const char16_t* text;
    const char* address;
    double x, y;
  } kCases[] = {
      {u"42.1001 -72.589", "-72.589000 42.100100", -72.589, 42.1001},
      {u"Grid 12345 67890", "18TXM1234567890", -73.640165, 42.155088},
      {u"50 m east of 150 N Main St, Springfield",
       "Offset 50.000000 Meters bearing 90 degrees from (150 N MAIN ST, Springfield, MA 01101)",
       -72.588376, 42.100087},
      {u"200 m along N Main St east from 150 N Main St", "****", -72.586558, 42.1},
  };
  for (const auto& each : kCases) {
    ASSERT_EQ(S_OK, parser->ParseText(each.text, VARIANT_TRUE, VARIANT_FALSE));
    const ComPtr<IQuery> query = parser.As<IQuery>();
    Variant found;
    ASSERT_EQ(S_OK, query->NextRecord()) << ToUtf8(each.text);
    ASSERT_EQ(S_OK, query->GetValue(IQuery::kCandidate, found.Out()));
    // Reads a property of the answer by its name. The lambda refers to the candidate of this
    // round, so it must not outlive it.
    const auto value = [&](const char16_t* name) {
      Variant read;
      EXPECT_EQ(S_OK, ObjectOf<IPropertySet>(found)->GetProperty(name, read.Out()));
      return read;
    };
    EXPECT_EQ(ToUtf8(ToText(value(u"Match_addr"))), each.address);
    EXPECT_NEAR(value(u"X").Get().dblVal, each.x, 1e-6) << ToUtf8(each.text);
    EXPECT_NEAR(value(u"Y").Get().dblVal, each.y, 5e-6) << ToUtf8(each.text);
  }
  // What is no coordinate may still be something else.
  EXPECT_THAT(Best(parser, u"120 200"), IsEmpty());
}

// Without a method the nearest lines count, each by its nearest point.
TEST(ParserTest, FindsTheNearestRecords) {
  StreetLocator town([](String* xml) {
    // Adds a method entry that names no plugin and has no outputs.
    ReplaceAll(xml, u"</reverse_geocoding>",
               u"<reverse_geocoding_method name=\"Nearest\"><outputs/></reverse_geocoding_method>"
               u"</reverse_geocoding>");
  });
  const ComPtr<IParserQuery> parser = town.OpenParser();
  // Both sides of the street from A to B, and not the one behind it.
  const std::vector<Found> found = FindNear(parser, u"Nearest", -72.589, 42.1003, 0.01);
  // One answer for each side of the same street, both with the same nearest point on its line.
  ASSERT_EQ(found.size(), 2);
  for (const Found& each : found) {
    EXPECT_NEAR(each.x, -72.589, 1e-5);
    EXPECT_NEAR(each.y, 42.1, 1e-5);
  }
  // The line is 0.0003 degrees away, which is beyond this maximum.
  EXPECT_THAT(FindNear(parser, u"Nearest", -72.589, 42.1003, 0.0002), IsEmpty());
}

// ---- Labels ------------------------------------------------------------------------------------

TEST(ParserTest, TellsTheLabelsOfAllRecords) {
  const ComPtr<IParserQuery> parser = Town().OpenParser();
  StringArray texts;
  const HRESULT hr = parser->BuildSuggestionData(
      VARIANT_TRUE, VARIANT_TRUE, u"usa", nullptr, u"Postal", VARIANT_FALSE,
      [&](const SRecordLabel& label) {
        texts.push_back(label.text);
        EXPECT_EQ(label.feature, 1101);
        EXPECT_EQ(label.house_number, 0);
        // The label does not hold the postal code as a text of its own but tells where it stands,
        // by its start and length within the label.
        EXPECT_EQ(label.text.substr(label.postal_code, label.postal_code_length), u"01101");
      });
  ASSERT_EQ(S_OK, hr);
  const String main = u"N MAIN ST, Springfield, MA 01101, usa";
  const String elm = u"ELM STREET, Springfield, MA 01101, usa";
  // One label for each record, equal ones included, in the order of the records. The country that
  // was passed in stands at the end.
  EXPECT_THAT(texts, ElementsAre(main, main, main, main, elm, elm));
}

// Where the house number stands in a label, and how it leaves it.
TEST(ParserTest, TakesTheHouseNumberOutOfLabels) {
  // The number leaves together with the separator in front of it, and the position tells where it
  // was. Behind "MAIN" that is 4. Between name and town it is 5, right after the comma of "MAIN,
  // Springfield". A format without a house number gives 0xFFFF.
  const struct {
    const char16_t* format;
    const char16_t* label;
    int32_t house;
  } kCases[] = {
      {u"<component_value component=\"House\"/><field_value ref=\"Name\" pre_separator=\" \"/>",
       u"MAIN", 0},
      {u"<field_value ref=\"Name\"/><component_value component=\"House\" pre_separator=\" \"/>",
       u"MAIN", 4},
      {u"<field_value ref=\"Name\"/><component_value component=\"House\" pre_separator=\", \"/>"
       u"<field_value ref=\"Town\" pre_separator=\", \"/>",
       u"MAIN, Springfield", 5},
      {u"<field_value ref=\"Name\"/>", u"MAIN", 0xFFFF},
  };
  for (const auto& each : kCases) {
    StreetLocator town([&](String* xml) {
      // The label is made with the format of this name, so it is added to those that the
      // definition has already.
      ReplaceAll(xml, u"</output_formats>",
                 u"<format_definition name=\"format_completer_label\">" + String(each.format) +
                     u"</format_definition></output_formats>");
    });
    ComPtr<IPropertySet> label;
    // Asks for a label of record 0. The parser is a temporary one, and the label must not depend
    // on it after this statement.
    ASSERT_EQ(S_OK, town.OpenParser()->BuildSuggestionLabels(VARIANT_TRUE, 0, VARIANT_FALSE,
                                                             label.Out()));
    Variant text, house;
    label->GetProperty(u"Suggestion_label", text.Out());
    label->GetProperty(u"HouseNumber position", house.Out());
    EXPECT_EQ(text, Variant(each.label)) << ToUtf8(each.format);
    EXPECT_EQ(house, Variant(each.house)) << ToUtf8(each.format);
  }
}

}  // namespace

}  // namespace Vrel
