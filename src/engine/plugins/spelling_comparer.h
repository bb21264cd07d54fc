// How alike two spellings are, from 0 to 1.
//
//   SpellingComparer comparer;
//   comparer.Configure(table, 80, false);                // a character table of the definition
//   comparer.Compare(u"HILL", u"HIL", {});               // 0.9
//
// The texts are compared by weighted edit distance: the least cost at which letters are put in,
// left out and exchanged until one text is the other, as a share of one letter more than the longer
// text has. The character table makes changes cheaper:
//
//   transitions    letters that stand for each other (V and W), and texts that do (PH and F)
//   noise_chars    letters that may be missing
//   double_chars   letters that may be written twice or once
//
// Where texts may stand for each other, the first text is tried with each replacement, one after
// the other from left to right, and the best result counts.
//
// The caller upper-cases both texts. Letters are UTF-16 units.
#ifndef ENGINE_PLUGINS_SPELLING_COMPARER_H_
#define ENGINE_PLUGINS_SPELLING_COMPARER_H_

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "interfaces/engine/definition/character_equivalency_table.h"
#include "platform/core/text.h"

namespace Vrel {

class SpellingComparer {
 public:
  // Longer texts are compared by their beginnings: the work grows with the product of the lengths.
  static constexpr size_t kLongestText = 2000;

  SpellingComparer() { Clear(false); }

  // Takes the rules of the table whose `spell` is at least `sensitivity`. Without a table blanks
  // cost nothing. With `try_integers` two whole numbers are alike when they are equal, else not at
  // all. Throws a StatusError; the rules are then incomplete.
  void Configure(ICharacterEquivalencyTable* table, double sensitivity, bool try_integers);

  // One byte for each letter of the first text: where it is not 0, no text is replaced.
  using Mask = std::span<const uint8_t>;
  double Compare(std::u16string_view first, std::u16string_view second, Mask mask);
  // To be called before the comparisons of one request: bounds the replacements tried in all.
  void BeginRequest() { cells_left_ = kMostCells; }

 private:
  static constexpr int kWholeCost = 100;  // of one letter
  static constexpr int kMostVariants = 1000;
  static constexpr int64_t kMostCells = 10'000'000;

  // What the table says of a letter.
  struct LetterRule {
    uint32_t row = 0;                // in the costs of exchanging letters; 0: none of its own
    int32_t edit_cost = kWholeCost;  // of putting it in or leaving it out
    bool may_double = false;
  };
  // A letter of a text that is being compared.
  struct Letter {
    char16_t unit;
    uint32_t row;
    int32_t edit_cost;
    int32_t double_cost;  // the same beside an equal letter of the other text
  };
  struct Replacement {
    String from;
    StringArray to;
    double cost = 0;
  };
  struct LetterTransition {
    char16_t from;
    String to;
    double cost;
  };
  struct CheapLetters {
    String letters;
    double cost = 0;
  };

  void Clear(bool try_integers);
  void ReadTransitions(ICharacterEquivalencyTable* table, double sensitivity);
  void AddTransition(const String& from, const String& to, double cost);
  void BuildCosts(const CheapLetters& noise, const CheapLetters& doubles);
  LetterRule& RuleOf(char16_t unit);

  // Fills in what the table says of each letter.
  void ReadLetters(std::u16string_view text, std::vector<Letter>* out) const;
  double EditSimilarity(std::u16string_view text);
  double ReplaceAndCompare(const String& text, size_t start);

  // Set by Configure.
  bool is_configured_ = false;
  ComPtr<ICharacterEquivalencyTable> table_;
  double sensitivity_ = 0;
  bool try_integers_ = false;
  std::vector<LetterTransition> letter_transitions_;
  std::vector<Replacement> replacements_;

  // Rules of letters, found in two steps: few of the 256 blocks of letters have any.
  std::array<uint16_t, 256> blocks_;
  std::vector<std::array<uint32_t, 256>> rule_numbers_;
  std::vector<LetterRule> rules_;
  size_t row_length_ = 1;
  std::vector<uint8_t> exchange_costs_;  // row_length_ rows; row and column 0 cost the default
  int32_t default_cost_ = kWholeCost;
  int32_t double_cost_ = 0;

  // The state of the current comparison.
  std::vector<Letter> first_, second_;
  std::vector<int32_t> distances_;                     // one row of the edit distance
  std::vector<const Replacement*> replacements_here_;  // whose text occurs in the first one
  size_t length_ = 0;                                  // of the first text as it was given
  Mask mask_;
  int variants_left_ = 0;
  int64_t cells_left_ = kMostCells;
};

}  // namespace Vrel

#endif  // ENGINE_PLUGINS_SPELLING_COMPARER_H_
