#include "engine/parser/index_words.h"

#include <algorithm>

#include "engine/definition/definition_xml.h"
#include "engine/definition/names.h"
#include "index/search/search_strategies.h"
#include "interfaces/engine/definition/character_equivalency_table.h"
#include "interfaces/engine/definition/configuration.h"
#include "interfaces/index/search/index_relationship.h"

namespace Vrel {

// Each country of a style may have five alias lists of its own, which twenty sets of separators cut into words:
// there is room for three times as many.
static constexpr size_t kMostLookUps = 100'000;

// ---- Opening -----------------------------------------------------------------------------------

void IndexWords::Open(const Source& source, const Grammar& grammar) {
  const auto find_table = [&](const char16_t* name) {
    ComPtr<ICharacterEquivalencyTable> table;
    source.definition->GetCharacterEquivalencyTable(name, table.Out());
    return table;
  };
  spellings_.assign(source.spellings.begin(), source.spellings.end());

  strategies_.assign(grammar.character_tables.size(), nullptr);
  const ComPtr<ICharacterEquivalencyTable> spelling = find_table(u"default");
  const ComPtr<ICharacterEquivalencyTable> scoring = spelling ? find_table(u"scoring") : nullptr;
  Check(CreateSoundexLikeStrategy(spelling.Get(), scoring.Get(), strategies_[0].Out()));
  Check(CreateExactStrategy(exact_.Out()));
  for (const GrammarItem& item : grammar.items) {
    if (strategies_[item.character_table]) continue;
    ComPtr<ICharacterEquivalencyTable> table;
    Check(source.definition->GetCharacterEquivalencyTable(
        grammar.character_tables[item.character_table].c_str(), table.Out()));
    Check(CreateSoundexLikeStrategy(table.Get(), nullptr, strategies_[item.character_table].Out()));
  }

  ComPtr<IDataFieldsInfo> fields;
  uint32_t count = 0;
  Check(source.index->GetDataFieldsInfo(fields.Out()));
  Check(source.index->GetDictionaryCount(&count));
  dictionaries_.clear();
  for (uint32_t i = 0; i < count; ++i) {
    ComPtr<IDictionary> dictionary;
    uint32_t field = 0;
    Check(source.index->GetDictionary(i, dictionary.Out()));
    Check(dictionary->GetField(&field));
    BString name;
    if (Failed(fields->GetFieldName(field, name.Out()))) continue;  // one that belongs to no field
    if (LE::FindName(source.unmapped, name.Str()) >= 0) Check(dictionary->SetOption(true));
    if (dictionaries_.size() <= field) dictionaries_.resize(field + 1);
    dictionaries_[field] = std::move(dictionary);
  }
  // Too many of them are refused now, not by the first request. That numbers them again (Begin): another grammar
  // may lie at this address by then.
  grammar_ = &grammar;
  NumberLookUps();
  grammar_ = nullptr;
}

void IndexWords::SetSensitivity(double sensitivity) {
  bool changed = false;
  Check(strategies_[0]->SetThreshold(sensitivity, &changed));
  if (!changed) return;
  for (const ComPtr<IDictionary>& dictionary : dictionaries_) {
    if (dictionary) Check(dictionary->ClearCache());
  }
}

// ---- Look-ups ----------------------------------------------------------------------------------

// Elements with the same look-up have the same number. With an alias list that matches whole words
// the answer depends on the separators, so there is a number for each set of them.
void IndexWords::NumberLookUps() {
  std::map<LookUp, uint32_t> known;
  numbers_.assign(grammar_->items.size(), {});
  look_ups_.clear();
  for (size_t i = 0; i < grammar_->items.size(); ++i) {
    const GrammarItem& item = grammar_->items[i];
    if (item.symbol == kNoIndex || !grammar_->symbols[item.symbol].is_indexed) continue;
    LookUp look_up = {grammar_->symbols[item.symbol].dictionary_field, item.character_table,
                      item.search_exact, exact_only_ ? kNoIndex : grammar_->AliasesOf(item), 0};
    const bool by_words =
        look_up.aliases != kNoIndex && grammar_->alias_lists[look_up.aliases]->use_separators;
    const auto [place, is_new] = known.emplace(look_up, static_cast<uint32_t>(look_ups_.size()));
    numbers_[i] = {place->second, by_words};
    if (!is_new) continue;
    const size_t sets = by_words ? grammar_->separator_sets.size() : 1;
    if (look_ups_.size() + sets > kMostLookUps) {
      LE::Refuse(nullptr, {u"the grammar looks words up in too many ways, the last of them for %s",
                           grammar_->symbols[item.symbol].name});
    }
    for (; look_up.separator_set < sets; ++look_up.separator_set) look_ups_.push_back(look_up);
  }
}

void IndexWords::Begin(const Grammar* grammar, std::span<const std::u16string_view> inputs,
                       bool exact_only) {
  if (grammar != grammar_ || grammar->items.size() != numbers_.size() ||
      exact_only != exact_only_) {
    grammar_ = grammar;
    exact_only_ = exact_only;
    NumberLookUps();
  }
  inputs_.assign(inputs.begin(), inputs.end());
  matches_.resize(dictionaries_.size());
  for (KnownMatches& each : matches_) each.clear();
  found_.clear();
}

std::span<const IndexMatch> IndexWords::Find(const GrammarItem& item, uint16_t separator_set,
                                             uint32_t input, uint32_t text) {
  const std::u16string_view rest = inputs_[input].substr(text);
  if (rest.empty() && text > 0) return {};  // only a whole input may be empty
  const auto [first, by_words] = numbers_[static_cast<size_t>(&item - grammar_->items.data())];
  const uint32_t number = first + (by_words ? separator_set : 0);
  const auto [found, is_new] = found_.try_emplace({rest.data(), number});
  if (is_new) found->second = Match(look_ups_[number], rest);
  return found->second.matches();
}

const DictionaryMatch* IndexWords::FindOthers(const Symbol& symbol, const DictionaryMatch* keys,
                                              const DictionaryMatch* known) {
  if (keys == known) return nullptr;
  return GetMatchWithout(*keys, *known, &matches_[static_cast<size_t>(symbol.dictionary_field)]);
}

std::optional<DictionaryMatch> IndexWords::FindKeys(
    int32_t field, const std::function<bool(std::u16string_view)>& fit) const {
  const auto number = static_cast<size_t>(field);
  const ComPtr<IDictionaryEx> dictionary =
      number < dictionaries_.size() ? dictionaries_[number].As<IDictionaryEx>() : nullptr;
  if (!dictionary) return {};
  DictionaryMatch match;
  uint32_t count = 0;
  Check(dictionary->GetKeyCount(&count));
  for (uint32_t key = 0; key < count; ++key) {
    BString text;
    Check(dictionary->GetKeyText(key, text.Out()));
    if (fit(text)) match.keys.push_back({.id = key, .score = 1});
  }
  return match;
}

bool IndexWords::HasText(uint32_t field, uint32_t key) const {
  const auto dictionary =
      field < dictionaries_.size() ? dictionaries_[field].As<IDictionaryEx>() : nullptr;
  uint32_t count = 0;
  if (dictionary) Check(dictionary->GetKeyCount(&count));
  BString text;
  if (key < count) Check(dictionary->GetKeyText(key, text.Out()));
  return !text.IsEmpty();
}

String IndexWords::Describe(const Symbol& symbol, const IndexMatch& match,
                            std::u16string_view text) const {
  String lines =
      Format(u">>>> Dictionary match (Symbol: %s):\n>>>> input text: '%s'\n>>>>              %s^\n",
             symbol.name, text, String(match.length, u' '));
  const auto dictionary =
      dictionaries_[static_cast<size_t>(symbol.dictionary_field)].As<IDictionaryEx>();
  for (const CGGSDHit& hit : match.keys->keys) {
    BString key;
    Check(dictionary->GetKeyText(hit.id, key.Out()));
    lines += Format(u">>               [%u](%5.3f) '%s'\n", hit.id, hit.score, key.Str());
  }
  return lines;
}

// ---- Looking up --------------------------------------------------------------------------------

PIMatchResult IndexWords::Match(const LookUp& look_up, std::u16string_view text) {
  PIMatchResult result;
  const auto field = static_cast<size_t>(look_up.field);
  if (field >= dictionaries_.size() || !dictionaries_[field]) return result;
  if (look_up.aliases == kNoIndex || text.empty()) {
    AddMatches(look_up, text, nullptr, {}, &result);
  } else {
    const SynonymDict& aliases = *grammar_->alias_lists[look_up.aliases];
    LetterSpellings* const spellings =
        aliases.character_table < spellings_.size() ? spellings_[aliases.character_table] : nullptr;
    matcher_.Start(text, aliases, &grammar_->separator_sets[look_up.separator_set],
                   SynonymMatcher::kHeads, spellings);
    for (uint32_t variants = 0; variants < kMostVariants && matcher_.Next(); ++variants) {
      AddMatches(look_up, matcher_.Text(), matcher_.Replaced().data(), matcher_.Ends(), &result);
    }
  }
  result.Finish(&matches_[field]);
  return result;
}

void IndexWords::AddMatches(const LookUp& look_up, std::u16string_view text,
                            const uint8_t* exact_positions,
                            std::span<const SynonymMatcher::SegmentEnd> ends,
                            PIMatchResult* result) {
  ISearchStrategy* const strategy =
      look_up.search_exact ? exact_.Get() : strategies_[look_up.character_table].Get();
  std::vector<DictionaryMatch> matches;
  Check(dictionaries_[static_cast<size_t>(look_up.field)]->Match(
      text.data(), static_cast<uint32_t>(text.size()), exact_positions,
      look_up.search_exact || exact_only_, strategy, false, &matches));
  result->Add(std::move(matches), ends);
}

}  // namespace Vrel
