#include "engine/parser/look_ahead.h"

#include <numeric>
#include <utility>

#include "engine/parser/grammar.h"
#include "engine/parser/symbol_uses.h"

namespace Vrel {

namespace {

struct Beginning {
  UnitSet units;
  bool may_be_empty = false;  // then what follows may begin here, too
  bool operator==(const Beginning&) const = default;
  // Whether it has grown.
  bool Add(const Beginning& others) {
    const Beginning before = *this;
    units.Add(others.units);
    may_be_empty |= others.may_be_empty;
    return !(*this == before);
  }
};

template <class Accepts>
UnitSet UnitsThat(Accepts&& accepts) {
  UnitSet units;
  units.Add(UnitSet::kBeyondAscii);  // whatever it is
  for (char16_t unit = UnitSet::kBeyondAscii + 1; unit < 128; ++unit) {
    if (accepts(unit)) units.Add(unit);
  }
  return units;
}

bool HasAlternatives(const Symbol& symbol) {
  return symbol.kind == Symbol::kDefinition && !symbol.is_indexed && !symbol.is_optimized;
}

// Of a symbol that is matched in one step.
Beginning BeginningOf(const Symbol& symbol, bool is_end) {
  if (is_end || symbol.kind == Symbol::kField) {
    UnitSet end;
    end.Add(UnitSet::kTextEnd);
    return {end};
  }
  if (symbol.is_indexed) return {UnitSet::All()};
  if (symbol.is_optimized) {
    return {UnitsThat([&](char16_t unit) {
              return symbol.character_table || symbol.words->HasKeyWith(unit);
            }),
            symbol.words->HasEmptyKey()};
  }
  if (symbol.pattern) {
    return {UnitsThat([&](char16_t unit) { return symbol.pattern->MayBeginWith(unit); }),
            symbol.pattern->Match(u"") != CharPattern::kNoMatch};
  }
  UnitSet units;
  units.Add(UnitSet::kBeyondAscii);
  if (symbol.text.empty()) return {units, true};
  for (const char16_t unit : {symbol.text[0], ToLower(symbol.text[0])}) {
    units.Add(UnitSet::MemberOf(unit));
  }
  return {units};
}

}  // namespace

void LookAhead::Build(const Grammar& grammar) {
  std::vector<Beginning> known(grammar.symbols.size());  // of each symbol
  for (uint32_t i = 0; i < known.size(); ++i) {
    const Symbol& symbol = grammar.symbols[i];
    if (!HasAlternatives(symbol)) known[i] = BeginningOf(symbol, i == Grammar::kEndSymbol);
  }

  // An item begins as its symbol does and, when that may be empty, as the item behind it. A symbol
  // begins as the first items of its alternatives. When a beginning grows, only what stands on it is
  // looked at again: each grows a hundred times at most, so that long chains of symbols take no
  // longer than others.
  const std::vector<GrammarItem>& items = grammar.items;
  const SymbolUses uses(grammar);
  std::vector<Beginning> rests(items.size());  // of each item with what follows it
  std::vector<uint32_t> open(items.size());    // the last one first
  std::iota(open.begin(), open.end(), 0);
  std::vector<bool> is_open(items.size(), true);
  const auto look_again = [&](uint32_t item) {
    if (!is_open[item]) open.push_back(item);
    is_open[item] = true;
  };
  while (!open.empty()) {
    const uint32_t at = open.back();
    open.pop_back();
    is_open[at] = false;
    const GrammarItem& item = items[at];
    const Alternative& alternative = grammar.alternatives[item.alternative];
    if (at + 1 == alternative.begin) {  // its header
      const Symbol& symbol = grammar.symbols[alternative.symbol];
      const bool is_used = item.alternative >= symbol.begin && item.alternative < symbol.end;
      if (is_used && HasAlternatives(symbol) && known[alternative.symbol].Add(rests[at + 1])) {
        for (const uint32_t use : uses.Of(alternative.symbol)) look_again(use);
      }
      continue;
    }
    Beginning rest{{}, true};
    if (at != alternative.end) {
      rest = known[item.symbol];
      if (item.character_table) rest.units = UnitSet::All();
      if (std::exchange(rest.may_be_empty, false)) rest.Add(rests[at + 1]);
    }
    if (rests[at].Add(rest)) look_again(at - 1);
  }
  rests_.resize(items.size());
  for (size_t i = 0; i < rests.size(); ++i) {
    rests_[i] = rests[i].may_be_empty ? UnitSet::All() : rests[i].units;
  }
  alternatives_.clear();
  for (const Alternative& each : grammar.alternatives) alternatives_.push_back(rests_[each.begin]);

  separators_ = {};
  for (const CCharSet& set : grammar.separator_sets) {
    separators_.Add(UnitsThat([&](char16_t unit) { return IsSpace(unit) || set.Contains(unit); }));
  }
}

void LookAhead::Read(std::u16string_view text, std::vector<UnitSet>* places) const {
  places->assign(text.size() + 1, {});
  // Where nothing was asked, an index may match the empty text.
  if (text.empty()) places->back() = UnitSet::All();
  places->back().Add(UnitSet::kTextEnd);
  for (size_t i = text.size(); i-- > 0;) {
    const char16_t unit = UnitSet::MemberOf(text[i]);
    UnitSet& place = (*places)[i];
    place.Add(unit);
    if (separators_.Has(unit)) place.Add((*places)[i + 1]);
  }
}

}  // namespace Vrel
