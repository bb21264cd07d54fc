// Which language an address at a place should be in, when there are several.
//
//   LanguageRanking ranking(u"fr", u"xx", u"en");
//   if (ranking.Rank(u"fr") > ranking.Rank(u"en")) …
#ifndef LOCATORS_FILE_LANGUAGE_RANKING_H_
#define LOCATORS_FILE_LANGUAGE_RANKING_H_

#include "platform/core/text.h"

namespace Vrel {

// Languages are two-letter codes in any letter case. Only those in which addresses are known count,
// and "xx" for names in Latin letters of no language.
class LanguageRanking {
 public:
  // The wanted language may be empty, or one without addresses.
  LanguageRanking(std::u16string_view wanted, String transliterated, String usual);

  // 5  the wanted language
  // 4  names transliterated into Latin letters, when the wanted language has them
  // 3  the usual language, when both have Latin letters
  // 2  any other language with Latin letters, when the wanted one has them
  // 1  the usual language
  // 0  all else
  int Rank(std::u16string_view language) const;

 private:
  String wanted_, transliterated_, usual_;
  bool wants_latin_ = false;
};

}  // namespace Vrel

#endif  // LOCATORS_FILE_LANGUAGE_RANKING_H_
