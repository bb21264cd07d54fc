// The input fields of an address, and the settings of geocoding.
//
//   ComPtr<IFields> fields;           // "Street", "City" …: the names in a request
//   inputs->GetAddressFields(fields.Out());
//
// Scores and the spelling sensitivity go from 0 to 100. Classic and composite locators refuse a
// value out of range with E_INVALIDARG and a setting that they do not have with E_UNEXPECTED;
// file-based locators take values as they come; remote ones answer E_NOTIMPL from the spelling
// sensitivity on.
#ifndef INTERFACES_LOCATORS_ADDRESS_INPUTS_H_
#define INTERFACES_LOCATORS_ADDRESS_INPUTS_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct IFields;

struct IAddressInputs : IUnknown {
  static constexpr GUID kIid = Uuid("600A589D-DDC1-11D3-9F74-00C04F8ED1C4");
  virtual HRESULT GetAddressFields(IFields** out) = 0;  // a copy that the caller may change
  // The column names under which tables usually carry the field: one text or an array. An unknown
  // field gives E_INVALIDARG.
  virtual HRESULT GetDefaultInputFieldNames(const char16_t* field, VARIANT* out) = 0;
};

struct IGeocodingProperties : IAddressInputs {
  static constexpr GUID kIid = Uuid("600A5896-DDC1-11D3-9F74-00C04F8ED1C4");
  using Extends = IAddressInputs;
  virtual HRESULT GetMinimumMatchScore(int32_t* out) = 0;
  virtual HRESULT SetMinimumMatchScore(int32_t score) = 0;
  virtual HRESULT GetMinimumCandidateScore(int32_t* out) = 0;
  virtual HRESULT SetMinimumCandidateScore(int32_t score) = 0;
  virtual HRESULT GetSpellingSensitivity(int32_t* out) = 0;
  virtual HRESULT SetSpellingSensitivity(int32_t sensitivity) = 0;
  virtual HRESULT GetEndOffset(int32_t* out) = 0;  // percent of the street's length, 0 to 50
  virtual HRESULT SetEndOffset(int32_t percent) = 0;
  virtual HRESULT GetSideOffset(double* out) = 0;  // from the street's line; may be negative
  virtual HRESULT SetSideOffset(double distance) = 0;
  virtual HRESULT GetSideOffsetUnits(int32_t* out) = 0;  // a DistanceUnit
  virtual HRESULT SetSideOffsetUnits(int32_t units) = 0;
  // Which further fields an answer has.
  virtual HRESULT GetWriteXYCoordFields(VARIANT_BOOL* out) = 0;
  virtual HRESULT SetWriteXYCoordFields(VARIANT_BOOL write) = 0;
  virtual HRESULT GetWriteStandardizedAddressField(VARIANT_BOOL* out) = 0;
  virtual HRESULT SetWriteStandardizedAddressField(VARIANT_BOOL write) = 0;
  virtual HRESULT GetWriteReferenceIDField(VARIANT_BOOL* out) = 0;
  virtual HRESULT SetWriteReferenceIDField(VARIANT_BOOL write) = 0;
  virtual HRESULT GetWritePercentAlongField(VARIANT_BOOL* out) = 0;
  virtual HRESULT SetWritePercentAlongField(VARIANT_BOOL write) = 0;
  virtual HRESULT GetMatchIfScoresTie(VARIANT_BOOL* out) = 0;  // or leave such addresses unmatched
  virtual HRESULT SetMatchIfScoresTie(VARIANT_BOOL match) = 0;
  virtual HRESULT SetDefaultInputFieldNames(const char16_t* field, const VARIANT& names) = 0;
  // The words between two street names: "& | @ and". Without intersections E_UNEXPECTED.
  virtual HRESULT GetIntersectionConnectors(BSTR* out) = 0;
  virtual HRESULT SetIntersectionConnectors(const char16_t* connectors) = 0;
  // Paths of reference data are stored relative to the locator. Classic locators convert those that
  // are stored already.
  virtual HRESULT GetUseRelativePaths(VARIANT_BOOL* out) = 0;
  virtual HRESULT SetUseRelativePaths(VARIANT_BOOL relative) = 0;
};

// The end offset as a distance.
struct IGeocodingProperties2 : IGeocodingProperties {
  static constexpr GUID kIid = Uuid("AD94D16F-AB37-4C1F-B0D6-8DD41EDC788D");
  using Extends = IGeocodingProperties;
  virtual HRESULT GetEndOffsetDistance(double* out) = 0;
  virtual HRESULT SetEndOffsetDistance(double distance) = 0;
  virtual HRESULT GetEndOffsetUnits(int32_t* out) = 0;  // a DistanceUnit
  virtual HRESULT SetEndOffsetUnits(int32_t units) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_ADDRESS_INPUTS_H_
