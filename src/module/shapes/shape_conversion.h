// From the engine's shapes and references to the framework's.
#ifndef MODULE_SHAPES_SHAPE_CONVERSION_H_
#define MODULE_SHAPES_SHAPE_CONVERSION_H_

#include "platform/com/com.h"

namespace Vrel {

struct ICoordref;
struct IGeometry;
struct IPrimitiveShape;
struct ISpatialReference;

namespace ShapeConversion {
// A new geometry with the given reference, which may be null: an empty point for an empty shape, a
// point for one point, else a polygon or line. Lines and polygons lose their m.
HRESULT ToFrameworkGeometry(IPrimitiveShape* shape, ISpatialReference* reference, IGeometry** out);
}  // namespace ShapeConversion

// A new reference with the source's text, domains and precisions.
HRESULT CopySpatialReference(ICoordref* source, ISpatialReference** out);

}  // namespace Vrel

#endif  // MODULE_SHAPES_SHAPE_CONVERSION_H_
