#include "table_sample.h"

#include <algorithm>
#include <random>

#include "columns.h"

namespace Host {

TableSample::TableSample(const ComPtr<ITable>& table) : table_(table) {
  constexpr size_t kMostRows = 1000, kLeastRows = 100, kMostTexts = 500'000, kLongest = 1000;
  const std::string sentence = "The columns of a table cannot be read";
  ComPtr<IFields> fields;
  int32_t count = 0;
  Must(table->get_Fields(fields.Out()), sentence);
  Must(table->CountRows(nullptr, &count), sentence);
  ForEachField(fields.Get(), [&](IField*, const String& name, int32_t type) {
    if (type != kFieldGeometry && type != kFieldBinary) columns_.push_back(name);
  });
  if (columns_.empty()) return;
  const size_t most = std::clamp(kMostTexts / columns_.size(), kLeastRows, kMostRows);
  const auto add = [&](StringArray texts) {
    for (String& text : texts) text.resize(std::min(text.size(), kLongest));
    rows_.push_back(std::move(texts));
    return true;
  };
  Host::ForEachRow(table.Get(), columns_, add, {}, count / most + 1);
  std::shuffle(rows_.begin(), rows_.end(), std::mt19937());
}

void TableSample::ForEachRow(const StringArray& columns, const Visitor& visit) const {
  std::vector<size_t> places;
  for (const String& column : columns) {
    const auto is = [&](const String& name) { return CompareNoCase(name, column) == 0; };
    places.push_back(std::ranges::find_if(columns_, is) - columns_.begin());
  }
  StringArray texts(columns.size());
  for (const StringArray& row : rows_) {
    for (size_t i = 0; i < places.size(); ++i) {
      texts[i] = places[i] < row.size() ? row[places[i]] : String();
    }
    if (!visit(texts)) return;
  }
}

bool TableSample::HoldsMostly(const StringArray& columns, const Visitor& condition,
                              double share) const {
  constexpr int kEnough = 100;
  int with = 0, without = 0;
  ForEachRow(columns, [&](const StringArray& texts) {
    if (std::ranges::count(texts, String()) == 0) ++(condition(texts) ? with : without);
    return with + without < kEnough;
  });
  return with > share * (with + without);
}

bool TableSample::HoldsNumbersAndStreets(const String& column) const {
  return HoldsMostly({column},
                     [](const StringArray& texts) { return HasNumberAndStreet(texts[0]); });
}

bool TableSample::IsEmpty(const String& column) const {
  const auto is_any = [](const StringArray&) { return true; };
  return !rows_.empty() && !HoldsMostly({column}, is_any, 0) &&
         CountRows(table_.Get(), u"NOT (" + AreEmpty({column}) + u')') == 0;
}

}  // namespace Host
