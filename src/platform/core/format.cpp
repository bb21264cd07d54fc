/*
 * Prints values into text by placeholders like those of printf, and reads numbers back out of
 * text, without regard to the locale that is set. FormatList copies the ordinary text, has each
 * placeholder parsed and takes the values in order; AppendValue checks the letter against the kind
 * that the value itself carries. What cannot be printed leaves its placeholder in the text.
 * Reading numbers is a separate path that shares only the plain locale.
 */
#include <algorithm>
#include <charconv>
#include <clocale>
#include <cstdio>
#include <cstdlib>
#include <limits>

#include "platform/core/text.h"

namespace Vrel {

// ---- Format ------------------------------------------------------------------------------------

FormatValue::FormatValue(const char* text)
    : FormatValue(text ? std::string_view(text) : std::string_view("(null)")) {}
FormatValue::FormatValue(const char16_t* text)
    : FormatValue(text ? std::u16string_view(text) : std::u16string_view(u"(null)")) {}

namespace {

// A wider field is taken for a mistake or an attack: its placeholder stays in the text.
constexpr int32_t kMaxFieldWidth = 0xFFFF;

// Once ReadPlaceholder is done the width is not negative, which the padding relies on. A letter of
// 0 means that none was recognized.
struct Placeholder {
  std::string flags;
  int32_t width = 0;
  int32_t precision = -1;  // -1 = none
  char16_t letter = 0;
};

// Taking the larger of the two first keeps the unsigned difference from wrapping: width 5 and
// "abc" give 2 blanks, width 2 gives none. Of the flags only "-" matters here.
void AppendText(String* out, const Placeholder& place, std::u16string_view text) {
  const size_t fill = std::max<size_t>(place.width, text.size()) - text.size();
  const bool is_left = place.flags.find('-') != std::string::npos;
  if (!is_left) out->append(fill, u' ');
  out->append(text);
  if (is_left) out->append(fill, u' ');
}

locale_t PlainLocale() {
  static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
  return plain;
}

// As printf writes it where no locale is set.
template <class Number>
void AppendNumber(String* out, const Placeholder& place, const char* size, Number number) {
  // For a left-aligned d this is "%-*.*lld". Width and precision are always passed; C takes a
  // negative precision as none.
  const std::string format = "%" + place.flags + "*.*" + size + static_cast<char>(place.letter);
  constexpr size_t kLongest = 400;  // the largest double has 309 digits before the point
  std::string digits(kLongest + std::max(place.width, place.precision), 0);
  // snprintf has no locale argument, so this thread's locale is swapped and put back; otherwise
  // the decimal point could print as a comma.
  const locale_t before = uselocale(PlainLocale());
  const int length = std::snprintf(digits.data(), digits.size(), format.c_str(), place.width,
                                   place.precision, number);
  uselocale(before);
  out->append(digits.begin(), digits.begin() + length);
}

bool IsWhole(const FormatValue& value) {
  return value.kind() == FormatValue::kSigned || value.kind() == FormatValue::kUnsigned ||
         value.kind() == FormatValue::kUnit;
}

// Types below 32 bits grow to 32 first, so -1 prints as ffffffff whether it came in 16 or 32 bits.
uint64_t Bits(const FormatValue& value) {
  return value.size() == 8 ? value.as_unsigned() : static_cast<uint32_t>(value.as_unsigned());
}
// A 32-bit value with all bits set thus prints as -1 under %d, even when it came in unsigned.
int64_t SignedValue(const FormatValue& value) {
  return value.size() == 8 ? value.as_signed() : static_cast<int32_t>(value.as_signed());
}

// False when the value does not fit the letter.
bool AppendValue(String* out, const Placeholder& place, const FormatValue& value) {
  switch (place.letter) {
    case u'd':
    case u'i':
      if (!IsWhole(value)) return false;
      AppendNumber(out, place, "ll", static_cast<long long>(SignedValue(value)));
      return true;
    case u'u':
    case u'x':
    case u'X':
    case u'o':
      if (!IsWhole(value)) return false;
      AppendNumber(out, place, "ll", static_cast<unsigned long long>(Bits(value)));
      return true;
    case u'c':
    case u'C': {
      if (!IsWhole(value)) return false;
      char16_t unit = static_cast<char16_t>(value.as_unsigned());
      AppendText(out, place, {&unit, 1});
      return true;
    }
    // Both letters mean the same: the value's kind, not the letter, tells wide from narrow. The
    // precision counts 16-bit units after widening, so %.3s prints "abcdef" as "abc".
    case u's':
    case u'S': {
      if (value.kind() != FormatValue::kWide && value.kind() != FormatValue::kNarrow) return false;
      size_t length = place.precision < 0 ? kNoLimit : static_cast<size_t>(place.precision);
      if (value.kind() == FormatValue::kWide) {
        AppendText(out, place, value.as_wide().substr(0, length));
      } else {
        AppendText(out, place, std::u16string_view(ToWide(value.as_narrow())).substr(0, length));
      }
      return true;
    }
    case u'e':
    case u'E':
    case u'f':
    case u'g':
    case u'G':
      if (value.kind() == FormatValue::kReal) {
        AppendNumber(out, place, "", value.as_real());
      } else if (value.kind() == FormatValue::kSigned) {
        AppendNumber(out, place, "", static_cast<double>(value.as_signed()));
      } else if (value.kind() == FormatValue::kUnsigned) {
        AppendNumber(out, place, "", static_cast<double>(value.as_unsigned()));
      } else {
        return false;
      }
      return true;
    case u'p': {
      if (value.kind() != FormatValue::kPointer) return false;
      // Width is applied to the finished text, so it counts the "0x" too.
      AppendText(out, place, Format(u"0x%x", reinterpret_cast<uintptr_t>(value.as_pointer())));
      return true;
    }
  }
  return false;
}

// The values that are still to be printed.
struct Values {
  const FormatValue* next;
  const FormatValue* end;
  const FormatValue* Take() { return next == end ? nullptr : next++; }
};

bool IsOneOf(char16_t unit, std::u16string_view units) {
  return units.find(unit) != std::u16string_view::npos;
}

// Digits, or * for the next value. False when that is missing, no number or out of reach.
bool ReadFieldNumber(std::u16string_view format, size_t* at, Values* values, int32_t* out) {
  int64_t number = 0;
  if (*at < format.size() && format[*at] == u'*') {
    ++*at;
    const FormatValue* value = values->Take();
    if (!value || !IsWhole(*value)) return false;
    number = SignedValue(*value);
  } else {
    for (; *at < format.size() && IsDigit(format[*at]); ++*at) {
      // Capped at 65536 after each digit, so a long run of digits cannot overflow: 99999 becomes
      // 65536, which the check below refuses. No digits at all give 0, so "%.f" has precision 0.
      number = std::min<int64_t>(number * 10 + (format[*at] - u'0'), kMaxFieldWidth + 1);
    }
  }
  if (number > kMaxFieldWidth || number < -kMaxFieldWidth) return false;
  *out = static_cast<int32_t>(number);
  return true;
}

// Reads what stands behind a "%", the letter included. Without a letter that is known, what was
// read is ordinary text. False when width or precision cannot be had.
bool ReadPlaceholder(std::u16string_view format, size_t* at, Values* values, Placeholder* place) {
  while (*at < format.size() && IsOneOf(format[*at], u"-0+ #")) {
    place->flags += static_cast<char>(format[(*at)++]);
  }
  bool fits = ReadFieldNumber(format, at, values, &place->width);
  // Only * can bring a negative width, since a written minus was read as a flag. As in C, -5 means
  // 5, left-aligned.
  if (place->width < 0) {
    place->flags += '-';
    place->width = -place->width;
  }
  if (*at < format.size() && format[*at] == u'.') {
    ++*at;
    // The call stands before "&& fits" so that a * here uses up its value even when the width was
    // refused.
    fits = ReadFieldNumber(format, at, values, &place->precision) && fits;
  }
  std::u16string_view rest = format.substr(*at);
  // Size prefixes are skipped, because each value knows its own size.
  if (rest.starts_with(u"I64") || rest.starts_with(u"I32")) *at += 3;
  while (*at < format.size() && IsOneOf(format[*at], u"hlLwjzt")) ++*at;
  // An unknown letter is not consumed: of "%5y" FormatList copies "%5", and "y" follows as
  // ordinary text.
  if (*at < format.size() && IsOneOf(format[*at], u"diuxXocCsSeEfgGp%")) {
    place->letter = format[(*at)++];
  }
  return fits;
}

}  // namespace

String FormatList(std::u16string_view format, const FormatValue* values, size_t count) {
  String out;
  out.reserve(format.size() + 16 * count);
  Values left{values, values + count};
  for (size_t at = 0; at < format.size();) {
    size_t start = at;
    while (at < format.size() && format[at] != u'%') ++at;
    out.append(format, start, at - start);
    if (at == format.size()) break;

    start = at++;
    Placeholder place;
    bool fits = true;
    if (at < format.size() && (format[at] == u's' || format[at] == u'd')) {  // nearly all are plain
      place.letter = format[at++];
    } else {
      fits = ReadPlaceholder(format, &at, &left, &place);
    }
    if (place.letter == u'%') {
      out += u'%';
      continue;
    }
    // A value that does not fit is used up all the same, or the ones behind it would move.
    const FormatValue* value = place.letter ? left.Take() : nullptr;
    // Copies the placeholder as written, from its "%" on: "%d of %d" with the single value 3 gives
    // "3 of %d".
    if (!value || !fits || !AppendValue(&out, place, *value)) {
      out.append(format, start, at - start);
    }
  }
  return out;
}

String FormatList(std::string_view format, const FormatValue* values, size_t count) {
  char16_t units[256];
  if (format.size() > std::size(units)) return FormatList(ToWide(format), values, count);
  // Gathers the high bits of all bytes. If one is set, the text is not plain ASCII and the units
  // widened here are dropped in favour of ToWide.
  unsigned char high = 0;
  for (size_t i = 0; i < format.size(); ++i) {
    units[i] = static_cast<unsigned char>(format[i]);
    high |= format[i];
  }
  if (high >= 0x80) return FormatList(ToWide(format), values, count);
  return FormatList(std::u16string_view(units, format.size()), values, count);
}

// ---- Numbers -----------------------------------------------------------------------------------

namespace {

template <class T, class Char>
T ReadNumber(std::basic_string_view<Char> text, std::basic_string_view<Char>* rest) {
  size_t start = 0;
  // A byte from 0x80 on is part of a longer character, never white space.
  while (start < text.size() && text[start] > 0 && IsSpace(text[start])) ++start;
  // The C library would also read "inf", hexadecimal digits and a sign of an unsigned number.
  constexpr bool is_real = std::is_same_v<T, double>, is_signed = std::is_signed_v<T>;
  constexpr std::string_view kAll = "0123456789+-.eE";
  // The order of kAll matters: the first 10 characters serve unsigned numbers, the first 12 add
  // the signs, and all serve double.
  constexpr std::string_view kTaken = kAll.substr(0, is_real ? kAll.size() : is_signed ? 12 : 10);
  std::string digits;
  // The limit of 128 comes before the cast to char, which would turn U+0130 into the digit 0.
  for (size_t i = start; i < text.size() && text[i] > 0 && text[i] < 128; ++i) {
    if (kTaken.find(static_cast<char>(text[i])) == kTaken.npos) break;
    digits += static_cast<char>(text[i]);
  }
  constexpr T least = std::numeric_limits<T>::lowest(), most = std::numeric_limits<T>::max();
  char* end;
  T number;
  if constexpr (is_real) {
    number = std::clamp(strtod_l(digits.c_str(), &end, PlainLocale()), least, most);
  } else if constexpr (is_signed) {
    // Out of range gives the nearest limit: 3000000000 read as int32_t is 2147483647.
    number = std::clamp<long long>(std::strtoll(digits.c_str(), &end, 10), least, most);
  } else {
    number = std::min<unsigned long long>(std::strtoull(digits.c_str(), &end, 10), most);
  }
  const size_t length = end - digits.c_str();
  // For " 12px" the rest is "px". When no number was read the result is 0 and the rest is the
  // whole text, white space included; only this tells it from a real 0.
  if (rest) *rest = length == 0 ? text : text.substr(start + length);
  return number;
}

}  // namespace

template <class T>
T ToNumber(std::u16string_view text, std::u16string_view* rest) {
  return ReadNumber<T>(text, rest);
}
template <class T>
T ToNumber(std::string_view text, std::string_view* rest) {
  return ReadNumber<T>(text, rest);
}

// The template bodies are in this file alone, so a type that other files read must be listed here.
#define INSTANTIATE(T)                                               \
  template T ToNumber<T>(std::u16string_view, std::u16string_view*); \
  template T ToNumber<T>(std::string_view, std::string_view*)
INSTANTIATE(int32_t);
INSTANTIATE(uint32_t);
INSTANTIATE(int64_t);
INSTANTIATE(uint64_t);
INSTANTIATE(double);
#undef INSTANTIATE

String ValueToUSString(double value) {
  char buffer[32];
  // Without a precision, to_chars writes the shortest digits that read back as the same double, in
  // no locale: 0.1 gives "0.1". The longest result has 24 characters, so 32 suffice. It adds no
  // closing null, hence the end pointer.
  char* end = std::to_chars(buffer, std::end(buffer), value).ptr;
  return String(buffer, end);
}

}  // namespace Vrel
