// Converts values without regard to the locale: the texts are parsed again and become keys that
// other processes read.
#include <charconv>
#include <chrono>
#include <cmath>
#include <limits>
#include <variant>

#include "platform/com/com_object.h"
#include "platform/com/storage.h"
#include "platform/core/text.h"

namespace Vrel {

using com_detail::WithNumber;

namespace {

// ---- Dates -------------------------------------------------------------------------------------

constexpr int64_t kDaySeconds = 86'400;
// Day number zero: every date here is a count of days from it, so 1900-01-01 is 2 and 1899-12-29
// is -1.
constexpr std::chrono::sys_days kDateOrigin =
    std::chrono::year(1899) / std::chrono::December / std::chrono::day(30);
constexpr int64_t kLastDay =
    (std::chrono::sys_days(std::chrono::year(9999) / 12 / 31) - kDateOrigin).count();

// Before the origin the fraction counts backwards: -1.25 is six o'clock on the day before it.
double MakeDate(int64_t day, int64_t seconds) {
  // The seconds have to lie in 0 to 86399. A full day would make the fraction 1 and move the value
  // into a neighbouring day.
  double fraction = static_cast<double>(seconds) / static_cast<double>(kDaySeconds);
  return static_cast<double>(day) + (day < 0 ? -fraction : fraction);
}

HRESULT DateToText(double date, String* out) {
  constexpr int64_t kFirstDay =
      (std::chrono::sys_days(std::chrono::year(1) / 1 / 1) - kDateOrigin).count();
  // Both limits are one day wide of the whole numbers, because a fraction leads away from zero:
  // kFirstDay - 0.75 is still 18:00 on the first day. The negated form also refuses "not a
  // number", and the check has to come before the cast, which is undefined for values that don't
  // fit.
  if (!(date > kFirstDay - 1 && date < kLastDay + 1)) return DISP_E_OVERFLOW;
  // The cast cuts towards zero, which matches the backward fraction: -1.25 gives day -1 and 0.25,
  // that is 21600 seconds or 06:00.
  auto day = static_cast<int64_t>(date);
  int64_t seconds = std::llround(std::fabs(date - static_cast<double>(day)) * kDaySeconds);
  // Rounding can reach a whole day: 1.999999 gives 86400 seconds, which becomes day 2 at 00:00:00
  // instead of an hour of 24. On the last day there is no next one to move to.
  if (seconds == kDaySeconds) {
    seconds = 0;
    if (++day > kLastDay) return DISP_E_OVERFLOW;
  }
  std::chrono::year_month_day ymd = kDateOrigin + std::chrono::days(day);
  *out = Format(u"%04d-%02d-%02dT%02d:%02d:%02d", int(ymd.year()), unsigned(ymd.month()),
                unsigned(ymd.day()), seconds / 3600, seconds / 60 % 60, seconds % 60);
  return S_OK;
}

// "2024-02-29", or with "T12:00:00" or " 12:00:00" behind.
HRESULT DateFromText(std::u16string_view text, double* out) {
  // A '0' stands for any digit; every other character is a separator and starts the next field.
  // The five separators keep the field index within the six fields.
  constexpr std::u16string_view kPattern = u"0000-00-00T00:00:00";
  constexpr size_t kDateLength = 10;
  text = Trim(text);
  // Only these two lengths pass, so the loop never reads beyond the pattern. A text of date length
  // leaves the three time fields at zero, which is midnight.
  if (text.size() != kDateLength && text.size() != kPattern.size()) return DISP_E_TYPEMISMATCH;
  int64_t fields[6] = {};  // year, month, day, hour, minute, second
  int field = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    if (kPattern[i] == u'0') {
      if (!IsDigit(text[i])) return DISP_E_TYPEMISMATCH;
      fields[field] = fields[field] * 10 + (text[i] - u'0');
    } else {
      if (text[i] != kPattern[i] && !(i == kDateLength && text[i] == u' ')) {
        return DISP_E_TYPEMISMATCH;
      }
      ++field;
    }
  }
  auto [year, month, day, hour, minute, second] = fields;
  std::chrono::year_month_day ymd{std::chrono::year(static_cast<int>(year)),
                                  std::chrono::month(static_cast<unsigned>(month)),
                                  std::chrono::day(static_cast<unsigned>(day))};
  // The calendar check refuses days such as 2023-02-29. Year 0 needs its own test because chrono
  // accepts it, while DateToText starts at year 1.
  if (year == 0 || !ymd.ok() || hour > 23 || minute > 59 || second > 59) return DISP_E_TYPEMISMATCH;
  *out = MakeDate((std::chrono::sys_days(ymd) - kDateOrigin).count(),
                  (hour * 60 + minute) * 60 + second);
  return S_OK;
}

// ---- Numbers -----------------------------------------------------------------------------------

using Whole = __int128;  // holds all kinds, and tells a text just beyond them from the last value
using Number = std::variant<Whole, double>;

// A sign and digits alone, exactly; false for all else and when it is too long.
bool WholeFromText(std::u16string_view text, Number* out) {
  // The largest number of 38 digits is below 2^127, so the loop cannot overflow Whole. Leading
  // zeros count as digits too.
  constexpr size_t kMaxDigits = 38;
  // The caller must not pass an empty text; NumberFromText has refused it before.
  bool negative = text[0] == u'-';
  if (negative || text[0] == u'+') text.remove_prefix(1);
  if (text.empty() || text.size() > kMaxDigits) return false;
  Whole whole = 0;
  for (char16_t unit : text) {
    if (!IsDigit(unit)) return false;
    whole = whole * 10 + (unit - u'0');
  }
  *out = negative ? -whole : whole;
  return true;
}

HRESULT NumberFromText(std::u16string_view text, Number* out) {
  text = Trim(text);
  if (text.empty()) return DISP_E_TYPEMISMATCH;
  // Whole numbers are tried first because a double would round large ones: 9007199254740993 would
  // become 9007199254740992.
  if (WholeFromText(text, out)) return S_OK;
  // A number beyond the range of double becomes the nearest one: the largest double, written with
  // 15 digits, lies beyond the range and must be read back.
  *out = ToNumber<double>(text, &text);
  // Anything left behind the number makes the whole text a mismatch.
  return text.empty() ? S_OK : DISP_E_TYPEMISMATCH;
}

HRESULT ReadNumber(const VARIANT& value, Number* out) {
  if (value.vt == VT_BSTR) {
    return NumberFromText({value.bstrVal, SysStringLen(value.bstrVal)}, out);
  }
  if (value.vt == VT_EMPTY || value.vt == VT_BOOL) {
    *out = Whole{value.vt == VT_BOOL ? ToVariantBool(value.boolVal) : VARIANT_FALSE};
    return S_OK;
  }
  return WithNumber(value, [out](auto number) {
    // Integers of all kinds go into Whole, so they stay exact until Store checks them against the
    // target's range.
    constexpr bool is_real = std::is_floating_point_v<decltype(number)>;
    *out = std::conditional_t<is_real, double, Whole>{number};
    return S_OK;
  });
}

template <class T>
HRESULT Store(const Number& number, T* out) {
  using Limits = std::numeric_limits<T>;
  return std::visit(
      [out](auto value) -> HRESULT {
        if constexpr (std::is_floating_point_v<T>) {
          *out = static_cast<T>(value);
          // Only an infinity that the narrowing made is an overflow, as with 1e39 into a float.
          // One that was in the source is passed on.
          return std::isinf(*out) && !std::isinf(static_cast<double>(value)) ? DISP_E_OVERFLOW
                                                                             : S_OK;
        } else if constexpr (std::is_same_v<decltype(value), double>) {
          double whole = std::nearbyint(value);  // halves to even
          // The upper bound is 2^digits, which a double holds exactly. The maximum of a 64-bit
          // kind would round up to that power, and a "<=" would let it through. Rounding comes
          // first, so 255.4 fits a byte and 255.5 does not.
          if (!(whole >= static_cast<double>(Limits::min()) &&
                whole < std::ldexp(1.0, Limits::digits))) {
            return DISP_E_OVERFLOW;  // "not a number" too
          }
          *out = static_cast<T>(whole);
          return S_OK;
        } else {
          *out = static_cast<T>(value);
          return value >= Limits::min() && value <= Limits::max() ? S_OK : DISP_E_OVERFLOW;
        }
      },
      number);
}

HRESULT StoreNumber(const Number& number, VARIANT* out) {
  if (out->vt != VT_BOOL) {
    // The kind already set in the target selects the member to write, so it has to be set before
    // the call.
    return WithNumber(*out, [&](auto& place) { return Store(number, &place); });
  }
  // Any number but zero is true. Rounding to an integer first would turn 0.5 into false.
  out->boolVal = ToVariantBool(std::visit([](auto value) { return value != 0; }, number));
  return S_OK;
}

// ---- Texts -------------------------------------------------------------------------------------

// The same digits as Format gives, without its reading of a format: number fields of whole tables
// pass here.
template <class... Arguments>
String Print(Arguments... arguments) {
  // Room for the longest texts made here: 20 characters for a 64-bit integer, 22 for a real with
  // 15 digits, sign and exponent.
  char digits[40];
  return String(digits, std::to_chars(digits, std::end(digits), arguments...).ptr);
}

HRESULT RealToText(double value, int digits, String* out) {
  if (!std::isfinite(value)) return DISP_E_OVERFLOW;  // no text that could be read back
  // Adding 0.0 makes the negative zero a plain one.
  *out = Print(value + 0.0, std::chars_format::general, digits);
  return S_OK;
}

HRESULT ToText(const VARIANT& value, String* out) {
  switch (value.vt) {
    case VT_EMPTY:
      return S_OK;
    case VT_BOOL:
      *out = value.boolVal ? u"True" : u"False";
      return S_OK;
    case VT_DATE:
      return DateToText(value.date, out);
    case VT_R4:
      // More digits would show the float's binary error: 0.1 would come out as 0.1000000015 with
      // ten.
      return RealToText(value.fltVal, 7, out);
    case VT_R8:
      return RealToText(value.dblVal, 15, out);
    default: {
      Number number;
      if (HRESULT hr = ReadNumber(value, &number); Failed(hr)) return hr;
      // The real kinds have their own cases above; for a double this would throw. Printing goes by
      // sign, so that unsigned values above the signed 64-bit maximum keep their digits.
      Whole whole = std::get<Whole>(number);
      *out = whole < 0 ? Print(static_cast<int64_t>(whole)) : Print(static_cast<uint64_t>(whole));
      return S_OK;
    }
  }
}

HRESULT Convert(const VARIANT& value, VARIANT* out) {
  if (out->vt == VT_BSTR) {
    String text;
    if (HRESULT hr = ToText(value, &text); Failed(hr)) return hr;
    out->bstrVal = SysAllocStringLen(text.data(), static_cast<uint32_t>(text.size()));
    return out->bstrVal ? S_OK : E_OUTOFMEMORY;
  }
  if (value.vt == VT_BSTR) {
    std::u16string_view text(value.bstrVal, SysStringLen(value.bstrVal));
    // A text becomes a date only by the date pattern and never by way of a number: "45000" is a
    // mismatch.
    if (out->vt == VT_DATE) return DateFromText(text, &out->date);
    if (out->vt == VT_BOOL) {
      std::u16string_view word = Trim(text);
      bool yes = CompareNoCase(word, u"true") == 0;
      // Other words fall through to the number path, so "0" and "2.5" are accepted as false and
      // true.
      if (yes || CompareNoCase(word, u"false") == 0) {
        out->boolVal = ToVariantBool(yes);
        return S_OK;
      }
    }
  }
  Number number;
  HRESULT hr = ReadNumber(value, &number);
  return Failed(hr) ? hr : StoreNumber(number, out);
}

}  // namespace

