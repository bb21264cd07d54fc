// Lists of reference tables, of their fields and of their indexes: three enumerators with the same
// members. A list has one cursor for all who hold it.
#ifndef INTERFACES_STYLES_ENUM_REFERENCE_DATA_TABLE_H_
#define INTERFACES_STYLES_ENUM_REFERENCE_DATA_TABLE_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct IReferenceDataField;
struct IReferenceDataIndex;
struct IReferenceDataTable;

struct IEnumReferenceDataTable : IUnknown {
  static constexpr GUID kIid = Uuid("BA6A5D7F-10C7-11D4-9F7C-00C04F8ED1C4");
  virtual HRESULT Count(int32_t* out) = 0;
  virtual HRESULT Next(IReferenceDataTable** out) = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() = 0;
};

struct IEnumReferenceDataField : IUnknown {
  static constexpr GUID kIid = Uuid("BA6A5D85-10C7-11D4-9F7C-00C04F8ED1C4");
  virtual HRESULT Count(int32_t* out) = 0;
  virtual HRESULT Next(IReferenceDataField** out) = 0;
  virtual HRESULT Reset() = 0;
};

struct IEnumReferenceDataIndex : IUnknown {
  static constexpr GUID kIid = Uuid("BA6A5D82-10C7-11D4-9F7C-00C04F8ED1C4");
  virtual HRESULT Count(int32_t* out) = 0;
  virtual HRESULT Next(IReferenceDataIndex** out) = 0;
  virtual HRESULT Reset() = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_STYLES_ENUM_REFERENCE_DATA_TABLE_H_
