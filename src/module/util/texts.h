// Small text helpers that several folders share.
#ifndef MODULE_UTIL_TEXTS_H_
#define MODULE_UTIL_TEXTS_H_

#include "platform/core/text.h"

// Cuts the text at every separator unit. Separators are tokens of one unit themselves, or are
// dropped; no token is empty. Replaces the content of `tokens`, whose views point into the text.
//
//   std::vector<std::u16string_view> words;
//   SplitTokens(label, u" ,", true, &words);               // "Main St, Ulm": Main St Ulm
void SplitTokens(std::u16string_view text, std::u16string_view separators, bool drop_separators,
                 std::vector<std::u16string_view>* tokens);

// A name that tables and fields may have: "1st Street" gives "x1st_Street".
String MakeValidName(std::u16string_view text);

// Whether an address type names street intersections. Null allowed.
bool CompareNoCaseIntersection(const char16_t* address_type);

#endif  // MODULE_UTIL_TEXTS_H_