HRESULT VariantChangeType(VARIANT* target, const VARIANT* source, uint16_t kind) {
  if (source->vt == kind) return VariantCopy(target, source);
  VARIANT result;
  VariantInit(&result);
  result.vt = kind;
  // The result is built apart, so a failure leaves the target as it was, and target and source may
  // be the same variant. The string is allocated as the last step of Convert, so a failure leaves
  // nothing to free.
  if (HRESULT hr = Guard([&] { return Convert(*source, &result); }); Failed(hr)) return hr;
  // From here the target's old content goes, and the plain copy hands it ownership of a new
  // string; the local result must not be cleared.
  VariantClear(target);
  *target = result;
  return S_OK;
}

bool DateFromFileTime(int64_t file_time, double* date) {
  constexpr int64_t kSecond = 10'000'000;
  constexpr int64_t kFirstDay =
      (std::chrono::sys_days(std::chrono::year(1601) / 1 / 1) - kDateOrigin).count();
  // File times count units of 100 nanoseconds from the start of 1601; parts of a second are
  // dropped. For example, 864000000000 is 86400 seconds and gives 1601-01-02 at midnight.
  int64_t seconds = file_time / kSecond;
  int64_t day = kFirstDay + seconds / kDaySeconds;
  // A negative time is refused, since its remainder would be negative too. The date is left
  // unwritten when the answer is false.
  if (file_time < 0 || day > kLastDay) return false;
  *date = MakeDate(day, seconds % kDaySeconds);
  return true;
}

}  // namespace Vrel
