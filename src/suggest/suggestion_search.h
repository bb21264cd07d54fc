// One search for suggestions in one index. An input becomes several lists of words: as typed, with
// the words that reference data use, with street titles cut off. Each of them is looked up, first
// as the beginning of a search label, then, when that gives too little, through the keys that two
// or one of its words are. What was found competes by how well its display label fits the input,
// how near it is and how important.
//
//   SuggestionSearch search(settings, index, timer, request);
//   records = search.Run();
//
// A stage that can look nothing up adds nothing; what an index cannot read throws.
#ifndef SUGGEST_SUGGESTION_SEARCH_H_
#define SUGGEST_SUGGESTION_SEARCH_H_

#include <functional>
#include <map>
#include <set>

#include "build/index_generator.h"
#include "suggest/stage_timer.h"
#include "suggest/suggestion_record.h"
#include "suggest/suggestions_index.h"

namespace Vrel {

// What the definition says of the words.
struct SuggestionWords {
  CIndexGenerator generator;
  StringArray postal_code_formats;  // 9 is a digit, X any other character
  TextPairs misspellings;           // upper case: the first stands for the second
  String category;                  // of all records, when the request wants none; upper case
};

// Another text for the last `words` words of the input.
struct AliasCandidate {
  String text;
  uint32_t words;
};
using AliasCandidates = std::vector<AliasCandidate>;

// The input in all forms in which it is searched. No list has more than 16 words.
struct SearchData {
  StringArray words;            // without the house number
  StringArray mapped_words;     // with the words of reference data; empty when the same
  StringArray split_words;      // these with street titles as words of their own; the same
  StringArray split_last_word;  // with the beginning of a street title split off at the end
  StringArray house_words;      // of the house number; empty when the other lists are full
  StringArray cjk_tail;         // without the first character, of Chinese and Japanese inputs
  AliasCandidates input_aliases, last_word_aliases;

  bool ends_with_separator = false;  // the last word is complete
  bool has_cjk = false;
  bool ends_with_number = false;        // behind other words, and it may go on
  bool is_short_number_nearby = false;  // up to three digits and nothing else, near a location
  String house_number;                  // the first of the tokens
  StringArray house_tokens, postal_tokens;
  StringArray upper_words, input_words;  // of the whole input: in upper case, and normalized
  String input_text;                     // the latter in one
};

// Looks for postal codes in an input: parts that look like one of the formats.
StringArray FindPostalCodes(std::u16string_view text, const StringArray& formats);

class SuggestionSearch {
 public:
  // All arguments must outlive the search. The filters of the index are set for the request.
  SuggestionSearch(const SuggestionWords& words, SuggestionsIndex& index, StageTimer& timer,
                   const SuggestionRequest& request)
      : words_(words),
        generator_(words.generator),
        index_(index),
        timer_(timer),
        request_(request),
        most_(request.most_records) {}

  std::vector<SuggestionRecord> Run();

 private:
  using Records = std::vector<SuggestionRecord>;
  using TypeId = uint16_t;
  struct Type {
    TypeId id;
    String name;
  };

  // ---- Filters ----
  bool SetCountryFilter();     // false: none of the countries is in the index
  void InitProximityFilter();  // sets near_

  // ---- The words of the input (search_data.cpp) ----
  void GenerateSearchData();
  void SplitHouseNumber(String* text);
  bool IsPartOfName(const String& number, const String& text) const;
  bool IsPostalCode(const String& number) const;  // or a part of one, in the input and the index
  void SplitLastWord();
  void CollectAliases();
  void AddAliasCandidates(const String& text, size_t most, bool of_streets,
                          AliasCandidates* candidates) const;
  void AddStateCandidates(const String& word, AliasCandidates* candidates) const;
  std::vector<StringArray> GetStateWords(const String& word) const;
  StringArray FindWords(const String& text, bool is_complete,
                        const CHndl<CGGDictionaryI>& dictionary, uint32_t most) const;

  // ---- Labels that begin with the input (root_candidates.cpp) ----
  struct AddressSearch {
    bool score_labels = false;  // else each match counts as a full one
    bool last_word_complete = false;
    uint32_t most_word_matches = 0, most_text_matches = 0;
    bool by_words = false;                  // also when there is nothing to filter by
    const StringArray* rated_by = nullptr;  // the labels are held against these words instead
  };
  AddressSearch MakeSearch(bool score_labels) const;
  void GetCandidatesFromRoot(Records* records);
  void SearchAddresses(const StringArray& words, const AddressSearch& search, Records* records);
  void SearchWithCityAliases(const StringArray& words, const char* name, const char* stage,
                             Records* records);
  void SearchWithAliases(const StringArray& words, Records* records);
  void SearchIncompleteWord(Records* records);
  // Calls `search` with the words in which a word that names a state is replaced by its name, until
  // there are records.
  void SearchStateNames(const StringArray& words, const Records& records,
                        const std::function<void(const StringArray&)>& search);
  // The countries in a list of words whose names were typed, not their codes.
  StringArray FindNamedCountries(const StringArray& words) const;
  bool IsNameTyped(const String& country) const;
  // The code of such a country counts at the end of a label, or where its name is shown.
  bool FitsCountries(const StringArray& countries, uint32_t id, const String& label) const;
  void AddMatches(const StringArray& words, const std::vector<CGGSDHit>& matches, bool score_labels,
                  bool count_missing, Records* records);
  bool AddScoredCandidate(const StringArray& words, const String& label, bool count_missing,
                          const CGGSDHit& match, float least_score, Records* records) const;
  SuggestionRecord MakeRecord(const String& label, const CGGSDHit& match, float score) const;
  bool HasSameLastWord(const StringArray& words) const;  // as the input
  const StringArray& ChooseSearchWords(bool with_same_last_word) const;

