#include "index/structures/relationship/gg_l2_dictionary.h"

#include <algorithm>
#include <numeric>

namespace Vrel {

void CGGL2Dictionary::Load(const CHndl<IStreamAdapter>& stream) {
  ComponentReader in(stream);
  in.Read<uint32_t>();
  header_word_ = in.Read<uint32_t>();
  fields_ = in.ReadList<uint32_t>(in.Read<uint32_t>());
  array_.emplace(OpenValues<uint32_t>(stream, in.Tell()));
  // Callers give keys of as many components as there are fields.
  if (array_->GetDimensionCount() != fields_.size()) throw CArchiveException();
}

bool CGGL2Dictionary::Find(const uint32_t* key, std::vector<uint32_t>* ids) {
  const uint32_t first_count = array_->GetFirstCount();
  const bool any_first = key[0] == kNoId;
  if (!any_first && key[0] >= first_count) return false;
  const size_t before = ids->size();
  if (std::find(key, key + fields_.size(), kNoId) == key + fields_.size()) {
    if (uint32_t id; array_->Lookup(key, &id)) ids->push_back(id);
    return ids->size() > before;
  }
  for (KeyWalk walk(*array_, key, any_first ? 0 : key[0], any_first ? first_count : key[0] + 1);
       walk.Next();) {
    const size_t size = ids->size();
    ids->resize(size + walk.GetCount());
    std::iota(ids->begin() + size, ids->end(), walk.GetFirstId());
  }
  return ids->size() > before;
}

// ---- Enumeration -------------------------------------------------------------------------------

uint32_t CGGL2Dictionary::ResetEnumeration() {
  walk_.reset();
  return array_->GetFirstCount();
}

bool CGGL2Dictionary::NextKey(uint32_t* id, const uint32_t** key) {
  if (!walk_) {
    any_.assign(fields_.size(), kNoId);
    key_ = any_;
    next_ = 0;
    walk_.emplace(*array_, any_.data(), 0, array_->GetFirstCount());
  }
  if (next_ == walk_->GetCount()) {
    next_ = 0;
    if (!walk_->Next()) return false;
  }
  walk_->GetKey(next_, key_.data());
  *id = walk_->GetFirstId() + next_++;
  *key = key_.data();
  return true;
}

}  // namespace Vrel
