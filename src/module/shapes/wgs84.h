// The reference of coordinates in degrees: WGS 1984, factory code 4326, x and y from -400 to 400.
// Both functions throw a StatusError.
#ifndef MODULE_SHAPES_WGS84_H_
#define MODULE_SHAPES_WGS84_H_

#include "platform/com/com_object.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

inline ComPtr<ISpatialReference> CreateWgs84SpatialReference() {
  return MakeSpatialReference(kWgs84Text);
}

// The same for coordinates on the globe: x from -180 to 180, y from -90 to 90.
inline ComPtr<ISpatialReference> MakeDegrees() {
  const ComPtr<ISpatialReference> reference = CreateWgs84SpatialReference();
  Check(reference->SetXYRange(-180, 180, -90, 90));
  return reference;
}

}  // namespace Vrel

#endif  // MODULE_SHAPES_WGS84_H_
