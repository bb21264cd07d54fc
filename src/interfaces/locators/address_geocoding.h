// The one best answer to an address, and whole tables of addresses.
//
//   ComPtr<IPropertySet> address = NewPropertySet(), match;
//   address->SetProperty(u"Street", Variant(u"Hauptstr. 7"));
//   if (HRESULT hr = geocoding->GeocodeAddress(address.Get(), match.Out()); Failed(hr)) return hr;
//   match->GetProperty(u"Status", status.Out());          // "M" matched, "T" tied, "U" unmatched
#ifndef INTERFACES_LOCATORS_ADDRESS_GEOCODING_H_
#define INTERFACES_LOCATORS_ADDRESS_GEOCODING_H_

#include "platform/com/com.h"

namespace Vrel {

struct IFields;
struct IPropertySet;
struct ITable;
struct ITrackCancel;

struct IAddressGeocoding : IUnknown {
  static constexpr GUID kIid = Uuid("600A589A-DDC1-11D3-9F74-00C04F8ED1C4");
  virtual HRESULT GetMatchFields(IFields** out) = 0;  // the names in an answer
  // No match is a success: "Status" is "U" and "Shape" an empty point.
  virtual HRESULT GeocodeAddress(IPropertySet* address, IPropertySet** match) = 0;
  // Field names are comma lists; the where clause may be null. `address_fields` has a place for each
  // of IAddressInputs::GetAddressFields, empty without a column, and behind them one for a column
  // with whole addresses. Count the fields: four need ",,,,address". `output_fields` has columns for
  // the fields of GetMatchFields, under the same names; one with another name gets the field of its
  // place when the list has a column for each field, or only columns with other names, else no value.
  // `fields_to_copy` gives output fields and the input fields that they repeat; it may be empty, but
  // null gives E_INVALIDARG. Completing locators: E_NOTIMPL.
  virtual HRESULT MatchTable(ITable* input, const char16_t* address_fields,
                             const char16_t* where_clause, IUnknown* output,
                             const char16_t* output_fields, IPropertySet* fields_to_copy,
                             ITrackCancel* tracker) = 0;
  virtual HRESULT CheckLocatorValid() = 0;  // S_OK, or the reason why it cannot work
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_ADDRESS_GEOCODING_H_
