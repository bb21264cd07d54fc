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
    const uint32_t found = Find(path);
    if (found == ParseStep::kNoStep) return Variant(u"").CopyTo(out);
    for (const auto& [step, standard] : standards_) {
      if (standardized && step == found) return Variant(standard).CopyTo(out);
    }
    return Variant(Trim(tree_.TextOf(found))).CopyTo(out);
  });
}

namespace {

// False when the path does not end with this name.
bool RemoveLast(std::u16string_view name, std::u16string_view* path) {
  if (!path->ends_with(name)) return false;
  std::u16string_view rest = path->substr(0, path->size() - name.size());
  if (!rest.empty() && rest.back() != u'.') return false;
  if (!rest.empty()) rest.remove_suffix(1);
  *path = rest;
  return true;
}

}  // namespace

uint32_t ParseComponents::Find(std::u16string_view path) const {
  uint32_t matched = ParseStep::kNoStep;  // as the symbol of that name
  for (uint32_t i = ParseTree::kTop + 1; i < steps_.size(); ++i) {
    if (Fits(i, path, &Symbol::name)) return i;
    if (matched == ParseStep::kNoStep && Fits(i, path, &Symbol::display_name)) matched = i;
  }
  return matched;
}

bool ParseComponents::Fits(uint32_t step, std::u16string_view path, String Symbol::*name_of) const {
  const Symbol* const symbol = tree_.SymbolOf(step);
  if (!symbol || !RemoveLast(symbol->*name_of, &path)) return false;
  while (!path.empty() && (step = tree_.Parent(step)) > ParseTree::kTop) {
    RemoveLast(tree_.SymbolOf(step)->*name_of, &path);
  }
  return path.empty();
}

}  // namespace Vrel
