// Chooses the participants for each row of a table, on a thread of its own, while the rows before
// it are matched already.
#include "broker/broker_composite_locator.h"
#include "composite/batch/row_info.h"
#include "module/diag/logger.h"
#include "module/values/properties.h"

namespace Vrel {

HRESULT BrokerCompositeLocator::BatchSelectLocators(Geocoding::GeocodingBatch* batch) {
  constexpr char16_t kSource[] = u"BrokerCompositeLocator::_BatchSelectLocators";
  LogLine(broker_log_, Geocoding::kLogNormal, u"BatchSelectLocators start");
  Tell(kSource, u"Evaluating Broker ranks for batch");
  Check(CompositeLocator::BatchSelectLocators(batch));
  Tell(kSource, u"Broker ranks evaluated");
  LogLine(broker_log_, Geocoding::kLogNormal, u"BatchSelectLocators end");
  return S_OK;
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

void BrokerCompositeLocator::ChooseForRow(IPropertySet* address, IPropertySet* options,
                                          Geocoding::CMemRowInfo* row) {
  AddOptions(options, address);
  BrokerRequest request;
  Check(PrepareRequest(address, &request));
  Check(ChooseForRequest(&request, /*for_table=*/true));
  String country;
  GetPropertySingleText(address, u"CountryCode", &country, u'"');
  row->has_country_code = !country.empty();
  row->refuses_countries = SaysMoreThanCountry(address);
  row->participants = std::move(request.participants);
  row->best =
      BestAnswer(request.text, request.wants_address, {}, CompareWords(request, row->participants));
  if (!request.estimate.empty()) {
    LogLine(broker_log_, Geocoding::kLogLow, u"%s", request.estimate);
  }
}

}  // namespace Vrel
