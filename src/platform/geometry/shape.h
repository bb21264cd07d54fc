// What the geometry classes share: reference, flags, projecting, relations, saving.
//
//   class Envelope final : public GeometryObject<Envelope, IEnvelope> { … };
//
// A class brings its coordinates: the virtual functions of Shape and what ValueObject asks for,
// under the names CopyNumbers, EqualNumbers, SaveNumbers and LoadNumbers.
#ifndef PLATFORM_GEOMETRY_SHAPE_H_
#define PLATFORM_GEOMETRY_SHAPE_H_

#include <algorithm>
#include <cmath>
#include <limits>

#include "platform/com/value_object.h"
#include "platform/core/saved_objects.h"
#include "platform/core/values.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/spatial_reference.h"

namespace Vrel {

inline constexpr double kMissing = std::numeric_limits<double>::quiet_NaN();

// Equal numbers, or both missing.
inline bool IsSame(double a, double b) { return a == b || (std::isnan(a) && std::isnan(b)); }

struct Position {
  double x;
  double y;
};

// Minima not above maxima; an empty one holds not-a-numbers, for which every test below is false.
struct Box {
  double x_min = kMissing;
  double y_min = kMissing;
  double x_max = kMissing;
  double y_max = kMissing;

  bool IsEmpty() const { return std::isnan(x_min); }
  bool Contains(const Box& other) const {
    return x_min <= other.x_min && other.x_max <= x_max && y_min <= other.y_min &&
           other.y_max <= y_max;
  }
  bool Meets(const Box& other) const {
    return x_min <= other.x_max && other.x_min <= x_max && y_min <= other.y_max &&
           other.y_min <= y_max;
  }
  Box CommonPart(const Box& other) const {
    if (!Meets(other)) return {};
    return {std::max(x_min, other.x_min), std::max(y_min, other.y_min),
            std::min(x_max, other.x_max), std::min(y_max, other.y_max)};
  }
  void Add(double x, double y) {
    if (IsEmpty()) {
      *this = {x, y, x, y};
    } else {
      *this = {std::min(x_min, x), std::min(y_min, y), std::max(x_max, x), std::max(y_max, y)};
    }
  }
};

class GeosForm;

class Shape {
 public:
  // Geometries answer this identifier with their Shape; dynamic_cast would take five times as long.
  static constexpr GUID kIid = Uuid("5D1B7C36-8E0A-4B7E-9C55-2F6A41D3E9B8");

  // Null for null; a geometry of another implementation throws E_INVALIDARG.
  static const Shape* Behind(IGeometry* geometry);

  virtual IGeometry::Type type() const = 0;
  virtual Box GetBox() const = 0;
  // The form for GEOS; null for points and envelopes, which are their boxes.
  virtual const GeosForm* form() const { return nullptr; }

  const HeldReference& reference() const { return reference_; }
  bool has_z() const { return has_z_; }
  bool has_m() const { return has_m_; }
  void SetFlags(bool has_z, bool has_m) {
    has_z_ = has_z;
    has_m_ = has_m;
  }
  void SetReference(const HeldReference& reference) { reference_ = reference; }

 protected:
  virtual ~Shape() = default;
  // All or nothing; false when a position cannot be converted.
  virtual bool Convert(const Conversion& conversion) = 0;
  // Of a geometry that is not empty.
  virtual Position GetNearest(Position query) const = 0;

  HRESULT ProjectTo(ISpatialReference* target);
  HRESULT FindNearest(IPoint* query, IPoint** out, double* distance) const;

