// The search for words that look or sound alike. At every position it accepts the letters of the
// input letter's class, lets noise letters go and offers other spellings of whole words; a cost
// for each such step ranks what is found.
//
//   1. Both tables of the locator definition are read once, when the strategy is made.
//   2. A threshold chooses the rules in force: those whose spell value reaches it.
//   3. Each position is then answered from lists that are ready. All strategies of a process whose
//      tables say the same share them: those of one parser take 200 KB, and making them was most of
//      the work when a table's next thread got a parser.

#include <algorithm>
#include <bitset>
#include <memory>
#include <mutex>

#include "index/search/search_strategies.h"
#include "index/search/strategy_params.h"
#include "index/search/word_substitutions.h"
#include "interfaces/engine/definition/character_equivalency_table.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"

namespace Vrel {

namespace {

constexpr char16_t kErrorTable[] = u"0,1,1,1,1,2,2,2,3,3,3,3,4,4,4,4,5,5,5,5";

// ---- The tables as they were read --------------------------------------------------------------

struct Transition {
  String from, to;
  double spell = 0.0, cost = 0.0;
  int32_t type = 0;
  bool bidirectional = false, case_sensitive = false;
  bool operator==(const Transition&) const = default;
};

struct CharsRule {
  String list;
  double spell = 0.0, cost = 0.0;
  bool case_sensitive = false;
  bool operator==(const CharsRule&) const = default;
};

struct SpellingTable {
  std::vector<Transition> transitions;
  std::vector<CharsRule> noise, doubles, ends, penalties;
  bool operator==(const SpellingTable&) const = default;
};
using Table = std::shared_ptr<const SpellingTable>;

Transition ReadItem(ITransitionItem* item) {
  Transition read;
  BString from, to;
  Check(item->GetFrom(from.Out()));
  Check(item->GetTo(to.Out()));
  Check(item->GetSpell(&read.spell));
  Check(item->GetCost(&read.cost));
  Check(item->GetType(&read.type));
  Check(item->GetBidirectional(&read.bidirectional));
  Check(item->GetCaseSensitive(&read.case_sensitive));
  read.from = from.Str();
  read.to = to.Str();
  return read;
}

CharsRule ReadItem(ICharsItem* item) {
  CharsRule read;
  BString list;
  Check(item->GetList(list.Out()));
  Check(item->GetSpell(&read.spell));
  Check(item->GetCost(&read.cost));
  Check(item->GetCaseSensitive(&read.case_sensitive));
  read.list = list.Str();
  return read;
}

template <class List, class Row>
void ReadList(ICharacterEquivalencyTable* table, HRESULT (ICharacterEquivalencyTable::*get)(List**),
              std::vector<Row>* rows) {
  ComPtr<List> list;
  Check((table->*get)(list.Out()));
  if (!list) return;
  Check(list->Reset());
  for (ComPtr<std::remove_pointer_t<typename List::Item>> item;;) {
    if (!IsThere(list->Next(item.Out()))) return;
    rows->push_back(ReadItem(item.Get()));
  }
}

Table ReadTable(ICharacterEquivalencyTable* table) {
  if (!table) return nullptr;
  SpellingTable read;
  ReadList(table, &ICharacterEquivalencyTable::GetNoiseChars, &read.noise);
  ReadList(table, &ICharacterEquivalencyTable::GetDoubleChars, &read.doubles);
  ReadList(table, &ICharacterEquivalencyTable::GetIgnoreEndChars, &read.ends);
  ReadList(table, &ICharacterEquivalencyTable::GetAllowedPenalties, &read.penalties);
  ReadList(table, &ICharacterEquivalencyTable::GetTransitions, &read.transitions);

  // Every pair of a group's letters takes memory. Real tables have some thousand pairs; a damaged
  // or hostile definition must not take all memory.
  constexpr uint64_t kMostPairs = 1 << 24;
  uint64_t pairs = 0;
  for (const Transition& each : read.transitions) {
    const uint64_t letters = each.from.size() + each.to.size();
    pairs += letters * letters;
    if (pairs > kMostPairs) throw StatusError{E_FAIL};
  }
  return std::make_shared<const SpellingTable>(std::move(read));
}

// ---- The rules that a threshold leaves ---------------------------------------------------------

String BothCases(const String& text) {
  String upper = text, lower = text;
  MakeUpper(&upper);
  MakeLower(&lower);
  return upper + lower;
}

// The letters of all rules in force, and the cost of the last one.
String CharsAt(double threshold, const std::vector<CharsRule>& rules, double* cost = nullptr) {
  String chars;
  for (const CharsRule& rule : rules) {
    if (rule.spell < threshold) continue;
    chars += rule.case_sensitive ? rule.list : BothCases(rule.list);
    if (cost) *cost = rule.cost;
  }
  return chars;
}

// The most tolerant table in force: the one with the lowest spell value.
String ErrorTableAt(double threshold, const std::vector<CharsRule>& rules) {
  if (rules.empty()) return kErrorTable;
  const CharsRule* best = nullptr;
  for (const CharsRule& rule : rules) {
    if (rule.spell >= threshold && (!best || rule.spell < best->spell)) best = &rule;
  }
  return best ? best->list : String();
}

void Accept(char16_t unit, String* ascending) {
  const auto place = std::lower_bound(ascending->begin(), ascending->end(), unit);
  if (place == ascending->end() || *place != unit) ascending->insert(place, unit);
}

void AddTransition(const Transition& rule, StrategyParams* params) {
  const bool one_letter = rule.from.size() == 1 && rule.to.size() == 1;
  if (rule.type == ITransitionItem::kSimple && !one_letter) {
    params->AddWordSubstitutes(rule.from, rule.to);
    if (rule.bidirectional) params->AddWordSubstitutes(rule.to, rule.from);
  } else if (rule.type == ITransitionItem::kSimple || rule.type == ITransitionItem::kGroup) {
    String from = rule.case_sensitive ? rule.from : BothCases(rule.from);
    String to = rule.case_sensitive ? rule.to : BothCases(rule.to);
    if (rule.bidirectional) from = to = from + to;
    SortUnits(&from);
    SortUnits(&to);
    params->AddCharSubstitutes(from, to);
  }
}

// What a strategy accepts. Nothing changes it.
struct SpellingRules {
  // Null: the built-in rules.
  SpellingRules(Table table, double threshold) : table(std::move(table)), threshold(threshold) {
    if (const SpellingTable* all = this->table.get()) {
      params.SetNoiseChars(CharsAt(threshold, all->noise));
      params.SetDoubleChars(CharsAt(threshold, all->doubles));
      params.SetEndChars(CharsAt(threshold, all->ends));
      params.SetErrorTable(ErrorTableAt(threshold, all->penalties));
      for (const Transition& rule : all->transitions) {
        if (rule.spell >= threshold) AddTransition(rule, &params);
      }
    } else {
      params.SetDefaults();
    }
    for (auto& [unit, entry] : params.chars) {
      SortUnits(&entry.substitutes);
      Accept(ToUpper(unit), &entry.substitutes);
      Accept(ToLower(unit), &entry.substitutes);
      entry.substitutes.shrink_to_fit();
    }
    const auto& errors = params.errors_by_length;
    const auto first = std::find_if(errors.begin(), errors.end(), [](uint32_t n) { return n > 0; });
    exact_prefix = first == errors.end() ? 0 : static_cast<int32_t>(first - errors.begin());
    if (!params.words.empty()) words = std::make_unique<WordSubstitutions>(params.words);
  }

