#include "answer_columns.h"

#include <algorithm>

#include "columns.h"
#include "interfaces/locators/address_geocoding.h"
#include "spellings.h"

namespace Host {

namespace {

// As "Salem, ME" begins with "Salem".
bool BeginsWith(const String& text, const String& words) {
  return FindNoCase(text, words) == 0 &&
         (text.size() == words.size() || !IsAlnum(text[words.size()]));
}

}  // namespace

std::map<String, String> ColumnsInAnswers(ILocator* locator, ITable* table,
                                          const AddressFields& requests, const StringArray& answers,
                                          const StringArray& columns) {
  constexpr int kRows = 100, kLeast = 10;  // one of so many rows
  const auto geocoding = ComPtr<ILocator>(locator).As<IAddressGeocoding>();
  const StringArray asked = requests.Columns();
  StringArray all = asked;
  all.insert(all.end(), columns.begin(), columns.end());
  std::map<String, std::map<String, int>> counts;  // of rows, for each answer and column
  int rows = 0;
  const auto compare = [&](const StringArray& texts) {
    const auto text_of = [&](const String& column) {
      return texts[std::ranges::find(all, column) - all.begin()];
    };
    const auto was_asked = [&](const String& text) {
      return std::any_of(texts.begin(), texts.begin() + asked.size(),
                         [&](const String& each) { return FindNoCase(each, text) != each.npos; });
    };
    ComPtr<IPropertySet> answer;
    geocoding->GeocodeAddress(requests.Request(text_of).Get(), answer.Out());
    for (const String& field : answers) {
      const String said = ToWide(TextOf(answer.Get(), field.c_str()));
      if (said.empty() || was_asked(said)) continue;
      for (const String& way : StateNames().WaysToWrite(said)) {
        for (const String& column : columns) {
          counts[field][column] += BeginsWith(text_of(column), way);
        }
      }
    }
    return ++rows < kRows;
  };
  if (!answers.empty() && !columns.empty()) ForEachRow(table, all, compare);
  std::map<String, String> found;
  for (const auto& [field, of_columns] : counts) {
    const auto less = [](const auto& one, const auto& other) { return one.second < other.second; };
    const auto best = std::ranges::max_element(of_columns, less);
    if (best->second * kLeast >= rows) found[field] = best->first;
  }
  return found;
}

}  // namespace Host
