// Finds, again and again, which of several sorted sequences has the next record of a merge.
//
//   Tournament tournament(count, less);        // less(a, b): the head of a goes before that of b
//   for (;;) {
//     … take the head of sequence tournament.First() …
//     tournament.Replay();                     // with the next head of that sequence
//   }
//
// Each inner node of a tree over the sequences keeps the loser of its match, so a new head plays
// only against the losers on its way to the root: log2(count) comparisons a record.
#ifndef STORAGE_SORT_TOURNAMENT_H_
#define STORAGE_SORT_TOURNAMENT_H_

#include <cstdint>
#include <utility>
#include <vector>

namespace Vrel {

template <class Less>
class Tournament {
 public:
  // At least one sequence, none of them at its end.
  Tournament(uint32_t count, Less less) : less_(std::move(less)), count_(count), losers_(count) {
    std::vector<uint32_t> winners(2 * count);
    for (uint32_t i = 0; i < count; ++i) winners[count + i] = i;
    for (uint32_t node = count - 1; node > 0; --node) {
      winners[node] = winners[2 * node];
      losers_[node] = winners[2 * node + 1];
      Play(losers_[node], winners[node]);
    }
    first_ = winners[1];
  }

  uint32_t First() const { return first_; }
  void Replay() {
    for (uint32_t node = (first_ + count_) / 2; node > 0; node /= 2) Play(losers_[node], first_);
  }

 private:
  void Play(uint32_t& loser, uint32_t& winner) const {
    // The winner cannot be predicted: without a branch a merge takes a fifth less time.
    const uint32_t changed = (loser ^ winner) & -uint32_t{less_(loser, winner)};
    loser ^= changed;
    winner ^= changed;
  }

  Less less_;
  uint32_t count_;
  uint32_t first_;
  std::vector<uint32_t> losers_;  // of the nodes 1 to count - 1; the children of n are 2n, 2n + 1
};

}  // namespace Vrel

#endif  // STORAGE_SORT_TOURNAMENT_H_
