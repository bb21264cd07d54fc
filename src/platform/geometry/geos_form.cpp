/*
 * Turns stored points and boxes into GEOS geometries and answers from them whether shapes cover or
 * meet one another and where a label can go. A Session holds the GEOS handle for one call and
 * builds the geometries, repairing invalid polygons on the way. Covers, Meets and LabelPoint share
 * one prepared geometry, which Prepare builds at the first question and which stays until Reset;
 * lock_ guards it. Holds works without GEOS, on rings kept in the same way. Failures in GEOS leave
 * as exceptions.
 */
#include "platform/geometry/geos_form.h"

#define GEOS_USE_ONLY_R_API
#include <geos_c.h>

#include <new>
#include <stdexcept>

#include "platform/system/late_function.h"

namespace Vrel {

VREL_LATE(VREL_LIBRARY_GEOS, GEOSCoordSeq_copyFromBuffer_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSGeomGetX_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSGeomGetY_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSGeomTypeId_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSGeom_clone_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSGeom_createCollection_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSGeom_createLineString_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSGeom_createLinearRing_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSGeom_createPointFromXY_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSGeom_createPolygon_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSGeom_createRectangle_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSGeom_destroy_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSGeom_getDimensions_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSGetCentroid_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSGetGeometryN_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSGetNumGeometries_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSIntersects_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSMakeValid_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSPointOnSurface_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSPrepare_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSPreparedContains_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSPreparedCovers_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSPreparedGeom_destroy_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSPreparedIntersects_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOS_finish_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOS_init_r);
VREL_LATE(VREL_LIBRARY_GEOS, GEOSisValid_r);

// One piece of work with GEOS: its handle serves one thread at a time, and making one is cheap.
// A failure inside GEOS becomes an exception.
class GeosForm::Session {
 public:
  Session() : handle_(GEOS_init_r()) {
    if (!handle_) throw std::bad_alloc();
  }
  ~Session() { GEOS_finish_r(handle_); }
  // A copy would finish the same handle a second time in its destructor.
  Session(const Session&) = delete;
  Session& operator=(const Session&) = delete;
  operator GEOSContextHandle_t() const { return handle_; }

  // GEOS reports a failed construction by a null pointer. The result owns the geometry from here
  // on, so an exception later in the work frees it.
  static Geometry Own(GEOSGeometry* geometry) {
    if (!geometry) throw std::runtime_error("GEOS cannot make the geometry");
    return Geometry(geometry);
  }
  // GEOS predicates return 0 or 1, and 2 after an internal exception. Taken as a plain truth
  // value, that 2 would read as yes.
  static bool Answer(char answer) {
    if (answer != 0 && answer != 1) throw std::runtime_error("GEOS cannot answer");
    return answer == 1;
  }

  // A shape without a form is a plain box, and its box is all there is to convert.
  Geometry FromShape(const Shape& shape) {
    return shape.form() ? FromPoints(shape.form()->points_, shape.form()->type_)
                        : FromBox(shape.GetBox());
  }
  // A box without width or height becomes a line or a point: as a polygon it would be covered by
  // a shape and disjoint from it at once.
  Geometry FromBox(const Box& box) {
    if (box.x_min < box.x_max && box.y_min < box.y_max) {
      return Own(GEOSGeom_createRectangle_r(handle_, box.x_min, box.y_min, box.x_max, box.y_max));
    }
    if (box.x_min == box.x_max && box.y_min == box.y_max) {
      return Own(GEOSGeom_createPointFromXY_r(handle_, box.x_min, box.y_min));
    }
    // One side has no length here: the box 0, 2 to 10, 2 becomes the line from (0, 2) to (10, 2).
    const double xy[] = {box.x_min, box.y_min, box.x_max, box.y_max};
    return Own(GEOSGeom_createLineString_r(handle_, Sequence(xy)));
  }
  // Parts of a line without vertices are left out. A multipoint part is read without such a test,
  // so each must hold its one point.
  Geometry FromPoints(const Points& points, IGeometry::Type type) {
    if (type == IGeometry::kPolygon) return FromRings(points);
    std::vector<Geometry> parts;
    for (uint32_t part = 0; part < points.part_count(); ++part) {
      std::span<const double> xy = points.xy(part);
      if (type == IGeometry::kMultipoint) {
        parts.push_back(Own(GEOSGeom_createPointFromXY_r(handle_, xy[0], xy[1])));
      } else if (xy.size() == 2) {
        // A line of one vertex is one without length.
        const double twice[] = {xy[0], xy[1], xy[0], xy[1]};
        parts.push_back(Own(GEOSGeom_createLineString_r(handle_, Sequence(twice))));
      } else if (!xy.empty()) {
        parts.push_back(Own(GEOSGeom_createLineString_r(handle_, Sequence(xy))));
      }
    }
    return Collect(type == IGeometry::kMultipoint ? GEOS_MULTIPOINT : GEOS_MULTILINESTRING,
                   std::move(parts));
  }

