// From keys to ids in a suggestions index. Only the table of the keys is in memory; their lists are
// read when they are asked for. A key beyond the last one has none.
//
//   std::vector<uint32_t> ids;
//   relationship->GetIds(key, &ids);
//
// Components (.flrel), mapped or not:
//
//   uint32 version
//   uint32 number of keys
//   uint32 entry of each key      id + 2^31: its only id; else where its list begins, in bytes
//   lists: uint32 number of ids, uint32 ids
#ifndef INDEX_STRUCTURES_RELATIONSHIP_FLAT_RELATIONSHIP_H_
#define INDEX_STRUCTURES_RELATIONSHIP_FLAT_RELATIONSHIP_H_

#include <cstdint>
#include <vector>

#include "index/structures/component.h"
#include "storage/index-files/component_pages.h"
#include "storage/streams/stream_array.h"

namespace Vrel {

class CFlatRelationship final : public Component<CGGMemoryConsumerI> {
 public:
  // From the start of the component.
  void Load(const CHndl<IStreamAdapter>& stream);
  void GetIds(uint32_t key, std::vector<uint32_t>* ids) const;  // replaces the content

 private:
  static constexpr uint32_t kOnlyId = 0x80000000;

  StreamArray<uint32_t> entries_;
  CHndl<ComponentPages> lists_;
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_RELATIONSHIP_FLAT_RELATIONSHIP_H_
