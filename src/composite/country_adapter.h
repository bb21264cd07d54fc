// Lets only those answers of a locator through that belong to one participant of a broker: those
// that its selection takes, and those that come from the source of a suggestion. Brokers put it in
// front of a shared locator.
//
//   auto adapter = MakeObject<CountryAdapter>();
//   HRESULT hr = adapter->Initialize(participant.locator.Get(), participant);
//   if (Succeeded(hr)) participant.SetLocator(adapter.Get());
//
// The participant's selection must have been read by then. The adapter may outlive the participant.
#ifndef COMPOSITE_COUNTRY_ADAPTER_H_
#define COMPOSITE_COUNTRY_ADAPTER_H_

#include <memory>

#include "composite/forwarding_locator.h"
#include "composite/working_locator.h"
#include "locators/batch/batch_request.h"

namespace Vrel {

class CountryAdapter final : public TableMembers<ForwardingLocator> {
 public:
  CountryAdapter() : WithFaces(E_INVALIDARG) {}
  HRESULT Initialize(ILocator* locator, const WL& participant);

  // An answer of another participant, or none, is "U" with an empty point.
  HRESULT GeocodeAddress(IPropertySet* address, IPropertySet** match) override;
  HRESULT FindCandidates(IPropertySet* address, IArray** out) override;
  HRESULT FindMatchingCandidates(IPropertySet* address, IArray** out) override;
  // S_FALSE without an answer.
  HRESULT ReverseGeocode(IPoint* point, VARIANT_BOOL intersection, IPropertySet** out) override;

 protected:
  // Row by row, so that each answer is looked at. A cancel is a success, with the rows that were
  // finished.
  HRESULT MatchBatch(const BatchRequest& request) override;
  HRESULT Run(const std::function<HRESULT()>& call) override {
    return locator_ ? Guard(call) : E_UNEXPECTED;
  }

 private:
  template <class I>
  HRESULT FindCandidates(IPropertySet* address, HRESULT (I::*find)(IPropertySet*, IArray**),
                         IArray** out);

  RequestFilter filter_;  // a copy of the participant's
};

}  // namespace Vrel

#endif  // COMPOSITE_COUNTRY_ADAPTER_H_
