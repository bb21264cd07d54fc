/*
 * Changes case, compares, converts, trims, searches and splits UTF-16 text. The inline functions
 * of the header settle ASCII themselves and call text_detail here for other units, where ICU's
 * character data decide. Comparison and search both fold with ToUpper, unit by unit, so they agree
 * on which letters are equal. The conversions copy a leading ASCII part directly and decode only
 * what follows. Trimming returns views into the caller's text, which must outlive them, while
 * DelimitedList copies its items.
 */
#include "platform/core/text.h"

#include <unicode/uchar.h>
#include <unicode/uloc.h>
#include <unicode/utf16.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <cstring>

namespace Vrel {

// ---- Characters and comparison -----------------------------------------------------------------

namespace {

// The few characters whose other case needs two units stay as they are.
char16_t OneUnit(char16_t unit, UChar32 mapped) {
  return mapped <= 0xFFFF ? static_cast<char16_t>(mapped) : unit;
}

}  // namespace

bool text_detail::IsSpaceBeyondAscii(char16_t unit) { return u_isspace(unit); }

// Looks at single units, so the halves of a surrogate pair are no letters, whatever character they
// form.
bool text_detail::IsAlphaBeyondAscii(char16_t unit) {
  return (U_GET_GC_MASK(unit) & (U_GC_L_MASK | U_GC_M_MASK)) != 0;
}

char16_t text_detail::UpperBeyondAscii(char16_t unit) { return OneUnit(unit, u_toupper(unit)); }

char16_t text_detail::LowerBeyondAscii(char16_t unit) { return OneUnit(unit, u_tolower(unit)); }

void MakeUpper(String* text) {
  for (char16_t& unit : *text) unit = ToUpper(unit);
}

void MakeLower(String* text) {
  for (char16_t& unit : *text) unit = ToLower(unit);
}

int CompareNoCase(std::u16string_view a, std::u16string_view b) {
  const size_t common = std::min(a.size(), b.size());
  for (size_t i = 0; i < common; ++i) {
    if (a[i] == b[i]) continue;
    // "apple" against "Apricot" passes "a" and "p", then gives "P" - "R" = -2.
    int difference = ToUpper(a[i]) - ToUpper(b[i]);
    if (difference) return difference;
  }
  // The longer text is greater, even when its next unit is zero.
  if (a.size() > common) return std::max<int>(ToUpper(a[common]), 1);
  // "ab" against "abc" gives -67, the negative of "C". The minimum of 1 keeps a zero unit from
  // looking like equality.
  if (b.size() > common) return -std::max<int>(ToUpper(b[common]), 1);
  return 0;
}

const char* UserLocale() {
  const char* name = uloc_getDefault();
  return std::strcmp(name, "en_US_POSIX") == 0 ? "" : name;
}

// ---- 8-bit text --------------------------------------------------------------------------------

std::string ToUtf8(std::u16string_view text, size_t limit) {
  // Nearly all texts are ASCII: one pass without growing.
  std::string out(std::min(limit, text.size()), 0);
  size_t i = 0;
  for (; i < out.size() && text[i] < 0x80; ++i) out[i] = static_cast<char>(text[i]);
  // Either the whole text was ASCII or the limit was reached, which cuts no character here.
  if (i == out.size()) return out;
  out.resize(i);
  while (i < text.size()) {
    UChar32 character;
    U16_NEXT(text.data(), i, text.size(), character);
    if (U16_IS_SURROGATE(character)) character = 0xFFFD;
    char bytes[U8_MAX_LENGTH];
    size_t length = 0;
    U8_APPEND_UNSAFE(bytes, length, character);
    // The output never exceeds the limit, so the subtraction cannot wrap. For "aé" and a limit of
    // 2, one byte is left after "a", "é" needs two, and the result is "a".
    if (length > limit - out.size()) break;
    out.append(bytes, length);
  }
  return out;
}

namespace {

// windows-1252 from 0x80 to 0x9F; its five free places keep their own number.
constexpr char16_t kWestern[32] = {0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021,
                                   0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0x008D, 0x017D, 0x008F,
                                   0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014,
                                   0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178};

}  // namespace

String ToWide(std::string_view bytes) {
  String out(bytes.size(), 0);
  size_t i = 0;
  for (; i < bytes.size() && static_cast<uint8_t>(bytes[i]) < 0x80; ++i) out[i] = bytes[i];
  out.resize(i);
  while (i < bytes.size()) {
    UChar32 character;
    U8_NEXT(bytes.data(), i, bytes.size(), character);
    if (character < 0) {  // not UTF-8: the whole text is windows-1252
      // What was decoded so far is dropped and all bytes are read again, so one text never mixes
      // both encodings. "caf" and the byte 0xE9 become "café".
      out.clear();
      for (char c : bytes) {
        auto byte = static_cast<uint8_t>(c);
        // From 0xA0 up, windows-1252 and Unicode share their numbers; only the 32 places below
        // need the table.
        out += byte >= 0x80 && byte < 0xA0 ? kWestern[byte - 0x80] : char16_t{byte};
      }
      return out;
    }
    if (character <= 0xFFFF) {
      out += static_cast<char16_t>(character);
    } else {
      out += U16_LEAD(character);
      out += U16_TRAIL(character);
    }
  }
  return out;
}

// ---- Trimming, replacing, splitting ------------------------------------------------------------

namespace {

template <class Drop>
std::u16string_view TrimLeftIf(std::u16string_view text, Drop drop) {
  size_t start = 0;
  while (start < text.size() && drop(text[start])) ++start;
  return text.substr(start);
}

template <class Drop>
std::u16string_view TrimRightIf(std::u16string_view text, Drop drop) {
  size_t size = text.size();
  while (size > 0 && drop(text[size - 1])) --size;
  return text.substr(0, size);
}

// Keeps a view of the units, not a copy, so the result must not outlive them.
auto OneOf(std::u16string_view units) {
  return [units](char16_t unit) { return units.find(unit) != std::u16string_view::npos; };
}

}  // namespace

std::u16string_view TrimLeft(std::u16string_view text) { return TrimLeftIf(text, IsSpace); }
std::u16string_view TrimRight(std::u16string_view text) { return TrimRightIf(text, IsSpace); }
std::u16string_view Trim(std::u16string_view text) { return TrimLeft(TrimRight(text)); }
std::u16string_view TrimLeft(std::u16string_view text, std::u16string_view units) {
  return TrimLeftIf(text, OneOf(units));
}
std::u16string_view TrimRight(std::u16string_view text, std::u16string_view units) {
  return TrimRightIf(text, OneOf(units));
}
std::u16string_view Trim(std::u16string_view text, std::u16string_view units) {
  return TrimLeft(TrimRight(text, units), units);
}

void ReplaceAll(String* text, std::u16string_view old_text, std::u16string_view new_text) {
  if (old_text.empty()) return;
  size_t found = text->find(old_text);
  if (found == String::npos) return;
  // Built apart, so the old and new text may be views into `*text` until it is replaced at the
  // end.
  String out;
  size_t done = 0;
  for (; found != String::npos; found = text->find(old_text, done)) {
    out.append(*text, done, found - done).append(new_text);
    // Continues behind the match, so matches do not overlap: "aa" to "b" turns "aaa" into "ba".
    done = found + old_text.size();
  }
  *text = std::move(out.append(*text, done));
}

size_t FindNoCase(std::u16string_view text, std::u16string_view part, size_t start) {
  auto found = std::search(text.begin() + std::min(start, text.size()), text.end(), part.begin(),
                           part.end(), [](char16_t a, char16_t b) {  //
                             return a == b || ToUpper(a) == ToUpper(b);
                           });
  // The end means no match, except for an empty part, which is found there: in "ab" from 2 it
  // gives 2, from 3 npos.
  if (found == text.end() && (!part.empty() || start > text.size())) return String::npos;
  return found - text.begin();
}

StringArray DelimitedList(std::u16string_view text, std::u16string_view separators, bool trim,
                          bool drop_empty) {
  StringArray items;
  if (text.empty()) return items;
  // The bound includes the size, so a separator at the end yields a last empty item: "a," gives
  // "a" and "".
  for (size_t start = 0; start <= text.size();) {
    size_t end = std::min(text.find_first_of(separators, start), text.size());
    std::u16string_view item = text.substr(start, end - start);
    if (trim) item = Trim(item);
    if (!drop_empty || !item.empty()) items.emplace_back(item);
    start = end + 1;
  }
  return items;
}

uint32_t HashProc(std::u16string_view text) {
  uint32_t hash = 0;
  // Wraps at 32 bits and depends on case; "ab" gives 97 * 37 + 98 = 3687.
  for (char16_t unit : text) hash = hash * 37 + unit;
  return hash;
}

}  // namespace Vrel
