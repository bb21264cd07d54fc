// Merges sorted sequences, each with its next record, its head, at hand.
//
//   MergeSorted(runs, std::less<>(), [&](Run& run) {   // a < b: the head of a goes before that of b
//     … take the head of the run …
//     return run.Next();                               // false at its end
//   });
//
// Each inner node of a tree over the sequences keeps the loser of its match, so a new head plays
// only against the losers on its way to the root: log2(count) comparisons a record.
#ifndef STORAGE_SORT_MERGE_SORTED_H_
#define STORAGE_SORT_MERGE_SORTED_H_

#include <cstdint>
#include <utility>
#include <vector>

namespace Vrel {

// Calls take(source) for each record, in their order. None of the sources is at its end; they are gone
// afterwards.
template <class Source, class Less, class Take>
void MergeSorted(std::vector<Source>& sources, Less less, Take take) {
  // The winner cannot be predicted: without a branch a merge takes a fifth less time.
  const auto play = [&](uint32_t& loser, uint32_t& winner) {
    const uint32_t changed = (loser ^ winner) & -uint32_t{less(sources[loser], sources[winner])};
    loser ^= changed;
    winner ^= changed;
  };
  while (!sources.empty()) {
    const uint32_t count = static_cast<uint32_t>(sources.size());
    // Of the nodes 1 to count - 1; the children of n are 2n and 2n + 1, and then come the sources.
    std::vector<uint32_t> losers(count), winners(2 * count);
    for (uint32_t i = 0; i < count; ++i) winners[count + i] = i;
    for (uint32_t node = count - 1; node > 0; --node) {
      winners[node] = winners[2 * node];
      losers[node] = winners[2 * node + 1];
      play(losers[node], winners[node]);
    }
    uint32_t first = winners[1];
    while (take(sources[first])) {
      for (uint32_t node = (first + count) / 2; node > 0; node /= 2) play(losers[node], first);
    }
    std::swap(sources[first], sources.back());
    sources.pop_back();
  }
}

}  // namespace Vrel

#endif  // STORAGE_SORT_MERGE_SORTED_H_
