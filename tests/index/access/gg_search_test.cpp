/*
 * Checks the search over keys and places against a plain loop over the source records. The fixture
 * builds one town of 12000 records for all tests, while each test opens the index and gets a
 * search of its own. A search takes conditions, each a set of scored keys for a field, then
 * Prepare chooses the index to use and each FindNext goes on to the next batch of records. Two
 * tests at the side build small towns, one with two indexes over the same fields and one with a
 * damaged file.
 */
#include "index/search/gg_search.h"

#include <gmock/gmock.h>

#include <cmath>
#include <set>

#include "index/structures/spatial/spatial_index_desc.h"
#include "index/town_index.h"
#include "module/core/basic_enumerator.h"
#include "module/diag/search_clock.h"
#include "storage/index-files/comp_storage_writer.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Ids = std::vector<uint32_t>;

// The numbers are the positions of the fields in the records of MakeAddress and in the list given
// to TownIndex, so all three must keep the same order.
enum Field : uint32_t { kStreet, kCity, kZip, kShape, kNote };

// Streets and cities repeat without a common rhythm; one city has most records.
MadeRecord MakeAddress(uint32_t record) {
  // The product wraps around at 32 bits, which is well defined for unsigned numbers. The lowest 8
  // bits of it are dropped.
  const uint32_t mixed = record * 2654435761u >> 8;
  // Only records divisible by 8 get one of the cities 1 to 9. The other 10500 of 12000 are in City
  // 0, which the tests use as the large set.
  const uint32_t city = record % 8 == 0 ? 1 + mixed % 9 : 0;
  return {{Format("Street %u", mixed % 23), Format("City %u", city), Format("%u", 1000 + mixed % 5),
           u"", Format("note %u", record)},
          PointShape(record % 100, city)};
}

// Must be large enough for City 0 to have more than 10001 records, or the tests of large sets
// fail.
constexpr uint32_t kRecordCount = 12000;

// The town is shared by the tests and must not be changed by them. The index and the search are
// made anew for each test.
class Search : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    std::vector<MadeRecord> records;
    for (uint32_t i = 0; i < kRecordCount; ++i) records.push_back(MakeAddress(i));
    town_ = new TownIndex({u"Street", u"City", u"Zip", u"Shape", u"Note"}, std::move(records));
    // There is an index over city and street and one over all three fields, but none over just zip
    // and city. Some tests depend on this gap.
    town_->Build({u"Street", u"City", u"Zip"},
                 {{u"City", u"Street"}, {u"Zip", u"City", u"Street"}});
    auto near = MakeObject<LE::BasicEnumerator<IUnknownEnum>>();
    for (uint32_t field : {kStreet, kCity}) {
      near->Add(MakeObject<LE::SpatialIndexDesc>(field, u"", 360, 180));
    }
    BuildSpatialIndex(*town_->builder, near);
  }
  static void TearDownTestSuite() { delete std::exchange(town_, nullptr); }

  // Without a clock the search has no limit of time. The index must exist first, which the order
  // of the members below provides.
  Search() : search_(index_->CreateSearch(nullptr)) {}

  // Keys of a field with their scores.
  std::vector<CGGSDHit> Keys(uint32_t field, const std::vector<std::pair<String, double>>& words) {
    CHndl<CGGDictionaryI> dictionary;
    EXPECT_TRUE(index_->GetDictionaryByField(field, &dictionary));
    std::vector<CGGSDHit> keys;
    for (const auto& [word, score] : words) {
      const char16_t* other;
      // Goes through the whole dictionary for each word. A word that it does not have gives no
      // key, and the keys keep the order of the words given.
      for (uint32_t id = 0; dictionary->GetWord(id, &other); ++id) {
        if (word == other) keys.push_back({.id = id, .score = score});
      }
    }
    return keys;
  }
  bool Add(uint32_t field, const std::vector<std::pair<String, double>>& words) {
    return search_->AddCondition(Keys(field, words), field);
  }

  Ids GetBatch() {
    const CHndl<CGGSearchResultI> result = search_->GetResult();
    // Starts from the beginning and without an extent, so that a batch can be read more than once.
    result->Reset(nullptr);
    Ids ids;
    for (uint32_t id; result->Next(&id);) ids.push_back(id);
    return ids;
  }
  std::vector<Ids> FindAll() {
    std::vector<Ids> batches;
    while (search_->FindNext()) batches.push_back(GetBatch());
    return batches;
  }
  // By a plain loop.
  static Ids Having(const std::vector<std::pair<uint32_t, String>>& values) {
    // The ids ascend, so batches of several keys must be sorted before they are compared with
    // this.
    Ids ids;
    for (uint32_t i = 0; i < kRecordCount; ++i) {
      const StringArray& record = town_->records[i].values;
      if (std::ranges::all_of(values, [&](const auto& v) { return record[v.first] == v.second; })) {
        ids.push_back(i);
      }
    }
    return ids;
  }

  static TownIndex* town_;
  CHndl<CGGDataManager> index_ = town_->Open();
  CHndl<CGGSearch> search_;
};
TownIndex* Search::town_ = nullptr;

