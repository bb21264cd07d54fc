// Values as texts. Arrays and single values compare with VariantEqual (com/com.h).
#ifndef MODULE_VALUES_VARIANTS_H_
#define MODULE_VALUES_VARIANTS_H_

#include "platform/com/com.h"
#include "platform/core/values.h"

namespace Vrel {

struct IRowBuffer;

// All of a length-prefixed text; null is the empty one.
inline std::u16string_view ViewOfText(BSTR text) {
  return text ? std::u16string_view(text, SysStringLen(text)) : std::u16string_view();
}

// As ToText, but what is no text gives the empty one.
String VariantToText(const VARIANT& value);

// The texts that a value stands for: none for empty and null, the elements of an array of texts,
// else the value's own text. An array of anything else gives E_FAIL and no text.
HRESULT GetBstrArrayFromVariant(const VARIANT& value, StringArray* out);

// The value as another kind without a text of its own, such as VT_R8; 0 when it does not convert.
inline VARIANT ToKind(const VARIANT& value, uint16_t kind) {
  VARIANT converted;
  VariantInit(&converted);
  VariantChangeType(&converted, &value, kind);
  return converted;
}

// The object in a value, asked for one interface; empty when there is none.
template <class I>
ComPtr<I> ObjectOf(const VARIANT& value) {
  return value.vt == VT_UNKNOWN ? QueryFor<I>(value.punkVal) : nullptr;
}

Variant StringArrayToSafeArray(const StringArray& texts);
// One text as itself, any other number of them as an array.
Variant TextsToVariant(const StringArray& texts);

// Long texts are stored in pieces: from 255 units on as an array of texts of at most 254 units, of
// which the last may be empty.
Variant StringToVariantChunked(std::u16string_view text);
// Joins them again. Any other value as GetBstrArrayFromVariant reads it; what is no text gives
// E_FAIL and the empty one.
HRESULT VariantToString(const VARIANT& value, String* out);

// A value of a row as text; null for a null value and for what is no text. After a failure the text
// is as it was.
HRESULT RowGetValueAsString(IRowBuffer* row, int32_t index, BString* out);

}  // namespace Vrel

#endif  // MODULE_VALUES_VARIANTS_H_
