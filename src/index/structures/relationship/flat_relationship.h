// From keys to ids in a suggestions index. Only the table of the keys is in memory; their lists are
// read when they are asked for. A key beyond the last one has none.
//
//   const CHndl<CFlatRelationship> own = loaded->Create(new_stream);    // one for each caller
//   std::vector<uint32_t> ids;
//   own->GetIds(key, &ids);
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
#include "storage/streams/stream_array.h"

namespace Vrel {

class CFlatRelationship final : public Component<CGGMemoryConsumerI> {
 public:
  // From the start of the component.
  void Load(const CHndl<IStreamAdapter>& stream);
  // One that shares the table and reads its lists through `stream`, newly opened on the same
  // component. It is for one thread at a time.
  CHndl<CFlatRelationship> Create(const CHndl<IStreamAdapter>& stream);

  void GetIds(uint32_t key, std::vector<uint32_t>* ids);  // replaces the content

 private:
  static constexpr uint32_t kOnlyId = 0x80000000;

  CHndl<IStreamAdapter> stream_;
  StreamArray<uint32_t> entries_;
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_RELATIONSHIP_FLAT_RELATIONSHIP_H_
