/*
 * Measures a line and places points on it: at a fraction of its length, for house numbers spread
 * over it, or nearest to a given point. Each public function reads the shape into a Line, stops
 * early if that has no places, and then walks the segments while summing their lengths. Measure
 * has to run before length or scale is used. Two functions get that through the geographic Read,
 * while PolylinePointHelper calls it with the factor it was given. Only lengths are scaled; stored
 * coordinates stay as they were read.
 */
#include "module/shapes/polyline.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>

#include "module/shapes/shape_points.h"
#include "platform/geometry/coordinate_system.h"

namespace Vrel {

namespace {

// Start value for minimum searches, and the bound by which HasLength turns away an infinite
// length.
constexpr double kFar = std::numeric_limits<double>::max();

// The cosine of the latitude between two points; 1 for projected data.
double XScale(double y1, double y2, bool geographic) {
  // Latitudes 50 and 70 have the mean 60, so differences of x count half.
  return geographic ? std::cos((y1 + y2) * 0.5 * kDegree) : 1;
}

double Length(double dx, double dy) { return std::sqrt(dy * dy + dx * dx); }

// The pointers lead into the ShapePoints of the Line and hold only as long as it lives.
struct Segment {
  const double* a;  // x and y of its ends
  const double* b;
  uint32_t end;   // index of b
  double length;  // scaled
};

class Line {
 public:
  HRESULT Read(IPrimitiveShape* shape) { return points.Read(shape, false); }
  HRESULT Read(IPrimitiveShape* shape, bool geographic) {
    HRESULT hr = Read(shape);
    // Without points the index below would wrap around, so this test comes before the scale is
    // taken.
    if (Failed(hr) || !HasPlaces()) return hr;
    Measure(XScale(points.xy()[size_t{2} * points.point_count() - 1], points.xy()[1], geographic));
    return hr;
  }
  // Adds to the length, so it may run only once for each Line.
  void Measure(double x_scale) {
    scale = x_scale;
    ForEachSegment([&](const Segment& segment) {
      length += segment.length;
      return true;
    });
  }
  // Looks at the two ends only. A bad number in between makes the length infinite or NaN, which
  // HasLength turns away.
  bool HasPlaces() const {
    if (points.point_count() == 0) return false;
    const double* first = points.xy();
    const double* last = first + size_t{2} * (points.point_count() - 1);
    return std::isfinite(first[0]) && std::isfinite(first[1]) && std::isfinite(last[0]) &&
           std::isfinite(last[1]);
  }
  bool HasLength() const { return length > 0 && length <= kFar; }

  // The segments in order, until the visitor gives false. None joins two parts.
  template <class Visit>
  void ForEachSegment(Visit&& visit) const {
    for (uint32_t part = 0; part < points.part_count(); ++part) {
      const uint32_t end = points.Start(part + 1);
      // Begins at the second point of the part: starts 0 and 3 with five points give segments that
      // end at 1, 2 and 4.
      for (uint32_t i = points.Start(part) + 1; i < end; ++i) {
        const double* b = points.xy() + size_t{2} * i;
        const double* a = b - 2;
        if (!visit(Segment{a, b, i, Length((b[0] - a[0]) * scale, b[1] - a[1])})) return;
      }
    }
  }

  // The point that lies `back` before the end of the segment, moved to the left of it.
  LinePoint PointOn(const Segment& segment, double back, double side) const {
    // The length must not be 0, so callers skip such segments. From (0, 0) to (10, 0), 4 back
    // gives f = 0.4 and x = 6.
    const double f = back / segment.length;
    const double dx = segment.b[0] - segment.a[0], dy = segment.b[1] - segment.a[1];
    LinePoint point{segment.b[0] - f * dx, segment.b[1] - f * dy};
    if (const double* z = points.z()) {
      point.z = z[segment.end] - (z[segment.end] - z[segment.end - 1]) * f;
    }
    if (side != 0) {
      // The offset is at right angles in scaled units: x is divided by the scale to get back to
      // coordinates, and y takes the scaled dx.
      point.x -= dy * side / segment.length / scale;
      point.y += dx * side / segment.length * scale;
    }
    return point;
  }

  LinePoint First() const { return {points.xy()[0], points.xy()[1]}; }

