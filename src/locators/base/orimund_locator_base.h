// The base of the classes that run on the engine: the file-based locator and the locator style. It
// keeps the locator's definition and answers what hosts ask and set of it: scores, offsets, input
// fields, reference tables, place names, categories.
//
//   class OrimundLocator final : public WithFaces<OrimundLocatorBase, IAddressGeocoding, …> {
//    protected:
//     // Once before the first use, and after new properties.
//     HRESULT Initialize() override {
//       definition_ = MakeObject<LE::Configuration>();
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
#include "interfaces/locators/locator_metadata.h"
#include "interfaces/locators/place_name_alias.h"
#include "interfaces/locators/reference_data_tables.h"
#include "interfaces/locators/simple_standardization.h"
#include "interfaces/locators/single_line_address_input.h"
#include "locators/base/category_support.h"
#include "locators/base/locator_setting.h"
#include "locators/base/minimal_locator.h"
#include "platform/data/workspace.h"
#include "styles/place_name_alias_support.h"
#include "styles/table_role_info.h"

namespace Vrel {

struct IXMLDOMNode;

class OrimundLocatorBase
    : public WithSettings<MinimalLocator, IReferenceDataTables, IPlaceNameAlias,
                          ISimpleStandardization, IVrelLocatorBuildOptionsEdit,
                          ISingleLineAddressInput, IGeocodingProperties2, IVrelLocatorReleaseInfo,
                          ILocatorMetadata, CategorySupportMixin>,
      protected LE::PlaceNameAliasSupport {
 public:
  // ---- Copying, comparing and properties -------------------------------------------------------

  HRESULT Clone(IUnknown** out) override;
  HRESULT Assign(IUnknown* source) override;  // the workspace, too; E_NOINTERFACE for no locator
  // What is no locator is another one. Both answer S_OK then, unlike other locators.
  HRESULT IsEqual(IUnknown* other, VARIANT_BOOL* out) override;
  HRESULT IsIdentical(IUnknown* other, VARIANT_BOOL* out) override;
  // Keeps a copy; the definition is read anew at the next use.
  HRESULT SetProperties(IPropertySet* properties) override;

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

  // ---- Version and definition ------------------------------------------------------------------

  HRESULT GetVersion(BSTR* out) override;
  HRESULT GetLocatorUiNode(IXMLDOMNode** out) override;  // of a definition that is loaded already

 protected:
  using WithFaces::WithFaces;

  // Makes `definition_` and what goes with it. The call that needed it returns its failure, and the
  // next call tries again.
  virtual HRESULT Initialize() = 0;
  // Called before a change to anything that a running table reads. Fails while a table is running.
  virtual HRESULT PrepareChange() { return S_OK; }
  // Drops the definition: the next use initializes anew. Input fields, table roles and place names
  // stay, since hosts change them.
  virtual HRESULT ReleaseEngine();

  // With `prepare`, changed settings reach the plug-in methods too.
  HRESULT EnsureInitialized(bool prepare = true);
  // InTurn for a member that needs the definition.
  template <class T, class Body>
  HRESULT WhenReady(T* out, Body&& body) {
    return InTurn(out, [&] {
      Check(EnsureInitialized());
      return body();
    });
  }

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

  // Values are taken as they come. E_NOTIMPL for "WriteStandardizedAddressField", and E_UNEXPECTED
  // for the words between two streets when the locator knows no crossings.
  HRESULT ReadSetting(const LocatorSetting& setting, Variant* out) override;
  HRESULT WriteSetting(const LocatorSetting& setting, const Variant& value) override;

  // IReferenceDataTables is answered only when there are tables.
  HRESULT InternalQueryInterface(const GUID& iid, void** out) override;

  ComPtr<LE::Configuration> definition_;
  ComPtr<IFields> input_fields_;
  ComPtr<IField> default_input_field_;     // takes a whole address
  ComPtr<IPropertySet> recognized_names_;  // by the names of the input fields
  std::vector<ComPtr<LE::TableRoleInfo>> table_roles_;
  ComPtr<IStanParser> tool_standardizer_;  // null until then

 private:
  IStanParser* Standardizer();  // made when it is first needed; throws
  HRESULT WriteRecognizedNames(IXMLDOMNode* input);

  bool is_initialized_ = false;
};

}  // namespace Vrel

#endif  // LOCATORS_BASE_ORIMUND_LOCATOR_BASE_H_
