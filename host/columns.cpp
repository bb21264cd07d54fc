#include "columns.h"

#include <algorithm>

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

std::string ListColumns(ITable* table) {
  std::string list;
  ForEachColumn(table,
                [&](const String& column) { list += (list.empty() ? "" : ", ") + ToUtf8(column); });
  return list;
}

}  // namespace Host
