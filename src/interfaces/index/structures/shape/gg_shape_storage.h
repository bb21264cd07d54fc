// The shapes of an index by shape id. Records do not hold their shape: one of their fields holds
// its id.
//
//   SShapeData shape;                    // the same record for every call saves its memory
//   for (uint32_t id = 0; id < shapes->GetShapeCount(); ++id) {
//     shapes->GetShapeData(id, &shape);
//     if (shape.points.size() == 1) …    // a point
//   }
//
// Threads may share a storage: every call fills the caller's own record.
#ifndef INTERFACES_INDEX_STRUCTURES_SHAPE_GG_SHAPE_STORAGE_H_
#define INTERFACES_INDEX_STRUCTURES_SHAPE_GG_SHAPE_STORAGE_H_

#include <cstdint>
#include <functional>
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
  bool is_polygon = false;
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

// Whether shapes in this box are wanted.
using BoxFilter = std::function<bool(const XYExtent&)>;

// Shapes lie in blocks of neighbours, by which the spatial members look them up. Members throw what
// they cannot read; false means that there is no such shape.
struct CGGShapeStorageI : CGGMemoryConsumerI {
  virtual uint32_t GetBlockShapeCount(uint32_t block) = 0;
  virtual bool GetShapeData(uint32_t id, SShapeData* out) = 0;
  virtual bool GetShape(uint32_t id, IPrimitiveShape** out) = 0;
  // With a filter, blocks that it does not want are not read, and their shapes have no points.
  virtual bool SummarizeShapes(std::span<const uint32_t> ids, std::vector<ShapeSummary>* out,
                               const BoxFilter& wants = {}) = 0;
  virtual bool GetShapeDataInBlock(uint32_t block, uint32_t index, SShapeData* out) = 0;
  // Throws StatusError without a place or distance.
  virtual std::vector<uint32_t> FindShapesNear(double x, double y, double distance) = 0;
  // Does the block of this shape meet the extent?
  virtual bool IsShapeBlockInExtent(uint32_t id, const XYExtent& extent) = 0;
  // 1 or 0 for each block, not block numbers.
  virtual std::vector<uint32_t> GetBlocksInExtent(const XYExtent& extent) = 0;
  virtual uint32_t GetShapeCount() = 0;
  virtual const SCoordref& GetCoordref() = 0;
  virtual ShapeExtent GetExtent() = 0;
  virtual uint32_t GetShapeFieldNumber() = 0;  // the field that holds a record's shape id
  virtual uint32_t GetMaxPointCount() = 0;     // of any shape
  // Does the geometry cover all stored shapes?
  virtual bool TestGeometry(IGeometry* geometry) = 0;
  // An extract that is stored with the same axes has the same coordinates, to the last bit.
  virtual const ShapeAxes& GetAxes() = 0;
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CGGShapeStorageI() = default;
};

}  // namespace Vrel

#endif  // INTERFACES_INDEX_STRUCTURES_SHAPE_GG_SHAPE_STORAGE_H_