  const Table table;
  const double threshold;
  StrategyParams params;  // with the substitutes of each letter ascending, its own cases included
  int32_t exact_prefix = 0;  // units at the beginning that must be right but for their case
  std::unique_ptr<const WordSubstitutions> words;  // null: none
};

// ---- What each step costs ----------------------------------------------------------------------

class CostModel {
 public:
  // Other letters cost the same at every threshold. The costs hold for the letters as they stand in
  // the table, whatever their case.
  CostModel(Table table, double threshold)
      : table(std::move(table)), threshold(threshold), noise_(threshold, this->table->noise) {
    for (const Transition& rule : this->table->transitions) {
      for (char16_t from : rule.from) {
        for (char16_t to : rule.to) {
          substitutions_[PairOf(from, to)] = substitutions_[PairOf(to, from)] = rule.cost;
        }
      }
    }
  }

  double Substitution(char16_t from, char16_t to) const {
    if (from == to) return 0.0;
    const auto pair = substitutions_.find(PairOf(from, to));
    return pair == substitutions_.end() ? 1.0 : pair->second;
  }
  double Noise(char16_t unit) const { return noise_.Get(unit); }

  const Table table;
  const double threshold;

 private:
  // Letters with one cost; all others cost 1.0.
  class PricedChars {
   public:
    PricedChars(double threshold, const std::vector<CharsRule>& rules) {
      for (char16_t unit : CharsAt(threshold, rules, &cost_)) chars_.set(unit);
    }
    double Get(char16_t unit) const { return chars_[unit] ? cost_ : 1.0; }

   private:
    std::bitset<0x10000> chars_;
    double cost_ = 1.0;
  };

  static uint32_t PairOf(char16_t a, char16_t b) { return uint32_t{a} << 16 | b; }

