// What a field of shapes holds: their type, their reference and whether they have z and m.
#include "platform/com/class_table.h"
#include "platform/com/value_object.h"
#include "platform/core/saved_objects.h"
#include "platform/core/values.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

namespace {

// The state is four fields, and CopyFrom, Equals, SaveContent and LoadContent each go through all
// of them: a field added to one has to be added to the others.
class GeometryDefinition final : public ValueObject<GeometryDefinition, IGeometryDefinition> {
 public:
  static constexpr GUID kClass = kGeometryDefinitionClass;

  HRESULT GetGeometryType(int32_t* out) override { return HandOut(type_, out); }
  HRESULT SetGeometryType(int32_t type) override {
    // Relies on the types being consecutive, 1 to 5. With 0 or 6 the call is refused and the old
    // type stays.
    if (type < IGeometry::kPoint || type > IGeometry::kEnvelope) return E_INVALIDARG;
    type_ = type;
    return S_OK;
  }
  HRESULT GetSpatialReference(ISpatialReference** out) override { return reference_.CopyTo(out); }
  HRESULT SetSpatialReference(ISpatialReference* reference) override {
    return TakeIn(reference, &reference_);
  }
  HRESULT GetHasZ(VARIANT_BOOL* out) override { return HandOut(has_z_, out); }
  // Stored as ToVariantBool returns it, not as the caller passed it, because Equals compares the
  // stored values directly.
  HRESULT SetHasZ(VARIANT_BOOL value) override { return TakeIn(ToVariantBool(value), &has_z_); }
  HRESULT GetHasM(VARIANT_BOOL* out) override { return HandOut(has_m_, out); }
  HRESULT SetHasM(VARIANT_BOOL value) override { return TakeIn(ToVariantBool(value), &has_m_); }

  void CopyFrom(const GeometryDefinition& other) {
    type_ = other.type_;
    has_z_ = other.has_z_;
    has_m_ = other.has_m_;
    // Shares the reference object instead of copying it, so a later change to that object shows in
    // both definitions.
    reference_ = other.reference_;
  }
  bool Equals(const GeometryDefinition& other) const {
    if (type_ != other.type_ || has_z_ != other.has_z_ || has_m_ != other.has_m_) return false;
    // The same object, or none on both sides, is equal without asking. Otherwise the reference
    // compares itself through IClone, and a failed comparison counts as different.
    if (reference_ == other.reference_) return true;
    VARIANT_BOOL is_equal = VARIANT_FALSE;
    auto clone = reference_.As<IClone>();
    return clone && Succeeded(clone->IsEqual(other.reference_.Get(), &is_equal)) && is_equal;
  }
  void SaveContent(IStream* stream) const {
    // LoadContent reads in this same order, type, z flag, m flag, reference, with the same number
    // widths. Changing either side alone makes saved definitions unreadable.
    SaveNumber(stream, type_);
    SaveNumber(stream, has_z_);
    SaveNumber(stream, has_m_);
    Check(SaveObject(stream, reference_.Get(), false));
  }
  void LoadContent(IStream* stream) {
    // Goes through the setter so that a stored type outside 1 to 5 stops the loading instead of
    // ending up in type_.
    Check(SetGeometryType(LoadNumber<int32_t>(stream)));
    SetHasZ(LoadNumber<VARIANT_BOOL>(stream));
    SetHasM(LoadNumber<VARIANT_BOOL>(stream));
    Check(LoadObject(stream, ISpatialReference::kIid, reinterpret_cast<void**>(reference_.Out())));
  }

 protected:
  void* QueryMore(const GUID& iid) override {
    return iid == kEditIid ? static_cast<IGeometryDefinition*>(this) : nullptr;
  }

 private:
  int32_t type_ = IGeometry::kPoint;
  VARIANT_BOOL has_z_ = VARIANT_FALSE;
  VARIANT_BOOL has_m_ = VARIANT_FALSE;
  ComPtr<ISpatialReference> reference_;
};

}  // namespace

ComPtr<IGeometryDefinition> MakeGeometryDefinition(int32_t type, ISpatialReference* reference) {
  const auto definition = MakeObject<GeometryDefinition>();
  Check(definition->SetGeometryType(type));
  Check(definition->SetSpatialReference(reference));
  return definition;
}

static const ClassRows class_rows = {
    {kGeometryDefinitionClass, CreateComponent<GeometryDefinition>}};

}  // namespace Vrel
