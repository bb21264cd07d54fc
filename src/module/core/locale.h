// Letter case and order of texts by the user's language.
//
//   WcsToUpperLocale(&key);                            // "straße" becomes "STRASSE"
//   if (CompareStringsLocale(name, u"Strasse") == 0) …
//
// The results differ from user to user: what another process must find again goes through ToUpper,
// ToLower and CompareNoCase (platform/core/text.h).
#ifndef MODULE_CORE_LOCALE_H_
#define MODULE_CORE_LOCALE_H_

#include "platform/core/text.h"

namespace Vrel {

// The whole text with the rules of the language; the length may change.
void WcsToUpperLocale(String* text);
void WcsToLowerLocale(String* text);

// -1, 0 or 1. Letter case does not count, accents do. kNoCollation when there are no rules.
inline constexpr int kNoCollation = 0x7FFFFFFF;
int CompareStringsLocale(std::u16string_view a, std::u16string_view b);

}  // namespace Vrel

#endif  // MODULE_CORE_LOCALE_H_
