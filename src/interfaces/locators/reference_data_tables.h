// Where a classic locator has its reference data: in tables, or in a file. It answers the first
// interface or the other two.
#ifndef INTERFACES_LOCATORS_REFERENCE_DATA_TABLES_H_
#define INTERFACES_LOCATORS_REFERENCE_DATA_TABLES_H_

#include "platform/com/com.h"

namespace Vrel {

struct IArray;
struct IEnumReferenceDataTable;

struct IReferenceDataTables : IUnknown {
  static constexpr GUID kIid = Uuid("600A5898-DDC1-11D3-9F74-00C04F8ED1C4");
  virtual HRESULT GetTables(IEnumReferenceDataTable** out) = 0;  // may be null
  virtual HRESULT AreTablesComplete(VARIANT_BOOL* out) = 0;      // every required field has a name
};

struct IReferenceDataFile : IUnknown {
  static constexpr GUID kIid = Uuid("600A5897-DDC1-11D3-9F74-00C04F8ED1C4");
  // An absolute path, whether it is stored relative to the locator or not.
  virtual HRESULT GetReferenceDataFile(BSTR* out) = 0;
  virtual HRESULT SetReferenceDataFile(const char16_t* path) = 0;
};

// What a host's file dialog shows.
struct IReferenceDataFile2 : IReferenceDataFile {
  static constexpr GUID kIid = Uuid("0F56CEFB-F7A8-4CC1-A195-7EAB32C9E300");
  using Extends = IReferenceDataFile;
  virtual HRESULT GetReferenceDataFilters(IArray** out) = 0;        // filter objects
  virtual HRESULT GetReferenceDataFilterClasses(IArray** out) = 0;  // IClassIdentifier
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_REFERENCE_DATA_TABLES_H_
