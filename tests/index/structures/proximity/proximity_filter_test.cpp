/*
 * Checks how a filter limits words to an area and measures how far away they are. A Town is built
 * from words with their places, of which a word may have none, one or several. Setup then starts a
 * request from an extent, a location or both, with a distance in metres, and the queries answer
 * for that request until the next Setup. FindNearest works on records and the points of their
 * shapes instead. The last test covers a separate filter that goes by record ids.
 */
#include "index/structures/proximity/proximity_filter.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <set>

#include "index/structures/proximity/town_fixture.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::FieldsAre;
using testing::IsEmpty;
using Ids = std::vector<uint32_t>;

TEST(ProximityFilter, WidensInRingsUpToTheDistance) {
  std::vector<std::vector<GeoPoint>> words;
  // The grid reaches 20 cells each way, farther than the 15 rings of the largest distance below,
  // so it is the distance that limits the stages.
  for (int north = -20; north <= 20; ++north) {
    for (int east = -20; east <= 20; ++east) words.push_back({At(north, east)});
  }
  Town town(words);
  const auto stages = [&] {
    Ids sizes;
    for (const Ids& ids : town.filter.GetRings()) {
      sizes.push_back(static_cast<uint32_t>(ids.size()));
      EXPECT_TRUE(std::is_sorted(ids.begin(), ids.end()));
    }
    return sizes;
  };
  // Ring n has 8 * n cells, each with one word. The first three rings have a stage of their own;
  // from the fourth on two share a stage, and from the tenth on three, as in 80 + 88 + 96. A
  // distance that is negative, NaN or small still gives the centre and the ring around it.
  const struct {
    double distance;
    Ids sizes;
  } rows[] = {{-1, {1, 8}},
              {NAN, {1, 8}},
              {6400, {1, 8}},
              {6401, {1, 8, 16}},
              {10000, {1, 8, 16, 24}},
              {25000, {1, 8, 16, 24, 32 + 40, 48 + 56}},
              {60000, {1, 8, 16, 24, 72, 104, 136, 80 + 88 + 96, 104 + 112 + 120}}};
  for (const auto& row : rows) {
    ASSERT_TRUE(town.filter.Setup(nullptr, &kCentre, row.distance));
    EXPECT_EQ(stages(), row.sizes) << row.distance;
  }
}

TEST(ProximityFilter, FindsWordsNearALocation) {
  // 0 to 2 around the location, 3 farther off and here, 4 very far, 5 nowhere.
  Town town({{At(0, 0)}, {At(0, 1)}, {At(-1, 1)}, {At(0, 1), At(0, 0)}, {{-33, 151}}, {}});
  std::vector<NearbyWord> words;
  EXPECT_FALSE(town.filter.CollectNearbyIds(0, 9, {nullptr, nullptr}, &words));
  EXPECT_EQ(town.Distance(0), kNoDistance);

  // A distance of 0 still takes in the eight cells around the centre.
  ASSERT_TRUE(town.filter.Setup(nullptr, &kCentre, 0));
  EXPECT_THAT(town.Nearby(0, 9), ElementsAre(0, 1, 2, 3));
  EXPECT_THAT(town.Nearby(1, 2), ElementsAre(1, 2));
  EXPECT_THAT(town.Nearby(4, 9), IsEmpty());
  ASSERT_TRUE(town.filter.CollectNearbyIds(3, 3, {nullptr, nullptr}, &words));
  // Word 3 has two places, and the nearer one, in the same cell as word 0, counts.
  EXPECT_EQ(words[0].distance, town.Distance(0));
  EXPECT_EQ(town.Distance(3), town.Distance(0));
  EXPECT_NEAR(town.Distance(1), 3260, 1500);
  EXPECT_GT(town.Distance(4), 1e7);
  // Word 5 has no place, and word 6 does not exist.
  EXPECT_EQ(town.Distance(5), kNoDistance);
  EXPECT_EQ(town.Distance(6), kNoDistance);

  StreamCellArray lists;
  for (uint16_t code : {7, 8, 9, 9, 7}) lists.Append(std::vector<uint16_t>{1, code});
  // A word passes if one of its codes is accepted, here 9 for words 2 and 3. An empty set, or
  // lists without entries, mean no restriction.
  const std::set<uint16_t> accepted = {5, 9}, nothing;
  EXPECT_THAT(town.Nearby(0, 9, {&lists, &accepted}), ElementsAre(2, 3));
  EXPECT_THAT(town.Nearby(0, 9, {&lists, &nothing}), ElementsAre(0, 1, 2, 3));
  const StreamCellArray no_lists;
  EXPECT_THAT(town.Nearby(0, 9, {&no_lists, &accepted}), ElementsAre(0, 1, 2, 3));
}

