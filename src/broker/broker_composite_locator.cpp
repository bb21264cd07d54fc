#include "broker/broker_composite_locator.h"

#include "broker/batch/broker_dispatcher.h"
#include "composite/batch/geocoding_batch.h"
#include "platform/data/property_set.h"

namespace Vrel {

HRESULT BrokerCompositeLocator::CreateBatchDispatcher(
    std::unique_ptr<Geocoding::CBatchGeocodingDispatcherBase>* out) {
  return Guard([&] {
    *out = std::make_unique<Geocoding::CBatchGeocodingDispatcherBroker>(broker_log_,
                                                                        locator_logger_.Get());
  });
}

HRESULT BrokerCompositeLocator::DescribeBatchParticipant(const WL& participant,
                                                         const String& columns,
                                                         IPropertySet* options,
                                                         Geocoding::BatchParticipant* out) {
  return Guard([&] {
    Check(CompositeLocator::DescribeBatchParticipant(participant, columns, options, out));
    if (!participant.flags.use_directly) return S_OK;
    ComPtr<IPropertySet> own = NewPropertySet();
    if (options) Check(CopyPropertySet(options, own.Out()));
    Check(own->SetProperty(u"useServiceDirectly", Variant(true)));
    Check(own->SetProperty(u"sourceCountry", Variant(participant.name)));
    out->options = own;
    return S_OK;
  });
}

}  // namespace Vrel
