#include "index/structures/relationship/gg_l2_relationship.h"

#include <algorithm>

#include "index/structures/relationship/label_collector.h"
#include "index/structures/relationship/ranked_id_collector.h"

namespace Vrel {

namespace {

// Calls `use` with the index of each group of the list that is in the filter. Both ascend.
template <class Use>
void ForGroupsIn(const L2List& list, const std::vector<uint32_t>& filter, Use&& use) {
  auto place = filter.begin();
  for (uint32_t i = 0; i < list.GetCount(); ++i) {
    const uint32_t group = list.GetGroup(i);
    place = std::lower_bound(place, filter.end(), group);
    if (place == filter.end()) return;
    if (*place == group) use(i);
  }
}

void AppendGroup(L2List& list, uint32_t index, std::vector<L2Group>* groups) {
  list.AppendMembers(index, &groups->emplace_back(list.GetGroup(index)).members);
}

}  // namespace

void CGGL2Relationship::Load(const CHndl<IStreamAdapter>& stream) {
  ComponentReader in(stream);
  in.Read<uint32_t>();
  const uint64_t end = in.Read<uint64_t>(), keys = in.Read<uint64_t>();
  block_size_ = in.Read<uint32_t>();
  if (block_size_ == 0) throw CArchiveException();
  block_offsets_.Attach(stream, keys / block_size_ + (keys % block_size_ != 0), in.Tell());
  entries_.Attach(stream, keys, in.Tell());
  const uint64_t start = in.Tell();
  if (end < start || (end - start) % 4 != 0) throw CArchiveException();
  lists_.Attach(stream, (end - start) / 4, start);
}

CHndl<CGGL2RelationshipI> CGGL2Relationship::Create() {
  auto own = MakeEngineObject<CGGL2Relationship>();
  own->block_size_ = block_size_;
  own->block_offsets_ = block_offsets_;
  own->entries_ = entries_;
  own->lists_ = lists_;
  own->SetName(GetName());
  return own;
}

L2List CGGL2Relationship::FindList(uint32_t key) const {
  constexpr uint32_t kCommonMember = 0x80000000;
  if (key >= entries_.GetCount()) return {};
  const uint32_t entry = entries_[key];
  const uint64_t block = (block_offsets_[key / block_size_] - block_offsets_[0]) / 4;
  return L2List(lists_.From(block + (entry & ~kCommonMember)), entry >= kCommonMember);
}

void CGGL2Relationship::GetGroups(uint32_t key, std::vector<L2Group>* groups) {
  groups->clear();
  L2List list = FindList(key);
  groups->reserve(list.GetCount());
  for (uint32_t i = 0; i < list.GetCount(); ++i) AppendGroup(list, i, groups);
}

void CGGL2Relationship::GetGroupsIn(uint32_t key, const std::vector<uint32_t>& filter,
                                    std::vector<L2Group>* groups) {
  groups->clear();
  L2List list = FindList(key);
  ForGroupsIn(list, filter, [&](uint32_t i) { AppendGroup(list, i, groups); });
}

void CGGL2Relationship::GetMemberIdsOfGroups(uint32_t key, const std::vector<uint32_t>& groups,
                                             std::set<uint32_t>* ids) {
  L2List list = FindList(key);
  std::vector<uint32_t> members;
  ForGroupsIn(list, groups, [&](uint32_t i) { list.AppendMembers(i, &members); });
  std::sort(members.begin(), members.end());  // a set takes ascending ids much faster
  ids->insert(members.begin(), members.end());
}

void CGGL2Relationship::CollectRanked(uint32_t key, RankedIdCollector* collector) {
  L2List list = FindList(key);
  std::vector<uint32_t> groups, members;
  if (list.HasCommonMember()) {
    for (uint32_t i = 0; i < list.GetCount(); ++i) groups.push_back(list.GetGroup(i));
    list.AppendMembers(0, &members);
    collector->Add(groups, members);
    return;
  }
  for (uint32_t i = 0; i < list.GetCount() && !collector->IsFull(); ++i) {
    groups.assign(1, list.GetGroup(i));
    members.clear();
    list.AppendMembers(i, &members);
    collector->Add(groups, members);
  }
}

void CGGL2Relationship::CollectLabels(uint32_t key, LabelCollector* collector,
                                      std::vector<LabelHit>* labels) {
  L2List list = FindList(key);
  collector->CollectList(list, labels);
}

}  // namespace Vrel
