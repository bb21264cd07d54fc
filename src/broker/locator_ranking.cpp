/*
 * Turns raw ratings into ranks whose bands can be told apart by number alone. Locators outside the
 * extent first lose their rating; the others are taken from best to worst and get falling numbers
 * from the strong or the weak band. Then those in the extent are lifted, those outside are
 * dropped, and ranks above zero move to the front. With an extent, no rank below 2048 is left.
 */
#include "broker/locator_ranking.h"

#include <algorithm>
#include <functional>
#include <numeric>

#include "platform/com/com_object.h"

namespace Vrel {

namespace {

constexpr int32_t kStrong = 3072, kInExtent = 2048, kWeak = 1024;
constexpr int32_t kClose = 5;  // behind the best one

}  // namespace

HRESULT RankLocatorsByRatings(int32_t limit, const LocatorRatingList& ratings,
                              const std::vector<uint32_t>& in_extent, LocatorRatingList* ranks) {
  if (!ranks) return E_POINTER;
  return Guard([&] {
    ranks->clear();
    const size_t count = ratings.size();
    if (count == 0) return S_OK;
    const bool has_extent = in_extent.size() >= count;

    std::vector<int32_t> scores(count);
    for (size_t i = 0; i < count; ++i) {
      scores[i] = has_extent && !in_extent[i] ? 0 : ratings[i].rating;
    }
    std::vector<size_t> order(count);
    std::iota(order.begin(), order.end(), size_t{0});
    std::ranges::stable_sort(order, std::greater(), [&](size_t at) { return scores[at]; });
    int32_t strong = kStrong, weak = kWeak;
    // With ratings 40, 38, 20 and 10 and a limit of 1, the threshold is 35: 40 and 38 become 3072
    // and 3071, 20 becomes 1024, and 10 becomes 0 because the limit is used up.
    const int32_t threshold = std::max(scores[order[0]] - kClose, 1);
    for (const size_t at : order) {
      int32_t& score = scores[at];
      if (score <= 0) continue;
      if (score >= threshold) {
        score = strong;
        strong =
            std::max(strong - 1, kInExtent + 1);  // behind a thousand others it is all the same
      } else {
        score = kWeak - weak < limit ? weak-- : 0;
      }
    }
    for (size_t i = 0; i < count && has_extent; ++i) {
      if (in_extent[i]) scores[i] = std::max(scores[i], kInExtent);
    }
    for (size_t i = 0; i < count; ++i) {
      const bool is_elsewhere = has_extent && !in_extent[i];
      if (!is_elsewhere) ranks->push_back({ratings[i].name, scores[i]});
    }
    // Shared memory has room for the first few hundred.
    std::ranges::stable_partition(*ranks,
                                  [](const LocatorRating& each) { return each.rating > 0; });
    return S_OK;
  });
}

}  // namespace Vrel
