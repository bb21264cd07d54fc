/*
 * Builds framework geometries and spatial references from those of the engine. For a shape,
 * ShapePoints reads all points at once and their number picks the builder: a point for none or
 * one, a line or polygon for more. Both public functions finish their result in a local pointer
 * and detach it into `out` last, so a step that fails hands out no half-built object.
 */
#include "module/shapes/shape_conversion.h"

#include "interfaces/index/search/coordref.h"
#include "module/shapes/shape_points.h"
#include "platform/com/com_object.h"
#include "platform/core/values.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

namespace {

ComPtr<IGeometry> MakePoint(const ShapePoints& points) {
  ComPtr<IPoint> point;
  Check(CreateInstance(kPointClass, point.Out()));
  if (points.point_count() == 0) return point;
  Check(point->SetXY(points.xy()[0], points.xy()[1]));
  if (points.z()) {
    Check(point->SetHasZ(VARIANT_TRUE));
    Check(point->SetZ(points.z()[0]));
  }
  if (points.m()) {
    Check(point->SetHasM(VARIANT_TRUE));
    Check(point->SetM(points.m()[0]));
  }
  return point;
}

ComPtr<IGeometry> MakeLineOrPolygon(const ShapePoints& points, bool polygon) {
  ComPtr<IPointCollection> line;
  Check(CreateInstance(polygon ? kPolygonClass : kLineClass, line.Out()));
  // A shape without parts gives an empty line or polygon.
  if (points.part_count() == 0) return line;
  Check(line->SetPoints(points.part_count(), points.starts(), points.point_count(), points.xy(),
                        points.z(), nullptr));
  if (points.z()) Check(line->SetHasZ(VARIANT_TRUE));
  return line;
}

}  // namespace

HRESULT ShapeConversion::ToFrameworkGeometry(IPrimitiveShape* shape, ISpatialReference* reference,
                                             IGeometry** out) {
  return GuardOut(out, [&] {
    ShapePoints points;
    // Asks for m because a single point keeps it, and the number of points is known only after
    // reading.
    Check(points.Read(shape, true));
    bool polygon = false;
    // Only several points can form a polygon, so the shape is not asked otherwise.
    if (points.point_count() > 1) Check(shape->IsPolygon(&polygon));
    ComPtr<IGeometry> geometry =
        points.point_count() > 1 ? MakeLineOrPolygon(points, polygon) : MakePoint(points);
    Check(geometry->SetSpatialReference(reference));
    *out = geometry.Detach();
  });
}

HRESULT CopySpatialReference(ICoordref* source, ISpatialReference** out) {
  return GuardOut(out, [&] {
    if (!source) throw StatusError{E_INVALIDARG};
    BString text;
    Check(source->GetText(text.Out()));
    ComPtr<ISpatialReference> copy = MakeSpatialReference(text.c_str());
    double x = 0, y = 0, units = 0;
    Check(source->GetXY(&x, &y, &units));
    Check(copy->SetXYDomain(x, y, units));
    VARIANT_BOOL has = VARIANT_FALSE;
    Check(source->HasZ(&has));
    if (has) {
      // Reuses x and units, now as the values for z, so the domain of x and y has to be set
      // before.
      Check(source->GetZ(&x, &units));
      Check(copy->SetZDomain(x, units));
    }
    Check(source->HasM(&has));
    if (has) {
      Check(source->GetM(&x, &units));
      Check(copy->SetMDomain(x, units));
    }
    *out = copy.Detach();
  });
}

}  // namespace Vrel
