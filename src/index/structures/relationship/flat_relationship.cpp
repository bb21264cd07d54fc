#include "index/structures/relationship/flat_relationship.h"

namespace Vrel {

bool CFlatRelationship::Load(const CHndl<IStreamAdapter>& stream) {
  return GuardBool([&] {
    ComponentReader in(stream);
    in.Read<uint32_t>();
    const uint32_t count = in.Read<uint32_t>();
    entries_.Attach(stream, count, in.Tell());
    fixed_memory_ = uint64_t{count} * sizeof(uint32_t);
    stream_ = stream;
  });
}

bool CFlatRelationship::Create(const CHndl<IStreamAdapter>& stream,
                               CHndl<CFlatRelationshipI>* out) {
  if (!stream) return false;
  return GuardBool([&] {
    auto own = MakeEngineObject<CFlatRelationship>();
    own->fixed_memory_ = fixed_memory_.load();
    own->stream_ = stream;
    own->entries_ = entries_;
    if (!own->SetName(GetName())) return false;
    *out = own;
    return true;
  });
}

bool CFlatRelationship::GetIds(uint32_t key, std::vector<uint32_t>* ids) {
  ids->clear();
  return GuardBool([&] {
    const uint32_t entry = entries_[key];
    if (entry >= kOnlyId) {
      ids->push_back(entry - kOnlyId);
    } else {
      ComponentReader in(stream_);
      in.Seek(entry);
      in.ReadList(in.Read<uint32_t>(), ids);
    }
  });
}

}  // namespace Vrel
