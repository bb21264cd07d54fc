// The classic locator: it matches directly against a table of streets, points or areas, with only a
// small index beside it.
//
//   ComPtr<ILocator> locator;
//   workspace->GetLocator(u"Streets", locator.Out());            // made from a style, see there
//   const auto address = NewPropertySet();
//   address->SetProperty(u"Street", Variant(u"150 Main St"));
//   ComPtr<IPropertySet> match;
//   HRESULT hr = locator.As<IAddressGeocoding>()->GeocodeAddress(address.Get(), match.Out());
//
// The matching is its library's (interfaces/classic/engine/locator_lib.h). A locator in an
// enterprise database has the same class with another "CLSID".
//
// Threads may share it; a lock runs their calls one after the other (StoredLocator). Matching a
// table runs beside them, with the settings that it began with.
#ifndef CLASSIC_ENGINE_ADDRESS_LOCATOR_H_
#define CLASSIC_ENGINE_ADDRESS_LOCATOR_H_

#include "interfaces/locators/address_candidates.h"
#include "interfaces/locators/advanced_geocoding.h"
#include "interfaces/locators/analyze_locator.h"
#include "interfaces/locators/batch_geocoding.h"
#include "interfaces/locators/geocoding_properties_impl.h"
#include "interfaces/locators/intersection_geocoding.h"
#include "interfaces/locators/locator_mem_mgr.h"
#include "interfaces/locators/map_extent_support.h"
#include "interfaces/locators/reverse_geocoding.h"
#include "locators/base/address_locator_base.h"
#include "locators/batch/batch_request.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

// The classes of stored locators: in folders, and in an enterprise database.
inline constexpr GUID kLocalAddressLocatorClass = Uuid("B5D3AB87-EED1-11D3-9F76-00C04F8ED1C4");
inline constexpr GUID kRulAddressLocatorClass = Uuid("04FCADCF-ED3B-11D2-9F48-00C04F8ED1C4");

