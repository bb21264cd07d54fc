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
// - Sorted by centre, equal shapes follow each other: the first one stays, the others join its
//   group. (Those of one centre are not sorted by content: equal ones may end in several groups.)
// - Lines and areas have blocks of their own: a search for crossings then need not decode the
//   houses around its streets. Measured with 10 million houses, the first ones after opening take
//   8 ms of the processor, not 19.
// - As many as fit into memory, in the order of x, are halved across the longer side of their area
//   until the parts are small enough.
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
  uint32_t block = 0;  // 1 for lines and areas; in the end the shape's block, numbered from 0
  uint32_t x = 0;      // centre of its box, from the smallest coordinate of all shapes
  uint32_t y = 0;
  uint32_t signature = 0;  // ShapeSignature
  uint32_t group = 0;      // of equal shapes, numbered from 0
};

// Shapes that are coded together.
struct ShapeChunk {
  std::vector<SPolyShape> xy;
  std::vector<SPolyShape> zm;  // the same shapes with z and m for x and y; none without them
};

class ShapeBlocks {
 public:
  // So many are halved at a time.
  ShapeBlocks(CTmpShapes& shapes, String folder, uint32_t block_size,
              uint32_t most_in_memory = 1 << 20)
      : shapes_(shapes),
        folder_(std::move(folder)),
        block_size_(block_size),
        most_in_memory_(most_in_memory) {}

  // Throws CException when it fails or the build is cancelled.
  void Make(const BuildTracker& tracker, uint32_t units);

  // One shape of each group, sorted by block and number.
  CTmpFileArray<SShpCellRec>& GetShapes() { return unique_; }
  // All shapes as {group, shape}, sorted.
  CTmpFileArray<UIntPair>& GetMembers() { return members_; }
  // Appends a shape to the chunk.
  void ReadShape(const SShpCellRec& rec, ShapeChunk& chunk);

 private:
  void ReadShapes(uint32_t units);
  void RemoveDuplicates(uint32_t units);
  void DivideShapes(uint32_t units);
  void Divide(std::span<SShpCellRec> shapes);
  void AddBlock(std::span<SShpCellRec> shapes);

  CTmpShapes& shapes_;
  String folder_;
  uint32_t block_size_;
  uint32_t most_in_memory_;
  BuildTracker tracker_;
  ShapeBox box_;
  CTmpFileArray<SShpCellRec> all_;
  CTmpFileArray<SShpCellRec> unique_;
  CTmpFileArray<UIntPair> members_;
  uint64_t shapes_in_blocks_ = 0;
  uint32_t block_count_ = 0;
};

}  // namespace Vrel

#endif  // INDEX_WRITERS_SHAPE_SHAPE_BLOCKS_H_
