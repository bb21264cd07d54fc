#include "broker/locator_ranking.h"

#include <algorithm>
#include <functional>
#include <numeric>

#include "platform/com/com_object.h"

namespace Vrel {

namespace {

constexpr int32_t kStrong = 3072, kInExtent = 2048, kWeak = 1024;
constexpr int32_t kClose = 5;  // behind the best one

struct Record {
  int32_t score = 0;
  bool is_near = false;
};

}  // namespace

HRESULT RankLocatorsByRatings(int32_t limit, const LocatorRatingList& ratings,
                              const std::vector<uint32_t>& in_extent,
                              const std::vector<uint32_t>& near_location,
                              LocatorRatingList* ranks) {
  if (!ranks) return E_POINTER;
  return Guard([&] {
    ranks->clear();
    const size_t count = ratings.size();
    if (count == 0) return S_OK;
    const bool has_extent = in_extent.size() >= count;
    const bool has_location = near_location.size() >= count;

    std::vector<Record> records(count);
    for (size_t i = 0; i < count; ++i) {
      const bool is_elsewhere = has_extent && !in_extent[i];
      records[i] = {is_elsewhere ? 0 : ratings[i].rating, has_location && near_location[i] != 0};
    }
    const size_t leader = std::ranges::max_element(records, {}, &Record::score) - records.begin();
    const int32_t best = records[leader].score;
    const bool is_far_ahead = std::ranges::count_if(records, [&](const Record& each) {
                                return each.score > best / 3;
                              }) == 1;

    std::vector<size_t> order(count);
    std::iota(order.begin(), order.end(), size_t{0});
    std::ranges::stable_sort(order, std::greater(), [&](size_t at) {
      return std::pair(records[at].is_near, records[at].score);
    });
    int32_t strong = kStrong, weak = kWeak;
    const int32_t threshold = std::max(best - kClose, 1);
    for (const size_t at : order) {
      int32_t& score = records[at].score;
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
      if (in_extent[i]) records[i].score = std::max(records[i].score, kInExtent);
    }
    if (has_location) {
      for (Record& record : records) {
        if (record.is_near) {
          record.score = record.score > 0 ? strong : weak;
        } else if (record.score > 0) {
          record.score = weak;
        }
      }
      if (!near_location[leader] && is_far_ahead) records[leader].score = strong;
    }
    for (size_t i = 0; i < count; ++i) {
      const bool is_elsewhere = has_extent && !in_extent[i];
      if (!is_elsewhere) ranks->push_back({ratings[i].name, records[i].score});
    }
    // Shared memory has room for the first few hundred.
    std::ranges::stable_partition(*ranks,
                                  [](const LocatorRating& each) { return each.rating > 0; });
    return S_OK;
  });
}

}  // namespace Vrel
