// The creators of this area's classes, for the layer's table (com/class_table.h).
#ifndef PLATFORM_GEOMETRY_CLASSES_H_
#define PLATFORM_GEOMETRY_CLASSES_H_

#include "platform/com/class_table.h"

namespace Vrel {

ClassCreator NewSpatialReference;
ClassCreator NewPoint;
ClassCreator NewEnvelope;
ClassCreator NewMultipoint;
ClassCreator NewLine;
ClassCreator NewPolygon;
ClassCreator NewGeometryDefinition;

}  // namespace Vrel

#endif  // PLATFORM_GEOMETRY_CLASSES_H_