TEST(ProximityFilter, StopsWideningWhenItHasEnough) {
  // The word at At(0, 2) lies in the second ring. With 25 others the search goes on and adds it;
  // with 26 it stops before, so both give 26. The others have two places each but must count once,
  // or 25 would already be enough.
  for (size_t count : {25, 26}) {
    std::vector<std::vector<GeoPoint>> words(count, {At(0, 0), At(1, 1)});
    words.push_back({At(0, 2)});
    Town town(words);
    ASSERT_TRUE(town.filter.Setup(nullptr, &kCentre, 10000));
    EXPECT_EQ(town.Nearby(0, 99).size(), 26) << count;
  }
}

// Some cells around the centre.
GeoBox Around(const GeoPoint& centre, int cells) {
  return {centre.latitude - cells * kCell, centre.longitude - cells * kCell,
          centre.latitude + cells * kCell, centre.longitude + cells * kCell};
}

TEST(ProximityFilter, KeepsToTheExtent) {
  // One place inside is enough for a word: of the three that word 2 has, At(0, 1) lies in the
  // extent.
  Town town({{At(0, 0)}, {At(0, 3)}, {At(0, -3), At(0, 1), At(0, 4)}, {At(9, 0)}, {}, {At(0, 1)}});
  const GeoBox extent = Around(kCentre, 1);
  for (const GeoPoint* location : {static_cast<const GeoPoint*>(nullptr), &kCentre}) {
    ASSERT_TRUE(town.filter.Setup(&extent, location, 50000));
    EXPECT_TRUE(town.filter.IsExtentSmall());
    Ids inside;
    for (uint32_t word = 0; word < 9; ++word) {
      if (town.IsInExtent(word)) inside.push_back(word);
    }
    EXPECT_THAT(inside, ElementsAre(0, 2, 5));
    EXPECT_THAT(town.Nearby(0, 9), ElementsAre(0, 2, 5));
    double distance = 0;
    town.filter.FilterRecords(2, &distance);
    // Word 5 has just the place At(0, 1), so its distance is the one expected for word 2.
    EXPECT_EQ(distance, town.Distance(5));
  }
  const GeoBox world = {-90, -180, 90, 180};
  ASSERT_TRUE(town.filter.Setup(&world, nullptr, 0));
  EXPECT_FALSE(town.filter.IsExtentSmall());
  EXPECT_TRUE(town.IsInExtent(3));
  EXPECT_FALSE(town.IsInExtent(4));
}

TEST(ProximityFilter, CoversExtentsOfAnySize) {
  // Wherever an extent lies and however large it is, its words are in it and no others.
  std::vector<std::vector<GeoPoint>> words;
  for (int i = -10; i <= 10; ++i) {
    for (int k = -10; k <= 10; ++k) words.push_back({{i * 8.5, k * 17.5}});
  }
  Town town(words);
  for (double size : {0.02, 0.3, 1.0, 9.0, 40.0, 85.0}) {
    for (double latitude : {-60.0, 0.0, 42.5}) {
      for (double longitude : {-35.0, 0.0, 52.4}) {
        const GeoBox extent = {std::max(latitude - size, -90.0), longitude - size,
                               std::min(latitude + size, 90.0), longitude + size};
        ASSERT_TRUE(town.filter.Setup(&extent, nullptr, 0));
        for (uint32_t word = 0; word < words.size(); ++word) {
          const GeoPoint& place = words[word][0];
          // The place widened by a cell on each side. Words are chosen by cells, so one just
          // outside the extent may be let in, and the last check passes over such places.
          const GeoBox near = {place.latitude - kCell, place.longitude - kCell,
                               place.latitude + kCell, place.longitude + kCell};
          // A box without size stands for the place itself, so Meets tells whether it lies in the
          // extent.
          const bool is_inside =
              GeoBox{place.latitude, place.longitude, place.latitude, place.longitude}.Meets(
                  extent);
          if (is_inside) {
            ASSERT_TRUE(town.IsInExtent(word));
          }
          // Four or fewer tight cells reach some way beyond the extent.
          if (size >= 9 && !near.Meets(extent)) {
            ASSERT_FALSE(town.IsInExtent(word));
          }
        }
      }
    }
  }
}

