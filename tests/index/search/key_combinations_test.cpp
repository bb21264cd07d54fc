/*
 * Checks in which order KeyCombinations tries one candidate from each condition, and which
 * combinations it leaves out because their weighted scores add up to less than a threshold.
 * WalkOver starts a walk, calls Next until it returns false and copies the chosen positions after
 * each success. The expected lists therefore hold positions in the candidate lists, not keys.
 */
#include "index/search/key_combinations.h"

#include <gmock/gmock.h>

#include <limits>
#include <random>

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Combination = std::vector<uint32_t>;

// With weight 1 the total of a combination is the plain sum of its scores. The keys are all 0
// because only positions are compared.
std::vector<SearchCondition> Conditions(const std::vector<std::vector<double>>& scores) {
  std::vector<SearchCondition> conditions;
  for (const std::vector<double>& list : scores) {
    SearchCondition& condition = conditions.emplace_back();
    condition.weight = 1;
    for (double score : list) condition.candidates.push_back({0, score});
  }
  return conditions;
}

struct Walk {
  std::vector<Combination> combinations;
  uint32_t passed_over = 0;  // in how many steps
};

// The scores used here are not negative, so the default threshold of -1 lets every combination
// through.
Walk WalkOver(const std::vector<SearchCondition>& conditions, double threshold = -1,
              uint32_t only = kNoId) {
  Walk walk;
  KeyCombinations keys;
  keys.Start(&conditions, only);
  // The callback could stop the walk by returning true. This one counts its calls, and as the
  // count is at least 1 after the increment, it lets the walk go on.
  while (keys.Next(threshold, [&] { return ++walk.passed_over == 0; })) {
    Combination& combination = walk.combinations.emplace_back();
    for (size_t i = 0; i < conditions.size(); ++i) combination.push_back(keys[i]);
  }
  EXPECT_TRUE(keys.HasEnded());
  EXPECT_FALSE(keys.Next(threshold, [] { return false; }));
  return walk;
}

TEST(KeyCombinations, TryTheBeginningsOfAllListsFirst) {
  // All combinations of the first two candidates come before any with a third: position 2 appears
  // only after 1, 1.
  EXPECT_THAT(WalkOver(Conditions({{0, 0, 0}, {0, 0, 0}})).combinations,
              ElementsAre(Combination{0, 0}, Combination{1, 0}, Combination{0, 1},
                          Combination{1, 1}, Combination{2, 0}, Combination{2, 1},
                          Combination{0, 2}, Combination{1, 2}, Combination{2, 2}));
  EXPECT_THAT(WalkOver(Conditions({{0}, {0, 0}, {0, 0, 0}})).combinations,
              ElementsAre(Combination{0, 0, 0}, Combination{0, 1, 0}, Combination{0, 0, 1},
                          Combination{0, 1, 1}, Combination{0, 0, 2}, Combination{0, 1, 2}));
  // Only condition 1 moves, while the other stays at its first candidate.
  EXPECT_THAT(WalkOver(Conditions({{0, 0}, {0, 0, 0}}), -1, 1).combinations,
              ElementsAre(Combination{0, 0}, Combination{0, 1}, Combination{0, 2}));
  EXPECT_THAT(WalkOver(Conditions({{0, 0}, {}})).combinations, IsEmpty());
  EXPECT_THAT(WalkOver({}).combinations, IsEmpty());
}

TEST(KeyCombinations, PassOverThoseBelowTheThreshold) {
  // Without the 10 the best sum is 4 + 5 + 1 = 10, below 11. With it even 10 + 4 + 0 = 14 is
  // enough, so the other two lists are free.
  EXPECT_THAT(WalkOver(Conditions({{10, 4}, {5, 4}, {1, 0}}), 11).combinations,
              ElementsAre(Combination{0, 0, 0}, Combination{0, 1, 0}, Combination{0, 0, 1},
                          Combination{0, 1, 1}));
  // The sum of the weighted scores is 0.9999999999999999.
  std::vector<SearchCondition> conditions = Conditions({{1}, {1}, {1}, {1}, {1}, {1}});
  for (SearchCondition& condition : conditions) condition.weight = 1.0 / 6;
  // The comparison has to allow for rounding, or a full match would be lost.
  EXPECT_EQ(WalkOver(conditions, 1).combinations.size(), 1);

  std::mt19937 random(1);
  for (int round = 0; round < 300; ++round) {
    std::vector<std::vector<double>> scores(1 + random() % 4);
    double best = 0;
    for (std::vector<double>& list : scores) {
      list.resize(1 + random() % 5);
      for (double& score : list) score = random() % 100;
      best += *std::max_element(list.begin(), list.end());
    }
    const std::vector<SearchCondition> conditions = Conditions(scores);
    // From 0 to 1.1 times the best sum, so some rounds let everything through and others nothing,
    // unless the best sum is 0.
    const double threshold = best * (random() % 12) / 10;
    std::vector<Combination> expected;
    // A walk without a threshold, filtered by hand, gives the expected combinations and also their
    // order.
    for (const Combination& combination : WalkOver(conditions).combinations) {
      double sum = 0;
      for (size_t i = 0; i < scores.size(); ++i) sum += scores[i][combination[i]];
      if (sum >= threshold) expected.push_back(combination);
    }
    ASSERT_EQ(WalkOver(conditions, threshold).combinations, expected);
  }
}

TEST(KeyCombinations, PassOverManyAtOnce) {
  std::vector<double> falling;
  for (int i = 0; i < 1000; ++i) falling.push_back(1000 - i);
  // The best sum is 3000, so the positions may add up to 2 at most: 1 + 3 + 6 = 10 combinations
  // out of a billion. The limit on steps holds only if whole ranges are skipped.
  const Walk walk = WalkOver(Conditions({falling, falling, falling}), 2998);
  EXPECT_EQ(walk.combinations.size(), 10);
  EXPECT_LT(walk.passed_over, 10000);
}

TEST(KeyCombinations, GoOnWhereTheyWereStopped) {
  const std::vector<SearchCondition> conditions = Conditions({{3, 1, 2, 3}});
  KeyCombinations keys;
  keys.Start(&conditions);
  ASSERT_TRUE(keys.Next(3, [] { return true; }));
  // Stopped at the score 1, which is too low. False can mean stopped or finished, and HasEnded
  // tells which.
  EXPECT_FALSE(keys.Next(3, [] { return true; }));
  EXPECT_EQ(keys[0], 1);
  EXPECT_FALSE(keys.HasEnded());
  // Goes on behind position 1, passes over the score 2 and finds the last 3.
  ASSERT_TRUE(keys.Next(3, [] { return false; }));
  EXPECT_EQ(keys[0], 3);
}

}  // namespace

}  // namespace Vrel
