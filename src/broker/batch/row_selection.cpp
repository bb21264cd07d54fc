// Chooses the participants for each row of a table, on a thread of its own, while the rows before
// it are matched already.
#include "broker/batch/row_selection.h"

#include <algorithm>

#include "broker/batch/address_estimate.h"
#include "module/diag/logger.h"
#include "module/values/properties.h"

namespace Vrel {

using Geocoding::CMemRowInfo;
using Geocoding::GeocodingBatch;

HRESULT BrokerCompositeLocator::BatchSelectLocators(GeocodingBatch* batch,
                                                    const BatchRequestFields& fields) {
  constexpr char16_t kSource[] = u"BrokerCompositeLocator::_BatchSelectLocators";
  return Guard([&] {
    LogLine(broker_log_, Geocoding::kLogNormal, u"BatchSelectLocators start");
    BatchChoice choice;
    if (const HRESULT hr = ReadBatchChoice(*batch, &choice); Failed(hr)) return hr;
    Tell(kSource, u"Evaluating Broker ranks for batch");
    std::unique_ptr<CMemRowInfo> row;
    while (IsThere(ChooseForNextRow(*batch, fields, choice, &row)) &&
           IsThere(batch->Add(std::move(row)))) {
    }
    Tell(kSource, u"Broker ranks evaluated");
    LogLine(broker_log_, Geocoding::kLogNormal, u"BatchSelectLocators end");
    return S_OK;
  });
}

HRESULT BrokerCompositeLocator::ReadBatchChoice(const GeocodingBatch& batch, BatchChoice* out) {
  return Guard([&] {
    String category;
    bool is_direct = false;
    if (IPropertySet* const options = batch.setup().options.Get()) {
      GetPropertyAsString(options, u"category", &category);
      GetPropertyAsString(options, u"sourceCountry", &out->country);
      Variant directly;
      if (Succeeded(options->GetProperty(u"useServiceDirectly", directly.Out()))) {
        if (directly.Kind() != VT_BOOL) return E_INVALIDARG;
        is_direct = directly.Get().boolVal != 0;
      }
    }
    if (!category.empty()) {
      if (!SelectLocatorsByCategory(nullptr, category, &out->classes) || out->classes.empty()) {
        return RefuseCategory(IBatchGeocoding2::kIid);
      }
      out->with_interest = std::ranges::find(out->classes, kPointsOfInterest) != out->classes.end();
      return S_OK;
    }
    const auto indexes_of = [&](ParticipantKind kind, bool for_batch) {
      std::vector<size_t> indexes;
      for (const ChosenParticipant& each : ParticipantsOfKind(kind, for_batch)) {
        if (batch.TakesPart(each.participant->index)) indexes.push_back(each.participant->index);
      }
      return indexes;
    };
    if (!is_direct) {
      out->gazetteers = indexes_of(kGazetteer, /*for_batch=*/true);
      out->coordinates = indexes_of(kGeoCoordinate, /*for_batch=*/true);
    }
    if (out->country.empty()) out->countries = indexes_of(kGeoName, /*for_batch=*/false);
    return S_OK;
  });
}

HRESULT BrokerCompositeLocator::ChooseForNextRow(const GeocodingBatch& batch,
                                                 const BatchRequestFields& fields,
                                                 const BatchChoice& choice,
                                                 std::unique_ptr<CMemRowInfo>* out) {
  return Guard([&] {
    auto row = std::make_unique<CMemRowInfo>();
    const HRESULT hr = batch.setup().rows->NextInputRow(row->input.Out(), row->output.Out());
    if (hr != S_OK) return hr;
    const ComPtr<IPropertySet> values = fields.MakeRequest(row->input.Get());
    if (!choice.country.empty()) {
      Check(values->SetProperty(u"CountryCode", Variant(choice.country)));
    }
    BrokerRequest request;
    Check(PrepareRequest(values.Get(), &request));

    const auto add_chosen = [&] {
      for (const ChosenParticipant& each : request.participants) {
        if (!batch.TakesPart(each.participant->index)) continue;
        row->services[CMemRowInfo::kCountry].participants.push_back(each.participant->index);
        row->ratings.push_back(each.tier);
      }
    };
    if (choice.classes.empty()) {
      Check(ChooseForRequest(&request));
      add_chosen();
    }
    for (const int32_t category_class : choice.classes) {
      Check(ChooseForCategory(category_class, choice.with_interest, &request));
      add_chosen();
    }
    row->services[CMemRowInfo::kGazetteer].participants = choice.gazetteers;
    row->services[CMemRowInfo::kGeoCoordinate].participants = choice.coordinates;
    row->services[CMemRowInfo::kGeoName].participants = choice.countries;
    row->explicit_country = request.has_explicit_country;
    row->address_expected = CountInputWords(request.inputs, settings_.separators).has_digit;
    String country;
    GetPropertySingleText(values.Get(), u"CountryCode", &country, u'"');
    row->has_country_code = !country.empty();
    row->text = request.text;
    if (settings_.matcher_version >= 260) {
      ComPtr<CLocatorMatcherI> matcher;
      uint32_t kind = 0;
      String description;
      Check(GetMatcher(&matcher));
      Check(matcher->Recognize(request.text.c_str(), &kind, &description));
      LogLine(broker_log_, Geocoding::kLogLow, u"%s estimate desc: %s", request.text, description);
      row->estimate = MakeObject<CAddressEstimate>(
          AddressEstimateRecord{static_cast<int32_t>(kind), description});
    }
    *out = std::move(row);
    return S_OK;
  });
}

}  // namespace Vrel