TEST(ProximityFilter, MovesAFarLocationToTheBorder) {
  Town town({{At(0, 10)}, {At(10, 5)}, {At(0, 11)}});
  const GeoBox extent = Around(kCentre, 10);
  // 90 cells beyond the border is much more than 2000 metres, so the location is moved to the
  // border, next to word 0.
  GeoPoint location = At(0, 100);
  ASSERT_TRUE(town.filter.Setup(&extent, &location, 2000));
  EXPECT_LT(town.Distance(0), 3500);
  // The line to the centre enters the extent at At(10, 5), where word 1 is. The nearest point of
  // the extent would be the corner At(10, 10) instead.
  location = At(20, 10);  // half way to the centre
  ASSERT_TRUE(town.filter.Setup(&extent, &location, 2000));
  EXPECT_LT(town.Distance(1), 3500);
  // Within the distance of 10000 the location stays where it is, which makes word 2, at 11 cells,
  // closer than word 0 at 10.
  location = {kCentre.latitude, kCentre.longitude + 11 * kCell};  // 3.3 km beyond
  ASSERT_TRUE(town.filter.Setup(&extent, &location, 10000));
  EXPECT_LT(town.Distance(2), town.Distance(0));
}

TEST(ProximityFilter, CrossesThe180thMeridian) {
  // On both sides of it, north of both, and half way round the world.
  Town town({{{-18.07, 179.32}}, {{-18.24, -178.81}}, {{-16.8, 179.99}}, {{-18, 0}}});
  const auto inside = [&] {
    Ids words;
    for (uint32_t word = 0; word < 4; ++word) {
      if (town.IsInExtent(word)) words.push_back(word);
    }
    return words;
  };
  const GeoBox islands = {-19, 179, -17, 182}, eastern = {-19, -179, -17, -178};
  const GeoPoint places[] = {{-18, 179.9}, {-18, -179.9}, {-18, 10}};
  ASSERT_TRUE(town.filter.Setup(&islands, nullptr, 0));
  EXPECT_THAT(inside(), ElementsAre(0, 1));
  // Without a location the middle of the extent serves: (179 + 182) / 2 = 180.5, which is written
  // -179.5.
  EXPECT_NEAR(town.filter.GetLocation()->longitude, -179.5, 1e-9);
  for (const GeoPoint& place : places) {
    ASSERT_TRUE(town.filter.Setup(&islands, &place, 50000));
    EXPECT_THAT(inside(), ElementsAre(0, 1));
  }
  // A far location comes to the nearer side, over the meridian too.
  const struct {
    GeoPoint from;
    double to;
  } moved[] = {{{-18, 170}, -179}, {{-18, -170}, -178}, {{-18, 10}, -179}, {{-18, -10}, -178}};
  // From 10 it is 171 degrees east to -179 but 188 west to -178, so the location comes in over the
  // meridian. From -10 it is 168 degrees west to -178 but 191 east to -179.
  for (const auto& [from, to] : moved) {
    ASSERT_TRUE(town.filter.Setup(&eastern, &from, 2000));
    EXPECT_NEAR(town.filter.GetLocation()->longitude, to, 1e-9) << from.longitude;
  }
  // All but a strip: both sides lie in the same large cells.
  const GeoBox most = {-19, 5, -16, 364};
  ASSERT_TRUE(town.filter.Setup(&most, nullptr, 0));
  EXPECT_THAT(inside(), ElementsAre(0, 1, 2, 3));
  const GeoBox band = {-18.1, -180, -18, 180};
  ASSERT_TRUE(town.filter.Setup(&band, nullptr, 0));
  EXPECT_FALSE(town.filter.IsExtentSmall());

  const GeoPoint here = {-16.8, -179.99};
  ASSERT_TRUE(town.filter.Setup(nullptr, &here, 2000));
  EXPECT_THAT(town.Nearby(0, 9), ElementsAre(2));
  EXPECT_LT(town.Distance(2), 5000);
}

