// Keeps the best-ranked and the nearest members of a two-level relationship, while very many go by.
//
//   RankedIdCollector collector;
//   collector.ranks = &ranks;                                 // smaller is better
//   collector.proximity = &filter;
//   collector.ranked_count = collector.nearest_count = 100;
//   for (uint32_t key : keys) relationship->CollectRanked(key, &collector);
//   … collector.ranked, collector.nearest …
//
// Each list is cut once it has enough good members; those that tie with its last one stay. From
// then on worse ones are skipped.
#ifndef INDEX_STRUCTURES_RELATIONSHIP_RANKED_ID_COLLECTOR_H_
#define INDEX_STRUCTURES_RELATIONSHIP_RANKED_ID_COLLECTOR_H_

#include <cstdint>
#include <map>
#include <span>
#include <vector>

#include "index/structures/proximity/proximity_filter.h"

namespace Vrel {

struct RankedId {
  uint32_t id = 0;
  uint32_t rank = kNoId;
  double distance = kNoDistance;  // metres
};

struct RankedIdCollector {
  const std::vector<uint32_t>* ranks = nullptr;  // of each member; null: none has a rank
  const ProximityFilter* proximity = nullptr;    // null: nothing has a distance
  uint32_t ranked_count = 1;                     // how many are enough
  uint32_t nearest_count = 1;
  // Lists the first members in `ranked`, up to this number, without ranks and distances. 0: no.
  uint32_t unranked_count = 0;

  std::vector<RankedId> ranked;                       // as they came
  std::map<uint32_t, std::vector<RankedId>> nearest;  // by whole metres; kNoId: no distance
  uint32_t max_rank = kNoId;                          // what is above these is left out
  uint32_t max_distance = kNoId;

  // Members that all of the groups have. Throws for a member beyond the ranks.
  void Add(std::span<const uint32_t> groups, std::span<const uint32_t> members);
  bool IsFull() const { return unranked_count > 0 && ranked.size() >= unranked_count; }

 private:
  void CutRanked();
  void CutNearest();

  size_t better_ = 0;  // ranked ones below the maximum rank
  size_t nearer_ = 0;  // nearest ones below the maximum distance
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_RELATIONSHIP_RANKED_ID_COLLECTOR_H_
