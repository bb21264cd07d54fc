#include "engine/plugins/candidate.h"

#include <cmath>
#include <string_view>

#include "engine/definition/candidate_formatter.h"
#include "engine/definition/failures.h"
#include "engine/definition/names.h"
#include "engine/plugins/shapes.h"
#include "module/shapes/shape_conversion.h"
#include "module/values/variants.h"

namespace Vrel {

using LE::IsSameName;

namespace {

// A score as hosts see it: percent with two decimals.
double Percent(double score) { return std::floor(score * 10000 + 0.5) / 100; }

}  // namespace

// The virtual row, bound to a candidate for as long as one value is read. A read inside a read, as
// when a field is computed from "X", uses the binding that is there.
class Candidate::RowBinding {
 public:
  explicit RowBinding(Candidate* candidate) {
    if (candidate->values_bound || candidate->row_is_bound_ || !candidate->virtual_row) return;
    candidate_ = candidate;
    row_ = candidate->virtual_row;
    candidate->row_is_bound_ = true;
    status_ = row_->Bind(candidate->source_record.Get(), candidate);
  }
  ~RowBinding() {
    if (!row_) return;
    row_->Bind(nullptr, nullptr);
    candidate_->row_is_bound_ = false;
  }
  RowBinding(const RowBinding&) = delete;
  RowBinding& operator=(const RowBinding&) = delete;

  HRESULT status() const { return status_; }

