// One reference table of a locator or style: what it is for, which dataset plays the part, and the
// fields and indexes that are needed of it.
#ifndef INTERFACES_STYLES_REFERENCE_DATA_TABLE_H_
#define INTERFACES_STYLES_REFERENCE_DATA_TABLE_H_

#include "platform/com/com.h"

namespace Vrel {

struct IArray;
struct IEnumReferenceDataField;
struct IEnumReferenceDataIndex;

struct IReferenceDataTable : IUnknown {
  static constexpr GUID kIid = Uuid("BA6A5D86-10C7-11D4-9F7C-00C04F8ED1C4");
  virtual HRESULT DisplayName(BSTR* out) = 0;
  // The same list each time, cursor included.
  virtual HRESULT Fields(IEnumReferenceDataField** out) = 0;
  virtual HRESULT Indexes(IEnumReferenceDataIndex** out) = 0;
  virtual HRESULT Dataset(IUnknown** out) = 0;  // a dataset name; null while none is chosen
  virtual HRESULT Filters(IArray** out) = 0;    // filter objects for a host's file dialog
};

struct IReferenceDataTableEdit : IReferenceDataTable {
  static constexpr GUID kIid = Uuid("BA6A5D87-10C7-11D4-9F7C-00C04F8ED1C4");
  using Extends = IReferenceDataTable;
  // A dataset or its name. Null: a classic table drops its dataset, a style's keeps it.
  virtual HRESULT SetDataset(IUnknown* dataset) = 0;
};

struct IReferenceDataTable2 : IReferenceDataTable {
  static constexpr GUID kIid = Uuid("E4441B08-0977-462A-86D5-C18E53DDEF32");
  using Extends = IReferenceDataTable;
  virtual HRESULT FilterClassIDs(IArray** out) = 0;  // IClassIdentifier
};

struct IReferenceDataTable3 : IReferenceDataTable2 {
  static constexpr GUID kIid = Uuid("1ABDBD7B-B9CB-4C15-9A7B-AB6232FB1FC9");
  using Extends = IReferenceDataTable2;
  virtual HRESULT Required(VARIANT_BOOL* out) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_STYLES_REFERENCE_DATA_TABLE_H_
