/*
 * Places a house along and beside a street by a percentage and a side, and checks the point as
 * well as the extent offered with it. The offsets come from the configuration, and arguments of a
 * call can replace them. Most expected places follow from one street of 10 m along the X axis, so
 * X shows the percentage and end offset, and Y the side offset.
 */
#include <array>
#include <cmath>

#include "engine/plugins/run_method.h"
#include "interfaces/index/search/coordref.h"
#include "interfaces/index/structures/extent.h"
#include "module/shapes/test_shape.h"
#include "module/values/variants.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

namespace {

// {x, y} of the method's answer, no numbers when it is no point.
std::array<double, 2> PlaceOf(const TestMethod& method) {
  // NAN fails a comparison with EXPECT_NEAR, so a missing point cannot pass for a place at 0, 0.
  std::array<double, 2> place = {NAN, NAN};
  ComPtr<IPrimitiveShape> shape = ObjectOf<IPrimitiveShape>(method.value);
  uint32_t points = 0;
  if (shape && shape->GetPointCount(0, &points) == S_OK && points == 1) {
    // X and Y stand next to each other in the array, so a single point fills it exactly; the count
    // was checked above for this reason.
    shape->GetPoints(nullptr, place.data(), nullptr, nullptr);
  }
  return place;
}

class InterpolateTest : public testing::Test {
 protected:
  // A street of 10 m in a projected reference.
  const Variant street_ = ComPtr<IPrimitiveShape>(TestShape::Make({{{0, 0}, {10, 0}}}));
  const Variant meters_ = MakeSpatialReference(u"EPSG:32618");

