#include "index/structures/relationship/ranked_id_collector.h"

#include <algorithm>

namespace Vrel {

void RankedIdCollector::Add(std::span<const uint32_t> groups, std::span<const uint32_t> members) {
  if (unranked_count > 0) {
    for (uint32_t member : members) {
      if (IsFull()) return;
      ranked.push_back({member});
    }
    return;
  }
  double distance = kNoDistance;
  for (uint32_t group : groups) {
    double here = kNoDistance;
    if (proximity && proximity->DistanceToRecord(group, &here)) distance = std::min(distance, here);
  }
  const uint32_t metres = distance == kNoDistance ? kNoId : static_cast<uint32_t>(distance);
  std::vector<RankedId>* near = metres <= max_distance ? &nearest[metres] : nullptr;
  for (uint32_t member : members) {
    RankedId item{member, kNoId, distance};
    if (ranks) {
      if (member >= ranks->size()) throw CNotSupportedException();
      item.rank = (*ranks)[member];
    }
    if (near) near->push_back(item);
    if (item.rank != kNoId && item.rank <= max_rank) {
      ranked.push_back(item);
      better_ += item.rank < max_rank;
    }
  }
  if (metres < max_distance) nearer_ += members.size();
  CutRanked();
  CutNearest();
}

void RankedIdCollector::CutRanked() {
  const size_t enough = std::max(ranked_count, 1u);
  if (better_ < enough) return;
  std::vector<uint32_t> all;
  for (const RankedId& item : ranked) all.push_back(item.rank);
  const auto last = all.begin() + enough - 1;
  std::nth_element(all.begin(), last, all.end());
  max_rank = *last;
  std::erase_if(ranked, [this](const RankedId& item) { return item.rank > max_rank; });
  better_ = std::count_if(ranked.begin(), ranked.end(),
                          [this](const RankedId& item) { return item.rank < max_rank; });
}

void RankedIdCollector::CutNearest() {
  const size_t enough = std::max(nearest_count, 1u);
  if (nearer_ < enough) return;
  nearer_ = 0;
  auto last = nearest.begin();
  while (nearer_ + last->second.size() < enough) nearer_ += (last++)->second.size();
  max_distance = last->first;
  nearest.erase(std::next(last), nearest.end());
}

}  // namespace Vrel
