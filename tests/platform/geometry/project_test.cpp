/*
 * Checks how points, lines and boxes are converted in place from one coordinate system to another.
 * The tests make a shape in a source reference, call Project with a target, then read back the
 * result code, the coordinates and often the reference that the shape now holds. A conversion that
 * cannot be done gives E_FAIL and must leave the old numbers. The last test runs the same
 * conversions on several threads at once and compares them with the results of one.
 */
#include <thread>

#include "make.h"
#include "platform/com/failure.h"

namespace Vrel {

namespace {

// California III in US feet, as older files have it: names only, no codes.
constexpr char16_t kFeetText[] =
    u"PROJCS[\"NAD_1983_StatePlane_California_III_FIPS_0403_Feet\",GEOGCS["
    u"\"GCS_North_American_1983\",DATUM[\"D_North_American_1983\",SPHEROID[\"GRS_1980\",6378137.0,"
    u"298.257222101]],PRIMEM[\"Greenwich\",0.0],UNIT[\"Degree\",0.0174532925199433]],PROJECTION["
    u"\"Lambert_Conformal_Conic\"],PARAMETER[\"False_Easting\",6561666.666666666],PARAMETER["
    u"\"False_Northing\",1640416.666666667],PARAMETER[\"Central_Meridian\",-120.5],PARAMETER["
    u"\"Standard_Parallel_1\",37.06666666666667],PARAMETER[\"Standard_Parallel_2\","
    u"38.43333333333333],PARAMETER[\"Latitude_Of_Origin\",36.5],UNIT[\"Foot_US\","
    u"0.3048006096012192]]";

// Geographic x is the longitude, also for EPSG:4326, whose official definition puts latitude
// first: x 10 becomes 10 * pi / 180 * 6378137 = 1113194.908. The third case ends in US feet, so it
// shows that the unit of the target is applied as well.
TEST(Project, ConvertsPoints) {
  struct Case {
    const char16_t *from, *to;
    double x, y, expected_x, expected_y;
  };
  const Case cases[] = {
      {kWgs84Text, u"EPSG:3857", 10, 50, 1113194.908, 6446275.841},
      {u"EPSG:4326", u"EPSG:3857", 10, 50, 1113194.908, 6446275.841},
      {kWgs84Text, kFeetText, -122, 37.5, 6126548.244, 2008012.813},
  };
  for (const Case& c : cases) {
    ComPtr<IPoint> point = MakePoint(c.x, c.y, MakeSpatialReference(c.from));
    point->SetZ(7);
    Reference target = MakeSpatialReference(c.to), held;
    ASSERT_EQ(point->Project(target.Get()), S_OK);
    double x = 0, y = 0, z = 0;
    EXPECT_EQ(point->GetXY(&x, &y), S_OK);
    EXPECT_NEAR(x, c.expected_x, 0.001);
    EXPECT_NEAR(y, c.expected_y, 0.001);
    point->GetZ(&z);
    EXPECT_EQ(z, 7);
    point->GetSpatialReference(held.Out());
    EXPECT_EQ(held, target);
  }
}

// x 190 and a box whose left side 170 exceeds its right side -170 would change under any tidying
// of longitudes, so exact equality shows that the numbers were not touched. The reference still
// follows a rule: the target is taken over unless it is unknown or null, in which case the old one
// stays.
TEST(Project, LeavesCoordinatesAloneWhereNothingIsToConvert) {
  Reference wgs84 = MakeSpatialReference(kWgs84Text), same = MakeSpatialReference(u"EPSG:4326");
  Reference mercator = MakeSpatialReference(u"EPSG:3857"),
            unknown = MakeSpatialReference(kUnknownReferenceText);
  struct Case {
    const char* name;
    Reference from, to, after;
  };
  for (const Case& c :
       {Case{"equivalent", wgs84, same, same}, Case{"none", {}, mercator, mercator},
        Case{"from unknown", unknown, mercator, mercator},
        Case{"to unknown", wgs84, unknown, wgs84}, Case{"to null", wgs84, {}, wgs84}}) {
    SCOPED_TRACE(c.name);
    ComPtr<IPoint> point = MakePoint(190, 5, c.from);
    ComPtr<IEnvelope> box = MakeBox(170, -10, -170, 10, c.from);
    Reference held;
    EXPECT_EQ(point->Project(c.to.Get()), S_OK);
    EXPECT_EQ(box->Project(c.to.Get()), S_OK);
    EXPECT_EQ(XY(point), (std::vector<double>{190, 5}));
    EXPECT_EQ(Bounds(box), (std::vector<double>{170, -10, -170, 10}));
    box->GetSpatialReference(held.Out());
    EXPECT_EQ(held, c.after);
  }
}

// The first vertex can be converted and the second, at latitude 95, cannot. The line must still
// equal its clone afterwards, so no half-converted vertices may be left in it.
TEST(Project, FailsWithoutATraceWhenAVertexCannotBeConverted) {
  Reference wgs84 = MakeSpatialReference(kWgs84Text), mercator = MakeSpatialReference(u"EPSG:3857"),
            held;
  ComPtr<IPointCollection> line = MakeParts(kLineClass, {{10, 50, 11, 95}}, wgs84);
  ComPtr<IPointCollection> before = CloneOf(line);
  EXPECT_EQ(line->Project(mercator.Get()), E_FAIL);
  EXPECT_EQ(u"A place cannot be converted from its coordinate system to another one.",
            TakeErrorText());
  EXPECT_TRUE(AreEqual(line, before));
  // A plant's own system has no place on the earth.
  ComPtr<IPoint> point =
      MakePoint(10, 50, MakeSpatialReference(u"LOCAL_CS[\"Plant\",UNIT[\"Meter\",1]]"));
  EXPECT_EQ(point->Project(wgs84.Get()), E_FAIL);
  EXPECT_EQ(XY(point), (std::vector<double>{10, 50}));
  // The failure is not remembered.
  ComPtr<IPoint> good = MakePoint(10, 50, wgs84);
  EXPECT_EQ(good->Project(mercator.Get()), S_OK);
  EXPECT_NEAR(XY(good)[0], 1113194.908, 0.001);
}

// With no location there is nothing to convert, so Project succeeds and just exchanges the
// reference. GetXY fails and must leave its outputs alone, hence 7 and 8 as recognisable start
// values.
TEST(Project, EmptyPointTakesTheReferenceAndHandsOutNoLocation) {
  Reference wgs84 = MakeSpatialReference(kWgs84Text), mercator = MakeSpatialReference(u"EPSG:3857"),
            held;
  ComPtr<IPoint> point = CreateObject<IPoint>(kPointClass);
  point->SetSpatialReference(wgs84.Get());
  double x = 7, y = 8;
  EXPECT_EQ(point->GetXY(&x, &y), E_FAIL);
  EXPECT_EQ((std::vector{x, y}), (std::vector<double>{7, 8}));
  EXPECT_EQ(point->Project(mercator.Get()), S_OK);
  point->GetSpatialReference(held.Out());
  EXPECT_EQ(held, mercator);
}

TEST(Project, EnvelopeHoldsTheWholeBox) {
  Reference wgs84 = MakeSpatialReference(kWgs84Text);
  // The lower border bulges between its corners.
  ComPtr<IEnvelope> states = MakeBox(-125, 24, -66, 50, wgs84);
  // EPSG:5070 is a conic projection with its origin at 23 north, 96 west. The parallel at 24 is
  // lowest on that meridian, one degree above the origin, hence about 109 km; the corners alone
  // would give a higher border.
  ASSERT_EQ(states->Project(MakeSpatialReference(u"EPSG:5070").Get()), S_OK);
  EXPECT_NEAR(Bounds(states)[1], 109000, 2000);
  // Most of the world does not fit into the British grid; London does.
  ComPtr<IEnvelope> world = MakeBox(-180, -90, 180, 90, wgs84);
  Reference british = MakeSpatialReference(u"EPSG:27700");
  ASSERT_EQ(world->Project(british.Get()), S_OK);
  EXPECT_TRUE(Covers(world, MakePoint(531979, 179607, british)));
  // Across the 180th meridian in one piece.
  ComPtr<IEnvelope> fiji =
      MakeBox(220000, 5660000, 360000, 5870000, MakeSpatialReference(u"EPSG:32601"));
  ASSERT_EQ(fiji->Project(wgs84.Get()), S_OK);
  EXPECT_NEAR(Bounds(fiji)[0], 178.836, 0.001);
  // The right side is told as 181.002 and not as -178.998, so that left stays below right.
  EXPECT_NEAR(Bounds(fiji)[2], 181.002, 0.001);
  // The whole earth stays whole in another datum, whose longitudes differ by some seconds.
  for (const char16_t* datum : {u"EPSG:4301", u"EPSG:4203", u"EPSG:4807"}) {
    SCOPED_TRACE(ToUtf8(datum));
    // Borders at exactly 180 degrees can slip over to the other side under such a shift and leave
    // a thin strip; going there and back must give the full width again.
    ComPtr<IEnvelope> there = MakeBox(-180, -90, 180, 90, wgs84);
    ASSERT_EQ(there->Project(MakeSpatialReference(datum).Get()), S_OK);
    ASSERT_EQ(there->Project(wgs84.Get()), S_OK);
    EXPECT_NEAR(Bounds(there)[0], -180, 0.1);
    EXPECT_NEAR(Bounds(there)[2], 180, 0.1);
  }
  for (const char16_t* datum : {u"EPSG:4301", u"EPSG:4203"}) {
    // Latitudes stop at 85 because Mercator runs to infinity at the poles. The expected sides are
    // pi * 6378137 = 20037508 metres, with 5000 metres left for the datum shift.
    ComPtr<IEnvelope> earth = MakeBox(-180, -85, 180, 85, MakeSpatialReference(datum));
    ASSERT_EQ(earth->Project(MakeSpatialReference(u"EPSG:3857").Get()), S_OK);
    EXPECT_NEAR(Bounds(earth)[0], -20037508, 5000);
    EXPECT_NEAR(Bounds(earth)[2], 20037508, 5000);
  }
  // Nothing of it can be converted.
  ComPtr<IEnvelope> beyond = MakeBox(0, 95, 10, 99, wgs84);
  EXPECT_EQ(beyond->Project(british.Get()), E_FAIL);
  EXPECT_EQ(Bounds(beyond), (std::vector<double>{0, 95, 10, 99}));
}

// Every thread gets the results of one thread; a conversion is made once, not for each point.
TEST(ProjectThreads, AgreeAndAreQuick) {
  Reference wgs84 = MakeSpatialReference(kWgs84Text), feet = MakeSpatialReference(kFeetText);
  constexpr int kPoints = 5000, kThreads = 8;
  auto project = [&](std::vector<double>* results) {
    for (int i = 0; i < kPoints; ++i) {
      ComPtr<IPoint> point = MakePoint(-122 + i * 4e-5, 37.5 - i * 4e-5, wgs84);
      // Stopping at the first failure gives a short result, which the comparisons below notice.
      if (point->Project(feet.Get()) != S_OK) return;
      std::vector<double> xy = XY(point);
      results->insert(results->end(), xy.begin(), xy.end());
    }
  };
  std::vector<double> expected;
  project(&expected);
  ASSERT_EQ(expected.size(), 2u * kPoints);
  std::vector<std::vector<double>> results(kThreads);
  // Twice: the second threads take over the stores of the first.
  for (int round = 0; round < 2; ++round) {
    std::vector<std::thread> threads;
    for (auto& result : results) {
      // A thread writes to a vector of its own, and the outer vector does not grow while they run,
      // so the references stay valid without a lock.
      result.clear();
      threads.emplace_back([&] { project(&result); });
    }
    for (std::thread& thread : threads) thread.join();
    for (const auto& result : results) EXPECT_TRUE(result == expected);
  }
}

}  // namespace

}  // namespace Vrel
