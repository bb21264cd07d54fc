// A relationship in which each key has one entry: one id, or in a compressed component also two
// neighbours. All entries of a compressed one are in memory.
//
// Compressed components (.orel), behind three words that the caller reads:
//
//   compressed storage of uint32
//     number of keys
//     entry of each key (id_enums.h)
//
// Mapped components (.uorel), behind one word that the caller reads:
//
//   uint32 number of keys
//   uint32 id of each key
#ifndef INDEX_STRUCTURES_RELATIONSHIP_GG_ONE2ONE_RELATIONSHIP_H_
#define INDEX_STRUCTURES_RELATIONSHIP_GG_ONE2ONE_RELATIONSHIP_H_

#include <cstdint>

#include "index/structures/component.h"
#include "interfaces/index/structures/relationship/gg_relationship.h"

namespace Vrel {

class CGGOne2OneRelationship final : public Component<CGGRelationshipI> {
 public:
  // From the stream's position on.
  void Load(const CHndl<IStreamAdapter>& stream);

  CHndl<CGGSearchResultI> GetIds(uint32_t key) override;
  uint32_t GetIdCount(uint32_t key) override;
  uint32_t GetKeyCount() override { return key_count_; }
  uint32_t GetFieldCount() override { return 0; }
  uint32_t GetField(uint32_t) override { return kNoId; }

 private:
  // Bytes that are reported beside the entries in memory.
  static constexpr uint64_t kFixedMemory = 192;
  static constexpr uint64_t kFixedMappedMemory = 176;

  uint32_t key_count_ = 0;
  CHndl<CFastStorage<uint32_t>> entries_;  // the keys' number comes first
  CHndl<IStreamAdapter> mapped_;           // empty when the component is compressed
  uint64_t ids_start_ = 0;                 // in bytes
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_RELATIONSHIP_GG_ONE2ONE_RELATIONSHIP_H_
