// The grammar of a locator definition: what addresses look like.
//
//   Grammar grammar;
//   grammar.LoadDefinitions(document);
//   uint32_t street = grammar.Find(u"Street", Symbol::kDefinition);
//
// A symbol is a text, a pattern, a field of the request, or a definition: alternatives, tried in
// order, each a row of elements that refer to further symbols. Everything stands in flat lists and
// refers to others by number, so a grammar can be copied, and a walk through it touches little
// memory.
//
//   symbols       "Road" ──────┐
//   alternatives  [begin, end) │ one after the other for each symbol
//   items         header  Dir  Name  Type  end  │  header  Name  end  │ …
//
// A grammar is filled by one thread. All parsers of a locator then read the same one.
#ifndef ENGINE_PARSER_GRAMMAR_H_
#define ENGINE_PARSER_GRAMMAR_H_

#include <cstdint>
#include <functional>
#include <limits>
#include <memory>
#include <tuple>
#include <unordered_map>
#include <vector>

#include "engine/parser/char_pattern.h"
#include "engine/parser/look_ahead.h"
#include "engine/parser/synonym_dict.h"
#include "engine/parser/terminal_dict.h"
#include "module/values/char_set.h"
#include "platform/xml/xml.h"

namespace Vrel {

struct IConfiguration;

inline constexpr uint32_t kNoIndex = ~uint32_t{0};

// What has to stand between two elements.
enum class Separators : uint8_t { kNone, kRequired, kOptional, kUnspecified };

// A best score at which something need not be tried any more; this one stands for the locator's
// minimum match score.
inline constexpr double kMinimumMatchScore = -1.0;

// One element of an alternative; also the header before the first and the end behind the last one.
struct GrammarItem {
  static constexpr int16_t kOwnAliases = -1;  // those of the symbol
  static constexpr int16_t kNoAliases = -2;

  uint32_t symbol = kNoIndex;  // none: a header or an end
  uint32_t alternative = 0;    // in which it stands
  Separators before = Separators::kUnspecified;
  Separators after = Separators::kUnspecified;
  bool search_exact = false;
  uint16_t separator_set = 0;   // in Grammar::separator_sets; 0: that of the element around it
  uint16_t search_context = 0;  // the named search that it feeds, in search_contexts; 0: none
  // Of another field: what this has in the records that are found is the condition. kNoIndex: none.
  uint32_t search_shared = kNoIndex;
  uint16_t character_table = 0;   // of its own look-ups, in character_tables; 0: none
  int16_t aliases = kOwnAliases;  // or a number in alias_lists
  double weight = 0.0;            // those of an alternative's references add up to 1
  double stan_weight = 0.0;
  // From this best score on no further match of the element is looked for.
  double search_fallback = std::numeric_limits<double>::max();

  // Whether both are the same piece of an address, however it is looked up.
  bool IsSamePiece(const GrammarItem& other) const {
    const auto piece = [](const GrammarItem& each) {
      return std::tie(each.symbol, each.before, each.after, each.separator_set, each.search_context,
                      each.weight);
    };
    return piece(*this) == piece(other);
  }
};

struct Alternative {
  uint32_t symbol = kNoIndex;
  uint32_t begin = 0;  // the first element; its header stands before it
  uint32_t end = 0;    // the end record, begin for an empty alternative
  bool enabled = true;
  bool requires_search_extent = false;
  bool is_fallback = false;   // tried only while no candidate reaches `fallback_score`
  bool is_final = false;      // a complete parse of it ends the search for others
  bool is_exclusive = false;  // where it has matched, those behind it are not tried
  double fallback_score = 0.0;
  uint32_t result = kNoIndex;  // in Grammar::results
  String selector;             // condition of `enabled`: a property, or "version=" and a version
};

struct Symbol {
  enum Kind : uint8_t { kTerminal, kDefinition, kField };

  Kind kind = kTerminal;
  bool is_value = false;      // all its phrases mean the same; the first one is the standard form
  bool is_optimized = false;  // matched by `words`, never through its alternatives
  bool is_indexed = false;    // matched by a dictionary of the index; the same
  bool is_empty = false;      // stands for no text at all; the same, unless it opens a search
  uint32_t begin = 0;         // alternatives [begin, end)
  uint32_t end = 0;
  int32_t row_field = -1;          // the field that its text is compared with
  int32_t dictionary_field = -1;   // the field in whose dictionary it is looked up
  int32_t input = -1;              // of a field: the input that it begins
  uint32_t alias_list = kNoIndex;  // in Grammar::alias_lists
  uint32_t words_of = kNoIndex;    // the symbol whose `words` standardize this one's text
  uint16_t character_table = 0;    // of `words`, in character_tables
  String text;                     // of a terminal, upper-cased
  std::shared_ptr<const CharPattern> pattern;  // of a terminal in back quotes
  std::shared_ptr<const TerminalDict> words;   // filled before the first parse
  String name;
  String display_name;  // the symbol that it is matched as, else its own name
  String standard;      // of a value: its first phrase, known when the dictionaries are filled
};

// What an alternative gives when it is complete: a "result" element.
struct ResultElement {
  ComPtr<IXMLDOMNode> element;
  bool multiline = false;
  ComPtr<IXMLDOMNode> value = {};  // the element that says what it gives; null for nothing
  String search = {};              // whose candidates are the value; empty for another value
};

// An alternative that only some records of reference data may use; read when they are standardized.
struct StandardizationSelector {
  ComPtr<IXMLDOMNode> element;
  uint32_t alternative = 0;
};

class Grammar {
 public:
  Grammar();

