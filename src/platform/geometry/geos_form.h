// The points of one geometry in the form of GEOS, made by the first test and kept until Reset:
// one shape is tested against many others. Any number of threads may use it.
#ifndef PLATFORM_GEOMETRY_GEOS_FORM_H_
#define PLATFORM_GEOMETRY_GEOS_FORM_H_

#include <atomic>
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
  struct Prepared {
    Geometry geometry;
    std::unique_ptr<const GEOSPrepGeom_t, Destroy> questions;  // refers to the geometry
  };
  // Ready for questions; the lock is held.
  const GEOSPrepGeom_t* Prepare(Session& session) const;

  const Points& points_;
  const IGeometry::Type type_;
  mutable std::atomic<int> loops_{0};  // calls of Holds that were answered without an index
  mutable std::mutex lock_;
  mutable Prepared prepared_;
  mutable Prepared edges_;  // the rings as they are, for Holds
};

}  // namespace Vrel

#endif  // PLATFORM_GEOMETRY_GEOS_FORM_H_
