/*
 * Reads value descriptions from XML, binds them to a row and recomputes them for each record, and
 * gives rows their default behavior of passing calls on to a source row. A value must be read,
 * then bound, then refreshed after the row has moved on; only then does GetValueRef match the
 * record.
 */
#include "engine/definition/value.h"

#include "engine/definition/names.h"
#include "interfaces/engine/definition/progress_indicator.h"

namespace Vrel {

namespace LE {

// ---- Values ------------------------------------------------------------------------------------

std::unique_ptr<Value> Value::Read(IXMLDOMNode* element) {
  String kind;
  Check(GetXmlNodeName(element, &kind));
  std::unique_ptr<Value> value;
  if (kind == u"value" || kind == u"input_value") {
    value = std::make_unique<SimpleValue>();
  } else if (kind == u"field_value") {
    value = std::make_unique<FieldValue>();
  } else if (kind == u"method") {
    value = std::make_unique<MethodValue>();
  } else {
    Refuse(element, u"is no value of reference data");
  }
  // Refuse throws, so a value exists here whichever branch was taken.
  value->ReadXml(element);
  return value;
}

std::unique_ptr<Value> Value::ReadNamed(IXMLDOMNode* element) {
  const String name = RequiredAttribute(element, u"base_ref");
  const ComPtr<IXMLDOMNode> content = FirstChild(element);
  if (!content) Refuse(element, u"holds no value");
  std::unique_ptr<Value> value = Read(content.Get());
  value->SetName(name);
  return value;
}

HRESULT Value::GetValue(VARIANT* out) { return out ? VariantCopy(out, &GetValueRef()) : E_POINTER; }

HRESULT Value::GetOriginalValue(VARIANT* out) {
  if (!out) return E_POINTER;
  VariantClear(out);
  return S_FALSE;
}

void SimpleValue::ReadXml(IXMLDOMNode* element) { value_ = Variant(ElementText(element)); }

void FieldValue::ReadXml(IXMLDOMNode* element) { field_ = RequiredAttribute(element, u"ref"); }

void FieldValue::Bind(IConfiguration*, const ConversionRow* row) {
  // The pointer is kept for later reads, so the row's value has to outlive this one.
  source_ = row->FindField(field_);
  if (!source_) Refuse(nullptr, {u"the reference data has no field %s", field_});
}

const VARIANT& FieldValue::GetValueRef() const {
  // Reads through to the other value without a copy, so it needs no Refresh of its own. Before
  // Bind it is the empty value.
  return source_ ? source_->GetValueRef() : value_.Get();
}

void MethodValue::Bind(IConfiguration* definition, const ConversionRow* row) {
  call_.CreateMethod(definition);
  for (const auto& parameter : call_.parameters()) parameter->Bind(definition, row);
}

HRESULT MethodValue::Refresh() {
  // Parameters are refreshed first because the method computes from them; a nested method thus
  // runs before the one around it. If one fails, the method is not run.
  for (const auto& parameter : call_.parameters()) {
    if (HRESULT hr = parameter->Refresh(); Failed(hr)) return hr;
  }
  return call_.Execute(nullptr, value_.Out());
}

// ---- Rows --------------------------------------------------------------------------------------

HRESULT ConversionRow::Next() { return source_ ? source_->Next() : S_FALSE; }

HRESULT ConversionRow::Execute(const char16_t* condition, IRealRecordsProgressor* progressor) {
  return source_ ? source_->Execute(condition, progressor) : S_OK;
}

HRESULT ConversionRow::GetCoordref(ICoordref** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return source_ ? source_->GetCoordref(out) : E_FAIL;
}

HRESULT ConversionRow::GetExtent(ShapeExtent* out) {
  return source_ ? source_->GetExtent(out) : E_FAIL;
}

Value* ConversionRow::FindField(std::u16string_view name) const {
  Value* const* const found = FindByName(values_, &Value::name, name);
  return found ? *found : nullptr;
}

Value* ConversionRow::AddOwned(std::unique_ptr<Value> value) {
  // The plain pointer is taken before the move, which leaves the parameter null. It stays valid as
  // the lists grow, since only the owning pointers are relocated.
  values_.push_back(value.get());
  return owned_.emplace_back(std::move(value)).get();
}

}  // namespace LE

}  // namespace Vrel
