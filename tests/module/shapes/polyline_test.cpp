/*
 * Measures along lines of known size: from a position between 0 and 1 to a point, from a place to
 * the nearest point of the line, and from a range of house numbers to the house nearest a place.
 * Lengths add up over the parts without the gaps. Offsets, where they are taken, shorten the line
 * at both ends or move a point sideways, with positive sides to the left.
 */
#include "module/shapes/polyline.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "module/shapes/test_shape.h"

namespace Vrel {

namespace {

constexpr double kFar = std::numeric_limits<double>::max();

LinePoint At(IPrimitiveShape* line, double position, const LineOffsets& offsets = {},
             bool geographic = false) {
  LinePoint point;
  EXPECT_EQ(InterpolateAlongLine(line, position, offsets, geographic, &point), S_OK);
  return point;
}

TEST(Polyline, PlacesAlongTheLine) {
  // The repeated point makes a leg of no length. The whole is 6 + 4 = 10 long, so position 0.8
  // lies 8 along, 2 up the second leg, with z 12 + 8 * 2 / 4 = 16.
  auto line = TestShape::Make({{{0, 0}, {6, 0}, {6, 0}, {6, 4}}});
  line->z = {0, 12, 12, 20};
  struct Row {
    double position;
    LineOffsets offsets;
    double x, y, z;
  };
  // An end offset is taken off both ends: with 1, positions 0 and 1 lie 1 and 9 along. As a
  // fraction, 0.1 of 10 is the same 1. Ends that leave nothing give the middle, a negative one
  // counts as 0, and a position above 1 is the end.
  const Row rows[] = {
      {0, {}, 0, 0, 0},
      {1, {}, 6, 4, 20},
      {2, {}, 6, 4, 20},
      {0.3, {}, 3, 0, 6},
      {0.8, {}, 6, 2, 16},
      {0.3, {.side = 1}, 3, 1, 6},    // north of an eastward line
      {0.8, {.side = -1}, 7, 2, 16},  // east of a northward one
      {0, {.end = 1}, 1, 0, 2},
      {1, {.end = 1}, 6, 3, 18},
      {0.5, {.end = 1}, 5, 0, 10},
      {0.1, {.end = 5}, 5, 0, 10},  // nothing left but the middle
      {0, {.end = 0.1, .end_is_fraction = true}, 1, 0, 2},
      {1, {.end = 0.1, .end_is_fraction = true}, 6, 3, 18},
      {0, {.end = 0.7, .end_is_fraction = true}, 5, 0, 10},
      {0, {.end = -3}, 0, 0, 0},
  };
  for (const Row& row : rows) {
    LinePoint point = At(line.Get(), row.position, row.offsets);
    EXPECT_DOUBLE_EQ(point.x, row.x) << row.position << ", " << row.offsets.end;
    EXPECT_DOUBLE_EQ(point.y, row.y) << row.position << ", " << row.offsets.end;
    EXPECT_DOUBLE_EQ(point.z, row.z) << row.position << ", " << row.offsets.end;
  }
}

TEST(Polyline, LeavesGapsBetweenPartsFree) {
  auto line = TestShape::Make({{{0, 0}, {10, 0}}, {{90, 0}, {100, 0}}});
  for (int i = 0; i <= 100; ++i) {
    const double x = At(line.Get(), i / 100.0).x;
    EXPECT_TRUE(x <= 10 || x >= 90) << x;
  }
  NearestOnLine nearest;
  // The end at 10 is nearer than the start at 90, and it lies 10 of 20 along, as the gap has no
  // length.
  ASSERT_EQ(PolylinePointHelper(line.Get(), 40, 3, 1, &nearest), S_OK);
  EXPECT_EQ(nearest.x, 10);
  EXPECT_EQ(nearest.position, 0.5);
}

TEST(Polyline, GeographicLengthsAreDegreesOfArc) {
  // 2 degrees of longitude at latitude 60 are as long as 1 of latitude.
  auto line = TestShape::Make({{{10, 60}, {12, 60}}});
  // An end of 0.25 is 0.25 / cos 60 = 0.5 degrees of longitude.
  EXPECT_NEAR(At(line.Get(), 0, {.end = 0.25}, true).x, 10.5, 1e-12);
  const LinePoint moved = At(line.Get(), 0.5, {.side = 0.1}, true);
  EXPECT_NEAR(moved.x, 11, 1e-12);
  EXPECT_NEAR(moved.y, 60.1, 1e-12);
  auto north = TestShape::Make({{{10, 59}, {10, 61}}});
  // Left of north is west, by 0.1 / cos 60 = 0.2 degrees.
  EXPECT_NEAR(At(north.Get(), 0.5, {.side = 0.1}, true).x, 9.8, 1e-12);
}

TEST(Polyline, UnusualLines) {
  LinePoint point{1, 1, 1};
  XYExtent extent;
  NearestOnLine nearest;
  HouseOnLine house;
  // No points and a NaN coordinate both count as no line: interpolation says so by S_FALSE, while
  // the two searches succeed with the largest distance there is.
  for (const TestShape::Parts& parts : {TestShape::Parts(), {{{0, 0}, {1, 1}, {NAN, 2}}}}) {
    auto none = TestShape::Make(parts);
    EXPECT_EQ(InterpolateAlongLine(none.Get(), 0.5, {}, false, &point, &extent), S_FALSE);
    ASSERT_EQ(PolylinePointHelper(none.Get(), 1, 1, 1, &nearest), S_OK);
    EXPECT_EQ(nearest.distance, kFar);
    ASSERT_EQ(GenerateHousePointsAlongLine(none.Get(), 1, 9, false, {}, false, 0, 0, &house), S_OK);
    EXPECT_EQ(house.distance, kFar);
  }

  // A line of no length has no direction, so the side offset leaves x alone; the distance from 0,
  // 0 to 3, 4 is 5.
  auto single = TestShape::Make({{{3, 4}}});
  ASSERT_EQ(InterpolateAlongLine(single.Get(), 0.5, {.side = 2}, false, &point, &extent), S_OK);
  EXPECT_EQ(point.x, 3);
  EXPECT_EQ(extent, (XYExtent{3, 4, 3, 4}));
  ASSERT_EQ(PolylinePointHelper(single.Get(), 0, 0, 1, &nearest), S_OK);
  EXPECT_EQ(nearest.distance, 5);
  EXPECT_EQ(nearest.position, 0.5);
  EXPECT_EQ(nearest.side, NearestOnLine::kOn);
  ASSERT_EQ(GenerateHousePointsAlongLine(single.Get(), 1, 9, false, {}, false, 0, 0, &house), S_OK);
  EXPECT_EQ(house.distance, 5);
  EXPECT_EQ(house.number, 1);

  // Many points, far more than the room that is ready for them.
  TestShape::Parts parts(100);
  for (int i = 0; i < 1000; ++i) parts[i / 10].push_back({i % 10, i / 10});
  auto large = TestShape::Make(parts);
  // Each part is 9 long, 900 in all; 0.505 of that is 454.5, which is 4.5 into the part at y 50.
  EXPECT_DOUBLE_EQ(At(large.Get(), 0.505).x, 4.5);
  EXPECT_DOUBLE_EQ(At(large.Get(), 0.505).y, 50);

  large->starts[5] = 2000;  // points that are not there
  EXPECT_EQ(InterpolateAlongLine(large.Get(), 0.5, {}, false, &point), E_FAIL);
  // The starts are still wrong, but the failure of the shape itself comes first.
  large->result = E_ABORT;
  EXPECT_EQ(InterpolateAlongLine(large.Get(), 0.5, {}, false, &point), E_ABORT);
}

HouseOnLine House(IPrimitiveShape* line, int32_t from, int32_t to, double x, double y,
                  bool every = false, const LineOffsets& offsets = {}) {
  HouseOnLine house;
  EXPECT_EQ(GenerateHousePointsAlongLine(line, from, to, every, offsets, false, x, y, &house),
            S_OK);
  return house;
}

TEST(Polyline, HousesOfARange) {
  auto line = TestShape::Make({{{0, 0}, {4, 0}, {8, 0}}});
  for (int i = 0; i < 5; ++i) {
    // From 1 to 9 only the odd numbers count, so five houses stand 2 apart on the 8 of length, and
    // 0.4 past one is still nearest to it.
    HouseOnLine house = House(line.Get(), 1, 9, 2 * i + 0.4, 1);
    EXPECT_EQ(house.number, 1 + 2 * i);
    EXPECT_EQ(house.position, i * 0.25);
    EXPECT_EQ(house.point.x, 2 * i);
    EXPECT_EQ(House(line.Get(), 9, 1, 2 * i + 0.4, 1).number, 9 - 2 * i);
    EXPECT_EQ(House(line.Get(), 0, 4, 2 * i, 1, true).number, i);
    EXPECT_EQ(House(line.Get(), 1, 5, 2 * i, 1, true).number, 1 + i);
  }
  EXPECT_EQ(House(line.Get(), 1, 4, 8, 0).number, 4);  // odd and even: every number
  // A single house stands in the middle of what the ends leave.
  EXPECT_EQ(House(line.Get(), 5, 5, 0, 0, false, {.end = 1}).point.x, 4);
  EXPECT_EQ(House(line.Get(), 1, 9, 0, 0, false, {.end = 2}).point.x, 2);
  EXPECT_EQ(House(line.Get(), 1, 3, 4, 0).number, 1);  // the first of equals
  EXPECT_DOUBLE_EQ(House(line.Get(), 1, 9, 0, 0, false, {.side = 3}).distance, 3);

  // The last house is found whatever the lengths round to.
  auto thirds = TestShape::Make({{{0, 0}, {0.1, 0}, {0.3, 0.1}, {0.7, 0.2}}});
  for (int to = 3; to < 200; ++to) EXPECT_EQ(House(thirds.Get(), 1, to, 9, 9, true).number, to);
}

TEST(Polyline, RangesThatStandForEveryHouse) {
  auto line = TestShape::Make({{{0, 0}, {4, 0}, {4, 4}, {8, 4}}});
  const int32_t all = 2000000000;
  struct Row {
    double x, y, position;
    LineOffsets offsets;
  };
  // The houses stand 12 / 2e9 apart, so the nearest one is practically the nearest point of the
  // line. For 3.9, 3 that is 4, 3, which is 4 + 3 = 7 of 12 along.
  const Row rows[] = {{-1, 0, 0, {}},
                      {3, -1, 0.25, {}},
                      {3.9, 3, 7 / 12.0, {}},
                      {9, 5, 1, {}},
                      {-1, 0, 0.25, {.end = 3}},
                      {9, 5, 0.75, {.end = 3}},
                      {3, 1, 0.25, {.side = 1}}};
  for (const Row& row : rows) {
    HouseOnLine house = House(line.Get(), 0, all, row.x, row.y, true, row.offsets);
    EXPECT_NEAR(house.position, row.position, 1e-6) << row.x;
    // Ends of 3 leave the positions from 0.25 to 0.75, and the numbers spread over that half.
    const double share = row.offsets.end ? (house.position - 0.25) / 0.5 : house.position;
    EXPECT_NEAR(house.number, share * all, 10) << row.x;
  }
}

TEST(Polyline, NearestPoint) {
  auto line = TestShape::Make({{{0, 0}, {4, 0}, {4, 4}}});
  struct Row {
    double x, y, near_x, near_y, position;
    NearestOnLine::Side side;
  };
  // The length is 8, so 1, 0 has position 1 / 8. A place straight ahead of the end, such as 4, 9,
  // is on neither side, while -3, 4 is left of the first leg drawn backwards.
  const Row rows[] = {
      {1, 2, 1, 0, 0.125, NearestOnLine::kLeft}, {1, -2, 1, 0, 0.125, NearestOnLine::kRight},
      {5, 2, 4, 2, 0.75, NearestOnLine::kRight}, {4, 9, 4, 4, 1, NearestOnLine::kOn},
      {4, 0, 4, 0, 0.5, NearestOnLine::kOn},     {3, 0, 3, 0, 0.375, NearestOnLine::kOn},
      {-3, 4, 0, 0, 0, NearestOnLine::kLeft},
  };
  for (const Row& row : rows) {
    NearestOnLine nearest;
    ASSERT_EQ(PolylinePointHelper(line.Get(), row.x, row.y, 1, &nearest), S_OK);
    EXPECT_EQ(nearest.x, row.near_x) << row.x << " " << row.y;
    EXPECT_EQ(nearest.y, row.near_y) << row.x << " " << row.y;
    EXPECT_EQ(nearest.position, row.position) << row.x << " " << row.y;
    EXPECT_EQ(nearest.side, row.side) << row.x << " " << row.y;
    EXPECT_DOUBLE_EQ(nearest.distance, std::hypot(row.x - row.near_x, row.y - row.near_y));
  }
  // With x at half its length the other leg is nearer.
  NearestOnLine nearest;
  // The first leg is 2 away, the second 3 * 0.5 = 1.5. The distance is in the scaled measure, the
  // x given back is not.
  ASSERT_EQ(PolylinePointHelper(line.Get(), 1, 2, 0.5, &nearest), S_OK);
  EXPECT_EQ(nearest.x, 4);
  EXPECT_DOUBLE_EQ(nearest.distance, 1.5);
}

}  // namespace

}  // namespace Vrel
