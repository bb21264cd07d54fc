/*
 * Settles how geometries relate and moves them to other coordinate systems for the classes built
 * on GeometryObject. The relations compare boxes first and turn to the GEOS form where boxes
 * cannot decide. Projecting converts the coordinates first and changes the reference last, so a
 * failure leaves both as they were.
 */
#include "platform/geometry/shape.h"

#include "platform/com/failure.h"
#include "platform/geometry/geos_form.h"

namespace Vrel {

const Shape* Shape::Behind(IGeometry* geometry) {
  if (!geometry) return nullptr;
  void* shape = nullptr;
  if (Failed(geometry->QueryInterface(kIid, &shape))) throw StatusError{E_INVALIDARG};
  geometry->Release();  // borrowed, like the argument
  return static_cast<const Shape*>(shape);
}

// An unknown target changes nothing, not even the reference. If the shape's own system is unknown
// or the same, its numbers stay and it just takes the new reference.
HRESULT Shape::ProjectTo(ISpatialReference* target) {
  if (!target || target == reference_.Get()) return S_OK;
  SpatialReference* to = SpatialReference::Behind(target);
  if (!to) return E_INVALIDARG;
  if (!to->system()) return S_OK;
  const SystemPtr* from = reference_ ? &reference_->system() : nullptr;
  if (from && *from && !AreSame(*from, to->system())) {
    HRESULT hr = Guard([&] {
      const Conversion* conversion = FindConversion(*from, to->system());
      if (conversion->ChangesNothing() || Convert(*conversion)) return S_OK;
      return FailWith(E_FAIL,
                      u"A place cannot be converted from its coordinate system to another one.");
    });
    if (Failed(hr)) return hr;
  }
  reference_ = HeldReference(to);
  return S_OK;
}

// The distance is planar, in the units of the coordinates: from (0, 0) to a nearest (3, 4) it is
// 5. The query's own reference is not looked at.
HRESULT Shape::FindNearest(IPoint* query, IPoint** out, double* distance) const {
  return GuardOut(out, [&] {
    if (!query) return E_INVALIDARG;
    Position from;
    HRESULT hr = query->GetXY(&from.x, &from.y);
    if (Failed(hr) || GetBox().IsEmpty()) return E_FAIL;
    Position nearest = GetNearest(from);
    *out = MakePoint(nearest, reference_).Detach();
    if (distance) *distance = std::hypot(nearest.x - from.x, nearest.y - from.y);
    return S_OK;
  });
}

// The usual question by far: a point, or anything as small, in a polygon.
static bool IsAreaAndPosition(const Shape& shape, const Box& box) {
  return shape.type() == IGeometry::kPolygon && box.x_min == box.x_max && box.y_min == box.y_max;
}

bool Covers(const Shape& shape, const Shape& other) {
  Box box = other.GetBox();
  if (!shape.GetBox().Contains(box)) return false;
  // Without a form the shape is its box, so the test above has settled it.
  if (!shape.form()) return true;
  return IsAreaAndPosition(shape, box) ? shape.form()->Holds({box.x_min, box.y_min})
                                       : shape.form()->Covers(other);
}

bool AreDisjoint(const Shape& a, const Shape& b) {
  Box a_box = a.GetBox(), b_box = b.GetBox();
  if (!a_box.Meets(b_box)) return true;
  if (IsAreaAndPosition(a, b_box)) return !a.form()->Holds({b_box.x_min, b_box.y_min});
  if (IsAreaAndPosition(b, a_box)) return !b.form()->Holds({a_box.x_min, a_box.y_min});
  if (a.form()) return !a.form()->Meets(b);
  // Here `a` equals its box. If `b` has no form either, the meeting boxes are the answer; if `b`
  // lies within the box of `a`, they share all of `b`.
  return b.form() && !a_box.Contains(b_box) && !b.form()->MeetsBoxOnce(a_box);
}

}  // namespace Vrel
