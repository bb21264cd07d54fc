/*
 * Checks the list in which candidates are collected: which ones it takes when only the best are
 * wanted, how it removes duplicates, which candidates lie in a search extent, and how it acts as
 * an array. Collect makes a TestCandidate from each row of values and adds them in the given
 * order. Addresses reads back what is left, so that a test can compare short lists of letters.
 */
#include "engine/parser/parser_result_array.h"

#include <gmock/gmock.h>

#include "engine/plugins/candidate.h"
#include "interfaces/index/search/data_manager.h"
#include "module/shapes/search_extent.h"
#include "platform/core/create.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

// A candidate whose shape request can be made to fail through shape_answer. It counts the
// requests, failed ones included, so that a test can see whether a shape was asked for again.
struct TestCandidate final : Candidate {
  HRESULT GetShape(IGeometry** out) override {
    ++shapes_asked;
    *out = nullptr;
    return Failed(shape_answer) ? shape_answer : geometry.CopyTo(out);
  }
  HRESULT shape_answer = S_OK;
  int shapes_asked = 0;
};

struct Found {
  double score;
  double rank = 0;
  String address = {};
  ComPtr<IGeometry> shape = {};
};

ComPtr<TestCandidate> MakeCandidate(const Found& found) {
  auto candidate = MakeObject<TestCandidate>();
  candidate->score = found.score;
  candidate->rank = found.rank;
  candidate->match_address = found.address;
  candidate->geometry = found.shape;
  return candidate;
}

ComPtr<LE::ParserResultArray> Collect(const std::vector<Found>& found, bool best_only = false,
                                      ComPtr<IRankingStrategy> ranking = {}) {
  auto array = MakeObject<LE::ParserResultArray>(ranking);
  // The pointer made here lets go at the end of the statement, so what the array keeps lives by
  // the array's own reference.
  for (const Found& each : found) array->AddCandidate(MakeCandidate(each).Get(), best_only);
  return array;
}

std::vector<String> Addresses(const LE::ParserResultArray& array) {
  std::vector<String> addresses;
  for (const ComPtr<ICandidate>& each : array) {
    // The cast is not checked at run time. It holds because the arrays given to this function
    // contain nothing but candidates from MakeCandidate.
    addresses.push_back(static_cast<TestCandidate*>(each.Get())->match_address);
  }
  return addresses;
}

TEST(ParserResultArray, KeepsOnlyTheBestWhenAsked) {
  const std::vector<Found> found = {{0.8, 0, u"a"}, {0.9, 0, u"b"}, {0.9, 0, u"c"}, {0.7, 0, u"d"}};
  // 0.9 throws out the 0.8 before it, the second 0.9 joins as an equal, and 0.7 is refused.
  EXPECT_THAT(Addresses(*Collect(found, true)), ElementsAre(u"b", u"c"));
  EXPECT_THAT(Addresses(*Collect(found)), ElementsAre(u"a", u"b", u"c", u"d"));
  // Only a full 1.0 counts as perfect, 0.9999 does not.
  EXPECT_EQ(Collect({{0.9999}, {1.0}, {1.0}})->perfect_count(), 2);

  const auto array = Collect(found, true);
  array->Clear();  // what is worse than before is still unwanted
  EXPECT_FALSE(array->AddCandidate(MakeCandidate({0.8}).Get(), true));
  // Unlike Clear, Reset also forgets the best score, so 0.8 is welcome again.
  array->Reset();
  EXPECT_TRUE(array->AddCandidate(MakeCandidate({0.8}).Get(), true));
  EXPECT_FALSE(array->AddCandidate(nullptr, false));

  const auto close = MakeObject<LE::ParserResultArray>();
  for (const Found& each : std::vector<Found>{{0.8, 0, u"a"},
                                              {0.97, 0, u"b"},
                                              {0.99, 0, u"c"},
                                              {1, 0, u"d"},
                                              {0.97, 0, u"e"},
                                              {0.98, 0, u"f"}}) {
    // Scores up to 0.025 below the best are kept. 0.97 throws out 0.8, and 0.99 leaves 0.97 in.
    // Then 1 throws out 0.97, which is 0.03 below, the second 0.97 is refused, and 0.98 is taken.
    close->AddCandidate(MakeCandidate(each).Get(), true, 0.025);
  }
  EXPECT_THAT(Addresses(*close), ElementsAre(u"c", u"d", u"f"));
  EXPECT_EQ(close->best_score(), 1);
  EXPECT_EQ(close->perfect_count(), 1);
}

