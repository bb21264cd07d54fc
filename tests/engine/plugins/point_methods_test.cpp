/*
 * Runs the plug-in methods that create, move and condense points, and checks where the answers lie
 * and what their texts say. A test makes a method by name through TestMethod, configures it with
 * pairs of names and values, runs it on plain arguments and then reads its value, often through
 * PlaceOf, which turns points and candidates into short texts. Offsets in degrees are measured
 * again with GeographicLib and centroids of areas with GEOS, so those expected numbers do not
 * depend on the code under test.
 */
#include "engine/plugins/point_methods.h"

#include <geos_c.h>

#include <GeographicLib/Geodesic.hpp>
#include <cmath>

#include "engine/plugins/made_streets.h"
#include "engine/plugins/run_method.h"

namespace Vrel {

namespace {

// From pole to pole along a meridian. A degree is therefore 20015077 / 180 = 111194.872 meters,
// and the sphere with this half circumference has the radius 20015077 / pi.
constexpr double kHalfMeridian = 20015077;  // meters

std::string PlaceOf(const VARIANT& value) {
  double x = 0, y = 0;
  // Points are tried first, then candidates, whose X and Y are read as properties. A point whose
  // GetXY fails gives "empty", and a value that is neither gives "none". Six significant digits
  // keep rounding noise out of the comparison.
  if (const ComPtr<IPoint> point = ObjectOf<IPoint>(value)) {
    return Failed(point->GetXY(&x, &y)) ? "empty" : ToUtf8(Format("%.6g %.6g", x, y));
  }
  const ComPtr<ICandidate> candidate = ObjectOf<ICandidate>(value);
  if (!candidate) return "none";
  return ToUtf8(
      Format("%.6g %.6g", NumberOf(candidate.Get(), u"X"), NumberOf(candidate.Get(), u"Y")));
}

// ---- Coordinates -------------------------------------------------------------------------------

TEST(PointMethodsTest, CreatesPointsFromNumbers) {
  TestMethod create(u"CreatePoint");
  // The arguments are two pairs of direction and number. A direction is trimmed and its case
  // ignored, so "w " negates 117.1956, which PlaceOf then rounds to -117.196.
  EXPECT_EQ(create.Run({u"w ", 117.1956, u"N", u"34.057"}), S_OK);
  EXPECT_EQ(PlaceOf(create.value), "-117.196 34.057");
  const ComPtr<ICandidate> found = ObjectOf<ICandidate>(create.value);
  EXPECT_EQ(AddressOf(found.Get()), "Longitude: -117.195600; Latitude: 34.057000");
  EXPECT_EQ(NumberOf(found.Get(), u"Score"), 100);
  // Signs work as directions too, and a fifth argument is ignored. The whole word "West" is
  // refused below, as is a direction without its number.
  EXPECT_EQ(create.Run({u"+", 10, u"-", 50, u"unused"}), S_OK);
  EXPECT_EQ(PlaceOf(create.value), "10 -50");
  EXPECT_EQ(create.Run({u"West", 10, u"", 50}), E_INVALIDARG);
  EXPECT_EQ(create.Run({u"W", 10, u"N"}), E_INVALIDARG);

  const ComPtr<ISpatialReference> mercator = MakeSpatialReference(u"EPSG:3857");
  // The numbers stay degrees whatever the configured system is, and the point is projected into
  // it: 10 degrees of longitude become 1113194.9 meters, shown as 1.11319e+06.
  create.Configure({{u"Locator.SpatialReference", mercator}});
  EXPECT_EQ(create.Run({u"", 10, u"", 50}), S_OK);
  EXPECT_EQ(PlaceOf(create.value), "1.11319e+06 6.44628e+06");

  TestMethod geometry(u"CreatePointGeometry", {{u"Locator.SpatialReference", mercator}});
  double z = 0;
  // Here the arguments are x, y and an optional height. Projection changes the first two and must
  // leave the height 7 as it is.
  EXPECT_EQ(geometry.Run({10, 50, 7}), S_OK);
  EXPECT_EQ(PlaceOf(geometry.value), "1.11319e+06 6.44628e+06");
  EXPECT_EQ(ObjectOf<IPoint>(geometry.value)->GetZ(&z), S_OK);
  EXPECT_EQ(z, 7);
  EXPECT_EQ(geometry.Run({10}), E_INVALIDARG);
}

TEST(PointMethodsTest, ReadsWrittenCoordinates) {
  const struct {
    const char16_t* longitude;
    const char16_t* latitude;
    const char* place;  // null: refused
  } rows[] = {{u"e117.5", u"34 30 0", "117.5 34.5"},
              {u"117°30'W", u"90", "-117.5 90"},
              {u"181", u"0", nullptr},
              {u"0", u"90.5", nullptr},
              {u"", u"5", nullptr},
              {u"5", u"north", nullptr}};
  TestMethod method(u"LatLongPlugin");
  // Degrees, minutes and seconds add up and a letter may stand on either side: 117°30'W is -(117 +
  // 30 / 60) = -117.5. The limits themselves are valid, so a latitude of 90 passes and 90.5 is
  // refused.
  for (const auto& row : rows) {
    EXPECT_EQ(method.Run({row.longitude, Variant(), row.latitude}),
              row.place ? S_OK : E_INVALIDARG);
    if (row.place) EXPECT_EQ(PlaceOf(method.value), row.place);
  }
  // The latitude is the third argument, so two are too few. That fails with another code than a
  // coordinate that cannot be read.
  EXPECT_EQ(method.Run({u"5", u"5"}), E_FAIL);
  for (bool prefers : {true, false}) {
    method.Configure({{u"PreferLongLatOrder", prefers}});
    for (const char16_t* order : {u"LongLat", u"longlat"}) {
      method.Run({u"5", Variant(), u"6", order});
      // Rank 1 goes to the order that the setting prefers, and 2 to the other. The name is
      // compared with its case: "longlat" does not count as LongLat, so it gets rank 1 just when
      // the setting is false.
      const bool agrees = prefers == (ViewOf(order) == u"LongLat");
      EXPECT_EQ(NumberOf(ObjectOf<ICandidate>(method.value).Get(), u"Rank"), agrees ? 1 : 2);
    }
  }
}

// ---- Offsets -----------------------------------------------------------------------------------

ComPtr<ICandidate> PlaceAt(double x, double y, const char16_t* reference,
                           const char16_t* address = u"") {
  auto candidate = MakeObject<Candidate>();
  candidate->geometry = ObjectOf<IPoint>(PointAt(x, y, reference));
  candidate->match_address = address;
  // Kept as a fraction here, but the Score property shows it as a percentage, 50.
  candidate->score = 0.5;
  return candidate.As<ICandidate>();
}

TEST(PointMethodsTest, MovesCandidates) {
  TestMethod method(u"DirectedOffset");
  const auto home = PlaceAt(10, 20, u"EPSG:32618", u" 380 Main St ");
  // The arguments are distance, unit code, bearing and candidate. Code 9 gives meters and 10
  // kilometers, as the address texts show. Bearings run clockwise from north, so 100 meters at 45
  // degrees add 100 * 0.70711 = 70.7107 to both 10 and 20.
  EXPECT_EQ(method.Run({100, 9, 45, home}), S_OK);
  EXPECT_EQ(PlaceOf(method.value), "80.7107 90.7107");
  const ComPtr<ICandidate> moved = ObjectOf<ICandidate>(method.value);
  EXPECT_EQ(AddressOf(moved.Get()),
            "Offset 100.000000 Meters bearing 45 degrees from (380 Main St)");
  EXPECT_EQ(NumberOf(moved.Get(), u"Score"), 50);
  EXPECT_EQ(PropertyOf(moved.Get(), u"Units"), Variant(u"Meters"));

  // A list gives one moved candidate for each of its entries, in the same order. One kilometer at
  // bearing 90 takes X from 10 to 1010.
  EXPECT_EQ(method.Run({1, 10, 90, ListOf({home, PlaceAt(10, 20, u"EPSG:32618")})}), S_OK);
  const auto both = CandidatesOf(method.value);
  ASSERT_EQ(both.size(), 2u);
  EXPECT_EQ(NumberOf(both[0].Get(), u"X"), 1010);
  // This candidate was made without an address, so the coordinates it started from are named in
  // its place.
  EXPECT_EQ(AddressOf(both[1].Get()),
            "Offset 1.000000 Kilometers bearing 90 degrees from "
            "(10.000000, 20.000000)");
  // A unit given as text falls back to meters, so Y grows from 20 to 25.
  EXPECT_EQ(method.Run({5, u"Feet", 0, home}), S_OK);  // only codes are units here
  EXPECT_EQ(PlaceOf(method.value), "10 25");

  // A number is no candidate, and a candidate without a geometry has nothing to move. Both fail
  // with the same code, unlike a missing argument.
  EXPECT_EQ(method.Run({5, 9, 0, 7}), E_NOINTERFACE);
  EXPECT_EQ(method.Run({5, 9, 0, MakeObject<Candidate>().As<ICandidate>()}), E_NOINTERFACE);
  EXPECT_EQ(method.Run({5, 9, 0}), E_INVALIDARG);
}

TEST(PointMethodsTest, OffsetsInDegreesAreMetersOnTheEarth) {
  TestMethod method(u"DirectedOffset");
  const double pi = std::acos(-1);
  const GeographicLib::Geodesic sphere(kHalfMeridian / pi, 0);
  const GeographicLib::Geodesic& earth = GeographicLib::Geodesic::WGS84();
  // The distance is one degree of a meridian. At latitude 60 a degree of longitude is half as
  // long, because cos 60 is 0.5, so going east by this distance adds 2 degrees.
  method.Run({111194.87222222223, 9, 90, PlaceAt(0, 60, kWgs84Text)});
  EXPECT_EQ(PlaceOf(method.value), "2 60");
  for (int latitude = -70; latitude <= 70; latitude += 10) {
    for (int bearing = 0; bearing < 360; bearing += 15) {
      method.Run({1, 10, bearing, PlaceAt(8, latitude, kWgs84Text)});
      const ComPtr<ICandidate> moved = ObjectOf<ICandidate>(method.value);
      const double x = NumberOf(moved.Get(), u"X"), y = NumberOf(moved.Get(), u"Y");
      double meters = 0, direction = 0, unused = 0;
      // On the sphere of the same size, distance and direction must come back almost exactly.
      // GeographicLib takes latitude before longitude.
      sphere.Inverse(latitude, 8, y, x, meters, direction, unused);
      EXPECT_NEAR(meters, 1000, 0.1) << latitude << " " << bearing;
      // Inverse returns directions from -180 to 180. For the bearing 270 it gives about -90, and
      // the remainder folds the difference of -360 to 0.
      EXPECT_NEAR(std::remainder(direction - bearing, 360), 0, 0.02) << latitude << " " << bearing;
      earth.Inverse(latitude, 8, y, x, meters);
      // The real earth is flattened, so a thousand meters on the sphere may be off by up to 6
      // meters there.
      EXPECT_NEAR(meters, 1000, 6) << latitude << " " << bearing;
    }
  }
}

// ---- Centroids ---------------------------------------------------------------------------------

class CentroidTest : public testing::Test {
 protected:
  // All geometries made in this context must be destroyed before it is finished. The tests do that
  // at the end of each round.
  ~CentroidTest() override { GEOS_finish_r(geos_); }

