// Turns the shapes of all records into the shape storage of an index.
//
//   auto saver = MakeEngineObject<CGGShapeSaver>();
//   saver->Init(extent, coordref, files);
//   for (…) saver->AddShape(shape);                                // one for each record
//   if (saver->GetShapeCount() != record_count) return false;
//   CTmpFileArray<uint32_t> stored;                                // the shape of each record
//   …
//   saver->Store(tracker, 1000, &stored);
//   saver->Close();
//
// - AddShape turns coordinates into steps and keeps the shape in a scratch file.
// - Store keeps one of equal shapes and puts neighbours into blocks;
// - it codes the blocks into the storage, in whose order the shapes are numbered;
// - and it tells the shape of each record.
//
// In memory is a block at a time. After a failure, which throws, the files are good for nothing, and
// the caller deletes them.
#ifndef INDEX_WRITERS_SHAPE_GG_SHAPE_SAVER_H_
#define INDEX_WRITERS_SHAPE_GG_SHAPE_SAVER_H_

#include <optional>

#include "index/writers/shape/shape_blocks.h"

namespace Vrel {

// Where a shape saver writes.
struct ShapeSaverFiles {
  CHndl<CCompFileStream> storage;  // ".shs", empty and open for writing
  String folder;                   // for scratch files, which go by themselves
  uint32_t field_number = 0;       // the field that holds a record's shape id
  uint32_t shape_block_size = 1000;
  bool wide = false;  // the index's 64-bit flag
};

class CGGShapeSaver final : public EngineObject<> {
 public:
  // `extent` holds all shapes: it decides how large a step is.
  void Init(const ShapeExtent& extent, const SCoordref& coordref, const ShapeSaverFiles& files);
  // For shapes out of a storage with these axes: their coordinates stay the same to the last bit.
  void Init(const ShapeAxes& axes, const SCoordref& coordref, const ShapeSaverFiles& files);

  // A shape with an x or y that is no number has no place and counts as null.
  void AddShape(const SShpSourceShape& shape);
  // Appends the number of each added shape in the storage. Adds the units to the progress. Throws
  // CException when the build is cancelled.
  void Store(const BuildTracker& tracker, uint32_t units, CTmpFileArray<uint32_t>* numbers);
  // Closes the storage and reports what failed.
  void Close();
  uint32_t GetShapeCount() const { return shape_count_; }  // added; after Store, stored

 private:
  SPolyShape ToSteps(const SShpSourceShape& shape, const ShapeAxis& x_axis, double SShapePoint::*x,
                     const ShapeAxis& y_axis, double SShapePoint::*y) const;
  std::vector<SShapeBlock> StoreBlocks(ShapeBlocks& blocks, const BuildTracker& tracker,
                                       uint32_t units);
  void TellNumbers(ShapeBlocks& blocks, const BuildTracker& tracker, uint32_t units,
                   CTmpFileArray<uint32_t>* numbers) const;

  ShapeSaverFiles files_;
  SCoordref coordref_;
  ShapeAxes axes_;
  bool are_steps_ = false;            // the coordinates stand for whole steps already
  bool has_extent_ = true;            // else it holds null shapes only
  std::optional<CTmpShapes> shapes_;  // from Init to Close
  uint32_t shape_count_ = 0;
};

}  // namespace Vrel

#endif  // INDEX_WRITERS_SHAPE_GG_SHAPE_SAVER_H_
