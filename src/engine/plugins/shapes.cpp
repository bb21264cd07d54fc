/*
 * Lets the engine read geometries of a host through IPrimitiveShape, and answers a few questions
 * about shapes. WrapFrameworkGeometry copies a point into a point object of the engine and puts
 * other geometries behind a wrapper that asks the host's object at the time of a call.
 * ShapeFromValue takes a shape as it is and falls back to wrapping. In both kinds of wrapper part
 * 0 means the whole shape and real parts count from 1.
 */
#include "engine/plugins/shapes.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "module/shapes/shape_points.h"
#include "platform/core/values.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

namespace {

// The wrapped numbers, of which some may be missing.
double OrZero(double number) { return std::isnan(number) ? 0 : number; }

// Differs from its base only where z or m is asked for but missing: the base refuses such a call,
// this class writes 0.
class VrelPointWrapper final : public LE::PrimitiveShapePoint {
 public:
  using PrimitiveShapePoint::PrimitiveShapePoint;

  HRESULT GetPoints(uint32_t* first_points, double* xy, double* z, double* m) override {
    bool empty = false, has_z = false, has_m = false;
    IsEmpty(&empty);
    // Nothing is written for an empty point, not even zeros, so callers have to look at the point
    // count before they read the buffers.
    if (empty) return S_OK;
    HasZ(&has_z);
    HasM(&has_m);
    // Writes the 0 and takes the pointer away in one step. If the pointer stayed, the base would
    // answer E_UNEXPECTED and x and y would be lost as well.
    if (z && !has_z) *std::exchange(z, nullptr) = 0;
    if (m && !has_m) *std::exchange(m, nullptr) = 0;
    return PrimitiveShapePoint::GetPoints(first_points, xy, z, m);
  }
};

// Has to run inside the guard of WrapFrameworkGeometry, since Check throws. An empty point becomes
// a wrapper without values, and a z or m that is NaN is stored as 0.
HRESULT WrapPoint(IPoint* point, IPrimitiveShape** out) {
  VARIANT_BOOL empty = VARIANT_TRUE, has_z = VARIANT_FALSE, has_m = VARIANT_FALSE;
  Check(point->IsEmpty(&empty));
  std::optional<LE::PointValues> wrapped;
  if (!empty) {
    wrapped.emplace();
    Check(point->GetXY(&wrapped->x, &wrapped->y));
    Check(point->GetHasZ(&has_z));
    Check(point->GetHasM(&has_m));
    double number = 0;
    if (has_z) {
      Check(point->GetZ(&number));
      wrapped->z = OrZero(number);
    }
    if (has_m) {
      Check(point->GetM(&number));
      wrapped->m = OrZero(number);
    }
  }
  *out = MakeObject<VrelPointWrapper>(wrapped).Detach();
  return S_OK;
}

// Lines, polygons, multipoints and envelopes, of which the last have an extent only.
class UxShapeWrapper final : public ComObject<IPrimitiveShape> {
 public:
  explicit UxShapeWrapper(ComPtr<IGeometry> geometry)
      : geometry_(std::move(geometry)), points_(geometry_.As<IPointCollection>()) {}

