// Addresses and points from the web service of a street-data vendor.
//
// Its properties, all texts, go into the URL of each request as they stand:
//
//   "ServerConnectionURL" "FindServiceName" ? query & token= "ServerCredential"
//   "ServerConnectionURL" "ReverseGeocodingServiceName" ? query & token= "ServerCredential"
#ifndef REMOTE_NAVTEQ_ADDRESS_LOCATOR_H_
#define REMOTE_NAVTEQ_ADDRESS_LOCATOR_H_

#include "remote/remote_locator.h"

namespace Vrel {

inline constexpr GUID kNAVTEQAddressLocatorClass = Uuid("85C5AFF4-4C67-4CE1-A3D6-2A64DAA9EF7F");

class NAVTEQAddressLocator final : public RemoteLocator {
 public:
  explicit NAVTEQAddressLocator(IUnknown* outer = nullptr);

  // All of them: the service has no minimum score.
  HRESULT FindMatchingCandidates(IPropertySet* address, IArray** out) override {
    return FindCandidates(address, out);
  }

 protected:
  ComPtr<RemoteLocator> Copy() const override;
  Candidates RequestCandidates(IPropertySet* address, bool for_match) override;
  ComPtr<IPropertySet> RequestAddress(double longitude, double latitude) override;

 private:
  String Ask(const String& service_name, const String& query);  // the text of the answer
  // Only candidates within the box, when there is one.
  Candidates ReadAnswer(const String& text, IEnvelope* extent) const;
};

}  // namespace Vrel

#endif  // REMOTE_NAVTEQ_ADDRESS_LOCATOR_H_
