/*
 * Turns a request into what the questions use: a location, a distance, rings of cell ids around
 * the location and a cover of short cell names. Setup has separate ways for a location alone, an
 * extent alone and both, and the order of steps matters: SetLocation clears the earlier request,
 * and BuildRings leaves out cells beyond the extent only if SetExtent ran before it. The cover
 * comes from the rings when there is only a location, else from the extent. FindCell looks ids up
 * among the cells already added, so the dictionary must be complete before.
 */
#include <algorithm>
#include <cmath>
#include <limits>
#include <ranges>

#include "index/structures/proximity/proximity_filter.h"
#include "module/values/units.h"
#include "platform/geometry/coordinate_system.h"

namespace Vrel {

namespace {

constexpr double kSmallestDistance = 2000;
constexpr double kLargestDistance = 50000;

// The margin is about 2.2e-16, less than the step between neighbouring doubles from 2 upwards, so
// there it means equality. A not-a-number is never the same as anything, so it can't pass for a
// repeated request.
bool IsSame(double a, double b) {
  return std::abs(a - b) <= std::numeric_limits<double>::epsilon();
}
bool IsSame(const GeoPoint& a, const GeoPoint& b) {
  return IsSame(a.latitude, b.latitude) && IsSame(a.longitude, b.longitude);
}
bool IsSame(const GeoBox& a, const GeoBox& b) {
  return IsSame(a.min_latitude, b.min_latitude) && IsSame(a.min_longitude, b.min_longitude) &&
         IsSame(a.max_latitude, b.max_latitude) && IsSame(a.max_longitude, b.max_longitude);
}

GeoPoint InRange(const GeoPoint& point) {
  return {point.latitude, NormalizeLongitude(point.longitude)};
}

bool IsKnown(const GeoBox& box) {
  return !std::isnan(box.Centre().latitude) && !std::isnan(box.Centre().longitude);
}

// Gives the smallest distance for a not-a-number.
double ClampDistance(double distance) {
  return distance > kSmallestDistance ? std::min(distance, kLargestDistance) : kSmallestDistance;
}

// A box with sides as long as the distance, the point in its middle.
GeoBox BoxAround(const GeoPoint& point, double distance) {
  constexpr double kMetersPerDegree = 111194.92664455873;  // of a great circle, in metres
  // Half the distance goes each way: 10000 m gives about 0.045 degrees of height, and at latitude
  // 60, where the cosine is 0.5, about 0.09 of width. A negative distance or a not-a-number
  // becomes 0.
  const double height = std::max(0.0, distance) / 2 / kMetersPerDegree;
  const double width = height / std::cos(point.latitude * kDegree);
  return {point.latitude - height, point.longitude - width, point.latitude + height,
          point.longitude + width};
}

// Along the line to the centre of the extent, up to the side that the point lies beyond; north and
// south come before east and west. The line takes the shorter way round the world.
GeoPoint MoveToBorder(GeoPoint point, const GeoBox& extent) {
  const GeoPoint centre = extent.Centre();
  // Puts the point on the same side of the 180th meridian as the centre: with the centre at 179
  // and the point at -179, the difference of -358 becomes 2 and the point lies at 181.
  point.longitude = centre.longitude + NormalizeLongitude(point.longitude - centre.longitude);
  const double up = point.latitude - centre.latitude, right = point.longitude - centre.longitude;
  const auto at_latitude = [&](double latitude) -> GeoPoint {
    // For an extent from 0 to 10 both ways and a point at latitude 15, longitude 10, up is 10 and
    // right is 5: latitude 10 is met at 5 * 5 / 10 + 5 = 7.5. Neither divisor is zero, as each is
    // used only for a point beyond that side.
    return {latitude, right * (latitude - centre.latitude) / up + centre.longitude};
  };
  const auto at_longitude = [&](double longitude) -> GeoPoint {
    return {(longitude - centre.longitude) * up / right + centre.latitude, longitude};
  };
  if (point.latitude > extent.max_latitude) return at_latitude(extent.max_latitude);
  if (point.latitude < extent.min_latitude) return at_latitude(extent.min_latitude);
  if (point.longitude > extent.max_longitude) return at_longitude(extent.max_longitude);
  if (point.longitude < extent.min_longitude) return at_longitude(extent.min_longitude);
  return point;
}

}  // namespace

bool ProximityFilter::Setup(const GeoBox* extent, const GeoPoint* location, double distance) {
  if (!extent && location) {
    // distance_ was clamped when it was kept, so the new one is clamped before comparing: 500 and
    // 1000 both count as 2000.
    if (has_location_ && !has_extent_ && IsSame(*location, location_) &&
        IsSame(ClampDistance(distance), distance_)) {
      return true;
    }
    if (!SetLocation(*location, distance)) return false;
    BuildRings(true);
  } else if (extent && !location) {
    if (has_extent_ && IsSame(*extent, extent_) && IsSame(InRange(extent->Centre()), location_) &&
        distance_ == kLargestDistance) {
      return true;
    }
    if (!SetLocation(InRange(extent->Centre()), kLargestDistance)) return false;
    // SetLocation has just cleared has_extent_, so no cell is left out here. With SetExtent first,
    // the rings would end at the extent.
    BuildRings(false);  // also beyond the extent
    SetExtent(*extent);
  } else {
    Reset();
    // Only both or neither get here, so once the extent is known to be there, the location can be
    // read.
    if (!extent || !location->IsOnEarth() || !IsKnown(*extent)) return false;
    const bool is_far = !BoxAround(*location, distance).Meets(*extent);
    // MoveToBorder can return a longitude beyond 180, such as 181, which InRange brings back.
    const GeoPoint place = is_far ? InRange(MoveToBorder(*location, *extent)) : *location;
    if (!SetLocation(place, distance)) return false;
    SetExtent(*extent);
    BuildRings(false);
  }
  return true;
}

void ProximityFilter::Reset() {
  has_location_ = has_extent_ = is_extent_small_ = is_cover_tight_ = false;
  rings_.clear();
  cover_.clear();
  cover_length_ = 1;
}

bool ProximityFilter::SetLocation(const GeoPoint& location, double distance) {
  Reset();
  location_ = location;
  // These distances were measured from the previous location and would be wrong for the new one.
  known_distances_.assign(kMostKnownDistances, {});
  distance_ = ClampDistance(distance);
  return has_location_ = location.IsOnEarth();
}

void ProximityFilter::SetExtent(const GeoBox& extent) {
  const GeoPoint north_west = {extent.max_latitude, extent.min_longitude};
  const GeoPoint north_east = {extent.max_latitude, extent.max_longitude};
  has_extent_ = true;
  extent_ = extent;
  // Distances go the shorter way: the northern side of a band around the world would measure
  // nothing.
  is_extent_small_ = extent.max_longitude - extent.min_longitude < 180 &&
                     GreatCircleDistance({extent.min_latitude, extent.min_longitude}, north_west) <
                         kLargestDistance &&
                     GreatCircleDistance(north_east, north_west) < kLargestDistance;
  CoverExtent();
}

namespace {

// Also covers a box that crosses the 180th meridian: cells that both parts share come once.
bool CoverBox(const GeoBox& box, size_t length, size_t most, std::vector<String>* out) {
  const GeoPoint south_west = {box.min_latitude, box.min_longitude};
  if (box.max_longitude <= 180) {
    return GeohashCoverBox(south_west, {box.max_latitude, box.max_longitude}, length, most, out);
  }
  std::vector<String> beyond;
  // A box from 170 to 190 is covered as 170 to 180 and -180 to -170.
  if (!GeohashCoverBox(south_west, {box.max_latitude, 180}, length, most, out) ||
      !GeohashCoverBox({box.min_latitude, -180}, {box.max_latitude, box.max_longitude - 360},
                       length, most, &beyond)) {
    return false;
  }
  out->insert(out->end(), beyond.begin(), beyond.end());
  std::sort(out->begin(), out->end());
  out->erase(std::unique(out->begin(), out->end()), out->end());
  // Cut to `most`, the merged list has the size that CoverExtent takes for too many.
  if (out->size() > most) out->resize(most);
  return true;
}

}  // namespace

// Tries ever smaller cells as long as their number does not grow.
void ProximityFilter::CoverExtent() {
  constexpr size_t kTooMany = 10, kLongest = 4, kTightCount = 5;
  for (size_t length = 1; length <= kLongest; ++length) {
    std::vector<String> cells;
    if (!CoverBox(extent_, length, length == 1 ? std::numeric_limits<size_t>::max() : kTooMany,
                  &cells)) {
      continue;
    }
    // If lengths 1, 2 and 3 need 1, 1 and 4 cells, the search stops at 3 and keeps the single cell
    // of length 2.
    if (cells.size() == kTooMany || (!cover_.empty() && cells.size() > cover_.size())) break;
    cover_ = std::move(cells);
    cover_length_ = length;
  }
  std::sort(cover_.begin(), cover_.end());
  is_cover_tight_ = cover_.size() <= kTightCount && cover_length_ == kLongest;
}

std::vector<uint32_t> ProximityFilter::CountRings() const {
  constexpr double kRingWidth = 3200;  // metres
  constexpr uint32_t kRings[] = {1, 1, 1, 1, 2, 2, 2, 3, 3, 4, 5, 6};
  std::vector<uint32_t> counts;
  // Each stage takes its usual number of rings, but no more than are left: 15000 m gives 1, 1, 1,
  // 1 and then 1 instead of 2, as only 2200 m remain after 12800.
  for (double covered = 0; covered < distance_; covered += counts.back() * kRingWidth) {
    const double left = std::ceil((distance_ - covered) / kRingWidth);
    const uint32_t usual = kRings[std::min(counts.size(), std::size(kRings) - 1)];
    counts.push_back(std::min(usual, static_cast<uint32_t>(left)));
  }
  // The first stage is only the location's own cell, so even 2000 m, which one ring width covers,
  // gets a second stage with the neighbours.
  if (counts.size() < 2) counts.push_back(1);
  return counts;
}

// The first stage is the cell of the location itself.
void ProximityFilter::BuildRings(bool is_cover) {
  std::vector<String> ring(1), all;
  GeohashEncode(location_, kCellLength, &ring[0]);
  for (uint32_t count : CountRings()) {
    std::vector<String> cells;
    if (rings_.empty()) {
      cells = ring;
    } else {
      // The extent limits what goes into `cells`, not `ring` itself, since the next ring is built
      // from the whole of this one.
      for (; count > 0; --count) {
        GeohashNextRing(ring, &ring);
        std::copy_if(ring.begin(), ring.end(), std::back_inserter(cells), [&](const String& cell) {
          return !has_extent_ || GeohashCellIntersectsBox(cell, extent_);
        });
      }
    }
    // Cells in order of name give ascending ids, as the dictionary ascends too. A stage without
    // known cells still gets its empty list, so positions in rings_ remain stage numbers.
    std::sort(cells.begin(), cells.end());
    std::vector<uint32_t>& ids = rings_.emplace_back();
    for (const String& cell : cells) {
      const uint32_t id = FindCell(cell);
      if (id != kNoId) ids.push_back(id);
    }
    if (is_cover) all.insert(all.end(), cells.begin(), cells.end());
  }
  if (is_cover) CoverRings(all);
}

void ProximityFilter::CoverRings(const std::vector<String>& cells) {
  // A common beginning of one letter is not shortened further: the cover then has several cells.
  std::u16string_view common = cells[0];
  // "u4pru", "u4prv" and "u4pqz" share "u4p", which becomes the only cover. If "u" is left when a
  // cell with "g" comes, the loop stops and the cover is "g" and "u".
  for (const String& cell : cells) {
    if (common.size() < 2) break;
    const auto end = std::mismatch(common.begin(), common.end(), cell.begin(), cell.end()).first;
    common = common.substr(0, end - common.begin());
  }
  cover_length_ = common.size();
  for (const String& cell : cells) cover_.push_back(cell.substr(0, cover_length_));
  std::sort(cover_.begin(), cover_.end());
  cover_.erase(std::unique(cover_.begin(), cover_.end()), cover_.end());
}

uint32_t ProximityFilter::FindCell(std::u16string_view text) const {
  // GetCell gives an empty text for an id that is no cell, so an empty search text could match
  // one.
  if (text.empty()) return kNoId;
  const auto ids = std::views::iota(size_t{0}, cells_.size() / kCellLength);
  const auto place = std::ranges::lower_bound(ids, text, {}, [&](size_t id) {
    return std::u16string_view(cells_).substr(id * kCellLength, kCellLength);
  });
  return place != ids.end() && GetCell(static_cast<uint32_t>(*place)) == text
             ? static_cast<uint32_t>(*place)
             : kNoId;
}

}  // namespace Vrel
