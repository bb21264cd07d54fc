// The stages of a search for suggestions, in the order in which SuggestionSearch calls them. Each
// one takes what earlier stages have found and returns its own result. A stage returns nothing when
// the index lacks what it would look up, and throws when the index cannot be read.
//
// The first stage is MakeSearchData (suggest/search_data.h).
#ifndef SUGGEST_SEARCH_STAGES_H_
#define SUGGEST_SEARCH_STAGES_H_

#include <unordered_set>

#include "suggest/search_data.h"
#include "suggest/search_scope.h"

namespace Vrel {

// The numbers of the search labels that were looked at. The stages that find search labels share
// them, so that each label is looked at once.
using SeenLabels = std::unordered_set<uint32_t>;

// Finds search labels that begin with the input or with one of its variants (beginning_search.cpp).
SearchLabels FindLabelsByBeginning(const SearchScope& scope, const SearchData& input,
                                   SeenLabels* seen);

// Finds search labels that hold words of the input in any order (key_search.cpp).
SearchLabels FindLabelsByWords(const SearchScope& scope, const SearchData& input, SeenLabels* seen);

// Finds search labels around the location, nearest first, for an input that is only a short number.
// The texts of the records stay empty (suggestion_search.cpp).
SearchLabels FindLabelsNearby(const SearchScope& scope, SeenLabels seen);

// Finds places near the location when the input begins with their type, as in "cafe blue"
// (type_search.cpp).
SuggestionRecords FindPlacesOfTypedType(const SearchScope& scope, const SearchData& input);

// Finds categories and business names that begin with the input. Users may search for them
// (collection_search.cpp).
SuggestionRecords FindCollections(const SearchScope& scope, const SearchData& input);

// Returns the display labels of the search labels, with the typed house number in them: the best
// `scope.most` ones, best first (display_labels.cpp).
SuggestionRecords FindDisplayLabels(const SearchScope& scope, const SearchData& input,
                                    const SearchLabels& search_labels);

// Finds places of the wanted categories that hold the words of the input, or any places of them
// without an input (type_search.cpp).
SuggestionRecords FindPlacesOfCategories(const SearchScope& scope, const SearchData& input);

}  // namespace Vrel

#endif  // SUGGEST_SEARCH_STAGES_H_
