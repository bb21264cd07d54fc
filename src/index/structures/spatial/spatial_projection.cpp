/*
 * Moves points and extents to WGS 1984 by way of a temporary geometry object. Init must come
 * first, as it finds both references and decides whether the source can be read at all. Both
 * Project overloads then end in ProjectShape.
 */
#include "index/structures/spatial/spatial_projection.h"

#include <cmath>

#include "platform/core/create.h"
#include "platform/geometry/spatial_reference.h"

namespace Vrel {

HRESULT SpatialProjection::Init(const SCoordref& coordref) {
  return Guard([&] {
    shapes_ = FindSpatialReference(coordref.text.c_str());  // nobody needs its number ranges
    // A missing reference alone is no failure: empty text stays readable, while text that yields
    // none makes every later Project return false, even where Init succeeds.
    is_readable_ = shapes_ || coordref.text.empty();
    return MakeSpatialReference(kWgs84Text, wgs84_.Out());
  });
}

template <class Shape>
bool SpatialProjection::ProjectShape(Shape* shape) const {
  return is_readable_ && Succeeded(shape->SetSpatialReference(shapes_.Get())) &&
         Succeeded(shape->Project(wgs84_.Get()));
}

bool SpatialProjection::Project(double* x, double* y) const {
  if (!std::isfinite(*x) || !std::isfinite(*y)) return false;
  const auto point = CreateObject<IPoint>(kPointClass);
  return point && Succeeded(point->SetXY(*x, *y)) && ProjectShape(point.Get()) &&
         Succeeded(point->GetXY(x, y));
}

bool SpatialProjection::Project(XYExtent* extent) const {
  for (double value : {extent->x_min, extent->y_min, extent->x_max, extent->y_max}) {
    if (!std::isfinite(value)) return false;
  }
  // The box is local to the call, so threads share no geometry that changes.
  const auto box = CreateObject<IEnvelope>(kEnvelopeClass);
  return box &&
         Succeeded(box->SetBounds(extent->x_min, extent->y_min, extent->x_max, extent->y_max)) &&
         ProjectShape(box.Get()) &&
         Succeeded(box->GetBounds(&extent->x_min, &extent->y_min, &extent->x_max, &extent->y_max));
}

}  // namespace Vrel