  HeldReference reference_;
  bool has_z_ = false;
  bool has_m_ = false;
};

// No point of `other` lies outside `shape`. Empty ones: false.
bool Covers(const Shape& shape, const Shape& other);
// Nothing in common. Empty ones: true.
bool AreDisjoint(const Shape& a, const Shape& b);

// A new point or envelope with this reference.
ComPtr<IPoint> MakePoint(Position position, const HeldReference& reference);
ComPtr<IEnvelope> MakeEnvelope(const Box& box, const HeldReference& reference);

template <class Self, class Face, class... MoreFaces>
class GeometryObject : public ValueObject<Self, Face, IRelation, IProximity, MoreFaces...>,
                       public Shape {
 public:
  HRESULT GetSpatialReference(ISpatialReference** out) override {
    return ComPtr<ISpatialReference>(reference_.Get()).CopyTo(out);
  }
  HRESULT SetSpatialReference(ISpatialReference* reference) override {
    SpatialReference* own = SpatialReference::Behind(reference);
    if (reference && !own) return E_INVALIDARG;
    reference_ = HeldReference(own);
    return S_OK;
  }
  HRESULT Project(ISpatialReference* target) override { return ProjectTo(target); }
  HRESULT GetGeometryType(int32_t* out) override { return HandOut<int32_t>(type(), out); }
  HRESULT IsEmpty(VARIANT_BOOL* out) override { return HandOut(GetBox().IsEmpty(), out); }
  HRESULT GetEnvelope(IEnvelope** out) override {
    return GuardOut(out, [&] { *out = MakeEnvelope(GetBox(), reference_).Detach(); });
  }
  HRESULT GetHasZ(VARIANT_BOOL* out) override { return HandOut(has_z_, out); }
  HRESULT SetHasZ(VARIANT_BOOL value) override { return TakeIn(value, &has_z_); }
  HRESULT GetHasM(VARIANT_BOOL* out) override { return HandOut(has_m_, out); }
  HRESULT SetHasM(VARIANT_BOOL value) override { return TakeIn(value, &has_m_); }

  HRESULT Covers(IGeometry* other, VARIANT_BOOL* out) override {
    return GuardOut(out, [&] {
      const Shape* shape = Behind(other);
      *out = ToVariantBool(shape && Vrel::Covers(*this, *shape));
    });
  }
  HRESULT IsDisjoint(IGeometry* other, VARIANT_BOOL* out) override {
    return GuardOut(out, [&] {
      const Shape* shape = Behind(other);
      *out = ToVariantBool(!shape || AreDisjoint(*this, *shape));
    });
  }
  HRESULT GetNearestPoint(IPoint* query, IPoint** out, double* distance) override {
    return FindNearest(query, out, distance);
  }

  // Flags, reference, then the coordinates of the class.
  void CopyFrom(const Self& other) {
    self().CopyNumbers(other);
    reference_ = other.reference_;
    SetFlags(other.has_z_, other.has_m_);
  }
  bool Equals(const Self& other) const {
    if (has_z_ != other.has_z_ || has_m_ != other.has_m_ || !self().EqualNumbers(other)) {
      return false;
    }
    return reference_.Get() == other.reference_.Get() ||
           (reference_ && other.reference_ && reference_->Equals(*other.reference_));
  }
  void SaveContent(IStream* stream) const {
    SaveNumber<uint8_t>(stream, (has_z_ ? 1 : 0) | (has_m_ ? 2 : 0));
    Check(SaveObject(stream, reference_ ? reference_->Identity() : nullptr, false));
    self().SaveNumbers(stream);
  }
  void LoadContent(IStream* stream) {
    auto flags = LoadNumber<uint8_t>(stream);
    SetFlags(flags & 1, flags & 2);
    ComPtr<ISpatialReference> reference;
    Check(LoadObject(stream, ISpatialReference::kIid, reinterpret_cast<void**>(reference.Out())));
    Check(SetSpatialReference(reference.Get()));
    self().LoadNumbers(stream);
  }

 protected:
  void* QueryMore(const GUID& iid) override {
    return iid == Shape::kIid ? static_cast<Shape*>(this) : nullptr;
  }

 private:
  Self& self() { return static_cast<Self&>(*this); }
  const Self& self() const { return static_cast<const Self&>(*this); }
};

}  // namespace Vrel

#endif  // PLATFORM_GEOMETRY_SHAPE_H_
