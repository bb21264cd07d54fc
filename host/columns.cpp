#include "columns.h"

namespace Host {

StringArray ColumnsOf(ITable* table) {
  StringArray columns;
  ForEachField(table, [&](IField*, const String& name, int32_t type) {
    if (type != kFieldGeometry && type != kFieldIdentifier) columns.push_back(name);
  });
  return columns;
}

std::string ListColumns(ITable* table) { return Joined(ColumnsOf(table)); }

bool IsSpoiltNumber(std::u16string_view text) {
  for (const std::u16string_view month : {u"Jan", u"Feb", u"Mar", u"Apr", u"May", u"Jun", u"Jul",
                                          u"Aug", u"Sep", u"Oct", u"Nov", u"Dec"}) {
    const size_t at = text.find(month), end = at + month.size();
    if (at != text.npos && (at == 0 || !IsAlnum(text[at - 1])) &&
        (end == text.size() || !IsAlnum(text[end]))) {
      return true;
    }
  }
  return std::ranges::count(text, u'/') > 1 || text.find(u"E+") != text.npos;
}

bool IsHouseNumber(std::u16string_view text) {
  constexpr std::u16string_view kNever = u",;:&+=*_!()'\"";
  constexpr std::u16string_view kNotInside =
      u".\u00A0\u202F";  // as in "1.234"; "12 Apt. 3" has one
  for (size_t i = 1; i + 1 < text.size(); ++i) {
    if (kNotInside.find(text[i]) != kNotInside.npos && IsDigit(text[i - 1]) &&
        IsDigit(text[i + 1])) {
      return false;
    }
  }
  return std::ranges::any_of(text, IsDigit) && text.find_first_of(kNever) == text.npos &&
         !IsSpoiltNumber(text);
}

std::string TellOddNumbers(const CellsAlike& numbers) {
  return "In " + Counted(numbers.rows, "row", "rows") +
         " the house number cannot be used, such as \"" + Excerpt(ToUtf8(numbers.first)) +
         "\" in the column " + Excerpt(ToUtf8(numbers.column)) +
         ": no such row will be found by it. Where a spreadsheet has changed the numbers, format "
         "their column as text and fill it again.";
}

bool HasNumberAndStreet(std::u16string_view text) {
  const size_t end = text.find_first_not_of(u"0123456789");
  return end > 0 && end != text.npos && text.find(u' ', end) <= end + 1 &&
         std::ranges::any_of(text, IsAlpha) &&             // "802 555 0143" is a telephone
         !(IsDigit(text.back()) && IsSpoiltNumber(text));  // "12 May 2024"
}

}  // namespace Host
