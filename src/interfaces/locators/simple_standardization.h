// Takes addresses apart without matching them.
#ifndef INTERFACES_LOCATORS_SIMPLE_STANDARDIZATION_H_
#define INTERFACES_LOCATORS_SIMPLE_STANDARDIZATION_H_

#include "platform/com/com.h"

namespace Vrel {

struct IFields;
struct IPropertySet;
struct ITable;
struct ITrackCancel;

struct ISimpleStandardization : IUnknown {
  static constexpr GUID kIid = Uuid("1BB3B08B-45FC-43F3-A141-928881076C38");
  // Field names are comma lists. Only the filter, an SQL condition, and the tracker may be null.
  virtual HRESULT StandardizeTable(ITable* input, const char16_t* address_fields,
                                   const char16_t* filter, IUnknown* output,
                                   const char16_t* output_fields, IPropertySet* properties,
                                   ITrackCancel* tracker) = 0;
  virtual HRESULT GetStandardizationFields(IFields** out) = 0;  // the names in an answer
  virtual HRESULT StandardizeAddress(const char16_t* address, IPropertySet** out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_SIMPLE_STANDARDIZATION_H_
