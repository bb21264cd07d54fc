// All phrases of one symbol, each with the value symbols that it stands for.
//
//   const TerminalDict& types = *grammar.WordsOf(symbol);     // {St, Street}: street; {Ave}: ave
//   const int32_t a = types.Find(u"street", nullptr), b = types.Find(u"St", nullptr);
//   if (types.MeanTheSame(a, b)) …
//
// The parser matches such a symbol in one step, whatever its alternatives are.
#ifndef ENGINE_PARSER_TERMINAL_DICT_H_
#define ENGINE_PARSER_TERMINAL_DICT_H_

#include "engine/parser/word_trie.h"

namespace Vrel {

class TerminalDict : public WordTrie {
 public:
  static constexpr int32_t kNoSymbol = -1;  // the value of a phrase that belongs to no value symbol

  // Whether two keys that were found share a value. Those outside every value symbol mean only
  // themselves.
  bool MeanTheSame(int32_t a, int32_t b) const {
    const std::span<const int32_t> others = Values(b);
    for (int32_t value : Values(a)) {
      if (value == kNoSymbol && a != b) continue;
      if (std::find(others.begin(), others.end(), value) != others.end()) return true;
    }
    return false;
  }
};

}  // namespace Vrel

#endif  // ENGINE_PARSER_TERMINAL_DICT_H_