  void ExpectPlace(const TestMethod& method, double x, double y) {
    const auto [found_x, found_y] = PlaceOf(method);
    EXPECT_NEAR(found_x, x, 1e-9);
    EXPECT_NEAR(found_y, y, 1e-9);
  }
};

TEST_F(InterpolateTest, PutsTheHouseBesideTheStreet) {
  TestMethod method(u"Interpolate", {{u"Locator.SpatialReference", meters_}, {u"SideOffset", 2}});
  struct Row {
    std::vector<Variant> arguments;
    double x, y;
  };
  // 25 percent of 10 m is 2.5, left is +2 and right is -2, and an unknown side stays on the line.
  // An empty percentage means the middle, Null or text the beginning, and values beyond the ends
  // stop there. The third value replaces the side offset, the fourth is an end offset: 2 at each
  // end leaves 6, so 2 + 0.25 * 6 = 3.5.
  const Row rows[] = {
      {{25, u"l"}, 2.5, 2},
      {{u"25", u"R"}, 2.5, -2},
      {{25, u"X"}, 2.5, 0},
      {{Variant(), u""}, 5, 0},
      {{Variant::Null(), u""}, 0, 0},
      {{u"far", u""}, 0, 0},
      {{150, u""}, 10, 0},
      {{-5, u""}, 0, 0},
      {{25, u"L", 0}, 2.5, 0},
      {{25, u"L", 3}, 2.5, 3},
      {{25, u"L", 0, 2}, 3.5, 0},
      {{25, u"L", 0, 5}, 5, 0},
  };
  for (const Row& row : rows) {
    SCOPED_TRACE(&row - rows);
    std::vector<Variant> arguments = {street_};
    arguments.insert(arguments.end(), row.arguments.begin(), row.arguments.end());
    EXPECT_EQ(method.Run(arguments), S_OK);
    ExpectPlace(method, row.x, row.y);
  }
  EXPECT_EQ(method.Run({street_, 25}), E_FAIL);
  EXPECT_EQ(method.Run({u"street", 25, u"L"}), E_FAIL);

  // A value that nobody has set is no failure, an index that cannot be read is one.
  EXPECT_EQ(method.Run({street_, Unreadable(E_FAIL), u""}), S_OK);
  ExpectPlace(method, 5, 0);
  constexpr auto kReadFault = static_cast<HRESULT>(0x8007001E);
  // Unlike E_FAIL above, this code reaches the caller unchanged.
  EXPECT_EQ(method.Run({street_, Unreadable(kReadFault), u""}), kReadFault);
}

TEST_F(InterpolateTest, ReadsItsOffsets) {
  struct Row {
    TestMethod::Properties parameters;
    double x, y;
  };
  // 10 percent of the street is 1 m. An end offset of 60 is more than half of the street and stops
  // in the middle. Once "odd" stands for left, L names no side; once L stands for right, the house
  // goes to -1.
  const Row rows[] = {
      {{{u"EndOffset", 10}, {u"EndOffsetUnits", 0}}, 1, 0},
      {{{u"EndOffset", 60}, {u"EndOffsetUnits", u"ReferenceDataUnits"}}, 5, 0},
      {{{u"EndOffset", 300}, {u"EndOffsetUnits", u"Centimeters"}}, 3, 0},
      {{{u"SideOffset", 1}, {u"SideOffsetUnits", 3}}, 0, 0.30480060960121924},
      {{{u"SideOffset", 1}, {u"Interpolate.SideValue.Left", u"odd"}}, 0, 0},
      {{{u"SideOffset", 1}, {u"Interpolate.SideValue.Right", u"L"}}, 0, -1},
  };
  for (const Row& row : rows) {
    SCOPED_TRACE(&row - rows);
    TestMethod::Properties parameters = row.parameters;
    parameters.emplace_back(u"Locator.SpatialReference", meters_);
    TestMethod method(u"Interpolate", parameters);
    // At 0 percent X is the end offset alone.
    EXPECT_EQ(method.Run({street_, 0, u"L"}), S_OK);
    ExpectPlace(method, row.x, row.y);
  }
  // Without a reference the coordinates are degrees: 111 km to the north are one.
  TestMethod method(u"Interpolate",
                    {{u"SideOffset", 111.19487222222223}, {u"SideOffsetUnits", u"Kilometers"}});
  // The same street is now 10 degrees long, so its middle is at 5.
  EXPECT_EQ(method.Run({street_, 50, u"L"}), S_OK);
  ExpectPlace(method, 5, 1);
}

TEST_F(InterpolateTest, SaysWhatAMapShouldShow) {
  TestMethod method(u"Interpolate", {{u"Locator.SpatialReference", meters_}, {u"SideOffset", 2}});
  auto expect_extent = [&](double x_min, double y_min, double x_max, double y_max) {
    EXPECT_NEAR(method.ResultNumber(u"MinX"), x_min, 1e-9);
    EXPECT_NEAR(method.ResultNumber(u"MinY"), y_min, 1e-9);
    EXPECT_NEAR(method.ResultNumber(u"MaxX"), x_max, 1e-9);
    EXPECT_NEAR(method.ResultNumber(u"MaxY"), y_max, 1e-9);
  };
  EXPECT_EQ(method.Run({street_, 25, u"L"}), S_OK);
  // The extent covers the street and the house, 0 to 10 by 0 to 2, with 11.1111 added on each
  // side: 2 + 11.1111 = 13.1111.
  expect_extent(-11.1111, -11.1111, 21.1111, 13.1111);
  const ComPtr<IPrimitiveShape> point = TestShape::Make({{{3, 4}}});
  EXPECT_EQ(method.Run({point, 25, u"L"}), S_OK);
  ExpectPlace(method, 3, 4);
  // A street of a single point has no length to go along, so the house is that point, and the
  // margin is 111.111 instead: 3 + 111.111 = 114.111.
  expect_extent(-108.111, -107.111, 114.111, 115.111);

  // No street, no place: neither 0, 0 nor an extent around it.
  const ComPtr<IPrimitiveShape> nothing = TestShape::Make({});
  EXPECT_EQ(method.Run({nothing, 25, u"L"}), S_OK);
  bool empty = false;
  EXPECT_EQ(ObjectOf<IPrimitiveShape>(method.value)->IsEmpty(&empty), S_OK);
  EXPECT_TRUE(empty);
  EXPECT_EQ(method.Result(u"MinX"), Variant());
}

}  // namespace

}  // namespace Vrel