class AddressLocator final
    : public TableMembers<
          WithFaces<AddressLocatorBase, IAdvancedGeocoding2, IBatchGeocoding,
                    IAdvancedIntersectionGeocoding, IAddressCandidates2, IReverseGeocoding,
                    IBatchLocateEvents, ILocatorMemMgr, IAnalyzeLocator, IMapExtentSupport>,
          E_POINTER> {
 public:
  explicit AddressLocator(IUnknown* outer = nullptr) : WithFaces(outer) {}

  // ---- Requests. Each may have a "searchExtent", except for standardized addresses ----
  // A required field without a value, under its name or alias: 0x80040204.
  HRESULT GeocodeAddress(IPropertySet* address, IPropertySet** match) override;
  HRESULT FindCandidates(IPropertySet* address, IArray** out) override;
  HRESULT FindMatchingCandidates(IPropertySet* address, IArray** out) override;
  // Only takes the address apart; no field is required. These and the next ones: null for none.
  HRESULT MatchAddressWithIntersectionFlag(IPropertySet* address, VARIANT_BOOL* is_intersection,
                                           IPropertySet** match) override;
  HRESULT DetectIntersection(IPropertySet* address, VARIANT_BOOL* out) override;
  HRESULT GeocodeStandardized(IPropertySet* address, IPropertySet** match) override;
  HRESULT FindStandardizedCandidates(IPropertySet* address, IArray** out) override;
  HRESULT GeocodeStandardizedIntersection(IPropertySet* address, IPropertySet** match) override;
  HRESULT FindStandardizedIntersections(IPropertySet* address, IArray** out) override;
  HRESULT ReverseGeocode(IPoint* point, VARIANT_BOOL intersection, IPropertySet** out) override;

  // ---- Tables: after a failure the output is as before, when it lies in a database ----
  HRESULT StandardizeTable(ITable* input, const char16_t* address_fields, const char16_t* filter,
                           IUnknown* output, const char16_t* output_fields,
                           IPropertySet* properties, ITrackCancel* tracker) override;
  // Between these two, the settings of the first request apply.
  HRESULT OnBatchStart() override;
  HRESULT OnBatchEnd() override;

  // ---- Fields: copies ----
  HRESULT GetAddressFields(IFields** out) override;
  HRESULT GetMatchFields(IFields** out) override;
  HRESULT GetCandidateFields(IFields** out) override;
  HRESULT GetIntersectionCandidateFields(IFields** out) override;
  // Those that users see, or all when there are none.
  HRESULT GetStandardizedFields(IFields** out) override;
  HRESULT GetStandardizedIntersectionFields(IFields** out) override;

  // ---- The locator itself ----
  HRESULT CheckLocatorValid() override;
  HRESULT SetMaxIndexCacheMemoryKB(int32_t kilobytes) override;
  HRESULT GetIndexSizeKB(int32_t* out) override;
  HRESULT AnalyzeForServerSharing(IMessageCollection* messages, int32_t flags,
                                  IUnknown* options) override;
  HRESULT AnalyzeForStandaloneSharing(IMessageCollection* messages) override;
  HRESULT GetLocatorName(ILocatorName** out) override;  // "owner.name" in a database

  HRESULT Clone(IUnknown** out) override;
  // Copies a classic locator. Any other source gives E_INVALIDARG and changes nothing.
  HRESULT Assign(IUnknown* source) override;
  HRESULT IsEqual(IUnknown* other, VARIANT_BOOL* out) override;
  HRESULT SetProperties(IPropertySet* properties) override;
  HRESULT SetAliasTable(ITableName* table) override;  // in a database: one of its own tables

 protected:
  HRESULT InternalQueryInterface(const GUID& iid, void** out) override;
  HRESULT MatchBatch(const BatchRequest& request) override;
  // E_UNEXPECTED for the words between two streets when it knows no crossings.
  HRESULT ReadSetting(const LocatorSetting& setting, Variant* out) override;
  HRESULT WriteSetting(const LocatorSetting& setting, const Variant& value) override;
  GUID ClassIdentifier() const override {
    return LiesInDatabase() ? kRulAddressLocatorClass : kLocalAddressLocatorClass;
  }
  const char16_t* GetErrorSource() const override { return u"\"vrelLocation.AddressLocator\""; }
  const char16_t* GetHelpFile() const override { return u"\"Zezazeraz.adi\""; }
  HRESULT GetPlaceNameAliasWorkspaceName(IWorkspaceName** out) override;
  HRESULT WriteReferenceMetadata(IPropertySet* metadata, VARIANT_BOOL with_reference_data) override;

 private:
  AddressLocator(const AddressLocator& other) : WithFaces(other) {}

  // The fields that the library describes, in the order of kFieldLists (.cpp).
  enum FieldList {
    kAddressFields,
    kMatchFields,
    kCandidateFields,
    kIntersectionFields,
    kStandardizedFields,
    kStandardizedIntersectionFields,
    kFieldListCount
  };
  // Asks the library once. Throws a StatusError.
  const ComPtr<IFields>& Fields(FieldList list);
  HRESULT CopyFields(FieldList list, IFields** out);
  HRESULT CopyVisibleFields(FieldList list, IFields** out);
  // Null for a shape field without one.
  ComPtr<ISpatialReference> ShapeReference();

  // The values of `address` for the fields of a list, matched as `mode` says.
  HRESULT Find(IPropertySet* address, FieldList inputs, const MatchMode& mode, IArray** out);
  HRESULT FindFirst(IPropertySet* address, FieldList inputs, const MatchMode& mode,
                    IPropertySet** out);
  Variant ReadValues(IPropertySet* address, FieldList inputs, const MatchMode& mode);
  ComPtr<IPropertySet> MakeUnmatchedAnswer();

  ComPtr<AddressLocator> CopyForTable();

  ComPtr<IFields> fields_[kFieldListCount];  // null until somebody asks
};

}  // namespace Vrel

#endif  // CLASSIC_ENGINE_ADDRESS_LOCATOR_H_
