// One search for suggestions in one index. An input becomes several lists of words: as typed, with
// the words that reference data use, with street types cut off. Each of them is looked up, first as
// the beginning of a search label, then, when that gives too little, through the keys that two or
// one of its words are. What was found competes by how well its display label fits the input, how
// near it is and how important.
//
//   SuggestionSearch search(words, index, timer, request);
//   records = search.Run();
//
// The stages themselves stand in suggest/search_stages.h; this class sets the filters, decides which
// stages are needed, and puts their results together.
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
    kEnough,  // as many as are wanted fit fully
    kSome,    // among places, where the name alone decides, one full match is an answer
    kLittle,  // the words have to be looked up one by one
  };
  struct FoundLabels {
    SuggestionRecords from_root, by_key, nearby;
    size_t full_matches = 0;  // in `from_root`
    Answer answer = Answer::kLittle;
  };

  // ---- Filters: these fill in the scope. False: nothing in the index can fit ----
  bool SetCountryFilter();
  bool SetCategoryFilter();
  void FindWantedTypes();
  void SetProximityFilter();

  // ---- Stages ----
  FoundLabels FindLabels(const SearchData& input) const;
  void RateBeginnings(const SearchData& input, FoundLabels* found) const;
  // Whether places of the wanted categories may fill up the answer, whatever their names are.
  bool AllowsOtherPlaces(const SearchData& input, const FoundLabels& found) const;
  SuggestionRecords MergeResults(const SearchData& input, FoundLabels found) const;
  void AddPlacesOfCategories(const SearchData& input, SuggestionRecords* records) const;

  SearchScope scope_;
};

}  // namespace Vrel

#endif  // SUGGEST_SUGGESTION_SEARCH_H_
