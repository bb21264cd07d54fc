// Rates the locators of a broker for the clients in other processes. Giving it its properties
// starts the service; it ends with the object, or with the next properties.
//
//   auto matcher = CreateObject<ILocatorImpl>(kBrokerMatcherClass);
//   HRESULT hr = matcher->SetProperties(properties);
//
//   CL.Locator = Canada, Chile            the locators, and for each of them what participants of a
//   CL.Canada.Name = CanadaStreets        broker have
//   CL.SkipBadLocators = True             goes on without those that cannot be opened
//   ServedLocatorName = World             for the cache of remote locators; not required while
//   UseRemoteLocatorCache = 0             this is 0
//   BrokerIsLogged = True                 with BrokerLogPath and BrokerLogLevel
//
// The other properties are in request_rater.h, the names of what clients share with it in
// ranking_tables.h. Missing names are written into the properties.
//
// Requests carry coordinates without a reference: the locators should share one.
#ifndef BROKER_SERVICE_BROKER_MATCHER_H_
#define BROKER_SERVICE_BROKER_MATCHER_H_

#include <memory>

#include "broker/locator_cache.h"
#include "broker/service/locator_matcher.h"
#include "broker/service/service_definition_locator.h"
#include "interfaces/module/diag/logger.h"
#include "platform/system/waits.h"

namespace Vrel {

struct RankingTableNames;

inline constexpr GUID kBrokerMatcherClass = Uuid("F0D9FBB2-A15A-43B7-93F8-A9F42C019AF4");

class BrokerMatcher final : public ServiceDefinitionMinimalLocator {
 public:
  explicit BrokerMatcher(IUnknown* outer = nullptr);
  ~BrokerMatcher() override;

  // After a failure nothing runs, and the next properties start it anew.
  HRESULT SetProperties(IPropertySet* properties) override;

 protected:
  GUID ClassIdentifier() const override { return kBrokerMatcherClass; }
  const char16_t* GetErrorSource() const override { return u"\"vrelLocation.BrokerMatcher\""; }

 private:
  struct Service;

  void Start(const RankingTableNames& names);
  void Stop();
  std::vector<MatcherParticipant> ExtractLocatorInfo();
  Geocoding::CRefHandle<CLocatorCache> GetLocatorCache();
  HRESULT OpenParticipant(const String& name, const Geocoding::CRefHandle<CLocatorCache>& cache,
                          MatcherParticipant* out);

  void Log(const char* text) const;
  Geocoding::CRefHandle<Geocoding::CLoggerI> log_;  // may be empty
  // Kept open while the service restarts, so that clients still find it announced.
  std::unique_ptr<HmEvent> started_;
  std::unique_ptr<Service> service_;  // null while nothing runs
};

}  // namespace Vrel

#endif  // BROKER_SERVICE_BROKER_MATCHER_H_
