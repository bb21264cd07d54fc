// The search labels that begin with the input, or with a variant of it.

#include <algorithm>
#include <iterator>

#include "suggest/label_score.h"
#include "suggest/suggestion_search.h"

namespace Vrel {

namespace {

// Limit for lists that grow when words are replaced: SearchWithAliases skips a longer one, while
// SearchStateNames cuts it to its first 16 words.
constexpr size_t kMostWords = 16;
constexpr std::u16string_view kSeparators = u" ,";

// What may stand in front of a name without being typed.
constexpr std::u16string_view kDirections[] = {u"", u"N", u"S", u"E", u"W"};

StringArray FirstWords(const StringArray& words, size_t count) {
  return StringArray(words.begin(), words.begin() + static_cast<ptrdiff_t>(count));
}

}  // namespace

// ---- One list of words -------------------------------------------------------------------------

SuggestionRecord SuggestionSearch::MakeRecord(const String& label, const CGGSDHit& match,
                                              float score) const {
  SuggestionRecord record;
  record.text = label;
  record.id = match.id;
  record.score = score;
  record.rank = match.rank;
  record.distance = match.distance;
  // CalcIntegralScore gets the record itself, so it comes last, when score, rank and distance are
  // already set.
  record.integral_score = CalcIntegralScore(record, index_.rank_scale);
  return record;
}

bool SuggestionSearch::AddScoredCandidate(const StringArray& words, const String& label,
                                          bool count_missing, const CGGSDHit& match,
                                          float least_score, Records* records) const {
  const float score = GetLabelScore(words, label, {.count_missing_characters = count_missing});
  if (score < least_score) return false;
  records->push_back(MakeRecord(label, match, score));
  return true;
}

// Turns index hits into records. The ids in taken_ outlast the call, so a label found by one
// variant of the input is not added again by the next. The words serve only for scores and
// countries here; the hits may come from other words.
void SuggestionSearch::AddMatches(const StringArray& words, const std::vector<CGGSDHit>& matches,
                                  bool score_labels, bool count_missing, Records* records) {
  constexpr float kLeastScore = 0.75f;
  const StringArray countries = FindNamedCountries(words);
  String label;
  for (const CGGSDHit& match : matches) {
    if (index_.countries.IsActive() && !index_.countries.Accepts(match.id)) continue;
    if (taken_.contains(match.id) || !index_.addresses->CopyWord(match.id, &label) ||
        !FitsCountries(countries, match.id, label)) {
      continue;
    }
    // Marked before the scoring, so a label that scores below 0.75 is not tried again by later
    // variants. A label that failed the country test is not marked and may still come in with a
    // list that names no country.
    taken_.insert(match.id);
    if (score_labels) {
      AddScoredCandidate(words, label, count_missing, match, kLeastScore, records);
    } else {
      records->push_back(MakeRecord(label, match, 1));
    }
  }
}

// Collects the codes that a mapping put into the words: the code itself was not typed, but one of
// its names was. If the table lists GERMANY under DE, the input BERLIN GERMANY mapped to BERLIN DE
// yields DE, whereas a typed BERLIN DE yields nothing and sets no condition on the labels.
StringArray SuggestionSearch::FindNamedCountries(const StringArray& words) const {
  StringArray codes;
  const auto& names = generator_.tables().country_code_names;
  if (names.empty()) return codes;
  const StringArray& typed = data_.input_words;
  std::copy_if(words.begin(), words.end(), std::back_inserter(codes), [&](const String& word) {
    const auto [first, behind] = names.equal_range(word);
    return std::find(typed.begin(), typed.end(), word) == typed.end() &&
           std::any_of(first, behind, [&](const auto& name) { return IsNameTyped(name.second); });
  });
  return codes;
}

// Among places the beginning of the name is enough. Streets have other words with such codes: ST is
// a street and an island.
bool SuggestionSearch::IsNameTyped(const String& name) const {
  // Spaces around both texts restrict the match to whole words: OMAN is not found in ROMAN, while
  // a name at either end of the input still is. With uses_ranks a last typed word of GER is enough
  // for GERMANY.
  const String input = u' ' + data_.input_text + u' ';
  return input.find(u' ' + name + u' ') != String::npos ||
         (index_.uses_ranks && name.starts_with(data_.input_words.back()));
}

// The label must show each code, as its last word or through a typed name. BERLIN DE 10115 is cut
// to BERLIN DE and passes for DE at once; the items of the label are read only when that test
// fails.
bool SuggestionSearch::FitsCountries(const StringArray& countries, uint32_t id,
                                     const String& label) const {
  if (countries.empty()) return true;
  size_t end = label.size();  // without a postal code
  while (end > 0 && (IsDigit(label[end - 1]) || label[end - 1] == u' ')) --end;
  const std::u16string_view last = std::u16string_view(label).substr(0, end);
  const auto is_shown = [&](const String& code) {
    const auto [first, behind] = generator_.tables().country_code_names.equal_range(code);
    std::vector<SLabelItem> items;
    String text;
    if (!index_.labels->GetItems(id, &items)) return false;
    return std::any_of(items.begin(), items.end(), [&](const SLabelItem& item) {
      if (!index_.labels->GetLabelText(item.text_index, &text)) return false;
      // The space in front lets a name match only from the beginning of a word, also at the start
      // of the text. What follows the name is free, so GUINEA also matches GUINEAN.
      text = u' ' + Normalized(text);
      return std::any_of(first, behind, [&](const auto& name) {
        return IsNameTyped(name.second) && text.find(u' ' + name.second) != String::npos;
      });
    });
  };
  return std::all_of(countries.begin(), countries.end(), [&](const String& code) {
    return last == code || last.ends_with(u' ' + code) || is_shown(code);
  });
}

// Runs up to two searches and hands the hits of both to AddMatches: first around the location,
// then by the text alone. A label near the location thus gets its record first, and the second
// search adds what taken_ does not yet hold.
void SuggestionSearch::SearchAddresses(const StringArray& words, const AddressSearch& search,
                                       Records* records) {
  const bool has_location = index_.proximity.HasLocation();
  const bool has_types = index_.types_of_records.GetCount() > 0 && !type_filter_.empty();
  StreamArray<uint32_t>* ranks = index_.ranks.GetCount() > 0 ? &index_.ranks : nullptr;
  StreamCellArray* types = has_types ? &index_.types_of_records : nullptr;
  const bool scores_all = search.rated_by || (search.score_labels && words_.misspellings.empty());
  const StringArray& rated_by = search.rated_by ? *search.rated_by : words;
  const String text = JoinWords(words);
  std::vector<CGGSDHit> matches;
  if (has_location && (search.by_words || has_types)) {
    const bool is_plain = has_types || (words.size() == 1 && IsAllDigits(words[0]));
    // MAIN ST is also searched as N MAIN ST, S MAIN ST and so on. The empty direction has to stay
    // first, as plain searches stop at the second entry. Hits with a direction are scored, since
    // nobody typed it.
    for (const std::u16string_view direction : kDirections) {
      if (is_plain && !direction.empty()) break;
      const String whole = direction.empty() ? text : String(direction) + u' ' + text;
      if (index_.addresses->SearchNear(whole.c_str(), search.last_word_complete, index_.strategy,
                                       &index_.proximity, &index_.countries, ranks, types,
                                       &type_filter_, search.most_word_matches, &matches)) {
        AddMatches(rated_by, matches, scores_all || !direction.empty(), search.score_labels,
                   records);
      }
    }
  }
  if (index_.proximity.IsExtentSmall()) return;
  if (index_.addresses->SearchIds(text.c_str(), search.last_word_complete, index_.strategy, ranks,
                                  index_.uses_ranks && index_.ranks_differ,
                                  has_location ? &index_.proximity : nullptr, &index_.countries,
                                  types, &type_filter_, search.most_text_matches, &matches)) {
    AddMatches(rated_by, matches, scores_all, search.score_labels, records);
  }
}

void SuggestionSearch::SearchWithAliases(const StringArray& words, Records* records) {
  for (const auto& [text, count] : data_.last_word_aliases) {
    // The alias stands for the last count words: of three words with a count of 2, only the first
    // stays. A count above the size would wrap around in the subtraction below.
    if (count > words.size()) continue;
    StringArray replaced = FirstWords(words, words.size() - count);
    for (String& word : SplitWordsCJK(text, kSeparators)) replaced.push_back(std::move(word));
    if (replaced.size() > kMostWords) continue;
    SearchAddresses(replaced,
                    {.score_labels = true,
                     .last_word_complete = true,
                     .most_word_matches = 1,
                     .most_text_matches = 1,
                     .by_words = near_},
                    records);
  }
}

bool SuggestionSearch::HasSameLastWord(const StringArray& words) const {
  return !words.empty() && words.back() == data_.words.back();
}

// Prefers the split list, then the mapped one, then data_.words, which meets the condition by
// itself. SearchWithAliases needs the condition, since it replaces words at the end of the list.
const StringArray& SuggestionSearch::ChooseSearchWords(bool with_same_last_word) const {
  for (const StringArray* words : {&data_.split_words, &data_.mapped_words}) {
    if (!words->empty() && (!with_same_last_word || HasSameLastWord(*words))) return *words;
  }
  return data_.words;
}

// Basis for the searches; some callers then change single fields. With most_ at 10 the limits are
// 40 matches near the location and 20 by text.
SuggestionSearch::AddressSearch SuggestionSearch::MakeSearch(bool score_labels) const {
  // ROUTE 2 comes before ROUTE 215.
  return {.score_labels = score_labels || data_.ends_with_number,
          .last_word_complete = data_.ends_with_separator,
          .most_word_matches = static_cast<uint32_t>(4 * most_),
          .most_text_matches = static_cast<uint32_t>(2 * most_),
          .by_words = near_};
}

// ---- All variants of the input -----------------------------------------------------------------

// A list whose last word is not the typed one is held against the labels.
void SuggestionSearch::GetCandidatesFromRoot(Records* records) {
  // A label keeps the record of the first search that adds it, so the order matters. Moving a
  // scored search to the front could replace a score of 1 by a lower one, or drop the label for
  // good.
  const SearchData& data = data_;
  const auto search = [&](const StringArray& words, const AddressSearch& how, const char* stage) {
    timer_.Start();
    SearchAddresses(words, how, records);
    timer_.StopAndLog(stage, records->size());
  };

  search(data.words, MakeSearch(false), "_GetCandidatesFromRoot user's input(without HN)");
  SearchWithCityAliases(data.words, "Words in input (without HN) with City alias",
                        "_GetCandidatesFromRoot user's input(without HN) with City alias", records);
  if (!data.house_number.empty()) {
    // The number may belong to the name: "US ROUTE 7".
    StringArray words = data.input_words;
    generator_.NormalizeOrdinals(&words, !data.ends_with_separator);
    search(words, MakeSearch(false), "_GetCandidatesFromRoot full user's input(with HN)");
    StringArray mapped = words;
    generator_.ApplyAllMappings(&mapped);
    if (mapped != words) {
      // The comparison is with the list just searched. HasSameLastWord would use data.words, which
      // lacks the house number.
      search(mapped, MakeSearch(mapped.back() != words.back()),
             "_GetCandidatesFromRoot full user's input(with HN) replaced");
    }
  }

  if (!data.mapped_words.empty()) {
    search(data.mapped_words, MakeSearch(!HasSameLastWord(data.mapped_words)),
           "_GetCandidatesFromRoot replaced");
    SearchWithCityAliases(data.mapped_words, "Words for search with City alias",
                          "_GetCandidatesFromRoot replaced with City alias", records);
    if (data.mapped_words.size() > 1 && IsAllDigits(data.mapped_words.back())) {
      // They may be a postal code, or the number of a road: ROUTE 121 is not ROUTE 100.
      AddressSearch how = MakeSearch(false);
      how.last_word_complete = true;
      // The digits are left out of the search text but still count in the score: ROUTE is looked
      // up as a finished word, and its labels are rated against ROUTE 121, where those below 0.75
      // drop out.
      how.rated_by = &data.mapped_words;
      search(FirstWords(data.mapped_words, data.mapped_words.size() - 1), how,
             "_GetCandidatesFromRoot replaced without last digits");
    }
  }

  if (!data.input_aliases.empty()) {
    AddressSearch how = MakeSearch(true);
    how.last_word_complete = true;
    how.most_text_matches = 1;
    timer_.Start();
    for (const AliasCandidate& alias : data.input_aliases) {
      SearchAddresses(SplitWordsCJK(alias.text, kSeparators), how, records);
    }
    timer_.StopAndLog("_GetCandidatesFromRoot input as incomplete alias", records->size());
  }
  if (!data.split_words.empty()) {
    search(data.split_words, MakeSearch(!HasSameLastWord(data.split_words)),
           "_GetCandidatesFromRoot replaced and split street titles");
  }
  if (!data.last_word_aliases.empty()) {
    const StringArray& words = ChooseSearchWords(true);
    if (words.size() <= 7 && (words.size() >= 2 || near_)) {
      timer_.Start();
      SearchWithAliases(words, records);
      timer_.StopAndLog("_GetCandidatesFromRoot last word as incomplete alias", records->size());
    }
  }
  if (!data.split_last_word.empty()) {
    // A last part of two or more characters counts as a finished word and asks for scoring. A
    // single character is still taken as the beginning of a word, unless a separator was typed
    // after it.
    const bool is_long = data.split_last_word.back().size() > 1;
    AddressSearch how = MakeSearch(is_long);
    how.last_word_complete = how.last_word_complete || is_long;
    search(data.split_last_word, how, "_GetCandidatesFromRoot splitted alias case");
  }

  // The remaining searches run only while nothing has been found: completions for a lone word,
  // then state names for two or more words.
  if (records->empty()) SearchIncompleteWord(records);
  const StringArray& words = ChooseSearchWords(false);
  if (!records->empty() || words.size() < 2) return;
  const AddressSearch how = MakeSearch(!HasSameLastWord(words));
  timer_.Start();
  // The callback fills the same records that are passed by reference, so SearchStateNames sees the
  // first hit and stops. A copy would keep it going through the other names.
  SearchStateNames(words, *records, [&](const StringArray& replaced) {
    SearchAddresses(replaced, how, records);
    if (records->empty()) SearchWithAliases(replaced, records);
  });
  timer_.StopAndLog("_GetCandidatesFromRoot with replaced state aliases", records->size());
}

void SuggestionSearch::SearchWithCityAliases(const StringArray& words, const char* name,
                                             const char* stage, Records* records) {
  StringArray replaced = words;
  generator_.ApplyCityAliases(&replaced);
  if (replaced == words) return;
  if (timer_.Writes()) timer_.Log(ToWide(name) + FormatWordList(replaced));
  timer_.Start();
  SearchAddresses(replaced, MakeSearch(!HasSameLastWord(replaced)), records);
  timer_.StopAndLog(stage, records->size());
}

void SuggestionSearch::SearchIncompleteWord(Records* records) {
  constexpr uint32_t kMostCompletions = 128;
  constexpr size_t kMostCountryWords = 11;
  const SearchData& data = data_;
  const String* word = data.split_words.size() == 1    ? &data.split_words[0]
                       : data.mapped_words.size() == 1 ? &data.mapped_words[0]
                       : data.words.size() == 1        ? &data.words[0]
                                                       : nullptr;
  if (data.ends_with_separator || !word || !GetTypedCountry().empty()) return;
  timer_.Start();
  AddressSearch how = MakeSearch(false);
  how.last_word_complete = true;
  const StringArray completions = FindWords(*word, false, index_.words, kMostCompletions);
  String last;
  for (size_t i = 0; i < completions.size() && records->empty(); ++i) {
    // The word itself was already searched as an unfinished one and found nothing, or this method
    // would not run.
    if (i == 0 && completions[i] == *word) continue;
    StringArray words = {completions[i]};
    generator_.ApplyStreetTypeMapping(&words);
    generator_.ReplaceWordSequences(kMostCountryWords, generator_.tables().country_names, &words);
    // Neighbouring completions may map to the same word. If STREET and STREETS both become ST, the
    // second is skipped.
    if (words[0] == last) continue;
    SearchAddresses(words, how, records);
    last = words[0];
  }
  timer_.StopAndLog("_GetCandidatesFromRoot one incomplete word", records->size());
}

// From the last word but one to the second, or of two words to the first.
void SuggestionSearch::SearchStateNames(const StringArray& words, const Records& records,
                                        const std::function<void(const StringArray&)>& search) {
  if (words.size() < 2) return;
  const size_t first = words.size() == 2 ? 0 : 1;
  // The index drops before the body runs: four words give 2 and then 1, three give 1, two give 0.
  // The last word, perhaps unfinished, is thus never replaced.
  for (size_t i = words.size() - 1; i-- > first && records.empty();) {
    const std::vector<StringArray> names = GetStateWords(words[i]);
    for (const StringArray& name : names) {
      if (!records.empty()) return;
      StringArray replaced = FirstWords(words, i);
      replaced.insert(replaced.end(), name.begin(), name.end());
      replaced.insert(replaced.end(), words.begin() + static_cast<ptrdiff_t>(i) + 1, words.end());
      // Fifteen words with one replaced by three make 17, and the last of them is dropped.
      if (replaced.size() > kMostWords) replaced.resize(kMostWords);
      if (timer_.Writes()) {
        timer_.Log(u"Words with state name aliases" + FormatWordList(replaced));
      }
      search(replaced);
    }
    // The first position with state names ends the search, even if none of them led to a record.
    if (!names.empty()) return;
  }
}

}  // namespace Vrel
