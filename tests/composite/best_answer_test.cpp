// Which of several answers is the best, and who is asked for a better one.
#include "composite/best_answer.h"

#include "composite/composite_test.h"

namespace Vrel {

namespace {

TEST(BestAnswer, TiesHousesOfTwoTownsUnlessTheTextNamesOne) {
  WL next(u"Next", u"Next");
  constexpr const char16_t* kHere = u"12 Barre St, Barre, VT 05641";
  struct Case {
    const char16_t *text, *first, *second;
    bool asks, is_tied;
  };
  const Case cases[] = {
      {u"12 Barre St", kHere, u"12 Barre St, Montpelier, VT 05602", true, true},
      {u"12 Barre St, VT", kHere, u"12 Barre St, Montpelier, VT 05602", true, true},
      {u"12 barre st 05641", kHere, u"", false, false},
      {u"12 Elm St", u"12 Elm St, Barre City", u"12 Elm St, Saint Albans City", true, true},
      {u"12 Elm St, Québec", u"12 Elm St, Quebec, QC", u"", false, false},
      // One place, as two participants write it.
      {u"12 Barre St", kHere, u"12 Barre St, Barre City, VT 05641", true, false},
      {u"12 Barre St", u"12 Barre St, Barre, VT", u"12 Barre St, Barre City, VT", true, false},
      {u"12 Elm St", u"12 Elm St, Barre, VT", u"12 ELM ST", true, false},
      {u"12 Elm St", u"12 Elm St", u"", false, false},  // the locator of one town
  };
  for (const Case& each : cases) {
    const auto take = [](const char16_t* address, BestAnswer* best) {
      return best->Take(
          WorthOf(Variant(u"PointAddress"), Variant(100.0), Variant(address), Variant()), 3);
    };
    BestAnswer best(each.text);
    EXPECT_TRUE(take(each.first, &best));
    EXPECT_EQ(each.asks, best.Wants({&next, 3})) << ToUtf8(each.text);
    if (each.asks) EXPECT_FALSE(take(each.second, &best));
    EXPECT_EQ(each.is_tied, best.IsTied()) << ToUtf8(each.text);
    EXPECT_EQ(each.asks && !each.is_tied, best.Wants({&next, 3})) << ToUtf8(each.text);
  }
}

TEST(BestAnswer, AsksThoseThatKnowLessWordsForAMisspeltStreetOfAnyTown) {
  WL next(u"Next", u"Next");
  for (const auto& [text, may_be_there] :
       {std::pair(u"12 Baver St", true), {u"12 Baver St, Barre", false}}) {
    BestAnswer best(text);  // the first participant has a Baver St in another town
    const auto take = [&](double score) {
      return best.Take(WorthOf(Variant(u"PointAddress"), Variant(score),
                               Variant(u"12 Beaver St, Barre, VT"), Variant()),
                       3);
    };
    EXPECT_TRUE(take(96));
    EXPECT_EQ(may_be_there, best.Wants({&next, 2})) << ToUtf8(text);
    EXPECT_TRUE(take(100));
    EXPECT_FALSE(best.Wants({&next, 2})) << ToUtf8(text);
  }
}

TEST(BestAnswer, TakesOneHouseForNoTieWhosePostOfficeLiesInAnotherTown) {
  for (const auto& [x, is_tied] : {std::pair(10.0025, false), {10.1, true}}) {
    BestAnswer best(u"12 Elm St");
    for (const auto& [address, at] :
         {std::pair(u"12 Elm St, Berlin", 10.0), {u"12 Elm St, Barre", x}}) {
      best.Take(WorthOf(NewSet({{u"Score", Variant(100.0)},
                                {u"Match_addr", Variant(address)},
                                {u"Shape", Variant(NewPoint(at, 48))}})
                            .Get()),
                3);
    }
    EXPECT_EQ(is_tied, best.IsTied());
  }
}

TEST(BestAnswer, TellsHousesFromTownsWhereTheTextMayBeAnAddress) {
  WL streets(u"Streets", u"Streets"), towns(u"Towns", u"Towns");
  towns.knows_addresses = false;
  const auto worth = [](const char16_t* type, const Variant& score) {
    return WorthOf(NewSet({{u"Addr_type", Variant(type)}, {u"Score", score}}).Get());
  };
  BestAnswer best(u"Elm 3");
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
