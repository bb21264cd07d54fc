// What a parse has recognized: a tree of the grammar's elements, each with the text that it covers.
//
//   // "12 Main St": [Road: [House: 12] [Name: Main] [Type: St]]
//   tree.Walk([&](uint32_t step) {
//     if (const Symbol* symbol = tree.SymbolOf(step)) Print(symbol->name, tree.TextOf(step));
//     return true;                                         // and those inside
//   });
//
// The tree is the stack of decisions of the parse loop as it stands when a parse is complete: every
// element that was matched is one step, in the order of the text. A nonterminal's step is followed
// by those of its alternative and by one that closes it, which has no symbol. Nothing is made for a
// tree, so it lasts only until the loop goes on.
#ifndef ENGINE_PARSER_PARSE_TREE_H_
#define ENGINE_PARSER_PARSE_TREE_H_

#include <span>

#include "engine/parser/grammar.h"

namespace Vrel {

// The state of the parse before an element was tried. Each step copies some, so they fill two registers.
struct alignas(16) ParseStep {
  static constexpr uint32_t kNoStep = kNoIndex;
  static constexpr int16_t kAllSearches = -1;

  uint32_t item = 0;         // the element, in Grammar::items
  uint32_t text = 0;         // where it stands, in units of the input's text
  uint32_t frame = 0;        // the step of the nonterminal around it
  uint32_t next = kNoStep;   // the step behind it in the same alternative
  uint32_t child = kNoStep;  // the first step inside it
  uint16_t input = 0;        // whose text
  uint16_t separator_set = 0;
  int16_t search = kAllSearches;                     // the named search that its steps go to
  Separators separators = Separators::kUnspecified;  // what the element before it wants
  bool is_decided = false;  // an exclusive alternative of the nonterminal has matched
};

class ParseTree {
 public:
  // The symbol where the parse began; the step before it belongs to no element.
  static constexpr uint32_t kTop = 1;

  ParseTree(const Grammar& grammar, std::span<const ParseStep> steps,
            std::span<const std::u16string_view> inputs)
      : grammar_(&grammar), steps_(steps), inputs_(inputs) {}

  size_t size() const { return steps_.size(); }
  const ParseStep& operator[](uint32_t step) const { return steps_[step]; }
  const Grammar& grammar() const { return *grammar_; }
  std::span<const ParseStep> steps() const { return steps_; }
  std::span<const std::u16string_view> inputs() const { return inputs_; }

  const GrammarItem& ItemOf(uint32_t step) const { return grammar_->items[steps_[step].item]; }
  // Null for a step that closes a nonterminal.
  const Symbol* SymbolOf(uint32_t step) const {
    const uint32_t symbol = ItemOf(step).symbol;
    return symbol == kNoIndex ? nullptr : &grammar_->symbols[symbol];
  }
  uint32_t Parent(uint32_t step) const { return steps_[step].frame; }
  uint32_t Next(uint32_t step) const { return InTree(steps_[step].next); }
  uint32_t Child(uint32_t step) const { return InTree(steps_[step].child); }

  // What the element matched, without separators in front. Of one that goes on in further inputs
  // the text of the first.
  std::u16string_view TextOf(uint32_t step) const;

  // The result that a step's alternative, or that of its only element, has; kNoIndex for none.
  // `step` becomes the one to which it belongs.
  uint32_t FindResult(uint32_t* step) const;

  // Calls enter(step) for every step below `top`, parents first. True: go on inside it, and call
  // leave(step) behind its last child.
  template <class Enter, class Leave>
  void Walk(uint32_t top, Enter&& enter, Leave&& leave) const {
    for (uint32_t step = Child(top); step != ParseStep::kNoStep;) {
      if (enter(step)) {
        if (const uint32_t child = Child(step); child != ParseStep::kNoStep) {
          step = child;
          continue;
        }
        leave(step);
      }
      while (Next(step) == ParseStep::kNoStep) {
        step = Parent(step);
        if (step == top) return;
        leave(step);
      }
      step = Next(step);
    }
  }
  template <class Enter>
  void Walk(Enter&& enter) const {
    Walk(kTop, enter, [](uint32_t) {});
  }

 private:
  uint32_t InTree(uint32_t step) const { return step < steps_.size() ? step : ParseStep::kNoStep; }

  const Grammar* grammar_;
  std::span<const ParseStep> steps_;
  std::span<const std::u16string_view> inputs_;
};

// For traces: the components, one a line, each indented by its depth: "  [Name      ]: Main".
String DescribeParse(const ParseTree& tree);

}  // namespace Vrel

#endif  // ENGINE_PARSER_PARSE_TREE_H_
