// Looks up the search labels that begin with the input, in each of its forms.

#include <algorithm>

#include "suggest/label_score.h"
#include "suggest/search_stages.h"
#include "suggest/typed_countries.h"

namespace Vrel {

namespace {

// Users leave out the direction in front of a name: "main st" also finds N MAIN ST.
constexpr std::u16string_view kDirections[] = {u"", u"N", u"S", u"E", u"W"};

class BeginningSearch {
 public:
  BeginningSearch(const SearchScope& scope, const SearchData& input, SeenLabels* seen)
      : scope_(scope),
        index_(scope.index),
        timer_(scope.timer),
        input_(input),
        countries_(scope, input),
        seen_(seen) {}

  SearchLabels Run();

 private:
  // How one list of words is looked up.
  struct Lookup {
    bool score_labels = false;  // otherwise each label that is found counts as a full match
    bool last_word_complete = false;
    const StringArray* rated_by = nullptr;  // labels are compared with these words instead
  };
  Lookup MakeLookup(bool score_labels) const;
  size_t CountRows() const;

  // ---- The forms of the input, in their order ----
  void SearchWithHouseNumber();
  void SearchMappedWords();
  void SearchCityAliases();
  void SearchInputAliases();
  void SearchSplitWords();
  void SearchStateNames();

  // ---- One list of words ----
  void Search(const StringArray& words, const Lookup& how, const char* stage);
  void SearchAddresses(const StringArray& words, const Lookup& how);
  void AddMatches(const StringArray& words, const std::vector<CGGSDHit>& matches, bool score_labels,
                  bool count_missing);

