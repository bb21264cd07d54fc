/*
 * Cuts text into views without copying it, makes names fit for tables and fields, and recognizes
 * the address types of intersections.
 */
#include "module/util/texts.h"

#include <algorithm>

void SplitTokens(std::u16string_view text, std::u16string_view separators, bool drop_separators,
                 std::vector<std::u16string_view>* tokens) {
  tokens->clear();
  size_t start = 0;  // of the token that is being read
  for (size_t i = 0; i < text.size(); ++i) {
    if (separators.find(text[i]) == std::u16string_view::npos) continue;
    // Neighbouring separators leave nothing between them: "a,,b" gives a and b, or a , , b with
    // separators kept.
    if (i > start) tokens->push_back(text.substr(start, i - start));
    if (!drop_separators) tokens->push_back(text.substr(i, 1));
    start = i + 1;
  }
  if (start < text.size()) tokens->push_back(text.substr(start));
}

String MakeValidName(std::u16string_view text) {
  String name(text);
  // An empty text becomes "x".
  if (name.empty() || !IsAlpha(name[0])) name.insert(0, 1, u'x');
  std::replace_if(
      name.begin(), name.end(), [](char16_t unit) { return !IsAlnum(unit) && unit != u'.'; }, u'_');
  return name;
}

bool CompareNoCaseIntersection(const char16_t* address_type) {
  const std::u16string_view type = ViewOf(address_type);
  // Whole names are compared, so "Intersections" does not match.
  return CompareNoCase(type, u"Intersection") == 0 || CompareNoCase(type, u"I") == 0 ||
         CompareNoCase(type, u"StreetInt") == 0;
}
