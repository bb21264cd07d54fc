// Tables of addresses. Not there yet.
#include "locators/file/orimund_locator.h"

namespace Vrel {

HRESULT OrimundLocator::MatchTable(ITable* input, const char16_t* address_fields,
                                   const char16_t* where_clause, IUnknown* output,
                                   const char16_t* output_fields, IPropertySet* fields_to_copy,
                                   ITrackCancel* tracker) {
  return MatchTable2(input, address_fields, nullptr, where_clause, output, output_fields,
                     fields_to_copy, tracker);
}

HRESULT OrimundLocator::MatchTable2(ITable*, const char16_t*, IPropertySet*, const char16_t*,
                                    IUnknown*, const char16_t*, IPropertySet*, ITrackCancel*) {
  return E_NOTIMPL;
}
HRESULT OrimundLocator::MatchRecordBatch(ITable*, const char16_t*, const char16_t*, ITable*,
                                         const char16_t*, const char16_t*, const char16_t*,
                                         ITrackCancel*) {
  return E_NOTIMPL;
}
HRESULT OrimundLocator::MatchRowBatch(ICursor* rows, const char16_t* address_fields,
                                      IRowSink* output, const char16_t* output_fields,
                                      IPropertySet* fields_to_copy, ITrackCancel* tracker) {
  return MatchRowBatch2(rows, address_fields, nullptr, output, output_fields, fields_to_copy,
                        tracker);
}
HRESULT OrimundLocator::MatchRowBatch2(ICursor*, const char16_t*, IPropertySet*, IRowSink*,
                                       const char16_t*, IPropertySet*, ITrackCancel*) {
  return E_NOTIMPL;
}

}  // namespace Vrel
