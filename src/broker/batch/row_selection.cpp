// Chooses the participants for each row of a table, on a thread of its own, while the rows before
// it are matched already.
#include <algorithm>

#include "broker/batch/address_estimate.h"
#include "broker/broker_composite_locator.h"
#include "composite/batch/geocoding_batch.h"
#include "module/values/properties.h"

namespace Vrel {

using Geocoding::CMemRowInfo;

HRESULT BrokerCompositeLocator::BatchSelectLocators(Geocoding::GeocodingBatch* batch,
                                                    const BatchRequestFields& fields) {
  constexpr char16_t kSource[] = u"BrokerCompositeLocator::_BatchSelectLocators";
  return Guard([&] {
    const auto indexes_of = [&](const ChosenParticipants& list) {
      std::vector<size_t> indexes;
      for (const ChosenParticipant& each : list) {
        if (batch->TakesPart(each.participant->index)) indexes.push_back(each.participant->index);
      }
      return indexes;
    };
    // What the host says of all rows.
    IPropertySet* const options = batch->setup().options.Get();
    String category, country;
    bool is_direct = false;
    std::vector<int32_t> classes;
    if (options) {
      GetPropertyAsString(options, u"category", &category);
      GetPropertyAsString(options, u"sourceCountry", &country);
      Variant directly;
      if (Succeeded(options->GetProperty(u"useServiceDirectly", directly.Out()))) {
        if (directly.Kind() != VT_BOOL) return E_INVALIDARG;
        is_direct = directly.Get().boolVal != 0;
      }
    }
    if (!category.empty() &&
        (!SelectLocatorsByCategory(nullptr, category, &classes) || classes.empty())) {
      return RefuseCategory(IBatchGeocoding2::kIid);
    }
    const bool with_interest = std::ranges::find(classes, kPointsOfInterest) != classes.end();
    std::vector<size_t> gazetteers, coordinates, countries;
    if (category.empty() && !is_direct) {
      gazetteers = indexes_of(ParticipantsOfKind(kGazetteer, /*for_batch=*/true));
      coordinates = indexes_of(ParticipantsOfKind(kGeoCoordinate, /*for_batch=*/true));
    }
    if (category.empty() && country.empty()) {
      countries = indexes_of(ParticipantsOfKind(kGeoName, /*for_batch=*/false));
    }

    Tell(kSource, u"Evaluating Broker ranks for batch");
    for (;;) {
      auto row = std::make_unique<CMemRowInfo>();
      HRESULT hr = batch->setup().rows->NextInputRow(row->input.Out(), row->output.Out());
      Check(hr);
      if (hr != S_OK) break;
      const ComPtr<IPropertySet> values = fields.MakeRequest(row->input.Get());
      if (!country.empty()) Check(values->SetProperty(u"CountryCode", Variant(country)));
      BrokerRequest request;
      Check(PrepareRequest(values.Get(), &request));

      const auto add_chosen = [&] {
        for (const ChosenParticipant& each : request.participants) {
          if (!batch->TakesPart(each.participant->index)) continue;
          row->services[CMemRowInfo::kCountry].participants.push_back(each.participant->index);
          row->ratings.push_back(each.tier);
        }
      };
      if (category.empty()) {
        Check(ChooseForRequest(&request));
        add_chosen();
      }
      for (const int32_t category_class : classes) {
        Check(ChooseForCategory(category_class, with_interest, &request));
        add_chosen();
      }
      row->services[CMemRowInfo::kGazetteer].participants = gazetteers;
      row->services[CMemRowInfo::kGeoCoordinate].participants = coordinates;
      row->services[CMemRowInfo::kGeoName].participants = countries;
      row->explicit_country = request.has_explicit_country;
      row->address_expected = CountInputWords(request.inputs, settings_.separators).has_digit;
      String own_country;
      GetPropertyAsString(values.Get(), u"CountryCode", &own_country);
      row->has_country_code = !own_country.empty();
      row->text = request.text;
      if (settings_.matcher_version >= 260) {
        ComPtr<CLocatorMatcherI> matcher;
        uint32_t kind = 0;
        String description;
        Check(GetMatcher(&matcher));
        Check(matcher->Recognize(request.text.c_str(), &kind, &description));
        row->estimate = MakeObject<CAddressEstimate>(
            AddressEstimateRecord{static_cast<int32_t>(kind), description, request.text});
      }
      hr = batch->Add(std::move(row));
      Check(hr);
      if (hr != S_OK) break;
    }
    Tell(kSource, u"Broker ranks evaluated");
    return S_OK;
  });
}

}  // namespace Vrel
