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
#include "module/values/units.h"

namespace Vrel {

class BestScores {
 public:
  void Begin(size_t most) {
    most_ = most;
    Clear();
  }
  void Clear() {
    places_.clear();
    scores_.clear();
  }
  // Throws a StatusError when the shape cannot be read.
  void Add(Candidate& candidate) { Add(candidate, candidate.score); }
  void Add(Candidate& candidate, double score) {
    if (most_ == 0 || score <= least()) return;
    const auto point = LE::ShapeOf(candidate).As<IPoint>();
    double x = 0, y = 0;
    if (!point || Failed(point->GetXY(&x, &y)) || !std::isfinite(x) || !std::isfinite(y)) return;
    if (!places_.emplace(x, y).second) return;
    if (scores_.size() == most_) {
      std::ranges::pop_heap(scores_, std::greater());
      scores_.pop_back();
    }
    scores_.push_back(score);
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

// The same for requests that want the best answer alone: a second place as good as the first tells that
// there is a tie, and a third one would tell no more. Most requests have one best place, whose shape is
// not read here.
class BestTie {
 public:
  void Begin() {
    best_.Reset();
    is_tied_ = false;
  }
  void Add(const ComPtr<Candidate>& candidate) {
    if (!best_ || candidate->score > best_->score) {
      best_ = candidate;
      is_tied_ = false;
    } else if (!is_tied_ && candidate->score == best_->score) {
      is_tied_ =
          MetersBetween(LE::ShapeOf(*best_).Get(), LE::ShapeOf(*candidate).Get()) > kOneHouseMeters;
    }
  }
  double least() const { return is_tied_ ? best_->score : LE::ParserResultArray::kNoScore; }

 private:
  ComPtr<Candidate> best_;
  bool is_tied_ = false;
};

}  // namespace Vrel

#endif  // ENGINE_PARSER_BEST_SCORES_H_
