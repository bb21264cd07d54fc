// How a search of words may be made: exactly, or for words that look or sound alike.
//
//   ComPtr<ISearchStrategy> strategy;
//   if (HRESULT hr = CreateSoundexLikeStrategy(spelling, scoring, strategy.Out()); Failed(hr)) …
#ifndef INDEX_SEARCH_SEARCH_STRATEGIES_H_
#define INDEX_SEARCH_SEARCH_STRATEGIES_H_

#include "interfaces/index/search/search_strategy.h"

namespace Vrel {

struct ICharacterEquivalencyTable;

// No errors, but letter case does not count. Any number of threads may use one.
HRESULT CreateExactStrategy(ISearchStrategy** out);

// Accepts what the rules of `spelling` allow and prices it by those of `scoring`. Null: the
// built-in rules, and every error costs 1.0. Both tables are read here, once. For one thread.
HRESULT CreateSoundexLikeStrategy(ICharacterEquivalencyTable* spelling,
                                  ICharacterEquivalencyTable* scoring, ISearchStrategy** out);

}  // namespace Vrel

#endif  // INDEX_SEARCH_SEARCH_STRATEGIES_H_
