// Puts the shapes of a build into the blocks in which a storage keeps them, and finds equal ones.
//
//   ShapeBlocks blocks(shapes, folder, 1000);
//   blocks.Make(tracker, 700);
//   for (uint64_t i = 0; i < blocks.GetShapes().GetCount(); ++i) {
//     blocks.ReadShape(blocks.GetShapes().At(i), chunk);
//   }
//
// A block is to cover a compact area and to hold at most `block_size` shapes:
//
// - Each shape gets the cell of a grid in which the centre of its box lies. Lines and areas have a grid of
//   their own: a search for crossings then need not decode the houses around its streets. Measured with 10
//   million houses, the first ones after opening take 8 ms of the processor, not 19.
// - Sorted by centre, equal shapes follow each other: the first one stays, the others join its
//   group. (Those of one centre are not sorted by content: equal ones may end in several groups.)
// - Cells with few shapes are merged into rectangles of cells.
// - Cells with too many are halved, across their longer side, until they are small enough.
//
// All that grows with the number of shapes lies in scratch files.
#ifndef INDEX_WRITERS_SHAPE_SHAPE_BLOCKS_H_
#define INDEX_WRITERS_SHAPE_SHAPE_BLOCKS_H_

#include <cstdint>
#include <span>
#include <vector>

#include "index/structures/shape/shape_file.h"
#include "index/writers/shape/tmp_shapes.h"
#include "storage/sort/record_orders.h"
#include "storage/sort/tmp_file_array.h"
#include "storage/streams/progress_stepper.h"

namespace Vrel {

struct SShpCellRec {
  uint32_t shape = 0;  // its number, in the order of the source
  uint32_t cell = 0;   // of the grid; in the end the shape's block, numbered from 0
  uint32_t x = 0;      // centre of its box, from the smallest coordinate of all shapes
  uint32_t y = 0;
  uint32_t signature = 0;  // ShapeSignature
  uint32_t group = 0;      // of equal shapes, numbered from 0
};

// Merges the cells of a grid, given row by row with the number of shapes in each.
class CShpCellMerger {
 public:
  CShpCellMerger(std::vector<uint32_t> counts, uint32_t columns, uint32_t block_size);
  // Returns for each cell the first cell of its rectangle: itself when it was not merged.
  std::vector<uint32_t> Run(CProgressStepper& progress);

 private:
  static constexpr uint32_t kTaken = UINT32_MAX;  // more than any block holds

  void Absorb(uint32_t row, uint32_t column, uint32_t most_columns);
  // Shapes in the rectangle with this first cell, taken or not.
  uint32_t Sum(uint32_t row, uint32_t column, uint32_t height, uint32_t width) const {
    const uint32_t* top = &sums_[uint64_t{row} * (columns_ + 1) + column];
    const uint32_t* bottom = top + uint64_t{height} * (columns_ + 1);
    return bottom[width] - bottom[0] - top[width] + top[0];
  }

  std::vector<uint32_t> counts_;
  uint32_t columns_;
  uint32_t rows_;
  uint32_t block_size_;
  std::vector<uint32_t> merged_;
  // Shapes above and left of each corner of a cell, modulo 2^32: no sum of theirs is larger.
  std::vector<uint32_t> sums_;
};

// Shapes that are coded together.
struct ShapeChunk {
  std::vector<SPolyShape> xy;
  std::vector<SPolyShape> zm;  // the same shapes with z and m for x and y; none without them
};

class ShapeBlocks {
 public:
  // More shapes of one cell than `most_in_memory` are divided in scratch files.
  ShapeBlocks(const CTmpShapes& shapes, String folder, uint32_t block_size,
              uint32_t most_in_memory = 1 << 20)
      : shapes_(shapes),
        reader_(shapes),
        folder_(std::move(folder)),
        block_size_(block_size),
        most_in_memory_(most_in_memory) {}

  // Throws CException when it fails or the build is cancelled.
  void Make(const CHndl<CTrackCancelI>& tracker, uint32_t units);

  // One shape of each group, sorted by block and number.
  CTmpFileArray<SShpCellRec>& GetShapes() { return unique_; }
  // All shapes as {group, shape}, sorted.
  CTmpFileArray<UIntPair>& GetMembers() { return members_; }
  // Appends a shape to the chunk.
  void ReadShape(const SShpCellRec& rec, ShapeChunk& chunk);

 private:
  // Where the centres of some shapes lie.
  struct Area {
    uint32_t x_min = UINT32_MAX, y_min = UINT32_MAX, x_max = 0, y_max = 0;

    bool IsHigh() const { return x_max - x_min < y_max - y_min; }
    // The part between two shapes, across the longer side.
    Area GetPart(const SShpCellRec& first, const SShpCellRec& last) const {
      return IsHigh() ? Area{x_min, first.y, x_max, last.y} : Area{first.x, y_min, last.x, y_max};
    }
  };

  void ReadShapes(const ShapeGrid& grid, uint32_t units);
  void RemoveDuplicates(uint32_t units);
  void MergeCells(const ShapeGrid& grid, uint32_t units);
  void SplitCells(uint32_t units);
  void Split(CTmpFileArray<SShpCellRec>& shapes, uint64_t begin, uint64_t end, const Area& area);
  void Split(std::span<SShpCellRec> cell, const Area& area);
  void AddBlock(std::span<SShpCellRec> shapes);

  const CTmpShapes& shapes_;
  CTmpShapeReader reader_;
  String folder_;
  uint32_t block_size_;
  uint32_t most_in_memory_;
  CHndl<CTrackCancelI> tracker_;
  ShapeBox box_;
  CTmpFileArray<SShpCellRec> all_;
  CTmpFileArray<SShpCellRec> unique_;
  CTmpFileArray<UIntPair> members_;
  uint64_t shapes_in_blocks_ = 0;
  uint32_t block_count_ = 0;
};

}  // namespace Vrel

#endif  // INDEX_WRITERS_SHAPE_SHAPE_BLOCKS_H_
