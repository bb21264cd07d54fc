#include "index/writers/broker_index.h"

#include <gmock/gmock.h>

#include "index/build_output.h"
#include "index/search/gg_data_manager.h"
#include "index/writers/gg_idx_builder.h"
#include "made_records.h"
#include "storage/container_fixture.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::Pair;

constexpr uint32_t kStreet = 0, kCity = 1, kShape = 2;

class BrokerIndex : public testing::Test {
 protected:
  void SetUp() override {
    std::vector<MadeRecord> records;
    for (const StringArray& values : std::vector<StringArray>{{u"Main", u"Ulm"},
                                                              {u"Saint", u"Ulm"},
                                                              {u"St", u"Bern"},
                                                              {u"main", u"Ulm"},
                                                              {u"St-Mary", u"Bern"},
                                                              {u"Main", u""}}) {
      const double i = static_cast<double>(records.size());
      records.push_back({values, PointShape(10 + i, 20 + i)});
    }
    const auto source = MakeEngineObject<MadeRecords>(
        ToWide(build_.folder.Native()), StringArray{u"Street", u"City", u"Shape"}, records);
    source->extent = {{10, 20, 30, 40}, 0, 0, 0, 0};
    builder_ = MakeEngineObject<CGGIdxBuilder>();
    ASSERT_TRUE(builder_->Init(source, build_.files, build_.scratch));
    ASSERT_TRUE(builder_->StoreDataFieldsInfo() && builder_->StoreShapes());
    ASSERT_TRUE(builder_->BuildL1Dictionaries(u"Street") && builder_->BuildL1Dictionaries(u"City"));
    ASSERT_TRUE(builder_->BuildReverseRelationship({u"City", u"Street"}));
    ASSERT_TRUE(index_->LoadIndexDirectory(build_.files));
  }

  BuildOutput build_;
  CHndl<CGGIdxBuilder> builder_;  // without it the index ends
  const CHndl<CGGDataManager> index_ = MakeEngineObject<CGGDataManager>();
  const String folder_ = build_.folder / u"broker";
};

TEST_F(BrokerIndex, HoldsTheWordsOfAllFields) {
  ASSERT_TRUE(StoreBrokerIndex(*index_, {kStreet, kCity}, u" -", folder_));
  BuildOutput none;
  const auto broker = MakeEngineObject<CGGDataManager>();
  ASSERT_TRUE(broker->LoadIndexDirectory(none.files, folder_));
  CHndl<CGGDictionaryI> words;
  ASSERT_TRUE(broker->GetDictionaryByField(0, &words));
  std::vector<std::pair<String, uint32_t>> found;
  for (uint32_t id = 0; id < words->GetWordCount(); ++id) {
    words->CopyWord(id, &found.emplace_back().first);
    found.back().second = words->GetWordFrequency(id);
  }
  EXPECT_THAT(found, ElementsAre(Pair(u"", 1), Pair(u"BERN", 2), Pair(u"MAIN", 3), Pair(u"MARY", 1),
                                 Pair(u"SAINT", 1), Pair(u"ST", 2), Pair(u"ULM", 3)));
  EXPECT_EQ(words->GetCharFrequency(u'M'), 3 + 1 + 3);
  EXPECT_EQ(words->GetCharFrequency(u'm'), 0);
  EXPECT_EQ(broker->GetRecordCount(), 6);

  // Both ends of x come first.
  ShapeExtent extent, stored;
  ASSERT_TRUE(index_->GetExtent(&extent) && broker->GetExtent(&stored));
  EXPECT_EQ(stored.x_max, extent.x_max);
  EXPECT_EQ(stored.y_min, extent.y_min);
  EXPECT_EQ(FileBytes(JoinPath(folder_, u"2.bounds")),
            NumberBytes(0x00010000, kShape, extent.x_min, extent.x_max, extent.y_min, extent.y_max,
                        extent.z_min, extent.z_max, extent.m_min, extent.m_max));
  EXPECT_EQ(FileBytes(JoinPath(folder_, u"_.cntrs")), NumberBytes(0x00010000, 1, -1, 6));
}

TEST_F(BrokerIndex, FailsWhereSomethingIsMissing) {
  EXPECT_FALSE(StoreBrokerIndex(*index_, {kStreet}, u" ", build_.folder / u"a/b"));
  EXPECT_FALSE(StoreBrokerIndex(*index_, {kStreet, 7}, u" ", folder_));
  EXPECT_FALSE(StoreBrokerIndex(*MakeEngineObject<CGGDataManager>(), {}, u" ", folder_));
  // What an earlier build left there is no success.
  ASSERT_TRUE(CreateFolder(JoinPath(folder_, u"_.cntrs")));
  EXPECT_FALSE(StoreBrokerIndex(*index_, {kStreet}, u" ", folder_));
}

}  // namespace

}  // namespace Vrel
