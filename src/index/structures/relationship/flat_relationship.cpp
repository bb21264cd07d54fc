/*
 * Looks up the ids of a key in a table held in memory, opening the stored lists only for keys
 * without a single direct id.
 */
#include "index/structures/relationship/flat_relationship.h"

namespace Vrel {

void CFlatRelationship::Load(const CHndl<IStreamAdapter>& stream) {
  ComponentReader in(stream);
  in.Read<uint32_t>();
  const uint32_t count = in.Read<uint32_t>();
  entries_.Attach(stream, count, in.Tell());
  fixed_memory_ = uint64_t{count} * sizeof(uint32_t);
  lists_ = MakeEngineObject<ComponentPages>(stream);
}

void CFlatRelationship::GetIds(uint32_t key, std::vector<uint32_t>* ids) const {
  ids->clear();
  if (key >= entries_.GetCount()) return;
  const uint32_t entry = entries_[key];
  // 0x80000007 is the only id 7; 400 means a list at byte 400.
  if (entry >= kOnlyId) {
    ids->push_back(entry - kOnlyId);
  } else {
    ComponentReader in(lists_->OpenAt(entry));
    in.ReadList(in.Read<uint32_t>(), ids);
  }
}

}  // namespace Vrel
