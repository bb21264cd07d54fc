// Looks up the search labels that hold words of the input, wherever they stand. An index has a key
// for each word of a label and for any two of its words. The user is likely to mean a label to
// which many keys of the input lead.

#include <algorithm>
#include <iterator>
#include <tuple>
#include <unordered_map>

#include "suggest/label_score.h"
#include "suggest/search_stages.h"
#include "suggest/typed_countries.h"

namespace Vrel {

namespace {

constexpr size_t kWordsOfKeys = 2;  // no key has more
constexpr size_t kMostFirst = 20;   // labels for each wanted record that are selected by weight

class KeySearch {
 public:
  KeySearch(const SearchScope& scope, const SearchData& input, SeenLabels* seen)
      : scope_(scope),
        index_(scope.index),
        timer_(scope.timer),
        input_(input),
        countries_(scope, input),
        types_(&index_.types_of_records, &scope.categories.filter),
        has_types_(index_.types_of_records.GetCount() > 0 && types_.IsActive()),
        seen_(seen) {}

  SearchLabels Run();

 private:
  // Describes how one list of words is looked up.
  struct Query {
    StringArray words;
    bool is_alias = false;  // there are many of them: only keys with all words count
  };
  struct Key {
    uint32_t id;
    uint32_t words;  // the number of its words
    size_t length;   // the length of its text
  };
  struct Keys {
    std::vector<Key> list;              // keys of many words first
    std::vector<StringArray> variants;  // the lists of words to which the keys belong
  };
  // The search sorts thousands of these, so they hold only what the order depends on.
  struct WeightedLabel {
    uint32_t id;
    uint32_t weight = 0;  // the sum over all keys that lead to the label
    uint64_t key_length = 0;
  };
  struct SelectedLabel {
    CGGSDHit hit;
    uint32_t weight;
  };

  // ---- Which lists of words are looked up ----
  void Search(const StringArray& words, const char* stage);
  void SearchLastWordAliases();
  // Adds the most important places of a country.
  void SearchCountry(const String& code);

  // ---- The steps of one query, in their order ----
  void FindRecords(const Query& query);
  Keys MakeKeys(const Query& query) const;
  void AddKeys(const StringArray& words, bool is_strict, Keys* keys) const;
  std::vector<WeightedLabel> FindLabels(const std::vector<Key>& keys);
  std::vector<SelectedLabel> SelectLabels(const std::vector<WeightedLabel>& found) const;
  void AddFittingLabels(const std::vector<SelectedLabel>& labels,
                        const std::vector<StringArray>& variants, size_t most);

  bool IsInWantedCountry(uint32_t label) const {
    return !index_.countries.IsActive() || index_.countries.Accepts(label);
  }
  bool HasWantedType(uint32_t label) const {
    return !has_types_ || (label < index_.types_of_records.GetCount() && types_.Accepts(label));
  }

