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
                                 std::span<LetterSpellings* const> spellings)
    : grammar_(std::move(grammar)), components_(tree.size()) {
  for (uint32_t i = ParseTree::kTop; i < components_.size(); ++i) {
    Component& component = components_[i];
    component.symbol = tree.ItemOf(i).symbol;
    component.parent = tree.Parent(i);
    component.next = tree.Next(i);
    component.child = tree.Child(i);
    if (component.symbol == kNoIndex) continue;
    component.text = Trim(tree.TextOf(i));
    const Symbol& symbol = grammar_->symbols[component.symbol];
    const TerminalDict* words = grammar_->WordsOf(symbol);
    if (!words) continue;
    const uint16_t table = grammar_->symbols[symbol.words_of].character_table;
    const int32_t key =
        words->Find(NormalizeText(component.text, grammar_->separator_sets[tree[i].separator_set]),
                    table < spellings.size() ? spellings[table] : nullptr);
    if (key == WordTrie::kNoKey || words->Values(key).empty()) continue;
    const int32_t value = words->Values(key).front();
    if (value != TerminalDict::kNoSymbol) component.value = static_cast<uint32_t>(value);
  }
}

HRESULT ParseComponents::GetComponent(const char16_t* path, bool standardized, VARIANT* out) {
  if (!out) return E_POINTER;
  if (!path) return E_INVALIDARG;
  VariantInit(out);
  if (components_.size() <= ParseTree::kTop) return E_FAIL;
  return Guard([&] {
    const Component* found = Find(components_[ParseTree::kTop].child, path);
    if (!found) return Variant(u"").CopyTo(out);
    const bool has_standard = standardized && found->value != kNoIndex;
    return Variant(has_standard ? grammar_->symbols[found->value].standard : found->text)
        .CopyTo(out);
  });
}

// Among the steps from `first` on and all that is inside them.
const ParseComponents::Component* ParseComponents::Find(uint32_t first,
                                                        std::u16string_view path) const {
  for (uint32_t i = first; i != ParseStep::kNoStep; i = components_[i].next) {
    const Component& component = components_[i];
    if (component.symbol == kNoIndex) continue;
    const std::u16string_view name = grammar_->symbols[component.symbol].name;
    if (name == path) return &component;
    std::u16string_view inner = path;
    if (path.starts_with(name) && path[name.size()] == u'.') inner.remove_prefix(name.size() + 1);
    if (const Component* found = Find(component.child, inner)) return found;
  }
  return nullptr;
}

}  // namespace Vrel
