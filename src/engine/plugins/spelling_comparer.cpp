/*
 * Scores two spellings by weighted edit distance, with costs taken from a character table.
 * Configure reads the table's lists and transitions and turns them into whole-number costs that
 * can be looked up by letter. Compare then settles equal texts and whole numbers at once, reads
 * the second text a single time, and measures the first text and its variants with replaced parts
 * against it. The buffers of a comparison are members that are reused, so one comparer must not
 * run two comparisons at the same time. Configure comes before Compare, and BeginRequest renews
 * the budget that the comparisons of a request share.
 */
#include "engine/plugins/spelling_comparer.h"

#include <algorithm>
#include <cmath>

#include "interfaces/engine/definition/character_equivalency_table.h"
#include "module/core/basic_enumerator.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"

namespace Vrel {

// ---- The character table -----------------------------------------------------------------------

namespace {

template <class Item>
double SpellOf(const Item& item) {
  double spell = 0;
  Check(item->GetSpell(&spell));
  return spell;
}

template <class Item>
double CostOf(const Item& item) {
  double cost = 0;
  Check(item->GetCost(&cost));
  return cost;
}

String Upper(std::u16string_view text) {
  String upper(text);
  MakeUpper(&upper);
  return upper;
}

// The letters of all lists that count at this sensitivity, and the cost of the most tolerant one.
// Blanks at no cost when there is none.
template <class CheapLetters>
CheapLetters ReadCheapLetters(ICharacterEquivalencyTable* table,
                              HRESULT (ICharacterEquivalencyTable::*get)(ICharsList**),
                              double sensitivity) {
  constexpr double kAboveAll = 101;
  double lowest = kAboveAll;
  CheapLetters read;
  for (const ComPtr<ICharsItem>& item : ItemsOf(table, get)) {
    const double spell = SpellOf(item);
    // Written as a negation so that a spell that is NaN is left out, too.
    if (!(spell >= sensitivity)) continue;
    BString letters;
    bool case_sensitive = false;
    Check(item->GetList(letters.Out()));
    item->GetCaseSensitive(&case_sensitive);
    if (case_sensitive) {
      read.letters += letters.View();
    } else {
      String lower = letters.Str();
      MakeLower(&lower);
      read.letters += Upper(letters) + lower;
    }
    // The letters of all lists add up, but the cost comes from the list with the lowest spell that
    // counts. Lists with spell 90 at cost 0.2 and spell 80 at cost 0.5 give 0.5 at sensitivity 75,
    // and 0.2 at sensitivity 85. Between equal spells the first list wins.
    if (spell < lowest) {
      lowest = spell;
      read.cost = CostOf(item);
    }
  }
  return lowest < kAboveAll ? read : CheapLetters{u" ", 0};
}

}  // namespace

// Block 0 and rule 0 stay as defaults for letters without rules. Since all of blocks_ points to
// block 0, whose entries are all 0, ReadLetters can look up any letter without a check.
void SpellingComparer::Clear(bool try_integers) {
  try_integers_ = try_integers;
  letter_transitions_.clear();
  replacements_.clear();
  blocks_.fill(0);
  rule_numbers_.assign(1, {});
  rules_.assign(1, {});
}

void SpellingComparer::Configure(ICharacterEquivalencyTable* table, double sensitivity,
                                 bool try_integers) {
  // Methods are configured again whenever any property of their locator changes.
  if (is_configured_ && table == table_.Get() && sensitivity == sensitivity_ &&
      try_integers == try_integers_) {
    return;
  }
  // Stays false until the end, so that after an exception the next call reads the table again,
  // even with the same arguments.
  is_configured_ = false;
  Clear(try_integers);
  CheapLetters noise{u" ", 0}, doubles;
  if (table) {
    noise = ReadCheapLetters<CheapLetters>(table, &ICharacterEquivalencyTable::GetNoiseChars,
                                           sensitivity);
    doubles = ReadCheapLetters<CheapLetters>(table, &ICharacterEquivalencyTable::GetDoubleChars,
                                             sensitivity);
    ReadTransitions(table, sensitivity);
  }
  // Needs all transitions at once, because the dearest of them sets the scale for the other costs.
  // They can be dropped only after this.
  BuildCosts(noise, doubles);
  std::vector<LetterTransition>().swap(letter_transitions_);  // frees the memory
  table_ = ComPtr<ICharacterEquivalencyTable>(table);
  sensitivity_ = sensitivity;
  is_configured_ = true;
}

void SpellingComparer::ReadTransitions(ICharacterEquivalencyTable* table, double sensitivity) {
  for (const auto& item : ItemsOf(table, &ICharacterEquivalencyTable::GetTransitions)) {
    if (!(SpellOf(item) >= sensitivity)) continue;
    BString from_text, to_text;
    int32_t type = 0;
    bool both_ways = false;
    Check(item->GetFrom(from_text.Out()));
    Check(item->GetTo(to_text.Out()));
    Check(item->GetType(&type));
    Check(item->GetBidirectional(&both_ways));
    const String from = Upper(from_text), to = Upper(to_text);
    const double cost = CostOf(item);
    if (type == ITransitionItem::kSimple) {
      AddTransition(from, to, cost);
      if (both_ways) AddTransition(to, from, cost);
    } else if (type == ITransitionItem::kGroup) {
      for (char16_t letter : from) letter_transitions_.push_back({letter, to, cost});
    }
  }
}

void SpellingComparer::AddTransition(const String& from, const String& to, double cost) {
  if (from.empty()) return;  // an empty text would be found everywhere
  // Single letters go into the table of exchange costs, which holds for both directions. Longer or
  // empty texts cannot be met letter by letter and are tried as replacements of the first text.
  if (from.size() == 1 && to.size() == 1) {
    letter_transitions_.push_back({from[0], to, cost});
    return;
  }
  // Targets with the same source and cost share one entry, so the source is searched for once. An
  // empty target is kept and means that the source may be dropped.
  auto known =
      std::find_if(replacements_.begin(), replacements_.end(),
                   [&](const Replacement& each) { return each.from == from && each.cost == cost; });
  if (known == replacements_.end()) known = replacements_.insert(known, {from, {}, cost});
  known->to.push_back(to);
}

// Makes the block and the rule on first use. The reference is good only until the next call, which
// may move rules_.
SpellingComparer::LetterRule& SpellingComparer::RuleOf(char16_t unit) {
  uint16_t& block = blocks_[unit / 256];
  if (block == 0) {
    block = static_cast<uint16_t>(rule_numbers_.size());
    rule_numbers_.emplace_back();
  }
  uint32_t& number = rule_numbers_[block][unit % 256];
  if (number == 0) {
    number = static_cast<uint32_t>(rules_.size());
    rules_.emplace_back();
  }
  return rules_[number];
}

// Costs become whole numbers, of which the dearest change of a letter is kWholeCost.
void SpellingComparer::BuildCosts(const CheapLetters& noise, const CheapLetters& doubles) {
  // At least 1, so cheap tables do not make ordinary changes dearer. With a dearest cost of 2, a
  // cost of 1 becomes 50 and 0.5 becomes 25.
  double dearest = std::max(1.0, noise.cost);
  for (const LetterTransition& each : letter_transitions_) dearest = std::max(dearest, each.cost);
  const auto scaled = [&](double cost) {
    constexpr double kMost = 1e6;
    const double share = std::floor(cost * kWholeCost / dearest);
    // Negative and NaN costs end as 0. The upper bound matters for double letters, whose cost has
    // no part in the scale and may exceed 100.
    return share > 0 ? static_cast<int32_t>(std::min(share, kMost)) : 0;
  };
  default_cost_ = scaled(1.0);
  double_cost_ = scaled(doubles.cost);
  for (char16_t letter : noise.letters) RuleOf(letter).edit_cost = scaled(noise.cost);
  for (char16_t letter : doubles.letters) RuleOf(letter).may_double = true;

  // Row 0 is shared by all letters without transitions, so own rows start at 1. All rows are
  // handed out before the table is sized.
  uint32_t rows = 1;
  const auto row_of = [&](char16_t letter) {
    uint32_t& row = RuleOf(letter).row;
    if (row == 0) row = rows++;
    return row;
  };
  for (const LetterTransition& each : letter_transitions_) {
    row_of(each.from);
    for (char16_t letter : each.to) row_of(letter);
  }
  row_length_ = rows;
  exchange_costs_.assign(row_length_ * row_length_, static_cast<uint8_t>(default_cost_));
  for (const LetterTransition& each : letter_transitions_) {
    const size_t from = row_of(each.from);
    for (char16_t letter : each.to) {
      const size_t to = row_of(letter);
      // Fits a byte, as no transition costs more than the dearest, which is 100. With V in row 1,
      // W in row 2 and 3 rows, cells 5 and 7 are set; a later transition of the same pair replaces
      // an earlier one.
      const auto cost = static_cast<uint8_t>(from == to ? 0 : scaled(each.cost));
      exchange_costs_[from * row_length_ + to] = exchange_costs_[to * row_length_ + from] = cost;
    }
  }
}

// ---- Comparing ---------------------------------------------------------------------------------

namespace {

// The digits of a text that is one whole number, without leading zeros, behind a "-" when it is
// below 0. Empty for any other text.
struct WholeNumber {
  // Compares digits as text, so no length overflows. "007" equals "+7", "-0" equals "0", and a
  // lone "-" is no number. `digits` points into the given text, which must outlive this object.
  explicit WholeNumber(std::u16string_view text) {
    text = Trim(text);
    const bool signed_number = !text.empty() && (text[0] == u'-' || text[0] == u'+');
    const bool minus = signed_number && text[0] == u'-';
    if (signed_number) text.remove_prefix(1);
    is_number = !text.empty() && std::all_of(text.begin(), text.end(), IsDigit);
    if (!is_number) return;
    digits = TrimLeft(text, u"0");
    is_negative = minus && !digits.empty();
  }
  bool operator==(const WholeNumber&) const = default;

