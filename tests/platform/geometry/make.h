// Geometries in one line, for tests.
#ifndef TESTS_PLATFORM_GEOMETRY_MAKE_H_
#define TESTS_PLATFORM_GEOMETRY_MAKE_H_

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "platform/core/create.h"
#include "platform/core/values.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

using Reference = ComPtr<ISpatialReference>;
using Ring = std::vector<double>;  // x-y pairs

inline ComPtr<IPoint> MakePoint(double x, double y, const Reference& reference) {
  return MakePoint(x, y, reference.Get());
}

inline ComPtr<IEnvelope> MakeBox(double x_min, double y_min, double x_max, double y_max,
                                 const Reference& reference = {}) {
  return MakeEnvelope(x_min, y_min, x_max, y_max, reference.Get());
}

// Builds a shape from separate parts by joining them into one coordinate list with the start of
// each part beside it. Parts of 4 and 3 points give starts 0 and 4 and 7 points in all.
inline ComPtr<IPointCollection> MakeParts(const GUID& clsid, const std::vector<Ring>& parts,
                                          const Reference& reference = {}) {
  std::vector<uint32_t> first;
  std::vector<double> xy;
  for (const Ring& part : parts) {
    // Must come before the part is appended, as it counts the points so far. Halving turns numbers
    // into points.
    first.push_back(static_cast<uint32_t>(xy.size() / 2));
    xy.insert(xy.end(), part.begin(), part.end());
  }
  auto shape = CreateObject<IPointCollection>(clsid);
  shape->SetSpatialReference(reference.Get());
  EXPECT_EQ(shape->SetPoints(static_cast<uint32_t>(first.size()), first.data(),
                             static_cast<uint32_t>(xy.size() / 2), xy.data(), nullptr, nullptr),
            S_OK);
  return shape;
}

// A null point or a failed call gives an empty list, so a comparison with expected numbers fails
// and unset values are never read.
inline std::vector<double> XY(const ComPtr<IPoint>& point) {
  double x, y;
  if (!point || point->GetXY(&x, &y) != S_OK) return {};
  return {x, y};
}
// Answers with an empty list in the same cases as `XY`.
inline std::vector<double> Bounds(const ComPtr<IEnvelope>& box) {
  double x_min, y_min, x_max, y_max;
  if (!box || box->GetBounds(&x_min, &y_min, &x_max, &y_max) != S_OK) return {};
  return {x_min, y_min, x_max, y_max};
}

// A failed comparison is reported as a test failure and then counts as unequal.
template <class T>
bool AreEqual(const ComPtr<T>& a, const ComPtr<T>& b) {
  VARIANT_BOOL is_equal = VARIANT_FALSE;
  EXPECT_EQ(a.template As<IClone>()->IsEqual(b.Get(), &is_equal), S_OK);
  return is_equal != VARIANT_FALSE;
}
// The copy comes back as a plain object and is asked for the interface of the original.
template <class T>
ComPtr<T> CloneOf(const ComPtr<T>& object) {
  ComPtr<IUnknown> copy;
  EXPECT_EQ(object.template As<IClone>()->Clone(copy.Out()), S_OK);
  return copy.As<T>();
}

// The order matters: the first shape has to cover the second.
inline bool Covers(const ComPtr<IGeometry>& shape, const ComPtr<IGeometry>& other) {
  VARIANT_BOOL answer = VARIANT_FALSE;
  EXPECT_EQ(shape.As<IRelation>()->Covers(other.Get(), &answer), S_OK);
  return answer != VARIANT_FALSE;
}
inline bool IsDisjoint(const ComPtr<IGeometry>& shape, const ComPtr<IGeometry>& other) {
  VARIANT_BOOL answer = VARIANT_FALSE;
  EXPECT_EQ(shape.As<IRelation>()->IsDisjoint(other.Get(), &answer), S_OK);
  return answer != VARIANT_FALSE;
}

}  // namespace Vrel

#endif  // TESTS_PLATFORM_GEOMETRY_MAKE_H_
