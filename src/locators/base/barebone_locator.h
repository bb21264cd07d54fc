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

#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/locator_metadata.h"
#include "interfaces/locators/reverse_geocoding_properties.h"
#include "locators/base/minimal_locator.h"
#include "platform/core/values.h"

namespace Vrel {

class BareboneLocator
    : public WithFaces<MinimalLocator, IGeocodingProperties, IReverseGeocodingProperties,
                       IVrelLocatorReleaseInfo, ILocatorMetadata> {
 public:
  // GetAddressFields is the concrete class's; most answer CreateAddressFields.
  HRESULT GetDefaultInputFieldNames(const char16_t* field, VARIANT* out) override;
  HRESULT SetDefaultInputFieldNames(const char16_t* field, const VARIANT& names) override;

  HRESULT GetMinimumMatchScore(int32_t* out) override { return Get(u"MinimumMatchScore", out); }
  HRESULT SetMinimumMatchScore(int32_t score) override {
    return Put(u"MinimumMatchScore", score, 100);
  }
  HRESULT GetMinimumCandidateScore(int32_t* out) override {
    return Get(u"MinimumCandidateScore", out);
  }
  HRESULT SetMinimumCandidateScore(int32_t score) override {
    return Put(u"MinimumCandidateScore", score, 100);
  }
  HRESULT GetSpellingSensitivity(int32_t* out) override { return Get(u"SpellingSensitivity", out); }
  HRESULT SetSpellingSensitivity(int32_t sensitivity) override {
    return Put(u"SpellingSensitivity", sensitivity, 100);
  }
  HRESULT GetEndOffset(int32_t* out) override { return Get(u"EndOffset", out); }
  HRESULT SetEndOffset(int32_t percent) override { return Put(u"EndOffset", percent, 50); }
  HRESULT GetSideOffset(double* out) override { return Get(u"SideOffset", out); }
  HRESULT SetSideOffset(double distance) override;
  HRESULT GetSideOffsetUnits(int32_t* out) override { return GetUnits(u"SideOffsetUnits", out); }
  HRESULT SetSideOffsetUnits(int32_t units) override { return PutUnits(u"SideOffsetUnits", units); }

  HRESULT GetWriteXYCoordFields(VARIANT_BOOL* out) override {
    return Get(u"WriteXYCoordFields", out);
  }
  HRESULT SetWriteXYCoordFields(VARIANT_BOOL write) override {
    return Put(u"WriteXYCoordFields", write);
  }
  HRESULT GetWriteStandardizedAddressField(VARIANT_BOOL* out) override {
    return Get(u"WriteStandardizedAddressField", out);
  }
  HRESULT SetWriteStandardizedAddressField(VARIANT_BOOL write) override {
    return Put(u"WriteStandardizedAddressField", write);
  }
  HRESULT GetWriteReferenceIDField(VARIANT_BOOL* out) override {
    return Get(u"WriteReferenceIDField", out);
  }
  HRESULT SetWriteReferenceIDField(VARIANT_BOOL write) override {
    return Put(u"WriteReferenceIDField", write);
  }
  HRESULT GetWritePercentAlongField(VARIANT_BOOL* out) override {
    return Get(u"WritePercentAlongField", out);
  }
  HRESULT SetWritePercentAlongField(VARIANT_BOOL write) override {
    return Put(u"WritePercentAlongField", write);
  }
  HRESULT GetMatchIfScoresTie(VARIANT_BOOL* out) override { return Get(u"MatchIfScoresTie", out); }
  HRESULT SetMatchIfScoresTie(VARIANT_BOOL match) override {
    return Put(u"MatchIfScoresTie", match);
  }
  HRESULT GetIntersectionConnectors(BSTR* out) override;
  HRESULT SetIntersectionConnectors(const char16_t* connectors) override;
  HRESULT GetUseRelativePaths(VARIANT_BOOL* out) override { return Get(u"UseRelativePaths", out); }
  // Stores the paths in the properties anew.
  HRESULT SetUseRelativePaths(VARIANT_BOOL relative) override;

  HRESULT GetReverseDistance(double* out) override { return Get(u"ReverseDistance", out); }
  HRESULT SetReverseDistance(double distance) override;  // also when it was not there
  HRESULT GetReverseDistanceUnits(int32_t* out) override {
    return GetUnits(u"ReverseDistanceUnits", out);
  }
  HRESULT SetReverseDistanceUnits(int32_t units) override {
    return PutUnits(u"ReverseDistanceUnits", units);
  }

  uint64_t CountSettingChanges() override;
  HRESULT GetVersion(BSTR* out) override;
  // All properties but secrets, below "Vrel/Locator/Properties": that of "RD.1st.Field" is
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

  // One property. A getter answers 0 or false and the property set's failure for an absent one. A
  // setter answers E_UNEXPECTED for it, and E_INVALIDARG for a value below 0 or above the maximum.
  HRESULT Get(const char16_t* name, int32_t* out) const;
  HRESULT Put(const char16_t* name, int32_t value, int32_t maximum);
  HRESULT Get(const char16_t* name, double* out) const;
  HRESULT Get(const char16_t* name, VARIANT_BOOL* out) const;  // true only for the text "true"
  HRESULT Put(const char16_t* name, VARIANT_BOOL value);
  HRESULT GetUnits(const char16_t* name, int32_t* out) const;
  HRESULT PutUnits(const char16_t* name, int32_t units);  // whether it was there or not

 private:
  HRESULT RequireSetting(const char16_t* name) const;  // only what is stored can be changed
  HRESULT Store(const char16_t* name, const Variant& value);
  HRESULT FindInputFieldNames(const char16_t* field, String* name) const;
};

}  // namespace Vrel

#endif  // LOCATORS_BASE_BAREBONE_LOCATOR_H_
