// The classes of multipoints, lines and polygons.
#ifndef PLATFORM_GEOMETRY_POINT_COLLECTION_H_
#define PLATFORM_GEOMETRY_POINT_COLLECTION_H_

#include "platform/geometry/geos_form.h"
#include "platform/geometry/points.h"
#include "platform/geometry/shape.h"

namespace Vrel {

// What the three classes share; kType picks the behaviour where they differ. form_ keeps a
// geometry made from points_, so a change of positions has to be followed by form_.Reset(), or
// later questions are answered from the old shape.
template <class Self, IGeometry::Type kType, class... MoreFaces>
class PointCollection : public GeometryObject<Self, IPointCollection, MoreFaces...> {
 public:
  IGeometry::Type type() const override { return kType; }
  Box GetBox() const override { return points_.box(); }
  const GeosForm* form() const override { return &form_; }
  const Points& points() const { return points_; }
  void SetPoints(Points points) {
    // The move replaces the contents of points_, not the object, so the reference that form_ holds
    // stays good.
    points_ = std::move(points);
    form_.Reset();
  }

  HRESULT SetEmpty() override {
    SetPoints(Points());
    return S_OK;
  }
  HRESULT IsZComplete(VARIANT_BOOL* out) override { return HandOut(points_.IsZComplete(), out); }
  HRESULT FillZ(double z) override {
    // Each vertex gets the same z; NaN drops the array instead, and all z are missing again.
    return Guard([&] { points_.FillZ(z); });
  }

  HRESULT SetPoints(uint32_t part_count, const uint32_t* first_vertices, uint32_t vertex_count,
                    const double* xy, const double* z, const double* m) override {
    return Guard([&] {
      // Filled aside first: bad input returns E_INVALIDARG while the old points and their form
      // stay in use.
      Points points;
      // A multipoint ignores the caller's parts and makes one per vertex: three vertices give the
      // first vertices 0, 1, 2.
      bool is_good = kType == IGeometry::kMultipoint
                         ? points.SetSeparate(vertex_count, xy, z, m)
                         : points.Set(part_count, first_vertices, vertex_count, xy, z, m);
      if (!is_good) return E_INVALIDARG;
      SetPoints(std::move(points));
      return S_OK;
    });
  }
  HRESULT GetCounts(uint32_t* parts, uint32_t* vertices) override {
    if (!parts || !vertices) return E_POINTER;
    *parts = points_.part_count();
    *vertices = points_.vertex_count();
    return S_OK;
  }
  HRESULT GetPoints(uint32_t* first_vertices, double* xy, double* z, double* m) override {
    // Each array may be null and is then skipped. The others need room by GetCounts: one entry per
    // part, two numbers per vertex in xy, one per vertex in z and m.
    if (first_vertices) std::ranges::copy(points_.first_vertices(), first_vertices);
    if (xy) std::ranges::copy(points_.xy(), xy);
    for (uint32_t i = 0; i < points_.vertex_count(); ++i) {
      if (z) z[i] = points_.z(i);
      if (m) m[i] = points_.m(i);
    }
    return S_OK;
  }
  HRESULT GetMidpoint(IPoint** out) override {
    return GuardOut(out, [&] {
      // Midpoint reads the first vertex without a test, so an empty line must stop here.
      if (kType != IGeometry::kLine || points_.vertex_count() == 0) return E_FAIL;
      return MakePoint(points_.Midpoint(), this->reference_).CopyTo(out);
    });
  }

  void CopyNumbers(const Self& other) { SetPoints(other.points_); }
  bool EqualNumbers(const Self& other) const { return points_.IsEqual(other.points_); }
  void SaveNumbers(IStream* stream) const { points_.Save(stream); }
  void LoadNumbers(IStream* stream) {
    points_.Load(stream);
    // The parts of a multipoint must begin at 0, 1, 2 and so on; a stream with three vertices in
    // parts that begin at 0 and 2 is refused.
    if (kType == IGeometry::kMultipoint && !points_.AreSeparate()) throw StatusError{E_FAIL};
  }

 private:
  bool Convert(const Conversion& conversion) override {
    // A failed conversion has changed no position, so the form still fits and is kept.
    if (!points_.Convert(conversion)) return false;
    form_.Reset();
    return true;
  }
  Position GetNearest(Position query) const override {
    if (kType == IGeometry::kMultipoint) return points_.NearestVertex(query);
    bool is_area = kType == IGeometry::kPolygon;
    // A query inside a polygon is its own nearest position. For a square from 0 to 10, (5, 5)
    // gives itself and (12, 5) gives (10, 5) on the border. Lines are not closed, so is_area is
    // false for them.
    return is_area && form_.Holds(query) ? query : points_.NearestOnSegments(query, is_area);
  }

  Points points_;
  // Refers to points_ of this same object, which is declared before it and so outlives it.
  GeosForm form_{points_, kType};
};

class Multipoint final : public PointCollection<Multipoint, IGeometry::kMultipoint> {
 public:
  static constexpr GUID kClass = kMultipointClass;
};

class Line final : public PointCollection<Line, IGeometry::kLine> {
 public:
  static constexpr GUID kClass = kLineClass;
};

class Polygon final : public PointCollection<Polygon, IGeometry::kPolygon, IArea> {
 public:
  static constexpr GUID kClass = kPolygonClass;

  HRESULT GetLabelPoint(IPoint** out) override {
    return GuardOut(out, [&] {
      // An empty polygon has no place for a label, so the form is not asked.
      if (GetBox().IsEmpty()) return E_FAIL;
      return MakePoint(form()->LabelPoint(), reference_).CopyTo(out);
    });
  }
};

}  // namespace Vrel

#endif  // PLATFORM_GEOMETRY_POINT_COLLECTION_H_
