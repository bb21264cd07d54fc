// Small text helpers that several folders share.
#ifndef MODULE_VALUES_TEXTS_H_
#define MODULE_VALUES_TEXTS_H_

#include <span>

#include "platform/core/text.h"

namespace Vrel {

// Cuts the text at every separator unit. Separators are tokens of one unit themselves, or are
// dropped; no token is empty. Replaces the content of `tokens`, whose views point into the text.
//
//   std::vector<std::u16string_view> words;
//   SplitTokens(label, u" ,", true, &words);               // "Main St, Ulm": Main St Ulm
void SplitTokens(std::u16string_view text, std::u16string_view separators, bool drop_separators,
                 std::vector<std::u16string_view>* tokens);

// Cuts a stored text at every ";" outside parentheses. Blanks around the parts go, parentheses
// stay. Gives the number of parts; 0 when there are more than `parts` has room for, when a ")"
// closes nothing and, unless `may_stay_open`, when a "(" is not closed.
//
//   std::u16string_view parts[2];
//   SplitOutsideParentheses(u"A = 1 ; B = (x;y)", false, parts);         // 2: "A = 1", "B = (x;y)"
size_t SplitOutsideParentheses(std::u16string_view text, bool may_stay_open,
                               std::span<std::u16string_view> parts);
// "key = value" at its first "=", without the blanks around both. False when there is none.
bool SplitKeyValue(std::u16string_view item, std::u16string_view* key, std::u16string_view* value);
// The text without its first and last unit when these are the two given ones.
std::u16string_view TakeOff(std::u16string_view text, char16_t first, char16_t last);

// For sets and maps whose texts do not differ by letter case alone.
struct LessNoCase {
  using is_transparent = void;  // looks up views, too
  bool operator()(std::u16string_view a, std::u16string_view b) const {
    return CompareNoCase(a, b) < 0;
  }
};

// {u"a", u"b"} and u", " give "a, b".
String Join(std::span<const String> texts, std::u16string_view between);

// A name that tables and fields may have: "1st Street" gives "x1st_Street".
String MakeValidName(std::u16string_view text);

// Whether an address type names street intersections. Null allowed.
bool CompareNoCaseIntersection(const char16_t* address_type);

// Digits and full stops only, as in "12.5" and "1.2.3"; a single unit must be a digit. The empty
// text is numeric.
bool IsNumericText(std::u16string_view text);

// A yes-or-no setting: "true" or "1", with white space around it; anything else is false.
bool StringToBool(std::u16string_view text);

}  // namespace Vrel

#endif  // MODULE_VALUES_TEXTS_H_
