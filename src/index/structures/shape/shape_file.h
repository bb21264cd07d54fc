// The file of an index's shapes, ".shs": blocks of neighbours, and the tables by which they are
// found.
//
//   out.WriteUInt32(0);                                        // the header's offset
//   std::vector<SShapeBlock> blocks;
//   for (…) blocks.push_back(WriteShapeBlock(xy, zm, out));    // about a thousand neighbours
//   SShapeHeader header;
//   header.axes = axes;                                        // by which xy and zm were made
//   …                                                          // field_number, coordref, capacity
//   WriteShapeTables(header, blocks, grid_cells, true, out);
//
//   uint32 header        all offsets are bytes from the start of the file, each at a whole word
//   blocks               the shapes of each (shp_poly_dispatchers.h); behind them, when the header
//                        says z or m, the same shapes with (z, m) in place of (x, y)
//   header               SShapeHeader
//   directory            per block: uint32 shapes in it and all before, uint32 offset, and, when
//                        the header says z or m, uint32 offset of those
//   boxes                per block: uint32 x minimum, x maximum, y minimum, y maximum
//   grid                 uint32 values (comp_storage_writer.h): the blocks whose boxes touch a cell
//     0   columns, rows, cell width, cell height, number of cells n
//     5   per cell, row by row: where its list begins in these values
//     5+n lists: number of blocks, the blocks in ascending order
//
// Boxes and cells count steps from the smallest x and y of all shapes; maxima are one step above
// the largest coordinate. A block of null shapes has the box 0, 0, 0, 0 and stands in no list.
//
// A mapped component, ".ushs", has the same header with two more offsets, directory and boxes. Its
// grid is a plain array, and its shapes lie as shape_readers.h tells.
#ifndef INDEX_STRUCTURES_SHAPE_SHAPE_FILE_H_
#define INDEX_STRUCTURES_SHAPE_SHAPE_FILE_H_

#include <algorithm>
#include <cstdint>
#include <span>

#include "index/structures/component.h"
#include "interfaces/index/structures/shape/gg_shape_storage.h"
#include "storage/coders/shp_poly_dispatchers.h"
#include "storage/streams/comp_file_stream.h"

namespace Vrel {

// For shapes within this extent: 80 million steps from one end to the other, the same for x and y.
ShapeAxes MakeShapeAxes(const ShapeExtent& extent);

// In steps, whose sums and differences need more than their 32 bits. The borders count.
struct ShapeBox {
  int64_t x_min = INT64_MAX;  // above x_max: an empty box, which meets none
  int64_t y_min = INT64_MAX;
  int64_t x_max = INT64_MIN;
  int64_t y_max = INT64_MIN;

  bool IsEmpty() const { return x_min > x_max; }
  bool Meets(const ShapeBox& other) const {
    return x_min <= other.x_max && x_max >= other.x_min && y_min <= other.y_max &&
           y_max >= other.y_min;
  }
  void Add(const ShapeBox& other) {
    x_min = std::min(x_min, other.x_min);
    y_min = std::min(y_min, other.y_min);
    x_max = std::max(x_max, other.x_max);
    y_max = std::max(y_max, other.y_max);
  }
  // Adds the point's own box, which is one step wide and high.
  void Add(SIntPoint point) { Add({point.x, point.y, point.x + int64_t{1}, point.y + int64_t{1}}); }
  bool operator==(const ShapeBox&) const = default;
};

// What a build keeps of a block that it has written.
struct SShapeBlock {
  uint64_t xy_offset = 0;
  uint64_t zm_offset = 0;  // with z or m
  uint32_t shape_count = 0;
  uint32_t max_parts = 0;  // of one shape
  uint32_t max_points = 0;
  uint64_t bytes = 0;  // 36 a shape, 4 a part, 8 a point; a null shape has one part
  ShapeBox box = {};   // empty when all shapes are null
};

// Writes at the next whole word. `zm` has the same shapes with (z, m) for points, or none.
SShapeBlock WriteShapeBlock(std::span<const SPolyShape> xy, std::span<const SPolyShape> zm,
                            CCompFileStream& out);

// Equal cells over the box of all shapes, about as many as asked for.
struct ShapeGrid {
  ShapeGrid() = default;
  ShapeGrid(uint32_t x_span, uint32_t y_span, uint32_t cells);

