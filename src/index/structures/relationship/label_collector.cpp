#include "index/structures/relationship/label_collector.h"

#include <algorithm>
#include <utility>

namespace Vrel {

namespace {
constexpr uint32_t kMostGroups = 10000;
}  // namespace

void LabelCollector::CollectList(L2List list, std::vector<LabelHit>* hits) const {
  hits->clear();
  std::vector<uint32_t> members;
  if (list.HasCommonMember()) {
    list.AppendMembers(0, &members);
    AddLabel(members[0], hits);
  } else if (proximity) {
    for (uint32_t group : FindNearestGroups(list)) {
      if (hits->size() >= most_labels) return;
      members.clear();
      list.AppendMembers(group, &members);
      for (uint32_t member : members) AddLabel(member, hits);
    }
  } else {
    for (uint32_t group = 0; group < std::min(list.GetCount(), kMostGroups); ++group) {
      members.clear();
      list.AppendMembers(group, &members);
      for (uint32_t member : members) {
        if (hits->size() >= most_labels) return;
        AddLabel(member, hits);
      }
    }
  }
}

std::vector<uint32_t> LabelCollector::FindNearestGroups(const L2List& list) const {
  const size_t enough = terms.empty() ? std::max(most_labels, 1u) : kMostGroups;
  double farthest = 1e6;  // metres
  std::vector<std::pair<double, uint32_t>> groups;
  for (uint32_t i = 0; i < list.GetCount(); ++i) {
    double distance = 0;
    if (!proximity->DistanceToRecord(list.GetGroup(i), &distance) || distance > farthest) continue;
    groups.emplace_back(distance, i);
    if (groups.size() % enough == 0) {
      std::sort(groups.begin(), groups.end());
      groups.resize(enough);
      farthest = groups.back().first;
    }
  }
  std::sort(groups.begin(), groups.end());
  if (groups.size() > kMostGroups) groups.resize(kMostGroups);
  std::vector<uint32_t> indexes;
  for (const auto& [distance, index] : groups) indexes.push_back(index);
  return indexes;
}

void LabelCollector::AddLabel(uint32_t id, std::vector<LabelHit>* hits) const {
  constexpr size_t kShortTerm = 3;
  LabelHit hit{id, {}};
  if (!labels || !labels->GetLabelText(id, &hit.label)) return;
  if (!terms.empty()) {
    String text = hit.label;
    if (normalize) normalize(&text);
    const bool is_beginning = terms.size() == 1 && terms[0].size() < kShortTerm;
    const bool is_wanted =
        is_beginning ? text.starts_with(terms[0]) : text.find(terms[0]) != String::npos;
    if (!is_wanted) return;
  }
  hits->push_back(std::move(hit));
}

}  // namespace Vrel
