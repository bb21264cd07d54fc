#include "platform/geometry/points.h"

#include <numeric>
#include <optional>

namespace Vrel {

namespace {

// Numbers that may be coordinates. Of larger ones the squares have no value, and GEOS never comes
// to an end with them; only damaged shapes hold such.
bool ArePositions(const double* numbers, size_t count) {
  constexpr double kFarthest = 1e100;
  return std::all_of(numbers, numbers + count, [](double n) { return std::abs(n) <= kFarthest; });
}

// No array when every number is missing.
std::vector<double> CopyMeasures(const double* numbers, uint32_t count) {
  if (!numbers || std::all_of(numbers, numbers + count, [](double n) { return std::isnan(n); })) {
    return {};
  }
  return {numbers, numbers + count};
}

bool AreSame(const std::vector<double>& a, const std::vector<double>& b) {
  return std::equal(a.begin(), a.end(), b.begin(), b.end(), IsSame);
}

double SquaredDistance(Position a, Position b) {
  return (a.x - b.x) * (a.x - b.x) + (a.y - b.y) * (a.y - b.y);
}

Position NearestOnSegment(Position a, Position b, Position query) {
  double dx = b.x - a.x, dy = b.y - a.y;
  double length = dx * dx + dy * dy;
  double t = length > 0 ? ((query.x - a.x) * dx + (query.y - a.y) * dy) / length : 0;
  if (t <= 0) return a;
  if (t >= 1) return b;
  return {a.x + t * dx, a.y + t * dy};
}

Box BoxOf(const Ring::Edge& edge) {
  const auto [x_min, x_max] = std::minmax(edge.from.x, edge.to.x);
  const auto [y_min, y_max] = std::minmax(edge.from.y, edge.to.y);
  return {x_min, y_min, x_max, y_max};
}

enum class Side { kOutside, kBorder, kInside };

// Counts the edges that a ray to the right crosses.
class RayCount {
 public:
  explicit RayCount(Position p) : p_(p) {}

  // True on the border: no other edge counts then.
  bool Add(Position a, Position b) {
    if (std::max(a.x, b.x) < p_.x) return false;
    if (b.x == p_.x && b.y == p_.y) return is_border_ = true;
    if (a.y == p_.y && b.y == p_.y) return is_border_ = std::min(a.x, b.x) <= p_.x;
    if ((a.y > p_.y) == (b.y > p_.y)) return false;
    const double turn = (b.x - a.x) * (p_.y - a.y) - (b.y - a.y) * (p_.x - a.x);
    if (turn == 0) return is_border_ = true;
    if ((turn > 0) == (b.y > a.y)) is_inside_ = !is_inside_;
    return false;
  }
  Side Answer() const {
    return is_border_ ? Side::kBorder : is_inside_ ? Side::kInside : Side::kOutside;
  }

