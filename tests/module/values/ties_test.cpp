#include "module/values/ties.h"

#include <gtest/gtest.h>

namespace Vrel {

namespace {

TEST(Ties, TellsWhichAnswersFitATextAlike) {
  const struct {
    const char16_t *text, *best, *other;
    double score, kilometers;  // of the other one, and between both
    bool fit_alike, is_same_house;
  } cases[] = {
      // One town has the house as a point, another one as a place on a line.
      {u"31 Elm St", u"31 Elm St, Barre, VT", u"31 ELM St, Newton, MA", 99.7, 200, true, false},
      {u"31 Elm St, Barre", u"31 Elm St, Barre, VT", u"31 Elm St, Newton, MA", 99.7, 200, false,
       false},
      {u"31 Elm St", u"31 Elm St, Barre, VT", u"31 Elm St, Newton, MA", 99.4, 200, false, false},
      {u"31 Barre St", u"31 Barre St, Barre, VT", u"31 Barre St, Newton, MA", 99.7, 200, true,
       false},
      // A code tells two streets of one town apart, also where both towns are called alike.
      {u"5 Elm St, Newton 02460", u"5 Elm St, Newton, MA 02460", u"5 Elm St, Newton, MA 02459",
       99.7, 3, false, false},
      {u"5 Elm St, Essex", u"5 Elm St, Essex, VT", u"5 Elm St, Essex, MA", 99.7, 200, true, false},
      // A house and its number on the line, which may lie far from it.
      {u"31 Elm St", u"31 Elm St, Barre, VT 05641", u"31 Elm St, Barre, VT", 99.7, 0.9, false,
       false},
      {u"31 Elm St", u"31 Elm St, Barre, VT", u"31 Elm St, Barre, VT", 99.7, 9, false, false},
      // Two tables place one house differently, or in the towns on both sides of it.
      {u"31 Elm St", u"31 Elm St, Barre, VT", u"31 Elm St, Berlin, VT", 100, 0.1, true, true},
      {u"31 Elm St", u"31 Elm St, Barre, VT", u"31 Elm St, Barre, VT", 100, 0.9, true, false},
      {u"31 Elm St, VT", u"31 Elm St, Barre, VT", u"31 Elm St, Salem, MA", 100, 9, false, false},
      {u"31 Elm", u"31 Elm St, Barre, VT", u"31 Elm Ct, Barre, VT", 100, 0.1, true, false},
      {u"Elm Hall", u"Elm Hall, Barre, VT", u"Town Hall, Barre, VT", 100, 0, true, true},
  };
  for (const auto& each : cases) {
    constexpr double kDegree = 111.19;  // kilometers
    const auto at = [](double y) {
      return MakePoint(10, y, MakeSpatialReference(kWgs84Text).Get());
    };
    const FittingAnswer best{100, each.best, at(0)},
        other{each.score, each.other, at(each.kilometers / kDegree)};
    EXPECT_EQ(each.fit_alike, FitAlike(best, other, each.text))
        << ToUtf8(each.text) << each.kilometers;
    EXPECT_EQ(each.is_same_house, IsSameHouse(best, other)) << ToUtf8(each.text) << each.kilometers;
  }
}

}  // namespace

}  // namespace Vrel
