// The base of the classes that run on the engine: the file-based locator and the locator style. It
// keeps the locator's definition and answers what hosts ask and set of it: scores, offsets, input
// fields, reference tables, place names, categories.
//
//   class OrimundLocator final : public WithFaces<OrimundLocatorBase, IAddressGeocoding, …> {
//    protected:
//     // Once before the first use, and after new properties.
//     HRESULT Initialize() override {
//       engine_ = MakeObject<LE::Configuration>();
//       …
//       input_fields_ = …
//       return S_OK;
//     }
//     HRESULT ReleaseEngine() override { …; return OrimundLocatorBase::ReleaseEngine(); }
//   };
//
// Settings are typed properties of the definition. A changed one counts at once here, and for the
// plug-in methods at the next call of EnsureInitialized.
// Threads take turns, see StoredLocator.
#ifndef LOCATORS_BASE_ORIMUND_LOCATOR_BASE_H_
#define LOCATORS_BASE_ORIMUND_LOCATOR_BASE_H_

#include <vector>

#include "engine/definition/configuration.h"
#include "interfaces/engine/parser/stan_parser.h"
#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/locator_build_options.h"
#include "interfaces/locators/locator_metadata.h"
#include "interfaces/locators/place_name_alias.h"
#include "interfaces/locators/reference_data_tables.h"
#include "interfaces/locators/reverse_geocoding_properties.h"
#include "interfaces/locators/simple_standardization.h"
#include "interfaces/locators/single_line_address_input.h"
#include "locators/base/category_support.h"
#include "locators/base/minimal_locator.h"
#include "platform/data/workspace.h"
#include "styles/place_name_alias_support.h"
#include "styles/table_role_info.h"

