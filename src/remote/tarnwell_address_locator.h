// Addresses and points from the Tarnwell web service, which knows one country whose addresses are
// written in Chinese.
//
// Its properties go into the URL of each request as they stand:
//
//   "GeocodingServicesConnectionURL" "GeocodingCredential" / "GeocodingServiceName" ? query
//   "GeocodingServicesConnectionURL" "ReverseGeocodingCredential" / "ReverseGeocodingServiceName"
//       ? query
//   "MapServiceConnectionURL" "MapCredential" /City/MapServer/0/query ? point      (version 1.0)
//
// "UseService_1.0" and "UseService_2.1" choose an older version of the service. Without either,
// only addresses whose city is known are asked for. The cities are the locator's metadata
// (divisions.h), so its workspace must be set before its properties.
//
// "RecalculateScore" and "ScoreMapping" say how the service's scores are read (tarnwell_answers.h),
// "MinimumMatchScore" and "MinimumCandidateScore" what becomes of the candidates. Rules that have the
// second one keep it.
#ifndef REMOTE_TARNWELL_ADDRESS_LOCATOR_H_
#define REMOTE_TARNWELL_ADDRESS_LOCATOR_H_

#include <optional>

#include "remote/remote_locator.h"
#include "remote/tarnwell_answers.h"

namespace Vrel {

inline constexpr GUID kTarnwellAddressLocatorClass = Uuid("B14A53FF-BA8A-4115-88DD-109BE5AACC78");

struct TarnwellSettings : RemoteSettings {
  TarnwellScoring scoring;
  // These two are saved only when the properties had them.
  bool has_recalculate = false;
  StringArray score_mapping;
  std::shared_ptr<const Divisions> divisions;  // never null
};

class TarnwellAddressLocator final : public RemoteLocator {
 public:
  explicit TarnwellAddressLocator(IUnknown* outer = nullptr);

 protected:
  // The two scores, from 0 to 100: else E_INVALIDARG.
  HRESULT ReadSetting(const LocatorSetting& setting, Variant* out) override;
  HRESULT WriteSetting(const LocatorSetting& setting, const Variant& value) override;
  ComPtr<RemoteLocator> Copy() const override;
  std::shared_ptr<const RemoteSettings> CompleteSettings(RemoteSettings read,
                                                         IPropertySet* properties) const override;
  void SaveMore(IPropertySet* properties) const override;
  Candidates RequestCandidates(IPropertySet* address, bool for_match) override;
  ComPtr<IPropertySet> RequestAddress(double longitude, double latitude) override;

 private:
  const TarnwellSettings& Own() const { return static_cast<const TarnwellSettings&>(settings()); }
  // 230, 210 or 100.
  int32_t ServiceVersion() const;
  // The code of the city that the point lies in; empty when it is not known.
  String FetchCityCode(double longitude, double latitude);
};

}  // namespace Vrel

#endif  // REMOTE_TARNWELL_ADDRESS_LOCATOR_H_
