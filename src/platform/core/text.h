// Text: numbers and formats, character classes and case, comparison, 8-bit text, trimming and
// splitting.
//
//   std::u16string line = Format("%s: %d rows", name, rows);      // name 8-bit or UTF-16
//   int32_t n = ToNumber<int32_t>(u" 12 left", &rest);            // 12, rest " left"
//
// Text is std::u16string, a text argument std::u16string_view. Lengths, orders and limits count
// 16-bit units. 8-bit text is UTF-8. No result depends on the process's locale: an index is built
// and searched by different processes, and both must see the same letters.
#ifndef PLATFORM_CORE_TEXT_H_
#define PLATFORM_CORE_TEXT_H_

#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace Vrel {

using String = std::u16string;
using StringArray = std::vector<String>;
using BitSet = std::vector<bool>;

// ---- Numbers and formats -----------------------------------------------------------------------

// One value of a format: a number, a unit, a text or an address. Made by Format.
class FormatValue {
 public:
  enum Kind : uint8_t { kSigned, kUnsigned, kReal, kUnit, kNarrow, kWide, kPointer };

  template <std::signed_integral T>
  FormatValue(T value) : kind_(kSigned), size_(sizeof(T)), signed_(value) {}
  template <std::unsigned_integral T>
  FormatValue(T value) : kind_(kUnsigned), size_(sizeof(T)), unsigned_(value) {}
  FormatValue(char value) : kind_(kUnit), size_(1), unsigned_(static_cast<uint8_t>(value)) {}
  FormatValue(char16_t value) : kind_(kUnit), size_(2), unsigned_(value) {}
  FormatValue(double value) : kind_(kReal), size_(8), real_(value) {}
  FormatValue(const char* text);      // null prints "(null)"
  FormatValue(const char16_t* text);  // the same
  FormatValue(const std::string& text) : FormatValue(std::string_view(text)) {}
  FormatValue(const String& text) : FormatValue(std::u16string_view(text)) {}
  FormatValue(std::string_view text) : kind_(kNarrow), size_(1), narrow_(text) {}
  FormatValue(std::u16string_view text) : kind_(kWide), size_(2), wide_(text) {}
  FormatValue(const void* address) : kind_(kPointer), size_(8), pointer_(address) {}

  Kind kind() const { return kind_; }
  int size() const { return size_; }  // bytes of the C++ type
  int64_t as_signed() const { return signed_; }
  uint64_t as_unsigned() const { return unsigned_; }
  double as_real() const { return real_; }
  std::string_view as_narrow() const { return narrow_; }
  std::u16string_view as_wide() const { return wide_; }
  const void* as_pointer() const { return pointer_; }

 private:
  Kind kind_;
  uint8_t size_;
  union {
    int64_t signed_;
    uint64_t unsigned_;
    double real_;
    std::string_view narrow_;
    std::u16string_view wide_;
    const void* pointer_;
  };
};

String FormatList(std::u16string_view format, const FormatValue* values, size_t count);
String FormatList(std::string_view format, const FormatValue* values, size_t count);

// A printf whose letter chooses the notation and whose C++ types choose size and kind of the value:
// %, flags - 0 + # and blank, width and precision as digits or *, size letters (skipped), then one
// of d i u x X o c C s S e E f g G % or, for an address, p. %s and %S are the same. A value that is
// missing or does not fit leaves its placeholder standing: formats also come from translated
// messages.
template <class... Values>
String Format(std::u16string_view format, const Values&... values) {
  const FormatValue list[] = {FormatValue(values)..., FormatValue(0)};
  return FormatList(format, list, sizeof...(Values));
}
template <class... Values>
String Format(std::string_view format, const Values&... values) {
  const FormatValue list[] = {FormatValue(values)..., FormatValue(0)};
  return FormatList(format, list, sizeof...(Values));
}

// White space, a sign (not for unsigned T), then the longest number; what follows is the rest. No
// number: 0, and the rest is the whole text. Too large: the nearest value of T. A double has a
// point and may have an exponent; no "inf", "nan" or hexadecimal.
// T is int32_t, uint32_t, int64_t, uint64_t or double.
template <class T>
T ToNumber(std::u16string_view text, std::u16string_view* rest = nullptr);
template <class T>
T ToNumber(std::string_view text, std::string_view* rest = nullptr);

