/*
 * Checks how found dictionary keys are merged into matches, one per length and longest first, and
 * how equal matches become one object. Add collects, Finish sorts and looks the matches up in
 * KnownMatches, so equality of matches can be tested by pointer, even after the result that gave
 * them is gone.
 */
#include "engine/parser/match_results.h"

#include <gmock/gmock.h>

namespace Vrel {

namespace {

using testing::ElementsAre;

KnownMatches known;  // by all tests

PIMatchResult Gather(std::vector<DictionaryMatch> found,
                     std::span<const SynonymMatcher::SegmentEnd> ends = {}) {
  PIMatchResult result;
  result.Add(std::move(found), ends);
  result.Finish(&known);
  return result;
}

std::vector<uint32_t> Lengths(const PIMatchResult& result) {
  std::vector<uint32_t> lengths;
  for (const IndexMatch& match : result.matches()) lengths.push_back(match.length);
  return lengths;
}

TEST(PIMatchResult, HasEachKeyOnceBestFirst) {
  const CGGSDHit exact = {.id = 7, .exact = true, .score = 0.5}, worse = {.id = 7, .score = 0.9};
  const CGGSDHit a = {.id = 9, .score = 0.6}, b = {.id = 3, .score = 0.6}, c = {.id = 1};
  // Key 7 is found twice, and the exact hit wins despite its lower score, 0.5 against 0.9. At the
  // equal score 0.6, a stays before b, the order in which they were added.
  const PIMatchResult result = Gather({{2, {c, a, worse}}, {0, {b}}, {2, {b, exact}}});
  EXPECT_THAT(Lengths(result), ElementsAre(2, 0));
  EXPECT_THAT(result.matches()[0].keys->keys, ElementsAre(exact, a, b, c));
}

TEST(PIMatchResult, HasOneMatchForTheSameKeys) {
  const auto gather = [](uint32_t length, double score) {
    return Gather({{length, {{.id = 1, .score = score}}}}).matches()[0].keys;
  };
  const DictionaryMatch* const match = gather(4, 1);
  EXPECT_EQ(gather(4, 1), match);
  EXPECT_NE(gather(5, 1), match);
  EXPECT_NE(gather(4, 0.9), match);
}

TEST(PIMatchResult, HasOneMatchForTheKeysThatAnotherLacks) {
  const CGGSDHit exact = {.id = 1, .exact = true, .score = 1},
                 found_again = {.id = 1, .score = 0.9}, other = {.id = 2, .score = 0.9};
  // Keys are removed by id, whatever their score or exactness; if none is left, there is no match.
  EXPECT_EQ(GetMatchWithout({4, {found_again, other}}, {4, {exact}}, &known),
            GetMatch({4, {other}}, &known));
  EXPECT_FALSE(GetMatchWithout({4, {found_again}}, {4, {exact, other}}, &known));
}

// "Main St Ulm" may be written "Main Street Ulm": there the key "Main Street" has 11 units.
TEST(PIMatchResult, CountsWhatStandsInTheText) {
  // Each pair is an end in the text, then in the variant. Unit 13 lies 2 past the end at 11, which
  // is 7 in the text, hence 9; 16 is beyond the last end and is dropped.
  const SynonymMatcher::SegmentEnd ends[] = {{4, 4}, {7, 11}, {11, 15}};
  const struct {
    uint32_t in_variant;
    std::vector<uint32_t> in_text;
  } cases[] = {{0, {0}}, {4, {4}}, {3, {3}}, {11, {7}}, {15, {11}}, {13, {9}}, {16, {}}};
  for (const auto& [in_variant, in_text] : cases) {
    EXPECT_EQ(Lengths(Gather({{in_variant, {{.id = 1}}}}, ends)), in_text) << in_variant;
  }
}

}  // namespace

}  // namespace Vrel
