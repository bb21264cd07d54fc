/*
 * Collects spelling rules into lookup tables: by letter, by capitalised word and by word length.
 * The Add methods and SetNoiseChars add to what is there, while the other setters that take a list
 * replace theirs. Letter substitutes are merely appended here; SpellingRules sorts them once all
 * rules are in, which its binary searches rely on.
 */
#include "index/search/strategy_params.h"

#include <algorithm>
#include <functional>

#include "module/values/texts.h"

namespace Vrel {

namespace {

std::vector<std::u16string_view> SplitList(std::u16string_view list) {
  std::vector<std::u16string_view> items;
  SplitTokens(list, u" ,", true, &items);
  return items;
}

template <class List>
void SortUnique(List* list) {
  std::sort(list->begin(), list->end());
  list->erase(std::unique(list->begin(), list->end()), list->end());
}

}  // namespace

// Equal neighbours count as out of order too, so "aab" becomes "ab", while "abc" is left as it is.
void SortUnits(String* units) {
  // Most letters are in one group only, whose letters come in order.
  if (std::adjacent_find(units->begin(), units->end(), std::greater_equal()) != units->end()) {
    SortUnique(units);
  }
}

void StrategyParams::AddCharSubstitutes(std::u16string_view units,
                                        std::u16string_view substitutes) {
  for (char16_t unit : units) chars[unit].substitutes += substitutes;
}

void StrategyParams::AddWordSubstitutes(std::u16string_view words_list,
                                        std::u16string_view alternatives) {
  const std::vector<std::u16string_view> added = SplitList(alternatives);
  // The split words are views into this copy, so it has to live through the loop. Capitals are
  // needed because WordSubstitutions::Find looks up capitals.
  String upper(words_list);
  MakeUpper(&upper);
  for (std::u16string_view word : SplitList(upper)) {
    auto [entry, is_new] = words.try_emplace(String(word));
    StringArray& known = entry->second;
    known.insert(known.end(), added.begin(), added.end());
    // Only a merge sorts: "st ste" and a later "st" for the same word end as st, ste. A word's
    // first list keeps its order and repeats.
    if (!is_new) SortUnique(&known);
  }
}

void StrategyParams::SetNoiseChars(std::u16string_view units) {
  for (char16_t unit : units) chars[unit].noise = true;
}

void StrategyParams::SetDoubleChars(std::u16string_view units) {
  double_chars = units;
  SortUnits(&double_chars);
}

void StrategyParams::SetEndChars(std::u16string_view units) {
  end_chars = units;
  SortUnits(&end_chars);
}

void StrategyParams::SetErrorTable(std::u16string_view numbers) {
  // The position in the list is the word length: "0,1,1,1,2" gives 1 for three units and 2 for
  // four.
  errors_by_length.clear();
  for (std::u16string_view number : SplitList(numbers)) {
    errors_by_length.push_back(ToNumber<uint32_t>(number));
  }
}

void StrategyParams::SetDefaults() {
  // The classes are one-way: u accepts a, but a does not accept u.
  static constexpr std::u16string_view kClasses[][2] = {
      {u"AOao", u"AOaoÀÁÄÅÓÔÕÖØàáâãäåðòóôõöøĀāăĄąŐő"},
      {u"EIei", u"EIeiÈÉÍèéêëìíîïĒēĖėęěĪīĮįİıЁё"},
      {u"Uu", u"AIUaiuÀÁÄÅÍÚÜàáâãäåìíîïùúûüĀāăĄąĪīĮįİıŪūůűų"},
      {u"Yy", u"IYiyÍìíîïýÿĪīĮįİı"},
      {u"BFPVbfpv", u"BFPVbfpvß"},
      {u"Cc", u"CGKScgksÇçĆćČčğĢģĶķŚśŞşŠš"},
      {u"Gg", u"CGJcgjÇçĆćČčğĢģ"},
      {u"Hh", u"Hhћ"},
      {u"Jj", u"GJgjğĢģ"},
      {u"Kk", u"CKckÇçĆćČčĶķ"},
      {u"Qq", u"Qq"},
      {u"Ss", u"CScsÇçĆćČčŚśŞşŠš"},
      {u"Xx", u"Xx"},
      {u"Zz", u"ZzŹźŻżŽž"},
      {u"DTdt", u"DTdtĎďĐđŢţŤť"},
      {u"Ll", u"1LlĻļĽľŁł"},
      {u"MNmn", u"MNmnÑñńŅņŇň"},
      {u"Rr", u"RrŕŘř"},
      {u"Ww", u"Ww"},
  };
  for (const auto& [units, substitutes] : kClasses) AddCharSubstitutes(units, substitutes);
  SetNoiseChars(u" AOEIUYaoeiuy");
}

}  // namespace Vrel
