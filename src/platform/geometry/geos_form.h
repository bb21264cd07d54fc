// The points of one geometry in the form of GEOS, made by the first test and kept until Reset:
// one shape is tested against many others. Any number of threads may use it.
#ifndef PLATFORM_GEOMETRY_GEOS_FORM_H_
#define PLATFORM_GEOMETRY_GEOS_FORM_H_

#include <memory>
#include <mutex>

#include "platform/geometry/points.h"

struct GEOSGeom_t;
struct GEOSPrepGeom_t;

namespace Vrel {

class GeosForm {
 public:
  // The points stay the caller's and must outlive the form.
  GeosForm(const Points& points, IGeometry::Type type) : points_(points), type_(type) {}
  void Reset();  // after each change of the points
  const Points& points() const { return points_; }

  // Rings only: the position is inside an odd number of them, or on one.
  bool Holds(Position position) const;
  // Of geometries that are not empty.
  bool Covers(const Shape& other) const;
  bool Meets(const Shape& other) const;
  // For many shapes asked about one box: keeps nothing.
  bool MeetsBoxOnce(const Box& box) const;
  // The centroid when it lies inside, else a point inside.
  Position LabelPoint() const;

 private:
  struct Destroy {
    void operator()(GEOSGeom_t* geometry) const;
    void operator()(const GEOSPrepGeom_t* prepared) const;
  };
  using Geometry = std::unique_ptr<GEOSGeom_t, Destroy>;
  class Session;
  // Ready for questions; the lock is held.
  const GEOSPrepGeom_t* Prepare(Session& session) const;

  const Points& points_;
  const IGeometry::Type type_;
  mutable std::mutex lock_;  // guards the next ones
  mutable Geometry geometry_;
  mutable std::unique_ptr<const GEOSPrepGeom_t, Destroy> prepared_;  // refers to the geometry
  mutable std::vector<Ring> rings_;                                  // for Holds
};

}  // namespace Vrel

#endif  // PLATFORM_GEOMETRY_GEOS_FORM_H_
