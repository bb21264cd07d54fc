// Shows what a BrokerMatcher in another process thinks of an address.
//
//   auto client = CreateObject<ILocatorImpl>(kBrokerClientClass);
//   HRESULT hr = client->SetProperties(properties);
//   client.As<IAddressCandidates>()->FindCandidates(request, found.Out());
//
// The request has the address as "Single Line Input" or "Full Address". The one candidate has the
// locators and their ranks as "Match_addr": "Canada(2048), Chile(12)". What went wrong stands there
// too, see broker_client.cpp, and in the diagnostic log.
//
// The names of what the two processes share are those of ranking_tables.h; all have defaults.
#ifndef BROKER_SERVICE_BROKER_CLIENT_H_
#define BROKER_SERVICE_BROKER_CLIENT_H_

#include "broker/service/ranking_client.h"
#include "broker/service/service_definition_locator.h"
#include "interfaces/locators/address_candidates.h"
#include "interfaces/locators/single_line_address_input.h"

namespace Vrel {

inline constexpr GUID kBrokerClientClass = Uuid("E27F7738-ECDE-4174-8AD3-A2A38A2EAD34");

class BrokerClient final : public WithFaces<ServiceDefinitionMinimalLocator, IAddressCandidates2,
                                            ISingleLineAddressInput> {
 public:
  explicit BrokerClient(IUnknown* outer = nullptr) : WithFaces(outer) {}

  // Does not wait for a matcher. The first request does, for up to five minutes.
  HRESULT SetProperties(IPropertySet* properties) override;

  HRESULT GetCandidateFields(IFields** out) override;
  HRESULT FindCandidates(IPropertySet* address, IArray** out) override;
  HRESULT FindMatchingCandidates(IPropertySet* address, IArray** out) override {
    return FindCandidates(address, out);
  }
  HRESULT GetSingleLineAddressField(IField** out) override;
  HRESULT GetSingleLineFieldNames(VARIANT* out) override;

 protected:
  GUID ClassIdentifier() const override { return kBrokerClientClass; }
  const char16_t* GetErrorSource() const override { return u"\"vrelLocation.BrokerClient\""; }

 private:
  String RequestRanking(IPropertySet* address);

  RankingClient client_;
};

}  // namespace Vrel

#endif  // BROKER_SERVICE_BROKER_CLIENT_H_
