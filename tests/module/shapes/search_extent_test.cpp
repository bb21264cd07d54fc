/*
 * Checks points and shapes against the bounds of a box. SetGeometry reads the box once, and the
 * later questions go by what it read. In WGS 84 longitudes 360 apart are the same place; under
 * another reference, or none, they are compared as plain numbers.
 */
#include "module/shapes/search_extent.h"

#include <gtest/gtest.h>

#include <array>

#include "module/shapes/wgs84.h"
#include "platform/core/create.h"

namespace Vrel {

namespace {

using Bounds = std::array<double, 4>;

ComPtr<IEnvelope> Box(const Bounds& b, const char16_t* reference = kWgs84Text) {
  const ComPtr<IEnvelope> box = MakeEnvelope(b[0], b[1], b[2], b[3]);
  ComPtr<ISpatialReference> system;
  if (reference) EXPECT_EQ(MakeSpatialReference(reference, system.Out()), S_OK);
  box->SetSpatialReference(system.Get());
  return box;
}

TEST(SearchExtent, FindsPointsHoweverTheirLongitudeIsWritten) {
  struct {
    Bounds box;
    double x, y;
    // inside_projected also holds for a box without a reference, where 355 isn't taken for -5.
    bool inside, inside_projected;
  } rows[] = {
      {{-10, -10, 10, 10}, 10, -10, true, true},  // a corner
      {{-10, -10, 10, 10}, 0, 10.1, false, false}, {{-10, -10, 10, 10}, 355, 0, true, false},
      {{-10, -10, 10, 10}, 185, 0, false, false},  {{190, 0, 200, 10}, -165, 5, true, false},
      {{170, 0, 190, 10}, -175, 5, true, false},   {{170, 0, 190, 10}, -165, 5, false, false},
      {{-190, 0, -170, 10}, 175, 5, true, false},
  };
  auto point = CreateObject<IPoint>(kPointClass);
  for (const auto& row : rows) {
    SCOPED_TRACE(testing::Message() << row.box[0] << " " << row.x);
    point->SetXY(row.x, row.y);
    CSearchExtent extent;
    // The same extent takes one box after the other, so each SetGeometry has to replace what the
    // last one left.
    for (const char16_t* reference :
         std::initializer_list<const char16_t*>{kWgs84Text, u"EPSG:3857", nullptr}) {
      extent.SetGeometry(Box(row.box, reference).Get());
      ASSERT_TRUE(extent.IsValid());
      bool inside = reference == kWgs84Text ? row.inside : row.inside_projected;
      EXPECT_EQ(extent.ContainsPoint(row.x, row.y), inside);
      EXPECT_EQ(extent.Intersects(point.Get()), inside);
    }
  }
}

TEST(SearchExtent, MeetsOtherShapesByTheirBoxes) {
  CSearchExtent extent;
  EXPECT_TRUE(extent.Intersects(Box({0, 0, 1, 1}).Get()));  // no extent: everything passes
  ComPtr<IEnvelope> box = Box({-10, -10, 10, 10});
  extent.SetGeometry(box.Get());
  // 350 to 355 is the same as -10 to -5, which lies in the box.
  EXPECT_TRUE(extent.Intersects(Box({350, 0, 355, 5}).Get()));
  EXPECT_TRUE(extent.Intersects(Box({-20, -20, 20, 20}).Get()));
  // Turned by 360 this is -349 to -11, so it misses the box by 1 on both sides.
  EXPECT_FALSE(extent.Intersects(Box({11, 0, 349, 5}).Get()));
  EXPECT_FALSE(extent.Intersects(Box({0, 11, 5, 12}).Get()));
  // Nothing is known of an empty shape's box; an empty point lies nowhere.
  EXPECT_TRUE(extent.Intersects(CreateObject<IGeometry>(kLineClass).Get()));
  EXPECT_FALSE(extent.Intersects(CreateObject<IGeometry>(kPointClass).Get()));

  box->SetBounds(20, 20, 30, 30);
  EXPECT_FALSE(extent.ContainsPoint(25, 25));
  extent.SetGeometry(box.Get());  // read anew
  EXPECT_TRUE(extent.ContainsPoint(25, 25));
  box->SetEmpty();
  extent.SetGeometry(box.Get());
  // An empty box and a null one both take the extent away, even after a good one.
  EXPECT_FALSE(extent.IsValid());
  extent.SetGeometry(nullptr);
  EXPECT_FALSE(extent.IsValid());
}

TEST(Wgs84, IsKnownByItsCodeAndRange) {
  ComPtr<ISpatialReference> reference = CreateWgs84SpatialReference();
  ASSERT_TRUE(reference);
  int32_t code = 0;
  reference->GetFactoryCode(&code);
  EXPECT_EQ(code, 4326);
  double range[4];
  // Values past 180, such as 355, lie within the range too.
  reference->GetXYRange(range, range + 1, range + 2, range + 3);
  EXPECT_EQ(range[0], -400);
  EXPECT_EQ(range[1], 400);
  EXPECT_EQ(range[2], -400);
  EXPECT_EQ(range[3], 400);
  EXPECT_EQ(MakeSpatialReference(kWgs84Text, nullptr), E_POINTER);
}

}  // namespace

}  // namespace Vrel