  const SearchScope& scope_;
  SuggestionsIndex& index_;
  StageTimer& timer_;
  const SearchData& input_;
  const TypedCountries countries_;
  SeenLabels* const seen_;
  SearchLabels records_;
};

SearchLabels BeginningSearch::Run() {
  records_.reserve(2 * CountRows());  // as many as one lookup finds
  Search(input_.words, MakeLookup(false), "_GetCandidatesFromRoot user's input(without HN)");
  SearchWithHouseNumber();
  SearchMappedWords();
  SearchCityAliases();
  SearchInputAliases();
  SearchSplitWords();
  if (records_.empty()) SearchStateNames();
  return std::move(records_);
}

// ---- The forms of the input --------------------------------------------------------------------

// For how many rows labels are collected: most streets lack the house that was typed. With 100 it is
// shown after 2.0 letters of its street, with 50 after 2.3. Near a place more bring nothing.
size_t BeginningSearch::CountRows() const {
  if (input_.house_number.empty()) return scope_.most;
  return std::max<size_t>(scope_.most, index_.proximity.HasLocation() ? 50 : 100);
}

BeginningSearch::Lookup BeginningSearch::MakeLookup(bool score_labels) const {
  // For "route 2" the score puts ROUTE 2 before ROUTE 215.
  return {.score_labels = score_labels || input_.ends_with_number,
          .last_word_complete = input_.ends_with_separator};
}

// The number may belong to the name, as in "7 Hills Rd".
void BeginningSearch::SearchWithHouseNumber() {
  if (input_.house_words.empty()) return;
  StringArray words = input_.house_words;
  const StringArray& others = input_.ChooseSearchWords(false);
  words.insert(words.end(), others.begin(), others.end());
  Search(words, MakeLookup(!input_.HasSameLastWord(words)),
         "_GetCandidatesFromRoot full user's input(with HN)");
}

void BeginningSearch::SearchMappedWords() {
  if (!input_.begun_words.empty()) {
    Search(input_.begun_words, MakeLookup(false),
           "_GetCandidatesFromRoot replaced but for the last");
  }
  const StringArray& words = input_.mapped_words;
  if (words.empty()) return;
  Search(words, MakeLookup(!input_.HasSameLastWord(words)), "_GetCandidatesFromRoot replaced");
  if (words.size() < 2 || !IsAllDigits(words.back())) return;
  // The digits may be a postal code, which labels have elsewhere, or the number of a road: the
  // score then tells ROUTE 121 from ROUTE 100.
  Lookup how = MakeLookup(false);
  how.last_word_complete = true;
  how.rated_by = &words;
  Search(StringArray(words.begin(), words.end() - 1), how,
         "_GetCandidatesFromRoot replaced without last digits");
}

void BeginningSearch::SearchCityAliases() {
  const StringArray& words = input_.mapped_words.empty() ? input_.words : input_.mapped_words;
  StringArray replaced = words;
  scope_.words.generator.ApplyCityAliases(&replaced);
  if (replaced == words) return;
  if (timer_.Writes()) timer_.Log(u"Words for search with City alias" + FormatWordList(replaced));
  Search(replaced, MakeLookup(!input_.HasSameLastWord(replaced)),
         "_GetCandidatesFromRoot replaced with City alias");
}

void BeginningSearch::SearchInputAliases() {
  if (input_.input_aliases.empty()) return;
  const Lookup how = {.score_labels = true, .last_word_complete = true};
  timer_.Start();
  const String typed = JoinWords(input_.words);
  for (const AliasCandidate& alias : input_.input_aliases) {
    if (alias.text.starts_with(typed)) continue;  // such labels begin with the typed text
    SearchAddresses(SplitWordsCJK(alias.text, kWordSeparators), how);
  }
  timer_.StopAndLog("_GetCandidatesFromRoot input as incomplete alias", records_.size());
}

void BeginningSearch::SearchSplitWords() {
  if (!input_.split_words.empty()) {
    Search(input_.split_words, MakeLookup(!input_.HasSameLastWord(input_.split_words)),
           "_GetCandidatesFromRoot replaced and split street titles");
  }
  const StringArray& words = input_.ChooseSearchWords(true);
  if (!input_.last_word_aliases.empty() && words.size() <= kMostWordsWithAlias &&
      (words.size() >= 2 || scope_.is_near)) {
    timer_.Start();
    for (const StringArray& replaced : input_.ReplaceLastWords(words)) {
      SearchAddresses(replaced, {.score_labels = true, .last_word_complete = true});
    }
    timer_.StopAndLog("_GetCandidatesFromRoot last word as incomplete alias", records_.size());
  }
  if (!input_.split_last_word.empty()) {
    const bool is_long = input_.split_last_word.back().size() > 1;
    Lookup how = MakeLookup(is_long);
    how.last_word_complete = how.last_word_complete || is_long;
    Search(input_.split_last_word, how, "_GetCandidatesFromRoot splitted alias case");
  }
}

void BeginningSearch::SearchStateNames() {
  timer_.Start();
  for (StringArray& words : ReplaceStateCode(scope_.words, input_.words)) {
    if (!records_.empty()) break;
    scope_.words.generator.ApplyAllMappings(&words);
    if (timer_.Writes()) timer_.Log(u"Words with state name aliases" + FormatWordList(words));
    SearchAddresses(words, MakeLookup(!input_.HasSameLastWord(words)));
  }
  timer_.StopAndLog("_GetCandidatesFromRoot with replaced state aliases", records_.size());
}

// ---- One list of words -------------------------------------------------------------------------

void BeginningSearch::Search(const StringArray& words, const Lookup& how, const char* stage) {
  timer_.Start();
  SearchAddresses(words, how);
  timer_.StopAndLog(stage, records_.size());
}

void BeginningSearch::SearchAddresses(const StringArray& words, const Lookup& how) {
  const std::set<uint16_t>& type_filter = scope_.categories.filter;
  const bool has_location = index_.proximity.HasLocation();
  const bool has_types = index_.types_of_records.GetCount() > 0 && !type_filter.empty();
  // Of streets the nearest ones are meant, however many houses others have.
  const bool uses_ranks = index_.ranks.GetCount() > 0 && (index_.uses_ranks || !has_location);
  StreamArray<uint32_t>* ranks = uses_ranks ? &index_.ranks : nullptr;
  StreamCellArray* types = has_types ? &index_.types_of_records : nullptr;
  const bool scores_all = how.rated_by || how.score_labels;
  const StringArray& rated_by = how.rated_by ? *how.rated_by : words;
  // More than are wanted, since several labels may show the same place.
  const auto most = static_cast<uint32_t>(2 * CountRows());
  const String text = JoinWords(words);
  std::vector<CGGSDHit> matches;
  if (has_location && (scope_.is_near || has_types)) {
    const bool is_plain = has_types || (words.size() == 1 && IsAllDigits(words[0]));
    for (const std::u16string_view direction : kDirections) {
      if (is_plain && !direction.empty()) break;
      const String whole = direction.empty() ? text : String(direction) + u' ' + text;
      if (index_.addresses->SearchNear(whole.c_str(), how.last_word_complete, index_.strategy,
                                       &index_.proximity, ranks, types, &type_filter, 2 * most,
                                       &matches)) {
        AddMatches(rated_by, matches, scores_all || !direction.empty(), how.score_labels);
      }
    }
  }
  if (index_.proximity.IsExtentSmall()) return;
  if (index_.addresses->SearchIds(text.c_str(), how.last_word_complete, index_.strategy, ranks,
                                  uses_ranks && index_.ranks_differ,
                                  has_location ? &index_.proximity : nullptr, &index_.countries,
                                  types, &type_filter, most, &matches)) {
    AddMatches(rated_by, matches, scores_all, how.score_labels);
  }
}

void BeginningSearch::AddMatches(const StringArray& words, const std::vector<CGGSDHit>& matches,
                                 bool score_labels, bool count_missing) {
  constexpr float kLeastScore = 0.75f;  // a label may lack one of three typed words, not one of two
  const StringArray countries = countries_.Find(words);
  String label;
  for (const CGGSDHit& match : matches) {
    if (index_.countries.IsActive() && !index_.countries.Accepts(match.id)) continue;
    if (seen_->contains(match.id) || !index_.addresses->CopyWord(match.id, &label) ||
        !countries_.Fit(countries, match.id, label)) {
      continue;
    }
    seen_->insert(match.id);
    const float score =
        score_labels ? GetLabelScore(words, label, {.count_missing_characters = count_missing}) : 1;
    if (score >= kLeastScore) records_.push_back(scope_.MakeLabel(label, match, score));
  }
}

}  // namespace

SearchLabels FindLabelsByBeginning(const SearchScope& scope, const SearchData& input,
                                   SeenLabels* seen) {
  return BeginningSearch(scope, input, seen).Run();
}

}  // namespace Vrel
