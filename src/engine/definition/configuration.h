// The loaded definition of a locator: where its reference data is, what its index holds, how
// requests are read and answers written.
//
//   auto definition = MakeObject<LE::Configuration>();
//   if (HRESULT hr = definition->LoadFromFile(path); Failed(hr)) return hr;
//   definition->SetProperties(locator_properties);
//   definition->MergeProperties();                        // tells the plug-in methods
//
// A definition that cannot be loaded leaves a line in the diagnostic log; discard the object then.
// Threads: loading and changing properties need exclusive use. Afterwards many threads may read;
// each owns what it gets, except the reverse methods, which serve one parser at a time.
#ifndef ENGINE_DEFINITION_CONFIGURATION_H_
#define ENGINE_DEFINITION_CONFIGURATION_H_

#include <deque>

#include "engine/definition/definition_parts.h"
#include "engine/definition/keyed_text.h"
#include "engine/definition/locator_settings.h"
#include "engine/definition/output_defs.h"
#include "engine/definition/plugin_methods.h"
#include "engine/definition/ref_data_query.h"
#include "interfaces/engine/definition/character_equivalency_table.h"
#include "interfaces/index/search/coordref.h"
#include "platform/xml/xml.h"

namespace Vrel {

namespace LE {

// For parsers. Hosts have compiled IConfiguration, which gets no new members.
struct IComponentUse : IUnknown {
  static constexpr GUID kIid = Uuid("6E0B7C52-1D4F-4A83-9C35-E27A5B18F046");
  // False when no value can be an "input_component.…" of a candidate.
  virtual bool MayReadInputComponents() = 0;
};

class Configuration final : public ComObject<IConfiguration, IComponentUse> {
 public:
  Configuration() = default;

  // ---- What the classes of a locator use beside the interface ----------------------------------

  LocatorSettings& settings() { return settings_; }
  const String& version() const { return version_; }
  KeyedText& description() { return description_; }
  const RankingStrategy& ranking() const { return ranking_; }
  std::vector<int32_t> ListStoredFields() const;  // of each record of the index, and its shape
  // Whether a plug-in method was made that the engine does not bring with it.
  bool HasCustomPlugins() const { return plugins_.HasCustom(); }
  // Tells the plug-in methods which settings have changed, if any have.
  HRESULT Prepare();
  // Gives the current properties to all plug-in methods, also what was written into the set itself.
  HRESULT MergeProperties();

  // GetDocument then gives the shared one. Nobody needs the other one afterwards.
  HRESULT LoadFromParts(const DefinitionParts& parts);

  // How a point becomes an address.
  struct ReverseMethod {
    String name;
    bool use_spatial_search = true;
    ComPtr<IPluginMethod> method;  // may be null
    OutputDefs outputs;
  };
  ReverseMethod* FindReverseMethod(std::u16string_view name);

  // ---- IConfiguration --------------------------------------------------------------------------

  HRESULT LoadFromFile(const char16_t* path) override;
  HRESULT LoadFromDocument(IXMLDOMNode* document, const char16_t* style) override;
  HRESULT LoadFromString(const char16_t* xml) override;
  HRESULT Validate(const char16_t* schema_path) override;
  HRESULT GetDocument(IXMLDOMNode** out) override;

  HRESULT GetRefDataDescription(IQuery** out) override;
  HRESULT GetFieldNames(IStringEnum** out) override;
  HRESULT GetFieldGrammarRefs(IStringEnum** out) override;
  HRESULT CreateVirtualRow(IVirtualRow** out) override;
  HRESULT CreateVirtualReverseRow(IVirtualRow** out) override;
  HRESULT GetDictionaryGrammarRefs(IStringEnum** out, bool searchable) override;
  HRESULT GetFieldSeparatorLists(IStringEnum** out) override;
  HRESULT GetFieldSearchModes(IStringEnum** out) override;
  HRESULT CreateDictionaryFieldQuery(int32_t field, IQuery** out, BSTR* table,
                                     BSTR* object_id_field) override;

  HRESULT GetPropertySet(IPropertySet** out) override;
  HRESULT SetProperties(IPropertySet* properties) override;
  HRESULT SetSpatialReference(ICoordref* reference) override;
  HRESULT GetSpatialReference(ICoordref** out) override;

