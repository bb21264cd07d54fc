// What a broker learns from an answer and from the words of a request before it asks further
// participants.
//
//   if (IsAddressLevelResult(match)) return …;                       // nobody will know it better
//
// A place is at address level when its "Addr_type" is a house, a street or a crossing. An answer
// without that field is none: not every locator says what its answers are.
#ifndef BROKER_RESULT_CLASSIFICATION_H_
#define BROKER_RESULT_CLASSIFICATION_H_

#include <span>

#include "platform/com/com.h"
#include "platform/core/text.h"

namespace Vrel {

struct IPropertySet;

bool IsAddressLevelResult(IPropertySet* result);
// Locators give it as any kind of number.
double ScoreOf(IPropertySet* result, double absent = 0);

// A district, a town or a whole country.
bool IsAdminLevelAddrType(const VARIANT& type);

struct WordCount {
  size_t words = 0;
  bool has_digit = false;  // of any script's usual ones: also the Chinese numerals
  // As short as the name of a place.
  bool IsShort() const { return !has_digit && words < 3; }
};
// Counts the words of all values. Each value begins a new word.
WordCount CountInputWords(std::span<const String> values, std::u16string_view separators);

}  // namespace Vrel

#endif  // BROKER_RESULT_CLASSIFICATION_H_