  HRESULT HasZ(bool* out) override { return Ask(&IGeometry::GetHasZ, out); }
  HRESULT HasM(bool* out) override { return Ask(&IGeometry::GetHasM, out); }
  HRESULT IsEmpty(bool* out) override { return Ask(&IGeometry::IsEmpty, out); }
  // The part is ignored: the extent is that of the whole geometry. Bounds are read into a local
  // first, so a call that fails halfway still leaves the empty extent in `out`.
  HRESULT GetExtent(int32_t, ShapeExtent* out) override {
    if (!out) return E_POINTER;
    *out = kEmptyExtent;
    bool empty = true;
    if (HRESULT hr = IsEmpty(&empty); Failed(hr) || empty) return hr;
    ComPtr<IEnvelope> envelope;
    if (HRESULT hr = geometry_->GetEnvelope(envelope.Out()); Failed(hr)) return hr;
    ShapeExtent extent;
    const HRESULT hr =
        envelope->GetBounds(&extent.x_min, &extent.y_min, &extent.x_max, &extent.y_max);
    if (Succeeded(hr)) *out = extent;
    return hr;
  }
  HRESULT GetPartCount(uint32_t* out) override {
    if (!out) return E_POINTER;
    uint32_t points = 0;
    return points_ ? points_->GetCounts(out, &points) : E_NOINTERFACE;
  }
  HRESULT GetPointCount(int32_t part, uint32_t* out) override {
    if (!out) return E_POINTER;
    if (!points_) return E_NOINTERFACE;
    uint32_t parts = 0, points = 0;
    if (HRESULT hr = points_->GetCounts(&parts, &points); Failed(hr)) return hr;
    if (part == 0) return HandOut(points, out);
    if (part < 0 || static_cast<uint32_t>(part) > parts) return E_INVALIDARG;
    return Guard([&] {
      // The geometry tells only where parts start, so the number of all points is added as the end
      // of the last one. Starts 0 and 5 with 9 points give 5 for part 1 and 9 - 5 = 4 for part 2.
      std::vector<uint32_t> starts(parts);
      Check(points_->GetPoints(starts.data(), nullptr, nullptr, nullptr));
      starts.push_back(points);
      *out = starts[part] - starts[part - 1];
    });
  }
  HRESULT GetPoints(uint32_t* first_points, double* xy, double* z, double* m) override {
    if (!first_points || !xy) return E_POINTER;
    if (!points_) return E_NOINTERFACE;
    uint32_t parts = 0, points = 0;
    if (HRESULT hr = points_->GetCounts(&parts, &points); Failed(hr)) return hr;
    const HRESULT hr = points_->GetPoints(first_points, xy, z, m);
    if (Failed(hr)) return hr;
    // The counts cover all parts, so z and m, where given, must have room for every point of the
    // geometry.
    for (double* numbers : {z, m}) {
      if (numbers) std::transform(numbers, numbers + points, numbers, OrZero);
    }
    return S_OK;
  }
  HRESULT GetCoordref(ICoordref** out) override { return ComPtr<ICoordref>().CopyTo(out); }
  // Empties the host's own geometry, as nothing was copied. For a wrapped point only the copy is
  // emptied.
  HRESULT SetEmpty() override { return geometry_->SetEmpty(); }
  HRESULT IsPolygon(bool* out) override {
    int32_t type = 0;
    if (HRESULT hr = geometry_->GetGeometryType(&type); Failed(hr)) return hr;
    return HandOut(type == IGeometry::kPolygon, out);
  }

 private:
  // Turns a VARIANT_BOOL, whose true is -1, into a bool. The answer starts as false, so `out` is
  // set even when the call fails without giving one.
  HRESULT Ask(HRESULT (IGeometry::*question)(VARIANT_BOOL*), bool* out) {
    if (!out) return E_POINTER;
    VARIANT_BOOL answer = VARIANT_FALSE;
    const HRESULT hr = (geometry_.Get()->*question)(&answer);
    *out = answer != VARIANT_FALSE;
    return hr;
  }

  const ComPtr<IGeometry> geometry_;
  const ComPtr<IPointCollection> points_;  // null for an envelope
};

}  // namespace