  ShapePoints points;
  double scale = 1;
  double length = 0;
};

// Keeps a position away from both ends of the line.
double ApplyEndOffset(const LineOffsets& offsets, double length, double position) {
  const double end = std::max(0.0, offsets.end);
  if (end == 0) return position;
  // The two margins leave no room, so everything falls on the middle.
  if (2 * end >= (offsets.end_is_fraction ? 1 : length)) return 0.5;
  if (offsets.end_is_fraction) return (1 - 2 * end) * position + end;
  // With length 100 and end 5, position 0 becomes 0.05, 0.25 becomes 0.275 and 1 becomes 0.95.
  return ((length - 2 * end) * position + end) / length;
}

// How far along the segment, from 0 to 1, the point nearest to (x, y) lies.
double NearestFraction(const Segment& segment, double x, double y, double scale) {
  const double dx = (segment.b[0] - segment.a[0]) * scale, dy = segment.b[1] - segment.a[1];
  const double along = (x - segment.a[0]) * scale * dx + (y - segment.a[1]) * dy;
  const double whole = dx * dx + dy * dy;
  // A segment without length gives along = 0 and ends in the first case, so nothing is divided by
  // 0. The negated test sends NaN there too.
  return !(along > 0) ? 0 : along >= whole ? 1 : along / whole;
}

}  // namespace

HRESULT InterpolateAlongLine(IPrimitiveShape* shape, double position, const LineOffsets& offsets,
                             bool geographic, LinePoint* out, XYExtent* extent) {
  *out = {};
  Line line;
  if (HRESULT hr = line.Read(shape, geographic); Failed(hr)) return hr;
  // Filled before the test for places, so it is set even when S_FALSE follows. Without points it
  // stays inside out, minimum above maximum.
  if (extent) {
    *extent = {kFar, kFar, -kFar, -kFar};
    const double* xy = line.points.xy();
    for (uint32_t i = 0; i < line.points.point_count(); ++i, xy += 2) {
      *extent = {std::min(extent->x_min, xy[0]), std::min(extent->y_min, xy[1]),
                 std::max(extent->x_max, xy[0]), std::max(extent->y_max, xy[1])};
    }
  }
  if (!line.HasPlaces()) return S_FALSE;
  *out = line.First();
  if (!line.HasLength()) return S_OK;

  const double target =
      std::min(line.length * ApplyEndOffset(offsets, line.length, position), line.length);
  double reached = 0;
  // Sums in the same order as Measure, so the last sum equals line.length and reaches a target
  // capped to it. Lengths 10 and 30 at position 0.5 give target 20: the second segment reaches 40,
  // and the point lies 20 back.
  line.ForEachSegment([&](const Segment& segment) {
    reached += segment.length;
    if (segment.length == 0 || reached < target) return true;
    *out = line.PointOn(segment, reached - target, offsets.side);
    return false;
  });
  return S_OK;
}

HRESULT GenerateHousePointsAlongLine(IPrimitiveShape* shape, int32_t from, int32_t to,
                                     bool every_number, const LineOffsets& offsets, bool geographic,
                                     double x, double y, HouseOnLine* out) {
  *out = {};
  out->distance = kFar;
  out->number = from;
  Line line;
  if (HRESULT hr = line.Read(shape, geographic); Failed(hr)) return hr;
  if (!line.HasPlaces()) return S_OK;

  // Takes the latitude between the house and the reference point, not the scale of the line.
  auto distance_to = [&](const LinePoint& point) {
    return Length((point.x - x) * XScale(y, point.y, geographic), point.y - y);
  };
  if (!line.HasLength()) {
    out->point = line.First();
    out->distance = distance_to(out->point);
    return S_OK;
  }

  // House i stands at start + i * share, for i from 0 to count.
  const int64_t span = std::abs(int64_t{to} - from);
  // 1 to 9 has span 8 and step 2, hence count 4 and the houses 1, 3, 5, 7, 9. 1 to 4 has the odd
  // span 3 and takes every number.
  const int64_t step = every_number || span % 2 ? 1 : 2;
  double start = 0.5, share = 0;
  int64_t count = span / step;
  if (count > 0) {
    // The end offset is applied to both ends and the houses are spread between: 0.05 to 0.95 with
    // count 4 gives a share of 0.225.
    start = ApplyEndOffset(offsets, line.length, 0);
    share = (ApplyEndOffset(offsets, line.length, 1) - start) / static_cast<double>(count);
    if (share <= 0) count = 0;  // all at one place: the first counts
  }

  // Ranges like 0 to 999999999 stand for "every house". Of such a crowd only the houses around the
  // nearest place of each segment, and its last ones, are looked at.
  constexpr int64_t kCrowd = 10000;
  // Lives outside the visitor: targets grow with the house, so each segment goes on where the one
  // before stopped.
  int64_t house = 0;
  double reached = 0;
  line.ForEachSegment([&](const Segment& segment) {
    if (segment.length == 0) return true;
    const double before = reached;
    reached += segment.length;
    // With near = count the jump in the loop below never happens, and a small range is looked at
    // in full.
    int64_t near = count, last = 0;
    if (count > kCrowd) {
      auto house_at = [&](double length) {
        // The inverse of start + house * share. It is clamped before the cast, because a double
        // outside the integer's range must not be converted.
        const double house = (length / line.length - start) / share;
        return static_cast<int64_t>(std::clamp(house, 0.0, static_cast<double>(count)));
      };
      near = std::max(
          house, house_at(before + segment.length * NearestFraction(segment, x, y, line.scale)));
      last = house_at(reached);
      house = std::max(house, near - kCrowd);
    }
    for (; house <= count; ++house) {
      // Past the window around the nearest place, skips to the last houses of this segment, from
      // where the next one takes over.
      if (house > near + kCrowd) house = std::max(house, last - 1);
      const double position = start + static_cast<double>(house) * share;
      const double target = std::min(line.length * position, line.length);
      // This house lies beyond the segment; it is kept and tried again on the next.
      if (reached < target) return true;
      const LinePoint point = line.PointOn(segment, reached - target, offsets.side);
      const double distance = distance_to(point);
      if (distance < out->distance) {
        // Falling ranges count down: from 9 to 1, house 1 has number 7.
        const int64_t number = from + (to < from ? -step : step) * house;
        *out = {position, point, distance, static_cast<int32_t>(number)};
      }
    }
    return false;
  });
  return S_OK;
}

HRESULT PolylinePointHelper(IPrimitiveShape* shape, double x, double y, double x_scale,
                            NearestOnLine* out) {
  *out = {};
  out->distance = kFar;
  Line line;
  if (HRESULT hr = line.Read(shape); Failed(hr)) return hr;
  if (!line.HasPlaces()) return S_OK;
  line.Measure(x_scale);

  const double* first = line.points.xy();
  Segment nearest{first, first, 0, 0};  // a single point is a line to itself
  double along = 0, reached = 0;
  auto take_nearer = [&](const Segment& segment) {
    const double t = NearestFraction(segment, x, y, x_scale);
    const double* a = segment.a;
    const double* b = segment.b;
    // At t = 1 the end is taken as it is, since a + (b - a) may round to another number.
    const double near_x = t == 1 ? b[0] : a[0] + t * (b[0] - a[0]);
    const double near_y = t == 1 ? b[1] : a[1] + t * (b[1] - a[1]);
    const double distance = Length((x - near_x) * x_scale, y - near_y);
    // Where two segments are equally near, as at a shared corner, the earlier one stays and
    // decides the side.
    if (distance < out->distance) {
      out->distance = distance;
      out->x = near_x;
      out->y = near_y;
      along = reached + t * segment.length;
      nearest = segment;
    }
    reached += segment.length;
    return true;
  };
  // One point makes no segment, so the visitor is called by hand.
  if (line.points.point_count() == 1) take_nearer(nearest);
  line.ForEachSegment(take_nearer);

  if (line.HasLength()) out->position = along / line.length;
  const double* a = nearest.a;
  const double* b = nearest.b;
  if ((x == a[0] && y == a[1]) || (x == b[0] && y == b[1])) return S_OK;
  // Positive to the left: from (0, 0) to (10, 0), the point (5, 3) gives 30. The scale is left out
  // because a positive factor does not change the sign.
  const double cross = (b[0] - a[0]) * y + (a[1] - b[1]) * x + b[1] * a[0] - b[0] * a[1];
  out->side = cross > 0   ? NearestOnLine::kLeft
              : cross < 0 ? NearestOnLine::kRight
                          : NearestOnLine::kOn;
  return S_OK;
}

}  // namespace Vrel
