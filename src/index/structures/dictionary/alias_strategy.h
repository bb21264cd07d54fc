// The strategy that a dictionary has of its own: the same letters, in either case.
#ifndef INDEX_STRUCTURES_DICTIONARY_ALIAS_STRATEGY_H_
#define INDEX_STRUCTURES_DICTIONARY_ALIAS_STRATEGY_H_

#include "interfaces/index/search/search_strategy.h"
#include "platform/core/text.h"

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
  uint32_t GetAllowedErrors(uint32_t) override { return 0; }
  const char16_t* GetEndChars() override { return u""; }
  double SubstitutionCost(char16_t, char16_t) override { return 1.0; }
  double NoiseCost(char16_t) override { return 1.0; }
  double DoubleCost(char16_t) override { return 1.0; }
  void SetDropAllowed(bool) override {}
};

#endif  // INDEX_STRUCTURES_DICTIONARY_ALIAS_STRATEGY_H_
