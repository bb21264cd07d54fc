// What a locator takes and gives: its inputs, the fields of its records, and its outputs.
//
//   inputs   list of: u8 0 for the one that takes a whole address, text name, u16 length,
//            text caption, u16 definition, u8 required, list of recognized names
//   outputs  u8 geometry: 1 points, 2 lines, 3 polygons
//            list of stored fields: text name, u8 whether queries read it, u16 definition, scoring
//              method
//            list of computed fields: u16 stored field, scoring method
//            list of outputs, method of the shape, list of dictionaries, two lists of
//            relationships, ranking, list of reverse methods
#include <algorithm>
#include <unordered_set>

#include "styles/compiler/rules_compiler.h"

namespace Vrel {

namespace {

uint16_t ShortAttribute(const Element* element, const char16_t* name) {
  return static_cast<uint16_t>(ToNumber<int32_t>(Attribute(element, name)));
}

// The first child of that name that an element of the chain has.
const Element* FindInChain(const Elements& chain, std::u16string_view name) {
  for (const Element* schema : chain) {
    if (const Element* found = Child(schema, name)) return found;
  }
  return nullptr;
}

// The mapping schema of the data and those that it is based on. Empty when there is none.
Elements FindSchemas(const Element* locator, String name) {
  std::unordered_map<String, const Element*> schemas;
  for (const Element* schema : Children(Child(locator, u"mapping_schemas"), {u"mapping_schema"})) {
    if (const auto own = FindAttribute(schema, u"name")) schemas.emplace(*own, schema);
  }
  Elements chain;
  for (auto at = schemas.find(name); !name.empty() && at != schemas.end();
       at = schemas.find(name)) {
    chain.push_back(at->second);
    if (chain.size() > schemas.size()) throw StatusError{E_UNEXPECTED};  // one is its own base
    name = Attribute(at->second, u"base");
  }
  return chain;
}

uint8_t GeometryCode(const Elements& chain) {
  static constexpr std::u16string_view kTypes[] = {u"point", u"polyline", u"polygon"};
  for (const Element* schema : chain) {
    const String type(Trim(Attribute(schema, u"geom_type")));
    if (type.empty()) continue;
    for (uint8_t i = 0; i < std::size(kTypes); ++i) {
      if (IsWord(type, kTypes[i])) return i + 1;
    }
    break;
  }
  throw StatusError{E_UNEXPECTED};
}

// The index elements of all schemas, up to the first one that overrides its base.
Elements GatherIndex(const Elements& chain, std::u16string_view name) {
  Elements found;
  for (const Element* schema : chain) {
    const Elements more = Grandchildren(schema, u"index", {name});
    found.insert(found.end(), more.begin(), more.end());
    const Elements indexes = Children(schema, {u"index"});
    const auto says = std::ranges::find_if(indexes, [](const Element* index) {
      return FindAttribute(index, u"override_base_schema").has_value();
    });
    if (says != indexes.end() && FlagAttribute(*says, u"override_base_schema")) break;
  }
  return found;
}

}  // namespace

void RulesCompiler::WriteInputs(RulesBytes* out) const {
  out->Count(inputs_.size());
  for (const Element* input : inputs_) {
    out->U8(input->name == u"input");
    out->Text(Attribute(input, u"name"));
    out->U16(ShortAttribute(input, u"length"));
    out->Text(OwnText(Child(input, u"caption")));
    out->Count(definition_places_.Find(Attribute(input, u"grammar_ref"), input));
    out->U8(FlagAttribute(input, u"required"));
    const Elements names = Children(input, {u"recognized_name"});
    out->Count(names.size());
    for (const Element* name : names) out->Text(TrimmedText(name));
  }
}

// ---- Outputs -----------------------------------------------------------------------------------

// Without usable mapping schemas the locator's own outputs are written.
void RulesCompiler::WriteOutputs(RulesBytes* out) {
  RulesBytes outputs;
  const HRESULT hr = Guard([&] { WriteSchemaOutputs(&outputs); });
  if (hr == kTooLargeForRules || hr == E_OUTOFMEMORY) throw StatusError{hr};
  if (Failed(hr)) {
    fields_ = {};
    outputs = {};
    WritePlainOutputs(&outputs);
  }
  out->Append(outputs);
}

void RulesCompiler::WriteSchemaOutputs(RulesBytes* out) {
  const Element* source = nullptr;
  for (const Element* data : Children(locator_, {u"ref_data"})) {
    if (!source) source = Child(data, u"data_source");
  }
  if (!source) throw StatusError{E_UNEXPECTED};
  StringArray queried;
  for (const Element* query : Grandchildren(source, u"queries", {u"query"})) {
    for (const Element* field : Grandchildren(query, u"fields", {u"field"})) {
      if (!TrimmedText(field).empty()) queried.push_back(Attribute(field, u"ref"));
    }
  }
  const Elements chain = FindSchemas(locator_, Attribute(Child(source, u"mapping_schema"), u"ref"));
  out->U8(GeometryCode(chain));
  WriteStoredFields(out, chain, queried);
  WriteVirtualizedFields(out, chain);
  WriteOutputsOf(out, chain);
}

void RulesCompiler::WritePlainOutputs(RulesBytes* out) const {
  out->U8(1);
  out->Count(0);
  out->Count(0);
  WriteOutputsOf(out, {locator_});
}

void RulesCompiler::WriteOutputsOf(RulesBytes* out, const Elements& chain) const {
  Elements outputs;
  for (const Element* schema : chain) {
    if (outputs.empty()) outputs = Grandchildren(schema, u"outputs", {u"output"});
  }
  if (outputs.empty()) throw StatusError{E_INVALIDARG};
  WriteOutputList(out, outputs);
  WriteMethod(out, FindInChain(chain, u"get_geometry_method"));
  WriteDictionaries(out, chain);
  WriteRelationships(out, GatherIndex(chain, u"relationship"));
  WriteRelationships(out, GatherIndex(chain, u"reverse_relationship"));
  WriteRanking(out, FindInChain(chain, u"ranking"));
  WriteReverseMethods(out, chain);
}

// ---- Fields ------------------------------------------------------------------------------------

void RulesCompiler::WriteStoredFields(RulesBytes* out, const Elements& chain,
                                      const StringArray& queried) {
  LatestByName<const Element*> stored;
  // The fields out of which each one is made.
  std::unordered_map<String, StringArray> sources;
  for (auto schema = chain.rbegin(); schema != chain.rend(); ++schema) {
    for (const Element* field : Grandchildren(*schema, u"fields", {u"field"})) {
      if (FlagAttribute(field, u"store", true)) stored[Attribute(field, u"name")] = field;
    }
    for (const Element* conversion : Grandchildren(*schema, u"conversions", {u"conversion"})) {
      for (const Element* mapping : Children(conversion, {u"mapping"})) {
        if (const Element* value = Child(mapping, u"field_value")) {
          sources[Attribute(mapping, u"base_ref")].push_back(Attribute(value, u"ref"));
        }
      }
    }
  }
  std::unordered_set<String> is_queried;
  const auto fold = [](String name) {
    MakeUpper(&name);
    return name;
  };
  for (const String& name : queried) is_queried.insert(fold(name));
  const auto is_read = [&](const String& name) {
    return !name.empty() && is_queried.contains(fold(name));
  };

  for (const auto& [name, field] : stored.items()) fields_.Add(name);
  out->Count(stored.items().size());
  for (const auto& [name, field] : stored.items()) {
    out->Text(name);
    out->U8(is_read(name) || std::ranges::any_of(sources[name], is_read));
    out->Count(definition_places_.Find(Attribute(field, u"grammar_ref"), field));
    WriteMethod(out, Child(field, u"scoring_method"));
  }
}

void RulesCompiler::WriteVirtualizedFields(RulesBytes* out, const Elements& chain) const {
  LatestByName<const Element*> fields;
  for (auto schema = chain.rbegin(); schema != chain.rend(); ++schema) {
    for (const Element* field : Children(*schema, {u"virtualize_field"})) {
      fields[Attribute(field, u"base_ref")] = field;
    }
  }
  out->Count(fields.items().size());
  for (const auto& [name, field] : fields.items()) {
    const std::optional<size_t> place = fields_.FindExactly(name);
    if (!place) throw StatusError{E_UNEXPECTED};
    out->Count(*place);
    WriteMethod(out, Child(field, u"scoring_method"));
  }
}

void RulesCompiler::WriteField(RulesBytes* out, const Element* element) const {
  const std::optional<size_t> place = fields_.Find(Attribute(element, u"ref"));
  if (!place) throw StatusError{E_UNEXPECTED};
  out->Count(*place);
}

// ---- The fields of an answer -------------------------------------------------------------------

void RulesCompiler::WriteOutputList(RulesBytes* out, const Elements& outputs) const {
  out->Count(outputs.size());
  for (const Element* output : outputs) WriteOutput(out, output);
}

//   u8 type, u8 kind, text name, text alias, text selector, u16 decimal digits, u16 length,
//   u8 for batches, u8 for candidates, then by kind
//     1 text component     2 u16 stored field     3 u16 format
//   and for a shape: text spatial reference, u8 has z, u8 has m
void RulesCompiler::WriteOutput(RulesBytes* out, const Element* output) const {
  enum Kind : uint8_t { kComponent = 1, kField = 2, kFormat = 3 };
  const String component = Attribute(output, u"component"), ref = Attribute(output, u"ref");
  String name = Attribute(output, u"name"), alias = Attribute(output, u"alias");
  Kind kind = kFormat;
  std::optional<size_t> field;
  if (!component.empty()) {
    kind = kComponent;
    if (name.empty()) name = component;
  } else if (!ref.empty()) {
    kind = kField;
    field = fields_.Find(ref);
    if (!field) throw StatusError{E_UNEXPECTED};
    // When `ref` is spelled differently, the stored field's name is used.
    if (name.empty() || fields_[*field] != ref) name = fields_[*field];
  } else if (name.empty()) {
    throw StatusError{E_UNEXPECTED};
  }

  const uint8_t type = FieldTypeCode(Attribute(output, u"type"));
  out->U8(type);
  out->U8(kind);
  out->Text(name);
  out->Text(alias.empty() ? name : alias);
  out->Text(Attribute(output, u"selector"));
  out->U16(ShortAttribute(output, u"decimal_digits"));
  out->U16(ShortAttribute(output, u"length"));
  out->U8(FlagAttribute(output, u"batch_mode", true));
  out->U8(FlagAttribute(output, u"candidate_mode", true));
  if (kind == kComponent) out->Text(component);
  if (kind == kField) out->Count(*field);
  if (kind == kFormat) WriteFormatPlace(out, Child(output, {u"format_ref", u"format"}));
  if (type != kGeometryCode) return;
  out->Text(Attribute(output, u"spatial_ref_string"));
  out->U8(FlagAttribute(output, u"is_3D"));
  out->U8(FlagAttribute(output, u"has_m"));
}

// ---- Index and ranking -------------------------------------------------------------------------

//   u16 stored field, u8 of words, u8 searched, text input, text separators, u8 search mode
void RulesCompiler::WriteDictionaries(RulesBytes* out, const Elements& chain) const {
  const Elements dictionaries = GatherIndex(chain, u"dictionary");
  out->Count(dictionaries.size());
  for (const Element* dictionary : dictionaries) {
    WriteField(out, dictionary);
    out->U8(IsWord(Attribute(dictionary, u"type"), u"word"));
    out->U8(FlagAttribute(dictionary, u"search"));
    out->Text(Attribute(dictionary, u"input_field_ref"));
    out->Text(Attribute(dictionary, u"separator_list"));
    const String mode = Attribute(dictionary, u"search_mode");
    out->U8(IsWord(mode, u"TryIntegers") ? 1 : IsWord(mode, u"OnlyIntegers") ? 2 : 0);
  }
}

void RulesCompiler::WriteRelationships(RulesBytes* out, const Elements& relationships) const {
  out->Count(relationships.size());
  for (const Element* relationship : relationships) {
    const Elements fields = Children(relationship, {u"field_ref"});
    out->Count(fields.size());
    for (const Element* field : fields) WriteField(out, field);
  }
}

//   u8 0 for none, else 1, u16 stored field, u8 ascending, u8 whether the score goes first,
//   list of: text value, text rank
void RulesCompiler::WriteRanking(RulesBytes* out, const Element* ranking) const {
  out->U8(ranking != nullptr);
  if (!ranking) return;
  WriteField(out, Child(ranking, u"field_ref"));
  out->U8(!IsWord(Attribute(ranking, u"order"), u"descending"));
  out->U8(!IsWord(Attribute(ranking, u"type"), u"superceeds_score"));
  const Elements mappings = Grandchildren(ranking, u"rank_mappings", {u"mapping"});
  out->Count(mappings.size());
  for (const Element* mapping : mappings) {
    out->Text(Attribute(mapping, u"from"));
    out->Text(Attribute(mapping, u"to"));
  }
}

//   text name, u8 by place, list of outputs, u8 0 for no method, else 1, text built-in name,
//   properties
void RulesCompiler::WriteReverseMethods(RulesBytes* out, const Elements& chain) const {
  LatestByName<const Element*> methods;
  for (auto schema = chain.rbegin(); schema != chain.rend(); ++schema) {
    for (const Element* method :
         Grandchildren(*schema, u"reverse_geocoding", {u"reverse_geocoding_method"})) {
      methods[Attribute(method, u"name")] = method;
    }
  }
  out->Count(methods.items().size());
  for (const auto& [name, element] : methods.items()) {
    out->Text(name);
    out->U8(FlagAttribute(element, u"use_spatial_search", true));
    WriteOutputList(out, Grandchildren(element, u"outputs", {u"output"}));
    const Element* method = Child(element, u"method");
    out->U8(method != nullptr);
    if (method) WriteMethodName(out, method);
  }
}

}  // namespace Vrel
