// The library behind classic locators. `locator` is the one on whose behalf it works; it must
// answer ILocatorImpl.
//
// Field names are comma lists; trackers, where clauses and extents may be null. "Rows" and tables
// are matched as by the members of the same names of IAddressGeocoding and IBatchGeocoding.
#ifndef INTERFACES_CLASSIC_ENGINE_LOCATOR_LIB_H_
#define INTERFACES_CLASSIC_ENGINE_LOCATOR_LIB_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct IArray;
struct ICursor;
struct IEnvelope;
struct IFields;
struct ILocator;
struct IPoint;
struct IPropertySet;
struct ITable;
struct ITrackCancel;
struct IWorkspace;

// For locators in folders, and for those in an enterprise database.
inline constexpr GUID kLocalLocatorLibClass = Uuid("A7437A7A-F3A3-11D3-9F76-00C04F8ED1C4");
inline constexpr GUID kRulLocatorLibClass = Uuid("2F589F36-784B-11D3-9F5E-00C04F6BDF06");

struct ILocatorLib : IUnknown {
  static constexpr GUID kIid = Uuid("255AFBE0-627A-4406-848C-90B6EFAAEB20");
  // `values` is one value or an array of them, one per input field; the answer an array of
  // IPropertySet.
  virtual HRESULT MatchAddress(ILocator* locator, const VARIANT& values, IArray** out) = 0;
  virtual HRESULT FindCandidates(ILocator* locator, const VARIANT& values, IEnvelope* extent,
                                 IArray** out) = 0;
  // `separate_output`: the output is another object than the input.
  virtual HRESULT MatchTable(ILocator* locator, ITable* input, const char16_t* address_fields,
                             const char16_t* where_clause, IUnknown* output,
                             const char16_t* output_fields, IPropertySet* fields_to_copy,
                             VARIANT_BOOL separate_output, ITrackCancel* tracker) = 0;
  virtual HRESULT GetAddressInputs(ILocator* locator, IFields** out) = 0;
  virtual HRESULT GetOutputFields(ILocator* locator, IFields** out) = 0;
  virtual HRESULT DefineLocator(IPropertySet* properties, VARIANT_BOOL refresh,
                                const char16_t* text, ITrackCancel* tracker) = 0;
  virtual HRESULT ValidateLocator(ILocator* locator) = 0;
  virtual HRESULT MatchTable2(ILocator* locator, ITable* input, const char16_t* address_fields,
                              const char16_t* where_clause, IUnknown* output,
                              const char16_t* output_fields, IPropertySet* fields_to_copy,
                              VARIANT_BOOL separate_output, VARIANT_BOOL record_output_fields,
                              ITrackCancel* tracker) = 0;
  virtual HRESULT ReverseGeocode(ILocator* locator, IPoint* point, VARIANT_BOOL intersection,
                                 IPropertySet** out) = 0;
  virtual HRESULT MatchRows(ILocator* locator, ICursor* rows, const char16_t* address_fields,
                            IUnknown* output, const char16_t* output_fields,
                            IPropertySet* fields_to_copy, ITrackCancel* tracker) = 0;

  // What the library stores beside a locator, known by the locator's properties.
  virtual HRESULT RenameLocator(IPropertySet* properties, const char16_t* new_name,
                                ITrackCancel* tracker) = 0;
  virtual HRESULT DeleteLocator(IPropertySet* properties, ITrackCancel* tracker) = 0;
  virtual HRESULT CopyLocator(IPropertySet* properties, IPropertySet* target,
                              ITrackCancel* tracker) = 0;
  // Local locators: E_NOTIMPL.
  virtual HRESULT ChangePrivileges(IPropertySet* properties, VARIANT_BOOL grant,
                                   const char16_t* user) = 0;
  virtual HRESULT GetPrivileges(IPropertySet* properties, int32_t* out) = 0;

  virtual HRESULT BeginBatchLocate() = 0;
  virtual HRESULT EndBatchLocate() = 0;
  virtual HRESULT Reserved() = 0;  // does nothing
  virtual HRESULT SetMaxIndexCacheMemoryKB(ILocator* locator, int32_t kilobytes) = 0;
  virtual HRESULT GetIndexSizeKB(ILocator* locator, int32_t* out) = 0;
};

struct IRulLocatorLibrary : IUnknown {
  static constexpr GUID kIid = Uuid("19792579-1AA3-4301-B542-606BA0322764");
  virtual HRESULT SetConnection(IWorkspace* workspace) = 0;  // before any other call
};

}  // namespace Vrel

#endif  // INTERFACES_CLASSIC_ENGINE_LOCATOR_LIB_H_
