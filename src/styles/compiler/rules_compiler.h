// Compiles the definition of a locator into its rules: a small file of numbers and texts, without
// the names of its elements, for programs that read the grammar but no XML.
//
//   RulesCompiler compiler(document);                 // white space in it has to be kept
//   if (compiler.HasLocator()) bytes = compiler.Compile();
//
// The file:
//
//   offset 0    "QRXF"   u32 version, 1   u16 sections, 13
//   offset 10   for each section, by its number:
//               u8 number, u64 offset in the file;
//               all bits of the offset are set for one that is not there
//   offset 127  the sections in this order:
//
//    2 inputs                      3 outputs and the stored fields    1 properties
//    7 character tables            4 alias lists                      5 definitions of the grammar
//    6 formats                     8 fixed definitions                9 patterns
//   10 ordinals                   11 style type                      12 style priority
//   13 how the definitions are searched, in step with 5
//
// A record is its fields without gaps. A text is u16 bytes and its UTF-8; a list is u16 items and
// the items. A reference to an element is its u16 place in its list, from 1 on; 0 is none. Stored
// fields count from 0.
//
// The order of a list is that of the document, so one definition always gives the same bytes.
#ifndef STYLES_COMPILER_RULES_COMPILER_H_
#define STYLES_COMPILER_RULES_COMPILER_H_

#include <string>
#include <unordered_map>
#include <utility>

#include "styles/compiler/definition_element.h"
#include "styles/compiler/rules_bytes.h"

namespace Vrel {

// Values by name, in the order in which the names first came. A later value takes the place of an
// earlier one.
template <class T>
class LatestByName {
 public:
  T& operator[](const String& name) {
    const auto [at, is_new] = places_.try_emplace(name, items_.size());
    if (is_new) items_.emplace_back(name, T());
    return items_[at->second].second;
  }
  const std::vector<std::pair<String, T>>& items() const { return items_; }

 private:
  std::vector<std::pair<String, T>> items_;
  std::unordered_map<String, size_t> places_;
};

// Finds the places of the elements of one list by name. An element without a name is found by its
// kind, and only from an element with the same `preceding`.
class ElementPlaces {
 public:
  explicit ElementPlaces(const Elements& list);
  // 0: none.
  size_t Find(const String& text, const Element* from) const;
  size_t FindUnnamed(const Element* element) const;

 private:
  std::unordered_map<String, size_t> named_, unnamed_;
};

class StoredFields {
 public:
  void Add(const String& name);
  // Letter case aside when no name is exactly this one.
  std::optional<size_t> Find(const String& name) const;
  std::optional<size_t> FindExactly(const String& name) const;
  const String& operator[](size_t place) const { return names_[place]; }

 private:
  StringArray names_;
  std::unordered_map<String, size_t> exact_, folded_;
};

class RulesCompiler {
 public:
  explicit RulesCompiler(IXMLDOMNode* document);  // throws a StatusError
  bool HasLocator() const { return locator_ != nullptr; }
  // Throws a StatusError for a definition that has no rules, or more than the file can hold.
  std::string Compile();

 private:
  // ---- Inputs and outputs (rules_outputs.cpp) --------------------------------------------------
  void WriteInputs(RulesBytes* out) const;
  void WriteOutputs(RulesBytes* out);
  // The first serves locators with mapping schemas: it reads the schema of the data, then its
  // bases.
  void WriteSchemaOutputs(RulesBytes* out);
  void WritePlainOutputs(RulesBytes* out) const;
  void WriteOutputsOf(RulesBytes* out, const Elements& chain) const;
  void WriteStoredFields(RulesBytes* out, const Elements& chain, const StringArray& queried);
  void WriteVirtualizedFields(RulesBytes* out, const Elements& chain) const;
  void WriteOutputList(RulesBytes* out, const Elements& outputs) const;
  void WriteOutput(RulesBytes* out, const Element* output) const;
  void WriteDictionaries(RulesBytes* out, const Elements& chain) const;
  void WriteRelationships(RulesBytes* out, const Elements& relationships) const;
  void WriteRanking(RulesBytes* out, const Element* ranking) const;
  void WriteReverseMethods(RulesBytes* out, const Elements& chain) const;
  void WriteField(RulesBytes* out, const Element* element) const;  // the field in its `ref`

  // ---- Values and formats (rules_values.cpp) ---------------------------------------------------
  void WriteValue(RulesBytes* out, const Element* value) const;
  void WriteMethod(RulesBytes* out, const Element* method) const;
  void WriteMethodName(RulesBytes* out, const Element* method) const;
  void WriteProperties(RulesBytes* out, const Element* element) const;
  void WriteFormats(RulesBytes* out) const;
  void WriteFormatPlace(RulesBytes* out, const Element* format) const;

  // ---- The grammar (rules_grammar.cpp) ---------------------------------------------------------
  void WriteCharacterTables(RulesBytes* out) const;
  void WriteAliasLists(RulesBytes* out) const;
  // The structure, and how it is searched.
  void WriteDefinitions(RulesBytes* out, RulesBytes* search) const;
  void WriteAlternative(RulesBytes* out, RulesBytes* search, const Element* alternative) const;
  void WriteAlternativeSearch(RulesBytes* search, const Element* alternative) const;
  void WritePiece(RulesBytes* out, const Element* piece) const;
  void WriteResult(RulesBytes* out, const Element* result) const;
  size_t FindPiece(const Element* piece) const;
  void PutSearchAttributes(FlaggedRecord* record, const Element* element) const;
  void WriteFixedDefinitions(RulesBytes* out) const;
  void WritePatterns(RulesBytes* out) const;
  void WriteOrdinals(RulesBytes* out) const;

  const DefinitionTree tree_;
  const Element* const locator_;
  const Element* const grammar_;
  Elements fixed_definitions_;  // of kFixedGrammarSections
  const Elements character_tables_, inputs_, definitions_, alias_lists_, formats_;
  const ElementPlaces table_places_, input_places_, definition_places_, alias_places_,
      format_places_;
  std::unordered_map<String, String> methods_;  // the built-in method behind each plug-in
  StoredFields fields_;
};

// Sections with a meaning of their own, by the number that the file gives them, from 1 on.
inline constexpr std::u16string_view kFixedGrammarSections[] = {
    u"Street mapping", u"Street prefixes", u"State names", u"Country names", u"City aliases"};

// The elements that are values.
inline constexpr std::initializer_list<std::u16string_view> kValues = {
    u"value", u"field_value", u"method", u"input_value", u"component_value", u"search_value"};

uint8_t FieldTypeCode(std::u16string_view type);
inline constexpr uint8_t kGeometryCode = 7;

}  // namespace Vrel

#endif  // STYLES_COMPILER_RULES_COMPILER_H_