namespace Vrel {

struct IXMLDOMNode;

class OrimundLocatorBase
    : public WithFaces<MinimalLocator, IReferenceDataTables, IPlaceNameAlias,
                       ISimpleStandardization, IVrelLocatorBuildOptionsEdit,
                       ISingleLineAddressInput, IGeocodingProperties2, IReverseGeocodingProperties,
                       IVrelLocatorReleaseInfo, ILocatorMetadata, CategorySupportMixin>,
      protected LE::PlaceNameAliasSupport {
 public:
  // ---- Copying and comparing -------------------------------------------------------------------

  HRESULT Clone(IUnknown** out) override;
  // Properties, name, category, description, workspace and search distance.
  HRESULT Assign(IUnknown* source) override;
  HRESULT IsEqual(IUnknown* other, VARIANT_BOOL* out) override;  // the same, but the workspace
  HRESULT IsIdentical(IUnknown* other, VARIANT_BOOL* out) override;

  // ---- Properties and database -----------------------------------------------------------------

  // Keeps a copy; the definition is read anew at the next use.
  HRESULT SetProperties(IPropertySet* properties) override;
  HRESULT GetOwnerName(BSTR* out) override;
  HRESULT SetOwnerName(const char16_t* owner) override;
  HRESULT GetDatabaseWorkspace(IWorkspace** out) override;
  HRESULT SetDatabaseWorkspace(IWorkspace* workspace) override;

  // ---- Reference data --------------------------------------------------------------------------

  HRESULT GetTables(IEnumReferenceDataTable** out) override;
  HRESULT AreTablesComplete(VARIANT_BOOL* out) override;

  HRESULT GetAliasTable(ITableName** out) override;
  HRESULT SetAliasTable(ITableName* table) override;
  HRESULT GetAliasColumn(BSTR* out) override;
  HRESULT SetAliasColumn(const char16_t* column) override;
  HRESULT GetAddressColumns(BSTR* out) override;
  HRESULT SetAddressColumns(const char16_t* columns) override;
  HRESULT GetDefaultFieldNames(VARIANT* out) override;
  HRESULT SetDefaultFieldNames(const VARIANT& names) override;

  HRESULT GetStoreStandardizedRefData(VARIANT_BOOL* out) override {
    return Get(&Settings::store_standardized_ref_data, out);
  }
  HRESULT SetStoreStandardizedRefData(VARIANT_BOOL store) override {
    return Set(&Settings::store_standardized_ref_data, store != 0);
  }
  HRESULT GetEmbedGeocodingRules(VARIANT_BOOL* out) override;       // always
  HRESULT SetEmbedGeocodingRules(VARIANT_BOOL embed) override;      // S_FALSE for false
  HRESULT GetGeodatabaseVersion(BSTR* out) override;                // null when it is not set
  HRESULT SetGeodatabaseVersion(const char16_t* version) override;  // empty removes it

  // ---- Requests --------------------------------------------------------------------------------

  HRESULT GetAddressFields(IFields** out) override;
  HRESULT GetDefaultInputFieldNames(const char16_t* field, VARIANT* out) override;
  HRESULT SetDefaultInputFieldNames(const char16_t* field, const VARIANT& names) override;
  HRESULT GetSingleLineAddressField(IField** out) override;
  HRESULT GetSingleLineFieldNames(VARIANT* out) override;

  HRESULT StandardizeTable(ITable* input, const char16_t* address_fields, const char16_t* filter,
                           IUnknown* output, const char16_t* output_fields,
                           IPropertySet* properties, ITrackCancel* tracker) override;
  HRESULT GetStandardizationFields(IFields** out) override;
  HRESULT StandardizeAddress(const char16_t* address, IPropertySet** out) override;

  // ---- Settings: values are taken as they come -------------------------------------------------

  HRESULT GetMinimumMatchScore(int32_t* out) override {
    return Get(&Settings::minimum_match_score, out);
  }
  HRESULT SetMinimumMatchScore(int32_t score) override {
    return Set(&Settings::minimum_match_score, score);
  }
  HRESULT GetMinimumCandidateScore(int32_t* out) override {
    return Get(&Settings::minimum_candidate_score, out);
  }
  HRESULT SetMinimumCandidateScore(int32_t score) override {
    return Set(&Settings::minimum_candidate_score, score);
  }
  HRESULT GetSpellingSensitivity(int32_t* out) override {
    return Get(&Settings::spelling_sensitivity, out);
  }
  HRESULT SetSpellingSensitivity(int32_t sensitivity) override {
    return Set(&Settings::spelling_sensitivity, sensitivity);
  }
  HRESULT GetEndOffset(int32_t* out) override;  // rounded
  HRESULT SetEndOffset(int32_t percent) override {
    return Set(&Settings::end_offset, static_cast<double>(percent));
  }
  HRESULT GetEndOffsetDistance(double* out) override { return Get(&Settings::end_offset, out); }
  HRESULT SetEndOffsetDistance(double distance) override {
    return Set(&Settings::end_offset, distance);
  }
  HRESULT GetEndOffsetUnits(int32_t* out) override {
    return GetUnits(&Settings::end_offset_units, out);
  }
  HRESULT SetEndOffsetUnits(int32_t units) override {
    return SetUnits(&Settings::end_offset_units, units);
  }
  HRESULT GetSideOffset(double* out) override { return Get(&Settings::side_offset, out); }
  HRESULT SetSideOffset(double distance) override { return Set(&Settings::side_offset, distance); }
  HRESULT GetSideOffsetUnits(int32_t* out) override {
    return GetUnits(&Settings::side_offset_units, out);
  }
  HRESULT SetSideOffsetUnits(int32_t units) override {
    return SetUnits(&Settings::side_offset_units, units);
  }
  HRESULT GetReverseDistance(double* out) override { return Get(&Settings::search_distance, out); }
  HRESULT SetReverseDistance(double distance) override {
    return Set(&Settings::search_distance, distance);
  }
  HRESULT GetReverseDistanceUnits(int32_t* out) override {
    return GetUnits(&Settings::search_distance_units, out);
  }
  HRESULT SetReverseDistanceUnits(int32_t units) override {
    return SetUnits(&Settings::search_distance_units, units);
  }

  HRESULT GetWriteXYCoordFields(VARIANT_BOOL* out) override {
    return Get(&Settings::write_xy_coord_fields, out);
  }
  HRESULT SetWriteXYCoordFields(VARIANT_BOOL write) override {
    return Set(&Settings::write_xy_coord_fields, write != 0);
  }
  HRESULT GetWriteStandardizedAddressField(VARIANT_BOOL* out) override;  // E_NOTIMPL, as its setter
  HRESULT SetWriteStandardizedAddressField(VARIANT_BOOL) override { return E_NOTIMPL; }
  HRESULT GetWriteReferenceIDField(VARIANT_BOOL* out) override {
    return Get(&Settings::write_reference_id_field, out);
  }
  HRESULT SetWriteReferenceIDField(VARIANT_BOOL write) override {
    return Set(&Settings::write_reference_id_field, write != 0);
  }
  HRESULT GetWritePercentAlongField(VARIANT_BOOL* out) override {
    return Get(&Settings::write_percent_along_field, out);
  }
  HRESULT SetWritePercentAlongField(VARIANT_BOOL write) override {
    return Set(&Settings::write_percent_along_field, write != 0);
  }
  HRESULT GetMatchIfScoresTie(VARIANT_BOOL* out) override {
    return Get(&Settings::match_if_scores_tie, out);
  }
  HRESULT SetMatchIfScoresTie(VARIANT_BOOL match) override {
    return Set(&Settings::match_if_scores_tie, match != 0);
  }
  HRESULT GetUseRelativePaths(VARIANT_BOOL* out) override {
    return Get(&Settings::use_relative_paths, out);
  }
  HRESULT SetUseRelativePaths(VARIANT_BOOL relative) override {
    return Set(&Settings::use_relative_paths, relative != 0);
  }
  HRESULT GetIntersectionConnectors(BSTR* out) override;
  HRESULT SetIntersectionConnectors(const char16_t* connectors) override;

  // ---- Version and definition ------------------------------------------------------------------

  HRESULT GetVersion(BSTR* out) override;
  HRESULT GetLocatorUiNode(IXMLDOMNode** out) override;  // of a definition that is loaded already

 protected:
  using Settings = LE::LocatorSettings;
  using WithFaces::WithFaces;

  // Makes `engine_` and what goes with it. The call that needed it returns its failure, and the
  // next call tries again.
  virtual HRESULT Initialize() = 0;
  // Called before a change to anything that a running table reads. Fails while a table is running.
  virtual HRESULT PrepareChange() { return S_OK; }
  // Drops the definition: the next use initializes anew. Input fields, table roles and place names
  // stay, since hosts change them.
  virtual HRESULT ReleaseEngine();

  // With `prepare`, changed settings reach the plug-in methods too.
  HRESULT EnsureInitialized(bool prepare = true);
  // ---- Writing back into a definition (definition_write_back.cpp) ------------------------------
  //
  // What hosts have set and assigned, into the elements of a definition that will be saved. The
  // elements may belong to another document than the engine's. After a failure some of them are
  // written and some not: work on a copy.

  // Writes into `locator` the properties, the table of place names, and the names by which columns
  // of a host's table are recognized as inputs.
  HRESULT WriteLocatorSettings(IXMLDOMNode* locator);
  // Writes the names of its table and fields into a `table_role` of the element `table_roles`.
  HRESULT WriteTableRole(IXMLDOMNode* table_role);
  // Writes into `data_source` the tables and columns of its queries, and their workspace. A query
  // over an optional table that nobody has assigned is removed. E_FAIL when a required one is not
  // there, or when the tables lie in different workspaces.
  HRESULT WriteQueries(IXMLDOMNode* data_source);

  bool HasReferenceDataTables() {
    const Turn turn(lock_);
    return Succeeded(EnsureInitialized()) && !table_roles_.empty();
  }
  bool SupportsIntersections();

  // IReferenceDataTables is answered only when there are tables.
  HRESULT InternalQueryInterface(const GUID& iid, void** out) override;

  ComPtr<LE::Configuration> engine_;
  ComPtr<IFields> input_fields_;
  ComPtr<IField> default_input_field_;     // takes a whole address
  ComPtr<IPropertySet> recognized_names_;  // by the names of the input fields
  std::vector<ComPtr<LE::TableRoleInfo>> table_roles_;
  ComPtr<IStanParser> tool_standardizer_;  // made when it is first needed

 private:
  template <class T, class Out>
  HRESULT Get(CachedProperty<T> Settings::*setting, Out* out);
  template <class T>
  HRESULT Set(CachedProperty<T> Settings::*setting, const T& value);
  HRESULT GetUnits(CachedProperty<String> Settings::*setting, int32_t* out);
  HRESULT SetUnits(CachedProperty<String> Settings::*setting, int32_t units);
  HRESULT EnsureStandardizer();
  HRESULT WriteRecognizedNames(IXMLDOMNode* input);
  static VARIANT_BOOL Flag(bool value) { return value ? VARIANT_TRUE : VARIANT_FALSE; }

  String owner_name_;
  ComPtr<IWorkspace> database_workspace_;
  bool is_initialized_ = false;
};

template <class T, class Out>
HRESULT OrimundLocatorBase::Get(CachedProperty<T> Settings::*setting, Out* out) {
  if (!out) return E_POINTER;
  if constexpr (std::is_same_v<T, bool>) *out = VARIANT_FALSE;
  const Turn turn(lock_);
  return Guard([&] {
    Check(EnsureInitialized(/*prepare=*/false));
    const T value = (engine_->settings().*setting).Get();
    if constexpr (std::is_same_v<T, bool>) {
      *out = Flag(value);
    } else {
      *out = value;
    }
  });
}

template <class T>
HRESULT OrimundLocatorBase::Set(CachedProperty<T> Settings::*setting, const T& value) {
  const Turn turn(lock_);
  return Guard([&] {
    Check(EnsureInitialized(/*prepare=*/false));
    CachedProperty<T>& stored = engine_->settings().*setting;
    const char16_t* name = stored.Name().c_str();
    Variant old;
    if (Failed(engine_->settings().definition.Get()->GetProperty(name, old.Out())) ||
        stored.Get() != value) {
      Check(PrepareChange());
      Check(stored.Set(value));
      ++setting_changes_;
    }
    // The definition of a style is its template's. A locator that is made from it gets what hosts
    // have set by the properties.
    return is_style_ ? properties_->SetProperty(name, Variant(value)) : S_OK;
  });
}

}  // namespace Vrel

#endif  // LOCATORS_BASE_ORIMUND_LOCATOR_BASE_H_
