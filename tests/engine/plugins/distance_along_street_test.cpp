/*
 * Walks a given distance along made streets from a start towards a compass bearing and checks the
 * place reached. The fixture holds one configured method, and its helper runs it and turns the
 * answer into short text, so that a test can tell a place from a null object and from an empty
 * result. The answer stays in the method after a run, and tests read further properties from it
 * there.
 */
#include <gmock/gmock.h>

#include "engine/plugins/made_streets.h"
#include "engine/plugins/run_method.h"

namespace Vrel {

namespace {

using Streets = std::vector<ComPtr<ICandidate>>;

class DistanceAlongStreetTest : public testing::Test {
 protected:
  // "x y" of the place reached, "none" for a null object, "nothing" for an empty result.
  std::string Walk(const Streets& streets, double distance, double bearing, const Variant& start) {
    EXPECT_EQ(method_.Run({ListOf(streets), distance, u"meters", bearing, start}), S_OK);
    if (method_.value.Kind() == VT_EMPTY) return "nothing";
    const ComPtr<ICandidate> found = ObjectOf<ICandidate>(method_.value);
    if (!found) return "none";
    // Adding 0.0 turns a negative zero into a plain one, which would otherwise print as "-0".
    return ToUtf8(
        Format("%.6g %.6g", NumberOf(found.Get(), u"X"), NumberOf(found.Get(), u"Y") + 0.0));
  }
  TestMethod method_{u"DistanceAlongStreet", {{u"Locator.SpatialReference", InMeters()}}};
};

TEST_F(DistanceAlongStreetTest, FollowsStreetsTowardsTheBearing) {
  // B is drawn towards A, so the walk of 150 to the east takes 100 on A and then 50 on B against
  // its drawing.
  Streets streets = {MakeStreet({u"A"}, {{-100, 0}, {100, 0}}),
                     MakeStreet({u"B"}, {{200, 0}, {100, 0}}),
                     MakeStreet({u"C"}, {{100, 0}, {100, 100}})};
  const Variant start = PointAt(0, 0);
  for (int loops = 0; loops < 2; ++loops) {
    EXPECT_EQ(Walk(streets, 150, 90, start), "150 0");
    EXPECT_EQ(Walk(streets, 150, 270, start), "-50 0") << "the end of the street turns one back";
    EXPECT_EQ(Walk(streets, 50, 270, start), "-50 0");
    EXPECT_EQ(Walk(streets, 150, 10, start), "none") << "100 50 lies at 63 degrees";
    // The same place is 23 degrees off a bearing of 40 and passes, but 53 degrees off a bearing of
    // 10 and does not.
    EXPECT_EQ(Walk(streets, 150, 40, start), "100 50");
    // The second round has a ring of 48 m hanging on the junction, and the answers must stay the
    // same although a way round it comes back there.
    streets.push_back(MakeStreet({u"Loop"}, {{100, 0}, {110, -10}, {120, 0}, {100, 0}}));
  }
  EXPECT_EQ(Walk({}, 150, 90, start), "none");
  EXPECT_EQ(Walk(streets, 150, 90, 5), "nothing") << "no start";
  EXPECT_EQ(method_.Run({5, 150, 9, 90, start}), S_OK);
  EXPECT_EQ(method_.value.Kind(), VT_EMPTY) << "no streets";
  // A start that fails to be read makes the call fail, while one of a wrong kind gives S_OK and an
  // empty value.
  EXPECT_NE(method_.Run({ListOf(streets), 150, 9, 90, Unreadable(E_FAIL)}), S_OK);
}

TEST_F(DistanceAlongStreetTest, StartsFromTheBestCandidate) {
  const auto place = [](double x, double score) {
    auto candidate = MakeObject<Candidate>();
    candidate->geometry = ObjectOf<IPoint>(PointAt(x, 3));
    candidate->score = score;
    return candidate.As<ICandidate>();
  };
  const Streets streets = {MakeStreet({u"A"}, {{0, 0}, {100, 0}}),
                           MakeStreet({u"None"}, TestShape::Make({}))};
  // Of the two candidates with 0.9 the first one wins: 20 + 10 gives 30, where the last one would
  // give 50. The street without points must not disturb this.
  EXPECT_EQ(Walk(streets, 10, 90, ListOf({place(0, 0.5), place(20, 0.9), place(40, 0.9)})), "30 0");
  const ComPtr<ICandidate> found = ObjectOf<ICandidate>(method_.value);
  EXPECT_NEAR(NumberOf(found.Get(), u"Score"), 90, 1e-9);
  EXPECT_EQ(NumberOf(found.Get(), u"Distance"), 10);
  EXPECT_EQ(NumberOf(found.Get(), u"Bearing"), 90);
  EXPECT_EQ(PropertyOf(found.Get(), u"Units"), Variant(u"Meters"));
  EXPECT_EQ(AddressOf(found.Get()), "****");
  ComPtr<IUnknown> source;
  // The first related object is the candidate the walk began at, so its X is 20 and not 30.
  EXPECT_EQ(found->GetRelated(0, source.Out()), S_OK);
  EXPECT_EQ(NumberOf(source.Get(), u"X"), 20);
  EXPECT_EQ(Walk(streets, 10, 90, ListOf({place(0, 0)})), "nothing") << "no score";
}

// Twice the same street, and a start beside both: the double is not joined to the others.
TEST_F(DistanceAlongStreetTest, DoublesDoNotLeadAstray) {
  const Streets streets = {MakeStreet({u"A"}, {{0, 0}, {50, 40}, {100, 0}}),
                           MakeStreet({u"Double"}, {{100, 0}, {0, 0}}),
                           MakeStreet({u"B"}, {{100, 0}, {100, 100}})};
  EXPECT_EQ(Walk(streets, 10, 0, PointAt(100, 0)), "100 10");
}

// In a town of blocks the ways are countless: the straight one is found all the same.
TEST_F(DistanceAlongStreetTest, ATownOfBlocks) {
  Streets streets;
  for (int i = 0; i <= 30; ++i) {
    for (int j = 0; j < 30; ++j) {
      const double a = i * 100, b = j * 100;
      streets.push_back(MakeStreet({u"E"}, {{b, a}, {b + 100, a}}));
      streets.push_back(MakeStreet({u"N"}, {{a, b}, {a, b + 100}}));
    }
  }
  const Variant start = PointAt(1550, 1500);
  // The way passes 14 crossings with up to three ways on at each, about 4.8 million in all, so
  // trying them one by one would not end in good time.
  EXPECT_EQ(Walk(streets, 1400, 90, start), "2950 1500");
  EXPECT_EQ(Walk(streets, 1400, 270, start), "150 1500");
  // The start lies in the middle of a block: 50 to a corner, then 1350 to the south, 1500 - 1350 =
  // 150. Both corners serve equally well, so X is left open.
  EXPECT_THAT(Walk(streets, 1400, 180, start), testing::EndsWith(" 150"));
  Walk(streets, 5000, 90, start);
}

}  // namespace

}  // namespace Vrel
