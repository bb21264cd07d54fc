#include "engine/definition/virtual_row.h"

#include "engine/definition/failures.h"
#include "engine/definition/names.h"
#include "engine/plugins/candidate.h"
#include "engine/plugins/shapes.h"

namespace Vrel {

namespace LE {

// ---- Fields ------------------------------------------------------------------------------------

void VirtualFieldBase::SetHost(VirtualValueHost* host) {
  VirtualValueHostClient::SetHost(host);
  if (scoring_) scoring_->SetHost(host);
}

void VirtualFieldBase::Bind(IConfiguration* definition, const StringArray& field_names) {
  if (!scoring_) return;
  scoring_->Bind(definition, field_names);
  scoring_->DescribeScoring(&known_);
}

HRESULT VirtualFieldBase::GetAlias(BSTR* out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return alias_.empty() ? S_OK : HandOut(alias_, out);
}

HRESULT VirtualFieldBase::GetScore(const char16_t* text, const VARIANT& original, double* out) {
  if (!out) return E_POINTER;
  if (!scoring_) return S_FALSE;
  if (!host_) return E_UNEXPECTED;
  return Guard([&] {
    host_->SetInput(text, original);
    Variant score;
    if (HRESULT hr = scoring_->GetValue(score.Out()); Failed(hr)) return hr;
    Variant number;
    const bool converts = Succeeded(VariantChangeType(number.Out(), &score.Get(), VT_R8));
    *out = converts ? number.Get().dblVal : 0.0;
    return S_OK;
  });
}

HRESULT VirtualFieldBase::GetScoring(FieldScoring* out) { return HandOut(known_, out); }

void RealField::Bind(IConfiguration* definition, const StringArray& field_names) {
  field_ = FindName(field_names, name());
  if (field_ < 0) Refuse(nullptr, {u"there is no field %s", name()});
  VirtualFieldBase::Bind(definition, field_names);
  if (!scoring_ || scoring_->DependsOnlyOn(field_)) known_.deciding = static_cast<uint32_t>(field_);
}

HRESULT RealField::GetText(const char16_t** out) {
  return host_ && field_ >= 0 ? host_->GetFieldText(static_cast<uint32_t>(field_), out)
                              : E_UNEXPECTED;
}

HRESULT RealField::GetReverseValue(IPrimitiveShape*, IPrimitiveShape** shape, VARIANT* out) {
  if (!shape || !out) return E_POINTER;
  *shape = nullptr;
  VariantClear(out);
  const char16_t* text = nullptr;
  if (HRESULT hr = GetText(&text); Failed(hr)) return hr;
  return Guard([&] { *out = Variant(BString(ViewOf(text))).Detach(); });
}

HRESULT RealField::Clone(IVirtualField** out) {
  return GuardOut(
      out, [&] { *out = MakeObject<RealField>(scoring_.get(), known_.empty_fits).Detach(); });
}

void VirtualField::ReadXml(IXMLDOMNode* element) {
  base_ref_ = RequiredAttribute(element, u"base_ref");
  SetNames(base_ref_, {});
  const ComPtr<IXMLDOMNode> method = RequiredChild(element, u"scoring_method");
  auto scoring = std::make_unique<VirtualValueMethod>();
  scoring->ReadXml(method.Get());
  scoring_ = std::move(scoring);
}

HRESULT VirtualField::GetText(const char16_t** out) {
  if (!out) return E_POINTER;
  *out = u"";
  return Guard([&] {
    text_.clear();
    if (host_ && host_->properties()) {
      Variant value;
      const HRESULT hr = host_->GetComponent(base_ref_.c_str(), value.Out());
      if (IsReadFailure(hr)) return hr;
      Variant text;
      if (HRESULT changed = VariantChangeType(text.Out(), &value.Get(), VT_BSTR); Failed(changed)) {
        return changed;
      }
      text_ = ViewOf(text.Get().bstrVal);
    }
    *out = text_.c_str();
    return S_OK;
  });
}

HRESULT VirtualField::GetReverseValue(IPrimitiveShape* place, IPrimitiveShape** shape,
                                      VARIANT* out) {
  if (!shape || !out) return E_POINTER;
  *shape = nullptr;
  if (host_) host_->SetInputShape(place);
  return E_FAIL;  // it has no value without a request
}

HRESULT VirtualField::Reset() {
  text_.clear();
  return S_OK;
}

ComPtr<VirtualField> VirtualField::Copy() const {
  ComPtr<VirtualField> copy = MakeObject<VirtualField>();
  copy->base_ref_ = base_ref_;
  copy->scoring_ = std::make_unique<VirtualValueMethod>(*scoring_);
  return copy;
}

HRESULT VirtualField::Clone(IVirtualField** out) {
  return GuardOut(out, [&] { *out = Copy().Detach(); });
}

// ---- Rows --------------------------------------------------------------------------------------

VirtualRow::VirtualRow() { host_.Attach(nullptr, NewPropertySet().Get()); }

void VirtualRow::AddField(ComPtr<VirtualFieldBase> field, IConfiguration* definition,
                          const StringArray& field_names) {
  field->SetHost(&host_);
  field->Bind(definition, field_names);
  fields_.push_back(std::move(field));
}

void VirtualRow::SetGeometryMethod(const VirtualValueMethod& method, IConfiguration* definition,
                                   const StringArray& field_names) {
  geometry_ = std::make_unique<VirtualValueMethod>(method);
  geometry_->SetHost(&host_);
  geometry_->Bind(definition, field_names);
}

HRESULT VirtualRow::GetFieldCount(uint32_t* out) {
  return HandOut(static_cast<uint32_t>(fields_.size()), out);
}

HRESULT VirtualRow::GetField(uint32_t index, IVirtualField** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return index < fields_.size() ? fields_[index].CopyTo(out) : kBadPosition;
}

HRESULT VirtualRow::Bind(IDatabaseRecord* record, IPropertySet* properties) {
  host_.Attach(record, properties);
  return S_OK;
}

HRESULT VirtualRow::GetShape(IPrimitiveShape** out) {
  if (!geometry_) return host_.GetRecordShape(out);
  if (!out) return E_POINTER;
  *out = nullptr;
  Variant value;
  if (HRESULT hr = geometry_->GetValue(value.Out()); Failed(hr)) return hr;
  if (value.Kind() == VT_UNKNOWN && !value.Get().punkVal) return S_OK;
  return ShapeFromValue(value, out);
}

HRESULT VirtualRow::SetInputText(const char16_t* text) {
  return Guard([&] { host_.SetInput(text, Variant()); });
}

HRESULT VirtualRow::SetInputShape(IUnknown* shape) {
  host_.SetInputShape(shape);
  return S_OK;
}

HRESULT VirtualRow::GetRecordId(uint32_t* out) {
  return host_.record() ? host_.record()->GetRecordId(out) : E_UNEXPECTED;
}

HRESULT VirtualRow::GetFieldValue(uint32_t field, const char16_t** out) {
  if (!out) return E_POINTER;
  return field < fields_.size() ? fields_[field]->GetText(out) : kBadPosition;
}

HRESULT VirtualRow::GetShape(int32_t, IPrimitiveShape** out) { return GetShape(out); }

// ---- Lists of values ---------------------------------------------------------------------------

Candidate* CandidateBehind(IUnknown* object) {
  Candidate* candidate = nullptr;
  const ComPtr<ICandidateImpl> face = QueryFor<ICandidateImpl>(object);
  return face && face->GetObject(&candidate) == S_OK ? candidate : nullptr;
}

void VirtualRecordBase::AttachCandidate(Candidate* candidate) {
  Attach(candidate->source_record.Get(), candidate);
}

VirtualValue* VirtualRecordBase::AddValue(std::unique_ptr<VirtualValue> value) {
  return values_.emplace_back(std::move(value)).get();
}

void VirtualRecordBase::BindValues(IConfiguration* definition) {
  if (!definition) throw StatusError{E_INVALIDARG};
  BindValues(definition, ItemsOf(definition, &IConfiguration::GetFieldNames));
}

void VirtualRecordBase::BindValues(IConfiguration* definition, const StringArray& field_names) {
  for (const auto& value : values_) {
    value->SetHost(this);
    value->Bind(definition, field_names);
  }
}

}  // namespace LE

}  // namespace Vrel
