// The reference of coordinates in degrees: WGS 1984, factory code 4326, x and y from -400 to 400.
#ifndef MODULE_SHAPES_WGS84_H_
#define MODULE_SHAPES_WGS84_H_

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

}  // namespace Vrel

#endif  // MODULE_SHAPES_WGS84_H_
