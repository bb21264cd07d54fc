// The parser's candidates as records, candidates of given records, and the area of requests.

#include "engine/parser/parser.h"
#include "interfaces/engine/definition/configuration.h"

namespace Vrel {

// ---- IQuery ------------------------------------------------------------------------------------

HRESULT Parser::NextRecord() {
  // The cursor stops at the number of candidates, so further calls at the end keep returning
  // S_FALSE. Duplicates go only as rows are asked for, which can shrink the list, hence its size
  // is read again: if the cursor moves to 1 and the second of two candidates is dropped, one is
  // left and the answer is S_FALSE.
  return Guard([&] {
    if (cursor_ < static_cast<int32_t>(state_.candidates->size())) ++cursor_;
    if (has_duplicates_)
      state_.candidates->RemoveDuplicates(false, static_cast<size_t>(cursor_) + 1);
    return cursor_ < static_cast<int32_t>(state_.candidates->size()) ? S_OK : S_FALSE;
  });
}

HRESULT Parser::GetFieldCount(int32_t* out) { return HandOut(1, out); }

HRESULT Parser::GetValue(int32_t field, VARIANT* out) {
  if (!out) return E_POINTER;
  // These two tell how the request went, not what a row holds. They come before the cursor test
  // and can be read with no current row, though GetFieldCount does not count them.
  if (field == kTimedOut || field == kEndedByGrammar) {
    VariantClear(out);
    return Variant(field == kTimedOut ? state_.clock.has_expired() : state_.loop.has_ended())
        .CopyTo(out);
  }
  if (cursor_ < 0 || cursor_ >= static_cast<int32_t>(state_.candidates->size())) return S_FALSE;
  if (field != kCandidate) return E_FAIL;
  VariantClear(out);
  return Variant((*state_.candidates)[cursor_]).CopyTo(out);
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
  // Without a definition this succeeds with a null reference.
  return state_.model->definition ? state_.model->definition->GetSpatialReference(out) : S_OK;
}

HRESULT Parser::GetMemoryUsage(uint32_t* limit, uint32_t* used, uint32_t* wanted) {
  return state_.model->index ? state_.model->index->GetMemoryUsage(limit, used, wanted) : E_NOTIMPL;
}

HRESULT Parser::SetMemoryBudget(uint32_t kilobytes) {
  return state_.model->index ? state_.model->index->SetMemoryBudget(static_cast<int32_t>(kilobytes))
                             : E_NOTIMPL;
}

// ---- Candidates of a record --------------------------------------------------------------------

HRESULT Parser::CandidateFromRecord(IDatabaseRecord* record) {
  if (!record) return E_INVALIDARG;
  // Only the id of the given record is used: the index is read again for it, and the records found
  // there become the candidates that NextRecord walks over.
  return EndRequest(Guard([&] {
    constexpr int kMostCandidates = 10;  // one record may come several times
    ResetParseState();
    if (!state_.model->index) return E_FAIL;
    uint32_t id = 0;
    Check(record->GetRecordId(&id));
    ComPtr<ISearchResult> records;
    Check(state_.model->index->GetRecords(&id, 1, records.Out()));
    Check(records->Reset());
    const auto [format, type] = FindRecordFormat();
    ComPtr<IDatabaseRecord> found;
    for (int i = 0; i < kMostCandidates; ++i) {
      const HRESULT hr = records->Next(found.Out());
      // A read failure ends the whole call, while any other status than S_OK just ends the list
      // and keeps the candidates made so far.
      if (IsReadFailure(hr)) return hr;
      if (hr != S_OK) break;
      const ComPtr<Candidate> candidate = search_.CreateCandidate(found, false);
      candidate->score = 1.0;
      if (!type.empty()) Check(candidate->SetProperty(u"Addr_type", Variant(type)));
      if (format) Check(format->FormatCandidate(candidate.Get(), &candidate->match_address, false));
      state_.candidates->AddCandidate(candidate.Get(), false);
    }
    return S_OK;
  }));
}

// The address format and type of a candidate made from a record: those of the first result for
// several fields, else the output "Match_addr", else the first result for one line.
std::pair<LE::CandidateFormatter*, String> Parser::FindRecordFormat() {
  // Without this output the candidate gets neither a type nor a format from here.
  const LE::OutputDef* const address = outputs_.Find(u"Match_addr");
  if (!address) return {};
  ParserPS::Result* of_line = nullptr;
  // A result for several fields wins even when a tagged one-line result came before it, and needs
  // no tag itself. With a one-line result tagged "A" and none for several fields, the type is "A",
  // but a format of the output still goes before that of the result. The pointer returned stays
  // owned by the result or the output.
  for (uint32_t i = 0; i < state_.grammar->results.size(); ++i) {
    ParserPS::Result* const result = values_->GetResult(i);
    if (!result->format) continue;
    if (state_.grammar->results[i].multiline) return {result->format.get(), result->tag};
    if (!of_line && !result->tag.empty()) of_line = result;
  }
  const String type = of_line ? of_line->tag : String();
  if (address->format) return {address->format.get(), type};
  return {of_line ? of_line->format.get() : nullptr, type};
}

// ---- The area ----------------------------------------------------------------------------------

HRESULT Parser::SetSearchArea(IEnvelope* extent, IPoint* location, double distance) {
  state_.extent = ComPtr(extent);
  state_.location = ComPtr(location);
  state_.distance = distance;
  state_.area = state_.extent;
  // With neither of them the area is null, and the index needs no preparation.
  if (!extent && !location) return S_OK;
  // Here it takes none of the time that the request has.
  const auto searches = state_.model->index.As<IAreaSearches>();
  if (const HRESULT hr = searches ? searches->PrepareAreaSearches() : S_OK; Failed(hr)) return hr;
  if (!location) return S_OK;
  // Until here the area is the caller's extent itself. Expand and Intersect change a box in place,
  // so the area must first become the location's own box, or the extent that "searchExtent" hands
  // out would change too.
  state_.area.Reset();
  if (HRESULT hr = location->GetEnvelope(state_.area.Out()); Failed(hr)) return hr;
  if (HRESULT hr = state_.area->Expand(distance, distance); Failed(hr)) return hr;
  return extent ? state_.area->Intersect(extent) : S_OK;
}

}  // namespace Vrel
