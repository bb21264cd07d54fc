#include "answer_columns.h"

#include <algorithm>
#include <iterator>

#include "address_names.h"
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

// Some that have one of the first columns, if there are such.
std::vector<RowTexts> SomeRows(const TableSample& table, const StringArray& columns, size_t first) {
  constexpr size_t kEnough = 150;
  std::vector<RowTexts> rows;
  table.ForEachRow(columns, [&](const StringArray& texts) {
    const auto end = texts.begin() + first;
    if (first > 0 && std::count(texts.begin(), end, String()) == end - texts.begin()) return true;
    RowTexts& row = rows.emplace_back();
    for (size_t i = 0; i < columns.size(); ++i) row[columns[i]] = texts[i];
    return rows.size() < kEnough;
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
    return repeated[field] * 25 >= std::ssize(texts) && repeated[field] * 5 >= in_known * 4;
  }
};

}  // namespace

bool IsLocal(const ComPtr<ILocator>& locator) {
  const auto composite = locator.As<ICompositeLocator>();
  Variant names;
  if (!composite) return locator.As<ILocatorExtraction2>() != nullptr;
  if (Failed(composite->ListParticipantNames(names.Out()))) return false;
  return std::ranges::all_of(TextsOf(names), [&](const String& name) {
    ComPtr<ILocator> participant;
    return Succeeded(composite->FindParticipantLocator(name.c_str(), participant.Out())) &&
           IsLocal(participant);
  });
}

std::map<String, String> ColumnsByAnswers(ILocator* locator, const TableSample& table,
                                          const std::map<String, AddressFields>& requests,
                                          const StringArray& fields) {
  constexpr size_t kEnough = 40;  // requests for a column that no answer repeats
  if (requests.empty()) return {};
  const auto geocoding = ComPtr<ILocator>(locator).As<IAddressGeocoding>();
  StringArray names = requests.begin()->second.Columns();
  std::erase(names, requests.begin()->first);  // the others have the same but this one
  const size_t known_columns = names.size();
  for (const auto& [column, request] : requests) names.push_back(column);
  const std::vector<RowTexts> rows = SomeRows(table, names, known_columns);
  std::map<String, Evidence> evidence;
  Known known;
  for (const auto& [column, request] : requests) {
    Evidence& of_column = evidence[column];
    for (const RowTexts& row : rows) {
      if (of_column.texts.size() == kEnough && of_column.repeated.empty()) break;
      if (row.at(column).empty()) continue;
      ComPtr<IPropertySet> answer;
      const auto text_of = [&](const String& name) { return row.at(name); };
      Must(geocoding->GeocodeAddress(request.Request(text_of).Get(), answer.Out()),
           "The locator cannot answer");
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
