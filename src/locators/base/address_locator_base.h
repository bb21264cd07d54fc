// The base of the classic locators and their styles, which leave every request to a library. The
// property "CLSID" says which: the one for locators in folders, or the one for locators in an
// enterprise database.
//
//   Ref.File = ..\Ref\Streets.ref          the reference data are a file,
//   RD.Table = …                           or tables (reference_data_tables.h)
//   PlacenameAlias.Table = Landmarks       a table of place names
//
// A locator answers IReferenceDataFile or IReferenceDataTables, and the interfaces of database
// locators only when it is one. Without a library, requests give E_UNEXPECTED.
//
// The library reads the match mode from the locator's properties, so derived classes call it within
// WithMatchMode, and a locator serves one call at a time (see StoredLocator).
#ifndef LOCATORS_BASE_ADDRESS_LOCATOR_BASE_H_
#define LOCATORS_BASE_ADDRESS_LOCATOR_BASE_H_

#include <memory>
#include <optional>

#include "interfaces/classic/engine/locator_lib.h"
#include "interfaces/locators/locator_build_options.h"
#include "interfaces/locators/place_name_alias.h"
#include "interfaces/locators/reference_data_tables.h"
#include "interfaces/locators/simple_standardization.h"
#include "locators/base/barebone_locator.h"
#include "module/values/scoped_properties.h"
#include "platform/data/names.h"
#include "platform/data/workspace.h"
#include "styles/refdata/reference_data_tables.h"

namespace Vrel {

class AddressLocatorBase
    : public WithFaces<BareboneLocator, IReferenceDataTables, IReferenceDataFile2, IPlaceNameAlias,
                       ISimpleStandardization, IVrelLocatorBuildOptionsEdit> {
 public:
  // Keeps a copy and chooses the library anew. E_UNEXPECTED for another "CLSID".
  HRESULT SetProperties(IPropertySet* properties) override;

  // E_UNEXPECTED for a locator that lies in no database.
  HRESULT GetDatabaseWorkspace(IWorkspace** out) override;
  HRESULT SetDatabaseWorkspace(IWorkspace* workspace) override;

  HRESULT GetTables(IEnumReferenceDataTable** out) override;
  HRESULT AreTablesComplete(VARIANT_BOOL* out) override;
  HRESULT GetReferenceDataFile(BSTR* out) override;
  HRESULT SetReferenceDataFile(const char16_t* path) override;
  HRESULT GetReferenceDataFilters(IArray** out) override;
  HRESULT GetReferenceDataFilterClasses(IArray** out) override;

  HRESULT GetAliasTable(ITableName** out) override;
  HRESULT SetAliasTable(ITableName* table) override;  // a failure leaves the old one
  HRESULT GetAliasColumn(BSTR* out) override;         // null when it is not set
  HRESULT SetAliasColumn(const char16_t* column) override;
  HRESULT GetAddressColumns(BSTR* out) override;  // the same
  HRESULT SetAddressColumns(const char16_t* columns) override;
  HRESULT GetDefaultFieldNames(VARIANT* out) override;
  HRESULT SetDefaultFieldNames(const VARIANT& names) override;

  HRESULT StandardizeTable(ITable* input, const char16_t* address_fields, const char16_t* filter,
                           IUnknown* output, const char16_t* output_fields,
                           IPropertySet* properties, ITrackCancel* tracker) override;
  HRESULT GetStandardizationFields(IFields** out) override;
  HRESULT StandardizeAddress(const char16_t* address, IPropertySet** out) override;

  HRESULT GetStoreStandardizedRefData(VARIANT_BOOL* out) override {
    return BareboneLocator::GetStoreStandardizedRefData(out);
  }
  HRESULT SetStoreStandardizedRefData(VARIANT_BOOL store) override {
    return BareboneLocator::SetStoreStandardizedRefData(store);
  }
  HRESULT GetEmbedGeocodingRules(VARIANT_BOOL* out) override {
    return BareboneLocator::GetEmbedGeocodingRules(out);
  }
  HRESULT SetEmbedGeocodingRules(VARIANT_BOOL embed) override {
    return BareboneLocator::SetEmbedGeocodingRules(embed);
  }
  HRESULT GetGeodatabaseVersion(BSTR* out) override;
  HRESULT SetGeodatabaseVersion(const char16_t* version) override;

  // The library does what has to be done.
  HRESULT OnCreate(int32_t reason, int32_t reserved, const char16_t* keyword,
                   ITrackCancel* tracker) override;
  HRESULT OnDelete(int32_t reserved) override;
  HRESULT OnRename(const char16_t* new_name, int32_t reserved) override;
  HRESULT OnCopy(ILocatorWorkspace* target, const char16_t* new_name, IPropertySet* properties,
                 const char16_t* keyword, ITrackCancel* tracker) override;

 protected:
  using WithFaces::WithFaces;
  // The copy has no library, tables or workspace until it gets its properties.
  AddressLocatorBase(const AddressLocatorBase& other)
      : WithFaces(other), is_database_locator_(other.is_database_locator_) {}

  HRESULT InternalQueryInterface(const GUID& iid, void** out) override;
  bool LiesInDatabase() const override { return is_database_locator_; }
  HRESULT ConvertStoredPaths(bool relative, const String& folder) override;
  // The workspace of the alias table, by "PlacenameAlias.WorkspaceString". When it is null, reading
  // the table gives E_FAIL.
  virtual HRESULT GetPlaceNameAliasWorkspaceName(IWorkspaceName** out);
  // Takes over which fields hosts have chosen in the tables of another locator or style.
  HRESULT CopyReferenceDataTables(IUnknown* source);

  // How the library is to match.
  struct MatchMode {
    // Match addresses; only take them apart; match what was taken apart.
    enum Mode : int32_t { kMatch = 0, kStandardize = 1, kStandardized = 2 };
    enum AddressType : int32_t { kEither = 0, kAddress = 1, kIntersection = 2 };
    int32_t mode = kMatch;
    int32_t input_address_type = kAddress;
    std::optional<bool> candidates;
  };
  // Calls `ask(library, locator)` with the mode set in the properties. During the call the library
  // may ask the locator for its fields, which sets another mode for that time.
  template <class Ask>
  HRESULT WithMatchMode(const MatchMode& mode, Ask ask) {
    const Turn turn(lock_);
    if (!library_) return E_UNEXPECTED;
    return Guard([&] {
      const ComPtr<ILocatorLib> library = library_;
      ScopedProperties properties(&properties_);
      SetMatchMode(mode, &properties);
      return ask(library.Get(), static_cast<ILocator2*>(this));
    });
  }

  ComPtr<ILocatorLib> library_;  // may be null
  bool supports_intersections_ = false;

 private:
  HRESULT ChooseLibrary();
  HRESULT ConnectDatabaseLibrary(IWorkspace* workspace);
  HRESULT MakeReferenceDataTables();
  static void SetMatchMode(const MatchMode& mode, ScopedProperties* properties);
  HRESULT MakeAliasDescription(ITableName* table, String* text);
  // Calls `change(library, properties)` with a copy of the properties. The library may be null.
  template <class Change>
  HRESULT ChangeIndex(Change change);

  bool has_reference_file_ = false;
  bool is_database_locator_ = false;
  std::unique_ptr<ReferenceDataTables> tables_;
};

}  // namespace Vrel

#endif  // LOCATORS_BASE_ADDRESS_LOCATOR_BASE_H_