namespace LE {

HRESULT PrimitiveShapePoint::HasZ(bool* out) { return HandOut(point_ && point_->z, out); }
HRESULT PrimitiveShapePoint::HasM(bool* out) { return HandOut(point_ && point_->m, out); }
HRESULT PrimitiveShapePoint::IsEmpty(bool* out) { return HandOut(!point_, out); }

HRESULT PrimitiveShapePoint::GetExtent(int32_t, ShapeExtent* out) {
  if (!point_) return HandOut(kEmptyExtent, out);
  const double z = point_->z.value_or(0), m = point_->m.value_or(0);
  return HandOut(ShapeExtent{{point_->x, point_->y, point_->x, point_->y}, z, z, m, m}, out);
}

HRESULT PrimitiveShapePoint::GetPartCount(uint32_t* out) { return HandOut(point_ ? 1u : 0u, out); }

// A point is its own single part, so parts 0 and 1 both give 1. When it is empty, part 0 gives 0
// and part 1 is out of range.
HRESULT PrimitiveShapePoint::GetPointCount(int32_t part, uint32_t* out) {
  const uint32_t count = point_ ? 1 : 0;
  if (part < 0 || static_cast<uint32_t>(part) > count) return E_INVALIDARG;
  return HandOut(count, out);
}

HRESULT PrimitiveShapePoint::GetPoints(uint32_t* first_points, double* xy, double* z, double* m) {
  if (!point_) return S_OK;
  // Checked before the first write, so a refused call leaves all buffers as they were.
  if ((z && !point_->z) || (m && !point_->m)) return E_UNEXPECTED;
  if (first_points) *first_points = 0;
  if (xy) {
    xy[0] = point_->x;
    xy[1] = point_->y;
  }
  if (z) *z = *point_->z;
  if (m) *m = *point_->m;
  return S_OK;
}

HRESULT PrimitiveShapePoint::GetCoordref(ICoordref** out) { return reference_.CopyTo(out); }

HRESULT PrimitiveShapePoint::SetEmpty() {
  point_.reset();
  return S_OK;
}

HRESULT PrimitiveShapePoint::IsPolygon(bool* out) { return HandOut(false, out); }

}  // namespace LE

HRESULT WrapFrameworkGeometry(IUnknown* object, IPrimitiveShape** out) {
  return GuardOut(out, [&] {
    // Points are tried first, so that an object that answers to both interfaces is copied and not
    // looked at in place.
    if (ComPtr<IPoint> point = QueryFor<IPoint>(object)) return WrapPoint(point.Get(), out);
    ComPtr<IGeometry> geometry = QueryFor<IGeometry>(object);
    if (!geometry) return E_NOINTERFACE;
    *out = MakeObject<UxShapeWrapper>(std::move(geometry)).Detach();
    return S_OK;
  });
}

// Adds or takes off one turn at most, and only beyond half a turn: 179.9 seen from -179.9 to
// -179.5 lies 359.4 past the end and becomes -180.1.
double TurnTowards(double x, double x_min, double x_max) {
  if (std::abs(x) > 360) return x;  // no degrees: the data names no system and is in meters
  return x_min - x > 180 ? x + 360 : x - x_max > 180 ? x - 360 : x;
}

bool IsArea(IPrimitiveShape* shape) {
  uint32_t count = 0;
  bool is_polygon = false;
  Check(shape->GetPointCount(0, &count));
  // A closed ring repeats its first point, so even a triangle has 4.
  if (count < 4) return false;  // most shapes are points
  Check(shape->IsPolygon(&is_polygon));
  if (!is_polygon) return false;
  ShapePoints points;
  Check(points.Read(shape, false));
  const size_t end = points.Start(1);  // of the first ring
  // Several short parts may have passed the check of the total above, so the first ring is counted
  // on its own.
  if (end < 4) return false;
  const double *const first = points.xy(), *const last = first + 2 * (end - 1);
  return first[0] == last[0] && first[1] == last[1];
}

HRESULT ShapeFromValue(const VARIANT& value, IPrimitiveShape** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  // Only VT_UNKNOWN is taken; an object that comes as VT_DISPATCH fails as well.
  if (value.vt != VT_UNKNOWN) return E_FAIL;
  const ComPtr<IPrimitiveShape> shape = QueryFor<IPrimitiveShape>(value.punkVal);
  return shape ? shape.CopyTo(out) : WrapFrameworkGeometry(value.punkVal, out);
}

}  // namespace Vrel
