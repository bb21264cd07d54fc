// The build of suggestions asks a locator for the labels of its records.
#ifndef INTERFACES_LOCATORS_LOCATOR_EXTRACTION_IMPL_H_
#define INTERFACES_LOCATORS_LOCATOR_EXTRACTION_IMPL_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct IDatabaseRecord;
struct IPropertySet;

struct ILocatorExtractionImpl : IUnknown {
  static constexpr GUID kIid = Uuid("461AF024-6D11-43B4-AB37-C158ED9096C9");
  // Writes all labels into a file. Texts after its path may be null; `empty_labels` counts the
  // records without a label.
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
