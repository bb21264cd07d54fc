// The parser's candidates as records, candidates of given records, and the area of requests.

#include "engine/parser/parser.h"
#include "interfaces/engine/definition/configuration.h"

namespace Vrel {

// ---- IQuery ------------------------------------------------------------------------------------

HRESULT Parser::NextRecord() {
  return Guard([&] {
    if (cursor_ < static_cast<int32_t>(candidates_->size())) ++cursor_;
    if (has_duplicates_) candidates_->RemoveDuplicates(false, static_cast<size_t>(cursor_) + 1);
    return cursor_ < static_cast<int32_t>(candidates_->size()) ? S_OK : S_FALSE;
  });
}

HRESULT Parser::GetFieldCount(int32_t* out) {
  if (!out) return E_POINTER;
  *out = 1;
  return S_OK;
}

HRESULT Parser::GetValue(int32_t field, VARIANT* out) {
  if (!out) return E_POINTER;
  if (field == kTimedOut || field == kEndedByGrammar) {
    VariantClear(out);
    return Variant(field == kTimedOut ? clock_.has_expired() : loop_.has_ended()).CopyTo(out);
  }
  if (cursor_ < 0 || cursor_ >= static_cast<int32_t>(candidates_->size())) return S_FALSE;
  if (field != kCandidate) return E_FAIL;
  VariantClear(out);
  return Variant((*candidates_)[cursor_]).CopyTo(out);
}

HRESULT Parser::GetFieldName(int32_t field, BSTR* out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return field == kCandidate ? HandOut(u"Candidate", out) : E_FAIL;
}

HRESULT Parser::GetFieldTypeName(int32_t, BSTR* out) { return HandOut(u"string", out); }

HRESULT Parser::GetCoordref(ICoordref** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return model_->definition ? model_->definition->GetSpatialReference(out) : S_OK;
}

HRESULT Parser::GetMemoryUsage(uint32_t* limit, uint32_t* used, uint32_t* wanted) {
  return model_->index ? model_->index->GetMemoryUsage(limit, used, wanted) : E_NOTIMPL;
}

HRESULT Parser::SetMemoryBudget(uint32_t kilobytes) {
  return model_->index ? model_->index->SetMemoryBudget(static_cast<int32_t>(kilobytes))
                       : E_NOTIMPL;
}

// ---- Candidates of a record --------------------------------------------------------------------

HRESULT Parser::CandidateFromRecord(IDatabaseRecord* record) {
  if (!record) return E_INVALIDARG;
  return EndRequest(Guard([&] {
    constexpr int kMostCandidates = 10;  // one record may come several times
    ResetParseState();
    if (!model_->index) return E_FAIL;
    model_->UpdateGrammar(&grammar_, &grammar_version_);
    uint32_t id = 0;
    Check(record->GetRecordId(&id));
    ComPtr<ISearchResult> records;
    Check(model_->index->GetRecords(&id, 1, records.Out()));
    Check(records->Reset());
    const auto [format, type] = FindRecordFormat();
    ComPtr<IDatabaseRecord> found;
    for (int i = 0; i < kMostCandidates; ++i) {
      const HRESULT hr = records->Next(found.Out());
      if (IsReadFailure(hr)) return hr;
      if (hr != S_OK) break;
      const ComPtr<Candidate> candidate = CreateCandidate(found, false);
      candidate->score = 1.0;
      if (!type.empty()) Check(candidate->SetProperty(u"Addr_type", Variant(type)));
      if (format) Check(format->FormatCandidate(candidate.Get(), &candidate->match_address, false));
      candidates_->AddCandidate(candidate.Get(), false);
    }
    return S_OK;
  }));
}

// The address format and type of a candidate made from a record: those of the first result for
// several fields, else the output "Match_addr", else the first result for one line.
std::pair<LE::CandidateFormatter*, String> Parser::FindRecordFormat() {
  const LE::OutputDef* const address = outputs_.Find(u"Match_addr");
  if (!address) return {};
  Result* of_line = nullptr;
  for (uint32_t i = 0; i < results_.size(); ++i) {
    Result* const result = GetResult(i);
    if (!result->format) continue;
    if (grammar_->results[i].multiline) return {result->format.get(), result->tag};
    if (!of_line && !result->tag.empty()) of_line = result;
  }
  const String type = of_line ? of_line->tag : String();
  if (address->format) return {address->format.get(), type};
  return {of_line ? of_line->format.get() : nullptr, type};
}

// ---- The area ----------------------------------------------------------------------------------

HRESULT Parser::SetSearchArea(IEnvelope* extent, IPoint* location, double distance) {
  search_extent_ = ComPtr(extent);
  location_ = ComPtr(location);
  distance_ = distance;
  search_area_ = search_extent_;
  if (!extent && !location) return S_OK;
  // Here it takes none of the time that the request has.
  const auto searches = model_->index.As<IAreaSearches>();
  if (const HRESULT hr = searches ? searches->PrepareAreaSearches() : S_OK; Failed(hr)) return hr;
  if (!location) return S_OK;
  search_area_.Reset();
  if (HRESULT hr = location->GetEnvelope(search_area_.Out()); Failed(hr)) return hr;
  if (HRESULT hr = search_area_->Expand(distance, distance); Failed(hr)) return hr;
  return extent ? search_area_->Intersect(extent) : S_OK;
}

}  // namespace Vrel
