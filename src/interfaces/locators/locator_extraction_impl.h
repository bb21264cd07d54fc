// For hosts that make lists of what a locator knows: the labels of its records, as suggestions show them.
#ifndef INTERFACES_LOCATORS_LOCATOR_EXTRACTION_IMPL_H_
#define INTERFACES_LOCATORS_LOCATOR_EXTRACTION_IMPL_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct IDatabaseRecord;
struct IPropertySet;

struct ILocatorExtractionImpl : IUnknown {
  static constexpr GUID kIid = Uuid("461AF024-6D11-43B4-AB37-C158ED9096C9");
  // Writes the label of each record, in their order, into files. Texts after the path may be null;
  // `empty_labels` counts the records without a label. All numbers are little-endian:
  //
  //   <label_file>     u64 records, u64 bytes of text, the labels as UTF-16, each with a line feed
  //   <label_file>id   u64 records, then for each u64: those of one feature have the same, but for 0
  //   <label_file>hn   u64 records, then for each u16: where the house number belongs in the label
  //   <label_file>pc   u64 records, then for each u8, u8: where the postal code stands, and its length
  //
  // 0xFFFF means that there is none. The last one is there only with postal codes.
  virtual HRESULT WriteSuggestionData(int32_t house_number_mode, int32_t postal_code_mode,
                                      const char16_t* label_file, const char16_t* country_code,
                                      const char16_t* custom_steps, const char16_t* custom_format,
                                      const char16_t* format, int32_t formatter_mode,
                                      VARIANT_BOOL quiet, uint32_t* empty_labels) = 0;
  // The labels of one record. `record` must be given and is not read.
  virtual HRESULT ReadSuggestionData(VARIANT_BOOL house_numbers, IDatabaseRecord* record,
                                     int32_t record_id, VARIANT_BOOL formatter,
                                     IPropertySet** out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_LOCATOR_EXTRACTION_IMPL_H_
