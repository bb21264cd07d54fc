// The build of suggestions asks a locator for the labels of its records.
#ifndef INTERFACES_LOCATORS_RECORD_LABELS_H_
#define INTERFACES_LOCATORS_RECORD_LABELS_H_

#include "interfaces/engine/parser/parser_query.h"

namespace Vrel {

struct IRecordLabels : IUnknown {
  static constexpr GUID kIid = Uuid("D44222F1-13A4-401B-8181-D00A2F58078C");
  // Hands out the labels of all records, in their order. All texts may be null.
  virtual HRESULT ReadLabels(VARIANT_BOOL house_numbers, VARIANT_BOOL postal_codes,
                             const char16_t* country_code, const char16_t* custom_steps,
                             const char16_t* custom_format, const char16_t* format,
                             VARIANT_BOOL formatter_mode, const LabelReceiver& receive) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_RECORD_LABELS_H_