  const SearchScope& scope_;
  SuggestionsIndex& index_;
  StageTimer& timer_;
  const SearchData& input_;
  const TypedCountries countries_;
  const CategoryFilter types_;
  const bool has_types_;
  SeenLabels* const seen_;
  std::set<uint32_t> used_keys_;  // the labels of these keys were looked at already
  SearchLabels records_;
};

SearchLabels KeySearch::Run() {
  constexpr size_t kMostSplitWords = 8, kEnoughWithCjkTail = 10;
  if (const String country = countries_.GetOnlyOne(); !country.empty()) {
    SearchCountry(country);
    return std::move(records_);
  }
  const StringArray& split = input_.split_words;
  if (!split.empty()) {
    Search(split, "_GetCandidatesBySearchKeys replaced and street title split");
  }
  SearchLastWordAliases();
  const StringArray& words = input_.ChooseSearchWords(false);
  if (&words != &split) {
    Search(words, "_GetCandidatesBySearchKeys by search combination");
  }
  if (!input_.split_last_word.empty() && input_.split_last_word.size() <= kMostSplitWords) {
    Search(input_.split_last_word, "_GetCandidatesBySearchKeys splitted last word");
  }
  if (!input_.cjk_tail.empty() && records_.size() < kEnoughWithCjkTail) {
    FindRecords({.words = input_.cjk_tail});
  }
  return std::move(records_);
}

// ---- Which lists of words are looked up --------------------------------------------------------

void KeySearch::Search(const StringArray& words, const char* stage) {
  FindRecords({.words = words});
  timer_.StopAndLog(stage, records_.size());
}

void KeySearch::SearchLastWordAliases() {
  const StringArray& typed = input_.ChooseSearchWords(true);
  if (input_.last_word_aliases.empty() || typed.size() > kMostWordsWithAlias) return;
  for (StringArray& words : input_.ReplaceLastWords(typed)) {
    FindRecords({.words = std::move(words), .is_alias = true});
  }
  timer_.StopAndLog("_GetCandidatesBySearchKeys last word as incomplete alias", records_.size());
}

void KeySearch::SearchCountry(const String& code) {
  constexpr float kScore = 0.95f;  // labels that begin with the typed name have 1 and come first
  const size_t enough = 20 * scope_.most;
  uint32_t key;
  if (!index_.search_keys->Find(code, &key)) return;
  timer_.Start();
  std::vector<std::pair<uint32_t, uint32_t>> places;  // ranks and search labels
  const CHndl<CGGSearchResultI> ids = index_.records_of_keys->GetIds(key);
  ids->Reset(nullptr);
  for (uint32_t id; ids->Next(&id);) {
    if (id < index_.ranks.GetCount() && HasWantedType(id))
      places.emplace_back(index_.ranks[id], id);
  }
  std::vector<WeightedLabel> found;
  String label;
  // The heap yields the most important places first without sorting all places of the country.
  std::make_heap(places.begin(), places.end(), std::greater<>());
  while (!places.empty() && found.size() < enough) {
    std::pop_heap(places.begin(), places.end(), std::greater<>());
    const uint32_t id = places.back().second;
    places.pop_back();
    if (IsInWantedCountry(id) && index_.addresses->CopyWord(id, &label) &&
        label.ends_with(u' ' + code)) {
      found.push_back({.id = id});
    }
  }
  for (const SelectedLabel& each : SelectLabels(found)) {
    if (seen_->insert(each.hit.id).second && index_.addresses->CopyWord(each.hit.id, &label)) {
      records_.push_back(scope_.MakeLabel(label, each.hit, kScore));
    }
  }
  timer_.StopAndLog("_GetCandidatesBySearchKeys in a country", records_.size());
}

// ---- From a query to its keys ------------------------------------------------------------------

void KeySearch::FindRecords(const Query& query) {
  constexpr size_t kMostRecordsOfAlias = 10;
  const size_t most = query.is_alias ? kMostRecordsOfAlias : 10 * scope_.most;
  const Keys keys = MakeKeys(query);
  if (keys.list.empty()) return;
  timer_.Start();
  AddFittingLabels(SelectLabels(FindLabels(keys.list)), keys.variants, most);
  timer_.StopAndLog("_GetCandidatesBySearchKeys by SK", records_.size());
}

KeySearch::Keys KeySearch::MakeKeys(const Query& query) const {
  const StringArray& words = query.words;
  Keys keys;
  AddKeys(words, query.is_alias, &keys);
  if (!input_.house_words.empty()) {
    StringArray with_house = input_.house_words;
    with_house.insert(with_house.end(), words.begin(), words.end());
    AddKeys(with_house, query.is_alias, &keys);
  }
  std::sort(keys.list.begin(), keys.list.end(), [](const Key& a, const Key& b) {
    return std::tuple(b.words, b.length, a.id) < std::tuple(a.words, a.length, b.id);
  });
  std::set<uint32_t> ids;
  std::erase_if(keys.list, [&](const Key& key) { return !ids.insert(key.id).second; });
  return keys;
}

// Adds the keys of a list of words, and the list itself when there are any.
void KeySearch::AddKeys(const StringArray& words, bool is_strict, Keys* keys) const {
  if (is_strict && words.size() > kWordsOfKeys) return;
  std::vector<Key> found;
  for (const auto& [text, count] : scope_.words.generator.ExpandEntryLists(words)) {
    if (is_strict && count < words.size()) break;
    uint32_t id;
    if (index_.search_keys->Find(text, &id) && !used_keys_.contains(id)) {
      found.push_back({id, count, text.size()});
    }
  }
  // One word is too little to stand for an input of three or more.
  if (found.empty() || (words.size() > kWordsOfKeys && found[0].words < kWordsOfKeys)) return;
  keys->list.insert(keys->list.end(), found.begin(), found.end());
  if (timer_.Writes()) timer_.Log(u"Alternative search label: " + JoinWords(words));
  keys->variants.push_back(words);
}

// ---- From keys to labels -----------------------------------------------------------------------

std::vector<KeySearch::WeightedLabel> KeySearch::FindLabels(const std::vector<Key>& keys) {
  // A pair weighs more than its words alone, since it is rarer.
  constexpr uint32_t kWeightOfPair = 4;
  const size_t enough = (index_.uses_ranks ? 10 : 20) * scope_.most;
  const size_t most_of_key = 80 * scope_.most, most_gathered = 2000 * scope_.most;
  // Without a place or a rank only the first ones are selected.
  const bool may_move_up = index_.uses_ranks || index_.proximity.HasLocation();
  const size_t most_rated = (may_move_up ? 100 : kMostFirst) * scope_.most;
  std::vector<WeightedLabel> found;
  std::unordered_map<uint32_t, size_t> places;  // where each label stands in `found`
  for (const Key& key : keys) {
    if (found.size() >= most_gathered) break;
    const bool is_pair = key.words == kWordsOfKeys;
    if (found.size() > enough && !is_pair) break;
    if (!used_keys_.insert(key.id).second) continue;

    const CHndl<CGGSearchResultI> ids = index_.records_of_keys->GetIds(key.id);
    ids->Reset(nullptr);
    const size_t end = found.size() + most_of_key;
    for (uint32_t id; found.size() < end && ids->Next(&id);) {
      if (!IsInWantedCountry(id) || !HasWantedType(id)) continue;
      const auto [place, is_new] = places.emplace(id, found.size());
      if (is_new) found.push_back({.id = id});
      WeightedLabel& label = found[place->second];
      label.weight += is_pair ? kWeightOfPair : 1;
      label.key_length += key.length;
    }
  }
  const auto end = found.begin() + static_cast<ptrdiff_t>(std::min(most_rated, found.size()));
  std::partial_sort(
      found.begin(), end, found.end(), [](const WeightedLabel& a, const WeightedLabel& b) {
        return std::tuple(b.weight, b.key_length, a.id) < std::tuple(a.weight, a.key_length, b.id);
      });
  found.erase(end, found.end());
  return found;
}

// Adds distances and ranks to the labels, and removes those outside the extent. Of many labels only
// the first ones, near ones and important ones remain.
std::vector<KeySearch::SelectedLabel> KeySearch::SelectLabels(
    const std::vector<WeightedLabel>& found) const {
  constexpr double kNear = 25000;  // metres
  const size_t most_first = kMostFirst * scope_.most, most_important = 3 * scope_.most;
  ProximityFilter& proximity = index_.proximity;
  std::vector<SelectedLabel> selected, aside;
  uint32_t best_rank = kNoId;
  for (const WeightedLabel& label : found) {
    CGGSDHit hit = {.id = label.id};
    if (proximity.GetExtent() && !proximity.FilterRecords(hit.id, &hit.distance)) continue;
    if (hit.distance == kNoDistance) proximity.MinDistanceOfRecords(hit.id, &hit.distance);
    if (index_.uses_ranks && hit.id < index_.ranks.GetCount()) hit.rank = index_.ranks[hit.id];
    if (selected.size() < most_first || hit.distance < kNear || hit.rank < index_.top_rank) {
      best_rank = std::min(best_rank, hit.rank);
      selected.push_back({hit, label.weight});
    } else if (index_.uses_ranks) {
      aside.push_back({hit, label.weight});
    }
  }
  // A label that was set aside comes back when it is more important than all selected ones.
  std::stable_sort(aside.begin(), aside.end(), [](const SelectedLabel& a, const SelectedLabel& b) {
    return a.hit.rank < b.hit.rank;
  });
  for (size_t i = 0; i < std::min(aside.size(), most_important); ++i) {
    if (aside[i].hit.rank < best_rank) selected.push_back(aside[i]);
  }
  std::sort(selected.begin(), selected.end(), [](const SelectedLabel& a, const SelectedLabel& b) {
    return std::tuple(b.weight, a.hit.rank, a.hit.distance, a.hit.id) <
           std::tuple(a.weight, b.hit.rank, b.hit.distance, b.hit.id);
  });
  return selected;
}

// Adds records for the labels that fit one of the variants, at most `most` of them.
void KeySearch::AddFittingLabels(const std::vector<SelectedLabel>& labels,
                                 const std::vector<StringArray>& variants, size_t most) {
  constexpr float kLeastScore = 0.7f;  // a label may lack one of three typed words, not one of two
  std::vector<StringArray> countries;
  for (const StringArray& words : variants) countries.push_back(countries_.Find(words));
  SearchLabels added;
  String text;
  for (const SelectedLabel& label : labels) {
    const uint32_t id = label.hit.id;
    if (!seen_->insert(id).second || !index_.addresses->CopyWord(id, &text)) continue;
    for (size_t i = 0; i < variants.size(); ++i) {
      bool lacks_word;
      const float score = GetLabelScore(
          variants[i], text, {.count_missing_characters = input_.ends_with_number}, &lacks_word);
      if (score < kLeastScore || !countries_.Fit(countries[i], id, text)) continue;
      added.push_back(scope_.MakeLabel(text, label.hit, score));
      added.back().lacks_word = lacks_word;
      break;
    }
  }
  if (added.size() > most) KeepBestRecords(most, &added);
  std::move(added.begin(), added.end(), std::back_inserter(records_));
}

}  // namespace

SearchLabels FindLabelsByWords(const SearchScope& scope, const SearchData& input,
                               SeenLabels* seen) {
  return KeySearch(scope, input, seen).Run();
}

}  // namespace Vrel
