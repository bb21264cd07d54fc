// Shapes as an index takes, keeps and gives them.
#ifndef INTERFACES_INDEX_STRUCTURES_SHAPE_GG_SHAPE_STORAGE_H_
#define INTERFACES_INDEX_STRUCTURES_SHAPE_GG_SHAPE_STORAGE_H_

#include <cstdint>
#include <span>
#include <vector>

#include "interfaces/index/structures/extent.h"
#include "interfaces/index/structures/gg_memory_manager.h"
#include "platform/core/text.h"

namespace Vrel {

struct IGeometry;
struct IPrimitiveShape;
struct ShapeSummary;

struct SShapePoint {
  double x = 0;
  double y = 0;
  double z = 0;
  double m = 0;
};

// A shape as an index build takes it.
struct SShpSourceShape {
  bool is_null = false;  // no geometry: no parts, no points
  ShapeExtent extent;
  std::vector<uint32_t> parts;      // number of points of each part
  std::vector<SShapePoint> points;  // parts one after the other
};

// A stored shape: what the build took, and what its storage knows of all its shapes.
struct SShapeData : SShpSourceShape {
  bool has_z = false;
  bool has_m = false;
};

// The coordinate reference of stored shapes: its text and its number ranges.
struct SCoordref {
  String text;  // well-known text
  double x_origin = 0;
  double y_origin = 0;
  double xy_units = 0;
  double z_origin = 0;
  double z_units = 0;
  double m_origin = 0;
  double m_units = 0;
  bool first_flag = false;
  bool has_z = false;
  bool has_m = false;
  bool is_polygon = false;  // the shapes are areas
};

// Coordinates are stored as integers: steps of `scale` from `centre`.
struct ShapeAxis {
  double scale = 1;
  double centre = 0;

  double ToWorld(double steps) const { return steps * scale + centre; }
  // Toward the centre. Beyond 32 bits, and for not-a-number, the smallest integer.
  int32_t ToSteps(double coordinate) const {
    const double steps = (coordinate - centre) / scale;
    return steps > -2147483649.0 && steps < 2147483648.0 ? static_cast<int32_t>(steps) : INT32_MIN;
  }
};
struct ShapeAxes {
  ShapeAxis x, y, z, m;
};

}  // namespace Vrel

#endif  // INTERFACES_INDEX_STRUCTURES_SHAPE_GG_SHAPE_STORAGE_H_
