// Lists that a locator definition hands out: texts, numbers, objects, lists of numbers.
//
//   ComPtr<IStringEnum> names;
//   if (HRESULT hr = definition->GetFieldNames(names.Out()); Failed(hr)) return hr;
//   names->Reset();
//   for (BString name; names->Next(name.Out()) == S_OK;) …
//
// Every caller gets a cursor of its own.
#ifndef INTERFACES_ENGINE_DEFINITION_STRING_ENUM_H_
#define INTERFACES_ENGINE_DEFINITION_STRING_ENUM_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

// The members that all lists have. Each list adds its interface identifier.
template <class T>
struct EnumOf : IUnknown {
  using Item = T;
  virtual HRESULT Reset() = 0;
  virtual HRESULT Next(Item* out) = 0;  // the caller's. At the end S_FALSE
};

struct IStringEnum : EnumOf<BSTR> {
  static constexpr GUID kIid = Uuid("12928DB6-88D5-4BB0-96A8-2CD9AFC98474");
};
struct ILongEnum : EnumOf<int32_t> {
  static constexpr GUID kIid = Uuid("33240D21-8FE0-4F20-871D-EF8A1220553C");
};
struct IUnknownEnum : EnumOf<IUnknown*> {
  static constexpr GUID kIid = Uuid("82960059-A4C5-4B1A-9D60-9B21A58856CC");
};
struct ILongEnumEnum : EnumOf<ILongEnum*> {
  static constexpr GUID kIid = Uuid("A8E340C6-F54F-4470-9F7E-D63F43693E3A");
};

}  // namespace Vrel

#endif  // INTERFACES_ENGINE_DEFINITION_STRING_ENUM_H_