 private:
  Geometry FromRings(const Points& points) {
    // Stands before the grouping and all GEOS work, so that such a shape is refused early.
    if (points.AreRingsTangled()) throw std::runtime_error("The rings cross too often");
    // GEOS compares each hole with all vertices of its outer ring.
    constexpr uint64_t kMostSteps = 30'000'000'000;  // some minutes
    uint64_t steps = 0;
    std::vector<Geometry> polygons;
    for (const std::vector<uint32_t>& group : points.GroupRings()) {
      // group[0] is the outer ring and the rest are its holes; xy holds two numbers per vertex. An
      // outer ring of 1,000,000 vertices with 30,000 holes adds 30,000,000,000 steps, which just
      // passes; one hole more is refused. The sum runs over all groups of the shape.
      steps += (group.size() - 1) * (points.xy(group[0]).size() / 2);
      if (steps > kMostSteps) throw std::runtime_error("A ring has too many holes");
      std::vector<Geometry> rings;
      for (uint32_t part : group) rings.push_back(Ring(points.xy(part)));
      // The shell has to leave the vector before the release, since what remains there is handed
      // over as holes.
      Geometry shell = std::move(rings.front());
      rings.erase(rings.begin());
      std::vector<GEOSGeometry*> holes = Release(&rings);
      polygons.push_back(Own(GEOSGeom_createPolygon_r(handle_, shell.release(), holes.data(),
                                                      static_cast<unsigned>(holes.size()))));
    }
    Geometry area = Collect(GEOS_MULTIPOLYGON, std::move(polygons));
    // Only an invalid area pays for the repair, whose result may be of another type and so goes
    // through WithoutRemains.
    if (Answer(GEOSisValid_r(handle_, area.get()))) return area;
    return WithoutRemains(Own(GEOSMakeValid_r(handle_, area.get())));
  }

  // Closed, and long enough to pass as a ring when its vertices are too few: the repair makes a
  // line or a point of it.
  Geometry Ring(std::span<const double> xy) {
    std::vector<double> closed(xy.begin(), xy.end());
    // Eight numbers are four vertices, the least GEOS takes for a ring in every version. The
    // vertices (0, 0), (5, 0) get (0, 0) twice; a closed ring of four vertices gets nothing. Needs
    // at least one vertex, as the first one is what is appended.
    while (closed.size() < 8 || closed[closed.size() - 2] != xy[0] || closed.back() != xy[1]) {
      closed.insert(closed.end(), {xy[0], xy[1]});
    }
    return Own(GEOSGeom_createLinearRing_r(handle_, Sequence(closed)));
  }

  GEOSCoordSequence* Sequence(std::span<const double> xy) {
    // Copies the numbers, so callers may pass local arrays. The two zeros say that the buffer has
    // neither z nor m. The sequence is a bare pointer that the caller must pass straight to a GEOS
    // create function, which takes it over.
    GEOSCoordSequence* sequence = GEOSCoordSeq_copyFromBuffer_r(
        handle_, xy.data(), static_cast<unsigned>(xy.size() / 2), 0, 0);
    if (!sequence) throw std::bad_alloc();
    return sequence;
  }

  // A repair may leave lines and points beside the areas; only what has the highest dimension
  // stays, since GEOS has no relations for mixed collections.
  Geometry WithoutRemains(Geometry geometry) {
    if (GEOSGeomTypeId_r(handle_, geometry.get()) != GEOS_GEOMETRYCOLLECTION) return geometry;
    // The dimension of a collection is the highest among its parts: for a polygon with a stray
    // line it is 2, so the polygon stays and the line goes.
    int dimension = GEOSGeom_getDimensions_r(handle_, geometry.get());
    std::vector<Geometry> kept;
    KeepParts(geometry.get(), dimension, &kept);
    return Collect(dimension == 2   ? GEOS_MULTIPOLYGON
                   : dimension == 1 ? GEOS_MULTILINESTRING
                                    : GEOS_MULTIPOINT,
                   std::move(kept));
  }

  // Collections may lie in one another. A part of another kind than GEOS expects would crash it.
  void KeepParts(const GEOSGeometry* geometry, int dimension, std::vector<Geometry>* kept) {
    // The type numbers below GEOS_MULTIPOINT are the single kinds: point, line, ring and polygon.
    // Anything from there on is a collection and is taken apart by recursion.
    if (GEOSGeomTypeId_r(handle_, geometry) < GEOS_MULTIPOINT) {
      if (GEOSGeom_getDimensions_r(handle_, geometry) != dimension) return;
      // The part still belongs to the collection it lies in, which is destroyed after the repair;
      // a clone can be owned separately.
      kept->push_back(Own(GEOSGeom_clone_r(handle_, geometry)));
      return;
    }
    for (int i = 0; i < GEOSGetNumGeometries_r(handle_, geometry); ++i) {
      KeepParts(GEOSGetGeometryN_r(handle_, geometry, i), dimension, kept);
    }
  }

