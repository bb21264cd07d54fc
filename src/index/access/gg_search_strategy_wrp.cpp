#include "index/access/gg_search_strategy_wrp.h"

#include <algorithm>

#include "platform/com/com_object.h"

namespace Vrel {

CGGSearchStrategyWrp::CGGSearchStrategyWrp(ISearchStrategy* strategy) : strategy_(strategy) {
  Check(strategy->GetErrorsByLength(&errors_by_length_));
  Check(strategy->GetEndChars(end_chars_.Out()));
}

bool CGGSearchStrategyWrp::GetCharAlternatives(const char16_t* text, uint32_t length,
                                               uint32_t position, CharAlternatives* out) {
  const HRESULT hr = strategy_->GetCharAlternatives(text, static_cast<int32_t>(length),
                                                    static_cast<int32_t>(position), out);
  if (!drop_allowed_) out->mayDrop = out->fuzzyPosition = false;
  return Succeeded(hr);
}

uint32_t CGGSearchStrategyWrp::GetAllowedErrors(uint32_t length) {
  if (errors_by_length_.empty()) return 0;
  return errors_by_length_[std::min<size_t>(length, errors_by_length_.size() - 1)];
}

double CGGSearchStrategyWrp::SubstitutionCost(char16_t from, char16_t to) {
  double cost = 0;
  strategy_->GetSubstitutionCost(from, to, &cost);
  return cost;
}

double CGGSearchStrategyWrp::NoiseCost(char16_t dropped) {
  double cost = 0;
  strategy_->GetNoiseCost(dropped, &cost);
  return cost;
}

}  // namespace Vrel
