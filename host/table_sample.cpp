#include "table_sample.h"

#include <algorithm>
#include <random>

#include "columns.h"
#include "platform/data/sqlite.h"

namespace Host {

namespace {

// Chooses rows whose numbers are evenly spread, without reading those between them.
String SpreadOver(ITable* table, size_t rows) {
  BString name;
  ComPtr<ITable>(table).As<IDataset>()->GetName(name.Out());
  const String count = Format(u"%d", rows), from = u" FROM " + ToWide(QuoteName(name.Str()));
  return u"_rowid_ IN (WITH RECURSIVE steps(step) AS (SELECT 0 UNION ALL SELECT step + 1 FROM "
         u"steps "
         u"WHERE step + 1 < " +
         count + u") SELECT (SELECT _rowid_" + from +
         u" WHERE _rowid_ >= first + step * (last - first) / " + count +
         u" LIMIT 1) FROM steps, (SELECT (SELECT min(_rowid_)" + from +
         u") AS first, (SELECT max(_rowid_)" + from + u") AS last) WHERE last IS NOT NULL)";
}

}  // namespace

TableSample::TableSample(const ComPtr<ITable>& table) : table_(table) {
  constexpr size_t kMostRows = 1000, kLeastRows = 100, kMostTexts = 500'000, kLongest = 1000;
  ComPtr<IFields> fields;
  Must(table->get_Fields(fields.Out()), "The columns of a table cannot be read");
  ForEachField(fields.Get(), [&](IField*, const String& name, int32_t type) {
    if (type != kFieldGeometry && type != kFieldBinary) columns_.push_back(name);
  });
  if (columns_.empty()) return;
  const size_t most = std::clamp(kMostTexts / columns_.size(), kLeastRows, kMostRows);
  size_t next = 0, step = 1;
  const auto add = [&](StringArray texts) {
    if (next++ % step != 0) return true;
    for (String& text : texts) text.resize(std::min(text.size(), kLongest));
    rows_.push_back(std::move(texts));
    if (rows_.size() < 2 * most) return true;
    for (size_t i = 1; i < most; ++i) rows_[i] = std::move(rows_[2 * i]);
    rows_.resize(most);
    step *= 2;
    return true;
  };
  try {
    Host::ForEachRow(table.Get(), columns_, add, SpreadOver(table.Get(), most));
  } catch (const Trouble&) {  // the rows have no numbers
  }
  if (rows_.size() < kLeastRows) {  // nor does that help where the numbers leap
    rows_.clear();
    Host::ForEachRow(table.Get(), columns_, add);
  }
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

StringArray TableSample::Empty(const StringArray& columns) const {
  if (rows_.empty()) return {};
  StringArray asked = columns, empty = columns;
  const Visitor strike_out = [&](const StringArray& texts) {
    for (size_t i = 0; i < texts.size(); ++i) {
      if (!texts[i].empty()) std::erase(empty, asked[i]);
    }
    return !empty.empty();
  };
  ForEachRow(asked, strike_out);
  if (empty.empty()) return {};
  asked = empty;
  String has_any;
  for (const String& column : asked) {
    has_any += (has_any.empty() ? u"" : u" OR ") + ToWide(QuoteName(column)) + u" <> ''";
  }
  Host::ForEachRow(table_.Get(), asked, strike_out, has_any);
  return empty;
}

}  // namespace Host
