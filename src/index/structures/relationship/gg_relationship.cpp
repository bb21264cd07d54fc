#include "index/structures/relationship/gg_relationship.h"

#include <algorithm>
#include <utility>

#include "index/structures/relationship/id_enums.h"

namespace Vrel {

// ---- ListStarts --------------------------------------------------------------------------------

ListStarts::ListStarts(CHndl<QBIndex::CReadOnlyArrayI<uint32_t>> values)
    : values_(std::move(values)), key_count_(values_->GetAt(0)) {
  if (key_count_ >= values_->GetCount()) throw CArchiveException();
  if (values_->GetCount() <= kMostUnwrapped) return;
  std::vector<uint32_t> some(4096);
  uint32_t before = 0;
  for (uint32_t key = 0; key < key_count_;) {
    const uint32_t count = std::min<uint32_t>(key_count_ - key, some.size());
    values_->GetRange(uint64_t{key} + 1, count, some.data());
    for (uint32_t i = 0; i < count; ++i, ++key) {
      if (some[i] < before) falls_.push_back(key);
      before = some[i];
    }
  }
}

uint64_t ListStarts::operator[](uint32_t key) const {
  if (key >= key_count_) throw CNotSupportedException();
  const uint64_t falls = std::upper_bound(falls_.begin(), falls_.end(), key) - falls_.begin();
  return (falls << 32) + values_->GetAt(uint64_t{key} + 1);
}

// ---- CGGRelationship ---------------------------------------------------------------------------

void CGGRelationship::Load(const CHndl<IStreamAdapter>& stream) {
  ComponentReader in(stream);
  const bool is_mapped = stream->IsMapped();
  if (!is_mapped) in.Read<uint32_t>();
  fields_ = in.ReadList<uint32_t>(in.Read<uint32_t>());
  if (is_mapped) {
    key_count_ = in.Read<uint32_t>();
    offsets_.Attach(stream, uint64_t{key_count_} + 1, in.Tell());
    mapped_ = stream;
  } else {
    values_ = OpenValues<uint32_t>(stream, in.Tell());
    starts_ = ListStarts(values_);
    key_count_ = starts_.GetKeyCount();
  }
}

CHndl<CGGSearchResultI> CGGRelationship::GetIds(uint32_t key) {
  if (!mapped_) return MakeEngineObject<CCompIDEnum>(*values_, starts_[key]);
  const List list = FindList(key);
  return MakeEngineObject<CURIDEnum>(mapped_, list.start, list.count);
}

CGGRelationship::List CGGRelationship::FindList(uint32_t key) const {
  if (key >= key_count_) throw CNotSupportedException();
  if (mapped_) {
    const uint64_t start = offsets_[key], end = offsets_[uint64_t{key} + 1];
    const uint64_t count = (end - start) / 4;
    if (end < start || count > 0xFFFFFFFF) throw CArchiveException();
    return {start, static_cast<uint32_t>(count)};
  }
  const uint64_t start = starts_[key];
  return {start + 1, values_->GetAt(start)};
}

}  // namespace Vrel
