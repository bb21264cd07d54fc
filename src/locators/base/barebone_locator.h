// The settings of geocoding that classic and composite locators share. Each is kept only as a
// property of the locator: a setting that the locator was not stored with cannot be set.
//
//   "MinimumMatchScore" = 85                 "SideOffsetUnits" = "Feet"
//   "WriteXYCoordFields" = "True"            "FieldNames.1" = "City", "Town"
//
// The last one holds the column names for the second of the address fields, which stand as lists of
// equal length in "Fields", "FieldAliases", "FieldsRequired" and "FieldSizes".
//
// Threads take turns, see StoredLocator.
#ifndef LOCATORS_BASE_BAREBONE_LOCATOR_H_
#define LOCATORS_BASE_BAREBONE_LOCATOR_H_

#include "interfaces/locators/locator_metadata.h"
#include "locators/base/locator_setting.h"
#include "locators/base/minimal_locator.h"
#include "platform/core/values.h"

namespace Vrel {

class BareboneLocator : public WithSettings<MinimalLocator, IGeocodingProperties,
                                            IVrelLocatorReleaseInfo, ILocatorMetadata> {
 public:
  // GetAddressFields is the concrete class's; most answer CreateAddressFields.
  HRESULT GetDefaultInputFieldNames(const char16_t* field, VARIANT* out) override;
  HRESULT SetDefaultInputFieldNames(const char16_t* field, const VARIANT& names) override;

  // Stores the paths in the properties anew.
  HRESULT SetUseRelativePaths(VARIANT_BOOL relative) override;

  uint64_t CountSettingChanges() override;
  HRESULT GetVersion(BSTR* out) override;
  // All properties but secrets and its own place, below "Vrel/Locator/Properties": that of "RD.1st.Field" is
  // "RD/_1st/Field" there.
  HRESULT UpdateMetadata(IPropertySet* metadata, VARIANT_BOOL with_reference_data,
                         IPropertySet** out) override;
  HRESULT GetLocatorUiNode(IXMLDOMNode** out) override;

 protected:
  using WithFaces::WithFaces;

  // The fields of the answers; the locator's metadata tell their spatial reference. A class that
  // answers IAddressGeocoding overrides both at once.
  virtual HRESULT GetMatchFields(IFields**) { return E_FAIL; }
  virtual bool HasParticipants() const { return false; }
  // Before a setting gets another value. A failure refuses it.
  virtual HRESULT PrepareChange() { return S_OK; }
  // Writes the paths in the properties relative to the folder, or absolute.
  virtual HRESULT ConvertStoredPaths(bool relative, const String& folder) = 0;
  // Adds what the locator knows of its reference data to its metadata.
  virtual HRESULT WriteReferenceMetadata(IPropertySet*, VARIANT_BOOL /*with_reference_data*/) {
    return S_OK;
  }

  // The address fields as the properties describe them. 0x8004020A when the lists do not fit.
  HRESULT CreateAddressFields(IFields** out);

  // A property is read as 0, false or empty when it is absent, with the property set's failure.
  // E_UNEXPECTED for setting one that is absent, and E_INVALIDARG for a value out of range.
  HRESULT ReadSetting(const LocatorSetting& setting, Variant* out) override;
  HRESULT WriteSetting(const LocatorSetting& setting, const Variant& value) override;

 private:
  HRESULT RequireSetting(const char16_t* name) const;  // only what is stored can be changed
  HRESULT Store(const char16_t* name, const Variant& value);
  HRESULT FindInputFieldNames(const char16_t* field, String* name) const;
};

}  // namespace Vrel

#endif  // LOCATORS_BASE_BAREBONE_LOCATOR_H_
