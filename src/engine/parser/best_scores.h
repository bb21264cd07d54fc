// What an answer must score to be among the best so many, for requests that want no more of them.
//
//   BestScores best;
//   best.Begin(50);
//   best.Add(*candidate);
//   if (score <= best.least()) …                   // 50 others come before it
//
// Answers at different places are different ones, so no address is written to tell them apart.
// Several at one place, such as flats, count once.
#ifndef ENGINE_PARSER_BEST_SCORES_H_
#define ENGINE_PARSER_BEST_SCORES_H_

#include <algorithm>
#include <cmath>
#include <functional>
#include <set>
#include <utility>
#include <vector>

#include "engine/parser/parser_result_array.h"
#include "engine/plugins/candidate.h"

namespace Vrel {

class BestScores {
 public:
  void Begin(size_t most) {
    most_ = most;
    places_.clear();
    scores_.clear();
  }
  // Throws a StatusError when the shape cannot be read.
  void Add(Candidate& candidate) {
    if (most_ == 0 || candidate.score <= least()) return;
    const auto point = LE::ShapeOf(candidate).As<IPoint>();
    double x = 0, y = 0;
    if (!point || Failed(point->GetXY(&x, &y)) || !std::isfinite(x) || !std::isfinite(y)) return;
    if (!places_.emplace(x, y).second) return;
    if (scores_.size() == most_) {
      std::ranges::pop_heap(scores_, std::greater());
      scores_.pop_back();
    }
    scores_.push_back(candidate.score);
    std::ranges::push_heap(scores_, std::greater());
  }
  // kNoScore as long as there are fewer.
  double least() const {
    return scores_.size() < most_ ? LE::ParserResultArray::kNoScore : scores_.front();
  }

 private:
  size_t most_ = 0;
  std::set<std::pair<double, double>> places_;
  std::vector<double> scores_;  // a heap, the lowest one first
};

}  // namespace Vrel

#endif  // ENGINE_PARSER_BEST_SCORES_H_