  void ReadPoint(const VARIANT& value, double* xy) {
    // The answer may be a primitive shape or a framework point, so both are read into the same
    // pair of x and y.
    if (const ComPtr<IPrimitiveShape> shape = ObjectOf<IPrimitiveShape>(value)) {
      EXPECT_EQ(shape->GetPoints(nullptr, xy, nullptr, nullptr), S_OK);
    } else {
      EXPECT_EQ(ObjectOf<IPoint>(value)->GetXY(&xy[0], &xy[1]), S_OK);
    }
  }

  GEOSContextHandle_t geos_ = GEOS_init_r();
  TestMethod method_{u"CalculatePolygonCentroid"};
};

TEST_F(CentroidTest, OfAreasAsGeosHasThem) {
  const char* const areas[] = {
      "MULTIPOLYGON(((0 0,0 2,2 2,2 0,0 0)))",
      "MULTIPOLYGON(((0 0,0 10,10 10,10 0,0 0),(1 1,4 1,4 4,1 4,1 1)))",
      "MULTIPOLYGON(((0 0,0 9,9 9,9 0,0 0)),((10 0,10 1,11 1,11 0,10 0)))",
      "MULTIPOLYGON(((0 0,0 10,10 10,10 0,0 0),(2 2,8 2,8 8,2 8,2 2)))",  // the middle is a hole
      "MULTIPOLYGON(((0 0,0 10,10 10,10 9,1 9,1 1,10 1,10 0,0 0)))"};     // the middle is outside
  for (const char* wkt : areas) {
    GEOSGeometry* area = GEOSGeomFromWKT_r(geos_, wkt);
    GEOSGeometry* middle = GEOSGetCentroid_r(geos_, area);
    double x = 0, y = 0;
    GEOSGeomGetX_r(geos_, middle, &x);
    GEOSGeomGetY_r(geos_, middle, &y);
    // The center of mass of a ring or of a hook-shaped area can lie outside the area. Only when it
    // lies inside must the method return this very point.
    const bool is_inside = GEOSContains_r(geos_, area, middle) == 1;

    TestShape::Parts rings;
    for (int i = 0; i < GEOSGetNumGeometries_r(geos_, area); ++i) {
      const GEOSGeometry* polygon = GEOSGetGeometryN_r(geos_, area, i);
      // Ring -1 stands for the outer ring and the holes follow from 0, so each ring becomes a part
      // of its own. The rings and their coordinates belong to the polygon and must not be
      // destroyed here.
      for (int ring = -1; ring < GEOSGetNumInteriorRings_r(geos_, polygon); ++ring) {
        const GEOSCoordSequence* points =
            GEOSGeom_getCoordSeq_r(geos_, ring < 0 ? GEOSGetExteriorRing_r(geos_, polygon)
                                                   : GEOSGetInteriorRingN_r(geos_, polygon, ring));
        unsigned count = 0;
        GEOSCoordSeq_getSize_r(geos_, points, &count);
        rings.emplace_back();
        for (unsigned point = 0; point < count; ++point) {
          double px, py;
          GEOSCoordSeq_getXY_r(geos_, points, point, &px, &py);
          rings.back().emplace_back(px, py);
        }
      }
    }
    auto shape = TestShape::Make(rings);
    shape->polygon = true;
    auto polygon = CreateObject<IPointCollection>(kPolygonClass);
    polygon->SetPoints(static_cast<uint32_t>(shape->starts.size()), shape->starts.data(),
                       static_cast<uint32_t>(shape->xy.size() / 2), shape->xy.data(), nullptr,
                       nullptr);
    // The same rings are passed once as a primitive shape and once as a framework polygon, and
    // both must give the same place.
    for (const Variant& argument : {Variant(ComPtr<IPrimitiveShape>(shape)), Variant(polygon)}) {
      // NAN is near no number, so a point that was not written cannot pass for a right one.
      double xy[2] = {NAN, NAN};
      ASSERT_EQ(method_.Run({argument}), S_OK);
      ReadPoint(method_.value, xy);
      if (is_inside) {
        EXPECT_NEAR(xy[0], x, 1e-9) << wkt;
        EXPECT_NEAR(xy[1], y, 1e-9) << wkt;
      } else {
        GEOSGeometry* found = GEOSGeom_createPointFromXY_r(geos_, xy[0], xy[1]);
        // When the center of mass is outside, any point within the area will do. GEOS does not
        // count the boundary as contained, so a point on the edge would fail.
        EXPECT_EQ(GEOSContains_r(geos_, area, found), 1) << wkt;
        GEOSGeom_destroy_r(geos_, found);
      }
    }
    GEOSGeom_destroy_r(geos_, middle);
    GEOSGeom_destroy_r(geos_, area);
  }
}

TEST_F(CentroidTest, OfOtherShapes) {
  double xy[2];
  // A line gives the point halfway along its length, not its center of mass: of 3 + 7 = 10, the
  // first 5 lead along the x axis to 3 and then 2 upwards.
  method_.Run({ComPtr<IPrimitiveShape>(TestShape::Make({{{0, 0}, {3, 0}, {3, 7}}}))});
  ReadPoint(method_.value, xy);
  EXPECT_EQ(xy[0], 3);
  EXPECT_EQ(xy[1], 2);
  // Houses are often stored as multipoints, most of them of one point.
  const double points[] = {1, 2, 4, 0, 4, 1};
  const uint32_t starts[] = {0, 1, 2};
  for (const uint32_t count : {1, 3}) {
    const auto several = CreateObject<IPointCollection>(kMultipointClass);
    several->SetPoints(count, starts, count, points, nullptr, nullptr);
    method_.Run({several});
    ReadPoint(method_.value, xy);
    // The mean of the points: (1 + 4 + 4) / 3 = 3 and (2 + 0 + 1) / 3 = 1. With a count of one,
    // only the first point is passed.
    EXPECT_DOUBLE_EQ(xy[0], count == 1 ? 1 : 3);
    EXPECT_DOUBLE_EQ(xy[1], count == 1 ? 2 : 1);
  }
  method_.Run({ComPtr<IPrimitiveShape>(TestShape::Make({{{0, 0}}, {{3, 1}}}))});
  ReadPoint(method_.value, xy);
  EXPECT_EQ(xy[0], 1.5);
  const Variant point = PointAt(1, 2);
  method_.Run({point});
  EXPECT_EQ(method_.value, point) << "the same object";
  // A value that is no shape is not a failure: the method succeeds with an empty point.
  EXPECT_EQ(method_.Run({u"text"}), S_OK);
  EXPECT_EQ(PlaceOf(method_.value), "empty");
  EXPECT_EQ(method_.Run({point, point}), E_INVALIDARG);
}

// While an index is built, only the areas themselves know their coordinate system.
TEST_F(CentroidTest, KeepsLargeAreas) {
  // Neither side reaches 100, but the diagonal does for the larger square: 60 gives 84.9 and 80
  // gives 113.1. An area at least that large is returned itself instead of a point.
  method_.Configure({{u"KeepAreasFrom", 100}});
  for (const auto& [system, meter] :
       {std::pair(u"EPSG:3857", 1.0), std::pair(u"EPSG:4326", 1 / 111195.0)}) {
    const ComPtr<ISpatialReference> reference = MakeSpatialReference(system);
    for (const double size : {60, 80}) {  // along each side
      // For EPSG:4326 the side is turned into degrees. The squares start at 0, 0, where degrees of
      // longitude and latitude are about equally long, so the same limit in meters must hold.
      const double side = size * meter;
      const double corners[] = {0, 0, 0, side, side, side, side, 0, 0, 0};
      const uint32_t start = 0;
      const auto area = CreateObject<IPointCollection>(kPolygonClass);
      area->SetPoints(1, &start, 5, corners, nullptr, nullptr);
      area->SetSpatialReference(reference.Get());
      EXPECT_EQ(method_.Run({area}), S_OK);
      EXPECT_EQ(ObjectOf<IPoint>(method_.value) == nullptr, size == 80) << ToUtf8(system);
    }
    // A polygon without points has no size to reach the limit, and still gives an empty point
    // instead of being returned.
    const auto nothing = CreateObject<IGeometry>(kPolygonClass);
    nothing->SetSpatialReference(reference.Get());
    EXPECT_EQ(method_.Run({nothing}), S_OK);
    EXPECT_EQ(PlaceOf(method_.value), "empty");
  }
}

}  // namespace

}  // namespace Vrel
