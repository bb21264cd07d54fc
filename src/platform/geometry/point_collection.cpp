#include "platform/geometry/point_collection.h"

#include "platform/geometry/creators.h"

namespace Vrel {

HRESULT NewMultipoint(IUnknown* outer, const GUID& iid, void** out) {
  return CreateComponent<Multipoint>(outer, iid, out);
}
HRESULT NewLine(IUnknown* outer, const GUID& iid, void** out) {
  return CreateComponent<Line>(outer, iid, out);
}
HRESULT NewPolygon(IUnknown* outer, const GUID& iid, void** out) {
  return CreateComponent<Polygon>(outer, iid, out);
}

}  // namespace Vrel