  HRESULT CreatePluginMethod(const char16_t* name, IPropertySet* properties,
                             IPluginMethod** out) override;
  HRESULT GetReverseGeocodingMethod(const char16_t* name, bool* use_spatial_search,
                                    IPluginMethod** method_or_null) override;
  HRESULT GetDataSourceMode(int32_t* out) override;
  HRESULT Reserved() override { return E_NOTIMPL; }
  HRESULT GetDataSourceName(IWorkspaceName** out) override;
  HRESULT CreateNormalizer(int32_t field, IStandardizer** out) override;
  HRESULT GetMinimumMatchScore(double* out) override;
  HRESULT GetSpellingSensitivity(double* out) override;
  HRESULT CreateStandardizer(bool for_building, IStanParser** out) override;
  HRESULT GetCharacterEquivalencyTable(const char16_t* name,
                                       ICharacterEquivalencyTable** out) override;
  HRESULT GetDictionaryInputField(const char16_t* field, BSTR* out) override;
  HRESULT ReadOutputs(OutputDefs* outputs) override;
  HRESULT CreateRankingStrategy(IRankingStrategy** out) override;
  HRESULT GetUnmappedFieldRefs(IStringEnum** out) override;
  HRESULT FindCandidateFormatter(const char16_t* name, const CandidateFormatter** out) override;
  HRESULT GetSpatialIndexDescs(IUnknownEnum** out) override;
  HRESULT GetLanguageFieldIndex(int32_t* out) override;
  bool MayReadInputComponents() override { return !shared_ || shared_->has_input_components; }

 private:
  // Loading, in this order.
  void Load(IXMLDOMNode* document, const char16_t* style, IXMLDOMNode* own_or_null = nullptr);
  void ReadMappingSchemas();
  void ResolveBase(MappingSchema* schema, size_t depth);
  void BindDataSource(IXMLDOMNode* locator, const char16_t* style);
  void ReadProperties(IXMLDOMNode* locator, bool with_schema);
  void ReadOutputFormats();
  void ReadReverseMethods();
  void ReadReverseMethods(IXMLDOMNode* element);
  void ReadReverseMethod(IXMLDOMNode* element, ReverseMethod* method);
  void TakeNamedReference();

  ComPtr<IXMLDOMNode> FindOutputs() const;
  const MappingSchema* first_schema() const { return source_ ? source_->schema() : nullptr; }
  HRESULT TellMethods();  // what has changed since the last Prepare
  String GetBaseFolder();
  ComPtr<IPropertySet> GetMethodProperties();  // the locator's, as methods see them
  ComPtr<IPropertySet> MergeMethodProperties();
  void ForgetMethodProperties();  // called whenever one of them changes
  // One text for each field: the member of its dictionary, or `without` when it has none.
  HRESULT ListPerField(String FieldReference::*member, const char16_t* without, IStringEnum** out);
  // The fields whose dictionary is searched, or is not.
  StringArray ListDictionaryRefs(bool searchable) const;
  ComPtr<IXMLDOMNode> FindStandardization() const;

  std::shared_ptr<const SharedDefinition> shared_;  // null for one that was loaded as a whole
  LocatorSettings settings_;
  String version_ = u"10.0";
  KeyedText description_;
  ComPtr<IXMLDOMDocument2> document_;
  ComPtr<IXMLDOMNode> locator_;  // locators/locator
  std::vector<CharacterTable> character_tables_;
  PluginMethods plugins_;
  std::mutex method_properties_lock_;
  ComPtr<IPropertySet> method_properties_;  // null until it is asked for
  std::deque<MappingSchema> schemas_;
  std::unique_ptr<DataSource> source_;  // set by the first attempt to load
  std::vector<FieldEntry> fields_;
  StringArray field_names_;
  RankingStrategy ranking_;
  std::deque<ReverseMethod> reverse_methods_;
  ComPtr<ICoordref> reference_;
  std::vector<TransformedRDQuery::SpatialIndex> spatial_indexes_;  // of the last description
  std::deque<CandidateFormatter> formats_;
};

// The definition of a locator beside its file, "<locator>.loc.xml".
HRESULT LoadLocatorXml(const char16_t* locator_path, IConfiguration** out);

}  // namespace LE

}  // namespace Vrel

#endif  // ENGINE_DEFINITION_CONFIGURATION_H_