TEST_F(Search, GivesTheRecordsOfOneKeyAfterTheOther) {
  EXPECT_FALSE(search_->FindNext());
  ASSERT_TRUE(Add(kCity, {{u"City 1", 0.9}, {u"City 2", 0.8}, {u"City 3", 0.7}}));
  ASSERT_TRUE(search_->Prepare());
  const Ids one = Having({{kCity, u"City 1"}}), two = Having({{kCity, u"City 2"}}),
            three = Having({{kCity, u"City 3"}});
  EXPECT_THAT(FindAll(), ElementsAre(one, two, three));
  EXPECT_FALSE(search_->FindNext());

  const double weight = 1;
  // Prepare below starts over with the conditions that are still there. City 3 has 0.7 and stays
  // below the threshold of 0.75.
  search_->SetWeights(&weight, 1);
  search_->SetThreshold(0.75);
  ASSERT_TRUE(search_->Prepare());
  EXPECT_THAT(FindAll(), ElementsAre(one, two));
}

TEST_F(Search, FindsWhatMeetsAllConditions) {
  const String street = u"Street 3", city = u"City 0", zip = u"1002";
  ASSERT_TRUE(Add(kStreet, {{street, 1}}) && Add(kCity, {{city, 1}}) && search_->Prepare());
  EXPECT_THAT(FindAll(), ElementsAre(Having({{kStreet, street}, {kCity, city}})));

  // Comes on top of the two conditions from above, so now the index over all three fields is
  // needed.
  ASSERT_TRUE(Add(kZip, {{zip, 1}}) && search_->Prepare());
  const Ids all = Having({{kStreet, street}, {kCity, city}, {kZip, zip}});
  EXPECT_THAT(FindAll(), ElementsAre(all));

  // Only the largest index has these two: a batch for each street.
  search_->Reset();
  ASSERT_TRUE(Add(kCity, {{u"City 4", 1}}) && Add(kZip, {{zip, 1}}));
  ASSERT_TRUE(search_->Prepare() && search_->FindNext());
  Ids found = GetBatch();
  const std::vector<Ids> others = FindAll();
  for (const Ids& batch : others) found.insert(found.end(), batch.begin(), batch.end());
  // Shows that there really was more than one batch.
  EXPECT_FALSE(others.empty());
  std::ranges::sort(found);
  EXPECT_EQ(found, Having({{kCity, u"City 4"}, {kZip, zip}}));
}

