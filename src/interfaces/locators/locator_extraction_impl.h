// The build of suggestions asks a locator for the labels of its records.
#ifndef INTERFACES_LOCATORS_LOCATOR_EXTRACTION_IMPL_H_
#define INTERFACES_LOCATORS_LOCATOR_EXTRACTION_IMPL_H_

#include <cstdint>

#include "interfaces/engine/parser/parser_query.h"

namespace Vrel {

struct ILocatorExtractionImpl : IUnknown {
  static constexpr GUID kIid = Uuid("461AF024-6D11-43B4-AB37-C158ED9096C9");
  // Hands out the labels of all records, in their order. All texts may be null.
  virtual HRESULT WriteSuggestionData(VARIANT_BOOL house_numbers, VARIANT_BOOL postal_codes,
                                      const char16_t* country_code, const char16_t* custom_steps,
                                      const char16_t* custom_format, const char16_t* format,
                                      VARIANT_BOOL formatter_mode,
                                      const LabelReceiver& receive) = 0;
  // The labels of one record. `record` must be given and is not read.
  virtual HRESULT ReadSuggestionData(VARIANT_BOOL house_numbers, IDatabaseRecord* record,
                                     int32_t record_id, VARIANT_BOOL formatter,
                                     IPropertySet** out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_LOCATOR_EXTRACTION_IMPL_H_
