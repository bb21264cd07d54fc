// Which of several answers is the best, and who is asked for a better one.
#include "composite/best_answer.h"

#include "composite/composite_test.h"

namespace Vrel {

namespace {

// Each case gives two houses of equal type and score, so the words of the text, the town and the
// place alone decide. The first answer is taken; a second one never replaces it, but either ties
// with it or counts as the same house.
TEST(BestAnswer, TiesHousesOfTwoTownsUnlessTheTextNamesOne) {
  WL next(u"Next", u"Next");
  constexpr const char16_t* kHere = u"12 Barre St, Barre, VT 05641";
  // The flag asks tells whether another participant is still wanted after the first answer, and
  // is_tied whether the second answer leaves the town open. Where asks is false, second is empty
  // and is not handed over.
  struct Case {
    const char16_t *text, *first, *second;
    bool asks, is_tied;
  };
  const Case cases[] = {
      {u"12 Barre St", kHere, u"12 Barre St, Montpelier, VT 05602", true, true},
      {u"12 Barre St, VT", kHere, u"12 Barre St, Montpelier, VT 05602", true, true},
      {u"12 barre st 05641", kHere, u"", false, false},
      {u"12 Elm St", u"12 Elm St, Barre City", u"12 Elm St, Saint Albans City", true, true},
      {u"12 Elm St, Québec, QC", u"12 Elm St, Quebec, QC", u"", false, false},
      // Two states may have the town.
      {u"12 Elm St, Newton", u"12 Elm St, Newton, MA 02458", u"12 Elm St, Newton, NH 03858", true,
       true},
      // One place, as two participants write it.
      {u"12 Barre St", kHere, u"12 Barre St, Barre City, VT 05641", true, false},
      {u"12 Barre St", u"12 Barre St, Barre, VT", u"12 Barre St, Barre City, VT", true, false},
      {u"12 Elm St", u"12 Elm St, Barre, VT", u"12 ELM ST", true, false},
      {u"12 Elm St", u"12 Elm St", u"", false, false},  // the locator of one town
  };
  for (const Case& each : cases) {
    const auto take = [](const char16_t* address, double x, BestAnswer* best) {
      return best->Take(WorthOf(Variant(u"PointAddress"), Variant(100.0), Variant(address),
                                Variant(NewPoint(x, 48))),
                        3);
    };
    BestAnswer best(each.text);
    EXPECT_TRUE(take(each.first, 10, &best));
    EXPECT_EQ(each.asks, best.Wants({&next, 3})) << ToUtf8(each.text);
    // A rival house stands at 11, apart from the first at 10. The same house stands at exactly 10,
    // although its town may be written differently, as Barre and Barre City, or be left out.
    if (each.asks) EXPECT_FALSE(take(each.second, each.is_tied ? 11 : 10, &best));
    EXPECT_EQ(each.is_tied, best.IsTied()) << ToUtf8(each.text);
    // A tie of houses ends the asking, while a second answer for the same house does not. A case
    // that wanted nobody after its first answer still wants nobody here.
    EXPECT_EQ(each.asks && !each.is_tied, best.Wants({&next, 3})) << ToUtf8(each.text);
  }
}

// Answers in the order in which the participants give them, and the address of the best one.
struct Given {
  const char16_t* address;
  double score = 100;
  const char16_t* type = u"Locality";
  double x = 10;
  Variant rank = {};
};
// Plays the participants in turn and stops as soon as no further one is wanted, so answers late in
// the list may never be taken. The object comes by value: the caller's one keeps its state, and
// each call starts afresh.
std::string BestOf(BestAnswer best, std::initializer_list<Given> all) {
  WL next(u"Next", u"Next");
  const char16_t* first = u"";
  for (const Given& each : all) {
    if (!best.Wants({&next, 3})) break;
    // Take returns true when the new answer becomes the best, so the address kept here follows the
    // best answer and not the last one.
    if (best.Take(WorthOf(Variant(each.type), Variant(each.score), Variant(each.address),
                          Variant(NewPoint(each.x, 48)), each.rank),
                  3)) {
      first = each.address;
    }
  }
  // T marks a tie and M a single match. Both parts are compared at once, since a tie still has a
  // best answer.
  return (best.IsTied() ? "T " : "M ") + ToUtf8(String(first));
}

TEST(BestAnswer, TiesTownsOfOneNameAndTakesTheLargest) {
  const Given lee = {u"L\u00E9e, New Aquitaine, FR", 100, u"Locality", 0, Variant(900)},
              hamlet = {u"Lee, Maine, US", 100, u"Locality", -68, Variant(1000)},
              town = {u"Lee, New Hampshire, US", 100, u"Locality", -71, Variant(400)};
  // The smaller rank wins: 900 stays ahead of 1000, then gives way to 400. The third answer can
  // win only if asking goes on after the first two, unlike with tied houses.
  EXPECT_EQ(BestOf(BestAnswer(u"Lee"), {lee, hamlet, town}), "T Lee, New Hampshire, US");
  // The state in the text outweighs the rank, so 1000 stays ahead of 400 and there is no tie.
  EXPECT_EQ(BestOf(BestAnswer(u"Lee, Maine"), {hamlet, town}), "M Lee, Maine, US");
  Given unranked = hamlet;
  unranked.rank = {};
  // With no rank on the first answer, the 400 of the second does not displace it, and the order
  // decides. The tie remains.
  EXPECT_EQ(BestOf(BestAnswer(u"Lee"), {unranked, town}), "T Lee, Maine, US");
  // A larger one whose name fits less stays behind.
  Given less = town;
  less.score = 99.7;
  // At 99.7 against 100 the better rank of 400 no longer helps, yet the two still tie.
  EXPECT_EQ(BestOf(BestAnswer(u"Lee"), {hamlet, less}), "T " + ToUtf8(String(hamlet.address)));
  // Two participants place the middle of one town differently.
  EXPECT_EQ(BestOf(BestAnswer(u"Lee"), {town, {u"Lee, NH", 100, u"Locality", -71.05}}),
            "M Lee, New Hampshire, US");
}

TEST(BestAnswer, TakesTheCodeThatATextNamesWithItsTownForNoHouse) {
  const Given code = {u"88512, El Paso, TX", 82, u"Postal"}, town = {u"El Paso, Texas, US"},
              street = {u"Paso St, Salem, MA", 85, u"StreetName"};
  for (const char16_t* text : {u"El Paso, TX 88512", u"88512 El Paso", u"El Paso, TX 88512-1234"}) {
    // The code wins with 82 over the town with 100, because the text names both the code and its
    // town. The order of the two does not matter, nor does a longer code such as 88512-1234.
    EXPECT_EQ(BestOf(BestAnswer(text), {town, code}), "M 88512, El Paso, TX") << ToUtf8(text);
  }
  Given whole = code;
  whole.score = 100;
  EXPECT_EQ(BestOf(BestAnswer(u"88512 El Paso"), {street, whole}), "M 88512, El Paso, TX");
  // Here the text has a house number and a street, so the street with 85 replaces the code with
  // 100, even though the code and its town are named too.
  EXPECT_EQ(BestOf(BestAnswer(u"3 Paso St, El Paso, TX 88512"), {whole, street}),
            "M Paso St, Salem, MA");
  // Another country has this code, too.
  EXPECT_EQ(BestOf(BestAnswer(u"Marburg 35037"),
                   {{u"Marburg, Hesse, DE"}, {u"35037, Salem, AL", 94, u"Postal"}}),
            "M Marburg, Hesse, DE");
}

// Without an area the first of two equal houses stays and the tie remains. An area settles the tie
// in favour of the nearer one, unless the text names a town.
TEST(BestAnswer, TakesTheNearestOfEquallyGoodOnes) {
  const Given far = {u"12 Elm St, Barre, VT", 100, u"PointAddress", 10},
              near = {u"12 Elm St, Salem, MA", 100, u"PointAddress", 12},
              beside = {u"12 Elm St, Lynn, MA", 99.6, u"StreetAddress", 12.01};
  // The centre is at 12.02, so the answers at 12 and 12.01 lie close to it and the one at 10 far
  // off.
  const WantedArea area{NewPoint(12.02, 48), 5000};
  EXPECT_EQ(BestOf(BestAnswer(u"12 Elm St"), {far, near}), "T 12 Elm St, Barre, VT");
  EXPECT_EQ(BestOf(BestAnswer(u"12 Elm St"), {far, beside}), "T 12 Elm St, Barre, VT");
  EXPECT_EQ(BestOf(BestAnswer(u"12 Elm St", area), {far, near}), "M 12 Elm St, Salem, MA");
  // The nearer answer wins despite 99.6 against 100 and its other type.
  EXPECT_EQ(BestOf(BestAnswer(u"12 Elm St", area), {far, beside}), "M 12 Elm St, Lynn, MA");
  EXPECT_EQ(BestOf(BestAnswer(u"12 Elm St, Barre", area), {far, near}), "M 12 Elm St, Barre, VT");
  // What the text leaves out counts less than the place, but not another number.
  const Given east = {u"12 E Elm St, Lynn, MA", 98.9, u"PointAddress", 12.01},
              other = {u"14 Elm St, Lynn, MA", 98.4, u"NearestAddress", 12.01};
  // The nearer house wins although it lacks 1.1 points for the E that the text leaves out. The
  // next line checks that the order does not matter.
  EXPECT_EQ(BestOf(BestAnswer(u"12 Elm St", area), {far, east}), "M 12 E Elm St, Lynn, MA");
  EXPECT_EQ(BestOf(BestAnswer(u"12 Elm St", area), {east, far}), "M 12 E Elm St, Lynn, MA");
  // House 14 is just as near, but it is not the 12 of the text, so the distant exact house stays
  // at 100 against 98.4.
  EXPECT_EQ(BestOf(BestAnswer(u"12 Elm St", area), {far, other}), "M 12 Elm St, Barre, VT");
}

// The house with 100 is in Barre, like one of the two tied answers with 99.69. It confirms that
// one but does not rule out Salem, so the tie must outlast it in both orders.
TEST(BestAnswer, StaysTiedWhereABetterAnswerIsOneOfTheTied) {
  const Given line = {u"12 Elm St, Barre, VT", 99.69, u"StreetAddress", 10},
              other = {u"12 Elm St, Salem, MA", 99.69, u"StreetAddress", 12},
              house = {u"12 Elm St, Barre, VT", 100, u"PointAddress", 10};
  for (const auto& all : {std::initializer_list<Given>{line, other, house}, {house, line, other}}) {
    EXPECT_EQ(BestOf(BestAnswer(u"12 Elm St"), all), "T 12 Elm St, Barre, VT");
  }
  // Without the answer from Salem the same pair is one house, found first with 99.69 and then with
  // 100.
  EXPECT_EQ(BestOf(BestAnswer(u"12 Elm St"), {line, house}), "M 12 Elm St, Barre, VT");
}

// No town has the house 40: a nearer number does not tell which street is meant, whoever is asked first.
TEST(BestAnswer, TiesNeighboursOfAHouseThatNoTownHas) {
  constexpr const char16_t* kNeighbour = u"NearestAddress";
  const Given near = {u"42 Elm St, Barre, VT", 99, kNeighbour, 10},
              far = {u"2 ELM St, Salem, MA", 81, kNeighbour, 12},
              street = {u"ELM St, Salem, MA", 80.6, u"StreetName",
                        12},  // with farther numbers only
      other = {u"40 Helm St, Lynn, MA", 92, u"PointAddress", 14},
              side = {u"39 Elm St, Barre, VT", 98, kNeighbour, 10.001};
  for (const auto& all :
       {std::initializer_list<Given>{near, far}, {far, other, near}, {near, street}}) {
    // Not even 99 against 81, or against a street without a number at 80.6, breaks the tie. In the
    // second list the best answer comes last, so asking has to go on; 40 Helm St has the right
    // number but another street.
    EXPECT_EQ(BestOf(BestAnswer(u"40 Elm St"), all), "T 42 Elm St, Barre, VT");
  }
  EXPECT_EQ(BestOf(BestAnswer(u"40 Elm St, Barre"), {far, near}), "M 42 Elm St, Barre, VT");
  const Given over_the_border = {u"38 Elm St, Berlin, VT", 98, kNeighbour, 10.005};
  // These neighbours lie 0.005 apart, but in different towns, and so they tie.
  EXPECT_EQ(BestOf(BestAnswer(u"40 Elm St"), {near, over_the_border}), "T 42 Elm St, Barre, VT");
  // Number 39 is on the same street of the same town and Helm St is another street, so neither
  // makes a tie.
  EXPECT_EQ(BestOf(BestAnswer(u"40 Elm St"), {near, side, other}), "M 42 Elm St, Barre, VT");
}

TEST(BestAnswer, AsksThoseThatKnowLessWordsForAMisspeltStreetOfAnyTown) {
  WL next(u"Next", u"Next");
  for (const auto& [text, may_be_there] :
       {std::pair(u"12 Baver St", true), {u"12 Baver St, Barre, VT", false}}) {
    BestAnswer best(text);  // the first participant has a Baver St in another town
    const auto take = [&](double score) {
      return best.Take(WorthOf(Variant(u"PointAddress"), Variant(score),
                               Variant(u"12 Beaver St, Barre, VT"), Variant()),
                       3);
    };
    EXPECT_TRUE(take(96));
    // The answers come from a participant rated 3, and the one asked about is rated 2, which
    // stands for knowing fewer of the words. It is worth asking after an inexact 96 if the text
    // names no town, but not once the text has named Barre, VT.
    EXPECT_EQ(may_be_there, best.Wants({&next, 2})) << ToUtf8(text);
    EXPECT_TRUE(take(100));
    // An exact match leaves nothing for a participant with fewer words to improve, with or without
    // a town.
    EXPECT_FALSE(best.Wants({&next, 2})) << ToUtf8(text);
  }
}

// Each case is compared with 12 Elm St, Berlin at 10. Under another town name a gap of 0.0025 is
// still one house and 0.01 is not; under the same name 0.01 passes and 0.1 does not.
TEST(BestAnswer, TakesOneHouseForNoTieThatIsPlacedOrNamedDifferently) {
  struct Case {
    const char16_t* other;
    double x;
    bool is_tied;
  };
  for (const auto& [other, x, is_tied] : {Case{u"12 Elm St, Barre", 10.0025, false},
                                          {u"12 Elm St, Barre", 10.01, true},
                                          {u"12 Elm St, Berlin", 10.01, false},
                                          {u"12 Elm St, Berlin", 10.1, true}}) {
    BestAnswer best(u"12 Elm St");
    for (const auto& [address, at] : {std::pair(u"12 Elm St, Berlin", 10.0), {other, x}}) {
      // This goes through the form of WorthOf that reads score, address and place from a property
      // set, here one without a type.
      best.Take(WorthOf(NewSet({{u"Score", Variant(100.0)},
                                {u"Match_addr", Variant(address)},
                                {u"Shape", Variant(NewPoint(at, 48))}})
                            .Get()),
                3);
    }
    EXPECT_EQ(is_tied, best.IsTied());
  }
}

// The checks on best build on each other, so their order matters: a code gives way to a near
// number, that to a street address, and that to an exact point.
TEST(BestAnswer, TellsHousesFromTownsWhereTheTextMayBeAnAddress) {
  WL streets(u"Streets", u"Streets"), towns(u"Towns", u"Towns");
  // A participant without addresses cannot supply a house, which is why towns and streets get
  // different replies below.
  towns.knows_addresses = false;
  const auto worth = [](const char16_t* type, const Variant& score, const char16_t* address = u"") {
    return WorthOf(Variant(type), score, Variant(address), Variant());
  };
  BestAnswer best(u"Elm 3");
  EXPECT_TRUE(best.Take(worth(u"Postal", Variant(100.0)), 3));
  EXPECT_TRUE(best.Wants({&streets, 1})) << "it may have the house";
  EXPECT_FALSE(best.Wants({&towns, ChosenParticipant::kLast}));
  // For a text with a number, a neighbouring house with 81 beats a code with 100. The type is
  // written in lower case and the score is a short integer, and both must still be understood.
  EXPECT_TRUE(best.Take(worth(u"nearestaddress", Variant(int16_t{81}), u"3 Elms"), 3));
  EXPECT_FALSE(best.Take(worth(u"Locality", Variant(100.0)), 3));
  EXPECT_TRUE(best.Wants({&streets, 3}));
  EXPECT_FALSE(best.Wants({&towns, 3}));
  EXPECT_TRUE(best.Wants({&streets, 2})) << "it may have the house itself";
  EXPECT_TRUE(best.Take(worth(u"StreetAddress", Variant(99.0)), 3));
  EXPECT_FALSE(best.Wants({&streets, 2})) << "it knows less of the words";
  EXPECT_TRUE(best.Take(worth(u"PointAddress", Variant(100.0)), 3));
  EXPECT_FALSE(best.Take(worth(u"StreetAddress", Variant(100.0)), 3)) << "the first one stays";
  EXPECT_FALSE(best.Wants({&streets, 3}));

  // Without a text there is no number to look for, so a town outranks a street.
  BestAnswer place;  // "Blue Ridge"
  EXPECT_TRUE(place.Take(worth(u"StreetName", Variant(99.0)), 3));
  EXPECT_TRUE(place.Wants({&towns, 3}));
  EXPECT_TRUE(place.Take(worth(u"Locality", Variant()), 3)) << "one without a score";
  EXPECT_FALSE(place.Wants({&streets, 3}));

  // A number may be a code, but hardly with a street and a town that fit.
  for (const auto& [text, address, score, may_be_code] :
       {std::tuple(u"28104, Matthews, NC", u"Matthews Rd, NC", 80.4, true),
        {u"22815 Broadway", u"Broadway, Salem, MA", 95.0, true},
        {u"22815 Broadway, Salem, MA", u"2281 Broadway, Salem, MA", 95.0, false}}) {
    BestAnswer street(text);
    EXPECT_TRUE(street.Take(worth(u"StreetName", Variant(score), address), 3));
    // Participants that know just towns are still asked while the number may be a code: 28104
    // stands before a town, and 22815 Broadway names no town. With Salem, MA in the text the
    // street and the town both fit, and the number is taken for a house.
    EXPECT_EQ(may_be_code, street.Wants({&towns, 3})) << ToUtf8(text);
  }

  EXPECT_TRUE(HasNumber(u"Elm 3"));
  // The number need not be a digit: this is the Chinese character for three.
  EXPECT_TRUE(HasNumber(u"\u4E09"));
  EXPECT_FALSE(HasNumber(u"Elm St"));
}

}  // namespace

}  // namespace Vrel
