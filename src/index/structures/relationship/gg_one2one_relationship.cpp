#include "index/structures/relationship/gg_one2one_relationship.h"

#include "index/structures/relationship/id_enums.h"

namespace Vrel {

void CGGOne2OneRelationship::Load(const CHndl<IStreamAdapter>& stream) {
  ComponentReader in(stream);
  if (stream->IsMapped()) {
    const uint32_t count = in.Read<uint32_t>();
    in.CheckRoom(count, sizeof(uint32_t));
    fixed_memory_ = kFixedMappedMemory;
    ids_start_ = in.Tell();
    mapped_ = stream;
    key_count_ = count;
  } else {
    entries_ = MakeEngineObject<CFastStorage<uint32_t>>(GetBitStream(stream), in.Tell());
    const uint32_t count = entries_->GetAt(0);
    if (count >= entries_->GetCount()) throw CArchiveException();
    fixed_memory_ = kFixedMemory + entries_->GetCount() * sizeof(uint32_t);
    key_count_ = count;
  }
}

CHndl<CGGSearchResultI> CGGOne2OneRelationship::GetIds(uint32_t key) {
  const uint32_t count = GetIdCount(key);
  if (!mapped_) return MakeEngineObject<CCompIDEnum>(*entries_, uint64_t{key} + 1, count);
  return MakeEngineObject<CURIDEnum>(mapped_, ids_start_ + uint64_t{key} * 4, count);
}

uint32_t CGGOne2OneRelationship::GetIdCount(uint32_t key) {
  if (key >= key_count_) throw CNotSupportedException();
  return 1;
}

}  // namespace Vrel
