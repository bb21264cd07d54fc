#include "composite/country_adapter.h"

#include "composite/batch/result_writer.h"
#include "composite/request_kinds.h"
#include "locators/batch/batch_request.h"
#include "locators/file/match_context.h"
#include "module/diag/scoped_match_timer.h"
#include "module/values/objects.h"

namespace Vrel {

HRESULT CountryAdapter::Initialize(ILocator* locator, const WL& participant) {
  if (!locator) return E_INVALIDARG;
  return Guard([&] {
    filter_ = participant;
    locator_ = ComPtr(locator);
  });
}

HRESULT CountryAdapter::GeocodeAddress(IPropertySet* address, IPropertySet** match) {
  if (!address || !match) return E_INVALIDARG;
  *match = nullptr;
  return Run([&] {
    ComPtr<IPropertySet> answer;
    Check(Call(locator_.Get(), &IAddressGeocoding::GeocodeAddress, address, answer.Out()));
    return answer && ParseMagicKeyForLocator(filter_, answer.Get()) ? answer.CopyTo(match)
                                                                    : MakeUnmatchedResult(match);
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
      if (ParseMagicKeyForLocator(filter_, candidate.Get())) Check(accepted->Add(candidate.Get()));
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
    return answer && ParseMagicKeyForLocator(filter_, answer.Get()) ? answer.CopyTo(out) : S_FALSE;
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
  const BatchRequest request = {.input = input,
                                .address_fields = address_fields,
                                .where = where_clause,
                                .output = output,
                                .output_fields = output_fields,
                                .fields_to_copy = fields_to_copy,
                                .separate_output = !IsSameObject(input, output),
                                .tracker = tracker};
  return request.Write([&] {
    const OutputSwitchGuard load_mode(request.separate_output ? output : nullptr);
    BatchLocateInfo rows;
    Check(request.Open(Outer(), &rows));
    ComPtr<IFields> match_fields;
    Check(GetMatchFields(match_fields.Out()));
    const BatchResultFields fields(match_fields.Get(), rows);
    BatchResultWriter writer(&rows, fields);
    const TrackCancelHelper progress = request.ShowProgress();
    ScopedMatchTimer timer;
    return rows.MatchInTurn(tracker, [&](IRow* row, IRowBuffer* output_row) {
      timer.Restart();
      const ComPtr<IPropertySet> address = NewPropertySet();
      Check(rows.GetRequest(row, address.Get()));
      ComPtr<IPropertySet> match;
      const HRESULT hr = GeocodeAddress(address.Get(), match.Out());
      Check(hr == kFieldMissing ? MakeUnmatchedResult(match.Out()) : hr);
      Check(match->SetProperty(u"Match_time", Variant(timer.ElapsedMs())));
      Check(writer.Write(output_row, match.Get()));
    });
  });
}

}  // namespace Vrel
