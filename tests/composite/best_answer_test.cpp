// Which of several answers is the best, and who is asked for a better one.
#include "composite/best_answer.h"

#include "composite/composite_test.h"

namespace Vrel {

namespace {

TEST(BestAnswer, TellsHousesFromTownsWhereTheTextMayBeAnAddress) {
  WL streets(u"Streets", u"Streets", u"", nullptr), towns(u"Towns", u"Towns", u"", nullptr);
  towns.knows_addresses = false;
  const auto worth = [](const char16_t* type, const Variant& score) {
    return WorthOf(NewSet({{u"Addr_type", Variant(type)}, {u"Score", score}}).Get());
  };
  BestAnswer best(/*wants_address=*/true);
  EXPECT_TRUE(best.Take(worth(u"Postal", Variant(100.0)), 3));
  EXPECT_TRUE(best.Wants({&streets, 1})) << "it may have the house";
  EXPECT_FALSE(best.Wants({&towns, ChosenParticipant::kLast}));
  EXPECT_TRUE(best.Take(worth(u"nearestaddress", Variant(int16_t{81})), 3));
  EXPECT_FALSE(best.Take(worth(u"Locality", Variant(100.0)), 3));
  EXPECT_TRUE(best.Wants({&streets, 3}));
  EXPECT_FALSE(best.Wants({&towns, 3}));
  EXPECT_FALSE(best.Wants({&streets, 2})) << "it knows less of the words";
  EXPECT_TRUE(best.Take(worth(u"PointAddress", Variant(100.0)), 3));
  EXPECT_FALSE(best.Take(worth(u"StreetAddress", Variant(100.0)), 3)) << "the first one stays";
  EXPECT_FALSE(best.Wants({&streets, 3}));

  BestAnswer place;  // "Blue Ridge"
  EXPECT_TRUE(place.Take(worth(u"StreetName", Variant(99.0)), 3));
  EXPECT_TRUE(place.Wants({&towns, 3}));
  EXPECT_TRUE(place.Take(worth(u"Locality", Variant()), 3)) << "one without a score";
  EXPECT_FALSE(place.Wants({&streets, 3}));

  EXPECT_TRUE(HasNumber(u"Elm 3"));
  EXPECT_TRUE(HasNumber(u"\u4E09"));
  EXPECT_FALSE(HasNumber(u"Elm St"));
}

}  // namespace

}  // namespace Vrel
