// The arguments of one call of a plug-in method.
//
//   VARIANT house = {};
//   HRESULT hr = arguments->GetValue(0, &house);       // no such argument: 0x80040585
//   VariantClear(&house);
#ifndef INTERFACES_ENGINE_DEFINITION_VALUE_BUFFER_H_
#define INTERFACES_ENGINE_DEFINITION_VALUE_BUFFER_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct IValueBuffer : IUnknown {
  static constexpr GUID kIid = Uuid("E52DB47B-37CB-44DB-8147-F34445F3061E");
  virtual HRESULT GetCount(int32_t* out) = 0;
  virtual HRESULT GetValue(int32_t index, VARIANT* out) = 0;
  virtual HRESULT GetName(int32_t index, BSTR* out) = 0;  // no such argument: E_FAIL
  // As it was before standardizing. S_FALSE and VT_EMPTY when only one form is known.
  virtual HRESULT GetOriginalValue(int32_t index, VARIANT* out) = 0;
  // The value without a copy when it is stored as a text, which is valid until the next call.
  // S_FALSE for all others: use GetValue.
  virtual HRESULT GetReadyText(int32_t index, const char16_t** out) {
    (void)index, (void)out;
    return S_FALSE;
  }
};

}  // namespace Vrel

#endif  // INTERFACES_ENGINE_DEFINITION_VALUE_BUFFER_H_
