// Street intersections.
#ifndef INTERFACES_LOCATORS_INTERSECTION_GEOCODING_H_
#define INTERFACES_LOCATORS_INTERSECTION_GEOCODING_H_

#include "platform/com/com.h"

namespace Vrel {

// Tells whether an address is a street intersection and which fields its candidates have. The
// derived interface adds the search for addresses already standardized, answered with one property
// set or an array.
struct IArray;
struct IFields;
struct IPropertySet;

struct IIntersectionGeocoding : IUnknown {
  static constexpr GUID kIid = Uuid("5CD1B646-774C-11D3-9F61-00C04F8ED1C4");
  virtual HRESULT GetIntersectionCandidateFields(IFields** out) = 0;
  // The verdict is in `out`; a successful HRESULT alone does not mean that there is an
  // intersection.
  virtual HRESULT DetectIntersection(IPropertySet* address, VARIANT_BOOL* out) = 0;
};

// The same for standardized addresses.
struct IAdvancedIntersectionGeocoding : IIntersectionGeocoding {
  static constexpr GUID kIid = Uuid("3466EB04-6482-11D3-9F57-00C04F6BDF06");
  using Extends = IIntersectionGeocoding;
  virtual HRESULT GetStandardizedIntersectionFields(IFields** out) = 0;
  virtual HRESULT GeocodeStandardizedIntersection(IPropertySet* address, IPropertySet** match) = 0;
  virtual HRESULT FindStandardizedIntersections(IPropertySet* address, IArray** out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_INTERSECTION_GEOCODING_H_
