/*
 * Checks how KnownStreetEnds finds the ends of a list of streets and when it keeps them. A batch
 * of made streets counts how often it is read, while the test asks for the same list with
 * different boxes in mind and then for a changed list.
 */
#include "engine/plugins/street_ends.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

#include "interfaces/index/search/record_batch.h"
#include "platform/com/com_object.h"

namespace Vrel {

namespace {

// Street i leads from (-i, 0) to (i, 0).
class Streets final : public ComObject<IRecordBatch> {
 public:
  HRESULT SummarizeShapes(std::span<const uint32_t> ids, std::vector<ShapeSummary>* out,
                          const BoxFilter& wants) override {
    ++reads;
    out->clear();
    // The ids are unsigned, so they are taken as doubles to make -x negative. An unwanted street
    // still gets its entry, with 0 points, so that positions match the ids.
    for (const double x : ids) {
      const XYExtent box{-x, 0, x, 0};
      out->push_back({!wants || wants(box) ? 2u : 0u, false, {-x, 0}, {x, 0}, box});
    }
    return S_OK;
  }
  HRESULT NextIds(uint32_t, std::vector<uint32_t>*) override { return E_NOTIMPL; }
  HRESULT GetRecord(uint32_t, IDatabaseRecord**) override { return E_NOTIMPL; }
  HRESULT GetNumbers(std::span<const uint32_t>, uint32_t, int32_t*) override { return E_NOTIMPL; }
  HRESULT GetKeys(std::span<const uint32_t>, uint32_t, uint32_t*) override { return E_NOTIMPL; }
  int reads = 0;
};

TEST(StreetEndsTest, LongListsAreReadTwice) {
  const auto streets = MakeObject<Streets>();
  std::vector<uint32_t> ids(1000);
  std::iota(ids.begin(), ids.end(), 1);
  KnownStreetEnds known;
  const auto count = [&](double longest) {
    const auto wants = [=](const XYExtent& box) { return box.x_max <= longest; };
    const StreetEnds ends = known.Find(ids, streets.Get(), wants);
    EXPECT_TRUE(std::ranges::is_sorted(*ends, {}, &StreetEnd::GetPlace));
    // An end names its street by the position in the list, not by id: position 0 is street 1, with
    // ends at -1 and 1.
    for (const StreetEnd& end : *ends) EXPECT_EQ(std::abs(end.x), ids[end.street]);
    return ends->size();
  };
  // The first search reads only what fits: streets 1 to 10 with two ends each. The second reads
  // all 1000, and the third is answered from those, hence two reads.
  EXPECT_EQ(count(10), 20) << "perhaps nobody asks again";
  EXPECT_EQ(count(10), 2000) << "for all who ask from now on, wherever they look";
  EXPECT_EQ(count(500), 2000);
  EXPECT_EQ(streets->reads, 2);
  ids.pop_back();
  EXPECT_EQ(count(10), 20) << "other streets";
}

}  // namespace

}  // namespace Vrel
