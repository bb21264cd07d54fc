// What a house outside the range of a street is worth, by its distance from the nearer end.
//
//   Empirical     a quarter at most, less the farther it is relative to its number; 0 beside an
//                 end that is 0
//   Linear        from MaxOutOfRangeScore straight down to HouseDeltaScore at HouseDelta, and on
//                 to 0
//   Exponential   the same two points, and by the same factor again with every further HouseDelta
//
// An object serves one thread. Defaults: 1.0, 0.0 at 1000 for Linear; 1.0, 0.5 at 200 for Exponential.
#ifndef ENGINE_PLUGINS_HOUSE_DISTANCE_SCORING_H_
#define ENGINE_PLUGINS_HOUSE_DISTANCE_SCORING_H_

#include <cstddef>
#include <cstdint>
#include <vector>

namespace Vrel {

struct IPropertySet;

class HouseDistanceScoringMethod {
 public:
  // By "MatchHouseToRange:DistanceScoring:Method". Throws E_FAIL for an unknown one and for
  // parameters out of bounds; Empirical then counts.
  void ReadParameters(IPropertySet* set);

  double Score(double house, double end) const;
  // A faster Score for very many houses, which may differ in the last bits.
  double Estimate(int32_t house, int32_t end);

 private:
  enum Method { kEmpirical, kLinear, kExponential };
  Method method_ = kEmpirical;
  int32_t delta_ = 0;
  double delta_score_ = 0;
  double most_ = 0;
  // Exponential scores by distance, and the factor for each further kMostKnown numbers. They save
  // computing a power for each of the thousands of houses on a street.
  static constexpr int32_t kMostKnown = 1024;
  static constexpr size_t kMostShares = 64;
  std::vector<double> known_, shares_;
};

}  // namespace Vrel

#endif  // ENGINE_PLUGINS_HOUSE_DISTANCE_SCORING_H_
