#include "broker/locator_ranking.h"

#include <algorithm>
#include <functional>
#include <numeric>

#include "platform/com/com_object.h"

namespace Vrel {

namespace {

constexpr int32_t kCertain = 4096, kStrong = 3072, kInExtent = 2048, kWeak = 1024;
constexpr int32_t kCertainLead = 6;
constexpr int32_t kClose = 5;  // behind the best phrases

struct Record {
  int32_t score = 0;
  bool is_near = false;
};

size_t IndexOfLargest(const std::vector<int32_t>& ratings) {
  return std::max_element(ratings.begin(), ratings.end()) - ratings.begin();
}

}  // namespace

HRESULT RankLocatorsByRatings(int32_t limit, const LocatorRatingList& words,
                              const LocatorRatingList& phrases,
                              const std::vector<uint32_t>& in_extent,
                              const std::vector<uint32_t>& near_location,
                              LocatorRatingList* ranks) {
  if (!ranks) return E_POINTER;
  return Guard([&] {
    ranks->clear();
    const size_t count = words.size();
    if (phrases.size() != count) return E_INVALIDARG;
    if (count == 0) return S_OK;
    const bool has_extent = in_extent.size() >= count;
    const bool has_location = near_location.size() >= count;

    std::vector<int32_t> word_ratings(count), phrase_ratings(count);
    for (size_t i = 0; i < count; ++i) {
      if (has_extent && !in_extent[i]) continue;
      word_ratings[i] = words[i].rating;
      phrase_ratings[i] = phrases[i].rating;
    }
    const size_t word_leader = IndexOfLargest(word_ratings);
    const size_t phrase_leader = IndexOfLargest(phrase_ratings);
    const int32_t best_phrase = phrase_ratings[phrase_leader];
    bool is_certain = true;
    for (size_t i = 0; i < count; ++i) {
      is_certain &= i == word_leader || word_ratings[word_leader] - word_ratings[i] >= kCertainLead;
    }

    std::vector<Record> records(count);
    const bool words_decide = best_phrase == 0 && !is_certain;
    for (size_t i = 0; i < count; ++i) {
      records[i] = {words_decide ? word_ratings[i] : phrase_ratings[i],
                    has_location && near_location[i] != 0};
    }
    if (is_certain) records[word_leader].score = 0;

    std::vector<size_t> order(count);
    std::iota(order.begin(), order.end(), size_t{0});
    std::ranges::stable_sort(order, std::greater(), [&](size_t at) {
      return std::pair(records[at].is_near, records[at].score);
    });
    int32_t strong = kStrong, weak = kWeak;
    const int32_t threshold = std::max(best_phrase - kClose, 1);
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
      // A distant locator is strong, too, when its phrases are far ahead of all others.
      if (best_phrase > 0 && !near_location[phrase_leader]) {
        bool is_far_ahead = true;
        for (size_t i = 0; i < count; ++i) {
          is_far_ahead &= i == phrase_leader || phrase_ratings[i] <= best_phrase / 3;
        }
        if (is_far_ahead) records[phrase_leader].score = strong;
      }
    }
    if (is_certain) records[word_leader].score = kCertain;
    for (size_t i = 0; i < count; ++i) {
      const bool is_elsewhere = has_extent && !in_extent[i];
      if (!is_elsewhere) ranks->push_back({phrases[i].name, records[i].score});
    }
    // Shared memory has room for the first few hundred.
    std::ranges::stable_partition(*ranks,
                                  [](const LocatorRating& each) { return each.rating > 0; });
    return S_OK;
  });
}

}  // namespace Vrel