TEST(ProximityFilter, ForgetsTheLastRequest) {
  Town town({{At(0, 0)}, {At(0, 5)}});
  const GeoBox extent = Around(kCentre, 1), wide = Around(kCentre, 200);
  const GeoBox unknown = {kCentre.latitude, NAN, kCentre.latitude, NAN};
  const GeoPoint nowhere = {91, 0}, east = At(0, 5);
  const struct {
    const GeoBox* extent;
    const GeoPoint* location;
  } refused[] = {{nullptr, nullptr},
                 {nullptr, &nowhere},
                 {&unknown, nullptr},
                 {&unknown, &kCentre},
                 {&extent, &nowhere}};
  // Each refused request follows one that succeeded, so that anything left over from it would
  // show. A valid extent does not make up for a bad location.
  for (const auto& request : refused) {
    ASSERT_TRUE(town.filter.Setup(&extent, &kCentre, 2000));
    EXPECT_FALSE(town.filter.Setup(request.extent, request.location, 2000));
    EXPECT_FALSE(town.filter.HasLocation());
    EXPECT_EQ(town.filter.GetExtent(), nullptr);
    EXPECT_THAT(town.filter.GetRings(), IsEmpty());
    EXPECT_EQ(town.Distance(0), kNoDistance);
  }
  // The cells around a location do not limit the extent that comes next.
  ASSERT_TRUE(town.filter.Setup(nullptr, &kCentre, 2000));
  // Word 1 is 5 cells from the centre, outside the cells of the request before.
  ASSERT_TRUE(town.filter.Setup(&wide, &kCentre, 2000));
  EXPECT_TRUE(town.IsInExtent(1));
  // The distance of an earlier location is not that of an extent.
  ASSERT_TRUE(town.filter.Setup(&wide, nullptr, 0));
  EXPECT_THAT(town.Nearby(0, 9), ElementsAre(0, 1));
  ASSERT_TRUE(town.filter.Setup(nullptr, &east, 2000));
  EXPECT_THAT(town.Nearby(0, 9), ElementsAre(1));
}

TEST(ProximityFilter, MeasuresCellsNearTheLocation) {
  Town town({{At(0, 0)}, {{-33, 151}}, {}});
  double distance = 0;
  EXPECT_FALSE(town.filter.DistanceToRecord(2, &distance));
  ASSERT_TRUE(town.filter.Setup(nullptr, &kCentre, 2000));
  // By cell id: the one without a name, Sydney, the centre.
  const struct {
    uint32_t cell;
    bool is_near;
  } rows[] = {{0, false}, {1, false}, {2, true}, {3, false}};
  // Sydney has a name but lies outside the rings, and cell 3 does not exist; both refuse and set
  // kNoDistance.
  for (const auto& row : rows) {
    const bool is_near = town.filter.DistanceToRecord(row.cell, &distance);
    EXPECT_EQ(is_near, row.is_near) << row.cell;
    EXPECT_EQ(distance, row.is_near ? town.Distance(0) : kNoDistance);
  }
}

TEST(ProximityFilter, FindsTheNearestRecord) {
  ShapeFixture shapes;
  // Points are given longitude first. The shapes are one point, none, two points, and then the
  // same single point twice.
  shapes.Add({{{16.4, 48.2}}});
  shapes.Add({});
  shapes.Add({{{16.37, 48.2}, {16.38, 48.2}}});
  shapes.Add({{{16.36, 48.2}}});
  shapes.Add({{{16.36, 48.2}}});
  Town town({{At(0, 0)}}, shapes);
  const std::vector<std::pair<uint32_t, uint32_t>> records = {{70, 0}, {71, 1}, {72, 2},
                                                              {73, 3}, {74, 4}, {75, 9}};
  uint32_t id = 0;
  NearestPoint point;
  double distance = 0;
  const auto find = [&](size_t first, size_t count) {
    return town.filter.FindNearest({&records[first], &records[first] + count}, &id, &point,
                                   &distance);
  };
  // The first record is taken, whether its shape has a point or not.
  ASSERT_TRUE(find(0, 6));  // without a location
  EXPECT_EQ(id, 70);
  EXPECT_TRUE(point.found);
  EXPECT_NEAR(point.longitude, 16.4, 1e-8);
  EXPECT_EQ(distance, kNoDistance);
  ASSERT_TRUE(find(1, 1));
  EXPECT_EQ(id, 71);
  EXPECT_FALSE(point.found);

  ASSERT_TRUE(town.filter.Setup(nullptr, &kCentre, 2000));
  ASSERT_TRUE(find(0, 6));
  // Records 73 and 74 are equally far, and the first one wins. The 741 metres match 0.01 degrees
  // of longitude at latitude 48.2, about 1112 * 0.667.
  EXPECT_EQ(id, 73);
  EXPECT_NEAR(point.longitude, 16.36, 1e-8);
  EXPECT_NEAR(distance, 741, 1);
  // With no records, or with just the empty shape and the one of two points, the call succeeds but
  // names no record.
  for (size_t count : {0, 2}) {
    ASSERT_TRUE(find(1, count));
    EXPECT_EQ(id, kNoId);
    EXPECT_FALSE(point.found);
    EXPECT_EQ(distance, kNoDistance);
  }
}

