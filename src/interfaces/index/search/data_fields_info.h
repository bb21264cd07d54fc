// The data fields of an index, in order. Texts belong to the object.
#ifndef INTERFACES_INDEX_SEARCH_DATA_FIELDS_INFO_H_
#define INTERFACES_INDEX_SEARCH_DATA_FIELDS_INFO_H_

#include <cstdint>

#include "interfaces/module/core/counting.h"

namespace Vrel {

struct CDataFieldsInfoI {
  virtual uint32_t GetFieldCount() = 0;
  virtual bool GetFieldName(uint32_t field, const char16_t** out) = 0;  // false beyond the count
  virtual bool GetFieldType(uint32_t field, const char16_t** out) = 0;  // "geometry" for "Shape"
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CDataFieldsInfoI() = default;
};

}  // namespace Vrel

#endif  // INTERFACES_INDEX_SEARCH_DATA_FIELDS_INFO_H_
