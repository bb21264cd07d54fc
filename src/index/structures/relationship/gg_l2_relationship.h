// From keys to groups of ids in a suggestions index: say, from a category to the cells of the map
// where it occurs, and there to the labels.
//
//   std::set<uint32_t> labels;
//   relationship->GetMemberIdsOfGroups(category, cells, &labels);
//
// Groups and members ascend. A key beyond the last one has none. Any number of threads may read.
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
#include "storage/streams/stream_array.h"

namespace Vrel {

class CGGL2Relationship final : public Component<CGGMemoryConsumerI> {
 public:
  CGGL2Relationship() { fixed_memory_ = 1; }  // always reports 1 byte, whatever it takes

  // From the start of the component.
  void Load(const CHndl<IStreamAdapter>& stream);

  L2List GetGroups(uint32_t key) const;
  // Adds the members of those groups, which ascend.
  void GetMemberIdsOfGroups(uint32_t key, const std::vector<uint32_t>& groups,
                            std::set<uint32_t>* ids) const;

 private:
  uint32_t block_size_ = 1;  // in keys
  StreamArray<uint64_t> block_offsets_;
  StreamArray<uint32_t> entries_;
  StreamArray<uint32_t> lists_;
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_RELATIONSHIP_GG_L2_RELATIONSHIP_H_
