/*
 * Ranks languages by comparing their codes, without regard to letter case, with the wanted, the
 * transliterated and the usual one and with two fixed lists. The constructor settles what is
 * wanted, and `Rank` only reads that.
 */
#include "locators/file/language_ranking.h"

#include <algorithm>
#include <utility>

namespace Vrel {

namespace {

constexpr const char16_t* kLatin[] = {u"bs", u"ca", u"cs", u"da", u"de", u"en", u"es", u"et", u"eu",
                                      u"fi", u"fr", u"gl", u"hr", u"hu", u"id", u"is", u"it", u"lt",
                                      u"lv", u"ms", u"mt", u"nl", u"no", u"pl", u"pt", u"ro", u"sk",
                                      u"sl", u"sq", u"sv", u"tr", u"vi", u"xx"};
constexpr const char16_t* kOthers[] = {u"ar", u"be", u"bg", u"el", u"he", u"ja", u"ko",
                                       u"mk", u"ru", u"sr", u"th", u"uk", u"zh"};

// An empty code is no language.
bool IsSame(std::u16string_view a, std::u16string_view b) {
  return !a.empty() && a.size() == b.size() && CompareNoCase(a, b) == 0;
}
template <size_t kCount>
bool Contains(const char16_t* const (&codes)[kCount], std::u16string_view language) {
  return std::ranges::any_of(codes, [&](const char16_t* code) { return IsSame(code, language); });
}

}  // namespace

LanguageRanking::LanguageRanking(std::u16string_view wanted, String transliterated, String usual)
    : transliterated_(std::move(transliterated)),
      usual_(std::move(usual)),
      wants_latin_(Contains(kLatin, wanted)) {
  // A code in neither list leaves `wanted_` empty, which equals no language, so `Rank` then gives
  // only 1 or 0.
  if (wants_latin_ || Contains(kOthers, wanted)) wanted_ = wanted;
}

int LanguageRanking::Rank(std::u16string_view language) const {
  if (IsSame(wanted_, language)) return 5;
  if (wants_latin_) {
    if (IsSame(transliterated_, language)) return 4;
    // Wanting "fr" with "xx" and the usual "de" gives fr 5, xx 4, de 3, en 2 and ru 0.
    if (Contains(kLatin, language)) return IsSame(usual_, language) ? 3 : 2;
  }
  return IsSame(usual_, language) ? 1 : 0;
}

}  // namespace Vrel
