#include "engine/parser/parse_tree.h"

namespace Vrel {

std::u16string_view ParseTree::TextOf(uint32_t number) const {
  const ParseStep& step = steps_[number];
  const std::u16string_view input = inputs_[step.input];
  const CCharSet& separators = grammar_->separator_sets[step.separator_set];
  size_t begin = step.text;
  while (begin < input.size() && (IsSpace(input[begin]) || separators.Contains(input[begin]))) {
    ++begin;
  }
  size_t end = begin;
  if (const uint32_t next = Next(number); next != ParseStep::kNoStep) {
    const Symbol* symbol = SymbolOf(next);
    const bool goes_on =
        steps_[next].input != step.input || (symbol && symbol->kind == Symbol::kField);
    end = goes_on ? input.size() : std::max<size_t>(steps_[next].text, begin);
  }
  return input.substr(begin, end - begin);
}

uint32_t ParseTree::FindResult(uint32_t* step) const {
  for (;;) {
    const uint32_t child = Child(*step);
    if (child == ParseStep::kNoStep) return kNoIndex;
    const Alternative& alternative = grammar_->alternatives[ItemOf(child).alternative];
    if (alternative.result != kNoIndex) return alternative.result;
    if (alternative.end - alternative.begin != 1) return kNoIndex;
    *step = child;
  }
}

String DescribeParse(const ParseTree& tree) {
  String text;
  if (tree.size() <= ParseTree::kTop) return text;  // it has not begun
  size_t depth = 0;
  const auto enter = [&](uint32_t step) {
    if (const Symbol* symbol = tree.SymbolOf(step)) {
      text += String(depth, u' ') + Format(u"[%-20s]: %s\r\n", symbol->name, tree.TextOf(step));
    }
    if (tree.Child(step) == ParseStep::kNoStep) return false;
    ++depth;
    return true;
  };
  tree.Walk(ParseTree::kTop, enter, [&](uint32_t) { --depth; });
  return text;
}

}  // namespace Vrel
