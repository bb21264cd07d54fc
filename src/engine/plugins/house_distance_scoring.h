// What a house outside the range of a street is worth, by its distance from the nearer end.
//
//   Empirical     a quarter at most, less the farther it is relative to its number; 0 beside an
//                 end that is 0
//   Linear        from MaxOutOfRangeScore straight down to HouseDeltaScore at HouseDelta, and on
//                 to 0
//   Exponential   the same two points, and by the same factor again with every further HouseDelta
//
// Linear and Exponential may also speak against a street: FarPenalty is taken off for far numbers,
// half of it at a distance of FarDelta. So the score may be below 0. With a penalty, Exponential is half
// as much at twice the distance below a thousandth, so that the nearest house scores most however far
// it is. Without one, far houses are worth the same, and the answer is a tie.
//
// An object serves one thread. Defaults: 1.0, 0.0 at 1000 for Linear; 1.0, 0.5 at 200 for Exponential;
// no penalty.
#ifndef ENGINE_PLUGINS_HOUSE_DISTANCE_SCORING_H_
#define ENGINE_PLUGINS_HOUSE_DISTANCE_SCORING_H_

#include <cstddef>
#include <cstdint>
#include <limits>
#include <span>
#include <vector>

namespace Vrel {

struct IPropertySet;

class HouseDistanceScoringMethod {
 public:
  // By "MatchHouseToRange:DistanceScoring:Method". Throws E_FAIL for an unknown one and for
  // parameters out of bounds; Empirical then counts.
  void ReadParameters(IPropertySet* set);

  // A house across the street is worth half.
  double Score(double house, double end, bool is_across = false) const;
  // Whether half of the penalty or more was taken off.
  bool IsFar(double score) const { return far_penalty_ > 0 && score < -far_penalty_ / 2; }
  // The same by distance, for those that are known: without computing a power for each of the thousands of houses on
  // streets of one name.
  std::span<const double> LearnScores();

 private:
  double ScoreNear(double house, double end, bool is_across) const;
  double ScoreSameSide(double house, double end) const;

  enum Method { kEmpirical, kLinear, kExponential };
  Method method_ = kEmpirical;
  int32_t delta_ = 0;
  double delta_score_ = 0;
  double most_ = 0;
  int32_t far_delta_ = 0;
  double far_penalty_ = 0;
  // Where Exponential with a penalty has fallen to a thousandth, and the distance at which it halves.
  double far_ = std::numeric_limits<double>::infinity(), half_ = 0;
  static constexpr int32_t kMostKnown = 8192;
  std::vector<double> known_;  // of Exponential, by distance: odd ones lie across the street
};

}  // namespace Vrel

#endif  // ENGINE_PLUGINS_HOUSE_DISTANCE_SCORING_H_
