#include "module/values/texts.h"

#include <algorithm>

namespace Vrel {

void SplitTokens(std::u16string_view text, std::u16string_view separators, bool drop_separators,
                 std::vector<std::u16string_view>* tokens) {
  tokens->clear();
  size_t start = 0;  // of the token that is being read
  for (size_t i = 0; i < text.size(); ++i) {
    if (separators.find(text[i]) == std::u16string_view::npos) continue;
    if (i > start) tokens->push_back(text.substr(start, i - start));
    if (!drop_separators) tokens->push_back(text.substr(i, 1));
    start = i + 1;
  }
  if (start < text.size()) tokens->push_back(text.substr(start));
}

size_t SplitOutsideParentheses(std::u16string_view text, bool may_stay_open,
                               std::span<std::u16string_view> parts) {
  size_t count = 0, depth = 0, start = 0;
  for (size_t i = 0; i <= text.size(); ++i) {
    if (i == text.size() || (text[i] == u';' && depth == 0)) {
      if (count == parts.size()) return 0;
      parts[count++] = Trim(text.substr(start, i - start), u" ");
      start = i + 1;
    } else if (text[i] == u'(') {
      ++depth;
    } else if (text[i] == u')' && depth-- == 0) {
      return 0;
    }
  }
  return depth == 0 || may_stay_open ? count : 0;
}

bool SplitKeyValue(std::u16string_view item, std::u16string_view* key, std::u16string_view* value) {
  const size_t equals = item.find(u'=');
  if (equals == item.npos) return false;
  *key = Trim(item.substr(0, equals), u" ");
  *value = Trim(item.substr(equals + 1), u" ");
  return true;
}

std::u16string_view TakeOff(std::u16string_view text, char16_t first, char16_t last) {
  if (text.size() < 2 || text.front() != first || text.back() != last) return text;
  return text.substr(1, text.size() - 2);
}

String Join(std::span<const String> texts, std::u16string_view between) {
  String joined;
  for (size_t i = 0; i < texts.size(); ++i) {
    if (i > 0) joined += between;
    joined += texts[i];
  }
  return joined;
}

String MakeValidName(std::u16string_view text) {
  String name(text);
  if (name.empty() || !IsAlpha(name[0])) name.insert(0, 1, u'x');
  std::replace_if(
      name.begin(), name.end(), [](char16_t unit) { return !IsAlnum(unit) && unit != u'.'; }, u'_');
  return name;
}

bool CompareNoCaseIntersection(const char16_t* address_type) {
  const std::u16string_view type = ViewOf(address_type);
  return CompareNoCase(type, u"Intersection") == 0 || CompareNoCase(type, u"I") == 0 ||
         CompareNoCase(type, u"StreetInt") == 0;
}

bool IsNumericText(std::u16string_view text) {
  if (text.size() == 1) return IsDigit(text[0]);
  return std::all_of(text.begin(), text.end(),
                     [](char16_t unit) { return IsDigit(unit) || unit == u'.'; });
}

bool StringToBool(std::u16string_view text) {
  return Trim(text) == u"true" || ToNumber<int32_t>(text) == 1;
}

}  // namespace Vrel