  bool is_number = false;
  bool is_negative = false;
  std::u16string_view digits;
};

}  // namespace

double SpellingComparer::Compare(std::u16string_view first, std::u16string_view second, Mask mask) {
  first = first.substr(0, kLongestText);
  second = second.substr(0, kLongestText);
  if (first == second) return 1.0;
  if (try_integers_) {
    const WholeNumber a(first), b(second);
    if (a.is_number && b.is_number) return a == b ? 1.0 : 0.0;
  }
  ReadLetters(second, &second_);
  replacements_here_.clear();
  // Replacing only looks at the part that is still untouched, so a source that does not occur here
  // cannot turn up later.
  for (const Replacement& each : replacements_) {
    if (first.find(each.from) != first.npos) replacements_here_.push_back(&each);
  }
  if (replacements_here_.empty()) return EditSimilarity(first);
  mask_ = mask;
  length_ = first.size();
  variants_left_ = kMostVariants;
  return ReplaceAndCompare(String(first), 0);
}

// Replaces texts only from `start` on, where `text` is still as it was given.
double SpellingComparer::ReplaceAndCompare(const String& text, size_t start) {
  double best = EditSimilarity(text);
  for (const Replacement* replacement : replacements_here_) {
    if (best == 1.0) return best;
    const String& from = replacement->from;
    const size_t found = text.find(from, start);
    if (found == text.npos) continue;
    // Counted from the end, as the rest behind `start` has not changed. PHILIPH with F for the
    // first PH is FILIPH; the next PH is found at 4 and was at 7 - (6 - 4) = 5.
    const size_t place = length_ - (text.size() - found);  // in the text as it was given
    if (place < mask_.size() && mask_[place] != 0) continue;
    for (const String& to : replacement->to) {
      // The first limit holds for one comparison, the second for the whole request. The unreplaced
      // text has been scored by then, so a spent budget still gives a result.
      if (variants_left_ <= 0 || cells_left_ <= 0) return best;
      --variants_left_;
      String variant = text;
      variant.replace(found, from.size(), to);
      const size_t longer = std::max({variant.size(), second_.size(), size_t{1}});
      // The cost is spread over the longer text: PHIL against FIL at cost 0.2 gives 1 - 0.2 / 3,
      // about 0.93. The minimum of 1 avoids a division by 0.
      const double similarity = ReplaceAndCompare(variant, found + to.size()) -
                                replacement->cost / static_cast<double>(longer);
      best = std::max(best, similarity);
      if (best == 1.0) return best;
    }
  }
  return best;
}

void SpellingComparer::ReadLetters(std::u16string_view text, std::vector<Letter>* out) const {
  out->resize(text.size());
  for (size_t i = 0; i < text.size(); ++i) {
    const char16_t unit = text[i];
    const LetterRule& rule = rules_[rule_numbers_[blocks_[unit / 256]][unit % 256]];
    // Doubled means that a neighbor in the same text is equal. Without a rule for the letter, such
    // a change costs half the default.
    const bool doubled =
        (i > 0 && text[i - 1] == unit) || (i + 1 < text.size() && text[i + 1] == unit);
    const int32_t double_cost = rule.may_double ? double_cost_ : default_cost_ / 2;
    (*out)[i] = {unit, rule.row, rule.edit_cost, doubled ? double_cost : rule.edit_cost};
  }
}

// Keeps a single row: before step i, row[j] is the least cost of turning the first i letters of
// the first text into the first j of second_, which must have been read already.
double SpellingComparer::EditSimilarity(std::u16string_view text) {
  ReadLetters(text, &first_);
  const size_t width = second_.size();
  if (first_.empty() && width == 0) return 1.0;
  cells_left_ -= static_cast<int64_t>(first_.size() * width);

  distances_.resize(width + 1);
  int32_t* const row = distances_.data();
  row[0] = 0;
  for (size_t j = 0; j < width; ++j) row[j + 1] = row[j] + second_[j].edit_cost;
  for (size_t i = 0; i < first_.size(); ++i) {
    const Letter x = first_[i];
    const uint8_t* const exchange_costs = &exchange_costs_[x.row * row_length_];
    // Has to be saved before row[0] changes, as the first exchange starts from the old value.
    int32_t diagonal = row[0];
    int32_t left = row[0] += x.edit_cost;
    for (size_t j = 0; j < width; ++j) {
      const Letter& y = second_[j];
      const bool same = x.unit == y.unit;
      const int32_t exchanged = diagonal + (same ? 0 : exchange_costs[y.row]);
      const int32_t left_out = row[j + 1] + (same ? x.double_cost : x.edit_cost);
      const int32_t put_in = left + (same ? y.double_cost : y.edit_cost);
      // The old value is the diagonal of the next column, so it is taken before the line below
      // overwrites it.
      diagonal = row[j + 1];
      left = row[j + 1] = std::min({exchanged, left_out, put_in});
    }
  }
  // The extra letter softens the score of short texts: A against B costs 100 of 200 and gives 0.5,
  // not 0.
  const size_t longer = std::max(first_.size(), width) + 1;
  return 1 - row[width] / static_cast<double>(kWholeCost * longer);
}

}  // namespace Vrel
