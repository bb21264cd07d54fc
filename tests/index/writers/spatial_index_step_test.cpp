/*
 * Builds a small index of trees, runs BuildSpatialIndex on it as the last step and asks the opened
 * index for the nearest records. The tests go the same way: BuildUpToValues, then the spatial
 * step, then a reset of the builder, and only then Open. The step also ends the index, so it is
 * run even with nothing to describe, and an index where it failed or was cancelled does not open.
 */
#include <gmock/gmock.h>

#include "index/build_output.h"
#include "index/search/gg_data_manager.h"
#include "index/structures/spatial/spatial_index_desc.h"
#include "index/writers/build_steps.h"
#include "index/writers/gg_idx_builder.h"
#include "made_records.h"
#include "module/core/basic_enumerator.h"
#include "storage/test_tracker.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

ComPtr<IUnknownEnum> MakeList(const std::vector<ComPtr<IUnknown>>& items) {
  auto list = MakeObject<LE::BasicEnumerator<IUnknownEnum>>();
  for (const auto& item : items) list->Add(item);
  return list;
}
ComPtr<IUnknown> MakeDescription(int32_t field, int64_t columns, int64_t rows) {
  return MakeObject<LE::SpatialIndexDesc>(field, u"", columns, rows);
}

// Trees along a road to the east, each one degree farther; every third is an oak. The last ones
// have no place.
struct Trees : BuildOutput {
  void BuildUpToValues(const BuildTracker& tracker = {}) {
    std::vector<MadeRecord> records;
    // Record 0 lies at 0, records 1 to 24 at their number plus 0.3, and 25 to 29 have no shape.
    // Oaks are the multiples of three and old trees the odd numbers.
    for (int i = 0; i < 30; ++i) {
      records.push_back({{i % 3 ? u"Elm" : u"Oak", i % 2 ? u"old" : u"young"}});
      if (i < 25) records.back().shape = PointShape(i > 0 ? i + 0.3 : 0, 50);
    }
    const auto source = MakeEngineObject<MadeRecords>(
        ToWide(folder.Native()), StringArray{u"Tree", u"Age", u"Shape"}, records);
    builder->Init(source, files, scratch, {}, tracker);
    StoreDataFieldsInfo(*builder);
    StoreShapes(*builder);
    BuildL1Dictionaries(*builder, u"Tree");
    BuildL1Dictionaries(*builder, u"Age");
    BuildReverseRelationship(*builder, {u"Tree", u"Age", u"Shape"});
  }
  bool Open() {
    index = MakeEngineObject<CGGDataManager>();
    return Try([&] { index->LoadIndexDirectory(files); });
  }
  std::vector<uint32_t> Nearest(size_t count, const CHndl<CGGSearchResultI>& ids) {
    std::vector<uint32_t> found;
    // The count is tested first, so no id is drawn beyond those wanted. Fewer come back when the
    // search runs out.
    for (uint32_t id; found.size() < count && ids->Next(&id);) found.push_back(id);
    return found;
  }

  CHndl<CGGIdxBuilder> builder = MakeEngineObject<CGGIdxBuilder>();
  CHndl<CGGDataManager> index;
};

TEST(SpatialIndexStep, LetsSearchesFindTheNearestRecords) {
  Trees trees;
  trees.BuildUpToValues();
  BuildSpatialIndex(*trees.builder,
                    MakeList({MakeDescription(0, 360, 180), MakeDescription(1, 720, 180)}));
  trees.builder.Reset();
  ASSERT_TRUE(trees.Open());
  // Keys follow the order of the words: Elm is 0 and Oak 1, old is 0 and young 1.
  const SearchCondition oaks = {.field = 0, .candidates = {{.id = 1}}};
  const SearchCondition old = {.field = 1, .candidates = {{.id = 0}}};
  // From 10.4 the oaks 9, 12 and 6 are 1.1, 1.9 and 4.1 away, and 15 would follow with 4.9.
  EXPECT_THAT(trees.Nearest(3, trees.index->ProximitySearch({oaks}, 10.4, 50)),
              ElementsAre(9, 12, 6));
  // Nine are asked for, but only four old oaks have a place: 27 is one too, but has no shape.
  EXPECT_THAT(trees.Nearest(9, trees.index->ProximitySearch({oaks, old}, 10.4, 50)),
              ElementsAre(9, 15, 3, 21));
  EXPECT_FALSE(trees.index->HasProximityIndex(2));

  // An extract gets cells of the same size.
  const ComPtr<IUnknownEnum> descriptions = trees.index->GetSpatialIndexDescriptions();
  ComPtr<IUnknown> item;
  ASSERT_EQ(descriptions->Next(item.Out()), S_OK);
  int32_t field;
  const char16_t* name;
  int64_t columns, rows;
  item.As<ISpatialIndexDesc>()->GetDescription(&field, &name, &columns, &rows);
  EXPECT_THAT(std::tuple(field, String(name), columns, rows),
              testing::FieldsAre(0, u"Tree", 360, 180));

  trees.storage->files["spandex_rec_1.bin"].resize(3);
  EXPECT_FALSE(trees.Open());
}

TEST(SpatialIndexStep, EndsTheIndex) {
  // No list at all and a list without items both count as nothing to describe.
  for (const auto& descriptions : {ComPtr<IUnknownEnum>(), MakeList({})}) {
    Trees trees;
    trees.BuildUpToValues();
    BuildSpatialIndex(*trees.builder, descriptions);
    trees.builder.Reset();
    EXPECT_TRUE(trees.Open());
    EXPECT_FALSE(trees.index->HasProximityIndex(0));
  }
  // Not when it fails or is cancelled.
  for (const auto& [item, is_cancelled] : {std::pair{MakeDescription(0, 0, 180), false},
                                           {MakeDescription(7, 360, 180), false},
                                           {ComPtr<IUnknown>(MakeList({})), false},
                                           {MakeDescription(0, 360, 180), true}}) {
    const auto tracker = MakeObject<Tracker>();
    Trees trees;
    trees.BuildUpToValues(tracker.Get());
    // The tracker has already counted the questions of the earlier steps, so the cancel falls into
    // the spatial step.
    if (is_cancelled) tracker->cancel_at = tracker->questions + 1;
    EXPECT_FALSE(Try([&] { BuildSpatialIndex(*trees.builder, MakeList({item})); }));
    trees.builder.Reset();
    EXPECT_FALSE(trees.Open());
  }
}

}  // namespace

}  // namespace Vrel
