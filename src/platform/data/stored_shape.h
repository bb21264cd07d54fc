// Shapes in the binary form of GeoPackages:
//
//   "GP" 0 flags   flags: 1 little-endian, 2 to 8 form of the bounds, 16 empty
//   srs            32-bit, number in gpkg_spatial_ref_sys
//   bounds         x_min, x_max, y_min, y_max; other tools also add z and m; none for points
//   ISO WKB
#ifndef PLATFORM_DATA_STORED_SHAPE_H_
#define PLATFORM_DATA_STORED_SHAPE_H_

#include <string>
#include <string_view>

#include "platform/geometry/geometry.h"

struct sqlite3;

namespace Vrel {

struct Bounds;
struct Column;

// Appends the shape, projected into the column's reference. False for an empty one, which has no
// bounds. Throws StatusError, also for a shape of another type than the column's.
bool AppendStoredShape(const Column& column, IGeometry* shape, std::string* out, Bounds* bounds);

// E_FAIL for anything that is no stored shape.
HRESULT ShapeFromStored(std::string_view bytes, ISpatialReference* reference, IGeometry** out);

// Makes ST_MinX and its like known, which the triggers of other tools call when a shape is written.
void AddShapeFunctions(sqlite3* db);

}  // namespace Vrel

#endif  // PLATFORM_DATA_STORED_SHAPE_H_