TEST_F(Search, TriesTheBestKeysFirst) {
  ASSERT_TRUE(Add(kCity, {{u"City 1", 1}, {u"City 2", 0.5}}));
  ASSERT_TRUE(Add(kStreet, {{u"Street 1", 1}, {u"Street 2", 0.5}}));
  ASSERT_TRUE(search_->Prepare());
  const auto having = [](const String& city, const String& street) {
    return Having({{kCity, city}, {kStreet, street}});
  };
  // The sums of the scores are 2, 1.5, 1.5 and 1. Of the two that are equal, the one with the
  // better street comes first.
  std::vector<Ids> expected = {having(u"City 1", u"Street 1"), having(u"City 2", u"Street 1"),
                               having(u"City 1", u"Street 2"), having(u"City 2", u"Street 2")};
  // A pair without records gives no batch: the search passes it over by itself.
  std::erase(expected, Ids());
  EXPECT_EQ(FindAll(), expected);

  ASSERT_TRUE(search_->Prepare());
  // Set after Prepare and still in force. The third weight has no condition and must not count.
  // The pairs then have 0.5 + 0.5 = 1, twice 0.75, and 0.5, so only the first reaches 0.9.
  const double weights[] = {0.5, 0.5, 9};
  search_->SetWeights(weights, 3);
  search_->SetThreshold(0.9);
  EXPECT_EQ(FindAll(), std::vector<Ids>(expected.begin(), expected.begin() + 1));
}

TEST_F(Search, NarrowsConditions) {
  ASSERT_TRUE(Add(kCity, {{u"City 1", 0.5}, {u"City 2", 0.7}, {u"City 3", 0.6}}));
  // None of the keys is left when City 4 meets the three from before. The call fails and the
  // earlier condition stays, as the next line shows.
  EXPECT_FALSE(Add(kCity, {{u"City 4", 1}}));
  ASSERT_TRUE(Add(kCity, {{u"City 3", 1}, {u"City 4", 1}, {u"City 2", 1}}));
  // City 2 comes before City 3 because of 0.7 and 0.6 in the first condition: the second one gives
  // both the same score.
  const std::vector<Ids> narrowed = {Having({{kCity, u"City 2"}}), Having({{kCity, u"City 3"}})};
  ASSERT_TRUE(search_->Prepare());
  EXPECT_EQ(FindAll(), narrowed);
}

TEST_F(Search, NeedsAnIndexOverTheFields) {
  ASSERT_TRUE(Add(kZip, {{u"1001", 1}}) && search_->AddCondition(Keys(kZip, {}), kNote));
  // The note has no index: the records meet the other condition only.
  ASSERT_TRUE(search_->Prepare());
  EXPECT_THAT(FindAll(), ElementsAre(Having({{kZip, u"1001"}})));
  // But once several fields have one, it must be for all of them.
  ASSERT_TRUE(Add(kCity, {{u"City 1", 1}}));
  EXPECT_FALSE(search_->Prepare());
  EXPECT_FALSE(search_->FindNext());
  search_->Reset();
  ASSERT_TRUE(search_->AddCondition(Keys(kZip, {}), kNote));
  EXPECT_FALSE(search_->Prepare());
}

TEST_F(Search, DoesNotCopyALargeSet) {
  ASSERT_TRUE(Add(kCity, {{u"City 0", 1}}) && search_->Prepare() && search_->FindNext());
  const CHndl<CGGSearchResultI> result = search_->GetResult();
  const Ids expected = Having({{kCity, u"City 0"}});
  // Otherwise the set would be too small for what is tested here.
  ASSERT_GT(expected.size(), 10001);
  // The count stops at 10001, though reading gives all 10500 records.
  EXPECT_EQ(result->GetCount(), 10001);
  EXPECT_EQ(GetBatch(), expected);
  EXPECT_EQ(GetBatch(), expected);
  EXPECT_FALSE(search_->FindNext());
  EXPECT_THAT(GetBatch(), IsEmpty());
}

// ---- Time --------------------------------------------------------------------------------------

