#include "answer_columns.h"

#include <algorithm>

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

// Whether no service on the web is asked, which may count requests.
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

// The same ones in whichever order the table has them.
std::vector<StringArray> SomeRows(ITable* table, const StringArray& columns) {
  constexpr size_t kRows = 100;
  std::map<std::pair<size_t, String>, StringArray> rows;
  ForEachRow(table, columns, [&](const StringArray& texts) {
    String all;
    for (const String& text : texts) all += text + u'\n';
    const size_t hash = std::hash<String>()(all);
    if (rows.size() == kRows && hash > rows.rbegin()->first.first) return true;
    rows.try_emplace({hash, std::move(all)}, texts);
    if (rows.size() > kRows) rows.erase(std::prev(rows.end()));
    return true;
  });
  std::vector<StringArray> some;
  for (auto& [key, texts] : rows) some.push_back(std::move(texts));
  return some;
}

// What is known of a column for one field of the answers.
struct Evidence {
  StringArray texts = {};  // that were asked with
  int repeated = 0;        // by so many answers

  // Customers may live in towns that the locator does not know. Where it knows the town of a branch or of another
  // address, it does not find most of them there.
  bool IsEnough(const StringArray& known) const {
    const auto count = std::ranges::count_if(
        texts, [&](const String& text) { return BeginsWithOne(text, known); });
    return repeated * 10 >= std::ssize(texts) && repeated * 5 >= count * 4;
  }
};

}  // namespace

AnswerColumns AskForColumns(ILocator* locator, ITable* table, const AddressFields& without,
                            const std::map<String, AddressFields>& with, const StringArray& kinds) {
  constexpr int kEnough = 20;  // requests for a column that no answer repeats
  AnswerColumns columns;
  if (!IsLocal(ComPtr<ILocator>(locator))) return columns;
  const auto geocoding = ComPtr<ILocator>(locator).As<IAddressGeocoding>();
  StringArray names = without.Columns();
  const size_t asked = names.size();
  for (const auto& [column, line] : with) names.push_back(column);
  std::map<String, std::map<String, Evidence>> evidence;  // for each kind and column
  std::map<String, StringArray> known;                    // what answers said of each kind
  std::map<String, int> vain;                             // the last requests with a column
  int with_town = 0, without_town = 0;
  for (const StringArray& row : SomeRows(table, names)) {
    const auto text_of = [&](const String& column) {
      return row[std::ranges::find(names, column) - names.begin()];
    };
    const auto ask = [&](const AddressFields& line) {
      ComPtr<IPropertySet> answer;
      geocoding->GeocodeAddress(line.Request(text_of).Get(), answer.Out());
      return answer;
    };
    // What an answer says of one kind beyond what was asked, in all spellings.
    const auto read = [&](const ComPtr<IPropertySet>& answer, const String& kind) {
      const String said = ToWide(TextOf(answer.Get(), kind.c_str()));
      const bool is_new = std::none_of(row.begin(), row.begin() + asked, [&](const String& each) {
        return FindNoCase(each, said) != each.npos;
      });
      StringArray ways;
      if (is_new && !said.empty()) {
        ways = kind == kState ? StateNames().WaysToWrite(said) : StringArray{said};
        StringArray& all = known[kind];
        if (std::ranges::count(all, said) == 0) all.insert(all.end(), ways.begin(), ways.end());
      }
      return ways;
    };
    const ComPtr<IPropertySet> first = ask(without);
    const std::string status = TextOf(first.Get(), u"Status");
    const bool is_found = status == "M" || status == "T";
    if (is_found) ++(read(first, kCity).empty() ? with_town : without_town);
    for (const auto& [column, line] : with) {
      const String text = text_of(column);
      if (text.empty() || vain[column] >= kEnough) continue;
      ++vain[column];
      const ComPtr<IPropertySet> answer = ask(line);
      for (const String& kind : kinds) {
        const bool is_repeated = BeginsWithOne(text, read(answer, kind));
        if (!is_found && !is_repeated) continue;  // what nobody knows says nothing
        Evidence& of_column = evidence[kind][column];
        of_column.texts.push_back(text);
        of_column.repeated += is_repeated;
        if (is_repeated) vain[column] = 0;
      }
    }
  }
  for (const auto& [kind, candidates] : evidence) {
    int most = 0;
    for (const auto& [column, each] : candidates) {
      if (each.repeated <= most || !each.IsEnough(known[kind])) continue;
      most = each.repeated;
      columns.found[kind] = column;
    }
  }
  columns.has_town = with_town > without_town;
  columns.is_in_any_town = !columns.has_town && known[kCity].size() > 1;
  return columns;
}

}  // namespace Host
