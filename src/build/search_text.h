// Cutting addresses and labels into what is searched: words, house numbers, ordinals.
//
//   StringArray words = SplitWords(u"Main St, Ulm", u" ,");     // Main, St, Ulm
//   String text = u"No. 12-14 Main";
//   String house = ExtractHouseNumber(&text);                  // "12-14", leaves "No. Main"
//
// All tests look at single 16-bit units. "CJK" are Hiragana, Chinese characters and the half-width
// and full-width forms; Katakana is not among them.
#ifndef BUILD_SEARCH_TEXT_H_
#define BUILD_SEARCH_TEXT_H_

#include "platform/core/text.h"

namespace Vrel {

// ---- Words -------------------------------------------------------------------------------------

// The runs between separators, in their order; a zero unit separates, too.
StringArray SplitWords(std::u16string_view text, std::u16string_view separators);
// The same for most texts. One that begins with a CJK character, digits and white space aside, has
// no blanks: its words end after every second CJK character, too.
StringArray SplitWordsCJK(std::u16string_view text, std::u16string_view separators);
// The same as parts of the text, for those that look at thousands of texts.
void FindWordsCJK(std::u16string_view text, std::u16string_view separators,
                  std::vector<std::u16string_view>* words);
// With one blank between them.
String JoinWords(const StringArray& words);

bool IsCJKCharacter(char16_t unit);
// Whether the first character that is neither digit nor white space is a CJK character.
bool HasCJKCharacters(std::u16string_view text);
bool IsAllDigits(std::u16string_view text);  // true for the empty text

// ---- House numbers -----------------------------------------------------------------------------

// Digits of all kinds, hyphens, "/", letters and "_"; of the CJK characters only numerals.
bool IsHouseNumberChar(char16_t unit);
// Whether a word looks like a house number with something beside its digits: "12A", "1-3", "A1";
// also "123", "12.5" and "1234A", but not "5", "12" and "123A".
bool IsHouseNumberToken(std::u16string_view word);
// Removes the first house number, and a blank behind it, from the text and returns it; empty when
// there is none. "12th" is none, nor is a run of six digits. `place` is where it stood.
String ExtractHouseNumber(String* text, size_t* place = nullptr);
// The same at the end of an address written in Chinese characters, or before its last "號" (which
// stays). Letters count, so call it for such addresses only.
String SplitTrailingHouseNumber(String* text);
// Appends the first three units of longer house numbers ("12A" for "12A-3") that are one, too.
void AddHouseNumberPrefixes(StringArray* words);

// ---- Labels ------------------------------------------------------------------------------------

// Takes a part out of a label, such as its postal code, with the separators that join it to the
// rest: "Main St, Ulm, 89073" becomes "Main St, Ulm". Changes nothing for a start of 0xFFFF, less
// than 3 units and what does not lie in the label.
void RemoveLabelSpan(uint16_t start, uint16_t length, String* label);

}  // namespace Vrel

#endif  // BUILD_SEARCH_TEXT_H_