  // ---- Loading: throws a StatusError, and the log names the element that is wrong ---------------

  // All "grammar/section/def" elements of a definition.
  void LoadDefinitions(IXMLDOMNode* document);
  // All "grammar/multiline_grammar/multiline_def" elements: they may refer to fields, and a request
  // of several fields starts at the first one.
  void LoadMultilineDefinitions(IXMLDOMNode* document);
  // One def, under another name when one is given.
  void LoadDef(IXMLDOMNode* def, const char16_t* name = nullptr);
  // The "grammar/section/alias_list" elements that some def refers to. The configuration must have
  // their character tables.
  void LoadAliasLists(IConfiguration* configuration, IXMLDOMNode* document);
  // One alias list, even if no def refers to it, with those that it refers to.
  void LoadAliasList(IConfiguration* configuration, IXMLDOMNode* document, const String& name,
                     SynonymDict* list);
  // One more def, or another content for one: a single word for each alternative.
  void Define(std::u16string_view name, const StringArray& words);

  static constexpr uint32_t kStartWrapper = 0;  // "$TEXT", around the symbol where a parse starts
  static constexpr uint32_t kEndSymbol = 1;     // matches the end of the text only

  // The first symbol of that kind and exact name; kNoIndex when there is none.
  uint32_t Find(std::u16string_view name, Symbol::Kind kind) const;
  uint32_t FindOrAdd(std::u16string_view name, Symbol::Kind kind);
  // Where a parse from this symbol begins: the first element of an alternative made of the symbol
  // and the end of the text.
  uint32_t AddStart(uint32_t symbol);

  // ---- The dictionaries of optimized symbols ---------------------------------------------------

  // Fills them in the order of the symbols. `add_keys` adds the words that an index knows for a
  // symbol; false: the symbol matches nothing. So does one whose phrases are too many or too long, or
  // hold a pattern; the log names it.
  void FillDictionaries(const std::function<bool(const Symbol&, TerminalDict*)>& add_keys);
  const TerminalDict* WordsOf(const Symbol& symbol) const {
    return symbol.words_of == kNoIndex ? nullptr : symbols[symbol.words_of].words.get();
  }
  // The alias list by which an element is looked up and compared: a number in alias_lists, or kNoIndex.
  uint32_t AliasesOf(const GrammarItem& item) const {
    if (item.aliases == GrammarItem::kOwnAliases) return symbols[item.symbol].alias_list;
    return item.aliases == GrammarItem::kNoAliases ? kNoIndex : static_cast<uint32_t>(item.aliases);
  }

  // Calls add(phrase, value) for every phrase that the symbol derives, the last element changing
  // fastest; `value` is the first value symbol on the way, or kNoIndex. False, after some phrases,
  // at a pattern, at a symbol that derives itself, when there are more than a million, and when it
  // would take more than half of the work that is left for all symbols.
  bool ForEachPhrase(uint32_t symbol, const std::function<void(const String&, uint32_t)>& add,
                     uint64_t* work_left = nullptr) const;

  // ---- Content ---------------------------------------------------------------------------------

  std::vector<Symbol> symbols;
  std::vector<Alternative> alternatives;
  std::vector<GrammarItem> items;
  std::vector<CCharSet> separator_sets;  // 0 is empty: white space only
  StringArray search_contexts;           // 0 is none
  StringArray character_tables;          // 0 is none
  std::vector<std::shared_ptr<SynonymDict>> alias_lists;
  std::vector<ResultElement> results;
  std::vector<StandardizationSelector> selectors;
  LookAhead look_ahead;                 // built with the dictionaries
  uint32_t multiline_start = kNoIndex;  // the symbol of a request of several fields
  uint32_t line_start = kNoIndex;       // where a parse of one line begins, in `items`
  uint32_t record_start = kNoIndex;     // of several fields

 private:
  void FindEmptySymbols();

  class Reader;
  class AliasReader;

  uint32_t AddSymbol(std::u16string_view name, Symbol::Kind kind);
  uint32_t AddAlternative(uint32_t symbol, Alternative alternative,
                          std::vector<GrammarItem> elements);
  uint32_t FindOrAddAliasList(const String& name);

  std::unordered_map<String, uint32_t> by_name_[3];  // of each kind
  StringArray separators_;                           // the texts of separator_sets
  size_t pattern_count_ = 0;
};

}  // namespace Vrel

#endif  // ENGINE_PARSER_GRAMMAR_H_
