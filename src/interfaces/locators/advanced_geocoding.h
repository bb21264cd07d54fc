// Geocoding of standardized addresses: property sets with the fields of GetStandardizedFields.
#ifndef INTERFACES_LOCATORS_ADVANCED_GEOCODING_H_
#define INTERFACES_LOCATORS_ADVANCED_GEOCODING_H_

#include "interfaces/locators/address_geocoding.h"
#include "platform/com/com.h"

namespace Vrel {

// Names used only through pointers need no definition here; a caller that uses their members
// includes it. IFields, IPropertySet, ITable and ITrackCancel are already declared by
// address_geocoding.h.
struct IArray;
struct ICursor;
struct IRowSink;

// Clients reach members by their position in the virtual table, behind those of IAddressGeocoding,
// so inserting or reordering any breaks callers that are already built.
struct IAdvancedGeocoding : IAddressGeocoding {
  static constexpr GUID kIid = Uuid("E0F10B74-EB7C-11D2-9F47-00C04F8ED1C4");
  using Extends = IAddressGeocoding;
  virtual HRESULT GetStandardizedFields(IFields** out) = 0;
  // The member of this name of IBatchGeocoding: same arguments, same body.
  virtual HRESULT MatchRecordBatch(ITable* input, const char16_t* address_fields,
                                   const char16_t* input_key, ITable* output,
                                   const char16_t* output_fields, const char16_t* output_key,
                                   const char16_t* where_clause, ITrackCancel* tracker) = 0;
  // By the COM rule for out parameters, the caller releases what it gets in `match`.
  virtual HRESULT GeocodeStandardized(IPropertySet* address, IPropertySet** match) = 0;
  virtual HRESULT FindStandardizedCandidates(IPropertySet* address, IArray** out) = 0;
};

// An interface of its own leaves the table of IAdvancedGeocoding unchanged; callers holding that
// one ask for this with QueryInterface, which may fail.
struct IAdvancedGeocoding2 : IAdvancedGeocoding {
  static constexpr GUID kIid = Uuid("79D7D550-9268-4B98-B147-FA5DFB3869D5");
  using Extends = IAdvancedGeocoding;
  // A true VARIANT_BOOL is -1, so compare `is_intersection` with 0, not with 1.
  virtual HRESULT MatchAddressWithIntersectionFlag(IPropertySet* address,
                                                   VARIANT_BOOL* is_intersection,
                                                   IPropertySet** match) = 0;
  // As MatchRecordBatch.
  virtual HRESULT MatchRowBatch(ICursor* rows, const char16_t* address_fields, IRowSink* output,
                                const char16_t* output_fields, IPropertySet* fields_to_copy,
                                ITrackCancel* tracker) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_ADVANCED_GEOCODING_H_
