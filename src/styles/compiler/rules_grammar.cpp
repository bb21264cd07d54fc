// The grammar: its character tables, alias lists, definitions and fixed sections.
//
//   definition   u8 flags, text name, what the flags announce, list of alternatives
//   alternative  u16 flags, what they announce, and unless it only names another definition a list
//                of pieces
//   piece        u16 flags, u16 input or definition, what the flags announce; or 1024 and a text
#include <algorithm>
#include <map>

#include "styles/compiler/rules_compiler.h"

namespace Vrel {

namespace {

constexpr uint16_t kPlainText = 1024;
constexpr std::u16string_view kPatternSections[] = {u"Postal code formats", u"Street splitters"};

// Which of the names the section of an element has, from 1 on; 0 for another one.
template <size_t N>
uint16_t SectionKind(const Element* element, const std::u16string_view (&names)[N]) {
  const auto found = std::ranges::find(names, Attribute(element->parent, u"desc"));
  return found == std::end(names) ? 0 : static_cast<uint16_t>(found - names + 1);
}

uint16_t SeparatorMode(const Element* element, const char16_t* name) {
  static constexpr std::u16string_view kModes[] = {u"required", u"optional", u"none"};
  const String text = Attribute(element, name);
  for (uint16_t i = 0; i < std::size(kModes); ++i) {
    if (IsWord(text, kModes[i])) return i + 1;
  }
  return 0;
}

bool IsInputPiece(const Element* piece) { return piece->name == u"field_ref"; }

// What alternatives and pieces begin with. `place`: of what they refer to.
void PutReference(FlaggedRecord* record, const Element* element, size_t place) {
  record->Place(0, place);
  record->Bits(1, SeparatorMode(element, u"pre_separator"));
  record->Bits(3, SeparatorMode(element, u"post_separator"));
  record->Text(5, Attribute(element, u"separator_list"));
  record->Text(6, Attribute(element, u"search_context"));
  record->Number(7, NumberAttribute(element, u"weight"));
}

//   list of: text characters, f32 cost, f32 spell, u8 whether letter case counts
void WriteCharacterLists(RulesBytes* out, const Elements& lists) {
  out->Count(lists.size());
  for (const Element* list : lists) {
    out->Text(Attribute(list, u"list"));
    out->F32(NumberAttribute(list, u"cost").value_or(0));
    out->F32(NumberAttribute(list, u"spell").value_or(100));
    out->U8(FlagAttribute(list, u"casesensitive"));
  }
}

}  // namespace

// ---- Character tables --------------------------------------------------------------------------

//   text name, three character lists (noise, doubled, at the end),
//   list of penalties: list of u16 values, f32 spell
//   list of entries: text from, text to, u8 group, f32 cost, f32 spell, u8 case, u8 both ways
void RulesCompiler::WriteCharacterTables(RulesBytes* out) const {
  out->Count(character_tables_.size());
  for (const Element* table : character_tables_) {
    out->Text(Attribute(table, u"name"));
    const Element* nested = Child(table, u"spelling_parameters");
    const Element* content = nested ? nested : table;
    for (const auto name : {u"noise_chars", u"double_chars", u"ignore_end_chars"}) {
      WriteCharacterLists(out, Children(content, {name}));
    }
    const Elements penalties = Children(content, {u"allowed_penalties"});
    out->Count(penalties.size());
    for (const Element* penalty : penalties) {
      const StringArray values =
          DelimitedList(Attribute(penalty, u"list"), u",", /*trim=*/true, /*drop_empty=*/true);
      out->Count(values.size());
      for (const String& value : values) out->U16(static_cast<uint16_t>(ToNumber<int32_t>(value)));
      out->F32(NumberAttribute(penalty, u"spell").value_or(100));
    }
    const Elements entries = Children(content, {u"entry"});
    out->Count(entries.size());
    for (const Element* entry : entries) {
      out->Text(Attribute(entry, u"from"));
      out->Text(Attribute(entry, u"to"));
      out->U8(IsWord(Attribute(entry, u"type"), u"group"));
      out->F32(NumberAttribute(entry, u"cost").value_or(0));
      out->F32(NumberAttribute(entry, u"spell").value_or(100));
      out->U8(FlagAttribute(entry, u"casesensitive"));
      out->U8(FlagAttribute(entry, u"bidirectional", true));
    }
  }
}

// ---- Alias lists -------------------------------------------------------------------------------

namespace {

// Resolves the references between the alias lists of a grammar. A few short lists can refer to each
// other so often that the result fits into no file: kMostSteps ends that in time.
class AliasLists {
 public:
  explicit AliasLists(const Elements& lists) {
    for (const Element* list : lists) {
      const auto name = FindAttribute(list, u"name");
      if (name) by_name_.emplace(std::pair(list->parent, *name), list);
    }
  }

