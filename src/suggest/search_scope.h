// Everything that each stage of a search for suggestions reads: the request, the index with its
// filters, and the tables of words from the locator's definition. SuggestionSearch fills the scope
// in before the first stage, and the stages do not change it.
#ifndef SUGGEST_SEARCH_SCOPE_H_
#define SUGGEST_SEARCH_SCOPE_H_

#include <map>
#include <set>

#include "build/index_generator.h"
#include "suggest/stage_timer.h"
#include "suggest/suggestion_record.h"
#include "suggest/suggestions_index.h"

namespace Vrel {

using SearchLabels = std::vector<SearchLabel>;
using SuggestionRecords = std::vector<SuggestionRecord>;

struct SuggestionWords {
  CIndexGenerator generator;
  StringArray postal_code_formats;  // 9 stands for a digit, X for any other character
  String category;  // upper case; the category of all records when the request wants none

  void ReplaceCountryNames(StringArray* words) const;  // by their codes
};

struct PlaceType {
  uint16_t id;  // in the index's dictionary of types
  String name;
};

// The categories that the request wants. All members are empty when it wants any record.
struct WantedCategories {
  TextSet names;
  std::vector<PlaceType> types;            // the types of these names
  std::map<uint16_t, String> shown_types;  // these types and all below them, by their numbers
  std::set<uint16_t> filter;               // the numbers of `shown_types`

  bool Contains(std::u16string_view name) const { return names.find(name) != names.end(); }
};

struct SearchScope {
  const SuggestionWords& words;
  SuggestionsIndex& index;  // its filters by country and place are set for the request
  StageTimer& timer;
  const SuggestionRequest& request;
  size_t most;           // records in the answer; each stage collects a multiple of it
  bool is_near = false;  // the search runs around a location or within an extent
  WantedCategories categories = {};

  SearchLabel MakeLabel(const String& text, const CGGSDHit& match, float score) const;
};

}  // namespace Vrel

#endif  // SUGGEST_SEARCH_SCOPE_H_
