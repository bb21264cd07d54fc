// From keys to groups of ids in a suggestions index: say, from a category to the cells of the map
// where it occurs, and there to the labels.
//
//   const CHndl<CGGL2RelationshipI> own = loaded->Create();    // one for each caller
//   std::vector<L2Group> groups;
//   own->GetGroupsIn(key, cells, &groups);
//
// Components (.l2rel), mapped or not; offsets are bytes from the start:
//
//   uint32 version
//   uint64 end of the lists
//   uint64 number of keys
//   uint32 keys in a block
//   uint64 offset of each block's lists
//   uint32 entry of each key             where its list begins, in words from that offset on;
//                                        + 2^31: its groups have one common member
//   lists                                (l2_list.h)
#ifndef INDEX_STRUCTURES_RELATIONSHIP_GG_L2_RELATIONSHIP_H_
#define INDEX_STRUCTURES_RELATIONSHIP_GG_L2_RELATIONSHIP_H_

#include <cstdint>
#include <set>
#include <vector>

#include "index/structures/component.h"
#include "index/structures/relationship/l2_list.h"
#include "interfaces/index/structures/relationship/flat_relationship.h"
#include "storage/streams/stream_array.h"

namespace Vrel {

class CGGL2Relationship final : public Component<CGGL2RelationshipI> {
 public:
  CGGL2Relationship() { fixed_memory_ = 1; }  // always reports 1 byte, whatever it takes

  // From the start of the component.
  void Load(const CHndl<IStreamAdapter>& stream);
  CHndl<CGGL2RelationshipI> Create();  // one that shares everything

  void GetGroups(uint32_t key, std::vector<L2Group>* groups) override;
  void CollectRanked(uint32_t key, RankedIdCollector* collector) override;
  void CollectLabels(uint32_t key, LabelCollector* collector,
                     std::vector<LabelHit>* labels) override;
  void GetMemberIdsOfGroups(uint32_t key, const std::vector<uint32_t>& groups,
                            std::set<uint32_t>* ids) override;
  void GetGroupsIn(uint32_t key, const std::vector<uint32_t>& filter,
                   std::vector<L2Group>* groups) override;
  uint64_t GetKeyCount() override { return entries_.GetCount(); }

 private:
  L2List FindList(uint32_t key) const;

  uint32_t block_size_ = 1;  // in keys
  StreamArray<uint64_t> block_offsets_;
  StreamArray<uint32_t> entries_;
  StreamArray<uint32_t> lists_;
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_RELATIONSHIP_GG_L2_RELATIONSHIP_H_
