#include "broker/result_classification.h"

#include <algorithm>

#include "composite/batch/dispatcher.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace {

bool IsNumeral(char16_t unit) {
  static constexpr std::u16string_view kNumerals =
      u"\u96F6\u3007\u4E00\u4E8C\u4E09\u56DB\u4E94\u516D\u4E03\u516B\u4E5D\u5341\u767E\u5343\u4E07";
  return IsDigit(unit) || kNumerals.find(unit) != kNumerals.npos;
}

}  // namespace

bool IsAddressLevelResult(IPropertySet* result) {
  Variant type;
  return result && Succeeded(result->GetProperty(u"Addr_type", type.Out())) &&
         type.Kind() == VT_BSTR &&
         Geocoding::IsAddressLevelAddrType(ViewOfText(type.Get().bstrVal));
}

double ScoreOf(IPropertySet* result, double absent) {
  double score = 0;
  GetPropertyAsDouble(result, u"Score", &score, absent);
  return score;
}

bool IsAdminLevelAddrType(const VARIANT& type) {
  static constexpr const char16_t* kTypes[] = {u"SubAdmin", u"DepAdmin", u"Locality", u"Admin"};
  return type.vt == VT_BSTR && std::ranges::any_of(kTypes, [&](const char16_t* name) {
           return CompareNoCase(ViewOfText(type.bstrVal), name) == 0;
         });
}

WordCount CountInputWords(std::span<const String> values, std::u16string_view separators) {
  WordCount count;
  for (const String& value : values) {
    bool is_between = true;
    for (const char16_t unit : value) {
      if (unit == 0 || separators.find(unit) != separators.npos) {
        is_between = true;
        continue;
      }
      if (is_between) ++count.words;
      is_between = false;
      count.has_digit |= IsNumeral(unit);
    }
  }
  return count;
}

}  // namespace Vrel
