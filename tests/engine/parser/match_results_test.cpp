#include "engine/parser/match_results.h"

#include <gmock/gmock.h>

namespace Vrel {

namespace {

using testing::ElementsAre;

// Matches as a dictionary hands them out.
struct Found {
  uint32_t length;
  std::vector<CGGSDHit> hits;
};
class TestMatches final : public ComObject<IMatchResult> {
 public:
  explicit TestMatches(std::vector<Found> found) : found_(std::move(found)) {}
  HRESULT Reset() override { return next_ = 0, S_OK; }
  HRESULT Next(IMatch** out) override {
    if (next_ == found_.size()) return S_FALSE;
    const auto& [length, hits] = found_[next_++];
    return MakeObject<PIMatch>(length, hits).CopyTo(out);
  }

 private:
  const std::vector<Found> found_;
  size_t next_ = 0;
};

std::vector<ComPtr<PIMatch>> known;  // by all tests

PIMatchResult Gather(std::vector<Found> found,
                     std::span<const SynonymMatcher::SegmentEnd> ends = {}) {
  PIMatchResult result;
  result.Add(MakeObject<TestMatches>(std::move(found)).Get(), ends);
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
  const PIMatchResult result = Gather({{2, {c, a, worse}}, {0, {b}}, {2, {b, exact}}});
  EXPECT_THAT(Lengths(result), ElementsAre(2, 0));
  IMatch* const match = result.matches()[0].keys;
  uint32_t length = 0;
  EXPECT_EQ(match->GetValue(&length), S_OK);
  EXPECT_EQ(length, 2);
  std::vector<uint32_t> keys;
  for (uint32_t key = 0; match->Next(&key) == S_OK;) keys.push_back(key);
  EXPECT_THAT(keys, ElementsAre(7, 9, 3, 1));
  CGGSDHit best;
  ASSERT_EQ(match->Reset(), S_OK);
  ASSERT_EQ(match->NextRecord(&best), S_OK);
  EXPECT_TRUE(best.exact);
}

TEST(PIMatchResult, HasOneMatchForTheSameKeys) {
  const auto gather = [](uint32_t length, double score) {
    return Gather({{length, {{.id = 1, .score = score}}}}).matches()[0].keys;
  };
  IMatch* const match = gather(4, 1);
  EXPECT_EQ(gather(4, 1), match);
  EXPECT_NE(gather(5, 1), match);
  EXPECT_NE(gather(4, 0.9), match);
}

TEST(PIMatchResult, HasOneMatchForTheKeysThatAnotherLacks) {
  const auto get = [](std::vector<CGGSDHit> hits) {
    return PIMatch::Get(4, std::move(hits), &known);
  };
  const CGGSDHit exact = {.id = 1, .exact = true, .score = 1},
                 found_again = {.id = 1, .score = 0.9}, other = {.id = 2, .score = 0.9};
  EXPECT_EQ(get({found_again, other})->Without(*get({exact}), &known), get({other}));
  EXPECT_FALSE(get({found_again})->Without(*get({exact, other}), &known));
}

// "Main St Ulm" may be written "Main Street Ulm": there the key "Main Street" has 11 units.
TEST(PIMatchResult, CountsWhatStandsInTheText) {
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
