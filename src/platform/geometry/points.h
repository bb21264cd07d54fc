// The parts and vertices of a multipoint, line or polygon: plain arrays and what is computed on
// them. Parts of a polygon are rings; whether the first vertex comes again at the end of a ring
// does not matter.
#ifndef PLATFORM_GEOMETRY_POINTS_H_
#define PLATFORM_GEOMETRY_POINTS_H_

#include <cstdint>
#include <span>
#include <vector>

#include "platform/geometry/shape.h"

namespace Vrel {

// A closed ring in pieces, so that a question about a large one looks at few of its edges. The coordinates stay
// the caller's.
class Ring {
 public:
  struct Edge {
    Position from, to;
  };
  struct Piece {  // some neighbouring edges
    Box box;
    size_t begin, end;
  };
  explicit Ring(std::span<const double> xy);

  // The edge that ends at the vertex.
  Edge At(size_t vertex) const {
    const size_t before = vertex == 0 ? count_ - 1 : vertex - 1;
    return {{xy_[2 * before], xy_[2 * before + 1]}, {xy_[2 * vertex], xy_[2 * vertex + 1]}};
  }
  bool AreNeighbours(size_t edge, size_t other) const {
    const size_t distance = edge > other ? edge - other : other - edge;
    return distance <= 1 || distance + 1 == count_;
  }
  const std::vector<Piece>& pieces() const { return pieces_; }

 private:
  std::span<const double> xy_;
  size_t count_;
  std::vector<Piece> pieces_;
};
// Whether a position is inside an odd number of rings, or on one.
bool IsInside(std::span<const Ring> rings, Position query);

class Points {
 public:
  // The arguments of IPointCollection::SetPoints. False, and nothing changed, when a part begins
  // outside the vertices or before its forerunner, or a position is not finite or beyond 1e100.
  bool Set(uint32_t part_count, const uint32_t* first_vertices, uint32_t vertex_count,
           const double* xy, const double* z, const double* m);
  // One part per vertex.
  bool SetSeparate(uint32_t vertex_count, const double* xy, const double* z, const double* m);
  bool AreSeparate() const;
  void Clear() { *this = {}; }
  void Save(IStream* stream) const;
  void Load(IStream* stream);

  uint32_t part_count() const { return static_cast<uint32_t>(first_.size()); }
  uint32_t vertex_count() const { return static_cast<uint32_t>(xy_.size() / 2); }
  const std::vector<uint32_t>& first_vertices() const { return first_; }
  uint32_t begin(uint32_t part) const { return first_[part]; }
  uint32_t end(uint32_t part) const {
    return part + 1 < first_.size() ? first_[part + 1] : vertex_count();
  }
  // x-y pairs of one part.
  std::span<const double> xy(uint32_t part) const {
    return std::span(xy_).subspan(2 * size_t{begin(part)}, 2 * size_t{end(part) - begin(part)});
  }
  const std::vector<double>& xy() const { return xy_; }
  double z(uint32_t vertex) const { return z_.empty() ? kMissing : z_[vertex]; }
  double m(uint32_t vertex) const { return m_.empty() ? kMissing : m_[vertex]; }

  bool IsZComplete() const;
  void FillZ(double z) { z_.assign(std::isnan(z) ? 0 : vertex_count(), z); }
  bool IsEqual(const Points& other) const;
  const Box& box() const { return box_; }
  bool Convert(const Conversion& conversion);  // all or nothing

  // The nearest vertex, or the nearest position on the segments of each part, closed to rings or
  // not. There must be a vertex.
  Position NearestVertex(Position query) const;
  Position NearestOnSegments(Position query, bool are_rings) const;
  std::vector<Ring> Rings() const;  // without those that have no vertices
  // Half way over all parts, gaps not counted. There must be a vertex.
  Position Midpoint() const;

  // Rings as polygons with holes: of each group the first one is the outer ring, the others are
  // its holes. A ring in a hole begins a group of its own. Rings without vertices are left out.
  // Throws E_FAIL for rings of which so many lie around each other that it would take minutes.
  std::vector<std::vector<uint32_t>> GroupRings() const;
  // Whether rings cross and touch each other and themselves so often that GEOS would need hours and
  // all memory to repair them. True shapes do so now and then.
  bool AreRingsTangled() const;

 private:
  template <class Visit>
  void VisitSegments(bool are_rings, Visit visit) const;

  std::vector<uint32_t> first_;  // first vertex of each part
  std::vector<double> xy_;
  std::vector<double> z_;  // empty: all missing
  std::vector<double> m_;  // the same
  Box box_;
};

}  // namespace Vrel

#endif  // PLATFORM_GEOMETRY_POINTS_H_
