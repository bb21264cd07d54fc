// Values as texts and dates. Arrays and single values compare with VariantEqual (com/com.h).
#ifndef MODULE_UTIL_VARIANTS_H_
#define MODULE_UTIL_VARIANTS_H_

#include <ctime>

#include "platform/core/values.h"

// As ToText, but what is no text gives the empty one.
String VariantToText(const VARIANT& value);

// The texts that a value stands for: none for empty and null, the elements of an array of texts,
// else the value's own text. An array of anything else gives E_FAIL and no text.
HRESULT GetBstrArrayFromVariant(const VARIANT& value, StringArray* out);

// An array of texts; E_FAIL for an empty list. `out` is only written.
HRESULT StringArrayToSafeArray(const StringArray& texts, VARIANT* out);

// False for null, a year above 9999 and a time that does not exist.
bool TmToVariantDate(const tm* time, double* date);

#endif  // MODULE_UTIL_VARIANTS_H_
