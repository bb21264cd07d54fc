/*
 * Searches a network of lines depth first for the best place at a given walking distance.
 * AddStreet measures each line and keeps its two ends and the nearest starting points; FindEnd
 * then builds the junctions from those ends, sorts their exits and follows the ways in both
 * directions. The best place so far is shared by both directions, so what the first finds shortens
 * the second. Junctions are rebuilt on each call of FindEnd, after which Follow holds pointers to
 * them.
 */
#include "engine/plugins/street_walk.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "module/shapes/shape_points.h"
#include "module/values/units.h"
#include "platform/com/com_object.h"
#include "platform/geometry/coordinate_system.h"

namespace Vrel {

namespace {

constexpr double kPi = 3.14159265358979323846;

}  // namespace

// Members change only after the last Check, so a street that is left out or fails there leaves the
// walk as it was.
void StreetWalk::AddStreet(const ComPtr<IPrimitiveShape>& shape) {
  ShapePoints points;
  Check(points.Read(shape.Get(), false));
  if (points.point_count() == 0) return;
  const uint32_t last = points.point_count() - 1;
  const double* const xy = points.xy();
  const auto number = static_cast<int32_t>(streets_.size());
  // A missing z counts as 0, so such a street joins others whose end has a z of 0.
  const auto node_at = [&](uint32_t point, int32_t end) {
    return Node{xy[2 * point], xy[2 * point + 1], points.z() ? points.z()[point] : 0, number, end};
  };
  const Node ends[] = {node_at(0, 0), node_at(last, 1)};
  // A NaN would break the ordering that JoinStreets sorts by.
  for (const Node& end : ends) {
    if (!std::isfinite(end.x) || !std::isfinite(end.y) || !std::isfinite(end.z)) return;
  }
  // A degree of longitude shrinks with the latitude: at 60 degrees it counts half. Lengths are
  // thus in degrees of latitude.
  const double scale = geographic_ ? std::cos((ends[0].y + ends[1].y) * 0.5 * kDegree) : 1;
  Street street{.shape = shape, .has_z = points.z() != nullptr};
  // Gaps between the parts of a line add nothing to its length.
  for (uint32_t part = 0; part < points.part_count(); ++part) {
    for (uint32_t i = points.Start(part) + 1; i < points.Start(part + 1); ++i) {
      street.length +=
          std::hypot((xy[2 * i] - xy[2 * i - 2]) * scale, xy[2 * i + 1] - xy[2 * i - 1]);
    }
  }
  NearestOnLine nearest;
  Check(PolylinePointHelper(shape.Get(), x_, y_, scale, &nearest));
  // Ties are kept because a nearest corner belongs to several streets, and some of them may not
  // get joined.
  if (starts_.empty() || nearest.distance <= starts_.front().nearest.distance) {
    if (!starts_.empty() && nearest.distance < starts_.front().nearest.distance) starts_.clear();
    starts_.push_back({number, nearest});
  }
  // The ends of street n must stand at 2n and 2n + 1, where IsDouble looks for them.
  nodes_.insert(nodes_.end(), std::begin(ends), std::end(ends));
  streets_.push_back(std::move(street));
}

// ---- The network -------------------------------------------------------------------------------

bool StreetWalk::IsDouble(const Junction& junction, int32_t street) const {
  // The smaller end comes first, so the direction in which a line is drawn does not matter.
  const auto ends_of = [&](int32_t number) {
    const Node &a = nodes_[2 * number], &b = nodes_[2 * number + 1];
    const std::pair first(a.x, a.y), last(b.x, b.y);
    return first < last ? std::pair(first, last) : std::pair(last, first);
  };
  return std::any_of(junction.exits.begin(), junction.exits.end(), [&](const Exit& exit) {
    return exit.street != street && ends_of(exit.street) == ends_of(street);
  });
}

void StreetWalk::JoinStreets() {
  const auto place_of = [](const auto& node) { return std::tie(node.x, node.y, node.z); };
  std::vector<const Node*> sorted;
  for (const Node& node : nodes_) sorted.push_back(&node);
  // Equal places become neighbors. The stable order lets the street added first win at both
  // junctions when another has the same ends.
  std::stable_sort(sorted.begin(), sorted.end(),
                   [&](const Node* a, const Node* b) { return place_of(*a) < place_of(*b); });
  for (const Node* node : sorted) {
    if (junctions_.empty() || place_of(junctions_.back()) != place_of(*node)) {
      junctions_.push_back({node->x, node->y, node->z, {}});
    }
    Street& street = streets_[node->street];
    street.junctions[node->end] = static_cast<int32_t>(junctions_.size()) - 1;
    if (IsDouble(junctions_.back(), node->street)) continue;
    // The exit names the far end. A street that returns to its own junction gets two exits, one
    // for each direction.
    junctions_.back().exits.push_back({node->street, 1 - node->end});
    street.is_joined = true;
  }
}

void StreetWalk::SortExits(double bearing) {
  const double scale = geographic_ ? std::cos(y_ * kDegree) : 1;
  const double east = std::sin(bearing) * scale, north = std::cos(bearing);
  // Projects the far junction onto the bearing. Heading north, one 30 units ahead is tried before
  // one 10 ahead, which raises the bound in Follow early.
  const auto advance = [&](const Exit& exit) {
    const Junction& other = junctions_[streets_[exit.street].junctions[exit.end]];
    return (other.x - x_) * east + (other.y - y_) * north;
  };
  for (Junction& junction : junctions_) {
    std::stable_sort(junction.exits.begin(), junction.exits.end(),
                     [&](const Exit& a, const Exit& b) { return advance(a) > advance(b); });
  }
}

// ---- The walk ----------------------------------------------------------------------------------

bool StreetWalk::FindEnd(double distance, double bearing, Place* end) {
  found_ = false;
  junctions_.clear();
  JoinStreets();
  SortExits(bearing);
  const auto start = std::find_if(starts_.begin(), starts_.end(), [&](const Start& each) {
    return streets_[each.street].is_joined;
  });
  if (start == starts_.end()) return false;
  // One start is enough where streets tie at a common corner: one direction reaches that junction
  // after 0 units and goes on into the others.
  for (int32_t side : {0, 1}) Follow(*start, side, distance, bearing);
  if (found_) *end = end_;
  return found_;
}

// A stack of junctions replaces recursion, and each step follows one street. A junction is marked
// as passed only while it is on the stack, so other ways may still use it.
void StreetWalk::Follow(const Start& start, int32_t end, double distance, double bearing) {
  const double length = streets_[start.street].length, position = start.nearest.position;
  Exit exit{start.street, end};
  double walked = length * (end == 0 ? position : 1 - position);  // up to the end of this street

  struct Passed {
    Junction* junction;
    size_t next_exit;
    double walked;  // up to the junction
  };
  std::vector<Passed> way;
  for (int steps = 0; steps < kMostSteps; ++steps) {
    if (walked > distance) {
      Reach(start, exit, walked - distance, bearing);
    } else {
      Junction& junction = junctions_[streets_[exit.street].junctions[exit.end]];
      // Distances in degrees are not exact, so the bound gets a margin.
      const double reach =
          1.001 * (DistanceFrom(start, junction.x, junction.y) + distance - walked);
      if (!junction.is_passed && !(found_ && reach <= farthest_)) {
        junction.is_passed = true;
        way.push_back({&junction, 0, walked});
      }
    }
    while (!way.empty() && way.back().next_exit == way.back().junction->exits.size()) {
      way.back().junction->is_passed = false;
      way.pop_back();
    }
    if (way.empty()) break;
    Passed& last = way.back();
    exit = last.junction->exits[last.next_exit++];
    // Counting from the junction drops the length of the exit tried before.
    walked = last.walked + streets_[exit.street].length;
  }
  // The step limit can leave junctions on the stack; their marks would block the other direction.
  for (const Passed& passed : way) passed.junction->is_passed = false;
}

double StreetWalk::DistanceFrom(const Start& start, double x, double y) const {
  return DistanceBetween(start.nearest.x, start.nearest.y, x, y, geographic_);
}

void StreetWalk::Reach(const Start& start, Exit exit, double back, double bearing) {
  const Street& street = streets_[exit.street];
  // With 70 units to end 1 of a street of 100 and a distance of 50, 20 are left over: the share is
  // 0.2 and the place lies at 0.8. The limit of 1 absorbs rounding.
  const double share = std::min(back / street.length, 1.0);
  LinePoint place;
  Check(InterpolateAlongLine(street.shape.Get(), exit.end == 0 ? share : 1 - share, {}, geographic_,
                             &place));
  const double dx = place.x - start.nearest.x, dy = place.y - start.nearest.y;
  // Swapped arguments make the angle clockwise from north. Bearing 350 and a place at 10 degrees
  // differ by 340, which folds to 20.
  double turn = std::fmod(std::abs(bearing - std::atan2(dx, dy)), 2 * kPi);
  if (turn > kPi) turn = 2 * kPi - turn;
  if (!(turn < kPi / 4)) return;
  const double away = DistanceFrom(start, place.x, place.y);
  // Of places equally far away the first one found stays.
  if (found_ && !(away > farthest_)) return;
  found_ = true;
  farthest_ = away;
  end_ = {place.x, place.y, street.has_z ? std::optional(place.z) : std::nullopt};
}

}  // namespace Vrel
