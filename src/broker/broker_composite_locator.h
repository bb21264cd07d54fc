// A composite locator that asks only those of its many participants that fit a request: by country,
// kind of place and rank.
//
// Its tables go through the tiers of CBatchGeocodingDispatcherBroker. Participants that are used
// directly get the options of a batch with their own name as "sourceCountry".
#ifndef BROKER_BROKER_COMPOSITE_LOCATOR_H_
#define BROKER_BROKER_COMPOSITE_LOCATOR_H_

#include "composite/composite_locator.h"
#include "interfaces/module/diag/locator_logger.h"
#include "interfaces/module/diag/logger.h"

namespace Vrel {

inline constexpr GUID kBrokerCompositeLocatorClass = Uuid("D5B5313F-308A-4E55-B422-5694A9981CD8");

class BrokerCompositeLocator : public CompositeLocator {
 public:
  explicit BrokerCompositeLocator(IUnknown* outer = nullptr) : CompositeLocator(outer) {}

 protected:
  GUID ClassIdentifier() const override { return kBrokerCompositeLocatorClass; }
  const char16_t* GetErrorSource() const override {
    return u"\"vrelLocation.BrokerCompositeLocator\"";
  }
  HRESULT CreateBatchDispatcher(
      std::unique_ptr<Geocoding::CBatchGeocodingDispatcherBase>* out) override;
  HRESULT DescribeBatchParticipant(const WL& participant, const String& columns,
                                   IPropertySet* options,
                                   Geocoding::BatchParticipant* out) override;

  Geocoding::CRefHandle<Geocoding::CLoggerI> broker_log_;  // may be empty
  ComPtr<ILocatorLogger> locator_logger_;                  // the host's; may be null
};

}  // namespace Vrel

#endif  // BROKER_BROKER_COMPOSITE_LOCATOR_H_
