#include "engine/parser/parse_components.h"

#include "platform/core/values.h"

namespace Vrel {

String NormalizeText(std::u16string_view text, const CCharSet& separators) {
  String normalized;
  for (char16_t unit : text) {
    const bool separates = IsSpace(unit) || separators.Contains(unit);
    if (separates && (normalized.empty() || normalized.back() == u' ')) continue;
    normalized += separates ? u' ' : unit;
  }
  if (normalized.ends_with(u' ')) normalized.pop_back();
  return normalized;
}

ParseComponents::ParseComponents(std::shared_ptr<const Grammar> grammar, const ParseTree& tree,
                                 std::span<LetterSpellings* const> spellings,
                                 ParseScorer::Context* results)
    : grammar_(std::move(grammar)),
      steps_(tree.steps().begin(), tree.steps().end()),
      texts_(tree.inputs().begin(), tree.inputs().end()),
      inputs_(texts_.begin(), texts_.end()),
      tree_(*grammar_, steps_, inputs_) {
  // Done now, since the results and spellings belong to the parser, which may be gone later.
  for (uint32_t i = ParseTree::kTop; i < steps_.size(); ++i) {
    const Symbol* symbol = tree_.SymbolOf(i);
    String result;
    // Only results of what is compared with a field are texts.
    if (symbol && symbol->row_field >= 0 && results->GetResultText(i, &result)) {
      standards_.emplace_back(i, std::move(result));
      continue;
    }
    const TerminalDict* words = symbol ? grammar_->WordsOf(*symbol) : nullptr;
    if (!words) continue;
    const uint16_t table = grammar_->symbols[symbol->words_of].character_table;
    const int32_t key = words->Find(
        NormalizeText(tree_.TextOf(i), grammar_->separator_sets[steps_[i].separator_set]),
        table < spellings.size() ? spellings[table] : nullptr);
    if (key == WordTrie::kNoKey || words->Values(key).empty()) continue;
    const int32_t value = words->Values(key).front();
    if (value != TerminalDict::kNoSymbol)
      standards_.emplace_back(i, grammar_->symbols[value].standard);
  }
}

HRESULT ParseComponents::GetComponent(const char16_t* path, bool standardized, VARIANT* out) {
  if (!out) return E_POINTER;
  if (!path) return E_INVALIDARG;
  VariantInit(out);
  if (steps_.size() <= ParseTree::kTop) return E_FAIL;
  return Guard([&] {
    uint32_t found = Find(tree_.Child(ParseTree::kTop), path, &Symbol::name);
    if (found == ParseStep::kNoStep) {
      found = Find(tree_.Child(ParseTree::kTop), path, &Symbol::display_name);
    }
    if (found == ParseStep::kNoStep) return Variant(u"").CopyTo(out);
    for (const auto& [step, standard] : standards_) {
      if (standardized && step == found) return Variant(standard).CopyTo(out);
    }
    return Variant(Trim(tree_.TextOf(found))).CopyTo(out);
  });
}

// Among the steps from `first` on and all that is inside them.
uint32_t ParseComponents::Find(uint32_t first, std::u16string_view path,
                               String Symbol::*name_of) const {
  struct Place {
    uint32_t step;
    std::u16string_view path;
  };
  for (std::vector<Place> open{{first, path}}; !open.empty();) {
    const Place at = open.back();
    open.pop_back();
    if (at.step == ParseStep::kNoStep) continue;
    open.push_back({tree_.Next(at.step), at.path});
    const Symbol* symbol = tree_.SymbolOf(at.step);
    if (!symbol) continue;
    const std::u16string_view name = symbol->*name_of;
    if (name == at.path) return at.step;
    std::u16string_view inner = at.path;
    if (inner.starts_with(name) && inner[name.size()] == u'.') inner.remove_prefix(name.size() + 1);
    open.push_back({tree_.Child(at.step), inner});
  }
  return ParseStep::kNoStep;
}

}  // namespace Vrel
