#include "answer_columns.h"

#include <algorithm>
#include <iterator>

#include "address_names.h"
#include "columns.h"
#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/composite_locator.h"
#include "interfaces/locators/locator_extent_info.h"
#include "spellings.h"

namespace Host {

namespace {

// As "Salem, ME" begins with "Salem".
bool BeginsWithOne(const String& text, const StringArray& all) {
  return std::ranges::any_of(all, [&](const String& said) {
    return FindNoCase(text, said) == 0 &&
           (text.size() == said.size() || !IsAlnum(text[said.size()]));
  });
}

using RowTexts = std::map<String, String>;  // by column

// A hundred rows at most, from all over the table.
std::vector<RowTexts> SomeRows(ITable* table, const StringArray& columns) {
  constexpr int kRows = 100;
  int32_t count = 0;
  Must(table->CountRows(nullptr, &count), "The table cannot be read");
  const int step = count / kRows + 1;
  std::vector<RowTexts> rows;
  ForEachRow(table, columns, [&, next = 0](const StringArray& texts) mutable {
    if (next++ % step != 0) return true;
    RowTexts& row = rows.emplace_back();
    for (size_t i = 0; i < columns.size(); ++i) row[columns[i]] = texts[i];
    return true;
  });
  return rows;
}

// What answers have said in each field, in all spellings.
using Known = std::map<String, StringArray>;

// What was asked with a column, and how many answers said the same in each field.
struct Evidence {
  StringArray texts;
  std::map<String, int> repeated;

  void Add(const String& text, IPropertySet* answer, const StringArray& fields, Known* known) {
    texts.push_back(text);
    for (const String& field : fields) {
      const String said = ToWide(TextOf(answer, field.c_str()));
      if (said.empty()) continue;
      const bool has_ways = field == kState && HasSharedLists();
      const StringArray ways = has_ways ? StateNames().WaysToWrite(said) : StringArray{said};
      StringArray& all = (*known)[field];
      if (std::ranges::count(all, said) == 0) std::ranges::copy(ways, std::back_inserter(all));
      if (BeginsWithOne(text, ways)) ++repeated[field];
    }
  }

  // Customers may live in towns that the locator does not know. Where it knows the town of a branch or of another
  // address, it does not find most of them there.
  bool IsEnough(const String& field, const StringArray& known) {
    const auto in_known = std::ranges::count_if(
        texts, [&](const String& text) { return BeginsWithOne(text, known); });
    return repeated[field] * 10 >= std::ssize(texts) && repeated[field] * 5 >= in_known * 4;
  }
};

}  // namespace

bool IsLocal(const ComPtr<ILocator>& locator) {
  const auto composite = locator.As<ICompositeLocator>();
  Variant names;
  if (!composite) return locator.As<ILocatorExtraction2>() != nullptr;
  composite->ListParticipantNames(names.Out());
  return std::ranges::all_of(TextsOf(names), [&](const String& name) {
    ComPtr<ILocator> participant;
    return Succeeded(composite->FindParticipantLocator(name.c_str(), participant.Out())) &&
           IsLocal(participant);
  });
}

std::map<String, String> ColumnsByAnswers(ILocator* locator, ITable* table,
                                          const std::map<String, AddressFields>& requests,
                                          const StringArray& fields) {
  constexpr size_t kEnough = 20;  // requests for a column that no answer repeats
  if (requests.empty()) return {};
  const auto geocoding = ComPtr<ILocator>(locator).As<IAddressGeocoding>();
  StringArray names = requests.begin()->second.Columns();  // the others differ in one
  for (const auto& [column, request] : requests) names.push_back(column);
  const std::vector<RowTexts> rows = SomeRows(table, names);
  std::map<String, Evidence> evidence;
  Known known;
  for (const auto& [column, request] : requests) {
    Evidence& of_column = evidence[column];
    for (const RowTexts& row : rows) {
      if (of_column.texts.size() == kEnough && of_column.repeated.empty()) break;
      if (row.at(column).empty()) continue;
      ComPtr<IPropertySet> answer;
      geocoding->GeocodeAddress(
          request.Request([&](const String& name) { return row.at(name); }).Get(), answer.Out());
      of_column.Add(row.at(column), answer.Get(), fields, &known);
    }
  }
  std::map<String, String> columns;
  for (const String& field : fields) {
    int most = 0;
    for (auto& [column, each] : evidence) {
      if (each.repeated[field] <= most || !each.IsEnough(field, known[field])) continue;
      most = each.repeated[field];
      columns[field] = column;
    }
  }
  return columns;
}

}  // namespace Host