TEST_F(Search, StopsWhenTheTimeIsUp) {
  SearchClock clock;
  clock.SetLimit(-1);  // over when the clock is read, after a hundred steps
  search_ = index_->CreateSearch(&clock);
  // Uses up 97 steps. The three calls of FindNext below are the steps 98 to 100, and the clock is
  // read at the last of them.
  ASSERT_FALSE(clock.IsExpiredAfter(97));
  ASSERT_TRUE(Add(kCity, {{u"City 1", 1}, {u"City 2", 0}, {u"City 3", 0}, {u"City 4", 1}}));
  ASSERT_TRUE(search_->Prepare() && search_->FindNext() && search_->FindNext());
  EXPECT_FALSE(clock.has_expired());
  EXPECT_TRUE(search_->FindNext());  // what was found counts
  EXPECT_TRUE(clock.has_expired());

  // Keys that are passed over take time, too.
  clock.Restart();
  ASSERT_FALSE(clock.IsExpiredAfter(98));
  const double weight = 1;
  search_->SetWeights(&weight, 1);
  // No key can reach this, so FindNext passes over one after the other. After 98 steps the second
  // key is enough for the clock to be read.
  search_->SetThreshold(2);
  ASSERT_TRUE(search_->Prepare());
  EXPECT_FALSE(search_->FindNext());
  EXPECT_TRUE(clock.has_expired());
}

// Two indexes over the same fields number their compound keys differently.
TEST(SearchOverTwins, TakesTheKeysOfTheIndexThatItChose) {
  std::vector<MadeRecord> records;
  for (uint32_t i = 0; i < 60; ++i) {
    records.push_back({{Format("%u", i % 5), Format("%u", i % 3), u""}, PointShape(i, 0)});
  }
  TownIndex town({u"Street", u"City", u"Shape"}, records);
  town.Build({u"Street", u"City"}, {{u"Street", u"City"}, {u"City", u"Street"}});
  // Now the relationships come in another order than the dictionaries.
  std::swap(town.storage->files["0_1.rel"], town.storage->files["1_0.rel"]);
  const CHndl<CGGDataManager> index = town.Open();
  // As 5 and 3 have no common divisor, each i below 15 is another pair of street and city. For i =
  // 6 these are the keys 1 and 0, and the records 6, 21, 36 and 51 have them. A compound key from
  // the wrong dictionary would lead to the records of another pair.
  for (uint32_t i = 0; i < 15; ++i) {
    const CHndl<CGGSearch> search = index->CreateSearch(nullptr);
    for (const uint32_t field : {0, 1}) {
      const CGGSDHit key = {.id = i % (field == 0 ? 5 : 3)};
      ASSERT_TRUE(search->AddCondition({&key, 1}, field));
    }
    ASSERT_TRUE(search->Prepare() && search->FindNext());
    const CHndl<CGGSearchResultI> result = search->GetResult();
    Ids found;
    for (uint32_t id; result->Next(&id);) found.push_back(id);
    EXPECT_THAT(found, ElementsAre(i, i + 15, i + 30, i + 45));
  }
}

// ---- Shapes ------------------------------------------------------------------------------------

TEST_F(Search, FindsWhatLiesNearAPoint) {
  const double point[] = {7.2, 3.1};
  const CHndl<CGGSearchResultI> result = search_->FindNear(point, 0.5);
  Ids found, expected;
  for (uint32_t id; result->Next(&id);) found.push_back(id);
  for (uint32_t i = 0; i < kRecordCount; ++i) {
    const SShapePoint& at = town_->records[i].shape.points[0];
    if (at.x == 7 && at.y == 3) expected.push_back(i);
  }
  EXPECT_EQ(found, expected);
}

// The list of records for the shapes is replaced by one that claims more than the two records of
// the town. Opening still works, and the search must throw when it comes to read that list.
TEST(SearchOverDamage, TakesNoMoreRecordsThanThereAre) {
  TownIndex town({u"Street", u"Shape"},
                 {{{u"A", u""}, PointShape(1, 1)}, {{u"B", u""}, PointShape(2, 2)}});
  town.Build({u"Street"}, {});
  ASSERT_TRUE(town.storage->files.contains("1.rel"));
  CCompFileStream stream(CZStream::kWriting);
  stream.Open(u"1.rel", CCompFileStream::kComponentWords, town.files.Get());
  for (const uint32_t word : {0x00010000, 1, 1}) stream.WriteUInt32(word);
  // The first shape claims a run of 1000 records.
  StoreValues<uint32_t>(Ids{2, 3, 7, 3, 0xFFFFFFFF, 0, 1000, 1, 1}, stream, 512);
  stream.Close();
  const CHndl<CGGDataManager> index = town.Open();
  const CHndl<CGGSearch> search = index->CreateSearch(nullptr);
  const double point[] = {1, 1};
  EXPECT_THROW(search->FindNear(point, 3), CArchiveException);
}

