// A reference record as the fields that a locator definition declares: read from the record, or
// computed from the properties of a candidate.
//
//   row->Bind(record, candidate_values);
//   row.As<IDatabaseRecord>()->GetFieldValue(2, &city);           // the row is also a record
//   row->Bind(nullptr, nullptr);                                  // lets go of both
#ifndef INTERFACES_ENGINE_DEFINITION_VIRTUAL_ROW_H_
#define INTERFACES_ENGINE_DEFINITION_VIRTUAL_ROW_H_

#include <cstdint>

#include "platform/com/com.h"

namespace Vrel {

struct IDatabaseRecord;
struct INumberScoring;
struct IPrimitiveShape;
struct IPropertySet;

// What is known of a field's scores before a record is read.
struct FieldScoring {
  bool is_bounded = false;  // no text scores more than 1
  // Compares an input with the numbers in two fields of the record. Null when the score depends on
  // more than these. Owned by the field.
  INumberScoring* numbers = nullptr;
  uint32_t from = 0, to = 0;
  bool empty_fits = false;  // an empty value is not known, and fits any text
  // The field of the record on whose value alone the text and the scores depend.
  uint32_t deciding = kNoField;
  static constexpr uint32_t kNoField = 0xFFFFFFFF;  // no record has it, so its value has no key
};

struct IVirtualField : IUnknown {
  static constexpr GUID kIid = Uuid("EB5CA3B1-673D-46C7-B0FC-3787B9F742D1");
  virtual HRESULT GetName(BSTR* out) = 0;
  virtual HRESULT GetText(const char16_t** out) = 0;  // the field's, valid until Reset
  virtual HRESULT GetAlias(BSTR* out) = 0;            // a second name, null for none
  // How well the input fits the field. S_FALSE without a scoring method.
  virtual HRESULT GetScore(const char16_t* input, const VARIANT& original, double* out) = 0;
  // The field's value for a place that was asked for, and the shape that it was read from.
  virtual HRESULT GetReverseValue(IPrimitiveShape* place, IPrimitiveShape** shape,
                                  VARIANT* out) = 0;
  virtual HRESULT Reset() = 0;  // forgets the text
  virtual HRESULT Clone(IVirtualField** out) = 0;
  virtual HRESULT GetScoring(FieldScoring* out) {
    *out = {};
    return S_OK;
  }
};

struct IVirtualRow : IUnknown {
  static constexpr GUID kIid = Uuid("DAD78CB8-41DB-4354-8DE1-B221BFAB9CC0");
  virtual HRESULT GetFieldCount(uint32_t* out) = 0;
  virtual HRESULT GetField(uint32_t index, IVirtualField** out) = 0;  // none: 0x80040585
  // The record and the properties that the fields answer from, until the next call. Null for none.
  virtual HRESULT Bind(IDatabaseRecord* record, IPropertySet* properties) = 0;
  virtual HRESULT GetShape(IPrimitiveShape** out) = 0;
  // NOT copied: the text must outlive the row's use.
  virtual HRESULT SetInputText(const char16_t* text) = 0;
  virtual HRESULT SetInputShape(IUnknown* shape) = 0;  // an IPrimitiveShape
};

}  // namespace Vrel

#endif  // INTERFACES_ENGINE_DEFINITION_VIRTUAL_ROW_H_
