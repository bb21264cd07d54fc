// A feature class of points that a host has matched from a table of addresses, with the locator
// that is attached to it. When an address is edited, its feature is matched again or marked as
// unmatched; a new address gets a feature.
//
// The host's properties of the extension:
//
//   OriginalAddressFieldNames   the fields of the address table, in the order of the attached
//                               locator's input columns; an empty one leaves its column empty
//   UpdateOnEdit                false: edits are ignored (default true)
//   UnmatchOnly                 false: an edited address is matched again; true, the default: its
//                               feature only loses its place
#ifndef CLASSIC_INTEGRATION_GEOCODED_FEATURE_CLASS_H_
#define CLASSIC_INTEGRATION_GEOCODED_FEATURE_CLASS_H_

#include "classic/integration/table_extension.h"
#include "interfaces/locators/address_geocoding.h"

namespace Vrel {

struct IGeocodedFeatureClass : IUnknown {
  static constexpr GUID kIid = Uuid("0C79CAA6-CDEF-11D3-9F6E-00C04F8ED1C4");
  // Whether a field of the row's address was set since it was fetched.
  virtual HRESULT HasAddressChanged(IRow* address, IRow* feature, VARIANT_BOOL* out) = 0;
  // Gives the feature the address and its place, without storing it.
  virtual HRESULT RematchFeature(IRow* address, IRow* feature) = 0;
};

inline constexpr GUID kGeocodedFeatureClassExtensionClass =
    Uuid("0C79CAA5-CDEF-11D3-9F6E-00C04F8ED1C4");
class GeocodedFeatureClassExtension final
    : public WithFaces<TableExtension, IFeatureClassExtension, IGeocodedFeatureClass> {
 public:
  explicit GeocodedFeatureClassExtension(IUnknown* outer = nullptr) : WithFaces(outer) {}

  HRESULT HasAddressChanged(IRow* address, IRow* feature, VARIANT_BOOL* out) override;
  HRESULT RematchFeature(IRow* address, IRow* feature) override;

 protected:
  GUID ClassIdentifier() const override { return kGeocodedFeatureClassExtensionClass; }
  const char16_t* GetErrorSource() const override {
    return u"\"vrelLocation.GeocodedFeatureClassExtension\"";
  }
  // Without an attached locator the settings are not read, which is no failure.
  void ReadSettings(IPropertySet* properties) override;
  void FillRow(IRow* address, IRow* feature) override;

 private:
  bool FindLocator();
  void LoadInputNames();
  void CopyAddress(IRow* address, IRow* feature, IPropertySet* request) const;

  ComPtr<IAddressGeocoding> locator_;
  StringArray column_names_;      // of the feature class, for each part of an address
  std::vector<int32_t> columns_;  // -1 for a field of the locator that has none
  StringArray address_fields_;    // of the address table, position by position
  StringArray input_names_;       // of the locator; read when addresses are matched
  bool has_settings_ = false;     // all of them; without, no feature is made or changed
  bool update_on_edit_ = true;
  bool unmatch_only_ = true;
};

inline constexpr GUID kGeocodedFeatureClass = Uuid("0C79CAA4-CDEF-11D3-9F6E-00C04F8ED1C4");
class GeocodedFeature final : public RelatedRow {
 public:
  explicit GeocodedFeature(IUnknown* outer = nullptr) : RelatedRow(outer, kFeatureRowClass) {}

 protected:
  GUID ClassIdentifier() const override { return kGeocodedFeatureClass; }
  bool Follow(IClassExtension* extension, IRow* address, IRow* feature) override;
};

}  // namespace Vrel

#endif  // CLASSIC_INTEGRATION_GEOCODED_FEATURE_CLASS_H_
