#include "columns.h"

#include <algorithm>

#include "platform/data/rows.h"

namespace Host {

namespace {

constexpr size_t kLongestInShapefile = 10;

// The letters and digits of a name in upper case, so that "House No" equals "HOUSE_NO".
String Folded(std::u16string_view name) {
  String folded;
  for (const char16_t unit : name) {
    if (IsAlnum(unit)) folded += ToUpper(unit);
  }
  return folded;
}

template <class Visit>
void ForEachColumn(ITable* table, Visit visit) {
  ComPtr<IFields> fields;
  Must(table->get_Fields(fields.Out()), "The columns of a table cannot be read");
  ForEachField(fields.Get(), [&](IField*, const String& name, int32_t type) {
    if (type != kFieldGeometry && type != kFieldIdentifier) visit(name);
  });
}

}  // namespace

StringArray ColumnsLike(ITable* table, const StringArray& names) {
  StringArray whole, cut;
  ForEachColumn(table, [&](const String& column) {
    const String folded = Folded(column);
    const auto fits = [&](auto compare) {
      return std::any_of(names.begin(), names.end(),
                         [&](const String& name) { return compare(Folded(name)); });
    };
    if (fits([&](const String& name) { return name == folded; })) {
      whole.push_back(column);
    } else if (column.size() == kLongestInShapefile && !folded.empty() &&
               fits([&](const String& name) { return name.starts_with(folded); })) {
      cut.push_back(column);
    }
  });
  return whole.empty() ? cut : whole;
}

StringArray NamesLike(const String& field) {
  static const std::vector<StringArray> kMeanings = {{u"Street", u"Address"},
                                                     {u"State", u"Region"},
                                                     {u"Zip", u"Postal", u"Zone"},
                                                     {u"Country", u"CountryCode"}};
  for (const StringArray& names : kMeanings) {
    for (const String& name : names) {
      if (CompareNoCase(name, field) == 0) return names;
    }
  }
  return {field};
}

bool MeanTheSame(const String& field, const String& other) {
  const StringArray names = NamesLike(field);
  return std::any_of(names.begin(), names.end(),
                     [&](const String& name) { return CompareNoCase(name, other) == 0; });
}

StringArray ColumnsOf(ITable* table) {
  StringArray columns;
  ForEachColumn(table, [&](const String& column) { columns.push_back(column); });
  return columns;
}

std::string ListColumns(ITable* table) { return Joined(ColumnsOf(table)); }

bool HoldsMostly(ITable* table, const StringArray& columns,
                 const std::function<bool(const StringArray&)>& condition) {
  constexpr int kEnough = 100;
  const std::string sentence = "The columns of a table cannot be read";
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  Must(table->OpenCursor(nullptr, VARIANT_TRUE, cursor.Out()), sentence);
  int with = 0, without = 0;
  HRESULT hr = S_OK;
  while (with + without < kEnough && (hr = cursor->NextRow(row.Out())) == S_OK) {
    StringArray texts;
    for (const String& column : columns) {
      Variant value;
      Must(row->GetValue(FindField(table, column.c_str()), value.Out()), sentence);
      texts.push_back(ToText(value));
    }
    if (std::ranges::count(texts, String()) == 0) ++(condition(texts) ? with : without);
  }
  Must(hr, sentence);
  return with > without;
}

bool HoldsNumbersAndStreets(ITable* table, const String& column) {
  return HoldsMostly(table, {column}, [](const StringArray& texts) {
    const size_t end = texts[0].find_first_not_of(u"0123456789");
    return end > 0 && end != String::npos && texts[0].find(u' ', end) <= end + 1;
  });
}

}  // namespace Host
