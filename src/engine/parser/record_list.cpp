#include "engine/parser/record_list.h"

#include "interfaces/index/search/database_record.h"

namespace Vrel {

RecordList::RecordList(std::vector<uint32_t> ids, ComPtr<IRecordBatch> records,
                       std::span<const uint32_t> names, bool wants_best, Make make, Limit is_below,
                       Distance distance, KnownStreetEnds* known_ends)
    : ids_(std::move(ids)),
      candidates_(ids_.size()),
      records_(std::move(records)),
      names_(names),
      wants_best_(wants_best),
      make_(std::move(make)),
      is_below_(std::move(is_below)),
      distance_(std::move(distance)),
      known_ends_(known_ends) {}

HRESULT RecordList::Count(int32_t* out) { return HandOut(static_cast<int32_t>(ids_.size()), out); }

HRESULT RecordList::Element(int32_t index, IUnknown** out) {
  return GuardOut(out, [&] {
    CheckIndex(index);
    ComPtr<ICandidate>& candidate = candidates_[index];
    if (!candidate) {
      if (!make_) return E_UNEXPECTED;
      ComPtr<IDatabaseRecord> record;
      Check(records_->GetRecord(ids_[index], record.Out()));
      candidate = make_(index, record);
    }
    return candidate.CopyTo<IUnknown>(out);
  });
}

HRESULT RecordList::GetEnds(const BoxFilter& wants, StreetEnds* out) {
  return Guard([&] {
    if (!make_ || !known_ends_) return E_UNEXPECTED;
    *out = known_ends_->Find(ids_, records_.Get(), wants);
    return S_OK;
  });
}

HRESULT RecordList::GetNames(int32_t index, std::vector<uint32_t>* out) {
  return Guard([&] {
    CheckIndex(index);
    if (!make_) return E_UNEXPECTED;
    out->resize(names_.size());
    for (size_t i = 0; i < names_.size(); ++i) {
      Check(records_->GetKeys({&ids_[index], 1}, names_[i], &(*out)[i]));
    }
    return S_OK;
  });
}

HRESULT RecordList::Replace(int32_t index, IUnknown* candidate) {
  return Guard([&] {
    CheckIndex(index);
    auto other = QueryFor<ICandidate>(candidate);
    if (!other) throw StatusError{E_NOINTERFACE};
    candidates_[index] = std::move(other);
  });
}

}  // namespace Vrel
