// Batches whose answers go into a table that has a row for each address already, and from rows to
// rows. IAddressGeocoding::MatchTable makes new rows.
//
// Field names are comma lists; where clauses, trackers and options may be null. `fields_to_copy`
// gives output fields and the input fields that they repeat: an empty set for none, null is refused.
#ifndef INTERFACES_LOCATORS_BATCH_GEOCODING_H_
#define INTERFACES_LOCATORS_BATCH_GEOCODING_H_

#include "platform/com/com.h"

namespace Vrel {

struct ICursor;
struct IPropertySet;
struct IRowSink;
struct ITable;
struct ITrackCancel;

struct IBatchGeocoding : IUnknown {
  static constexpr GUID kIid = Uuid("3A051259-C1D1-4E8F-BB6F-091F84B170C9");
  // The answer to an input row goes into the output row with the same key.
  virtual HRESULT MatchRecordBatch(ITable* input, const char16_t* address_fields,
                                   const char16_t* input_key, ITable* output,
                                   const char16_t* output_fields, const char16_t* output_key,
                                   const char16_t* where_clause, ITrackCancel* tracker) = 0;
  virtual HRESULT MatchRowBatch(ICursor* rows, const char16_t* address_fields, IRowSink* output,
                                const char16_t* output_fields, IPropertySet* fields_to_copy,
                                ITrackCancel* tracker) = 0;
};

struct IBatchGeocoding2 : IBatchGeocoding {
  static constexpr GUID kIid = Uuid("3334764C-4780-44E5-886E-77AD5321E534");
  using Extends = IBatchGeocoding;
  virtual HRESULT MatchRowBatch2(ICursor* rows, const char16_t* address_fields,
                                 IPropertySet* options, IRowSink* output,
                                 const char16_t* output_fields, IPropertySet* fields_to_copy,
                                 ITrackCancel* tracker) = 0;
  virtual HRESULT MatchTable2(ITable* input, const char16_t* address_fields, IPropertySet* options,
                              const char16_t* where_clause, IUnknown* output,
                              const char16_t* output_fields, IPropertySet* fields_to_copy,
                              ITrackCancel* tracker) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_BATCH_GEOCODING_H_
