// The strategy that a dictionary has of its own: the same letters, in either case.
#ifndef INDEX_STRUCTURES_DICTIONARY_ALIAS_STRATEGY_H_
#define INDEX_STRUCTURES_DICTIONARY_ALIAS_STRATEGY_H_

#include "interfaces/index/search/search_strategy.h"
#include "platform/core/text.h"

namespace Vrel {

class CAliasStrategy final : public EngineObject<CGGSearchStrategyI> {
 public:
  bool GetCharAlternatives(const char16_t* text, uint32_t length, uint32_t position,
                           CharAlternatives* out) override {
    if (position >= length) return false;
    const char16_t upper = ToUpper(text[position]), lower = ToLower(text[position]);
    out->chars.assign(1, upper);
    if (lower != upper) out->chars.push_back(lower);
    out->mayDrop = false;
    out->fuzzyPosition = false;
    return true;
  }
  bool AcceptsSameLettersOnly() override { return true; }
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_DICTIONARY_ALIAS_STRATEGY_H_
