/*
 * Pairs the class ids of multipoints, lines and polygons with the functions that create objects of
 * these classes.
 */
#include "platform/geometry/point_collection.h"

#include "platform/com/class_table.h"

namespace Vrel {

static const ClassRows class_rows = {{kMultipointClass, CreateComponent<Multipoint>},
                                     {kLineClass, CreateComponent<Line>},
                                     {kPolygonClass, CreateComponent<Polygon>}};

}  // namespace Vrel