 private:
  Candidate* candidate_ = nullptr;
  ComPtr<IVirtualRow> row_;
  HRESULT status_ = S_OK;
};

// ---- ICandidate --------------------------------------------------------------------------------

HRESULT Candidate::GetValue(int32_t index, VARIANT* out) {
  if (!out) return E_POINTER;
  VariantInit(out);
  if (!computed_row) return E_UNEXPECTED;
  return Guard([&] {
    const RowBinding binding(this);
    if (IsReadFailure(binding.status())) throw StatusError{binding.status()};
    if (index < 0) {
      ComPtr<IPrimitiveShape> shape;
      Check(computed_row->GetShape(0, shape.Out()));
      *out = Variant(shape).Detach();
    } else {
      const char16_t* text = nullptr;
      Check(computed_row->GetFieldValue(index, &text));
      *out = Variant(ViewOf(text)).Detach();
    }
  });
}

HRESULT Candidate::SetValue(int32_t, const VARIANT&) { return E_FAIL; }

HRESULT Candidate::GetFields(IFields** out) {
  const HRESULT hr = fields.CopyTo(out);
  return Failed(hr) ? hr : fields ? S_OK : E_FAIL;
}

HRESULT Candidate::GetScore(double* out) { return HandOut(score, out); }

HRESULT Candidate::SetScore(double value) {
  score = value;
  return S_OK;
}

HRESULT Candidate::GetMatchAddress(BSTR* out) {
  return GuardOut(out, [&] {
    WriteAddress();
    return HandOut(match_address, out);
  });
}

HRESULT Candidate::SetMatchAddress(const char16_t* address) {
  return Guard([&] {
    match_address = ViewOf(address);
    address_format.reset();
  });
}

void Candidate::WriteAddress() {
  if (!address_format) return;
  // Reset first, since the format may itself read the address.
  const auto format = std::exchange(address_format, nullptr);
  String address;
  const HRESULT hr = format->FormatCandidate(this, &address, false);
  if (IsReadFailure(hr)) {
    address_format = format;
    throw StatusError{hr};
  }
  if (Succeeded(hr)) match_address = std::move(address);
}

HRESULT Candidate::GetShape(IGeometry** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (!geometry && computed_row) {
    if (makes_shape_) return E_FAIL;  // a shape that is computed from itself
    makes_shape_ = true;
    const HRESULT hr = Guard([&] {
      const RowBinding binding(this);
      Check(binding.status());
      ComPtr<IPrimitiveShape> shape;
      Check(computed_row->GetShape(0, shape.Out()));
      return ShapeConversion::ToFrameworkGeometry(shape.Get(), spatial_reference.Get(),
                                                  geometry.Out());
    });
    makes_shape_ = false;
    if (Failed(hr)) return hr;
  }
  return geometry.CopyTo(out);
}

HRESULT Candidate::SetShape(IGeometry* shape) {
  geometry = ComPtr(shape);
  return S_OK;
}

HRESULT Candidate::GetPropertySet(IPropertySet** out) {
  return ComPtr<IPropertySet>(this).CopyTo(out);
}

HRESULT Candidate::SetValues(IUnknown* set) {
  values = QueryFor<IPropertySet>(set);
  return S_OK;
}

HRESULT Candidate::GetRelated(int32_t index, IUnknown** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (index < 0 || static_cast<size_t>(index) >= related_.size()) return kBadPosition;
  return related_[index].CopyTo(out);
}

HRESULT Candidate::AddRelated(IUnknown* object) {
  if (!object) return E_INVALIDARG;
  return Guard([&] { related_.emplace_back(object); });
}

HRESULT Candidate::GetRank(double* out) { return HandOut(rank, out); }

HRESULT Candidate::SetRank(double value) {
  rank = value;
  return S_OK;
}

HRESULT Candidate::GetAuxText(BSTR* out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return aux_text_.IsNull() ? S_OK : HandOut(aux_text_, out);
}

HRESULT Candidate::SetAuxText(const char16_t* text) {
  return Guard([&] { aux_text_ = text; });
}

HRESULT Candidate::GetObject(Candidate** out) {
  if (!out) return E_POINTER;
  *out = this;
  return S_OK;
}

// ---- The property view -------------------------------------------------------------------------

IPropertySet* Candidate::Values() {
  if (!values) values = NewPropertySet();
  return values.Get();
}

HRESULT Candidate::Count(int32_t* out) {
  if (!out) return E_POINTER;
  *out = 0;
  return values ? values->Count(out) : S_OK;
}

bool Candidate::GetOwnProperty(std::u16string_view name, Variant* out) {
  constexpr std::u16string_view kScoreOf = u"component_score.";
  if (component_scores && IsSameName(name.substr(0, kScoreOf.size()), kScoreOf)) {
    for (const ScoredText& component : *component_scores) {
      if (!IsSameName(name.substr(kScoreOf.size()), component.name)) continue;
      *out = Percent(component.score);
      break;
    }
    return true;
  }
  const bool is_x = IsSameName(name, u"X"), is_z = IsSameName(name, u"Z");
  if (IsSameName(name, u"Shape")) {
    ComPtr<IGeometry> shape;
    Check(GetShape(shape.Out()));
    *out = shape;
  } else if (IsSameName(name, u"Match_addr")) {
    WriteAddress();
    *out = match_address;
  } else if (IsSameName(name, u"Score")) {
    *out = score * 100;
  } else if (is_x || is_z || IsSameName(name, u"Y")) {
    ComPtr<IGeometry> shape;
    Check(GetShape(shape.Out()));
    ComPtr<IPoint> point = shape.As<IPoint>();
    if (!point) throw StatusError{E_NOINTERFACE};
    double x = 0, y = 0, z = 0;
    Check(is_z ? point->GetZ(&z) : point->GetXY(&x, &y));
    *out = is_z ? z : is_x ? x : y;
  } else if (IsSameName(name, u"Rank")) {
    *out = rank;
  } else if (IsSameName(name, u"DBID")) {
    if (!source_record) throw StatusError{E_UNEXPECTED};
    uint32_t id = ~0u;
    Check(source_record->GetRecordId(&id));
    *out = static_cast<int32_t>(id);
  } else if (parse_components && name.starts_with(u"input_component.")) {
    Check(parse_components->GetComponent(name.data() + 16, false, out->Out()));
  } else if (parse_components && name.starts_with(u"std_input_component.")) {
    Check(parse_components->GetComponent(name.data() + 20, true, out->Out()));
  } else {
    return false;
  }
  return true;
}

HRESULT Candidate::GetProperty(const char16_t* name, VARIANT* out) {
  if (!name) return E_INVALIDARG;
  if (!out) return E_POINTER;
  const HRESULT hr = values ? values->GetProperty(name, out) : E_FAIL;
  if (Succeeded(hr) || IsReadFailure(hr)) return hr;
  return Guard([&] {
    Variant value;
    if (!GetOwnProperty(name, &value)) return E_FAIL;
    VariantClear(out);
    *out = value.Detach();
    return S_OK;
  });
}

HRESULT Candidate::GetProperties(VARIANT* out) {
  return Guard([&] { return Values()->GetProperties(out); });
}

HRESULT Candidate::GetAllProperties(VARIANT* names, VARIANT* all) {
  return Guard([&] { return Values()->GetAllProperties(names, all); });
}

HRESULT Candidate::SetProperty(const char16_t* name, const VARIANT& value) {
  const std::u16string_view view = ViewOf(name);
  return Guard([&] {
    const HRESULT single = value.vt & VT_ARRAY ? E_FAIL : S_OK;
    if (IsSameName(view, u"Match_addr")) {
      match_address = VariantToText(value);
      address_format.reset();
      return single;
    }
    if (IsSameName(view, u"Score")) {
      score = ToKind(value, VT_R8).dblVal;
      return single;
    }
    return Values()->SetProperty(name, value);
  });
}

HRESULT Candidate::SetProperties(const VARIANT& names, const VARIANT& all) {
  return Guard([&] { return Values()->SetProperties(names, all); });
}

HRESULT Candidate::IsEqual(IUnknown* other, VARIANT_BOOL* out) {
  return Guard([&] { return Values()->IsEqual(other, out); });
}

HRESULT Candidate::RemoveProperty(const char16_t* name) {
  return values ? values->RemoveProperty(name) : S_OK;
}

// ---- For methods that make candidates from others ----------------------------------------------

ComPtr<Candidate> MakeCandidateAt(double x, double y, std::optional<double> z,
                                  ISpatialReference* reference, ICandidate* source) {
  ComPtr<IPoint> point;
  Check(CreateInstance(kPointClass, point.Out()));
  Check(point->SetSpatialReference(reference));
  Check(point->SetXY(x, y));
  Check(point->SetHasZ(ToVariantBool(z.has_value())));
  Check(point->SetZ(z.value_or(0)));
  auto candidate = MakeObject<Candidate>();
  candidate->geometry = point;
  if (source) Check(candidate->AddRelated(source));
  return candidate;
}

ComPtr<IPrimitiveShape> ReadStreetShape(ICandidate* street) {
  Variant value;
  ComPtr<IPrimitiveShape> shape;
  Check(street->GetValue(-1, value.Out()));
  if (value.Kind() == VT_UNKNOWN && !value.Get().punkVal) return {};
  Check(ShapeFromValue(value, shape.Out()));
  return shape;
}

ComPtr<IPrimitiveShape> ShapeOfStreet(Candidate* candidate) {
  return candidate->computed_row ? ReadStreetShape(candidate) : nullptr;
}

}  // namespace Vrel
