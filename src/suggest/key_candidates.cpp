// The search labels that hold words of the input, wherever they stand. An index has a key for any
// two words of a label and for each single one; a label that many keys of an input lead to is
// likely to be meant.

#include <algorithm>
#include <tuple>
#include <unordered_map>

#include "suggest/suggestion_search.h"

namespace Vrel {

namespace {

constexpr size_t kMostWords = 16;
constexpr std::u16string_view kSeparators = u" ,";
constexpr size_t kMostCountryWords = 11, kMostPrefixWords = 2;

// Keys of more words weigh more, up to 32 for four words and beyond. A label reached by one
// two-word key and two single words gets 4 + 1 + 1 = 6.
uint32_t GetKeyWeight(uint32_t words) {
  constexpr uint32_t kWeights[] = {0, 1, 4, 16, 32};
  return kWeights[std::min<size_t>(words, std::size(kWeights) - 1)];
}

}  // namespace

// Tries one reading of the input after another and appends what each finds to records. used_keys_
// and taken_ carry over from stage to stage, so a later one skips the keys and labels handled
// since these sets were last cleared. State names are tried only while there are no records, and
// the CJK tail only below ten. A lone country name has its own search, and then none of the stages
// runs.
void SuggestionSearch::GetCandidatesBySearchKeys(Records* records) {
  const SearchData& data = data_;
  const size_t most = 10 * most_;
  if (const String country = GetTypedCountry(); !country.empty()) {
    return SearchInCountry(country, records);
  }
  // The last word is completed only while it may still be in the middle of being typed, so not
  // when a separator follows it.
  const auto may_grow = [&](const StringArray& words) {
    return !data.ends_with_separator && HasSameLastWord(words);
  };
  const auto search = [&](KeySearch how, const char* stage) {
    SearchByKeys(how, records);
    timer_.StopAndLog(stage, records->size());
  };

  if (!data.split_words.empty()) {
    search({data.split_words, may_grow(data.split_words), false, most},
           "_GetCandidatesBySearchKeys replaced and street title split");
  }

  // Kept apart from records, because whether the aliases gave anything decides if the plain search
  // below is needed.
  Records with_aliases;
  const StringArray& last_words = ChooseSearchWords(true);
  if (!data.last_word_aliases.empty() && last_words.size() <= 7) {
    for (const auto& [text, count] : data.last_word_aliases) {
      // The alias replaces the last count words. If these are all the words, it is searched alone.
      if (count > last_words.size()) continue;
      StringArray words(last_words.begin(), last_words.end() - static_cast<ptrdiff_t>(count));
      for (String& word : SplitWordsCJK(text, kSeparators)) words.push_back(std::move(word));
      if (words.size() > kMostWords) continue;
      // most / most_ is 10, so an alias adds at most ten records in each pass of SearchByKeys.
      // most_ must not be zero here.
      SearchByKeys({std::move(words), false, true, most / most_}, &with_aliases);
    }
    records->insert(records->end(), with_aliases.begin(), with_aliases.end());
    timer_.StopAndLog("_GetCandidatesBySearchKeys last word as incomplete alias", records->size());
  }

  const StringArray& words = ChooseSearchWords(false);
  // Compares addresses, not contents: when the choice is split_words itself, the first stage has
  // already searched it.
  if (with_aliases.empty() && &words != &data.split_words) {
    search({words, may_grow(words), false, most},
           "_GetCandidatesBySearchKeys by search combination");
  }
  if (!data.split_last_word.empty() && data.split_last_word.size() <= 8) {
    search({data.split_last_word, false, false, most},
           "_GetCandidatesBySearchKeys splitted last word");
  }
  if (records->empty() && words.size() > 1) {
    SearchStateNames(words, *records, [&](const StringArray& replaced) {
      SearchByKeys({replaced, false, false, most}, records);
    });
    timer_.StopAndLog("_GetCandidatesBySearchKeys with replaced state aliases", records->size());
  }
  if (!data.cjk_tail.empty() && records->size() < 10) {
    SearchByKeys({data.cjk_tail, false, false, most}, records);
  }
}

// Gives the country that a one-word input names, else an empty string. Ranks are required because
// SearchInCountry picks the places by them.
String SuggestionSearch::GetTypedCountry() const {
  if (!index_.uses_ranks || data_.mapped_words.size() != 1) return {};
  const StringArray countries = FindNamedCountries(data_.mapped_words);
  return countries.empty() ? String() : countries[0];
}

// Lists the leading places of a country, a smaller rank being the better one. The country code is
// itself a search key. Its ids are filtered by type, taken from a heap in order of rank and
// checked against their labels, until there are 20 * most_ or none are left.
void SuggestionSearch::SearchInCountry(const String& code, Records* records) {
  constexpr float kScore = 0.95f;  // less than what begins with the name
  const size_t enough = 20 * most_;
  uint32_t key;
  CHndl<CGGSearchResultI> ids;
  if (!index_.search_keys->FindIndex(code.c_str(), code.size(), &key) ||
      !index_.records_of_keys->GetIds(key, &ids)) {
    return;
  }
  timer_.Start();
  const CategoryFilter types(&index_.types_of_records, &type_filter_);
  const bool has_types = index_.types_of_records.GetCount() > 0 && types.IsActive();
  std::vector<std::pair<uint32_t, uint32_t>> places;  // ranks and search labels
  ids->Reset(nullptr);
  for (uint32_t id; ids->Next(&id);) {
    if (id >= index_.ranks.GetCount() || (has_types && !types.Accepts(id))) continue;
    places.emplace_back(index_.ranks[id], id);
  }
  std::vector<WeightedRecord> found;
  String label;
  // A heap gives the best ones without sorting all.
  std::make_heap(places.begin(), places.end(), std::greater<>());
  while (!places.empty() && found.size() < enough) {
    // std::greater turns the usual order round, so this moves the smallest rank to the back.
    // Country and label are checked only after that, which spares reading the labels of places
    // that are never reached.
    std::pop_heap(places.begin(), places.end(), std::greater<>());
    const uint32_t id = places.back().second;
    places.pop_back();
    if (index_.countries.IsActive() && !index_.countries.Accepts(id)) continue;
    // The code has to stand at the end: with FRA, the label PARIS FRA passes and FRA ANGELICO does
    // not.
    if (index_.addresses->CopyWord(id, &label) && label.ends_with(u' ' + code)) {
      found.push_back({.id = id});
    }
  }
  Records places_there;
  CollectRecordCandidates(found, enough, {{code}}, &places_there);
  for (SuggestionRecord& record : places_there) {  // a long name fits no worse than a short one
    record.score = kScore;
    record.integral_score = CalcIntegralScore(record, index_.rank_scale);
  }
  std::move(places_there.begin(), places_there.end(), std::back_inserter(*records));
  timer_.StopAndLog("_GetCandidatesBySearchKeys in a country", records->size());
}

// Searches the words as given and then, if replacing known misspellings changes them, once more as
// respelt. The second pass adds to the results of the first, and it runs only if the words as
// given led to keys.
void SuggestionSearch::SearchByKeys(const KeySearch& search, Records* records) {
  std::vector<StringArray> variants;
  std::vector<KeyHit> hits = GenerateSearchKeys(search, &variants);
  if (hits.empty()) return;
  timer_.Start();
  CollectKeyCandidates(hits, search.most_records, variants, records);
  timer_.StopAndLog("_GetCandidatesBySearchKeys by SK", records->size());

  if (words_.misspellings.empty()) return;
  KeySearch respelt = search;
  for (String& word : respelt.words) {
    for (const auto& [from, to] : words_.misspellings) ReplaceAll(&word, from, to);
  }
  if (respelt.words == search.words) return;
  variants.clear();
  // FindSearchKeys skips used keys, so without this the respelt words would lose the keys that
  // they share with the first pass.
  used_keys_.clear();
  hits = GenerateSearchKeys(respelt, &variants);
  if (hits.empty()) return;
  // Labels that scored too low for the given words get another chance against the respelt ones.
  // One that was accepted before can therefore come up twice in records.
  taken_.clear();
  timer_.Start();
  CollectKeyCandidates(hits, search.most_records, variants, records);
  timer_.StopAndLog("_GetCandidatesBySearchKeys by SK(misspelling)", records->size());
}

// ---- Keys --------------------------------------------------------------------------------------

std::vector<SuggestionSearch::KeyHit> SuggestionSearch::FindSearchKeys(const StringArray& words,
                                                                       size_t changed,
                                                                       bool is_strict) const {
  constexpr size_t kWordsOfKeys = 2;
  std::vector<KeyHit> hits;
  if (is_strict && words.size() > kWordsOfKeys) return hits;  // there are no such keys
  for (const auto& [text, count] : generator_.ExpandEntryLists(words)) {
    // Counts on ExpandEntryLists giving the combinations of most words first: a strict search can
    // then stop at the first one that leaves out a word, and hits[0] below has the most words.
    if (is_strict && count < words.size()) break;
    uint32_t key;
    if (index_.search_keys->FindIndex(text.c_str(), text.size(), &key) &&
        !used_keys_.contains(key)) {
      hits.push_back({key, count, text.size(), changed});
    }
  }
  // A single word does not stand for a longer input.
  if (!hits.empty() && words.size() > kWordsOfKeys && hits[0].words < kWordsOfKeys) hits.clear();
  return hits;
}

// Looks up the last word and drops letters from its end until words are found, but never goes
// below three letters. matched tells how many letters were left by then, and is 0 when nothing was
// found.
StringArray SuggestionSearch::GetLastWordCandidates(const StringArray& words,
                                                    size_t* matched) const {
  constexpr size_t kShortest = 3, kMostCandidates = 1390, kLessForEachWord = 70;
  String word = words.back();
  StringArray found;
  *matched = 0;
  if (word.size() < kShortest) return found;
  while ((found = FindWords(word, false, index_.words, kNoId)).empty()) {
    if (word.size() == kShortest) return found;
    word.pop_back();
  }
  *matched = word.size();
  if (found[0] == word) found.erase(found.begin());
  generator_.ApplyStreetTypeMapping(&found);
  // Shortest first, so that the cut below drops the longest. The sort also brings together
  // duplicates, which the street type mapping can create and unique needs side by side.
  std::sort(found.begin(), found.end(), [](const String& a, const String& b) {
    return a.size() != b.size() ? a.size() < b.size() : a < b;
  });
  found.erase(std::unique(found.begin(), found.end()), found.end());
  // One word allows 1390 - 70 = 1320 candidates and four allow 1110. Counting at most 16 words
  // keeps the result at 270 or more, so it cannot wrap round.
  const size_t most = kMostCandidates - kLessForEachWord * std::min(words.size(), kMostWords);
  if (found.size() > most) found.resize(most);
  return found;
}

// Also returns the lists of words that led to keys: found labels are held against them.
std::vector<SuggestionSearch::KeyHit> SuggestionSearch::GenerateSearchKeys(
    const KeySearch& search, std::vector<StringArray>* variants) {
  constexpr size_t kMostWordsToComplete = 4;
  const StringArray& words = search.words;
  std::set<String> seen;
  std::vector<KeyHit> hits;
  const auto look = [&](const StringArray& variant, size_t changed, bool is_strict, bool is_variant,
                        bool is_typed) {
    const std::vector<KeyHit> found = FindSearchKeys(variant, changed, is_strict);
    hits.insert(hits.end(), found.begin(), found.end());
    if (found.empty() || !is_variant) return;
    String text = JoinWords(variant);
    if (seen.contains(text)) return;
    if (!is_typed && timer_.Writes()) timer_.Log(u"Alternative search label: " + text);
    seen.insert(std::move(text));
    variants->push_back(variant);
  };

  look(words, 0, search.is_strict, true, true);
  // Taken before the house words are added: a hit with them does not stop a single word from being
  // completed, while a hit of the word itself does.
  const bool is_found = !hits.empty();
  if (!data_.house_words.empty()) {
    StringArray with_house = data_.house_words;
    with_house.insert(with_house.end(), words.begin(), words.end());
    look(with_house, 0, search.is_strict, true, false);
  }

  if (search.completes_last_word && words.size() <= kMostWordsToComplete &&
      (words.size() > 1 || !is_found)) {
    timer_.Start();
    size_t matched;
    const StringArray candidates = GetLastWordCandidates(words, &matched);
    timer_.StopAndLog("_GenerateSearchKeys get candidates");
    if (timer_.Writes(Geocoding::kLogLow)) {
      const size_t shown = std::min<size_t>(candidates.size(), 25);
      timer_.Log("Last Word Candidates",
                 FormatWordList({candidates.begin(), candidates.begin() + shown}),
                 Geocoding::kLogLow);
    }
    const size_t typed = words.back().size();
    const CIndexGenerator::Tables& tables = generator_.tables();
    for (const String& candidate : candidates) {
      StringArray completed = words;
      completed.back() = candidate;
      // Done after the completion, since the new word may be the one that completes a country name
      // or a street prefix.
      generator_.ReplaceWordSequences(kMostCountryWords, tables.country_names, &completed);
      generator_.ReplaceWordSequences(kMostPrefixWords, tables.street_prefixes, &completed);
      // How far the candidate is from the typed word: the letters added if all typed ones matched,
      // else the letters dropped. MAIN to MAINE gives 5 - 4 = 1; six typed letters of which five
      // matched give 6 - 5 = 1. A mapped street type can be shorter than what matched, and the min
      // keeps the unsigned difference from wrapping.
      const size_t length = matched == typed ? candidate.size() : typed;
      // A strict search takes at most two words, so a longer completion counts only if the
      // replacements above have shortened it.
      look(completed, length - std::min(length, matched), true, words.size() > 1, false);
    }
    timer_.StopAndLog("_GenerateSearchKeys");
  }

  std::sort(hits.begin(), hits.end(), [](const KeyHit& a, const KeyHit& b) {
    return std::tuple(b.words, a.changed, b.length, a.key) <
           std::tuple(a.words, b.changed, a.length, b.key);
  });
  std::set<uint32_t> keys;
  // Keeps the first hit of each key, which after the sort is the one with most words and fewest
  // changed letters.
  std::erase_if(hits, [&](const KeyHit& hit) { return !keys.insert(hit.key).second; });
  return hits;
}

// ---- From keys to labels -----------------------------------------------------------------------

void SuggestionSearch::CollectKeyCandidates(const std::vector<KeyHit>& hits, size_t most,
                                            const std::vector<StringArray>& variants,
                                            Records* records) {
  const size_t enough = (index_.uses_ranks ? 10 : 20) * most_;
  const size_t most_of_key = 80 * most_, most_gathered = 2000 * most_, most_rated = 100 * most_;
  const CategoryFilter types(&index_.types_of_records, &type_filter_);
  const bool has_types = index_.types_of_records.GetCount() > 0 && types.IsActive();
  std::vector<WeightedRecord> found;
  std::unordered_map<uint32_t, size_t> places;
  bool same_weight = true;
  for (const KeyHit& hit : hits) {
    if (found.size() >= most_gathered) break;
    const uint32_t weight = GetKeyWeight(hit.words);
    same_weight = same_weight && weight == GetKeyWeight(hits[0].words);
    // The hits come with falling weight. Past enough labels, keys of the top weight still run,
    // unless that weight is 1, and the first lighter key ends the search. With ranks and a most_
    // of 5 this applies from 51 labels on.
    if (found.size() > enough && (!same_weight || weight == 1)) break;
    if (!used_keys_.insert(hit.key).second) continue;

    CHndl<CGGSearchResultI> ids;
    if (!index_.records_of_keys->GetIds(hit.key, &ids)) continue;
    ids->Reset(nullptr);
    // A key may add 80 * most_ new labels. Those found before do not count against this; they only
    // gain weight.
    const size_t end = found.size() + most_of_key;
    for (uint32_t id; found.size() < end && ids->Next(&id);) {
      if (index_.countries.IsActive() && !index_.countries.Accepts(id)) continue;
      if (has_types && (id >= index_.types_of_records.GetCount() || !types.Accepts(id))) continue;
      // places holds positions in found, not pointers, because found moves its records as it
      // grows.
      const auto [place, is_new] = places.emplace(id, found.size());
      if (is_new) found.push_back({.id = id});
      WeightedRecord& record = found[place->second];
      record.weight += weight;
      record.key_length += hit.length;
    }
  }
  const auto end = found.begin() + static_cast<ptrdiff_t>(std::min(most_rated, found.size()));
  // Only the best 100 * most_ labels go on to be rated, so the rest need no order. The id settles
  // ties, which keeps the choice the same from run to run.
  std::partial_sort(
      found.begin(), end, found.end(), [](const WeightedRecord& a, const WeightedRecord& b) {
        return std::tuple(b.weight, b.key_length, a.id) < std::tuple(a.weight, a.key_length, b.id);
      });
  found.erase(end, found.end());
  CollectRecordCandidates(found, most, variants, records);
}

// Turns weighted label ids into scored records: it attaches distance and rank, narrows the list,
// sorts it and scores the text of each label against the variants. found has to come in order of
// preference, because the first 20 * most_ that pass the extent are selected whatever their
// distance or rank.
void SuggestionSearch::CollectRecordCandidates(const std::vector<WeightedRecord>& found,
                                               size_t most,
                                               const std::vector<StringArray>& variants,
                                               Records* records) {
  constexpr double kNear = 25000;  // metres
  constexpr float kLeastScore = 0.7f;
  struct Selected {
    CGGSDHit hit;
    uint32_t weight;
  };
  std::vector<Selected> selected, aside;
  uint32_t best_rank = kNoId;
  ProximityFilter& proximity = index_.proximity;
  for (const WeightedRecord& record : found) {
    Selected each = {{.id = record.id}, record.weight};
    if (proximity.GetExtent() && !proximity.FilterRecords(record.id, &each.hit.distance)) continue;
    if (each.hit.distance == kNoDistance) {
      proximity.MinDistanceOfRecords(record.id, &each.hit.distance);
    }
    if (index_.uses_ranks && record.id < index_.ranks.GetCount()) {
      each.hit.rank = index_.ranks[record.id];
    }
    if (selected.size() < 20 * most_ || each.hit.distance < kNear ||
        each.hit.rank < index_.top_rank) {
      best_rank = std::min(best_rank, each.hit.rank);
      selected.push_back(each);
    } else if (index_.uses_ranks) {
      aside.push_back(each);
    }
  }
  // A few more important ones than all that were selected.
  std::stable_sort(aside.begin(), aside.end(),
                   [](const Selected& a, const Selected& b) { return a.hit.rank < b.hit.rank; });
  // aside is in order of rank, so the first one that is no better than the best selected ends the
  // loop.
  for (size_t i = 0; i < std::min(aside.size(), 3 * most_) && aside[i].hit.rank < best_rank; ++i) {
    selected.push_back(aside[i]);
  }
  std::sort(selected.begin(), selected.end(), [](const Selected& a, const Selected& b) {
    return std::tuple(b.weight, a.hit.rank, a.hit.distance, a.hit.id) <
           std::tuple(a.weight, b.hit.rank, b.hit.distance, b.hit.id);
  });

  std::vector<StringArray> countries;
  for (const StringArray& words : variants) countries.push_back(FindNamedCountries(words));
  Records added;
  String label;
  for (const Selected& each : selected) {
    // A label is marked as taken even when no variant fits it, so it is not scored again until the
    // set is cleared.
    if (!taken_.insert(each.hit.id).second || !index_.addresses->CopyWord(each.hit.id, &label)) {
      continue;
    }
    // The first variant that fits ends the loop, so a label is added once. GenerateSearchKeys puts
    // the words as given before the completed ones, and they are tried in that order.
    for (size_t i = 0; i < variants.size(); ++i) {
      if (FitsCountries(countries[i], each.hit.id, label) &&
          AddScoredCandidate(variants[i], label, data_.ends_with_number, each.hit, kLeastScore,
                             &added)) {
        break;
      }
    }
  }
  // Only what this call added is cut; the records of earlier stages stay.
  if (added.size() > most) KeepBestRecords(most, &added);
  std::move(added.begin(), added.end(), std::back_inserter(*records));
}

}  // namespace Vrel
