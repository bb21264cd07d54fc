#include "index/structures/relationship/id_enums.h"

#include <algorithm>
#include <iterator>
#include <numeric>
#include <utility>

#include "platform/system/errors.h"

namespace Vrel {

CCompIDEnum::CCompIDEnum(QBIndex::CReadOnlyArrayI<uint32_t>& values, uint64_t first, uint32_t count)
    : count_(count) {
  Read(values, first);
}

// One look at the values is enough for a short list.
CCompIDEnum::CCompIDEnum(QBIndex::CReadOnlyArrayI<uint32_t>& values, uint64_t list) {
  const uint64_t left = values.GetCount() - std::min(list, values.GetCount());
  if (left == 0) throw CArchiveException();
  uint32_t begin[1 + std::size(decltype(few_){})];
  values.GetRange(list, std::min<uint64_t>(left, std::size(begin)), begin);
  count_ = begin[0];
  if (count_ > std::size(few_)) {
    Read(values, list + 1);
    return;
  }
  if (count_ >= left) throw CArchiveException();
  std::copy_n(begin + 1, count_, few_);
  entries_ = few_;
  id_count_ = CountIds();
}

void CCompIDEnum::Read(QBIndex::CReadOnlyArrayI<uint32_t>& values, uint64_t first) {
  if (first > values.GetCount() || count_ > values.GetCount() - first) throw CArchiveException();
  uint32_t* entries = few_;
  if (count_ > std::size(few_)) {
    many_ = std::make_unique_for_overwrite<uint32_t[]>(count_);
    entries = many_.get();
  }
  values.GetRange(first, count_, entries);
  entries_ = entries;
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

bool CCompIDEnum::Take(size_t most, std::vector<uint32_t>* out) {
  out->reserve(std::min<size_t>(most, id_count_));
  while (out->size() < most && (next_id_ < run_end_ || FindRun())) {
    const size_t before = out->size(), count = std::min<size_t>(most - before, run_end_ - next_id_);
    out->resize(before + count);
    std::iota(out->begin() + before, out->end(), next_id_);
    next_id_ += count;
  }
  return !out->empty();
}

CURIDEnum::CURIDEnum(CHndl<IStreamAdapter> stream, uint64_t offset, uint32_t count)
    : stream_(std::move(stream)), count_(count) {
  const uint64_t size = stream_->GetSize();
  if (offset > size || count > (size - offset) / 4) throw CArchiveException();
  ids_ = stream_->GetMappedBase() + offset;
}

}  // namespace Vrel