  std::unordered_map<uint32_t, double> substitutions_;  // by PairOf
  const PricedChars noise_;
};

// ---- What strategies share ---------------------------------------------------------------------

bool IsSame(const Table& a, const Table& b) { return a == b || (a && b && *a == *b); }

// SpellingRules or a CostModel: those that somebody in the process holds already, else new ones.
template <class Rules>
std::shared_ptr<const Rules> Share(const Table& table, double threshold) {
  static std::mutex lock;
  static std::vector<std::weak_ptr<const Rules>> all;
  std::lock_guard guard(lock);
  std::erase_if(all, [](const auto& each) { return each.expired(); });
  for (const auto& each : all) {
    std::shared_ptr<const Rules> known = each.lock();
    if (known && known->threshold == threshold && IsSame(known->table, table)) return known;
  }
  auto made = std::make_shared<const Rules>(table, threshold);
  all.push_back(made);
  return made;
}

// ---- The strategy ------------------------------------------------------------------------------

bool Contains(const String& ascending, char16_t unit) {
  return std::binary_search(ascending.begin(), ascending.end(), unit);
}

class SoundexLikeStrategy final : public ComObject<ISearchStrategy> {
 public:
  SoundexLikeStrategy(ICharacterEquivalencyTable* spelling, ICharacterEquivalencyTable* scoring)
      : first_rules_(Share<SpellingRules>(ReadTable(spelling), 0.0)), rules_(first_rules_) {
    if (scoring) costs_ = first_costs_ = Share<CostModel>(ReadTable(scoring), 0.0);
  }

  HRESULT GetCharAlternatives(const char16_t* text, int32_t length, int32_t position,
                              CharAlternatives* out) override {
    if (!out) return E_POINTER;
    if (!text || position < 0 || position >= length) return E_FAIL;
    return Guard([&] { FindAlternatives(text, length, position, out); });
  }
  HRESULT GetErrorsByLength(std::vector<uint32_t>* out) override {
    if (!out) return E_POINTER;
    return Guard([&] { *out = rules_->params.errors_by_length; });
  }
  HRESULT GetEndChars(BSTR* out) override { return HandOut(rules_->params.end_chars, out); }

  HRESULT GetSubstitutionCost(char16_t from, char16_t to, double* out) override {
    return HandOut(costs_ ? costs_->Substitution(from, to) : 1.0, out);
  }
  HRESULT GetNoiseCost(char16_t dropped, double* out) override {
    return HandOut(costs_ ? costs_->Noise(dropped) : 1.0, out);
  }
  HRESULT SetThreshold(double threshold, bool* changed) override {
    const bool is_new = threshold != rules_->threshold;
    if (changed) *changed = is_new;
    if (!is_new) return S_OK;
    return Guard([&] {
      auto rules = Share<SpellingRules>(rules_->table, threshold);
      if (costs_) costs_ = Share<CostModel>(costs_->table, threshold);
      rules_ = std::move(rules);
    });
  }

 private:
  void FindAlternatives(const char16_t* text, int32_t length, int32_t position,
                        CharAlternatives* out) {
    const StrategyParams& params = rules_->params;
    const int32_t exact_prefix = rules_->exact_prefix;
    const char16_t unit = text[position];
    const char16_t before = position > 0 ? text[position - 1] : u' ';
    const char16_t after = position + 1 < length ? text[position + 1] : 0;
    out->fuzzyPosition = position >= exact_prefix && before != u' ';
    out->mayDrop = false;
    if (rules_->words) {
      rules_->words->Find(text, length, position, &out->substitutions);
    } else {
      out->substitutions.clear();
    }

    const auto rule = params.chars.find(unit);
    if (position < exact_prefix || rule == params.chars.end()) {
      out->chars.clear();
      Accept(ToUpper(unit), &out->chars);
      Accept(ToLower(unit), &out->chars);
    } else {
      out->chars = rule->second.substitutes;
      out->mayDrop = rule->second.noise;
    }
    if (position <= exact_prefix) return;

    if (before == u' ') out->mayDrop = false;
    if ((after == 0 || after == u' ') && Contains(params.end_chars, unit)) out->mayDrop = true;
    if (Contains(params.double_chars, before)) {
      Accept(ToUpper(before), &out->chars);
      Accept(before, &out->chars);
      if (ToUpper(before) == ToUpper(unit)) out->mayDrop = true;
    }
    if (Contains(params.double_chars, after)) {
      Accept(ToUpper(after), &out->chars);
      Accept(ToLower(after), &out->chars);
    }
  }

  // Rules and costs at threshold 0 are held for the next strategy of these tables: it starts there.
  std::shared_ptr<const SpellingRules> first_rules_, rules_;
  std::shared_ptr<const CostModel> first_costs_, costs_;  // null: every step costs 1.0
};

}  // namespace

HRESULT CreateSoundexLikeStrategy(ICharacterEquivalencyTable* spelling,
                                  ICharacterEquivalencyTable* scoring, ISearchStrategy** out) {
  return GuardOut(out, [&] { *out = MakeObject<SoundexLikeStrategy>(spelling, scoring).Detach(); });
}

}  // namespace Vrel