  // The definitions of a list, then those of the lists that it refers to, each followed by its own.
  Elements DefinitionsOf(const Element* list) {
    Elements definitions;
    Add(list, 0, &definitions);
    return definitions;
  }

 private:
  static constexpr int kDeepest = 64;
  static constexpr size_t kMostSteps = 1'000'000;

  void Add(const Element* list, int depth, Elements* out) {
    const Elements own = Children(list, {u"alias_def"});
    steps_ += 1 + own.size();
    // Lists that refer to each other in a circle end here, too.
    if (depth > kDeepest || steps_ > kMostSteps) throw StatusError{kTooLargeForRules};
    out->insert(out->end(), own.begin(), own.end());
    for (const Element* reference : Children(list, {u"alias_list_ref"})) {
      const auto found = by_name_.find({list->parent, Attribute(reference, u"ref")});
      if (found == by_name_.end()) throw StatusError{E_INVALIDARG};
      Add(found->second, depth + 1, out);
    }
  }

  std::map<std::pair<const Element*, String>, const Element*> by_name_;  // within their section
  size_t steps_ = 0;
};

}  // namespace

//   u8 flags, u16 character table, list of definitions: list of alternatives:
//   u8 1 and u16 definition, u8 2 and a text, or u8 0
void RulesCompiler::WriteAliasLists(RulesBytes* out) const {
  AliasLists lists(alias_lists_);
  out->Count(alias_lists_.size());
  for (const Element* list : alias_lists_) {
    FlaggedRecord record;
    record.Flag(0, FlagAttribute(list, u"use_separators", true));
    record.Place(1, table_places_.Find(Attribute(list, u"character_table"), list));
    record.WriteTo<uint8_t>(out);
    const Elements definitions = lists.DefinitionsOf(list);
    out->Count(definitions.size());
    for (const Element* definition : definitions) {
      const Elements alternatives = Children(definition, {u"alt"});
      out->Count(alternatives.size());
      for (const Element* alternative : alternatives) {
        const size_t place =
            definition_places_.Find(String(Trim(Attribute(alternative, u"ref"))), alternative);
        const String text = TrimmedText(alternative);
        out->U8(place != 0 ? 1 : text.empty() ? 0 : 2);
        if (place != 0) {
          out->Count(place);
        } else if (!text.empty()) {
          out->Text(text);
        }
      }
    }
  }
}

// ---- Definitions -------------------------------------------------------------------------------

void RulesCompiler::WriteDefinitions(RulesBytes* out, RulesBytes* search) const {
  const auto first_multiline =
      std::ranges::find(definitions_, u"multiline_def",
                        [](const Element* each) { return std::u16string_view(each->name); });
  out->Count(first_multiline == definitions_.end() ? 0
                                                   : first_multiline - definitions_.begin() + 1);
  out->Count(definitions_.size());
  for (const Element* definition : definitions_) {
    FlaggedRecord record;
    record.Flag(0, FlagAttribute(definition, u"is_alias_list"));
    record.Flag(1, FlagAttribute(definition, u"optimize"));
    record.fields().Text(Attribute(definition, u"name"));
    record.Place(2, table_places_.Find(Attribute(definition, u"character_table"), definition));
    record.Place(3, definition_places_.Find(Attribute(definition, u"match_as"), definition));
    const Element* aliases = Child(definition, u"alias_list_ref");
    record.Place(4, alias_places_.Find(Attribute(aliases, u"ref"), aliases));
    record.WriteTo<uint8_t>(out);

    const Elements alternatives = Children(definition, {u"alt"});
    out->Count(alternatives.size());
    for (const Element* alternative : alternatives) WriteAlternative(out, search, alternative);
  }
}

void RulesCompiler::WriteAlternative(RulesBytes* out, RulesBytes* search,
                                     const Element* alternative) const {
  const size_t definition = definition_places_.Find(Attribute(alternative, u"ref"), alternative);
  FlaggedRecord record;
  PutReference(&record, alternative, definition);
  record.Text(8, Attribute(alternative, u"selector"));
  record.Flag(9, FlagAttribute(alternative, u"fallback"));
  record.Number(10, NumberAttribute(alternative, u"fallback_score"));
  record.Flag(11, FlagAttribute(alternative, u"requires_search_extent"));
  const Element* result = Child(alternative, u"result");
  record.Flag(12, result != nullptr);
  if (result) WriteResult(&record.fields(), result);
  record.WriteTo<uint16_t>(out);
  WriteAlternativeSearch(search, alternative);
  if (definition != 0) return;

  Elements pieces = Children(alternative, {u"elt", u"#text", u"field_ref"});
  std::erase_if(pieces, [&](const Element* piece) {
    return FindPiece(piece) == 0 && TrimmedText(piece).empty();
  });
  out->Count(pieces.size());
  for (const Element* piece : pieces) {
    WritePiece(out, piece);
    FlaggedRecord how;
    PutSearchAttributes(&how, piece);
    how.WriteTo<uint16_t>(search);
  }
}

// What a piece refers to: an input or a definition. 0 for a text.
size_t RulesCompiler::FindPiece(const Element* piece) const {
  const ElementPlaces& places = IsInputPiece(piece) ? input_places_ : definition_places_;
  return places.Find(Attribute(piece, u"ref"), piece);
}

void RulesCompiler::WritePiece(RulesBytes* out, const Element* piece) const {
  const size_t place = FindPiece(piece);
  if (place == 0) {
    out->U16(kPlainText);
    out->Text(TrimmedText(piece));
    return;
  }
  FlaggedRecord record;
  PutReference(&record, piece, place);
  record.Flag(8, IsInputPiece(piece));
  record.Place(9, definition_places_.Find(Attribute(piece, u"match_as"), piece));
  record.Text(10, TrimmedText(piece));
  record.WriteTo<uint16_t>(out);
}

//   u8 flags, text tag, u16 format, value
void RulesCompiler::WriteResult(RulesBytes* out, const Element* result) const {
  FlaggedRecord record;
  const Element* format = Child(result, {u"format_ref", u"format"});
  record.Text(1, Attribute(result, u"tag"));
  record.Flag(2, FlagAttribute(result, u"final"));
  record.Flag(0, format != nullptr);
  if (format) WriteFormatPlace(&record.fields(), format);
  const Element* value = Child(result, kValues);
  WriteValue(&record.fields(), value ? value : result);
  record.WriteTo<uint8_t>(out);
}

// ---- How definitions are searched --------------------------------------------------------------

void RulesCompiler::PutSearchAttributes(FlaggedRecord* record, const Element* element) const {
  record->Place(0, alias_places_.Find(Attribute(element, u"override_alias_list"), element));
  record->Flag(1, FlagAttribute(element, u"search_exact"));
  record->Place(2, table_places_.Find(Attribute(element, u"search_character_table"), element));
  record->Number(3, NumberAttribute(element, u"search_fallback_score"));
  record->Flag(4, FlagAttribute(element, u"search_fallback"));
  record->Number(5, NumberAttribute(element, u"stan_weight"));
}

void RulesCompiler::WriteAlternativeSearch(RulesBytes* search, const Element* alternative) const {
  FlaggedRecord record;
  PutSearchAttributes(&record, alternative);
  record.Place(6, definition_places_.Find(Attribute(alternative, u"match_as"), alternative));
  const String version = Attribute(alternative, u"version_selector");
  if (Attribute(alternative, u"selector").empty() && !version.empty()) {
    record.Text(7, u"version=" + version);
  }
  if (const Element* selector = Child(alternative, u"standardization_selector")) {
    record.Flag(8, true);
    WriteValue(&record.fields(), Child(selector, u"field_value"));
    const Element* wanted = Child(Child(selector, u"grammar"), u"alt");
    if (!wanted) throw StatusError{E_INVALIDARG};
    const Element* piece = Child(wanted, u"elt");
    record.fields().Count(definition_places_.Find(Attribute(piece, u"ref"), piece));
  }
  record.WriteTo<uint16_t>(search);
}

// ---- Fixed sections ----------------------------------------------------------------------------

void RulesCompiler::WriteFixedDefinitions(RulesBytes* out) const {
  out->Count(fixed_definitions_.size());
  for (const Element* definition : fixed_definitions_) {
    out->U16(SectionKind(definition, kFixedGrammarSections));
    out->Text(Attribute(definition, u"name"));
    const Elements words =
        definition->name == u"alt" ? Elements{definition} : Children(definition, {u"alt"});
    out->Count(words.size());
    for (const Element* word : words) out->Text(TextOf(word));
  }
}

void RulesCompiler::WritePatterns(RulesBytes* out) const {
  Elements patterns = Grandchildren(grammar_, u"section", {u"alt"});
  std::erase_if(patterns,
                [](const Element* each) { return SectionKind(each, kPatternSections) == 0; });
  out->Count(patterns.size());
  for (const Element* pattern : patterns) {
    out->U16(SectionKind(pattern, kPatternSections));
    const String conversion = Attribute(pattern, u"convert_to");
    out->U16(!conversion.empty());
    if (!conversion.empty()) out->Text(conversion);
    out->Text(TextOf(pattern));
  }
}

void RulesCompiler::WriteOrdinals(RulesBytes* out) const {
  const Elements ordinals = Grandchildren(grammar_, u"ordinals", {u"suffices"});
  out->Count(ordinals.size());
  for (const Element* ordinal : ordinals) {
    out->U16(static_cast<uint16_t>(ToNumber<int32_t>(Attribute(ordinal, u"ref"))));
    out->Text(Attribute(ordinal, u"list"));
  }
}

}  // namespace Vrel
