/*
 * Lists both ends of each usable street in order of place, so that ends at the same point lie side
 * by side. KnownStreetEnds keeps such lists for long sets of records that are asked for
 * repeatedly.
 */
#include "engine/plugins/street_ends.h"

#include <algorithm>
#include <cmath>

#include "interfaces/index/search/record_batch.h"
#include "platform/com/com_object.h"

namespace Vrel {

StreetEnds SortEnds(std::span<const ShapeSummary> streets) {
  std::vector<StreetEnd> ends;
  ends.reserve(2 * streets.size());
  const auto is_finite = [](const ShapeSummary::End& end) {
    return std::isfinite(end.x) && std::isfinite(end.y) && std::isfinite(end.z);
  };
  for (const ShapeSummary& shape : streets) {
    // A NaN would break the order that sorting relies on. Skipped streets still count in the
    // numbering.
    if (shape.point_count < 2 || !is_finite(shape.first) || !is_finite(shape.last)) continue;
    const auto street = static_cast<int32_t>(&shape - streets.data());
    ends.push_back({shape.first, shape.has_z, street, false});
    ends.push_back({shape.last, shape.has_z, street, true});
  }
  std::ranges::sort(ends, {}, [](const StreetEnd& end) {
    return std::tie(end.x, end.y, end.z, end.street, end.is_last);
  });
  return std::make_shared<const std::vector<StreetEnd>>(std::move(ends));
}

StreetEnds KnownStreetEnds::Find(const std::vector<uint32_t>& records, IRecordBatch* batch,
                                 const BoxFilter& wants) {
  bool is_new = true;
  if (records.size() >= kLong) {
    std::lock_guard guard(lock_);
    if (count_ > kMost) {
      known_.clear();
      count_ = 0;
    }
    const auto [known, is_added] = known_.try_emplace(records);
    if (is_added) count_ += records.size();
    // The first request leaves an empty entry and reads with the caller's filter. The second reads
    // without one, so its list suits any later filter and is stored. Shapes are read outside the
    // lock.
    if (known->second) return known->second;
    is_new = is_added;
  }
  std::vector<ShapeSummary> shapes;
  if (!records.empty()) {
    Check(batch->SummarizeShapes(records, &shapes, is_new ? wants : BoxFilter()));
  }
  StreetEnds ends = SortEnds(shapes);
  if (!is_new) {
    std::lock_guard guard(lock_);
    count_ += ends->size();
    known_[records] = ends;
  }
  return ends;
}

}  // namespace Vrel
