#include "composite/country_adapter.h"

#include "composite/batch/result_writer.h"
#include "composite/request_kinds.h"
#include "module/diag/cancel_trackers.h"
#include "module/diag/scoped_match_timer.h"
#include "module/values/objects.h"
#include "module/workspaces/workspaces.h"
#include "platform/core/create.h"

namespace Vrel {

namespace {

// A new one for each caller, who may change it.
ComPtr<IPropertySet> MakeUnmatched() {
  const auto shape = CreateObject<IPoint>(kPointClass);
  if (!shape) throw std::bad_alloc();
  const ComPtr<IPropertySet> result = NewPropertySet();
  Check(result->SetProperty(u"Shape", Variant(shape)));
  Check(result->SetProperty(u"Status", Variant(u"U")));
  return result;
}

}  // namespace

HRESULT CountryAdapter::Initialize(ILocator* locator, const WL& participant) {
  if (!locator) return E_INVALIDARG;
  return Guard([&] {
    filter_ = RequestFilter(participant);
    locator_ = ComPtr(locator);
  });
}

HRESULT CountryAdapter::GeocodeAddress(IPropertySet* address, IPropertySet** match) {
  if (!address || !match) return E_INVALIDARG;
  *match = nullptr;
  return Run([&] {
    ComPtr<IPropertySet> answer;
    Check(Call(locator_.Get(), &IAddressGeocoding::GeocodeAddress, address, answer.Out()));
    if (!answer || !filter_.Accepts(answer.Get())) answer = MakeUnmatched();
    return answer.CopyTo(match);
  });
}

template <class I>
HRESULT CountryAdapter::FindCandidates(IPropertySet* address,
                                       HRESULT (I::*find)(IPropertySet*, IArray**), IArray** out) {
  if (!address || !out) return E_INVALIDARG;
  *out = nullptr;
  return Run([&] {
    ComPtr<IArray> all, accepted = NewArray();
    Check(Call(locator_.Get(), find, address, all.Out()));
    for (const auto& candidate : ElementsOf<IPropertySet>(all.Get())) {
      if (!candidate) return E_NOINTERFACE;
      if (filter_.Accepts(candidate.Get())) Check(accepted->Add(candidate.Get()));
    }
    return accepted.CopyTo(out);
  });
}

HRESULT CountryAdapter::FindCandidates(IPropertySet* address, IArray** out) {
  return FindCandidates(address, &IAddressCandidates::FindCandidates, out);
}

HRESULT CountryAdapter::FindMatchingCandidates(IPropertySet* address, IArray** out) {
  return FindCandidates(address, &IAddressCandidates2::FindMatchingCandidates, out);
}

HRESULT CountryAdapter::ReverseGeocode(IPoint* point, VARIANT_BOOL intersection,
                                       IPropertySet** out) {
  if (!point || !out) return E_INVALIDARG;
  *out = nullptr;
  return Run([&] {
    ComPtr<IPropertySet> answer;
    Check(Call(locator_.Get(), &IReverseGeocoding::ReverseGeocode, point, intersection,
               answer.Out()));
    return answer && filter_.Accepts(answer.Get()) ? answer.CopyTo(out) : S_FALSE;
  });
}

HRESULT CountryAdapter::MatchTable(ITable* input, const char16_t* address_fields,
                                   const char16_t* where_clause, IUnknown* output,
                                   const char16_t* output_fields, IPropertySet* fields_to_copy,
                                   ITrackCancel* tracker) {
  if (!input || !address_fields || !output || !output_fields || !fields_to_copy) {
    return E_INVALIDARG;
  }
  if (!locator_) return E_UNEXPECTED;
  return EditTable(output, [&] {
    const bool separate_output = !IsSameObject(input, output);
    const OutputSwitchGuard load_mode(separate_output ? output : nullptr);
    BatchLocateInfo rows;
    Check(rows.Init(Outer(), input, address_fields, where_clause, output, output_fields,
                    fields_to_copy, tracker, separate_output));
    ComPtr<IFields> match_fields;
    Check(GetMatchFields(match_fields.Out()));
    const BatchResultFields fields(match_fields.Get(), rows);
    BatchResultWriter writer(&rows, fields);
    const TrackCancelHelper progress =
        TrackCancelHelper::InitWithProgressor(tracker, input, where_clause);
    ScopedMatchTimer timer;
    ComPtr<IRow> row;
    ComPtr<IRowBuffer> output_row;
    while (IsThere(rows.NextInputRow(row.Out(), output_row.Out()))) {
      timer.Restart();
      const ComPtr<IPropertySet> address = NewPropertySet();
      Check(rows.GetRequest(row.Get(), address.Get()));
      ComPtr<IPropertySet> match;
      const HRESULT hr = GeocodeAddress(address.Get(), match.Out());
      if (hr == kFieldMissing) {
        match = MakeUnmatched();
      } else {
        Check(hr);
      }
      Check(match->SetProperty(u"Match_time", Variant(timer.ElapsedMs())));
      ResultRow answer(fields.names.size());
      for (size_t i = 0; i < answer.size(); ++i) {
        match->GetProperty(fields.names[i].c_str(), answer[i].Out());
      }
      Check(writer.Write(output_row.Get(), answer));
      rows.ReportProgress();
      VARIANT_BOOL go_on = VARIANT_TRUE;
      if (tracker) Check(tracker->Continue(&go_on));
      if (!go_on) break;
    }
    return rows.FlushOutput();
  });
}

}  // namespace Vrel
