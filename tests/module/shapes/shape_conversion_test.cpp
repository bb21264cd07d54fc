/*
 * Turns shapes of the engine into framework geometries and copies a spatial reference. Convert
 * runs one shape through ToFrameworkGeometry and checks what holds for both points and lines, the
 * type and the reference; the tests then read the coordinates back. A TestShape and a TestCoordref
 * serve as sources, and their fields choose what is there to convert.
 */
#include "module/shapes/shape_conversion.h"

#include <gmock/gmock.h>

#include "interfaces/index/search/coordref.h"
#include "module/shapes/test_shape.h"
#include "platform/core/values.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

ComPtr<IGeometry> Convert(TestShape* shape, int32_t expected_type) {
  ComPtr<ISpatialReference> kept;
  const ComPtr<ISpatialReference> wgs84 = MakeSpatialReference(kWgs84Text);
  ComPtr<IGeometry> geometry;
  EXPECT_EQ(ShapeConversion::ToFrameworkGeometry(shape, wgs84.Get(), geometry.Out()), S_OK);
  int32_t type = 0;
  geometry->GetGeometryType(&type);
  EXPECT_EQ(type, expected_type);
  geometry->GetSpatialReference(kept.Out());
  EXPECT_EQ(kept, wgs84);
  return geometry;
}

TEST(ShapeConversion, Points) {
  VARIANT_BOOL flag = VARIANT_FALSE;
  // With no points the result is an empty point, not a null geometry.
  Convert(TestShape::Make({}).Get(), IGeometry::kPoint)->IsEmpty(&flag);
  EXPECT_TRUE(flag);

  auto shape = TestShape::Make({{{3, 4}}});
  // A shape says that it has z or m once these hold values.
  shape->z = {5};
  shape->m = {6};
  ComPtr<IPoint> point = Convert(shape.Get(), IGeometry::kPoint).As<IPoint>();
  double x = 0, y = 0, z = 0, m = 0;
  EXPECT_EQ(point->GetXY(&x, &y), S_OK);
  point->GetZ(&z);
  point->GetM(&m);
  EXPECT_THAT((std::array{x, y, z, m}), ElementsAre(3, 4, 5, 6));
  point->GetHasZ(&flag);
  EXPECT_TRUE(flag);
  point->GetHasM(&flag);
  EXPECT_TRUE(flag);
}

TEST(ShapeConversion, LinesAndPolygons) {
  // Parts of 4 and 3 points start at 0 and 4. Both are closed, so the same points do as a line and
  // as a polygon.
  auto shape = TestShape::Make({{{0, 0}, {9, 0}, {9, 9}, {0, 0}}, {{20, 0}, {21, 0}, {20, 0}}});
  shape->z = {1, 2, 3, 4, 5, 6, 7};
  shape->m = shape->z;
  for (bool polygon : {false, true}) {
    shape->polygon = polygon;
    ComPtr<IPointCollection> line =
        Convert(shape.Get(), polygon ? IGeometry::kPolygon : IGeometry::kLine)
            .As<IPointCollection>();
    uint32_t parts = 0, vertices = 0;
    line->GetCounts(&parts, &vertices);
    ASSERT_EQ(parts, 2u);
    ASSERT_EQ(vertices, 7u);
    std::vector<uint32_t> starts(parts);
    std::vector<double> xy(2 * vertices), z(vertices);
    line->GetPoints(starts.data(), xy.data(), z.data(), nullptr);
    EXPECT_THAT(starts, ElementsAre(0, 4));
    EXPECT_EQ(xy, shape->xy);
    EXPECT_EQ(z, shape->z);
    // Starts as true, so the call has to say that m was dropped, though the shape had it; a point
    // keeps its m.
    VARIANT_BOOL has_m = VARIANT_TRUE;
    line->GetHasM(&has_m);
    EXPECT_FALSE(has_m);
  }
  ComPtr<IGeometry> none;
  EXPECT_EQ(ShapeConversion::ToFrameworkGeometry(nullptr, nullptr, none.Out()), E_INVALIDARG);
  // The shape's own failure is passed on as it is.
  shape->result = E_ABORT;
  EXPECT_EQ(ShapeConversion::ToFrameworkGeometry(shape.Get(), nullptr, none.Out()), E_ABORT);
}

class TestCoordref final : public ComObject<ICoordref> {
 public:
  HRESULT GetXY(double* x, double* y, double* units) override {
    *x = -400;
    *y = -300;
    *units = 1e9;
    return S_OK;
  }
  HRESULT GetZ(double* origin, double* units) override {
    *origin = -100;
    *units = 1000;
    return S_OK;
  }
  // HasM is false, so a copy has no need to ask for this domain, and one that does and heeds the
  // answer fails.
  HRESULT GetM(double*, double*) override { return E_UNEXPECTED; }
  HRESULT GetFirstFlag(VARIANT_BOOL*) override { return E_NOTIMPL; }
  HRESULT HasZ(VARIANT_BOOL* out) override {
    *out = VARIANT_TRUE;
    return S_OK;
  }
  HRESULT HasM(VARIANT_BOOL* out) override {
    *out = VARIANT_FALSE;
    return S_OK;
  }
  HRESULT IsPolygon(VARIANT_BOOL*) override { return E_NOTIMPL; }
  HRESULT GetText(BSTR* out) override { return HandOut(text, out); }

  String text = kWgs84Text;
};

TEST(ShapeConversion, SpatialReference) {
  auto source = MakeObject<TestCoordref>();
  ComPtr<ISpatialReference> copy;
  ASSERT_EQ(CopySpatialReference(source.Get(), copy.Out()), S_OK);
  int32_t code = 0;
  double x = 0, y = 0, units = 0;
  copy->GetFactoryCode(&code);
  EXPECT_EQ(code, 4326);
  copy->GetXYDomain(&x, &y, &units);
  EXPECT_THAT((std::array{x, y, units}), ElementsAre(-400, -300, 1e9));
  copy->GetZDomain(&x, &units);
  EXPECT_THAT((std::array{x, units}), ElementsAre(-100, 1000));

  // Without a text to build from the copy fails, and the one made before isn't left in the output.
  source->text.clear();
  EXPECT_TRUE(Failed(CopySpatialReference(source.Get(), copy.Out())));
  EXPECT_FALSE(copy);
}

}  // namespace

}  // namespace Vrel
