/*
 * Checks that framework geometries can be read as primitive shapes and turned back. Geometries are
 * built with MakeGeometry or point by point, passed through WrapFrameworkGeometry, and then asked
 * for their parts, points and extents. ShapeConversion leads the other way, for the wrapped shapes
 * as well as for a primitive point made directly. Outputs are often filled with 7 beforehand, to
 * show that a call really wrote them.
 */
#include "engine/plugins/shapes.h"

#include <gmock/gmock.h>

#include <cmath>

#include "module/shapes/shape_conversion.h"
#include "platform/core/create.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

// The heights give the number of points, so z needs one entry for each point and xy two. The
// starts are positions of points, not of numbers in xy.
ComPtr<IPointCollection> MakeGeometry(const GUID& type, std::vector<uint32_t> starts,
                                      std::vector<double> xy, std::vector<double> z) {
  auto geometry = CreateObject<IPointCollection>(type);
  EXPECT_EQ(
      geometry->SetPoints(starts.size(), starts.data(), z.size(), xy.data(), z.data(), nullptr),
      S_OK);
  geometry->SetHasZ(VARIANT_TRUE);
  return geometry;
}

ComPtr<IPrimitiveShape> Wrap(IUnknown* geometry) {
  ComPtr<IPrimitiveShape> shape;
  EXPECT_EQ(WrapFrameworkGeometry(geometry, shape.Out()), S_OK);
  return shape;
}

TEST(Shapes, WrapLinesAndPolygons) {
  for (const GUID& type : {kLineClass, kPolygonClass}) {
    // Two closed rings of four points each, the second starting at point 4. One height is NAN, and
    // the shape must show it as 0.
    auto geometry = MakeGeometry(type, {0, 4}, {0, 0, 9, 0, 9, 9, 0, 0, 1, 1, 2, 1, 2, 2, 1, 1},
                                 {1, 2, 3, NAN, 5, 6, 7, 8});
    ComPtr<IPrimitiveShape> shape = Wrap(geometry.Get());
    bool is_polygon = false;
    EXPECT_EQ(shape->IsPolygon(&is_polygon), S_OK);
    EXPECT_EQ(is_polygon, type == kPolygonClass);

    uint32_t count = 0;
    EXPECT_EQ(shape->GetPartCount(&count), S_OK);
    EXPECT_EQ(count, 2u);
    // Part 0 means the whole shape and the parts themselves count from 1: 8 points in all, then 4
    // and 4. Part 3 does not exist and is refused.
    for (auto [part, expected] : {std::pair(0, 8u), std::pair(1, 4u), std::pair(2, 4u)}) {
      EXPECT_EQ(shape->GetPointCount(part, &count), S_OK);
      EXPECT_EQ(count, expected) << part;
    }
    EXPECT_EQ(shape->GetPointCount(3, &count), E_INVALIDARG);

    std::vector<uint32_t> starts(2);
    std::vector<double> xy(16), z(8), m(8, 7);
    // The geometry has no measures, yet asking for them succeeds and overwrites the sevens with
    // zeros.
    EXPECT_EQ(shape->GetPoints(starts.data(), xy.data(), z.data(), m.data()), S_OK);
    EXPECT_THAT(starts, ElementsAre(0, 4));
    // Coordinates alternate, so entry 13 is the y of point 6, counted from 0.
    EXPECT_EQ(xy[13], 2);
    EXPECT_THAT(z, ElementsAre(1, 2, 3, 0, 5, 6, 7, 8));
    EXPECT_THAT(m, testing::Each(0));

    ShapeExtent extent;
    EXPECT_EQ(shape->GetExtent(0, &extent), S_OK);
    EXPECT_EQ(extent, (ShapeExtent{{0, 0, 9, 9}}));

    // And back, with both parts.
    ComPtr<IGeometry> back;
    // Turning the shape back must keep the division into parts, not just the eight points.
    ASSERT_EQ(ShapeConversion::ToFrameworkGeometry(shape.Get(), nullptr, back.Out()), S_OK);
    uint32_t parts = 0, points = 0;
    EXPECT_EQ(back.As<IPointCollection>()->GetCounts(&parts, &points), S_OK);
    EXPECT_EQ(parts, 2u);
    EXPECT_EQ(points, 8u);
  }
}

TEST(Shapes, WrapPointsWithTheirHeight) {
  auto point = CreateObject<IPoint>(kPointClass);
  uint32_t start = 7, count = 7;
  double xy[2] = {}, z = 7, m = 7;
  ComPtr<IPrimitiveShape> nowhere = Wrap(point.Get());
  // No coordinates were set yet, so the shape counts no points at all.
  EXPECT_EQ(nowhere->GetPointCount(0, &count), S_OK);
  EXPECT_EQ(count, 0u) << "an empty point lies nowhere, not at 0, 0";

  point->SetXY(3, 4);
  point->SetHasZ(VARIANT_TRUE);
  point->SetZ(5);
  ComPtr<IPrimitiveShape> shape = Wrap(point.Get());
  EXPECT_EQ(shape->GetPointCount(0, &count), S_OK);
  EXPECT_EQ(count, 1u);
  // One point is one part that starts at 0. As with lines, a missing measure is read as 0.
  EXPECT_EQ(shape->GetPoints(&start, xy, &z, &m), S_OK);
  EXPECT_EQ(start, 0u);
  EXPECT_THAT(xy, ElementsAre(3, 4));
  EXPECT_EQ(z, 5);
  EXPECT_EQ(m, 0);

  ComPtr<IPrimitiveShape> none;
  // Only framework geometries can be wrapped. A shape that is already primitive is refused, and so
  // is null.
  EXPECT_EQ(WrapFrameworkGeometry(shape.Get(), none.Out()), E_NOINTERFACE);
  EXPECT_EQ(WrapFrameworkGeometry(nullptr, none.Out()), E_NOINTERFACE);
}

TEST(Shapes, OfOnePoint) {
  // The last value is the measure, and this point has none. Unlike the wrapped point above, it
  // fails when asked for its measure instead of answering 0.
  auto shape = MakeObject<LE::PrimitiveShapePoint>(LE::PointValues{3, 4, 5, std::nullopt});
  double z = 0, m = 0;
  // Each output may be null when the caller does not need it.
  EXPECT_EQ(shape->GetPoints(nullptr, nullptr, &z, nullptr), S_OK);
  EXPECT_EQ(z, 5);
  EXPECT_EQ(shape->GetPoints(nullptr, nullptr, nullptr, &m), E_UNEXPECTED);
  ShapeExtent extent;
  EXPECT_EQ(shape->GetExtent(0, &extent), S_OK);
  // A single point is its own smallest and largest corner, in height too.
  EXPECT_EQ(extent, (ShapeExtent{{3, 4, 3, 4}, 5, 5}));

  EXPECT_EQ(shape->SetEmpty(), S_OK);
  EXPECT_EQ(shape->GetExtent(0, &extent), S_OK);
  EXPECT_EQ(extent, kEmptyExtent);
  ComPtr<IGeometry> geometry;
  ASSERT_EQ(ShapeConversion::ToFrameworkGeometry(shape.Get(), nullptr, geometry.Out()), S_OK);
  // An emptied point still becomes a framework point and not null.
  EXPECT_TRUE(geometry.As<IPoint>());
}

}  // namespace

}  // namespace Vrel
