/*
 * Reads a spread of rows once and answers questions about columns from that copy. The constructor
 * fills columns_ and rows_ in matching order, and HoldsMostly, on which the other checks rest,
 * looks up positions in the one to read the other. Only IsEmpty may go back to the table.
 */
#include "table_sample.h"

#include <algorithm>
#include <random>
#include <set>

#include "columns.h"
#include "platform/data/sqlite.h"
#include "spellings.h"

namespace Host {

TableSample::TableSample(const ComPtr<ITable>& table) : table_(table) {
  constexpr size_t kMostRows = 1000, kLeastRows = 100, kMostTexts = 500'000, kLongest = 1000;
  ForEachField(table.Get(), [&](IField*, const String& name, int32_t type) {
    if (type != kFieldGeometry && type != kFieldBinary) columns_.push_back(name);
  });
  if (columns_.empty()) return;
  // Wide tables give fewer rows: 1000 columns leave 500.
  const size_t most = std::clamp(kMostTexts / columns_.size(), kLeastRows, kMostRows);
  const auto add = [&](StringArray texts) {
    for (String& text : texts) text.resize(std::min(text.size(), kLongest));
    rows_.push_back(std::move(texts));
  };
  // The added 1 keeps the step above zero for small tables; 2500 rows at 1000 wanted give 3.
  Host::ForEachRow(table.Get(), columns_, add, CountRows(table.Get()) / most + 1);
  // HoldsMostly stops early, so without this it would see only the table's beginning. The default
  // seed repeats the same order.
  std::shuffle(rows_.begin(), rows_.end(), std::mt19937());
}

bool TableSample::HoldsMostly(const StringArray& columns, const Condition& condition,
                              double share) const {
  constexpr int kEnough = 100;
  std::vector<size_t> places;
  for (const String& column : columns) {
    const auto is = [&](const String& name) { return CompareNoCase(name, column) == 0; };
    // An unknown column gets the place past the end, which reads as empty below, so no row counts.
    places.push_back(std::ranges::find_if(columns_, is) - columns_.begin());
  }
  int with = 0, without = 0;
  for (const StringArray& row : rows_) {
    StringArray texts;
    for (const size_t place : places) texts.push_back(place < row.size() ? row[place] : String());
    if (std::ranges::count(texts, String()) == 0) ++(condition(texts) ? with : without);
    if (with + without == kEnough) break;
  }
  // Without any counted row this is 0 > 0, thus false.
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
                       // Without a space, rfind gives npos, and adding 1 wraps to 0: the whole
                       // text.
                       names.insert(texts[0].substr(texts[0].rfind(u' ') + 1));
                       return true;
                     }) &&
         names.size() >= kMany;
}

bool TableSample::IsEmpty(const String& column) const {
  const auto is_any = [](const StringArray&) { return true; };
  // With share 0 one filled row suffices, which spares counting the whole table.
  return !rows_.empty() && !HoldsMostly({column}, is_any, 0) &&
         CountRows(table_.Get(), u"ifnull(" + ToWide(QuoteName(column)) + u", '') <> ''") == 0;
}

}  // namespace Host
