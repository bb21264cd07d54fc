// The order in which a search tries keys: combinations of one candidate of each condition, first
// those from the beginning of all lists.
//
//   KeyCombinations keys;
//   keys.Start(&conditions);
//   while (keys.Next(threshold, stopped)) Look up conditions[i].candidates[keys[i]] …
//
// Level 0 is the combination of all first candidates. Level n has those in which candidate n is the
// last one that takes part, and goes through the conditions whose list is so long: each holds
// candidate n, while those before it run up to n and those after it up to n - 1, the first
// condition fastest. So with three candidates each:
//
//   (0,0)   (1,0) (0,1) (1,1)   (2,0) (2,1) (0,2) (1,2) (2,2)
//
// Combinations with a low score are passed over, many at a time where some of their keys decide it.
#ifndef INDEX_SEARCH_KEY_COMBINATIONS_H_
#define INDEX_SEARCH_KEY_COMBINATIONS_H_

#include <cstdint>
#include <vector>

#include "interfaces/index/structures/gg_search_result.h"

namespace Vrel {

struct KeyCandidate {
  uint32_t id = 0;  // of the key in the field's dictionary
  double score = 0.0;
};

// The keys that one field of a request may have.
struct SearchCondition {
  uint32_t field = 0;
  std::vector<KeyCandidate> candidates;
  double weight = 0.0;  // factor of the candidates' scores
};

class KeyCombinations {
 public:
  // The conditions must not change until the next Start. With `only`, a position among them, the
  // candidates of this one are tried, each with the first ones of all others.
  void Start(const std::vector<SearchCondition>* conditions, uint32_t only = kNoId);
  // After the weights of the conditions changed.
  void Weigh();

  // The next combination whose scores, weighted, add up to the threshold. False at the end, and
  // when `stopped`, which is asked for each one that is passed over, answers true.
  template <class Stopped>
  bool Next(double threshold, Stopped&& stopped) {
    for (size_t from = 0; Move(from);) {
      from = FindLowScore(threshold);
      if (from == kNone) return true;
      if (stopped()) return false;
    }
    return false;
  }

  // The candidate of a condition in the current combination; 0 before the first one, beyond the
  // candidates at the end.
  uint32_t operator[](size_t condition) const { return places_[condition].candidate; }
  bool HasStarted() const { return started_; }
  bool HasEnded() const { return ended_; }
  void End();

 private:
  static constexpr size_t kNone = SIZE_MAX;
  // Sums of the same scores differ in their last bits, by the order of adding them up.
  static constexpr double kRounding = 1e-9;

  struct Place {
    uint32_t candidate = 0;
    uint32_t count = 0;  // of candidates that are tried
    double best = 0;     // the highest weighted score among them
  };

  // To the next combination that differs from position `from` on.
  bool Move(size_t from);
  bool MoveLeader();
  double GetScore(size_t condition) const;
  // The first position from which on the scores are too low, whatever stands before it; the number
  // of conditions when the leader alone decides it, kNone for a combination that is good enough.
  size_t FindLowScore(double threshold) const;

  const std::vector<SearchCondition>* conditions_ = nullptr;
  std::vector<Place> places_;
  uint32_t longest_ = 0;  // list of candidates
  bool started_ = false;
  bool ended_ = false;
  uint32_t level_ = 0;
  size_t leader_ = 0;  // the condition that holds candidate level_; at level 0 beyond the last one
};

}  // namespace Vrel

#endif  // INDEX_SEARCH_KEY_COMBINATIONS_H_