TEST(ProximityFilter, ProjectsRecordsOrLeavesThemOut) {
  ShapeFixture shapes;
  // Web Mercator metres for 10 degrees east and 50 degrees north.
  shapes.Add({{{1113194.908, 6446275.841}}});
  Town town({{At(0, 0)}}, shapes);
  ASSERT_TRUE(town.filter.Setup(nullptr, &kCentre, 2000));
  const struct {
    const char16_t* reference;
    bool is_found;
  } rows[] = {{u"EPSG:3857", true}, {u"LOCAL_CS[\"Plant\",UNIT[\"Meter\",1]]", false}};
  // A local system has no known relation to latitude and longitude, so its record is left out
  // while the call still succeeds.
  for (const auto& row : rows) {
    const ComPtr<ISpatialReference> reference = MakeSpatialReference(row.reference);
    town.filter.SetSpatialReference(reference.Get());
    uint32_t id = 0;
    NearestPoint point;
    double distance = 0;
    ASSERT_TRUE(town.filter.FindNearest({{7, 0}}, &id, &point, &distance));
    EXPECT_EQ(point.found, row.is_found);
    if (row.is_found) {
      EXPECT_NEAR(point.latitude, 50, 1e-6);
      EXPECT_NEAR(point.longitude, 10, 1e-6);
    }
  }
}

TEST(ProximityFilter, NamesAFewCellsOrTheirBounds) {
  std::vector<GeoPoint> five, six;
  for (int i = 0; i < 6; ++i) {
    if (i < 5) five.push_back(At(0, i));
    six.push_back(At(i, i));
  }
  Town town({five, six, {}});
  // Five cells are listed by name; for six the summary gives a box around them instead and no
  // names.
  CellSummary summary = town.filter.CollectCellCandidates(0);
  EXPECT_TRUE(summary.any);
  EXPECT_FALSE(summary.bounded);
  EXPECT_EQ(summary.cells.size(), 5);
  summary = town.filter.CollectCellCandidates(1);
  EXPECT_TRUE(summary.any);
  EXPECT_TRUE(summary.bounded);
  EXPECT_THAT(summary.cells, IsEmpty());
  GeoBox first, last;
  String cell;
  ASSERT_TRUE(GeohashEncode(six[0], 5, &cell) && GeohashDecode(cell, &first));
  ASSERT_TRUE(GeohashEncode(six[5], 5, &cell) && GeohashDecode(cell, &last));
  // The places go north-east step by step, so the box runs from the south-west corner of the first
  // cell to the north-east corner of the last.
  EXPECT_THAT(summary.bounds, FieldsAre(first.min_latitude, first.min_longitude, last.max_latitude,
                                        last.max_longitude));
  for (uint32_t word : {2u, 3u, kNoId}) {
    EXPECT_FALSE(town.filter.CollectCellCandidates(word).any) << word;
  }
}

TEST(RecordIdFilter, AcceptsWordsWithAWantedId) {
  RecordIdFilter filter;
  filter.ids_of_words = FlatRelationship({{3, 8, 20}, {4}, {}});
  filter.accepted = {8};
  // An accepted id is not enough: until enabled is set, word 0 is refused despite its 8.
  EXPECT_FALSE(filter.IsActive());
  EXPECT_FALSE(filter.Accepts(0));
  filter.enabled = true;
  const struct {
    Ids accepted;
    Ids words;
  } rows[] = {{{8}, {0}}, {{4, 21}, {1}}, {{1, 2, 4, 20}, {0, 1}}, {{21}, {}}, {{}, {}}};
  // The filter is active when it is enabled and has at least one accepted id. Word 2 has no ids
  // and word 3 does not exist, so neither is accepted in these rows; 21 belongs to no word.
  for (const auto& row : rows) {
    filter.accepted = row.accepted;
    EXPECT_EQ(filter.IsActive(), !row.accepted.empty());
    Ids words;
    for (uint32_t word = 0; word < 4; ++word) {
      if (filter.Accepts(word)) words.push_back(word);
    }
    EXPECT_EQ(words, row.words);
  }
}

}  // namespace

}  // namespace Vrel
