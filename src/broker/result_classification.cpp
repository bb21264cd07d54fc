#include "broker/result_classification.h"

#include <algorithm>
#include <limits>

#include "composite/batch/dispatcher.h"
#include "module/values/variants.h"
#include "platform/com/com_object.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace {

constexpr double kAnyScore = -std::numeric_limits<double>::infinity();

double ScoreOf(IPropertySet* result) {
  Variant score;
  Check(result->GetProperty(u"Score", score.Out()));
  if (score.Kind() != VT_R8) throw StatusError{E_INVALIDARG};
  return score.Get().dblVal;
}

bool IsAddress(IPropertySet* result, double threshold) {
  Variant type;
  if (Failed(result->GetProperty(u"Addr_type", type.Out())) || type.Kind() != VT_BSTR ||
      !Geocoding::IsAddressLevelAddrType(ViewOfText(type.Get().bstrVal))) {
    return false;
  }
  return threshold == kAnyScore || ScoreOf(result) >= threshold;
}

HRESULT TestResult(IPropertySet* result, double threshold, bool* out) {
  if (!out) return E_POINTER;
  *out = false;
  if (!result) return E_INVALIDARG;
  return Guard([&] { *out = IsAddress(result, threshold); });
}

bool IsNumeral(char16_t unit) {
  static constexpr std::u16string_view kNumerals =
      u"\u96F6\u3007\u4E00\u4E8C\u4E09\u56DB\u4E94\u516D\u4E03\u516B\u4E5D\u5341\u767E\u5343\u4E07";
  return IsDigit(unit) || kNumerals.find(unit) != kNumerals.npos;
}

}  // namespace

HRESULT IsAddressLevelResult(IPropertySet* result, bool* out) {
  return TestResult(result, kAnyScore, out);
}
HRESULT IsHighScoreAddressResult(IPropertySet* result, double threshold, bool* out) {
  return TestResult(result, threshold, out);
}

HRESULT IsZeroScoreResult(IPropertySet* result, bool* out) {
  if (!result) return E_INVALIDARG;
  *out = true;
  return Guard([&] { *out = ScoreOf(result) <= 0; });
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
