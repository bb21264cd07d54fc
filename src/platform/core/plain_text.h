// What a text says, without the signs that stand for others. Addresses are copied from links, web
// pages, exports and phones:
//
//   PlainText(u"12+Elm+St%2C+Barre&zoom=17");       // "12+Elm+St,+Barre zoom=17"
//   PlainText(u"Elm St &amp; 1st&nbsp;St");         // "Elm St & 1st St", the last blank a hard one
//   PlainText(u"📍12 Elm St");                      // "  12 Elm St": pictures and control characters separate words
//   PlainText(u"50% Ave");                          // the same: "%" and "&" that are meant stay
//
// Soft hyphens and marks for the direction or the look of a text are left out.
//
// Phones, pages and other scripts have signs of their own where a keyboard has only one. Both sides
// of a comparison are folded, requests as well as reference data:
//
//   FoldLetters(&text);                             // "１２ Steven’s Ave" -> "12 Steven's Ave"
#ifndef PLATFORM_CORE_PLAIN_TEXT_H_
#define PLATFORM_CORE_PLAIN_TEXT_H_

#include "platform/core/text.h"

namespace Vrel {

String PlainText(std::u16string_view text);
// A text as it can be shown among others: a blank stands for each character that nobody sees. None of them stand at the
// beginning, and no more than two in a row, so that it fills no line. Marks that change the letter in front of them
// stay.
String VisibleText(std::u16string_view text);
void FoldLetters(String* text);
char16_t WithoutAccent(char16_t letter);          // "é" -> "e"
String WithoutAccents(std::u16string_view text);  // "Québec" -> "Quebec"

}  // namespace Vrel

#endif  // PLATFORM_CORE_PLAIN_TEXT_H_
