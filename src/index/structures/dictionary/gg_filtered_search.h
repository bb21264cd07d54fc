// Chooses the best completions of a text, also near a place, in a country or of a category. The
// walk through the word tree gives them as ranges of word ids, which are never listed as a whole.
//
//   CGGFilteredSearch search(max_count);
//   search.proximity = filter;                             // all conditions may be left out
//   search.ranks = ranks;
//   search.Collect(ranges, by_rank);
//   std::vector<CGGSDHit> hits = search.Finish();          // best first
//
// The best hits are those with the lowest rank, then the nearest ones, then those that came first:
// the ranges with the fewest errors lead.
#ifndef INDEX_STRUCTURES_DICTIONARY_GG_FILTERED_SEARCH_H_
#define INDEX_STRUCTURES_DICTIONARY_GG_FILTERED_SEARCH_H_

#include <cstdint>
#include <vector>

#include "index/structures/proximity/proximity_filter.h"
#include "storage/streams/stream_array.h"

namespace Vrel {

// Words that begin with the text, or nearly so.
struct CGGWordRange {
  uint32_t first;  // ids
  uint32_t last;
  uint32_t errors;
  double score;
};

class CGGFilteredSearch {
 public:
  explicit CGGFilteredSearch(uint32_t max_count) : max_count_(max_count) {}

  ProximityFilter* proximity = nullptr;
  RecordIdFilter* ids = nullptr;
  CategoryFilter categories{nullptr, nullptr};
  const StreamArray<uint32_t>* ranks = nullptr;  // of all words

  // Looks at the words one by one: with `by_rank` at all of them, to find the best-ranked ones,
  // else only at the first ones of each range.
  void Collect(const std::vector<CGGWordRange>& ranges, bool by_rank);
  // Looks only at the words of the cells around the filter's location.
  void CollectNear(const std::vector<CGGWordRange>& ranges);

  std::vector<CGGSDHit> Finish();

 private:
  static constexpr uint32_t kMostNearWords = 5000;  // of a range, to choose the nearest ones from

  struct Candidate {
    CGGSDHit hit;
    uint64_t place;  // in the order in which hits were added
  };
  static bool IsBetter(const Candidate& a, const Candidate& b);

  uint32_t GetRank(uint32_t word) const { return ranks ? (*ranks)[word] : kNoId; }
  bool Accepts(uint32_t word, double* distance);
  // Can a hit still be among the best ones?
  bool Takes(uint32_t rank, double distance) const;
  void Add(const CGGWordRange& range, uint32_t word, uint32_t rank, double distance);

  const uint32_t max_count_;
  std::vector<Candidate> best_;  // once there are enough, a heap with the worst one on top
  uint64_t count_ = 0;           // hits passed to Add
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_DICTIONARY_GG_FILTERED_SEARCH_H_
