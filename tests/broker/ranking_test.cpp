// What a broker makes of ratings, address types, scores and places.
#include "broker/broker_settings.h"
#include "broker/candidate_order.h"
#include "broker/locator_ranking.h"
#include "composite/composite_test.h"
#include "module/values/objects.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

using Ratings = std::vector<int32_t>;
using Places = std::vector<uint32_t>;

// Each rating is named by its position in decimal, so 40, 38, 20 become "0", "1", "2" and a result
// can be traced back to its input in whatever order it returns.
LocatorRatingList Name(const Ratings& ratings) {
  LocatorRatingList list;
  for (size_t i = 0; i < ratings.size(); ++i) list.push_back({Format(u"%d", i), ratings[i]});
  return list;
}

// Expected ranks are multiples of 1024, less one for each better rating of the same group: 99 and
// 97 give 3072 and 3071, 40 and 39 give 1024 and 1023, and 38 falls to 0. In the last case the
// place with 0 in in_extent is missing from the result, and 38 takes the top rank.
TEST(LocatorRanking, RatingsAndPlacesMakeOneRank) {
  const struct {
    int32_t limit;
    Ratings ratings;
    Places in_extent;
    Ratings ranks;
  } cases[] = {
      {5, {40, 38, 20}, {}, {3072, 3071, 1024}},
      {5, {0, 0, 0}, {}, {0, 0, 0}},
      // Only weak ones are left out by the limit.
      {2, {99, 98, 97}, {}, {3072, 3071, 3070}},
      {2, {99, 38, 40, 39, 97}, {}, {3072, 0, 1024, 1023, 3071}},
      {5, {60, 38, 5}, {0, 1, 1}, {-1, 3072, 2048}},
  };
  for (const auto& each : cases) {
    LocatorRatingList ranks;
    ASSERT_EQ(S_OK, RankLocatorsByRatings(each.limit, Name(each.ratings), each.in_extent, &ranks));
    // -1 differs from rank 0: a locator with 0 is still in the list, one with -1 was dropped from
    // it.
    Ratings found(each.ratings.size(), -1);  // not to be asked
    for (const auto& rank : ranks)
      found[ToNumber<int32_t>(std::u16string_view(rank.name))] = rank.rating;
    EXPECT_EQ(found, each.ranks) << testing::PrintToString(each.ratings);
  }
}

// "Streets StreetAddress 90 10.2" for each candidate: who, what, how good, at which x.
std::string Rank(const StringArray& candidates, const AddressTypeRanks& types,
                 const WantedPlace& place) {
  ComPtr<IArray> list = NewArray();
  for (const String& text : candidates) {
    const StringArray parts = DelimitedList(text, u" ", true, true);
    // The text joins the first and third words, so "A Street 80 0" is shown as "A80", enough to
    // tell both the participant and the score.
    list->Add(NewSet({{u"Loc_name", Variant(parts[0])},
                      {u"Addr_type", Variant(parts[1])},
                      {u"Score", Variant(ToNumber<double>(parts[2]))},
                      {u"Shape", Variant(NewPoint(ToNumber<double>(parts[3]), 0))},
                      {u"text", Variant(text.substr(0, text.find(u' ')) + parts[2])}})
                  .Get());
  }
  // The list is passed by address and read again afterwards, since the ranking may put another
  // array in its place.
  EXPECT_EQ(S_OK, RankPOICandidates(types, place, &list));
  std::string shown;
  for (const auto& item : ElementsOf<IPropertySet>(list.Get())) {
    shown += ToUtf8(TextOf(item.Get(), u"text")) + " ";
  }
  return shown;
}

// The wanted place is given in metres and the answers are in degrees. At 111319.49 m to a degree
// of EPSG:3857, x = 1113194.908 is 10 degrees. The distance of 1000 m becomes 0.0089932 degrees,
// and the tolerance is a tenth of that. Without a location the place stays null.
TEST(CandidateOrder, ReadsTheWantedPlaceInTheCoordinatesOfTheAnswers) {
  ComPtr<ISpatialReference> degrees;
  ASSERT_EQ(S_OK, NewPoint(0, 0, u"EPSG:4326")->GetSpatialReference(degrees.Out()));
  const ComPtr<IPoint> location = NewPoint(1113194.908, 0, u"EPSG:3857");
  const WantedPlace place = ReadWantedPlace(
      NewSet({{u"location", Variant(location)}, {u"distance", Variant(1000)}}).Get(),
      degrees.Get());
  double x = 0, y = 0;
  ASSERT_EQ(S_OK, place.location->GetXY(&x, &y));
  EXPECT_NEAR(x, 10, 1e-6);
  EXPECT_NEAR(place.distance, 0.0089932, 1e-7);
  EXPECT_NEAR(place.tolerance, 0.00089932, 1e-8);
  EXPECT_FALSE(ReadWantedPlace(NewPropertySet().Get(), degrees.Get()).location);
}

