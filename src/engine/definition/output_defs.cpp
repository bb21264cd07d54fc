#include "engine/definition/output_defs.h"

#include <array>
#include <cmath>

#include "engine/definition/failures.h"
#include "engine/definition/names.h"
#include "engine/definition/ux_coordref_wrapper.h"
#include "engine/plugins/candidate.h"
#include "interfaces/index/search/index_relationship.h"
#include "module/values/objects.h"
#include "module/values/properties.h"

namespace Vrel {

namespace LE {

// ---- Reading -----------------------------------------------------------------------------------

namespace {

constexpr int32_t kMostDigits = 19;  // behind the point; no number has more

// What an output of shapes says of its coordinates, or null.
ComPtr<IGeometryDefinition> ReadGeometry(IXMLDOMNode* element) {
  const std::optional<String> text = FindAttribute(element, u"spatial_ref_string");
  if (!text) return nullptr;
  ComPtr<ISpatialReference> reference;
  const HRESULT hr = MakeSpatialReference(text->c_str(), reference.Out());
  if (Failed(hr)) Refuse(element, u"has an unreadable spatial_ref_string", hr);
  bool has_z = false, has_m = false;
  ReadAttribute(element, u"is_3D", &has_z);
  ReadAttribute(element, u"has_m", &has_m);
  auto geometry = MakeGeometryDefinition(IGeometry::kPoint, reference.Get());
  Check(geometry->SetHasZ(ToVariantBool(has_z)));
  Check(geometry->SetHasM(ToVariantBool(has_m)));
  return geometry;
}

}  // namespace

ComPtr<ICoordref> FindNamedReference(IXMLDOMNode* element) {
  ComPtr<ICoordref> reference;
  ForEachChild(element, u"output", [&](IXMLDOMNode* output) {
    if (FieldTypeFromName(Attribute(output, u"type")) != kFieldGeometry) return;
    const ComPtr<IGeometryDefinition> geometry = ReadGeometry(output);
    if (geometry) Check(UxCoordrefWrapper::Create(geometry.Get(), reference.Out()));
  });
  return reference;
}

void OutputDefs::Clear() {
  outputs_.clear();
  values_.clear();
}

void OutputDefs::ReadOutputs(IXMLDOMNode* element, IConfiguration* definition) {
  ForEachChild(element, u"output", [&](IXMLDOMNode* output) {
    ReadOutput(output, definition, &outputs_.emplace_back());
  });
}

void OutputDefs::ReadOutput(IXMLDOMNode* element, IConfiguration* definition, OutputDef* output) {
  output->name = Attribute(element, u"name");
  output->alias = Attribute(element, u"alias");
  output->selector = Attribute(element, u"selector");
  ReadAttribute(element, u"batch_mode", &output->batch_mode);
  ReadAttribute(element, u"candidate_mode", &output->candidate_mode);
  ReadAttribute(element, u"decimal_digits", &output->decimal_digits);
  output->decimal_digits = std::min(output->decimal_digits, kMostDigits);
  output->length = 0;
  const String type = Attribute(element, u"type");
  const String component = Attribute(element, u"component");
  const String ref = Attribute(element, u"ref");

  if (IsSameName(type, u"fromdata")) {
    output->field_type = OutputDef::kFromData;
    output->value_type = VT_UNKNOWN;
    output->ref = ref;
    ReadAttribute(element, u"length", &output->length);
    if (output->length < 1) output->length = 200;  // the length of the index's text fields
  } else {
    const std::optional<int32_t> field_type = FieldTypeFromName(type);
    if (!field_type) Refuse(element, {u"has an unknown type: %s", type});
    output->field_type = *field_type;
    output->value_type = *TypeNameToVarType(type);
    ReadAttribute(element, u"length", &output->length);
    if (*field_type == kFieldText && output->length < 1) Refuse(element, u"has no length");
    if (*field_type == kFieldGeometry) output->geometry = ReadGeometry(element);
  }

  if (!component.empty()) {
    if (!ref.empty()) Refuse(element, u"has both a component and a ref");
    if (output->name.empty()) output->name = component;
    output->value = AddValue(std::make_unique<VirtualValueComponent>(component));
  } else if (!ref.empty()) {
    if (output->name.empty()) output->name = ref;
    output->value = AddValue(std::make_unique<VirtualValueDB>(ref));
  } else {
    if (output->name.empty()) Refuse(element, u"has no name");
    output->format = CandidateFormatter::Of(element, definition);
    if (!output->format) Refuse(element, u"has no value");
  }
  if (output->alias.empty()) output->alias = output->name;
  output->tells_of_record = !ref.empty() || IsSameName(output->name, u"Pct_along");
}

OutputDef& OutputDefs::AddComponent(String component, int32_t length) {
  OutputDef& output = outputs_.emplace_back();
  output.name = output.alias = component;
  output.length = length;
  output.value = AddValue(std::make_unique<VirtualValueComponent>(std::move(component)));
  return output;
}

void OutputDefs::BindOutputs(IConfiguration* definition, const StringArray& field_names) {
  BindValues(definition, field_names);
  for (OutputDef& output : outputs_) {
    if (output.format) output.format->BindWhatIsThere(definition, field_names);
  }
}

void OutputDefs::Select(IPropertySet* properties) {
  for (OutputDef& output : outputs_) {
    if (output.selector.empty()) continue;
    output.enabled = false;
    GetPropertyAsBool(properties, output.selector.c_str(), &output.enabled);
  }
}

HRESULT OutputDefs::ResolveTypes(IDataFieldsInfo* fields) {
  return Guard([&] {
    uint32_t count = 0;
    Check(fields->GetFieldCount(&count));
    for (OutputDef& output : outputs_) {
      if (output.field_type != OutputDef::kFromData || output.ref.empty()) continue;
      for (uint32_t i = 0; i < count; ++i) {
        BString name, type;
        Check(fields->GetFieldName(i, name.Out()));
        if (name.View() != output.ref) continue;
        Check(fields->GetFieldType(i, type.Out()));
        output.field_type = FieldTypeFromName(type).value_or(kFieldText);
        output.value_type = TypeNameToVarType(type).value_or(VT_BSTR);
        break;
      }
    }
  });
}

const OutputDef* OutputDefs::Find(std::u16string_view name) const {
  return FindByName(outputs_, &OutputDef::name, name);
}

// ---- Fields ------------------------------------------------------------------------------------

HRESULT OutputDef::CreateField(std::u16string_view suffix, IField** out) const {
  return GuardOut(out, [&] {
    const ComPtr<IFieldEdit> field = NewField((name + String(suffix)).c_str(), field_type,
                                              field_type == kFieldText ? length : 0);
    Check(field->PutAlias((alias + String(suffix)).c_str()));
    if (decimal_digits >= 0) {
      Check(field->PutPrecision(decimal_digits + 19));
      Check(field->PutScale(decimal_digits));
    }
    Check(field->PutNullable(VARIANT_TRUE));
    return field.CopyTo<IField>(out);
  });
}

HRESULT OutputDefs::AddFields(bool for_candidates, Filter filter, std::u16string_view suffix,
                              IGeometryDefinition* geometry, IFieldsEdit* fields) const {
  for (const OutputDef& output : outputs_) {
    if (!output.IsWritten(for_candidates) || !Accepts(filter, output)) continue;
    const bool is_shape = output.field_type == kFieldGeometry;
    if (is_shape && !geometry) continue;
    ComPtr<IField> field;
    if (HRESULT hr = output.CreateField(suffix, field.Out()); Failed(hr)) return hr;
    if (is_shape) {
      IGeometryDefinition* const own = output.geometry.Get();
      const HRESULT hr = field.As<IFieldEdit>()->PutGeometryDefinition(own ? own : geometry);
      if (Failed(hr)) return hr;
    }
    if (HRESULT hr = fields->AddField(field.Get()); Failed(hr)) return hr;
  }
  return S_OK;
}

HRESULT OutputDefs::CreateFields(bool for_candidates, IGeometryDefinition* geometry,
                                 IFields** out) const {
  return GuardOut(out, [&] {
    const ComPtr<IFieldsEdit> fields = NewFields();
    Check(AddFields(for_candidates, kAll, {}, geometry, fields.Get()));
    return fields.CopyTo<IFields>(out);
  });
}

HRESULT OutputDefs::CreateFilteredFields(IGeometryDefinition* geometry, IFields** out) const {
  return GuardOut(out, [&] {
    const ComPtr<IFieldsEdit> fields = NewFields();
    Check(AddFields(true, kUnpaired, {}, geometry, fields.Get()));
    Check(AddFields(true, kPaired, u"1", geometry, fields.Get()));
    Check(AddFields(true, kPaired, u"2", geometry, fields.Get()));
    return fields.CopyTo<IFields>(out);
  });
}

// ---- Values ------------------------------------------------------------------------------------

double RoundToDigits(double value, int32_t digits) {
  static constexpr auto kPowers = [] {
    std::array<double, kMostDigits + 1> powers{1};
    for (size_t i = 1; i < powers.size(); ++i) powers[i] = powers[i - 1] * 10;
    return powers;
  }();
  const double power = kPowers[std::min<size_t>(static_cast<size_t>(digits), kPowers.size() - 1)];
  const double scaled = value * power;
  return (scaled >= 0 ? std::floor(scaled + 0.5) : std::ceil(scaled - 0.5)) / power;
}

void FormatOutputValue(int32_t digits, uint16_t kind, Variant* value) {
  bool is_rounded = digits < 0;
  auto round = [&] {
    if (is_rounded || value->Kind() != VT_R8) return;
    *value = Variant(RoundToDigits(value->Get().dblVal, digits));
    is_rounded = true;
  };
  round();
  if (value->Kind() == kind) return;
  Variant converted;
  if (Succeeded(VariantChangeType(converted.Out(), &value->Get(), kind))) {
    *value = std::move(converted);
  } else {
    *value = Variant();
  }
  round();
}

HRESULT OutputDefs::WriteCandidateValues(IUnknown* candidate, bool for_candidates,
                                         IPropertySet* row) {
  if (!row) return E_INVALIDARG;
  return Guard([&] {
    Candidate* object = CandidateBehind(candidate);
    if (!object) return E_NOINTERFACE;
    Check(WriteValues(object, for_candidates, kUnpaired, {}, row));
    if (object->source_record) return WriteValues(object, for_candidates, kPaired, {}, row);
    // A crossing: the values of each street.
    ComPtr<IUnknown> related;
    for (int32_t i = 0; object->GetRelated(i, related.Out()) == S_OK; ++i) {
      Candidate* street = CandidateBehind(related.Get());
      if (!street || !street->source_record) continue;
      Check(WriteValues(street, for_candidates, kPaired, Format("%d", i + 1), row));
    }
    return S_OK;
  });
}

HRESULT OutputDefs::WriteValues(Candidate* candidate, bool for_candidates, Filter filter,
                                std::u16string_view suffix, IPropertySet* row) {
  const Evaluation evaluation(this);
  for (const OutputDef& output : outputs_) {
    if (!output.IsWritten(for_candidates) || !Accepts(filter, output)) continue;
    Variant value;
    if (HRESULT hr = GetOutputValue(output, candidate, &value); Failed(hr)) return hr;
    const String with_suffix = suffix.empty() ? String() : output.name + String(suffix);
    const String& name = suffix.empty() ? output.name : with_suffix;
    if (HRESULT hr = row->SetProperty(name.c_str(), value); Failed(hr)) return hr;
  }
  return S_OK;
}

namespace {

// A copy, since others read the candidate's own shape in the coordinates of the index. It is empty
// when the shape cannot be projected.
ComPtr<IGeometry> ProjectedCopy(const ComPtr<IGeometry>& shape, IGeometryDefinition* geometry) {
  ComPtr<IGeometry> copy;
  ComPtr<ISpatialReference> reference;
  Check(CloneAs(shape.Get(), copy.Out()));
  Check(geometry->GetSpatialReference(reference.Out()));
  if (Failed(copy->Project(reference.Get()))) Check(copy->SetEmpty());
  return copy;
}

}  // namespace

HRESULT OutputDefs::GetOutputValue(const OutputDef& output, Candidate* candidate, Variant* out) {
  if (output.field_type == kFieldGeometry) {
    ComPtr<IGeometry> shape;
    if (HRESULT hr = candidate->GetShape(shape.Out()); Failed(hr)) return hr;
    *out = Variant(shape && output.geometry ? ProjectedCopy(shape, output.geometry.Get()) : shape);
    return S_OK;
  }
  HRESULT hr = S_OK;
  if (output.format) {
    String text;
    hr = output.format->FormatCandidate(candidate, &text, false);
    *out = Variant(text);
  } else {
    AttachCandidate(candidate);
    hr = output.value->GetValue(out->Out());
  }
  if (IsReadFailure(hr)) return hr;
  if (Failed(hr)) {
    *out = Variant();
  } else {
    FormatOutputValue(output.decimal_digits, output.value_type, out);
  }
  return S_OK;
}

}  // namespace LE

}  // namespace Vrel
