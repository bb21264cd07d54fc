// How a search of words may be made: exactly, or for words that look or sound alike.
//
//   ComPtr<ISearchStrategy> strategy;
//   if (HRESULT hr = CreateSoundexLikeStrategy(spelling, scoring, strategy.Out()); Failed(hr)) …
//
// The index itself looks words up with the plain classes:
//
//   CHndl<CGGSearchStrategyI> exact = MakeEngineObject<CGGExactStrategy>();
//   dictionary->Search(word, length, exact, &ids);
#ifndef INDEX_SEARCH_SEARCH_STRATEGIES_H_
#define INDEX_SEARCH_SEARCH_STRATEGIES_H_

#include "index/structures/dictionary/alias_strategy.h"
#include "interfaces/index/search/search_strategy.h"

namespace Vrel {

struct ICharacterEquivalencyTable;

// No errors, but letter case does not count. Any number of threads may use one.
HRESULT CreateExactStrategy(ISearchStrategy** out);

// Accepts what the rules of `spelling` allow and prices it by those of `scoring`. Null: the
// built-in rules, and every error costs 1.0. Both tables are read here, once. For one thread.
HRESULT CreateSoundexLikeStrategy(ICharacterEquivalencyTable* spelling,
                                  ICharacterEquivalencyTable* scoring, ISearchStrategy** out);

// The same letters in the same case.
class CGGExactStrategy final : public EngineObject<CGGSearchStrategyI> {
 public:
  bool GetCharAlternatives(const char16_t* text, uint32_t length, uint32_t position,
                           CharAlternatives* out) override;
};

// The same letters in either case.
using CSubstStrategy = CAliasStrategy;

}  // namespace Vrel

#endif  // INDEX_SEARCH_SEARCH_STRATEGIES_H_
