/*
 * Turns a parsed definition into the bytes of a rules file. The constructor collects the elements
 * of each kind into lists and indexes their places; Compile then writes the sections into one
 * buffer, notes where each begins, and finally puts the header in front. References between
 * elements go through ElementPlaces, where 0 means none, while StoredFields counts from 0 and
 * reports a miss as an empty optional.
 */
#include "styles/compiler/rules_compiler.h"

#include <algorithm>
#include <array>

namespace Vrel {

namespace {

constexpr size_t kSectionCount = 13;
// Four letters, a u32 and a u16 make 10 bytes; each section adds a u8 and a u64, so the sections
// begin at 10 + 13 * 9 = 127.
constexpr size_t kHeaderSize = 10 + kSectionCount * 9;

// All definitions of the grammar but the fixed ones, which go to `fixed`.
Elements FindDefinitions(const Element* grammar, Elements* fixed) {
  // Definitions of fixed sections stay out of this list and so take no place in
  // definition_places_, which is built from it.
  Elements definitions;
  for (const Element* part : Children(grammar, {u"section", u"multiline_grammar"})) {
    const bool is_section = part->name == u"section";
    const bool is_fixed =
        is_section && std::ranges::find(kFixedGrammarSections, Attribute(part, u"desc")) !=
                          std::end(kFixedGrammarSections);
    // An entry of the fixed ones may also be a single word with a name.
    const Elements found = is_fixed     ? Children(part, {u"def", u"alt"})
                           : is_section ? Children(part, {u"def"})
                                        : Children(part, {u"multiline_def"});
    Elements* const list = is_fixed ? fixed : &definitions;
    list->insert(list->end(), found.begin(), found.end());
  }
  return definitions;
}

String Unnamed(std::u16string_view kind, const Element* from) {
  return Format(u"%s_%d", kind, from->preceding);
}

}  // namespace

ElementPlaces::ElementPlaces(const Elements& list) {
  for (size_t i = 0; i < list.size(); ++i) {
    if (const auto name = FindAttribute(list[i], u"name")) {
      // Of several elements with the same name the last one wins. Places are i + 1 to keep 0 free
      // for none.
      named_[String(Trim(*name))] = i + 1;
    } else if (list[i]->preceding > 0) {
      unnamed_[Unnamed(list[i]->name, list[i])] = i + 1;
    }
  }
}

// Tries `text` as a name first, then as a kind: "format" asked from an element with `preceding` 7
// looks for the key "format_7".
size_t ElementPlaces::Find(const String& text, const Element* from) const {
  if (text.empty()) return 0;
  if (const auto at = named_.find(text); at != named_.end()) return at->second;
  if (from->preceding == 0) return 0;
  const auto at = unnamed_.find(Unnamed(text, from));
  return at == unnamed_.end() ? 0 : at->second;
}

size_t ElementPlaces::FindUnnamed(const Element* element) const {
  const auto at = unnamed_.find(Unnamed(element->name, element));
  return at == unnamed_.end() ? 0 : at->second;
}

void StoredFields::Add(const String& name) {
  String folded = name;
  MakeLower(&folded);
  // The size before the push is the new field's place. emplace keeps an earlier entry, so after
  // "Name" and "NAME" the exact places are 0 and 1, but "name" finds 0.
  exact_.emplace(name, names_.size());
  folded_.emplace(std::move(folded), names_.size());
  names_.push_back(name);
}

std::optional<size_t> StoredFields::FindExactly(const String& name) const {
  const auto at = exact_.find(name);
  if (at == exact_.end()) return std::nullopt;
  return at->second;
}

std::optional<size_t> StoredFields::Find(const String& name) const {
  if (const auto place = FindExactly(name)) return place;
  String folded = name;
  MakeLower(&folded);
  const auto at = folded_.find(folded);
  if (at == folded_.end()) return std::nullopt;
  return at->second;
}

// Members are initialized in the order of their declaration, whatever the order here.
// fixed_definitions_ must be declared before definitions_, since FindDefinitions fills it, and
// each list before the places made from it.
RulesCompiler::RulesCompiler(IXMLDOMNode* document)
    : tree_(document),
      locator_(Child(Child(tree_.top(), u"locators"), u"locator")),
      grammar_(Child(locator_, u"grammar")),
      character_tables_(Grandchildren(grammar_, u"spelling", {u"character_equivalency_table"})),
      inputs_(Grandchildren(locator_, u"inputs", {u"input", u"default_input"})),
      definitions_(FindDefinitions(grammar_, &fixed_definitions_)),
      alias_lists_(Grandchildren(grammar_, u"section", {u"alias_list"})),
      formats_(tree_.FindAll({u"format_definition", u"format"})),
      table_places_(character_tables_),
      input_places_(inputs_),
      definition_places_(definitions_),
      alias_places_(alias_lists_),
      format_places_(formats_) {
  for (const Element* plugin : Grandchildren(locator_, u"plugins", {u"plugin"})) {
    const String name = Attribute(plugin, u"name");
    if (!name.empty()) methods_[name] = OwnText(Child(plugin, u"builtin"));
  }
}

std::string RulesCompiler::Compile() {
  std::array<uint64_t, kSectionCount> offsets;
  offsets.fill(~uint64_t{0});
  RulesBytes sections, search;
  // Has to be called right before its section is written, since it takes the current end of the
  // buffer as the offset. Section 2 comes first and gets 127.
  const auto begin = [&](int number) {
    offsets[number - 1] = kHeaderSize + sections.size();
    return &sections;
  };
  // The outputs number the stored fields, so the sections that refer to these come later.
  WriteInputs(begin(2));
  WriteOutputs(begin(3));
  WriteProperties(begin(1), Child(locator_, u"properties"));
  WriteCharacterTables(begin(7));
  WriteAliasLists(begin(4));
  WriteDefinitions(begin(5), &search);
  WriteFormats(begin(6));
  WriteFixedDefinitions(begin(8));
  WritePatterns(begin(9));
  WriteOrdinals(begin(10));
  // With no such element, or more than one, begin is not called and the offset keeps all its bits
  // set.
  if (const Elements type = Children(locator_, {u"style_type"}); type.size() == 1) {
    begin(11)->Text(TrimmedText(type[0]));
  }
  if (const Elements priority = Children(locator_, {u"style_priority"}); priority.size() == 1) {
    begin(12)->U32(ToNumber<uint32_t>(TextOf(priority[0])));
  }
  // The search data grew in its own buffer while the definitions were written, so it can follow as
  // a section of its own.
  begin(13)->Append(search);

  RulesBytes file;
  for (const char letter : {'Q', 'R', 'X', 'F'}) file.U8(letter);
  file.U32(1);
  file.U16(kSectionCount);
  // Entries go by section number, not by the order of writing, so the offsets need not ascend.
  for (size_t i = 0; i < kSectionCount; ++i) {
    file.U8(static_cast<uint8_t>(i + 1));
    file.U64(offsets[i]);
  }
  file.Append(sections);
  return file.Take();
}

}  // namespace Vrel
