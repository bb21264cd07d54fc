#include "index/structures/relationship/id_enums.h"

#include <utility>

#include "platform/system/errors.h"

CCompIDEnum::CCompIDEnum(QBIndex::CReadOnlyArrayI<uint32_t>& values, uint64_t first, uint32_t count)
    : count_(count) {
  if (first > values.GetCount() || count > values.GetCount() - first) throw CArchiveException();
  entries_ = std::make_unique_for_overwrite<uint32_t[]>(count);
  values.GetRange(first, count, entries_.get());
  id_count_ = CountIds();
}

// Checks them once, so that going through them needs no check.
uint32_t CCompIDEnum::CountIds() const {
  uint64_t ids = 0;
  for (uint32_t i = 0; i < count_; ++i) {
    if (entries_[i] != kRun) {
      ids += 1 + entries_[i] / kPair;
      continue;
    }
    if (count_ - i < 3) throw CArchiveException();
    const uint32_t first = entries_[++i], length = entries_[++i];
    if (length == 0 || first >= kPair || length > kPair - first) throw CArchiveException();
    ids += length;
  }
  if (ids > kPair) throw CArchiveException();  // more than there can be
  return static_cast<uint32_t>(ids);
}

bool CCompIDEnum::FindRun() {
  if (place_ == count_) return false;
  const uint32_t entry = entries_[place_++];
  if (entry == kRun) {
    next_id_ = entries_[place_++];
    run_end_ = next_id_ + entries_[place_++];
  } else {
    next_id_ = entry & ~kPair;
    run_end_ = next_id_ + 1 + entry / kPair;
  }
  return true;
}

CURIDEnum::CURIDEnum(CHndl<IStreamAdapter> stream, uint64_t offset, uint32_t count)
    : stream_(std::move(stream)), count_(count) {
  const uint64_t size = stream_->GetSize();
  if (offset > size || count > (size - offset) / 4) throw CArchiveException();
  ids_ = stream_->GetMappedBase() + offset;
}
