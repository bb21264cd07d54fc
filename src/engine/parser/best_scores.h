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
#include <span>
#include <utility>
#include <vector>

#include "engine/parser/parse_scorer.h"
#include "engine/parser/parser_result_array.h"
#include "engine/plugins/candidate.h"
#include "module/values/ties.h"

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

// The same for requests that want the best answer alone: one elsewhere that fits as well tells that there is a tie,
// and others like it would tell no more. Most requests have one best place, whose shape is not read here.
class BestTie {
 public:
  static constexpr double kBetter = 1.5 * ParseScorer::kRounding;

  // With the fields that tell places apart.
  void Begin(std::span<const uint32_t> names) {
    names_ = names;
    best_ = other_ = nullptr;
  }
  // False for one that tells nothing, such as the line of a house that is known as a point. A neighbour lacks the
  // number that was asked: only those are tied with it that score the same.
  bool Add(const ComPtr<Candidate>& candidate, bool is_neighbour) {
    if (best_ && candidate->score <= best_->score) {
      if (candidate->score < least() || IsKnownBetter(*candidate)) return false;
      if (IsElsewhere(*candidate)) other_ = candidate;
      return true;
    }
    const ComPtr<Candidate> before = std::exchange(best_, candidate);
    is_neighbour_ = is_neighbour;
    if (before && IsElsewhere(*before)) {
      other_ = before;
    } else if (other_ && !IsElsewhere(*other_)) {
      other_ = nullptr;
    }
    return true;
  }
  // What scores less tells nothing.
  double least() const {
    const double better = other_ ? other_->score + kBetter : LE::ParserResultArray::kNoScore;
    return best_ && is_neighbour_ ? std::max(best_->score, better) : better;
  }

 private:
  // Whether the best one is a better answer of the same place.
  bool IsKnownBetter(const Candidate& other) const {
    const auto read = [&](const Candidate& candidate) {
      std::vector<uint32_t> keys(names_.size());
      Check(candidate.source_record->GetFieldKeys(names_.data(), static_cast<uint32_t>(keys.size()),
                                                  keys.data()));
      return keys;
    };
    return other.score < best_->score && read(other) == read(*best_);
  }
  bool IsElsewhere(Candidate& other) const {
    const double points = 100 * (best_->score - other.score);
    return points <= kTiePoints && !IsKnownBetter(other) &&
           MetersBetween(LE::ShapeOf(*best_).Get(), LE::ShapeOf(other).Get()) >
               OneHouseMeters(points);
  }

  std::span<const uint32_t> names_;
  ComPtr<Candidate> best_, other_;
  bool is_neighbour_ = false;
};

}  // namespace Vrel

#endif  // ENGINE_PARSER_BEST_SCORES_H_