// The fewest digits that read back as the same number.
String ValueToUSString(double value);

// ---- Characters and comparison -----------------------------------------------------------------

namespace text_detail {
bool IsSpaceBeyondAscii(char16_t unit);
bool IsAlphaBeyondAscii(char16_t unit);
char16_t UpperBeyondAscii(char16_t unit);
char16_t LowerBeyondAscii(char16_t unit);
}  // namespace text_detail
// U+00A0 and U+3000 count, U+001C to U+001F do not.
inline bool IsSpace(char16_t unit) {
  if (unit < 128) return unit == u' ' || (unit >= 9 && unit <= 13);
  return text_detail::IsSpaceBeyondAscii(unit);
}
inline bool IsDigit(char16_t unit) { return unit >= u'0' && unit <= u'9'; }
// Letters of every script and their combining marks.
inline bool IsAlpha(char16_t unit) {
  if (unit < 128) return (unit | 32) >= u'a' && (unit | 32) <= u'z';
  return text_detail::IsAlphaBeyondAscii(unit);
}
inline bool IsAlnum(char16_t unit) { return IsDigit(unit) || IsAlpha(unit); }
// One unit stays one unit: "ß" stays.
inline char16_t ToUpper(char16_t unit) {
  if (unit < 128) return unit >= u'a' && unit <= u'z' ? unit - 32 : unit;
  return text_detail::UpperBeyondAscii(unit);
}
inline char16_t ToLower(char16_t unit) {
  if (unit < 128) return unit >= u'A' && unit <= u'Z' ? unit + 32 : unit;
  return text_detail::LowerBeyondAscii(unit);
}
void MakeUpper(String* text);
void MakeLower(String* text);

// 0 when equal, else the difference of the first upper-cased units that differ; a shorter text
// comes first.
int CompareNoCase(std::u16string_view a, std::u16string_view b);
// For zero-terminated texts of which one may be null: null counts as empty.
inline std::u16string_view ViewOf(const char16_t* text) {
  return text ? std::u16string_view(text) : std::u16string_view();
}

// The ICU name of the user's locale for collation and case rules: ICU's default, but the root
// locale ("") when that is en_US_POSIX, whose collation puts "B" before "a".
const char* UserLocale();

// ---- 8-bit text --------------------------------------------------------------------------------

inline constexpr size_t kNoLimit = ~size_t{0};
// A lone surrogate becomes U+FFFD; a limit in bytes cuts between characters.
std::string ToUtf8(std::u16string_view text, size_t limit = kNoLimit);
// Valid UTF-8 is read as such, any other text whole as windows-1252.
String ToWide(std::string_view bytes);

// ---- Trimming, replacing, splitting ------------------------------------------------------------

// White space as in IsSpace, or only the given units.
std::u16string_view Trim(std::u16string_view text);
std::u16string_view TrimLeft(std::u16string_view text);
std::u16string_view TrimRight(std::u16string_view text);
std::u16string_view Trim(std::u16string_view text, std::u16string_view units);
std::u16string_view TrimLeft(std::u16string_view text, std::u16string_view units);
std::u16string_view TrimRight(std::u16string_view text, std::u16string_view units);

// New text is not searched again; an empty old text changes nothing.
void ReplaceAll(String* text, std::u16string_view old_text, std::u16string_view new_text);
// By ToUpper; String::npos when there is none.
size_t FindNoCase(std::u16string_view text, std::u16string_view part, size_t start = 0);

// The items between separator units. `trim` drops white space around each item, `drop_empty`
// drops empty items (after trimming). An empty text has no item, whatever the options.
StringArray DelimitedList(std::u16string_view text, std::u16string_view separators, bool trim,
                          bool drop_empty);

// h = h * 37 + unit, from 0.
uint32_t HashProc(std::u16string_view text);

}  // namespace Vrel

#endif  // PLATFORM_CORE_TEXT_H_
