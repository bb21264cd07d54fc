/*
 * Checks the names of geohash cells, their bounds, neighbours and rings, covers of boxes and
 * distances, against fixed values and against each other. Encode serves most tests with cells of
 * five characters, which are 0.0439453125 degrees high and wide. Refused input is tested along
 * with what becomes of the output, which differs by function: GeohashEncode, GeohashNextRing and
 * GeohashCoverBox leave it as it was, while GeohashNeighbour empties it.
 */
#include "index/structures/proximity/geohash.h"

#include <gmock/gmock.h>

#include <cmath>
#include <random>
#include <set>

namespace Vrel {

namespace {

using enum GeohashDirection;
using testing::ElementsAre;
using testing::FieldsAre;
using Cells = std::vector<String>;

String Encode(double latitude, double longitude, size_t length = 5) {
  // Still "?" after the call if the point is refused, which tells a refusal from length 0, where
  // the name is rightly empty.
  String cell = u"?";
  GeohashEncode({latitude, longitude}, length, &cell);
  return cell;
}

TEST(Geohash, NamesTheCellOfAPoint) {
  EXPECT_EQ(Encode(57.64911, 10.40744, 11), u"u4pruydqqvj");
  EXPECT_EQ(Encode(0, 0), u"s0000");  // on borders the northern and eastern one
  EXPECT_EQ(Encode(90, 180), u"zzzzz");
  EXPECT_EQ(Encode(-90, -180), u"00000");
  EXPECT_EQ(Encode(10, 10, 0), u"");
  for (auto [latitude, longitude] :
       {std::pair(90.000001, 0.0), {0.0, -180.5}, {0.0, NAN}, {NAN, 0.0}}) {
    EXPECT_EQ(Encode(latitude, longitude), u"?");
  }
}

TEST(Geohash, BoundsCells) {
  GeoBox box;
  ASSERT_TRUE(GeohashDecode(u"s0000", &box));
  // Five characters carry 25 bits, 13 for longitude and 12 for latitude: 360 / 8192 and 180 / 4096
  // are both 0.0439453125.
  EXPECT_THAT(box, FieldsAre(0, 0, 0.0439453125, 0.0439453125));
  ASSERT_TRUE(GeohashDecode(u"", &box));
  EXPECT_THAT(box, FieldsAre(-90, -180, 90, 180));
  for (const char16_t* text : {u"s000a", u"S0000", u"s00\u0117"}) {
    EXPECT_FALSE(GeohashDecode(text, &box));
    EXPECT_FALSE(GeohashCellIntersectsBox(text, {-90, -180, 90, 180}));
  }
  std::mt19937 random(1);
  std::uniform_real_distribution<> part(-1, 1);
  for (int i = 0; i < 500; ++i) {
    // The distribution leaves out 1, so points stay below 90 and 180 and the upper bounds can be
    // tested as exclusive.
    const GeoPoint point = {90 * part(random), 180 * part(random)};
    ASSERT_TRUE(GeohashDecode(Encode(point.latitude, point.longitude, i % 13), &box));
    EXPECT_TRUE(box.min_latitude <= point.latitude && point.latitude < box.max_latitude);
    EXPECT_TRUE(box.min_longitude <= point.longitude && point.longitude < box.max_longitude);
  }
}

TEST(Geohash, WalksInRings) {
  Cells ring = {u"s0000"};
  ASSERT_TRUE(GeohashNextRing(ring, &ring));
  EXPECT_THAT(ring, ElementsAre(u"ebpbr", u"s0002", u"s0003", u"s0001", u"kpbpc", u"kpbpb",
                                u"7zzzz", u"ebpbp"));
  // Neither 3 cells nor none make a ring, and a refusal keeps the 8 cells of the last result.
  EXPECT_FALSE(GeohashNextRing({u"s0000", u"s0001", u"s0002"}, &ring));
  EXPECT_FALSE(GeohashNextRing({}, &ring));
  EXPECT_EQ(ring.size(), 8);

  // Rings around any cell fill a square, clockwise from the north-west.
  const double size = 0.0439453125;
  const GeoPoint centre = {48.2, 16.37};
  ring = {Encode(48.2, 16.37)};
  std::set<String> all = {ring[0]};
  for (int m = 1; m <= 6; ++m) {
    ASSERT_TRUE(GeohashNextRing(ring, &ring));
    // Ring m has 2 * m cells to a side: for m = 2 the corners are at 0, 4, 8 and 12, and the
    // middle of the east side is at 6.
    ASSERT_EQ(ring.size(), 8 * m);
    const double far = m * size;
    EXPECT_EQ(ring[0], Encode(centre.latitude + far, centre.longitude - far));
    EXPECT_EQ(ring[2 * m], Encode(centre.latitude + far, centre.longitude + far));
    EXPECT_EQ(ring[3 * m], Encode(centre.latitude, centre.longitude + far));
    EXPECT_EQ(ring[4 * m], Encode(centre.latitude - far, centre.longitude + far));
    all.insert(ring.begin(), ring.end());
  }
  Cells square;
  // Six cells each way make 13 * 13 = 169, the same as 1 + 8 + 16 + 24 + 32 + 40 + 48 from the
  // rings.
  ASSERT_TRUE(GeohashCoverBox({48.2 - 6 * size, 16.37 - 6 * size},
                              {48.2 + 6 * size, 16.37 + 6 * size}, 5, 1000, &square));
  EXPECT_EQ(square.size(), 13 * 13);
  EXPECT_EQ(std::set<String>(square.begin(), square.end()), all);
}

TEST(Geohash, GoesRoundTheWorldAndEndsAtThePoles) {
  String cell = u"?";
  for (const char16_t* north : {u"b", u"c", u"f", u"g", u"u", u"v", u"y", u"z"}) {
    EXPECT_FALSE(GeohashNeighbour(north, kNorth, &cell));
    EXPECT_EQ(cell, u"");
  }
  EXPECT_FALSE(GeohashNeighbour(Encode(-90, 10), kSouth, &cell));
  EXPECT_FALSE(GeohashNeighbour(u"", kEast, &cell));
  EXPECT_FALSE(GeohashNeighbour(u"s000a", kEast, &cell));
  EXPECT_EQ(cell, u"");
  EXPECT_TRUE(GeohashNeighbour(Encode(10, 179.99), kEast, &cell));
  EXPECT_EQ(cell, Encode(10, -179.99));
  EXPECT_TRUE(GeohashNeighbour(cell, kWest, &cell));
  EXPECT_EQ(cell, Encode(10, 179.99));

  Cells ring = {u"zzzzz"};
  ASSERT_TRUE(GeohashNextRing(ring, &ring));
  // Places beyond the pole stay in the ring as empty names, so that the count and the positions
  // still fit and the next ring can be built from it.
  EXPECT_THAT(ring, ElementsAre(u"", u"", u"", u"bpbpb", u"bpbp8", u"zzzzx", u"zzzzw", u"zzzzy"));
  ASSERT_TRUE(GeohashNextRing(ring, &ring));
  EXPECT_EQ(ring.size(), 16);
  // This cell begins at -180 degrees, so its ring reaches over the meridian.
  ring = {u"2j002"};
  ASSERT_TRUE(GeohashNextRing(ring, &ring));
  EXPECT_THAT(ring, testing::Contains(Encode(-16.8, 179.99)));
}

TEST(Geohash, BoxesMeetWhicheverWayALongitudeIsWritten) {
  // 182 is -178 counted on past the meridian, so -178 lies on the border and is inside, while
  // -177.99 is 182.01 and is not.
  const GeoBox fiji = {-19, 179, -17, 182};
  const struct {
    GeoPoint point;
    bool is_inside;
  } rows[] = {{{-18.067, 179.317}, true}, {{-18.237, -178.812}, true}, {{-18, -178}, true},
              {{-18, -177.99}, false},    {{-18, 178.99}, false},      {{-18, 0}, false},
              {{-16.9, -179}, false}};
  for (const auto& [point, is_inside] : rows) {
    EXPECT_EQ(fiji.Contains(point), is_inside) << point.longitude;
    const String cell = Encode(point.latitude, point.longitude, 9);
    EXPECT_EQ(GeohashCellIntersectsBox(cell, fiji), is_inside) << point.longitude;
  }
  EXPECT_TRUE((GeoBox{0, -182, 1, -178}).Contains({0, 179}));
}

TEST(Geohash, CoversBoxes) {
  Cells cells;
  ASSERT_TRUE(GeohashCoverBox({0.01, 0.01}, {0.02, 0.02}, 5, 10, &cells));
  EXPECT_THAT(cells, ElementsAre(u"s0000"));
  ASSERT_TRUE(GeohashCoverBox({-0.01, -0.01}, {0.01, 0.05}, 5, 10, &cells));
  // Rows run from south to north, and each from west to east. A limit of 1 cuts the list short and
  // still succeeds.
  EXPECT_THAT(cells, ElementsAre(u"7zzzz", u"kpbpb", u"kpbpc", u"ebpbp", u"s0000", u"s0001"));
  ASSERT_TRUE(GeohashCoverBox({-0.01, -0.01}, {0.01, 0.05}, 5, 1, &cells));
  EXPECT_THAT(cells, ElementsAre(u"7zzzz"));
  // Unlike GeoBox, the cover refuses a longitude beyond 180; the one cell found before stays.
  EXPECT_FALSE(GeohashCoverBox({0, 0}, {0, 181}, 5, 10, &cells));
  EXPECT_EQ(cells.size(), 1);
}

TEST(Geohash, MeasuresDistances) {
  EXPECT_NEAR(GreatCircleDistance({0, 0}, {0, 1}), 111195, 0.5);
  EXPECT_NEAR(GreatCircleDistance({0, 0}, {0, 180}), 20015087, 1);
  EXPECT_NEAR(GreatCircleDistance({33.1, 20.7}, {-33.1, -159.3}), 20015087, 1);
  // The distance runs to the middle of the cell: this point is one degree east of the middle of
  // s0000.
  EXPECT_NEAR(GeohashDistanceToCell({0.02197265625, 1.02197265625}, u"s0000"), 111195, 1);
  EXPECT_EQ(GeohashDistanceToCell({0, 0}, u"what"), -1);
}

}  // namespace

}  // namespace Vrel
