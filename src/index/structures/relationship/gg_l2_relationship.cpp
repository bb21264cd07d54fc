#include "index/structures/relationship/gg_l2_relationship.h"

#include <algorithm>

namespace Vrel {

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

L2List CGGL2Relationship::GetGroups(uint32_t key) const {
  constexpr uint32_t kCommonMember = 0x80000000;
  if (key >= entries_.GetCount()) return {};
  const uint32_t entry = entries_[key];
  const uint64_t block = (block_offsets_[key / block_size_] - block_offsets_[0]) / 4;
  return L2List(lists_.From(block + (entry & ~kCommonMember)), entry >= kCommonMember);
}

void CGGL2Relationship::GetMemberIdsOfGroups(uint32_t key, const std::vector<uint32_t>& groups,
                                             std::set<uint32_t>* ids) const {
  L2List list = GetGroups(key);
  std::vector<uint32_t> members;
  auto place = groups.begin();
  for (uint32_t i = 0; i < list.GetCount(); ++i) {
    const uint32_t group = list.GetGroup(i);
    place = std::lower_bound(place, groups.end(), group);
    if (place == groups.end()) break;
    if (*place == group) list.AppendMembers(i, &members);
  }
  std::sort(members.begin(), members.end());  // a set takes ascending ids much faster
  ids->insert(members.begin(), members.end());
}

}  // namespace Vrel
