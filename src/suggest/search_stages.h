// The stages of a search for suggestions, in the order in which SuggestionSearch calls them. Each
// one takes what earlier stages have found and returns its own result. A stage that can look
// nothing up returns nothing; an index that cannot be read makes it throw.
#ifndef SUGGEST_SEARCH_STAGES_H_
#define SUGGEST_SEARCH_STAGES_H_

#include "suggest/search_data.h"
#include "suggest/search_scope.h"

namespace Vrel {

// The search labels that a search has already looked at, by their numbers in the index.
using SeenLabels = std::set<uint32_t>;

// Search labels that begin with the input or with one of its variants (root_candidates.cpp).
SuggestionRecords FindLabelsByBeginning(const SearchScope& scope, const SearchData& input,
                                        SeenLabels* seen);

// Search labels that hold words of the input in any order (key_candidates.cpp).
SuggestionRecords FindLabelsByWords(const SearchScope& scope, const SearchData& input,
                                    SeenLabels* seen);

// Search labels around the location, nearest first, for an input that is only the beginning of a
// house number. Their texts stay empty.
SuggestionRecords FindLabelsNearby(const SearchScope& scope, SeenLabels seen);

// The display labels of the best search labels, with the typed house number in them: at most
// `scope.most`, best first (display_labels.cpp).
SuggestionRecords FindDisplayLabels(const SearchScope& scope, const SearchData& input,
                                    const SuggestionRecords& search_labels);

// Categories and business names that begin with the input: each one suggests to search for it
// (collections.cpp).
SuggestionRecords FindCollections(const SearchScope& scope, const SearchData& input);

// Places near the location whose type the input begins with, as in "cafe blue" (types.cpp).
SuggestionRecords FindPlacesOfTypedType(const SearchScope& scope, const SearchData& input);

// Places of the wanted categories, whose names need not begin with the input (types.cpp).
SuggestionRecords FindPlacesOfCategories(const SearchScope& scope, const SearchData& input);

}  // namespace Vrel

#endif  // SUGGEST_SEARCH_STAGES_H_
