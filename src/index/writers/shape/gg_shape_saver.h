// Turns the shapes of all records into the shape storage of an index, and into the maps between
// records and stored shapes.
//
//   auto saver = MakeEngineObject<CGGShapeSaver>();
//   saver->Init(extent, coordref, files);
//   for (…) saver->AddShape(shape);                                // one for each record
//   if (saver->GetShapeCount() != record_count) return false;
//   saver->Store(tracker, 1000);
//   saver->Close();
//
// - AddShape turns coordinates into steps and keeps the shape in a scratch file.
// - Store keeps one of equal shapes and puts neighbours into blocks;
// - it codes the blocks into the storage, in whose order the shapes are numbered;
// - and it writes the shape of each record, and the records of each shape.
//
// In memory is a block at a time. After a failure, which throws, the files are good for nothing, and
// the caller deletes them.
#ifndef INDEX_WRITERS_SHAPE_GG_SHAPE_SAVER_H_
#define INDEX_WRITERS_SHAPE_GG_SHAPE_SAVER_H_

#include <optional>

#include "index/writers/shape/shape_blocks.h"

namespace Vrel {

// Where a shape saver writes. The streams are open for writing.
struct ShapeSaverFiles {
  CHndl<CCompFileStream> storage;  // ".shs", empty
  // From its position on, the shape of each record: a value storage.
  CHndl<CCompFileStream> helping_cache;
  // From its position on, the records of each shape, or null. A value storage, too: the number of
  // shapes; for each the place of its list in these values; the lists, their lengths in front.
  CHndl<CCompFileStream> relationship;
  String folder;              // for scratch files, which go by themselves
  uint32_t field_number = 0;  // the field that holds a record's shape id
  uint32_t shape_block_size = 1000;
  uint32_t relationship_block_size = 1024;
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
  // Adds the units to the progress. Throws CException when the build is cancelled.
  void Store(const BuildTracker& tracker, uint32_t units);
  // Closes the streams and reports what failed.
  void Close();
  uint32_t GetShapeCount() const { return shape_count_; }  // added; after Store, stored

 private:
  SPolyShape ToSteps(const SShpSourceShape& shape, const ShapeAxis& x_axis, double SShapePoint::*x,
                     const ShapeAxis& y_axis, double SShapePoint::*y) const;
  std::vector<SShapeBlock> StoreBlocks(ShapeBlocks& blocks, const BuildTracker& tracker,
                                       uint32_t units);
  void StoreMaps(ShapeBlocks& blocks, const BuildTracker& tracker, uint32_t units);
  void StoreRecordsOfShapes(CTmpFileArray<UIntPair>& records, const BuildTracker& tracker,
                            uint32_t units);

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
