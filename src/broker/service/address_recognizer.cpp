#include "broker/service/address_recognizer.h"

#include <algorithm>

namespace Vrel {

bool CSimpleRecognizer::TestDigits(std::u16string_view text, String* description) {
  constexpr std::u16string_view kNumerals = u"零〇一二三四五六七八九十百千万";
  const bool has_digits = std::ranges::any_of(
      text, [&](char16_t unit) { return IsDigit(unit) || kNumerals.find(unit) != kNumerals.npos; });
  if (description) *description += has_digits ? u"ContDigits=True; " : u"ContDigits=False; ";
  return has_digits;
}

uint32_t CSimpleRecognizer::Recognize(std::u16string_view text, String* description) {
  if (description) description->clear();
  return TestDigits(text, description) ? kHasDigits : 0;
}

bool CSimpleRecognizer::TextsAgree(std::u16string_view, std::u16string_view) { return true; }

}  // namespace Vrel