  // ---- Labels that hold words of the input (key_candidates.cpp) ----
  struct KeyHit {
    uint32_t key;
    uint32_t words;  // in it
    size_t length;   // of its text
    size_t changed;  // characters that were not typed so
  };
  struct KeySearch {
    StringArray words;
    bool completes_last_word = false;  // looks for words that it may become
    bool is_strict = false;            // no key of less words than the input has
    size_t most_records = 0;
  };
  struct WeightedRecord {
    uint32_t id;
    uint32_t weight = 0;
    uint64_t key_length = 0;
  };
  void GetCandidatesBySearchKeys(Records* records);
  void SearchByKeys(const KeySearch& search, Records* records);
  String GetTypedCountry() const;  // when its name is all that was typed, in an index of places
  void SearchInCountry(const String& code, Records* records);  // its most important places
  std::vector<KeyHit> GenerateSearchKeys(const KeySearch& search,
                                         std::vector<StringArray>* variants);
  std::vector<KeyHit> FindSearchKeys(const StringArray& words, size_t changed,
                                     bool is_strict) const;
  StringArray GetLastWordCandidates(const StringArray& words, size_t* matched) const;
  void CollectKeyCandidates(const std::vector<KeyHit>& hits, size_t most,
                            const std::vector<StringArray>& variants, Records* records);
  void CollectRecordCandidates(const std::vector<WeightedRecord>& found, size_t most,
                               const std::vector<StringArray>& variants, Records* records);

  // ---- From search labels to what users see (merge_candidates.cpp) ----
  struct CandidateLists {
    Records collections, by_type, from_root, by_key, nearby;
  };
  // Of the display labels that stand for one place only the best is shown.
  struct AliasGroup {
    float score;
    uint32_t rank;
    std::set<uint32_t> related;  // with the top bit: the main label
  };
  struct FittedLabel {
    String text;
    float score = 0;
    bool has_house_number = false;
    bool may_retry = false;  // the house number was taken for the beginning of the postal code
  };
  Records MergeCandidates(CandidateLists* lists);
  void ProcessCandidates(Records* records);
  void ExpandCandidate(const SuggestionRecord& candidate, Records* shown);
  FittedLabel FitLabel(const SuggestionRecord& candidate, const SLabelItem& item,
                       const String& label, bool match_postal_code) const;
  void ApplyHouseNumberAndPostalCode(const SLabelItem& item, const StringArray& house_tokens,
                                     bool allows_house_number, bool match_postal_code,
                                     FittedLabel* label) const;
  void InsertHouseNumber(uint16_t slot, const String& number, String* label) const;
  String MakeScoringText(String* label) const;
  void AddAliasRecord(const SuggestionRecord& candidate, const SLabelItem& item, FittedLabel label,
                      Records* shown);
  Records SelectCandidates(const Records& shown) const;
  void TraceAliases(const Records& shown) const;

  // ---- Categories, business names, types (collections.cpp, types.cpp) ----
  void SearchInCategoriesAndBusinessNames(Records* records);
  void SearchNamedCollection(const String& text, const NamedCollection& collection, double distance,
                             TextSet* suggested, Records* records) const;
  bool IsRequested(String* category) const;
  void SearchByType(Records* records);
  void SpecialSearch(Records* records) const;
  void InitCategorySearchInfo();
  void SearchByCategory(Records* records);
  bool SearchOneCategory(const Type& category, const std::vector<uint32_t>* cells,
                         std::set<uint32_t>* suggested, Records* records);
  std::vector<LabelHit> GetLabelsInCells(TypeId type, const std::vector<uint32_t>& cells) const;
  bool IsPlaceType(const String& name) const;
  void MakeTypeRecords(const std::vector<LabelHit>& labels, const StringArray& words,
                       const String& search_label, const Type& type, std::set<uint32_t>* suggested,
                       Records* records);
  bool FindBestPlace(uint32_t label, SuggestionRecord* record, std::set<uint32_t>* seen);
  // The first word that is the text or goes on after a blank; kNoId when there is none.
  uint32_t FindWord(const CHndl<CGGDictionaryI>& dictionary, const String& text) const;

  String Normalized(const String& text) const { return generator_.Normalized(text); }

  const SuggestionWords& words_;
  const CIndexGenerator& generator_;
  SuggestionsIndex& index_;
  StageTimer& timer_;
  const SuggestionRequest& request_;
  const size_t most_;  // records; the stages have limits that are multiples of it

  bool near_ = false;                    // around a location or in an extent
  TextSet categories_;                   // those requested
  std::vector<Type> types_;              // theirs
  std::map<TypeId, String> type_names_;  // of these and all below: only such labels are shown
  std::set<uint16_t> type_filter_;
  SearchData data_;
  std::set<uint32_t> taken_;                     // search labels that were looked at
  std::set<uint32_t> used_keys_;                 // whose records were looked at
  std::map<uint32_t, AliasGroup> alias_groups_;  // by display label
};

}  // namespace Vrel

#endif  // SUGGEST_SUGGESTION_SEARCH_H_
