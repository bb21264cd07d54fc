// Where the symbols of a grammar stand.
//
//   const SymbolUses uses(grammar);
//   for (uint32_t item : uses.Of(symbol)) …              // the elements that refer to it
#ifndef ENGINE_PARSER_SYMBOL_USES_H_
#define ENGINE_PARSER_SYMBOL_USES_H_

#include <numeric>
#include <span>

#include "engine/parser/grammar.h"

namespace Vrel {

class SymbolUses {
 public:
  explicit SymbolUses(const Grammar& grammar) : begins_(grammar.symbols.size() + 1) {
    // Counted, and then put in from the last one of each symbol to the first.
    for (const GrammarItem& item : grammar.items) {
      if (item.symbol != kNoIndex) ++begins_[item.symbol];
    }
    std::partial_sum(begins_.begin(), begins_.end(), begins_.begin());
    items_.resize(begins_.back());
    for (size_t i = grammar.items.size(); i-- > 0;) {
      const uint32_t symbol = grammar.items[i].symbol;
      if (symbol != kNoIndex) items_[--begins_[symbol]] = static_cast<uint32_t>(i);
    }
  }

  std::span<const uint32_t> Of(uint32_t symbol) const {
    return std::span(items_).subspan(begins_[symbol], begins_[symbol + 1] - begins_[symbol]);
  }

 private:
  std::vector<uint32_t>
      begins_;  // where the items of each symbol begin; those of the last one's end
  std::vector<uint32_t> items_;
};

}  // namespace Vrel

#endif  // ENGINE_PARSER_SYMBOL_USES_H_
