/*
 * Covers how suggestions are rated and sorted. CalcIntegralScore turns fit, distance and rank into
 * one number, KeepBestRecords cuts a list down to its best by that number, and SuggestionOrder
 * lets country priorities decide between nearly equal records. The sorting tests build their
 * records with Record and compare only the texts of the result.
 */
#include "suggest/suggestion_record.h"

#include <gmock/gmock.h>

#include <algorithm>

#include "storage/container_fixture.h"
#include "suggest/priority_table.h"
#include "temp_folder.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

SuggestionRecord Record(const char16_t* text, float integral, const char16_t* label = u"") {
  SuggestionRecord record;
  record.text = text;
  record.search_label = label;
  record.integral_score = integral;
  return record;
}

StringArray Texts(const std::vector<SuggestionRecord>& records) {
  StringArray texts;
  for (const SuggestionRecord& record : records) texts.push_back(record.text);
  return texts;
}

TEST(SuggestionRecord, CountsFitDistanceAndRank) {
  // A full fit alone gives 0.8, a distance and a rank of zero together 0.2. Rank counts in
  // relation to the scale: at a scale of 100, rank 500 still gives 0.09 but 600 only 0.0407.
  const struct {
    float score, score_input;
    double distance;
    uint32_t rank, scale;
    float integral;
  } cases[] = {
      {1, 1, kNoDistance, kNoId, 1, 0.8f},
      {0, 0, 0, 0, 1, 0.2f},
      {0, 0, kNoDistance, 500, 100, 0.09f},
      {0, 0, kNoDistance, 600, 100, 0.0407f},
      {0, 0, 3e7, kNoId, 1, 0},
  };
  for (const auto& each : cases) {
    SuggestionRecord record;
    record.score = each.score;
    record.score_input = each.score_input;
    record.distance = each.distance;
    record.rank = each.rank;
    EXPECT_NEAR(CalcIntegralScore(record, each.scale), each.integral, 1e-4f);
  }
}

TEST(SuggestionRecord, BringsTheBestToTheFront) {
  std::vector<SuggestionRecord> records = {Record(u"c", 1), Record(u"d", 3), Record(u"a", 1),
                                           Record(u"b", 2)};
  // The records c and a tie at 1 and the text decides, so c is dropped although it came first.
  KeepBestRecords(3, &records);
  EXPECT_THAT(Texts(records), ElementsAre(u"d", u"b", u"a"));
  KeepBestRecords(0, &records);
  EXPECT_TRUE(records.empty());
}

TEST(SuggestionRecord, PrefersImportantCountriesAmongEquals) {
  TempFolder folder;
  WriteBytes(folder / u"countries.txt", "DEU 2\nFRA 5\n");
  CPriorityTable countries;
  ASSERT_TRUE(countries.Load(folder / u"countries.txt"));
  const auto sort = [&](std::vector<SuggestionRecord> records, const CPriorityTable* table) {
    std::stable_sort(records.begin(), records.end(), SuggestionOrder{table});
    return Texts(records);
  };
  const SuggestionRecord german = Record(u"A", 0.8005f, u"A DEU");
  const SuggestionRecord french = Record(u"B", 0.8f, u"B FRA");
  // Scores 0.0005 apart count as equal, so FRA with 5 goes before DEU with 2; scores 0.002 apart
  // do not. A stable sort leaves equals as they were given, so B can only come first through the
  // comparison.
  EXPECT_THAT(sort({german, french}, &countries), ElementsAre(u"B", u"A"));
  EXPECT_THAT(sort({german, french}, nullptr), ElementsAre(u"A", u"B"));
  EXPECT_THAT(sort({Record(u"A", 0.802f, u"A DEU"), french}, &countries), ElementsAre(u"A", u"B"));
  // A label that is nothing but the code does not bring its record forward.
  EXPECT_THAT(sort({german, Record(u"B", 0.8f, u"FRA")}, &countries), ElementsAre(u"A", u"B"));
  // A label that ends with something else: the country is that of its locator.
  SuggestionRecord other = Record(u"B", 0.8f, u"B FR");
  other.magic_key.source_name = u"FRA";
  EXPECT_THAT(sort({german, other}, &countries), ElementsAre(u"B", u"A"));
}

}  // namespace

}  // namespace Vrel
