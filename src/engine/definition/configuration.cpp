/*
 * Loads a locator definition from XML and answers what the engine asks of it: properties, plug-in
 * methods, the reference data, rows, outputs, formats and standardizers. One of the load methods
 * comes first and works once per object; its steps build on each other, such as schemas before the
 * data source and field names before the reverse methods. Later changes of properties gather in
 * the two sets of settings_ until Prepare hands them to the methods. Mapping schemas form chains
 * through base(), and lookups go from the first schema towards its bases, so the nearer schema
 * wins.
 */
#include "engine/definition/configuration.h"

#include <algorithm>
#include <utility>

#include "engine/definition/build_standardizer.h"
#include "engine/definition/character_equivalency_table.h"
#include "engine/definition/names.h"
#include "engine/parser/normalizer.h"
#include "engine/parser/stan_parser.h"
#include "index/structures/spatial/spatial_index_desc.h"
#include "module/core/basic_enumerator.h"
#include "module/diag/locator_log.h"
#include "module/shapes/shape_conversion.h"
#include "platform/core/create.h"
#include "platform/core/path.h"

namespace Vrel {

namespace LE {

namespace {

// Of several elements the first whose name is exactly this one; null when there is none.
ComPtr<IXMLDOMNode> SelectByName(IXMLDOMNode* document, const char16_t* path,
                                 std::u16string_view name, bool* is_unique = nullptr) {
  ComPtr<IXMLDOMNodeList> list;
  Check(document->selectNodes(path, list.Out()));
  ComPtr<IXMLDOMNode> found, node;
  for (int32_t i = 0; list->item(i, node.Out()) == S_OK; ++i) {
    // An element without a name attribute matches no name, since an absent attribute differs from
    // every text.
    if (FindAttribute(node.Get(), u"name") != name) continue;
    // A second match does not change the result and only reports that the name is ambiguous.
    // is_unique is not written otherwise, so the caller has to set it to true beforehand.
    if (found) {
      if (is_unique) *is_unique = false;
      break;
    }
    found = node;
  }
  return found;
}

// The same for elements that have their name in a child.
ComPtr<IXMLDOMNode> FindStyle(IXMLDOMNode* locator, std::u16string_view name) {
  ComPtr<IXMLDOMNode> found;
  ForEachChild(locator, u"ref_data_styles", [&](IXMLDOMNode* styles) {
    ForEachChild(styles, u"ref_data_style", [&](IXMLDOMNode* style) {
      StringArray names = ChildTexts(style, u"name");
      if (names.empty()) names.emplace_back();  // a style without a name is found by the empty name
      // The walk does not stop at a hit, so the test of found is what keeps the first style in
      // document order. A style may have several names and is found by each of them.
      if (!found && std::find(names.begin(), names.end(), name) != names.end()) {
        found = ComPtr<IXMLDOMNode>(style);
      }
    });
  });
  return found;
}

// Only a grammar is large, categories with their names in all languages, and metadata, which nobody reads here.
// All else is a list in which names are looked for one by one, and some lists refer to each other: a file of a
// stranger must not make that take hours.
void CheckSize(IXMLDOMNode* locator) {
  constexpr uint64_t kMostNodes = 50'000;  // the shipped ones have 2,000
  uint64_t count = 0;
  ForEachChild(locator, [&](IXMLDOMNode* child, const String& name) {
    // These three are exempt only as direct children of the locator, and then with everything
    // below them.
    if (name == u"grammar" || name == u"categories" || name == u"metadata") return;
    count += CountXmlNodes(child);
  });
  if (count > kMostNodes) Refuse(locator, u"has too many elements outside its grammar");
}

}  // namespace

// ---- Loading -----------------------------------------------------------------------------------

HRESULT Configuration::LoadFromFile(const char16_t* path) {
  return Guard([&] {
    if (!path) return E_INVALIDARG;
    ComPtr<IXMLDOMDocument> document;
    const HRESULT hr = LoadXmlDocument(path, true, document.Out());
    if (Failed(hr)) Refuse(nullptr, {u"cannot read %s", path}, hr);
    Load(document.Get(), nullptr);
    return S_OK;
  });
}

HRESULT Configuration::LoadFromString(const char16_t* xml) {
  return Guard([&] {
    if (!xml) return E_INVALIDARG;
    ComPtr<IXMLDOMDocument> document;
    const HRESULT hr = LoadXmlDocumentFromText(xml, document.Out());
    if (Failed(hr)) Refuse(nullptr, u"the text is no XML", hr);
    // Includes must be resolved before Load, which reads the elements once and keeps what it made
    // of them.
    Check(ResolveXmlIncludes(document.Get()));
    Load(document.Get(), nullptr);
    return S_OK;
  });
}

// With a style, the data source comes from the ref_data_style of that name and the first schema's
// properties are merged into those of the definition.
HRESULT Configuration::LoadFromDocument(IXMLDOMNode* document, const char16_t* style) {
  return Guard([&] { Load(document, style); });
}

HRESULT Configuration::LoadFromParts(const DefinitionParts& parts) {
  return Guard([&] {
    // Set before Load, which then takes over the shared character tables instead of reading them
    // again. Only the data source and the properties come from the part's own document; schemas,
    // plug-ins, formats and outputs come from the shared one.
    shared_ = parts.shared;
    Load(shared_->document.Get(), nullptr, parts.own.Get());
  });
}

void Configuration::Load(IXMLDOMNode* document, const char16_t* style, IXMLDOMNode* own_or_null) {
  if (source_) throw StatusError{E_FAIL};  // loaded once, whatever came of it
  // Created before the steps that can fail, because its presence marks the object as used: after a
  // failed load a new object is needed.
  source_ = std::make_unique<DataSource>(style != nullptr);
  document_ = QueryFor<IXMLDOMDocument2>(document);
  if (!document_) throw StatusError{E_INVALIDARG};
  locator_ = FindLocatorElement(document_.Get());
  CheckSize(locator_.Get());
  const auto own = own_or_null ? FindLocatorElement(own_or_null) : locator_;
  if (own_or_null) CheckSize(own.Get());
  description_.ReadXml(locator_.Get(), u"desc");
  if (const auto version = FindUniqueChild(locator_.Get(), u"version")) {
    version_ = ElementText(version.Get());
  }
  character_tables_ = shared_ ? shared_->character_tables : ReadCharacterTables(locator_.Get());
  plugins_.ReadXml(RequiredChild(locator_.Get(), u"plugins").Get());
  ReadMappingSchemas();
  // A definition without mapping schemas has no reference data and needs no data_source element;
  // GetDataSourceMode then reports kNoSource.
  if (!schemas_.empty()) BindDataSource(own.Get(), style);
  // Needs the character tables and schemas from above. The reverse methods below in turn select
  // their outputs by these properties, and may leave a coordinate system in reference_ that the
  // last step applies.
  ReadProperties(own.Get(), style != nullptr);
  ReadOutputFormats();
  ReadReverseMethods();
  TakeNamedReference();
}

void Configuration::ReadMappingSchemas() {
  // All schemas are read before any base is looked up, so a schema may name a base that comes
  // later in the document.
  ForEachChild(FindUniqueChild(locator_.Get(), u"mapping_schemas").Get(), u"mapping_schema",
               [&](IXMLDOMNode* element) { schemas_.emplace_back().ReadXml(element); });
  constexpr size_t kMostFields = 200'000;  // each schema has copies of its base's fields
  constexpr size_t kMostRecords = 100;     // of one row
  size_t field_count = 0;
  for (MappingSchema& schema : schemas_) {
    ResolveBase(&schema, 0);
    size_t record_count = 1;
    // Conversions multiply along the chain: 5 in a schema over 4 in its base make 20 records of
    // each row, and a schema without conversions counts as 1. The loop ends as soon as the product
    // passes the limit, so a long chain cannot make it overflow.
    for (const MappingSchema* at = &schema; at && record_count <= kMostRecords; at = at->base()) {
      record_count *= std::max<size_t>(1, at->conversions.size());
    }
    if (record_count > kMostRecords) {
      Refuse(nullptr, {u"mapping schema %s makes too many records of each row", schema.name});
    }
    // Counted after ResolveBase, when the inherited copies are there too. The sum is tested after
    // each schema, so copying stops soon after the limit is passed.
    field_count += schema.fields.size();
    if (field_count > kMostFields) Refuse(nullptr, u"the mapping schemas have too many fields");
    if (!schema.IsConsistent()) {
      Refuse(nullptr, {u"mapping schema %s computes fields of no base", schema.name});
    }
  }
}

// Resolves the base's own base first, so that a schema inherits the fields of its whole chain.
void Configuration::ResolveBase(MappingSchema* schema, size_t depth) {
  // A schema that was already resolved as the base of an earlier one is left alone, so it inherits
  // just once.
  if (schema->base() || schema->base_name.empty()) return;
  MappingSchema* base = FindByName(schemas_, &MappingSchema::name, schema->base_name);
  if (!base) {
    Refuse(nullptr, {u"mapping schema %s has an unknown base %s", schema->name, schema->base_name});
  }
  constexpr size_t kMostBases = 32;
  // In a ring no schema ever gets its base, because InheritFrom waits for the deeper call to
  // return, so the test above cannot end the recursion. A schema that names itself comes back here
  // until depth reaches 32 and is refused.
  if (depth == kMostBases) {
    Refuse(nullptr, {u"mapping schema %s is its own base, or has too many", schema->name});
  }
  ResolveBase(base, depth + 1);
  schema->InheritFrom(base);
}

// Looks for the data_source in the chosen style, or directly in the locator when there is no
// style, and then in the locator's ref_data. Having none in either place is an error.
void Configuration::BindDataSource(IXMLDOMNode* locator, const char16_t* style) {
  ComPtr<IXMLDOMNode> place(locator);
  if (style) {
    place = FindStyle(locator, style);
    if (!place) Refuse(locator, {u"has no ref_data_style %s", style});
  }
  ComPtr<IXMLDOMNode> element = FindUniqueChild(place.Get(), u"data_source");
  if (!element) {
    const ComPtr<IXMLDOMNode> data = FindUniqueChild(locator, u"ref_data");
    if (data) element = FindUniqueChild(data.Get(), u"data_source");
  }
  if (!element) Refuse(place.Get(), u"has no data_source");
  source_->ReadXml(element.Get());
  // The data source, not the order in the document, decides which schema is used; the chain of
  // bases that later lookups follow starts there.
  MappingSchema* schema = FindByName(schemas_, &MappingSchema::name, source_->schema_name());
  if (!schema) Refuse(element.Get(), {u"names no mapping schema: %s", source_->schema_name()});
  schema->MarkVirtualized();
  source_->SetSchema(schema);

  fields_ = ListFields(schema);
  // field_names_ runs parallel to fields_: the same index means the same field in both. Outputs,
  // rows and the ranking are bound by these positions, so neither list may be reordered or changed
  // alone.
  for (const FieldEntry& field : fields_) field_names_.push_back(field.name);
  for (const MappingSchema* at = schema; at; at = at->base()) {
    // Only the nearest schema with a ranking counts; rankings of its bases are not merged into it.
    // Its field is turned into a position here, which needs the complete list of names.
    if (!at->ranking) continue;
    ranking_ = *at->ranking;
    ranking_.field_index = FindName(field_names_, ranking_.field);
    break;
  }
}

void Configuration::ReadProperties(IXMLDOMNode* locator, bool with_schema) {
  // A merged set made from the former properties must not be handed to a method after these are
  // replaced.
  ForgetMethodProperties();
  ComPtr<IPropertySet> definition = NewPropertySet();
  ReadPropertyList(locator, u"properties", definition.Get());
  if (with_schema) {
    // Merging needs the schema that the data source names, so a style without any mapping schema
    // ends here.
    if (!first_schema()) throw StatusError{E_UNEXPECTED};
    definition = LE::MergeProperties(definition.Get(), first_schema()->properties.Get());
  }
  settings_.definition.Attach(definition);
  settings_.locator.Attach(NewPropertySet());
  // Each table becomes a property of the locator's set, "TransitionList::default" for one named
  // default, and reaches the methods with the merged properties.
  for (const CharacterTable& table : character_tables_) {
    Check(settings_.locator.SetProperty((u"TransitionList::" + table.name).c_str(),
                                        Variant(table.table)));
  }
}

void Configuration::ReadOutputFormats() {
  auto read = [&](IXMLDOMNode* element) {
    formats_.emplace_back(Attribute(element, u"name")).ReadXml(element);
  };
  ForEachChild(FindOnlyChild(locator_.Get(), u"output_formats").Get(),
               [&](IXMLDOMNode* child, const String& name) {
                 if (name == u"format_definition" || name == u"format") read(child);
               });
  // Linking waits until all formats are read. A format may so refer to a later one, and formats_
  // no longer grows while links point into it.
  for (CandidateFormatter& format : formats_) {
    if (!format.referred()) continue;
    const CandidateFormatter* target =
        FindByName(formats_, &CandidateFormatter::name, *format.referred());
    if (!target) {
      Refuse(nullptr,
             {u"format %s refers to an unknown one, %s", format.name(), *format.referred()});
    }
    format.LinkTo(target);
  }
  for (const CandidateFormatter& format : formats_) {
    size_t steps = 0;
    for (const CandidateFormatter* at = &format; at; at = at->linked()) {
      // A walk with more steps than there are formats has come to one of them twice. With three
      // formats a proper chain takes at most three steps, so a fourth proves a ring, on which
      // CandidateFormatter::Target would never end.
      if (++steps > formats_.size()) {
        Refuse(nullptr, {u"format %s refers to itself", format.name()});
      }
    }
  }
}

void Configuration::ReadReverseMethods() {
  // Methods of all schemas in the chain are gathered, the nearest schema's first.
  for (const MappingSchema* schema = first_schema(); schema; schema = schema->base()) {
    if (schema->reverse_geocoding) ReadReverseMethods(schema->reverse_geocoding.Get());
  }
  // The locator's own element is read only when no schema has one. A schema's element without any
  // methods also keeps it out, since reading it adds the method without a name.
  if (reverse_methods_.empty()) {
    const ComPtr<IXMLDOMNode> element = FindUniqueChild(locator_.Get(), u"reverse_geocoding");
    if (element) ReadReverseMethods(element.Get());
  }
}

void Configuration::ReadReverseMethods(IXMLDOMNode* element) {
  reverse_methods_.emplace_back();  // the method without a name finds the plain nearest records
  ForEachChild(element, u"reverse_geocoding_method", [&](IXMLDOMNode* child) {
    ReadReverseMethod(child, &reverse_methods_.emplace_back());
  });
}

void Configuration::ReadReverseMethod(IXMLDOMNode* element, ReverseMethod* method) {
  method->name = RequiredAttribute(element, u"name");
  ReadAttribute(element, u"use_spatial_search", &method->use_spatial_search);
  const ComPtr<IXMLDOMNode> outputs = FindUniqueChild(element, u"outputs");
  // Each method that names a coordinate system overwrites the former one, so the last one stays
  // until TakeNamedReference uses it.
  if (const ComPtr<ICoordref> named = FindNamedReference(outputs.Get())) reference_ = named;
  method->outputs.ReadOutputs(outputs.Get(), this);
  // Outputs are read, then bound to field positions, then selected by the properties. Prepare
  // repeats only the selection, so the bindings must stay valid for as long as the definition
  // lives.
  method->outputs.BindOutputs(this, field_names_);
  method->outputs.Select(settings_.definition.Get());
  // A method without this element is still listed, with its outputs and its search flag, but has
  // no plug-in object.
  if (const ComPtr<IXMLDOMNode> plugin = FindOnlyChild(element, u"method")) {
    const ComPtr<IPropertySet> own = NewPropertySet();
    ReadPropertyList(plugin.Get(), u"init_properties", own.Get());
    Check(CreatePluginMethod(RequiredAttribute(plugin.Get(), u"ref").c_str(), own.Get(),
                             method->method.Out()));
  }
}

// Where the reference data names no coordinate system, the outputs do: those of the locator before
// those of its reverse methods. One that the index names replaces it (Parser::Open).
void Configuration::TakeNamedReference() {
  ComPtr<ICoordref> named = FindNamedReference(FindOutputs().Get());
  // The exchange empties reference_, so SetSpatialReference starts without a former system and
  // fills both reference_ and the property itself.
  if (!named) named = std::exchange(reference_, nullptr);
  if (named) Check(SetSpatialReference(named.Get()));
}

HRESULT Configuration::Validate(const char16_t* schema_path) {
  return Guard([&] {
    if (!document_) return E_UNEXPECTED;
    ComPtr<IXMLDOMSchemaCache> schemas;
    Check(HmCreateXML(kXmlSchemaCacheClass, IXMLDOMSchemaCache::kIid,
                      reinterpret_cast<void**>(schemas.Out())));
    Check(schemas->add(u"", schema_path));
    Check(document_->putSchemas(schemas.Get()));
    XmlFault fault;
    Check(document_->validate(&fault));
    // A document that breaks the schema is reported in the log and still gives S_OK. A failure is
    // returned only when the check itself cannot be carried out.
    if (fault.code != 0) {
      String text = u"Error reading configuration";
      if (fault.line != 0) text += Format(": line %d", fault.line);
      if (!fault.reason.empty()) text += u"\nReason: " + fault.reason;
      LocatorLog(u"%s\n", text);
    }
    return S_OK;
  });
}

HRESULT Configuration::GetDocument(IXMLDOMNode** out) { return document_.CopyTo(out); }

// ---- Properties --------------------------------------------------------------------------------

HRESULT Configuration::Prepare() {
  // Costs next to nothing when no property changed, so it may be called as often as one likes.
  if (!settings_.definition.IsChanged() && !settings_.locator.IsChanged()) return S_OK;
  if (HRESULT hr = TellMethods(); Failed(hr)) return hr;
  // The marks are cleared only after the methods have taken the change. If that fails they stay,
  // and the next Prepare tries again.
  settings_.definition.ClearChanged();
  settings_.locator.ClearChanged();
  return Guard([&] {
    for (ReverseMethod& method : reverse_methods_) {
      // The choice of outputs depends on the definition's properties and would otherwise still be
      // that of the load.
      method.outputs.Select(settings_.definition.Get());
    }
  });
}

// Hosts may change the search distance with each request, to look farther and farther. Built-in
// methods get it with the request, so then only those of foreign classes are configured again.
HRESULT Configuration::TellMethods() {
  // True when nothing but the search distance or its units changed. A distance together with any
  // other property, or any change in the locator's set, takes the full way through
  // MergeProperties.
  const bool only_distance =
      !settings_.locator.IsChanged() &&
      std::ranges::all_of(settings_.definition.changes(), [&](const String& name) {
        return IsSameName(name, settings_.search_distance.Name()) ||
               IsSameName(name, settings_.search_distance_units.Name());
      });
  if (!only_distance) return MergeProperties();
  // Needed even though built-in methods are not configured again: a method made later must not get
  // the old distance from the kept set.
  ForgetMethodProperties();
  if (!plugins_.HasCustom()) return S_OK;
  return Guard([&] { return plugins_.Configure(GetMethodProperties().Get(), true); });
}

// One set for all methods: an opened locator has more than a hundred of them. Those that are made between a change and
// the next Prepare get the change then, as all others do.
ComPtr<IPropertySet> Configuration::GetMethodProperties() {
  // The lock is held during the merge as well, so threads that come at the same time get one
  // common set instead of each making its own.
  std::lock_guard guard(method_properties_lock_);
  if (!method_properties_) method_properties_ = MergeMethodProperties();
  return method_properties_;
}

void Configuration::ForgetMethodProperties() {
  std::lock_guard guard(method_properties_lock_);
  // Drops only this object's reference. A set that GetMethodProperties has already returned lives
  // on with whoever holds it.
  method_properties_.Reset();
}

ComPtr<IPropertySet> Configuration::MergeMethodProperties() {
  const ComPtr<IPropertySet> merged =
      settings_.definition.Get()
          ? LE::MergeProperties(settings_.definition.Get(), settings_.locator.Get())
          : NewPropertySet();
  // Methods get no other default value.
  const LE::Setting<int32_t>& spelling = settings_.spelling_sensitivity;
  Variant value;
  // A value from either set is kept; only a missing one is filled in from the setting, so that
  // methods and GetSpellingSensitivity go by the same number.
  if (Failed(merged->GetProperty(spelling.Name().c_str(), value.Out()))) {
    Check(merged->SetProperty(spelling.Name().c_str(), Variant(spelling.Get())));
  }
  return merged;
}

HRESULT Configuration::MergeProperties() {
  // The old merged set has to go first, or GetMethodProperties would return it and the methods
  // would be configured without the change.
  ForgetMethodProperties();
  return Guard([&] { return plugins_.Configure(GetMethodProperties().Get()); });
}

HRESULT Configuration::GetPropertySet(IPropertySet** out) {
  return ComPtr<IPropertySet>(settings_.definition.Get()).CopyTo(out);
}

HRESULT Configuration::SetProperties(IPropertySet* properties) {
  return Guard([&] {
    // Null means no new values and only runs Prepare, which picks up changes made directly in the
    // set that GetPropertySet hands out.
    if (properties) {
      // Before a load there is no set to write to.
      if (!settings_.definition.Get()) return E_UNEXPECTED;
      ForgetMethodProperties();
      PropertySetIterator all;
      Check(all.Load(properties));
      for (size_t i = 0; i < all.Names().size(); ++i) {
        // Properties are written one by one over the present ones, and those not named keep their
        // values. If one fails, the earlier ones stay written.
        Check(settings_.definition.Get()->SetProperty(all.Names()[i], all.Values()[i]));
      }
    }
    return Prepare();
  });
}

HRESULT Configuration::SetSpatialReference(ICoordref* reference) {
  return Guard([&] {
    constexpr const char16_t* kName = u"Locator.SpatialReference";
    ComPtr<ISpatialReference> copy;
    Check(CopySpatialReference(reference, copy.Out()));
    Variant known;
    // An equal coordinate system ends here, which spares all methods a new configuration. The
    // comparison uses the stored property, not the caller's pointer, so an equal system in another
    // object counts as the same.
    if (reference_ && settings_.locator.Get()->GetProperty(kName, known.Out()) == S_OK &&
        VariantEqual(known, Variant(copy))) {
      return S_OK;
    }
    Check(settings_.locator.SetProperty(kName, Variant(copy)));
    // The property has the copy, while reference_ keeps the caller's object, which
    // GetSpatialReference returns. It is set only once the property was accepted.
    reference_ = ComPtr<ICoordref>(reference);
    return Prepare();
  });
}

HRESULT Configuration::GetSpatialReference(ICoordref** out) {
  return reference_ ? reference_.CopyTo(out) : E_UNEXPECTED;
}

HRESULT Configuration::GetMinimumMatchScore(double* out) {
  return HandOut<double>(settings_.minimum_match_score.Get(), out);
}

HRESULT Configuration::GetSpellingSensitivity(double* out) {
  // The setting is a whole number and is widened to the double of the interface.
  return HandOut<double>(settings_.spelling_sensitivity.Get(), out);
}

HRESULT Configuration::GetLanguageFieldIndex(int32_t* out) {
  if (!out) return E_POINTER;
  *out = -1;
  return Guard([&] {
    *out = FindName(field_names_, settings_.language_field_name.Get());
    // No such field is not a failure: the caller gets -1 with S_FALSE.
    return *out < 0 ? S_FALSE : S_OK;
  });
}

// ---- Plug-in methods ---------------------------------------------------------------------------

HRESULT Configuration::CreatePluginMethod(const char16_t* name, IPropertySet* properties,
                                          IPluginMethod** out) {
  // The method gets its own properties apart from the merged set that it shares with all other
  // methods.
  return Guard([&] { return plugins_.Create(name, properties, GetMethodProperties().Get(), out); });
}

Configuration::ReverseMethod* Configuration::FindReverseMethod(std::u16string_view name) {
  return FindByName(reverse_methods_, &ReverseMethod::name, name);
}

HRESULT Configuration::GetReverseGeocodingMethod(const char16_t* name, bool* use_spatial_search,
                                                 IPluginMethod** method_or_null) {
  if (!use_spatial_search || !method_or_null) return E_POINTER;
  *use_spatial_search = true;
  *method_or_null = nullptr;
  // An unknown name gives E_FAIL, with both outputs already at their defaults: spatial search on
  // and no method.
  const ReverseMethod* method = FindReverseMethod(ViewOf(name));
  if (!method) return E_FAIL;
  *use_spatial_search = method->use_spatial_search;
  return method->method.CopyTo(method_or_null);
}

// ---- The reference data ------------------------------------------------------------------------

String Configuration::GetBaseFolder() {
  String folder;
  // The result is not tested: without a DefaultPath the folder simply stays empty.
  GetPropertyAsString(settings_.definition.Get(), u"DefaultPath", &folder);
  return folder;
}

HRESULT Configuration::GetRefDataDescription(IQuery** out) {
  return GuardOut(out, [&] {
    if (!first_schema()) return E_UNEXPECTED;
    // Rows are built in layers: the reference row reads the source, the standardizer may wrap it
    // and replace some values, and the query takes the outermost one over. Each layer owns the one
    // below, hence the moves.
    std::unique_ptr<ConversionRow> row = CreateReferenceRow(*source_, this, GetBaseFolder());
    if (settings_.store_standardized_ref_data.Get()) {
      ComPtr<IStanParser> parser;
      Check(CreateStandardizer(true, parser.Out()));
      row = std::make_unique<BuildStandardizer>(std::move(row), std::move(parser), this);
    }
    auto query = MakeObject<TransformedRDQuery>(std::move(row), first_schema());
    // GetSpatialIndexDescs answers from this copy, so it has nothing to hand out until a
    // description was made here.
    spatial_indexes_ = query->spatial_indexes();
    return query.CopyTo<IQuery>(out);
  });
}

HRESULT Configuration::GetSpatialIndexDescs(IUnknownEnum** out) {
  if (spatial_indexes_.empty()) return S_FALSE;
  return GuardOut(out, [&] {
    auto list = MakeObject<BasicEnumerator<IUnknownEnum>>();
    for (const auto& index : spatial_indexes_) {
      list->Add(MakeObject<SpatialIndexDesc>(index.field, index.name, index.cells_per_x,
                                             index.cells_per_y));
    }
    return list.CopyTo(out);
  });
}

HRESULT Configuration::GetDataSourceMode(int32_t* out) {
  // Without schemas the data source was never bound, so is_live is asked only when there are some.
  return HandOut<int32_t>(schemas_.empty()     ? kNoSource
                          : source_->is_live() ? kLive
                                               : kIndexed,
                          out);
}

HRESULT Configuration::GetDataSourceName(IWorkspaceName** out) {
  return GuardOut(out, [&] {
    return source_ ? source_->CreateWorkspaceName(GetBaseFolder(), out) : E_UNEXPECTED;
  });
}

HRESULT Configuration::GetFieldNames(IStringEnum** out) { return HandOutItems(field_names_, out); }

HRESULT Configuration::GetFieldGrammarRefs(IStringEnum** out) {
  return GuardOut(out, [&] {
    StringArray names;
    // Every field gives an entry, even one with an empty reference, so the positions match those
    // of GetFieldNames.
    for (const FieldEntry& field : fields_) names.push_back(field.grammar_ref);
    return HandOutItems(names, out);
  });
}

StringArray Configuration::ListDictionaryRefs(bool searchable) const {
  StringArray refs;
  ForEachDictionary(first_schema(),
                    [&](const FieldReference& dictionary, const SchemaField& field) {
                      // Takes either the searched dictionaries or the others, leaves out
                      // virtualized fields and lists a repeated field once, at its first place.
                      // CreateDictionaryFieldQuery counts fields in this order.
                      if (dictionary.search != searchable || field.virtualized) return;
                      if (std::find(refs.begin(), refs.end(), dictionary.ref) == refs.end()) {
                        refs.push_back(dictionary.ref);
                      }
                    });
  return refs;
}

HRESULT Configuration::GetDictionaryGrammarRefs(IStringEnum** out, bool searchable) {
  return GuardOut(out, [&] {
    StringArray names;
    for (const String& ref : ListDictionaryRefs(searchable)) {
      String name;
      // The nearest schema that gives the field a symbol decides; one that has the field without a
      // symbol is passed over.
      for (const MappingSchema* at = first_schema(); at && name.empty(); at = at->base()) {
        if (const SchemaField* field = at->FindField(ref)) name = field->grammar_ref;
      }
      if (!name.empty()) {
        // A searched field without a symbol is refused rather than skipped, so that list keeps the
        // positions of ListDictionaryRefs. In the other list such fields are left out, and
        // positions may shift.
        names.push_back(std::move(name));
      } else if (searchable) {
        Refuse(nullptr, {u"field %s is searched, but no symbol of the grammar means it", ref});
      }
    }
    return HandOutItems(names, out);
  });
}

HRESULT Configuration::ListPerField(String FieldReference::*member, const char16_t* without,
                                    IStringEnum** out) {
  return GuardOut(out, [&] {
    std::vector<const FieldReference*> dictionaries;
    ForEachDictionary(first_schema(),
                      [&](const FieldReference& dictionary, const SchemaField& field) {
                        // These pointers go into the schemas, which stay unchanged after the load.
                        if (!field.virtualized) dictionaries.push_back(&dictionary);
                      });
    StringArray texts;
    for (const String& name : field_names_) {
      // The list holds pointers, so the result points to a pointer, which explains the double
      // access below. Fields without a dictionary get the substitute text, and the texts stay
      // parallel to GetFieldNames.
      const auto* const found = FindByName(dictionaries, &FieldReference::ref, name);
      texts.push_back(found ? (*found)->*member : without);
    }
    return HandOutItems(texts, out);
  });
}

HRESULT Configuration::GetFieldSeparatorLists(IStringEnum** out) {
  return ListPerField(&FieldReference::separator_list, u" ", out);
}

HRESULT Configuration::GetFieldSearchModes(IStringEnum** out) {
  return ListPerField(&FieldReference::search_mode, u"", out);
}

HRESULT Configuration::GetDictionaryInputField(const char16_t* field, BSTR* out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  const FieldReference* found = nullptr;
  ForEachIndex(first_schema(), [&](const MappingSchema& schema) {
    for (const FieldReference& dictionary : schema.index.dictionaries) {
      // The walk covers all indexes even after a hit, so the test of found keeps the nearest
      // dictionary. Unlike most names here, the field is compared exactly, letter case included.
      if (!found && dictionary.ref == ViewOf(field)) found = &dictionary;
    }
  });
  // An unknown field and a dictionary without an input field look the same to the caller: S_FALSE
  // and no text.
  return found && !found->input_field_ref.empty() ? HandOut(found->input_field_ref, out) : S_FALSE;
}

HRESULT Configuration::CreateDictionaryFieldQuery(int32_t field, IQuery** out, BSTR* table,
                                                  BSTR* object_id_field) {
  return Guard([&] {
    // The number counts searched dictionaries, not all fields: 0 is the first entry of this list,
    // whatever its place in GetFieldNames.
    const StringArray refs = ListDictionaryRefs(true);
    if (field < 0 || static_cast<size_t>(field) >= refs.size()) return E_FAIL;
    // The column is looked up in a single query, so a source with several queries, or with none,
    // is turned down.
    if (source_->queries().size() != 1) return E_UNEXPECTED;
    const QueryField* found =
        FindByName(source_->queries()[0].fields, &QueryField::ref, refs[field]);
    if (!found) return E_FAIL;
    return source_->CreateFieldQuery(found->column, GetBaseFolder(), out, table, object_id_field);
  });
}

HRESULT Configuration::GetUnmappedFieldRefs(IStringEnum** out) {
  return GuardOut(
      out, [&] { return HandOutItems(source_ ? source_->ListUnmapped() : StringArray(), out); });
}

// ---- Rows and answers --------------------------------------------------------------------------

namespace {

// The method of the first schema that has one that is switched on; null when there is none.
const VirtualValueMethod* FindGeometryMethod(const MappingSchema* first, IPropertySet* properties) {
  for (const MappingSchema* schema = first; schema; schema = schema->base()) {
    if (!schema->geometry_method) continue;
    const String& selector = schema->geometry_method->selector;
    // A method without a selector is always on. With one, it counts as off unless the property of
    // that name turns it on, and the search then goes on in the base schema.
    bool is_on = selector.empty();
    if (!is_on) GetPropertyAsBool(properties, selector.c_str(), &is_on);
    if (is_on) return &schema->geometry_method->method;
  }
  return nullptr;
}

const VirtualField* FindVirtualField(const MappingSchema* first, const String& name) {
  const VirtualField* found = nullptr;
  for (const MappingSchema* schema = first; schema && !found; schema = schema->base()) {
    found = schema->FindVirtualField(name);
  }
  return found;
}

}  // namespace

std::vector<int32_t> Configuration::ListStoredFields() const {
  // The shape comes first, then the fields that the indexes of the chain keep for reverse
  // relationships. Positions are those of field_names_, and a repeated field is not removed.
  std::vector<int32_t> fields{FindName(field_names_, u"Shape")};
  for (const MappingSchema* at = first_schema(); at; at = at->base()) {
    for (const FieldReference& reference : at->index.reverse_relationship) {
      fields.push_back(FindName(field_names_, reference.ref));
    }
  }
  return fields;
}

HRESULT Configuration::CreateVirtualRow(IVirtualRow** out) {
  return GuardOut(out, [&] {
    auto row = MakeObject<VirtualRow>();
    for (const FieldEntry& entry : fields_) {
      ComPtr<VirtualFieldBase> field;
      if (entry.state == FieldEntry::kVirtual) {
        // The schema's field is only a pattern. Each row names and binds a copy of its own, so
        // rows do not disturb each other.
        field = FindVirtualField(first_schema(), entry.name)->Copy();
      } else {
        field = MakeObject<RealField>(entry.scoring_method.get(), entry.empty_fits);
      }
      field->SetNames(entry.name, entry.grammar_ref);
      // Fields are added in the order of fields_, so a position in the row is also one in
      // field_names_. The names are set before, while the row does not have the field yet.
      row->AddField(std::move(field), this, field_names_);
    }
    // Chosen by the properties as they are now; a row that exists already keeps its method when
    // they change.
    const auto* geometry = FindGeometryMethod(first_schema(), settings_.definition.Get());
    if (geometry) row->SetGeometryMethod(*geometry, this, field_names_);
    return row.CopyTo<IVirtualRow>(out);
  });
}

HRESULT Configuration::CreateVirtualReverseRow(IVirtualRow** out) {
  return GuardOut(out, [&] {
    auto row = MakeObject<VirtualRow>();
    for (const FieldEntry& entry : fields_) {
      // Every field is a plain one here, also those that CreateVirtualRow would compute. There is
      // no scoring method and no geometry method either.
      ComPtr<VirtualFieldBase> field = MakeObject<RealField>();
      field->SetNames(entry.name, entry.grammar_ref);
      row->AddField(std::move(field), this, field_names_);
    }
    return row.CopyTo<IVirtualRow>(out);
  });
}

ComPtr<IXMLDOMNode> Configuration::FindOutputs() const {
  for (const MappingSchema* at = first_schema(); at; at = at->base()) {
    // The nearest schema with outputs replaces all others, and the locator's own element counts
    // only when the chain has none. Before a load the result is null.
    if (at->outputs) return at->outputs;
  }
  return locator_ ? FindUniqueChild(locator_.Get(), u"outputs") : nullptr;
}

HRESULT Configuration::ReadOutputs(OutputDefs* outputs) {
  return Guard([&] {
    if (!outputs) return E_INVALIDARG;
    // Clearing first lets a caller read into the same object again without doubling its outputs.
    outputs->Clear();
    outputs->ReadOutputs(FindOutputs().Get(), this);
    outputs->BindOutputs(this, field_names_);
    outputs->Select(settings_.definition.Get());
    return S_OK;
  });
}

HRESULT Configuration::CreateRankingStrategy(IRankingStrategy** out) {
  // Detach passes the only reference on to the caller.
  return GuardOut(out, [&] { *out = MakeObject<LocationBasedRankingStrategy>(ranking_).Detach(); });
}

HRESULT Configuration::FindCandidateFormatter(const char16_t* name,
                                              const CandidateFormatter** out) {
  if (!out) return E_POINTER;
  // A null name asks for the format of completer labels. What is handed out is the end of the
  // links and still belongs to the definition, so a user has to copy it before binding, as
  // CandidateFormatter::Of does.
  const CandidateFormatter* const found =
      FindByName(formats_, &CandidateFormatter::name, name ? name : u"format_completer_label");
  *out = found ? &found->Target() : nullptr;
  return found ? S_OK : S_FALSE;
}

HRESULT Configuration::GetCharacterEquivalencyTable(const char16_t* name,
                                                    ICharacterEquivalencyTable** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  const CharacterTable* found = FindByName(character_tables_, &CharacterTable::name, ViewOf(name));
  return found ? found->table.CopyTo(out) : E_FAIL;
}

// ---- Standardizing -----------------------------------------------------------------------------

ComPtr<IXMLDOMNode> Configuration::FindStandardization() const {
  for (const MappingSchema* schema = first_schema(); schema; schema = schema->base()) {
    // The element is looked up in the document again by the schema's name. If two schemas share a
    // name, the first in the document is taken.
    const ComPtr<IXMLDOMNode> element = SelectByName(
        document_.Get(), u"locators/locator/mapping_schemas/mapping_schema", schema->name);
    if (!element) continue;
    if (ComPtr<IXMLDOMNode> found = FindOnlyChild(element.Get(), u"standardization")) return found;
  }
  return nullptr;
}

HRESULT Configuration::CreateStandardizer(bool for_building, IStanParser** out) {
  return GuardOut(out, [&] {
    const ComPtr<IXMLDOMNode> element = FindStandardization();
    const char16_t* const use = for_building ? u"build" : u"tool";
    // The nearest standardization decides even when it lacks the part that is needed; the one of a
    // base schema is not tried then, and the request is refused.
    const ComPtr<IXMLDOMNode> parser = element ? FindUniqueChild(element.Get(), use) : nullptr;
    if (!parser) {
      Refuse(locator_.Get(), {u"no mapping schema has standardization/%s, which %s needs", use,
                              for_building ? Sentence(u"the setting StoreStandardizedRefData")
                                           : Sentence(u"the standardizing of single addresses")});
    }
    *out = MakeStandardizer(this, parser.Get(), for_building).Detach();
    return S_OK;
  });
}

HRESULT Configuration::CreateNormalizer(int32_t field, IStandardizer** out) {
  return GuardOut(out, [&] {
    if (!document_) return E_UNEXPECTED;
    if (field < 0 || static_cast<size_t>(field) >= fields_.size()) return E_FAIL;
    String aliases;
    // A field without a symbol skips the lookup and gets a normalizer without aliases, as does one
    // whose symbol names no alias list.
    if (const String& symbol = fields_[field].grammar_ref; !symbol.empty()) {
      bool is_unique = true;
      const ComPtr<IXMLDOMNode> def = SelectByName(
          document_.Get(), u"locators/locator/grammar/section/def", symbol, &is_unique);
      // Neither case makes a normalizer: an unknown symbol gives S_FALSE, and one with several
      // definitions gives S_OK. Callers have to look at the pointer and not only at the code.
      if (!def || !is_unique) return def ? S_OK : S_FALSE;
      if (const auto reference = FindOnlyChild(def.Get(), u"alias_list_ref")) {
        aliases = Attribute(reference.Get(), u"ref");
        const ComPtr<IXMLDOMNode> list = SelectByName(
            document_.Get(), u"locators/locator/grammar/section/alias_list", aliases, &is_unique);
        // The same rule for the alias list. is_unique is still true when this lookup starts,
        // because an ambiguous symbol has already returned.
        if (!list || !is_unique) return list ? S_OK : S_FALSE;
      }
    }
    *out = MakeNormalizer(this, document_.Get(), aliases).Detach();
    return S_OK;
  });
}

// ---- Beside a locator's file -------------------------------------------------------------------

HRESULT LoadLocatorXml(const char16_t* locator_path, IConfiguration** out) {
  if (!locator_path || !out) return E_INVALIDARG;
  *out = nullptr;
  return Guard([&] {
    FileSystemPath path(locator_path);
    // The definition lies beside the locator, under its name with this extension.
    path.SetExtension(u".loc.xml");
    auto definition = MakeObject<Configuration>();
    // On a failure the half-loaded object is released here and the caller's pointer stays null.
    if (HRESULT hr = definition->LoadFromFile(path.c_str()); Failed(hr)) return hr;
    return definition.CopyTo<IConfiguration>(out);
  });
}

}  // namespace LE

}  // namespace Vrel
