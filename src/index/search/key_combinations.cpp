/*
 * Walks through combinations of one candidate per condition and skips those whose weighted sum
 * cannot reach a threshold. Start sets how far each position may run, and Weigh stores its best
 * score. Next in the header then alternates Move, a counter that holds the leader fixed, with
 * FindLowScore, whose result tells Move which position to step. The conditions are only pointed
 * to, so they must outlive the walk.
 */
#include "index/search/key_combinations.h"

#include <algorithm>

namespace Vrel {

void KeyCombinations::Start(const std::vector<SearchCondition>* conditions, uint32_t only) {
  conditions_ = conditions;
  places_.assign(conditions->size(), {});
  longest_ = 0;
  for (size_t i = 0; i < places_.size(); ++i) {
    const auto count = static_cast<uint32_t>((*conditions)[i].candidates.size());
    places_[i].count = only == kNoId || only == i ? count : 1;
    longest_ = std::max(longest_, places_[i].count);
  }
  started_ = ended_ = false;
  level_ = 0;
  leader_ = places_.size();
  Weigh();
}

void KeyCombinations::Weigh() {
  for (size_t i = 0; i < places_.size(); ++i) {
    Place& place = places_[i];
    const SearchCondition& condition = (*conditions_)[i];
    // With `only`, an empty list still counts 1; this limit avoids reading past it, and its best
    // stays 0.
    const size_t count = std::min<size_t>(place.count, condition.candidates.size());
    place.best = 0;
    for (size_t j = 0; j < count; ++j) {
      const double score = condition.weight * condition.candidates[j].score;
      if (j == 0 || score > place.best) place.best = score;
    }
  }
}

void KeyCombinations::End() {
  started_ = ended_ = true;
  for (Place& place : places_) place.candidate = place.count;
}

bool KeyCombinations::Move(size_t from) {
  if (ended_) return false;
  if (!started_) {
    started_ = true;
    const bool is_empty = std::any_of(places_.begin(), places_.end(),
                                      [](const Place& place) { return place.count == 0; });
    if (is_empty || places_.empty()) End();
    return !ended_;
  }
  for (size_t i = 0; i < places_.size(); ++i) {
    if (i == leader_) continue;
    Place& place = places_[i];
    // Positions after the leader stop below level_, so no combination comes twice: at level 2 with
    // leader 1, (2,2,0) is met but (0,2,2) waits for leader 2.
    const uint32_t end = std::min(place.count, i < leader_ ? level_ + 1 : level_);
    if (i >= from && ++place.candidate < end) return true;
    place.candidate = 0;
  }
  return MoveLeader();
}

bool KeyCombinations::MoveLeader() {
  if (leader_ < places_.size()) places_[leader_++].candidate = 0;
  for (;; ++level_, leader_ = 0) {
    while (leader_ < places_.size() && places_[leader_].count <= level_) ++leader_;
    if (leader_ < places_.size()) break;
    if (level_ + 1 >= longest_) {
      End();
      return false;
    }
  }
  places_[leader_].candidate = level_;
  return true;
}

double KeyCombinations::GetScore(size_t condition) const {
  const SearchCondition& all = (*conditions_)[condition];
  const uint32_t candidate = places_[condition].candidate;
  return candidate < all.candidates.size() ? all.weight * all.candidates[candidate].score : 0;
}

size_t KeyCombinations::FindLowScore(double threshold) const {
  double most = kRounding;  // that the combinations from here on can reach
  for (size_t i = 0; i < places_.size(); ++i) most += i == leader_ ? GetScore(i) : places_[i].best;
  if (most < threshold) return places_.size();
  for (size_t i = places_.size(); i-- > 0;) {
    if (i == leader_) continue;
    // Swaps the best score for the current one, last position first. Once the sum is too low, no
    // change before i can help, so Move may reset those positions and step i.
    most += GetScore(i) - places_[i].best;
    if (most < threshold) return i;
  }
  return kNone;
}

}  // namespace Vrel
