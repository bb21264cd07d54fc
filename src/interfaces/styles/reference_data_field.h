// One field of a reference table by its role ("House From Left"), and one index of the table.
// Editable objects answer the Edit forms too.
#ifndef INTERFACES_STYLES_REFERENCE_DATA_FIELD_H_
#define INTERFACES_STYLES_REFERENCE_DATA_FIELD_H_

#include "platform/com/com.h"

namespace Vrel {

struct ITrackCancel;

struct IReferenceDataField : IUnknown {
  static constexpr GUID kIid = Uuid("BA6A5D83-10C7-11D4-9F7C-00C04F8ED1C4");
  virtual HRESULT DisplayName(BSTR* out) = 0;
  virtual HRESULT Name(BSTR* out) = 0;                // the role
  virtual HRESULT IsID(VARIANT_BOOL* out) = 0;        // the role "ID"
  virtual HRESULT IsGeometry(VARIANT_BOOL* out) = 0;  // the role "SHAPE"
  virtual HRESULT FieldName(BSTR* out) = 0;           // none chosen: E_FAIL and null
  virtual HRESULT Required(VARIANT_BOOL* out) = 0;
};

struct IReferenceDataFieldEdit : IReferenceDataField {
  static constexpr GUID kIid = Uuid("BA6A5D84-10C7-11D4-9F7C-00C04F8ED1C4");
  using Extends = IReferenceDataField;
  // The names under which tables usually have the field. A read-only one gives E_UNEXPECTED.
  virtual HRESULT PreferredNames(VARIANT* out) = 0;
  virtual HRESULT SetFieldName(const char16_t* name) = 0;  // null: none
};

struct IReferenceDataIndex : IUnknown {
  static constexpr GUID kIid = Uuid("BA6A5D80-10C7-11D4-9F7C-00C04F8ED1C4");
  virtual HRESULT DisplayName(BSTR* out) = 0;
  virtual HRESULT IndexFileName(BSTR* out) = 0;  // none: E_FAIL and null
  virtual HRESULT Exists(VARIANT_BOOL* out) = 0;
  virtual HRESULT Build(const char16_t* keyword, ITrackCancel* tracker) = 0;
};

struct IReferenceDataIndexEdit : IReferenceDataIndex {
  static constexpr GUID kIid = Uuid("BA6A5D81-10C7-11D4-9F7C-00C04F8ED1C4");
  using Extends = IReferenceDataIndex;
  virtual HRESULT SetIndexFileName(const char16_t* name) = 0;
};

}  // namespace Vrel

#endif  // INTERFACES_STYLES_REFERENCE_DATA_FIELD_H_