// With a location the records come roughly from near to far. The keys of both cities are put
// together into one batch, in spite of their different scores.
TEST_F(Search, BeginsAtALocation) {
  const auto distance = [](uint32_t id) {
    // Only x counts here. The nearest records are at 40 and 41, both 0.5 away.
    return std::abs(town_->records[id].shape.points[0].x - 40.5);
  };
  search_->SetLocation(40.5, 0);
  ASSERT_TRUE(Add(kStreet, {{u"Street 3", 1}}) && Add(kCity, {{u"City 0", 1}, {u"City 4", 0}}));
  search_->Prepare();
  const std::vector<Ids> batches = FindAll();
  ASSERT_EQ(batches.size(), 1);
  Ids found = batches[0], expected = Having({{kStreet, u"Street 3"}, {kCity, u"City 0"}});
  // The order need not be exact: the first record may lie anywhere from 39 to 42, and the last
  // must be at 0 or beyond 80.
  EXPECT_LE(distance(found.front()), 1.5);
  EXPECT_GE(distance(found.back()), 40);
  std::ranges::copy(Having({{kStreet, u"Street 3"}, {kCity, u"City 4"}}),
                    std::back_inserter(expected));
  std::ranges::sort(found);
  std::ranges::sort(expected);
  EXPECT_EQ(found, expected);

  // A large set is read where it lies, and only near the extent that is asked for.
  search_->Reset();
  search_->SetLocation(40.5, 0);
  ASSERT_TRUE(Add(kCity, {{u"City 0", 1}}) && search_->FindNext());
  const CHndl<CGGSearchResultI> result = search_->GetResult();
  ASSERT_TRUE(result->IsSpatial());
  EXPECT_EQ(result->GetCount(), 10001);
  EXPECT_EQ(GetBatch().size(), Having({{kCity, u"City 0"}}).size());
  // City 0 lies at y = 0, and of its records those at x = 39 to 42 are inside. There are 120 each
  // at 39, 41 and 42, and 60 at 40, where half belong to other cities: 420, so 360 is a careful
  // lower bound. Records up to 3.5 away may come too, although the extent ends 2 away.
  const XYExtent near = {38.5, -1, 42.5, 1};
  result->Reset(&near);
  uint32_t count = 0;
  for (uint32_t id; result->Next(&id); ++count) ASSERT_LE(distance(id), 3.5);
  EXPECT_GE(count, 4 * 90);
}

// ---- The searches of an index ------------------------------------------------------------------

TEST_F(Search, IsUsedAgainByOthers) {
  // Kept only to compare addresses, not to hold the search.
  CGGSearch* const first = search_.Get();
  CHndl<CGGSearch> second = index_->CreateSearch(nullptr);
  EXPECT_NE(second.Get(), first);
  ASSERT_TRUE(Add(kCity, {{u"City 1", 1}}) && search_->Prepare() && search_->FindNext());
  const Ids found = GetBatch();
  const CHndl<CGGSearchResultI> result = search_->GetResult();

  CGGSearch* const other = second.Get();
  // The order matters: searches that were released are handed out again in the order in which they
  // came back.
  search_.Reset();
  second.Reset();
  search_ = index_->CreateSearch(nullptr);
  second = index_->CreateSearch(nullptr);
  EXPECT_EQ(search_.Get(), first);
  EXPECT_EQ(second.Get(), other);
  // The conditions of the former user are gone, so there is nothing to prepare. The result that
  // was taken before keeps its records all the same.
  EXPECT_FALSE(search_->Prepare());
  EXPECT_EQ(result->GetCount(), found.size());
}

}  // namespace

}  // namespace Vrel