  uint64_t GetCellCount() const { return uint64_t{columns} * rows; }
  // Takes steps from the smallest x or y. A place outside the grid gets the nearest column or row.
  uint32_t Column(int64_t x) const { return Nearest(x / cell_width, columns); }
  uint32_t Row(int64_t y) const { return Nearest(y / cell_height, rows); }

  uint32_t columns = 1;
  uint32_t rows = 1;
  uint32_t cell_width = 1;
  uint32_t cell_height = 1;

 private:
  static uint32_t Nearest(int64_t place, uint32_t count) {
    return static_cast<uint32_t>(std::clamp<int64_t>(place, 0, int64_t{count} - 1));
  }
};

// In the order of the file. The two numbers of the coordinate reference's m are not stored.
//
//   uint32 version 0x00010000
//   uint32 flags                  1: the shapes are polygons; 2: z; 4: m
//   uint32 0, 0
//   uint32 directory, boxes, grid
//   uint32 field number
//   uint32 units, the text of the coordinate reference in UTF-16; what follows is not aligned
//   double x origin, y origin, x and y units, z origin, z units
//   uint32 first flag
//   uint32 block capacity, block bytes, shape count, most parts, most points
//   uint32 xy records, zm records                          (mapped components only)
//   double scale of x and y, x centre, y centre
//   double z scale, z centre, m scale, m centre            (with z or m)
//   int32  x shift, y shift       the smallest x and y with the other sign
//   uint32 x span, y span         from there to the largest maximum
//   uint32 block count
struct SShapeHeader {
  // Throws CException when the component ends before, or cannot hold what the header says.
  static SShapeHeader Read(const CHndl<IStreamAdapter>& stream);
  void Write(CCompFileStream& out) const;
  uint64_t GetSize() const;  // in bytes, when written

  bool HasZM() const { return coordref.has_z || coordref.has_m; }
  uint32_t GetDirectoryEntrySize() const { return HasZM() ? 3 : 2; }  // in 32-bit values
  // Turn steps from the smallest x and y into coordinates.
  double XToWorld(int64_t x) const { return axes.x.ToWorld(static_cast<double>(x + low.x)); }
  double YToWorld(int64_t y) const { return axes.y.ToWorld(static_cast<double>(y + low.y)); }

  uint32_t offset = 0;  // of the header itself
  uint32_t directory_offset = 0;
  uint32_t boxes_offset = 0;
  uint32_t grid_offset = 0;
  uint32_t field_number = 0;  // the field that holds a record's shape id
  SCoordref coordref = {};
  uint32_t block_capacity = 0;  // no block has more shapes
  uint32_t block_bytes = 0;     // most of 36 a shape, 4 a part and 8 a point in a block
  uint32_t shape_count = 0;
  uint32_t max_parts = 0;  // of one shape
  uint32_t max_points = 0;
  uint32_t xy_records_offset = 0;
  uint32_t zm_records_offset = 0;
  ShapeAxes axes = {};
  SIntPoint low = {};  // smallest x and y of all shapes
  uint32_t x_span = 0;
  uint32_t y_span = 0;
  uint32_t block_count = 0;
};

// Writes everything behind the blocks, and the first word of the file. Fills in the members of the
// header that follow from the blocks. The grid has about `cells` cells; `wide` is the index's
// 64-bit flag. Throws CNotSupportedException from 4 GiB on.
void WriteShapeTables(SShapeHeader header, std::span<const SShapeBlock> blocks, uint32_t cells,
                      bool wide, CCompFileStream& out);

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_SHAPE_SHAPE_FILE_H_
