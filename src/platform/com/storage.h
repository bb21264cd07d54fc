// How values lie in memory, shared by variants and arrays.
#ifndef PLATFORM_COM_STORAGE_H_
#define PLATFORM_COM_STORAGE_H_

#include <algorithm>
#include <cstring>

#include "platform/com/com.h"

namespace Vrel {

// The elements follow the header in the same block.
struct alignas(8) SAFEARRAY {
  uint16_t kind;
  uint32_t count;
};

namespace com_detail {

// Bytes of a value of this kind, 0 for a kind that is none. All kinds but VT_VARIANT lie in a
// variant's union.
constexpr uint32_t SizeOfKind(uint16_t kind) {
  switch (kind) {
    case VT_I1:
    case VT_UI1:
      return 1;
    case VT_I2:
    case VT_UI2:
    case VT_BOOL:
      return 2;
    case VT_I4:
    case VT_UI4:
    case VT_R4:
    case VT_ERROR:
      return 4;
    case VT_I8:
    case VT_UI8:
    case VT_R8:
    case VT_DATE:
    case VT_BSTR:
    case VT_UNKNOWN:
      return 8;
    case VT_VARIANT:
      return sizeof(VARIANT);
    default:
      return 0;
  }
}

// Bytes that a value of this kind takes in a variant's union.
constexpr size_t SizeInUnion(uint16_t kind) {
  return kind & (VT_ARRAY | VT_BYREF) ? sizeof(void*) : std::min<size_t>(SizeOfKind(kind), 8);
}

// The value at `place` as a variant that borrows its text, object or array.
inline VARIANT BorrowValue(uint16_t kind, const void* place) {
  if (kind == VT_VARIANT) return *static_cast<const VARIANT*>(place);
  VARIANT value;
  VariantInit(&value);
  value.vt = kind;
  std::memcpy(&value.ullVal, place, SizeInUnion(kind));
  return value;
}

// Calls with the place of a value's number.
template <class Value, class Call>
HRESULT WithNumber(Value& value, Call&& call) {
  switch (value.vt) {
    case VT_I1:
      return call(value.cVal);
    case VT_UI1:
      return call(value.bVal);
    case VT_I2:
      return call(value.iVal);
    case VT_UI2:
      return call(value.uiVal);
    case VT_I4:
      return call(value.lVal);
    case VT_UI4:
      return call(value.ulVal);
    case VT_I8:
      return call(value.llVal);
    case VT_UI8:
      return call(value.ullVal);
    case VT_R4:
      return call(value.fltVal);
    case VT_R8:
    case VT_DATE:
      return call(value.dblVal);
    default:
      return DISP_E_TYPEMISMATCH;
  }
}

}  // namespace com_detail

}  // namespace Vrel

#endif  // PLATFORM_COM_STORAGE_H_
