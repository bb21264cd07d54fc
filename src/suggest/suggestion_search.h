// Runs one search for suggestions in one index:
//
// 1. The input becomes several lists of words: as typed, as reference data write them, and with
//    street types split off.
// 2. Search labels that begin with one of these lists are looked up.
// 3. When there are too few, the index is asked for labels that hold words of the input, by keys of
//    one or two words.
// 4. The labels are shown as users write them, with the typed house number. They compete by how
//    well they fit the input, how near they are and how important.
// 5. When no label has all words, the same is done for texts that the input may become: its last
//    word may only be begun, and one may have a typing error.
//
//   SuggestionSearch search(words, index, timer, request);
//   records = search.Run();
//
// The stages themselves are the functions of suggest/search_stages.h. This class sets the filters,
// decides which stages are needed, and puts their results together.
#ifndef SUGGEST_SUGGESTION_SEARCH_H_
#define SUGGEST_SUGGESTION_SEARCH_H_

#include "suggest/search_stages.h"

namespace Vrel {

class SuggestionSearch {
 public:
  // All arguments must outlive the search. It sets the filters of the index for the request.
  SuggestionSearch(const SuggestionWords& words, SuggestionsIndex& index, StageTimer& timer,
                   const SuggestionRequest& request)
      : scope_{words, index, timer, request, request.most_records} {}

  // Throws when the index cannot be read.
  SuggestionRecords Run();

 private:
  // How well the search labels that begin with the input answer it.
  enum class Answer {
    kEnough,  // as many labels as wanted match fully
    kSome,    // among places a single full match is an answer
    kLittle,  // the words have to be looked up by keys
  };
  struct FoundLabels {
    SearchLabels by_beginning, by_key, nearby;
    size_t full_matches = 0;  // in `by_beginning`
    Answer answer = Answer::kLittle;
  };

  // ---- Filters: these fill in the scope. False means that nothing in the index can fit ----
  bool SetCountryFilter();
  bool SetCategoryFilter();
  void FindWantedTypes();
  void SetProximityFilter();

  // ---- Stages ----
  // `lacks_word` tells whether no label has all words of the input.
  SuggestionRecords Search(const SearchData& input, bool* lacks_word) const;
  FoundLabels FindLabels(const SearchData& input) const;
  void RateBeginnings(const SearchData& input, FoundLabels* found) const;
  // Whether other places of the wanted categories may fill up the answer.
  bool AllowsOtherPlaces(const SearchData& input, const FoundLabels& found) const;
  void RateHouses(const SearchData& input, SearchLabels* labels) const;
  SuggestionRecords MergeResults(const SearchData& input, FoundLabels found) const;
  void AddPlacesOfCategories(const SearchData& input, SuggestionRecords* records) const;

  SearchScope scope_;
};

}  // namespace Vrel

#endif  // SUGGEST_SUGGESTION_SEARCH_H_
