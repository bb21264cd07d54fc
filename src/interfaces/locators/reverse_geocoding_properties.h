// How far from a point reverse geocoding looks for an address.
#ifndef INTERFACES_LOCATORS_REVERSE_GEOCODING_PROPERTIES_H_
#define INTERFACES_LOCATORS_REVERSE_GEOCODING_PROPERTIES_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct IReverseGeocodingProperties : IUnknown {
  static constexpr GUID kIid = Uuid("B693864F-4485-4D9A-A69E-3AA66153F44D");
  virtual HRESULT GetReverseDistance(double* out) = 0;
  virtual HRESULT SetReverseDistance(double distance) = 0;    // classic: below 0 E_INVALIDARG
  virtual HRESULT GetReverseDistanceUnits(int32_t* out) = 0;  // a DistanceUnit
  virtual HRESULT SetReverseDistanceUnits(int32_t units) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_REVERSE_GEOCODING_PROPERTIES_H_