TEST(CandidateOrder, ComparesCandidatesOfDifferentParticipants) {
  const ComPtr<IPoint> origin = NewPoint(0, 0, u"EPSG:3857");
  // A default place has no location, so with "anywhere" nothing but types, scores and the
  // participants' own order can count.
  const WantedPlace anywhere, here = {origin, 0, 100, false};
  const AddressTypeRanks types = {{u"Point", {2}}, {u"Street", {1}}, {u"First", {3, 7}}};
  // The participant's own order stands.
  EXPECT_EQ(Rank({u"A Street 80 0", u"A Street 90 0"}, types, anywhere), "A80 A90 ");
  EXPECT_EQ(Rank({u"A Street 80 0", u"B Street 90 0"}, types, anywhere), "B90 A80 ");
  // A number goes before all scores, the priority only tells equal ones apart, and a type that is
  // not listed has the least.
  EXPECT_EQ(Rank({u"A Street 80 0", u"B First 70 0"}, types, anywhere), "B70 A80 ");
  // "point" is found under "Point", so case does not matter in type names. With equal scores the
  // priorities 2, 1 and none set the order.
  EXPECT_EQ(Rank({u"A Other 80 0", u"B Street 80 0", u"C point 80 0"}, types, anywhere),
            "C80 B80 A80 ");
  // For this type the higher score of another participant does not win: the order of the input
  // stays, in either spelling.
  EXPECT_EQ(Rank({u"A POI 80 0", u"B poi 90 0"}, types, anywhere), "A80 B90 ");
  // 50 m apart the score decides, 500 m apart the place.
  EXPECT_EQ(Rank({u"A Street 80 10", u"B Street 90 60"}, types, here), "B90 A80 ");
  EXPECT_EQ(Rank({u"A Street 90 500", u"B Street 90 0"}, types, here), "B90 A90 ");
  // A place on the other side of the date line is near.
  const ComPtr<IPoint> west_of_line = NewPoint(179.9, 0, u"EPSG:4326");
  // From 179.9 the candidate at -179.9 is 0.2 degrees away across the line and the one at 170 is
  // 9.9. A plain difference would give 359.8 for the first and turn the order round.
  EXPECT_EQ(
      Rank({u"A Street 90 170", u"B Street 90 -179.9"}, types, {west_of_line, 0, 0.001, true}),
      "B90 A90 ");

  EXPECT_NEAR(RankByPlace(90, 0.2, 0.3), 1.199, 1e-4);
  EXPECT_NEAR(RankByPlace(90, 0.2, 0), 1.7995, 1e-4);

  // Longer than one run of the sort; every candidate of its own.
  StringArray many;
  // 37 and 100 have no common factor, so each score from 0 to 99 occurs once and there are no
  // ties: i = 3 gives 111 % 100 = 11.
  for (int32_t i = 0; i < 100; ++i) many.push_back(Format(u"L%d Street %d 0", i, i * 37 % 100));
  const std::string sorted = Rank(many, types, anywhere);
  std::string expected;
  for (int32_t score = 99; score >= 0; --score) {
    for (int32_t i = 0; i < 100; ++i) {
      if (i * 37 % 100 == score) expected += ToUtf8(Format(u"L%d%d ", i, score));
    }
  }
  EXPECT_EQ(sorted, expected);
}

// Priority counts down from the length of the list, so the first of three gets 3 and the last gets
// 1. The number is -1 when it is absent or, as in "C,", empty.
TEST(BrokerSettings, ReadsTheOrderOfAddressTypes) {
  AddressTypeRanks ranks;
  ASSERT_EQ(S_OK, ReadAddressTypePriorities({u"A", u"B,7", u"C,"}, &ranks));
  std::vector<std::array<int32_t, 2>> shown;
  for (const auto& [type, rank] : ranks) shown.push_back({rank.priority, rank.number});
  EXPECT_THAT(shown, ElementsAre(std::array{3, -1}, std::array{2, 7}, std::array{1, -1}));
  for (const char16_t* bad : {u"A,1,2", u"A,7x", u"A,x"}) {
    EXPECT_EQ(E_FAIL, ReadAddressTypePriorities({bad}, &ranks)) << ToUtf8(bad);
  }
  // The three failed reads have left the earlier ranks as they were.
  EXPECT_EQ(ranks.size(), 3u);
}

}  // namespace

}  // namespace Vrel