  Geometry Collect(int type, std::vector<Geometry> parts) {
    // A single part is returned as it is, so callers get a polygon or line and not always a multi
    // form. No parts at all give an empty collection of the type asked for.
    if (parts.size() == 1) return std::move(parts.front());
    std::vector<GEOSGeometry*> raw = Release(&parts);
    return Own(
        GEOSGeom_createCollection_r(handle_, type, raw.data(), static_cast<unsigned>(raw.size())));
  }

  // For GEOS functions that take their arguments over, also when they fail.
  static std::vector<GEOSGeometry*> Release(std::vector<Geometry>* geometries) {
    std::vector<GEOSGeometry*> raw(geometries->size());
    std::transform(geometries->begin(), geometries->end(), raw.begin(),
                   [](Geometry& geometry) { return geometry.release(); });
    return raw;
  }

  GEOSContextHandle_t handle_;
};

// Opens a handle of its own because a geometry kept in the form outlives the Session that built
// it.
void GeosForm::Destroy::operator()(GEOSGeom_t* geometry) const {
  GEOSContextHandle_t handle = GEOS_init_r();
  GEOSGeom_destroy_r(handle, geometry);
  GEOS_finish_r(handle);
}

void GeosForm::Destroy::operator()(const GEOSPrepGeom_t* prepared) const {
  GEOSContextHandle_t handle = GEOS_init_r();
  GEOSPreparedGeom_destroy_r(handle, prepared);
  GEOS_finish_r(handle);
}

void GeosForm::Reset() {
  // The prepared geometry refers to geometry_ and has to go first. No lock is taken, so no other
  // thread may be using the form meanwhile.
  prepared_.reset();
  geometry_.reset();
  rings_.clear();
}

// The caller must hold lock_, since this fills members even though it is const. prepared_ alone
// marks the work as done: if preparing fails, the next call builds both again.
const GEOSPrepGeom_t* GeosForm::Prepare(Session& session) const {
  if (!prepared_) {
    geometry_ = session.FromPoints(points_, type_);
    prepared_.reset(GEOSPrepare_r(session, geometry_.get()));
    if (!prepared_) throw std::bad_alloc();
  }
  return prepared_.get();
}

bool GeosForm::Holds(Position position) const {
  {
    // The lock covers only the test and the building. The inside test runs after it, so several
    // threads can test positions at once.
    std::lock_guard guard(lock_);
    if (rings_.empty()) rings_ = points_.Rings();
  }
  return IsInside(rings_, position);
}

bool GeosForm::Covers(const Shape& other) const {
  Session session;
  // Converted before the lock is taken, so that other threads don't wait for it. The box is not
  // cut to this shape as in Meets: cutting would drop just the part that lies outside and turn a
  // no into a yes.
  Geometry geometry = session.FromShape(other);
  std::lock_guard guard(lock_);
  return Session::Answer(GEOSPreparedCovers_r(session, Prepare(session), geometry.get()));
}

bool GeosForm::Meets(const Shape& other) const {
  Session session;
  // A box may be infinite; its part near this shape is enough.
  Geometry geometry = other.form() ? session.FromShape(other)
                                   : session.FromBox(other.GetBox().CommonPart(points_.box()));
  std::lock_guard guard(lock_);
  return Session::Answer(GEOSPreparedIntersects_r(session, Prepare(session), geometry.get()));
}

// For a single question: builds its geometry locally and keeps nothing, so it needs neither the
// lock nor a preparation.
bool GeosForm::MeetsBoxOnce(const Box& box) const {
  const std::vector<double>& xy = points_.xy();
  for (size_t i = 0; i < xy.size(); i += 2) {
    // A vertex in the box settles it without GEOS. What is left are edges that pass through the
    // box and a box inside an area: the box 4 to 6 in a square 0 to 10 holds no corner, yet they
    // meet.
    if (box.Contains({xy[i], xy[i + 1], xy[i], xy[i + 1]})) return true;
  }
  Session session;
  Geometry rectangle = session.FromBox(box.CommonPart(points_.box()));
  Geometry geometry = session.FromPoints(points_, type_);
  return Session::Answer(GEOSIntersects_r(session, rectangle.get(), geometry.get()));
}

Position GeosForm::LabelPoint() const {
  Session session;
  std::lock_guard guard(lock_);
  // Has to come before the centroid, because it is what fills geometry_. The lock stays to the end
  // as geometry_ is used throughout.
  const GEOSPreparedGeometry* prepared = Prepare(session);
  Geometry point = Session::Own(GEOSGetCentroid_r(session, geometry_.get()));
  // The centroid of a U-shaped area can fall in the gap. Contains also says no for a point on the
  // border, so that case takes the point on the surface too.
  if (!Session::Answer(GEOSPreparedContains_r(session, prepared, point.get()))) {
    point = Session::Own(GEOSPointOnSurface_r(session, geometry_.get()));
  }
  Position position;
  // GEOS returns 1 for a coordinate it could read; any other answer means there is no usable
  // point.
  if (GEOSGeomGetX_r(session, point.get(), &position.x) != 1 ||
      GEOSGeomGetY_r(session, point.get(), &position.y) != 1) {
    throw std::runtime_error("no point inside");
  }
  return position;
}

}  // namespace Vrel
