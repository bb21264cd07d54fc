// From the coordinates of an index's shapes to degrees of WGS 1984, in which its spatial indexes
// count.
//
//   SpatialProjection projection;
//   if (HRESULT hr = projection.Init(*coordref); Failed(hr)) return hr;
//   if (!projection.Project(&x, &y)) …              // there is no such place
//
// Threads may share one.
#ifndef INDEX_STRUCTURES_SPATIAL_SPATIAL_PROJECTION_H_
#define INDEX_STRUCTURES_SPATIAL_SPATIAL_PROJECTION_H_

#include "interfaces/index/structures/extent.h"
#include "interfaces/index/structures/shape/gg_shape_storage.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

class SpatialProjection {
 public:
  // Coordinates without a reference are taken for degrees; with one that cannot be read, there is
  // no place for any.
  HRESULT Init(const SCoordref& coordref);
  bool IsReadable() const { return is_readable_; }

  // False, and nothing changed, when there is no such place.
  bool Project(double* x, double* y) const;
  bool Project(XYExtent* extent) const;

 private:
  template <class Shape>
  bool ProjectShape(Shape* shape) const;

  ComPtr<ISpatialReference> shapes_, wgs84_;
  bool is_readable_ = false;
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_SPATIAL_SPATIAL_PROJECTION_H_
