// The engine's search strategy as the dictionaries call it.
//
//   dictionary->Search(text, length, MakeEngineObject<CGGSearchStrategyWrp>(strategy), &ids);
#ifndef INDEX_ACCESS_GG_SEARCH_STRATEGY_WRP_H_
#define INDEX_ACCESS_GG_SEARCH_STRATEGY_WRP_H_

#include <vector>

#include "interfaces/index/search/search_strategy.h"
#include "platform/core/values.h"

namespace Vrel {

// Several threads may hold one; whether they may call it depends on the strategy.
class CGGSearchStrategyWrp final : public EngineObject<CGGSearchStrategyI> {
 public:
  // Reads here, once, what does not depend on the text. Throws StatusError.
  explicit CGGSearchStrategyWrp(ISearchStrategy* strategy);

  bool GetCharAlternatives(const char16_t* text, uint32_t length, uint32_t position,
                           CharAlternatives* out) override;
  uint32_t GetAllowedErrors(uint32_t length) override;
  const char16_t* GetEndChars() override { return end_chars_.c_str(); }
  double SubstitutionCost(char16_t from, char16_t to) override;
  double NoiseCost(char16_t dropped) override;
  void SetDropAllowed(bool allowed) override { drop_allowed_ = allowed; }
  const void* GetIdentity() override { return strategy_.Get(); }

 private:
  const ComPtr<ISearchStrategy> strategy_;
  std::vector<uint32_t> errors_by_length_;
  BString end_chars_;
  bool drop_allowed_ = true;
};

}  // namespace Vrel

#endif  // INDEX_ACCESS_GG_SEARCH_STRATEGY_WRP_H_
