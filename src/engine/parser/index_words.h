// The words of a request that stand in the index.
//
//   IndexWords words;
//   words.Open({.index = index.Get(), .definition = definition, …}, *grammar);
//   words.Begin(grammar, {u"12 Main St"}, exact_only);                     // for each request
//   for (const IndexMatch& match : words.Find(item, separators, 0, 3)) …   // "Main", "Main St"
//
// With an alias list, each way to write the text is looked up: of "N Main St" also "North Main
// Street". What is found there counts for the words that stand in the text.
//
// Everything is looked up once in a request, however often the parse comes back to a place.
#ifndef ENGINE_PARSER_INDEX_WORDS_H_
#define ENGINE_PARSER_INDEX_WORDS_H_

#include <functional>
#include <map>
#include <optional>
#include <tuple>
#include <vector>

#include "engine/parser/match_results.h"
#include "engine/parser/spellings.h"
#include "interfaces/index/search/data_manager.h"
#include "interfaces/index/search/find_result.h"

namespace Vrel {

// For one parser: dictionaries and strategies serve one thread.
class IndexWords {
 public:
  struct Source {
    IDataManager* index = nullptr;
    IConfiguration* definition = nullptr;  // has the character tables that elements name
    // Of alias lists, by the numbers in Grammar::character_tables.
    std::span<LetterSpellings* const> spellings = {};
    StringArray unmapped = {};  // fields without a column: an empty text fits them
  };
  // Throws a StatusError. The grammar's elements must be bound to the fields of the index.
  void Open(const Source& source, const Grammar& grammar);
  void SetSensitivity(double sensitivity);  // to typing errors, from 0 to 100

  // The grammar and the texts must outlive the request. `exact_only` takes words as they are
  // written: no aliases, no standardized forms.
  void Begin(const Grammar* grammar, std::span<const std::u16string_view> inputs, bool exact_only);
  // The longest match first; valid until the next request. Throws a StatusError when the index
  // cannot be read.
  std::span<const IndexMatch> Find(const GrammarItem& item, uint16_t separator_set, uint32_t input,
                                   uint32_t text);
  // What Find gave: see ParseIndex::FindOthers.
  const DictionaryMatch* FindOthers(const Symbol& symbol, const DictionaryMatch* keys,
                                    const DictionaryMatch* known);
  // All keys of a field that fit(text) accepts, as a match; nothing when the field has no dictionary.
  std::optional<DictionaryMatch> FindKeys(
      int32_t field, const std::function<bool(std::u16string_view)>& fit) const;
  bool HasText(uint32_t field, uint32_t key) const;  // false for that of empty cells, and for none
  // A match as lines of a trace: what stands at `text`, how far it matches, and the keys.
  String Describe(const Symbol& symbol, const IndexMatch& match, std::u16string_view text) const;

 private:
  static constexpr uint32_t kMostVariants = 200;

  // What is asked: the answer at one place depends on nothing else.
  struct LookUp {
    int32_t field;
    uint16_t character_table;
    bool search_exact;
    uint32_t aliases;        // kNoIndex: none
    uint16_t separator_set;  // in which the aliases' words stand
    auto operator<=>(const LookUp&) const = default;
  };
  void NumberLookUps();
  PIMatchResult Match(const LookUp& look_up, std::u16string_view text);
  void AddMatches(const LookUp& look_up, std::u16string_view text, const uint8_t* exact_positions,
                  std::span<const SynonymMatcher::SegmentEnd> ends, PIMatchResult* result);

  std::vector<ComPtr<IDictionary>> dictionaries_;    // by field
  std::vector<ComPtr<ISearchStrategy>> strategies_;  // by character table; the first is for none
  ComPtr<ISearchStrategy> exact_;
  std::vector<LetterSpellings*> spellings_;
  SynonymMatcher matcher_;

  const Grammar* grammar_ = nullptr;
  struct Numbers {
    uint32_t first = 0;
    bool by_words = false;  // one for each set of separators
  };
  std::vector<Numbers> numbers_;  // of each item's look-ups
  std::vector<LookUp> look_ups_;  // by number

  std::vector<std::u16string_view> inputs_;
  // What was found, by the place in an input and the number of the look-up: nothing is looked up twice.
  std::map<std::pair<const char16_t*, uint32_t>, PIMatchResult> found_;
  std::vector<KnownMatches> matches_;  // of the request, by field
  bool exact_only_ = false;
};

}  // namespace Vrel

#endif  // ENGINE_PARSER_INDEX_WORDS_H_
