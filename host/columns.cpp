#include "columns.h"

#include <random>
#include <set>

#include "platform/data/sqlite.h"
#include "spellings.h"

namespace Host {

StringArray ColumnsOf(ITable* table) {
  StringArray columns;
  ForEachField(table, [&](IField*, const String& name, int32_t type) {
    const bool is_answer = CompareNoCase(name.substr(0, kAnswer.size()), kAnswer) == 0;
    if (type != kFieldGeometry && type != kFieldIdentifier && !is_answer) columns.push_back(name);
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
         " the house number cannot be used, such as " + Excerpt(ToUtf8(numbers.first)) +
         " in the column " + Excerpt(ToUtf8(numbers.column)) +
         ": no such row will be found by it. Where a spreadsheet has changed the numbers, format "
         "their column as text and fill it again.";
}

bool HasNumberAndStreet(std::u16string_view text) {
  const size_t end = text.find_first_not_of(u"0123456789");
  return end > 0 && end != text.npos && text.find(u' ', end) <= end + 1 &&
         std::ranges::any_of(text, IsAlpha) &&             // "802 555 0143" is a telephone
         !(IsDigit(text.back()) && IsSpoiltNumber(text));  // "12 May 2024"
}

TableSample::TableSample(const ComPtr<ITable>& table) : table_(table) {
  constexpr size_t kMostRows = 1000, kLeastRows = 100, kMostTexts = 500'000, kLongest = 1000;
  ForEachField(table.Get(), [&](IField*, const String& name, int32_t type) {
    if (type != kFieldGeometry && type != kFieldBinary) columns_.push_back(name);
  });
  if (columns_.empty()) return;
  const size_t most = std::clamp(kMostTexts / columns_.size(), kLeastRows, kMostRows);
  const auto add = [&](StringArray texts) {
    for (String& text : texts) text.resize(std::min(text.size(), kLongest));
    rows_.push_back(std::move(texts));
  };
  Host::ForEachRow(table.Get(), columns_, add, CountRows(table.Get()) / most + 1);
  std::shuffle(rows_.begin(), rows_.end(), std::mt19937());
}

bool TableSample::HoldsMostly(const StringArray& columns, const Condition& condition,
                              double share) const {
  constexpr int kEnough = 100;
  std::vector<size_t> places;
  for (const String& column : columns) {
    const auto is = [&](const String& name) { return CompareNoCase(name, column) == 0; };
    places.push_back(std::ranges::find_if(columns_, is) - columns_.begin());
  }
  int with = 0, without = 0;
  for (const StringArray& row : rows_) {
    StringArray texts;
    for (const size_t place : places) texts.push_back(place < row.size() ? row[place] : String());
    if (std::ranges::count(texts, String()) == 0) ++(condition(texts) ? with : without);
    if (with + without == kEnough) break;
  }
  return with > share * (with + without);
}

bool TableSample::HoldsNumbersAndStreets(const String& column) const {
  return HoldsMostly({column}, [](const StringArray& texts) {
    return HasNumberAndStreet(texts[0]) && !IsNumberedStreet(texts[0]);
  });
}

bool TableSample::HoldsManyNames(const String& column) const {
  constexpr size_t kMany = 10;
  std::set<String> names;
  return HoldsMostly({column},
                     [&](const StringArray& texts) {
                       names.insert(texts[0].substr(texts[0].rfind(u' ') + 1));
                       return true;
                     }) &&
         names.size() >= kMany;
}

bool TableSample::IsEmpty(const String& column) const {
  const auto is_any = [](const StringArray&) { return true; };
  return !rows_.empty() && !HoldsMostly({column}, is_any, 0) &&
         CountRows(table_.Get(), u"ifnull(" + ToWide(QuoteName(column)) + u", '') <> ''") == 0;
}

}  // namespace Host
