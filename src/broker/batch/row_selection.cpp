// Chooses the participants for each row of a table, on a thread of its own, while the rows before
// it are matched already.
#include "broker/broker_composite_locator.h"
#include "composite/batch/geocoding_batch.h"
#include "module/diag/logger.h"
#include "module/values/properties.h"

namespace Vrel {

using Geocoding::CMemRowInfo;
using Geocoding::GeocodingBatch;

HRESULT BrokerCompositeLocator::BatchSelectLocators(GeocodingBatch* batch) {
  constexpr char16_t kSource[] = u"BrokerCompositeLocator::_BatchSelectLocators";
  return Guard([&] {
    LogLine(broker_log_, Geocoding::kLogNormal, u"BatchSelectLocators start");
    Tell(kSource, u"Evaluating Broker ranks for batch");
    std::unique_ptr<CMemRowInfo> row;
    while (IsThere(ChooseForNextRow(*batch, &row)) && IsThere(batch->Add(std::move(row)))) {
    }
    Tell(kSource, u"Broker ranks evaluated");
    LogLine(broker_log_, Geocoding::kLogNormal, u"BatchSelectLocators end");
    return S_OK;
  });
}

namespace {

// What the host says of all rows, each of them says for itself.
void AddOptions(IPropertySet* options, IPropertySet* request) {
  constexpr std::pair<const char16_t*, const char16_t*> kNames[] = {
      {u"category", u"category"},
      {u"sourceCountry", u"CountryCode"},
      {u"useServiceDirectly", u"useServiceDirectly"}};
  for (const auto& [option, property] : kNames) {
    Variant value;
    if (!options || Failed(options->GetProperty(option, value.Out()))) continue;
    if (option == kNames[2].first && value.Kind() != VT_BOOL) throw StatusError{E_INVALIDARG};
    Check(request->SetProperty(property, value));
  }
}

}  // namespace

HRESULT BrokerCompositeLocator::ChooseForNextRow(const GeocodingBatch& batch,
                                                 std::unique_ptr<CMemRowInfo>* out) {
  return Guard([&] {
    auto row = std::make_unique<CMemRowInfo>();
    BatchLocateInfo& rows = *batch.setup().rows;
    const HRESULT hr = rows.NextInputRow(row->input.Out(), row->output.Out());
    if (hr != S_OK) return hr;
    const ComPtr<IPropertySet> values = NewPropertySet();
    Check(rows.GetRequest(row->input.Get(), values.Get()));
    AddOptions(batch.setup().options.Get(), values.Get());
    BrokerRequest request;
    Check(PrepareRequest(values.Get(), &request));
    Check(ChooseForRequest(&request, /*for_table=*/true));
    String country;
    GetPropertySingleText(values.Get(), u"CountryCode", &country, u'"');
    row->has_country_code = !country.empty();
    row->refuses_countries = SaysMoreThanCountry(values.Get());
    row->participants = std::move(request.participants);
    row->best = BestAnswer(request.text, request.wants_address, {},
                           CompareWords(request, row->participants));
    if (!request.estimate.empty()) {
      LogLine(broker_log_, Geocoding::kLogLow, u"%s", request.estimate);
    }
    *out = std::move(row);
    return S_OK;
  });
}

}  // namespace Vrel
