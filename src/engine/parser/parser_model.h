// What a parser and its clones share: the definition with its grammar, and the index.
//
//   ParserModel model;
//   model.Load(definition, index);
//   model.Open();
//   …
//   model.UpdateGrammar(&grammar, &version);               // before each request
//
// Members throw a StatusError.
#ifndef ENGINE_PARSER_PARSER_MODEL_H_
#define ENGINE_PARSER_PARSER_MODEL_H_

#include <atomic>
#include <mutex>
#include <optional>

#include "engine/definition/address_inputs.h"
#include "engine/parser/parse_trace.h"
#include "engine/plugins/street_ends.h"
#include "interfaces/engine/definition/configuration.h"
#include "interfaces/engine/definition/virtual_row.h"
#include "interfaces/index/search/coordref.h"
#include "interfaces/index/search/data_manager.h"
#include "platform/com/com_object.h"
#include "platform/data/fields.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

// A flag as definitions write it: "true", "false", or a number. Nothing for any other text.
std::optional<bool> ReadXmlBoolean(const String& text);

// The fields of reference data, as a grammar is bound to them.
struct GrammarFields {
  struct DictionaryField {
    String grammar_ref;
    int32_t field;  // of the virtual row, and of the index
    bool operator==(const DictionaryField&) const = default;
  };
  bool operator==(const GrammarFields&) const = default;

  StringArray symbols;                    // the name that each field has in the grammar
  std::vector<DictionaryField> searched;  // dictionaries whose words conditions are made of
  std::vector<DictionaryField> known;     // others: their words join those of an optimized symbol
};

struct ParserModel : GrammarFields {
  // The index may be null. The grammar is that of another parser when one has been made from the same document,
  // fields and settings.
  void Load(IConfiguration* source, IDataManager* data);
  // For texts that are no requests: their parses begin at a def of their own, and need no index.
  void Load(IConfiguration* source, IXMLDOMNode* own_def, const char16_t* own_name);
  // Reads from the index what requests and answers need, and the system of all places.
  void Open();
  // Done once, by the first parser that needs the index: it may take long.
  void CheckDictionaries() {
    if (!index || has_dictionaries_) return;
    Check(index->CheckDictionaries());
    has_dictionaries_ = true;
  }
  // Refuses a symbol that is compared with a field which records will not have.
  void CheckFields(std::span<const int32_t> stored) const;

  // Finds the newest grammar, with the words of the index; `*version` says which one the caller has. Takes a
  // lock only when there is another one.
  void UpdateGrammar(std::shared_ptr<const Grammar>* grammar, uint32_t* version);
  void Redefine(std::u16string_view symbol, const StringArray& words);
  // Where a parse finds the text of an input. The whole line is the first text.
  size_t NumberOfText(size_t input) const {
    return input == inputs.fields().size() ? 0 : 1 + input;
  }

  ComPtr<IConfiguration> definition;
  ComPtr<IDataManager> index;  // null without mapping schemas
  LE::AddressInputs inputs;
  std::vector<uint32_t> names;            // the fields of both in the index
  std::vector<uint32_t> names_of_places;  // those that tell places apart
  std::vector<uint32_t> regions;  // those that are not searched, but have an input: the state
  StringArray unmapped;           // fields without a column: an empty text fits them

  // How many of the best are looked for: two tell at least whether there is one best answer.
  size_t wanted_candidates() const { return std::max<uint64_t>(max_candidates, 2); }

  uint64_t max_perfect_candidates = 0;
  uint64_t max_candidates = 0;
  double search_timeout = std::numeric_limits<double>::max();
  bool report_component_scores = false;
  bool reads_input_components = true;
  bool folds_letters = false;                  // as the words of the index were folded
  ParseTrace::Kind trace = ParseTrace::kNone;  // the "debug" element of the definition

  KnownStreetEnds street_ends;
  ComPtr<ISpatialReference> result_reference;
  ComPtr<IFields> result_fields;

 private:
  friend class Parser;
  struct SharedGrammar;
  void Begin(IConfiguration* source);
  void ReadSettings(IPropertySet* properties, IXMLDOMNode* locator);
  std::shared_ptr<Grammar> ReadGrammar(IXMLDOMNode* own_def, const char16_t* own_name);
  void ReadFields();
  std::vector<DictionaryField> FindDictionaries(bool searchable) const;
  void BindSymbols(Grammar* grammar) const;
  // With the words that an index has for it; null for none.
  void FillGrammar(Grammar* grammar, IDataManager* words_of) const;
  void AddIndexWords();
  void FindNames();
  void CreateResultFields(ICoordref* reference);
  void HideConstantInputs();

  std::optional<StringArray> connectors_;  // between two streets; nothing without crossings

  std::atomic<bool> has_dictionaries_ = false;  // they were checked
  std::mutex lock_;
  std::atomic<uint32_t> version_ = 1;
  bool has_index_words_ = false;
  std::shared_ptr<const Grammar> grammar_;
};

}  // namespace Vrel

#endif  // ENGINE_PARSER_PARSER_MODEL_H_