TEST(ParserResultArray, DropsWhatItHasAlready) {
  const ComPtr<IGeometry> here = MakePoint(1, 2), there = MakePoint(1, 2.5);
  const std::vector<Found> found = {
      {0.9, 0, u"a", here}, {0.9, 0, u"b", here}, {0.9, 0, u"a", there}, {0.8, 0, u"a", here},
      {0.9, 0, u"a", here}, {0.9, 1, u"a", here}, {0.9, 0, u"c"},        {0.9, 0, u"d"},
      {0.9, 0, u"c"},       {0.8, 0, u"c"},
  };
  const auto places = Collect(found), addresses = Collect(found);
  places->RemoveDuplicates(false);
  // Rows with the same score, rank and place are one here, whatever their addresses, so b goes.
  // Without a shape the address decides: the second c with 0.9 goes, d stays.
  EXPECT_THAT(Addresses(*places), ElementsAre(u"a", u"a", u"a", u"a", u"c", u"d", u"c"));
  addresses->RemoveDuplicates(true);
  // With true the address must agree as well, so b stays and only the exact repeats of a and c go.
  EXPECT_THAT(Addresses(*addresses), ElementsAre(u"a", u"b", u"a", u"a", u"a", u"c", u"d", u"c"));

  // Of a list that is sorted, only the best of each counts, before it is cut.
  const auto first = Collect(found);
  // A lower score or another rank no longer makes a row a different one. The fourth, fifth and
  // sixth rows fall to the first, so c gets the last of the four places.
  first->KeepFirst(4);
  EXPECT_THAT(Addresses(*first), ElementsAre(u"a", u"b", u"a", u"c"));

  // Later ones are compared with all, and nobody is asked for its shape twice.
  const auto same = MakeCandidate({0.9, 0, u"x", here});
  const auto other = MakeCandidate({0.9, 0, u"x", MakePoint(7, 7)});
  places->AddCandidate(same.Get(), false);
  places->AddCandidate(other.Get(), false);
  for (int i = 0; i < 3; ++i) places->RemoveDuplicates(false);
  // The seven from before and the one at (7, 7). The other new one equals the first row in score,
  // rank and place.
  EXPECT_EQ(places->size(), 8);
  EXPECT_EQ(other->shapes_asked, 1);
}

TEST(ParserResultArray, TellsWhichCandidatesLieInAnExtent) {
  const auto near = MakeCandidate({1, 0, u"a", MakePoint(1, 1)});
  const auto far = MakeCandidate({1, 0, u"b", MakePoint(9, 1)});
  const auto nowhere = MakeCandidate({1, 0, u"without a shape"});
  CSearchExtent extent;
  // An extent without a geometry keeps nothing out, not even a candidate without a shape. Once it
  // has a box, a candidate without a shape counts as outside.
  EXPECT_TRUE(LE::LiesIn(extent, *far) && LE::LiesIn(extent, *nowhere));
  const ComPtr<IEnvelope> box = MakeEnvelope(0, 0, 5, 5);
  extent.SetGeometry(box.Get());
  EXPECT_TRUE(LE::LiesIn(extent, *near));
  EXPECT_FALSE(LE::LiesIn(extent, *far) || LE::LiesIn(extent, *nowhere));
}

// A shape that cannot be read is no missing one.
TEST(ParserResultArray, FailsWithTheIndex) {
  const auto broken = MakeCandidate({0.9, 0, u"a"});
  broken->shape_answer = kIndexUnreadable;
  const auto array = Collect({{0.9, 0, u"a"}});
  array->AddCandidate(broken.Get(), false);
  EXPECT_THROW(array->RemoveDuplicates(false), StatusError);
  const ComPtr<IEnvelope> box = MakeEnvelope(0, 0, 5, 5);
  CSearchExtent extent;
  extent.SetGeometry(box.Get());
  EXPECT_THROW(LE::LiesIn(extent, *broken), StatusError);
  // This failure counts as having no shape. The two are then compared by address, and one of them
  // goes.
  broken->shape_answer = E_FAIL;
  array->RemoveDuplicates(false);
  EXPECT_EQ(array->size(), 1);
}

TEST(ParserResultArray, IsAnArray) {
  const auto array = Collect({{0.9, 0, u"a"}, {0.8, 0, u"b"}});
  ComPtr<IUnknown> first, second;
  ASSERT_EQ(array->Element(0, first.Out()), S_OK);
  ASSERT_EQ(array->Element(1, second.Out()), S_OK);
  ASSERT_EQ(array->Replace(0, second.Get()), S_OK);
  // At this moment both places hold b, and the local pointer keeps a alive until it is put back.
  ASSERT_EQ(array->Replace(1, first.Get()), S_OK);
  EXPECT_THAT(Addresses(*array), ElementsAre(u"b", u"a"));
  for (int32_t bad : {-1, 2}) {
    EXPECT_EQ(array->Element(bad, first.Out()), 1413);
    // A bad position also clears the pointer, which held a candidate before the call.
    EXPECT_FALSE(first);
    EXPECT_EQ(array->Replace(bad, second.Get()), 1413);
  }
  // An array is no candidate, so it is refused and the count stays at 2.
  EXPECT_EQ(array->Add(NewArray().Get()), E_NOINTERFACE);
  EXPECT_EQ(CountOf(array.Get()), 2);
  EXPECT_EQ(array->RemoveAll(), S_OK);
  EXPECT_EQ(CountOf(array.Get()), 0);
}

}  // namespace

}  // namespace Vrel
