// The address at a point.
//
//   ComPtr<IPropertySet> address;
//   HRESULT hr = reverse->ReverseGeocode(point.Get(), VARIANT_FALSE, address.Out());
//
// Nothing near: 0x80040217 from file-based and classic locators, E_FAIL from composites, S_FALSE and
// an empty set from those that ask a web service.
#ifndef INTERFACES_LOCATORS_REVERSE_GEOCODING_H_
#define INTERFACES_LOCATORS_REVERSE_GEOCODING_H_

#include "platform/com/com.h"

namespace Vrel {

struct IPoint;
struct IPropertySet;

struct IReverseGeocoding : IUnknown {
  static constexpr GUID kIid = Uuid("5AF33731-8B62-4DD7-897C-FAACC0CD575E");
  virtual HRESULT ReverseGeocode(IPoint* point, VARIANT_BOOL intersection, IPropertySet** out) = 0;
};

struct IReverseGeocoding2 : IUnknown {
  static constexpr GUID kIid = Uuid("8BCCF3DF-F8E8-45D6-A96D-917D3DC22EC3");
  // Options: "addrType", "langCode", "category". Null gives E_INVALIDARG. For a category that it does
  // not have, a file-based locator answers S_OK and null.
  virtual HRESULT ReverseGeocodeWithOptions(IPoint* point, IPropertySet* options,
                                            IPropertySet** out) = 0;
};

// The same for an answer that is meant to be stored. A composite passes that on.
struct IReverseGeocodingImpl : IUnknown {
  static constexpr GUID kIid = Uuid("292A5A7D-ED8A-483E-93BA-458150412DBE");
  virtual HRESULT ReverseGeocodeImpl(IPoint* point, VARIANT_BOOL intersection,
                                     IPropertySet** out) = 0;
  virtual HRESULT ReverseGeocodeWithOptionsImpl(IPoint* point, IPropertySet* options,
                                                IPropertySet** out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_REVERSE_GEOCODING_H_