 private:
  const Position p_;
  bool is_inside_ = false, is_border_ = false;
};

// Adds to `steps` what it looked at.
Side Locate(const Ring& ring, Position p, uint64_t* steps) {
  RayCount ray(p);
  *steps += ring.pieces().size();
  for (const Ring::Piece& piece : ring.pieces()) {
    if (piece.box.x_max < p.x || piece.box.y_min > p.y || piece.box.y_max < p.y) continue;
    *steps += piece.end - piece.begin;
    for (size_t i = piece.begin; i < piece.end; ++i) {
      const auto [from, to] = ring.At(i);
      if (ray.Add(from, to)) return Side::kBorder;
    }
  }
  return ray.Answer();
}

enum class Meeting { kNone, kTouch, kCrossing };

Meeting MeetingOf(const Ring::Edge& a, const Ring::Edge& b) {
  if (!BoxOf(a).Meets(BoxOf(b))) return Meeting::kNone;
  // On which side of an edge a position lies.
  const auto side = [](const Ring::Edge& edge, Position p) {
    const double turn = (edge.to.x - edge.from.x) * (p.y - edge.from.y) -
                        (edge.to.y - edge.from.y) * (p.x - edge.from.x);
    return turn > 0 ? 1 : turn < 0 ? -1 : 0;
  };
  const int of_a = side(b, a.from) * side(b, a.to), of_b = side(a, b.from) * side(a, b.to);
  if (of_a > 0 || of_b > 0) return Meeting::kNone;
  return of_a < 0 && of_b < 0 ? Meeting::kCrossing : Meeting::kTouch;
}

// The middle of the widest gap between neighbours in order, or between every second pair of them.
double MiddleOfWidestGap(std::vector<double>* numbers, size_t step) {
  std::sort(numbers->begin(), numbers->end());
  double from = numbers->front(), width = 0;
  for (size_t i = 1; i < numbers->size(); i += step) {
    double gap = (*numbers)[i] - (*numbers)[i - 1];
    if (gap > width) {
      from = (*numbers)[i - 1];
      width = gap;
    }
  }
  return from + width / 2;
}

// A position well inside a ring, so that rounding does not matter where rings touch: on a level
// line that is far from all vertices, in the widest piece that the ring cuts out of it.
Position FindInside(std::span<const double> ring) {
  std::vector<double> heights, crossings;
  for (size_t i = 1; i < ring.size(); i += 2) heights.push_back(ring[i]);
  const double level = MiddleOfWidestGap(&heights, 1);
  for (size_t i = 0, before = ring.size() - 2; i < ring.size(); before = i, i += 2) {
    double from = ring[before + 1], to = ring[i + 1];
    if ((from > level) == (to > level)) continue;
    crossings.push_back(std::lerp(ring[before], ring[i], (level - from) / (to - from)));
  }
  if (crossings.empty()) return {ring[0], ring[1]};  // a ring without height
  return {MiddleOfWidestGap(&crossings, 2), level};
}

double RingArea(std::span<const double> ring) {
  double area = 0;
  size_t count = ring.size() / 2;
  // Relative to the first vertex, so that no digits are lost far from the origin.
  for (size_t i = 2; i < count; ++i) {
    area += (ring[2 * i - 2] - ring[0]) * (ring[2 * i + 1] - ring[1]) -
            (ring[2 * i] - ring[0]) * (ring[2 * i - 1] - ring[1]);
  }
  return std::abs(area) / 2;
}

Box BoxOf(std::span<const double> xy) {
  Box box;
  for (size_t i = 0; i < xy.size(); i += 2) box.Add(xy[i], xy[i + 1]);
  return box;
}

}  // namespace

Ring::Ring(std::span<const double> xy) : xy_(xy), count_(xy.size() / 2) {
  // A question looks at each piece, and at the edges of a few.
  const size_t size = std::max<size_t>(32, std::sqrt(count_));
  for (size_t begin = 0; begin < count_; begin += size) {
    Piece& piece = pieces_.emplace_back(Piece{{}, begin, std::min(begin + size, count_)});
    for (size_t i = begin; i < piece.end; ++i) {
      const auto [from, to] = At(i);
      piece.box.Add(from.x, from.y);
      piece.box.Add(to.x, to.y);
    }
  }
}

bool IsInside(std::span<const Ring> rings, Position query) {
  bool is_inside = false;
  uint64_t steps = 0;
  for (const Ring& ring : rings) {
    const Side side = Locate(ring, query, &steps);
    if (side == Side::kBorder) return true;
    if (side == Side::kInside) is_inside = !is_inside;
  }
  return is_inside;
}

bool Points::Set(uint32_t part_count, const uint32_t* first_vertices, uint32_t vertex_count,
                 const double* xy, const double* z, const double* m) {
  if (part_count == 0 || vertex_count == 0) {
    Clear();
    return true;
  }
  if (!first_vertices || !xy || first_vertices[0] != 0 ||
      first_vertices[part_count - 1] > vertex_count ||
      !std::is_sorted(first_vertices, first_vertices + part_count) ||
      !ArePositions(xy, 2 * size_t{vertex_count})) {
    return false;
  }
  Points points;
  points.first_.assign(first_vertices, first_vertices + part_count);
  points.xy_.assign(xy, xy + 2 * size_t{vertex_count});
  points.z_ = CopyMeasures(z, vertex_count);
  points.m_ = CopyMeasures(m, vertex_count);
  points.box_ = BoxOf(points.xy_);
  *this = std::move(points);
  return true;
}

bool Points::SetSeparate(uint32_t vertex_count, const double* xy, const double* z,
                         const double* m) {
  std::vector<uint32_t> first(vertex_count);
  std::iota(first.begin(), first.end(), 0);
  return Set(vertex_count, first.data(), vertex_count, xy, z, m);
}

bool Points::AreSeparate() const {
  uint32_t vertex = 0;
  return part_count() == vertex_count() &&
         std::ranges::all_of(first_, [&](uint32_t first) { return first == vertex++; });
}

// Part count, vertex count, flags 1 = z, 2 = m; then first vertices, x-y pairs, z, m.
void Points::Save(IStream* stream) const {
  SaveNumber(stream, part_count());
  SaveNumber(stream, vertex_count());
  SaveNumber<uint8_t>(stream, (z_.empty() ? 0 : 1) | (m_.empty() ? 0 : 2));
  for (uint32_t first : first_) SaveNumber(stream, first);
  for (const std::vector<double>* numbers : {&xy_, &z_, &m_}) {
    for (double number : *numbers) SaveNumber(stream, number);
  }
}

void Points::Load(IStream* stream) {
  auto parts = LoadNumber<uint32_t>(stream), vertices = LoadNumber<uint32_t>(stream);
  auto flags = LoadNumber<uint8_t>(stream);
  bool has_z = flags & 1, has_m = flags & 2;
  uint64_t size = 0, position = 0;
  Check(stream->GetSize(&size));
  Check(stream->Seek(0, IStream::kCurrent, &position));
  // Before any memory is taken.
  uint64_t needed = 4 * uint64_t{parts} + 8 * uint64_t{vertices} * (2 + has_z + has_m);
  if (position > size || needed > size - position) throw StatusError{E_FAIL};
  std::vector<uint32_t> first(parts);
  for (uint32_t& vertex : first) vertex = LoadNumber<uint32_t>(stream);
  std::vector<double> xy(2 * size_t{vertices}), z(has_z ? vertices : 0), m(has_m ? vertices : 0);
  for (std::vector<double>* numbers : {&xy, &z, &m}) {
    for (double& number : *numbers) number = LoadNumber<double>(stream);
  }
  if (!Set(parts, first.data(), vertices, xy.data(), has_z ? z.data() : nullptr,
           has_m ? m.data() : nullptr)) {
    throw StatusError{E_FAIL};
  }
}

bool Points::IsZComplete() const {
  return vertex_count() == 0 || (!z_.empty() && std::none_of(z_.begin(), z_.end(), [](double z) {
           return std::isnan(z);
         }));
}

bool Points::IsEqual(const Points& other) const {
  return first_ == other.first_ && xy_ == other.xy_ && AreSame(z_, other.z_) &&
         AreSame(m_, other.m_);
}

bool Points::Convert(const Conversion& conversion) {
  std::vector<double> xy = xy_;
  for (size_t i = 0; i < xy.size(); i += 2) {
    if (!conversion.Convert(&xy[i], &xy[i + 1])) return false;
  }
  xy_ = std::move(xy);
  box_ = BoxOf(xy_);
  return true;
}

Position Points::NearestVertex(Position query) const {
  Position nearest{xy_[0], xy_[1]};
  for (size_t i = 2; i < xy_.size(); i += 2) {
    Position vertex{xy_[i], xy_[i + 1]};
    if (SquaredDistance(query, vertex) < SquaredDistance(query, nearest)) nearest = vertex;
  }
  return nearest;
}

// Calls visit(from, to) for the segments in order until it answers false.
template <class Visit>
void Points::VisitSegments(bool are_rings, Visit visit) const {
  for (uint32_t part = 0; part < part_count(); ++part) {
    std::span<const double> line = xy(part);
    if (line.empty()) continue;
    size_t start = are_rings ? line.size() - 2 : 0;
    Position from{line[start], line[start + 1]};
    for (size_t i = are_rings ? 0 : 2; i < line.size(); i += 2) {
      Position to{line[i], line[i + 1]};
      if (!visit(from, to)) return;
      from = to;
    }
  }
}

Position Points::NearestOnSegments(Position query, bool are_rings) const {
  // Counts for parts of one vertex too, which have no segment.
  Position nearest = NearestVertex(query);
  double least = SquaredDistance(query, nearest);
  VisitSegments(are_rings, [&](Position from, Position to) {
    Position candidate = NearestOnSegment(from, to, query);
    double distance = SquaredDistance(query, candidate);
    if (distance < least) {
      least = distance;
      nearest = candidate;
    }
    return true;
  });
  return nearest;
}

std::vector<Ring> Points::Rings() const {
  std::vector<Ring> rings;
  for (uint32_t part = 0; part < part_count(); ++part) {
    if (begin(part) < end(part)) rings.emplace_back(xy(part));
  }
  return rings;
}

Position Points::Midpoint() const {
  double total = 0;
  VisitSegments(false, [&](Position from, Position to) {
    total += std::hypot(to.x - from.x, to.y - from.y);
    return true;
  });
  double left = total / 2;
  Position middle{xy_[0], xy_[1]};
  VisitSegments(false, [&](Position from, Position to) {
    double length = std::hypot(to.x - from.x, to.y - from.y);
    double t = length > 0 ? std::min(left / length, 1.0) : 0;
    middle = {std::lerp(from.x, to.x, t), std::lerp(from.y, to.y, t)};
    left -= length;
    return left > 0;
  });
  return middle;
}

std::vector<std::vector<uint32_t>> Points::GroupRings() const {
  struct Member {
    uint32_t part;
    double area;
    Box box;
    std::optional<Position> inside = {};  // once it is asked for
    std::optional<Ring> edges = {};       // the same
    Member* around = nullptr;             // the smallest ring that holds this one
    bool is_hole = false;
    size_t group = 0;
  };
  std::vector<Member> rings;
  for (uint32_t part = 0; part < part_count(); ++part) {
    if (begin(part) < end(part)) rings.push_back({part, RingArea(xy(part)), BoxOf(xy(part))});
  }
  // From left to right, with the rings that are not yet passed: a country of ten thousands of
  // islands must not compare each with all others.
  auto is_larger = [](const Member& a, const Member& b) {
    return a.area != b.area ? a.area > b.area : a.part < b.part;
  };
  std::sort(rings.begin(), rings.end(), [&](const Member& a, const Member& b) {
    return a.box.x_min != b.box.x_min ? a.box.x_min < b.box.x_min : is_larger(a, b);
  });
  constexpr uint64_t kMostSteps = 3'000'000'000;  // some seconds
  uint64_t steps = 0;
  std::vector<Member*> open;  // from the smallest to the largest
  for (Member& ring : rings) {
    std::erase_if(open, [&](const Member* other) { return other->box.x_max < ring.box.x_min; });
    const auto larger = std::partition_point(
        open.begin(), open.end(), [&](const Member* other) { return !is_larger(*other, ring); });
    steps += open.size();
    for (auto other = larger; other != open.end() && !ring.around; ++other) {
      if (!(*other)->box.Contains(ring.box)) continue;
      if (!ring.inside) ring.inside = FindInside(xy(ring.part));
      if (!(*other)->edges) (*other)->edges.emplace(xy((*other)->part));
      if (Locate(*(*other)->edges, *ring.inside, &steps) != Side::kOutside) ring.around = *other;
      if (steps > kMostSteps) throw StatusError{E_FAIL};
    }
    open.insert(larger, &ring);
  }
  // Outer rings first, so that each one's surroundings are settled before it.
  std::vector<Member*> by_size(rings.size());
  std::transform(rings.begin(), rings.end(), by_size.begin(), [](Member& ring) { return &ring; });
  std::sort(by_size.begin(), by_size.end(),
            [&](const Member* a, const Member* b) { return is_larger(*a, *b); });
  std::vector<std::vector<uint32_t>> groups;
  for (Member* ring : by_size) {
    ring->is_hole = ring->around && !ring->around->is_hole;
    if (ring->is_hole) {
      ring->group = ring->around->group;
    } else {
      ring->group = groups.size();
      groups.emplace_back();
    }
    groups[ring->group].push_back(ring->part);
  }
  // In the given order, so that a shape read from a polygon's binary form is written as it was.
  for (std::vector<uint32_t>& group : groups) std::sort(group.begin() + 1, group.end());
  std::sort(groups.begin(), groups.end());
  return groups;
}

bool Points::AreRingsTangled() const {
  constexpr uint32_t kFewVertices = 500;  // they cannot cross often enough
  if (vertex_count() <= kFewVertices) return false;
  // Each piece between two crossings becomes a line in GEOS, which takes a kilobyte.
  constexpr uint64_t kMostCost = 2'000'000, kCrossing = 20;
  constexpr uint64_t kMostSteps =
      1'000'000'000;  // some seconds; a million vertices take 50 million
  uint64_t cost = 0, steps = 0;
  const std::vector<Ring> rings = Rings();
  struct Place {
    const Ring* ring;
    const Ring::Piece* piece;
  };
  std::vector<Place> places, open;
  for (const Ring& ring : rings) {
    for (const Ring::Piece& piece : ring.pieces()) places.push_back({&ring, &piece});
  }
  std::sort(places.begin(), places.end(),
            [](const Place& a, const Place& b) { return a.piece->box.x_min < b.piece->box.x_min; });
  std::vector<size_t> edges, others;
  const auto find_edges = [&](const Place& place, const Box& box, std::vector<size_t>* found) {
    found->clear();
    for (size_t i = place.piece->begin; i < place.piece->end; ++i) {
      if (BoxOf(place.ring->At(i)).Meets(box)) found->push_back(i);
    }
    steps += place.piece->end - place.piece->begin;
  };
  for (const Place& place : places) {
    std::erase_if(
        open, [&](const Place& other) { return other.piece->box.x_max < place.piece->box.x_min; });
    open.push_back(place);
    steps += open.size();
    for (const Place& other : open) {
      const Box common = place.piece->box.CommonPart(other.piece->box);
      if (common.IsEmpty()) continue;
      find_edges(place, common, &edges);
      if (!edges.empty()) find_edges(other, common, &others);
      steps += edges.size() * others.size();
      for (const size_t i : edges) {
        for (const size_t k : others) {
          if (place.ring == other.ring && place.ring->AreNeighbours(i, k)) continue;
          const Meeting meeting = MeetingOf(place.ring->At(i), other.ring->At(k));
          cost += meeting == Meeting::kCrossing ? kCrossing : meeting == Meeting::kTouch;
        }
      }
      if (cost > kMostCost || steps > kMostSteps) return true;
    }
  }
  return false;
}

}  // namespace Vrel
