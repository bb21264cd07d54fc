/*
 * Keeps the best max_count_ words out of ranges that may be far longer. Collect and CollectNear
 * pass words to Add, which drops those that Takes refuses and otherwise displaces the worst hit.
 * As the worst kept hit only gets better, a refusal holds for the rest of the search. Finish sorts
 * what is left and hands it over.
 */
#include "index/structures/dictionary/gg_filtered_search.h"

#include <algorithm>
#include <tuple>

namespace Vrel {

// ---- The best hits -----------------------------------------------------------------------------

bool CGGFilteredSearch::IsBetter(const Candidate& a, const Candidate& b) {
  // The place settles ties, so the order is total and an unstable sort gives the same result each
  // time.
  return std::tie(a.hit.rank, a.hit.distance, a.place) <
         std::tie(b.hit.rank, b.hit.distance, b.place);
}

bool CGGFilteredSearch::Takes(uint32_t rank, double distance) const {
  if (best_.size() < max_count_) return true;
  // Without this, front() would be called on an empty vector.
  if (max_count_ == 0) return false;
  const CGGSDHit& worst = best_.front().hit;
  return rank < worst.rank || (rank == worst.rank && distance < worst.distance);
}

void CGGFilteredSearch::Add(const CGGWordRange& range, uint32_t word, uint32_t rank,
                            double distance) {
  const uint64_t place = count_++;
  if (!Takes(rank, distance)) return;
  const bool was_full = best_.size() == max_count_;
  if (was_full) {
    std::pop_heap(best_.begin(), best_.end(), IsBetter);
    best_.pop_back();
  }
  // Takes has compared rank and distance only: a later equal hit never displaces an earlier one.
  best_.push_back({{word, range.errors == 0, range.score, rank, distance}, place});
  if (was_full) {
    std::push_heap(best_.begin(), best_.end(), IsBetter);
  } else if (best_.size() == max_count_) {
    // Until it is full, best_ stays in order of arrival; the heap is built once, when the last
    // free place is taken.
    std::make_heap(best_.begin(), best_.end(), IsBetter);
  }
}

std::vector<CGGSDHit> CGGFilteredSearch::Finish() {
  if (!std::is_sorted(best_.begin(), best_.end(), IsBetter)) {
    std::sort(best_.begin(), best_.end(), IsBetter);
  }
  std::vector<CGGSDHit> hits;
  hits.reserve(best_.size());
  for (const Candidate& candidate : best_) hits.push_back(candidate.hit);
  best_.clear();
  return hits;
}

// ---- Where they come from ----------------------------------------------------------------------

bool CGGFilteredSearch::Accepts(uint32_t word, double* distance) {
  *distance = kNoDistance;
  if (ids && ids->IsActive() && !ids->Accepts(word)) return false;
  if (categories.IsActive() && !categories.Accepts(word)) return false;
  // A filter with an extent decides about the word; one without only supplies the distance to sort
  // by.
  if (proximity && proximity->GetExtent()) return proximity->FilterRecords(word, distance);
  if (proximity) proximity->MinDistanceOfRecords(word, distance);
  return true;
}

void CGGFilteredSearch::Collect(const std::vector<CGGWordRange>& ranges, bool by_rank) {
  const double least_distance = proximity ? 0.0 : kNoDistance;
  for (const CGGWordRange& range : ranges) {
    // Asks with the best rank and distance that a word could have. If even that is refused, no
    // later range can add anything.
    if (!Takes(ranks ? 0 : kNoId, least_distance)) return;
    uint32_t wanted = by_rank ? kNoId : proximity ? kMostNearWords : max_count_;
    // In 64 bits, since a 32-bit id could never pass a last of 2^32 - 1.
    for (uint64_t id = range.first; id <= range.last && wanted > 0; ++id) {
      const uint32_t word = static_cast<uint32_t>(id);
      const uint32_t rank = GetRank(word);
      double distance;
      // The rank is tested first, which spares hopeless words the filters. Rejected words do not
      // use up `wanted`.
      if ((by_rank && !Takes(rank, least_distance)) || !Accepts(word, &distance)) continue;
      Add(range, word, rank, distance);
      --wanted;
    }
  }
}

void CGGFilteredSearch::CollectNear(const std::vector<CGGWordRange>& ranges) {
  std::vector<NearbyWord> words;
  for (const CGGWordRange& range : ranges) {
    // Needs proximity to be set. False ends the search for all remaining ranges; hits added so far
    // stay.
    if (!proximity->CollectNearbyIds(range.first, range.last, categories, &words)) return;
    for (const NearbyWord& word : words) Add(range, word.id, GetRank(word.id), word.distance);
  }
}

}  // namespace Vrel
