/*
 * Cuts UTF-16 text into words, finds house numbers in it and takes spans out of labels. The word
 * functions share one splitter that yields views into the text; the String versions copy them, and
 * the CJK versions cut its words further. The house number functions either judge a single word or
 * take the number out of the caller's text and return it. They work on single code units and keep
 * no state between calls.
 */
#include "build/search_text.h"

#include "engine/plugins/house_number.h"
#include "module/values/texts.h"

namespace Vrel {

namespace {

constexpr char16_t kNumberSign = u'\u865F';  // behind a house number in Chinese addresses

// Covers digits, slash, hyphens and the Chinese numerals from zero to nine, so that a run such as
// 12-14 or 12/3 stays in one piece.
bool IsNumeral(char16_t unit) {
  return IsWideDigit(unit) || std::u16string_view(
                                  u"/-\uFF0D\u2010"
                                  u"\u3007\u4E00\u4E8C\u4E09\u56DB\u4E94"
                                  u"\u516D\u4E03\u516B\u4E5D")
                                      .find(unit) != std::u16string_view::npos;
}

// Reads text[place] unchecked, so place must lie before the end; EndsBefore tests for the end
// first.
bool IsOneOf(std::u16string_view text, size_t place, std::u16string_view units) {
  return units.find(text[place]) != std::u16string_view::npos;
}
bool EndsBefore(std::u16string_view text, size_t place) {
  return place == text.size() || IsOneOf(text, place, u" ,");
}

template <class Test>
size_t SkipWhile(std::u16string_view text, size_t place, Test&& test) {
  while (place < text.size() && test(text[place])) ++place;
  return place;
}

// Where the house number ends whose digits, hyphens and "/" end at `end`; 0 when it is none.
size_t FindHouseNumberEnd(std::u16string_view text, size_t end) {
  if (end == text.size()) return end;
  // A period right behind the digits, as in "12.5", rules the number out.
  if (text[end] == u'.') return 0;
  if (!IsAlpha(text[end])) return end;
  const size_t letter = end + 1;
  // One letter may follow, and digits or slashes behind it: "12a" and "12a/3" are taken whole if a
  // space, a comma or the end comes next.
  const size_t more =
      SkipWhile(text, letter, [](char16_t unit) { return IsDigit(unit) || unit == u'/'; });
  if (EndsBefore(text, more)) return more;
  // In "12a3b" the number ends after the first letter and gives "12a"; in "12th" a second letter
  // follows at once, so there is none.
  return more > letter ? letter : 0;
}

}  // namespace

// ---- Words -------------------------------------------------------------------------------------

namespace {

void FindWords(std::u16string_view text, std::u16string_view separators,
               std::vector<std::u16string_view>* words) {
  words->clear();
  size_t start = 0;
  // Runs one step past the last unit, so that a word at the end is stored like the others. A null
  // unit separates words, too.
  for (size_t i = 0; i <= text.size(); ++i) {
    if (i < text.size() && text[i] && !IsOneOf(text, i, separators)) continue;
    if (i > start) words->push_back(text.substr(start, i - start));
    start = i + 1;
  }
}

}  // namespace

StringArray SplitWords(std::u16string_view text, std::u16string_view separators) {
  std::vector<std::u16string_view> words;
  FindWords(text, separators, &words);
  return {words.begin(), words.end()};
}

StringArray SplitWordsCJK(std::u16string_view text, std::u16string_view separators) {
  std::vector<std::u16string_view> words;
  FindWordsCJK(text, separators, &words);
  return {words.begin(), words.end()};
}

// Cuts after every second CJK character, so a word of five becomes pieces of 2, 2 and 1. Other
// units stay in the piece they stand in and are not counted. The views point into the text, which
// must outlive them.
void FindWordsCJK(std::u16string_view text, std::u16string_view separators,
                  std::vector<std::u16string_view>* words) {
  FindWords(text, separators, words);
  if (!HasCJKCharacters(text)) return;
  std::vector<std::u16string_view> parts;
  for (std::u16string_view word : *words) {
    size_t start = 0;
    int characters = 0;
    for (size_t i = 0; i < word.size(); ++i) {
      if (!IsCJKCharacter(word[i]) || ++characters < 2) continue;
      parts.push_back(word.substr(start, i + 1 - start));
      start = i + 1;
      characters = 0;
    }
    if (start < word.size()) parts.push_back(word.substr(start));
  }
  *words = std::move(parts);
}

String JoinWords(const StringArray& words) { return Join(words, u" "); }

bool IsCJKCharacter(char16_t unit) {
  return (unit >= 0x3040 && unit <= 0x309F) || (unit >= 0x3400 && unit <= 0x4DBF) ||
         (unit >= 0x4E00 && unit <= 0x9FFF) || (unit >= 0xFF00 && unit <= 0xFFEF);
}

// The first unit that is neither space nor digit decides for the whole text; without one the
// answer is false.
bool HasCJKCharacters(std::u16string_view text) {
  const size_t first =
      SkipWhile(text, 0, [](char16_t unit) { return IsSpace(unit) || IsDigit(unit); });
  return first < text.size() && IsCJKCharacter(text[first]);
}

// True for an empty text as well.
bool IsAllDigits(std::u16string_view text) { return SkipWhile(text, 0, IsDigit) == text.size(); }

// ---- House numbers -----------------------------------------------------------------------------

bool IsHouseNumberChar(char16_t unit) {
  // Numerals are asked for first, because the Chinese ones are CJK characters, which the second
  // test shuts out.
  return IsNumeral(unit) || (!IsCJKCharacter(unit) && IsWideAlpha(unit));
}

// A word without a digit is never one. "12a" passes because its first three units are not all
// digits, while "12" fails both tests.
bool IsHouseNumberToken(std::u16string_view word) {
  if (SkipWhile(word, 0, [](char16_t unit) { return !IsDigit(unit); }) == word.size()) return false;
  // Short runs of digits stand in any text, and so do those with one letter.
  if (word.size() >= 2 && !IsAllDigits(word.substr(0, 3))) return true;
  return word.size() >= 3 &&
         (IsNumericText(word) || (word.size() >= 4 && IsNumericText(word.substr(0, 4))));
}

// Takes out the first number that qualifies, with one space behind it: "Main St 12a, Berlin"
// returns "12a", leaves "Main St , Berlin" and sets place to 8. If none qualifies, the text and
// place stay unchanged.
String ExtractHouseNumber(String* text, size_t* place) {
  const std::u16string_view all = *text;
  for (size_t next = 0;;) {
    const size_t start = SkipWhile(all, next, [](char16_t unit) { return !IsDigit(unit); });
    if (start == all.size()) return {};
    next = SkipWhile(all, start, IsNumeral);
    // The digits must begin the text or follow a space, comma or period, so those in "A12" are
    // passed over.
    if (start > 0 && !IsOneOf(all, start - 1, u" ,.")) continue;
    size_t end = FindHouseNumberEnd(all, next);
    if (end == 0) continue;
    String house(all.substr(start, end - start));
    // Six or more digits in a row are not taken for a house number; the search goes on behind
    // them.
    if (house.size() >= 6 && IsAllDigits(house)) {
      next = end;
      continue;
    }
    if (end < all.size() && all[end] == u' ') ++end;
    // The number was copied before this, as erasing changes the text that the view looks at.
    text->erase(start, end - start);
    if (place) *place = start;
    return house;
  }
}

// Takes the run in front of the last number sign, or at the end of the text if there is no sign.
// The sign itself stays in the text.
String SplitTrailingHouseNumber(String* text) {
  const size_t sign = text->rfind(kNumberSign);
  const size_t end = sign == String::npos ? text->size() : sign;
  size_t start = end;
  while (start > 0 && IsHouseNumberChar((*text)[start - 1])) --start;
  String house = text->substr(start, end - start);
  text->erase(start, end - start);
  return house;
}

void AddHouseNumberPrefixes(StringArray* words) {
  // What is appended has three units and adds nothing itself.
  for (size_t i = 0, count = words->size(); i < count; ++i) {
    // This view may dangle once push_back makes the array grow, so the prefix is a copy: "12ab"
    // adds "12a".
    const std::u16string_view word = (*words)[i];
    if (word.size() < 4 || IsNumericText(word) || !IsHouseNumberToken(word)) continue;
    String prefix(word.substr(0, 3));
    if (IsHouseNumberToken(prefix) && !IsNumericText(prefix)) words->push_back(std::move(prefix));
  }
}

// ---- Labels ------------------------------------------------------------------------------------

void RemoveLabelSpan(uint16_t start, uint16_t length, String* label) {
  constexpr uint16_t kNone = 0xFFFF, kShortest = 3;
  if (start == kNone || length == kNone || length < kShortest) return;
  // Added as size_t, so that start and length cannot wrap at 16 bits. A span that reaches past the
  // label removes nothing.
  size_t first = start, end = first + length;
  if (end > label->size()) return;
  if (first == 0) {
    // At the front the separators behind the span go as well: without "Main St", "Main St, Berlin"
    // becomes "Berlin".
    end = std::min(label->find_first_not_of(u" ,", end), label->size());
  } else {
    // Commas in front go only if the span closes its part: "Berlin, Main St, DE" becomes "Berlin,
    // DE". Within a part just the spaces go, so "Old Main Street" without "Main" becomes "Old
    // Street".
    const bool closes_part = end == label->size() || (*label)[end] == u',';
    while (first > 0 &&
           ((*label)[first - 1] == u' ' || (closes_part && (*label)[first - 1] == u',')))
      --first;
  }
  label->erase(first, end - first);
}

}  // namespace Vrel
