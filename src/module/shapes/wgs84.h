// The reference of coordinates in degrees: WGS 1984, factory code 4326, x and y from -400 to 400.
#ifndef MODULE_SHAPES_WGS84_H_
#define MODULE_SHAPES_WGS84_H_

#include "platform/com/com_object.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

inline HRESULT CreateWgs84SpatialReferenceFromWkt(ISpatialReference** out) {
  return MakeSpatialReference(kWgs84Text, out);
}

// Empty when it cannot be made.
inline ComPtr<ISpatialReference> CreateWgs84SpatialReference() {
  ComPtr<ISpatialReference> reference;
  CreateWgs84SpatialReferenceFromWkt(reference.Out());
  return reference;
}

// The same for coordinates on the globe: x from -180 to 180, y from -90 to 90. Throws a StatusError.
inline ComPtr<ISpatialReference> MakeDegrees() {
  const ComPtr<ISpatialReference> reference = MakeSpatialReference(kWgs84Text);
  Check(reference->SetXYRange(-180, 180, -90, 90));
  return reference;
}

}  // namespace Vrel

#endif  // MODULE_SHAPES_WGS84_H_
