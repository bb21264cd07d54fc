// Reads the shapes of a storage by id. Only this differs between compressed and mapped storages.
//
//   const CHndl<CGGShapeReaderI> reader = MakeShapeReader(stream, header, &caches);
//   ShapeKeeper keeper;
//   for (uint32_t id = 0; id < header.shape_count; ++id) {
//     const StoredShape shape = reader->ReadShape(id, &keeper);
//     for (uint64_t i = 0; i < shape.points.GetCount(); ++i) … shape.points[i] …
//   }
//
// A compressed block can only be decoded from its start on. It is decoded as far as somebody asks,
// and stays in memory with what is left to decode.
//
// In a mapped component each shape is found at once. When none has more than one point:
//
//   int32 x, y per shape            from the first block's offset; both -2^31 for a null shape
//   int32 z, m per shape            from its second offset, with z or m
//
// Otherwise, at the offsets of the header:
//
//   uint32 xy record per shape      its offset
//   uint32 zm record per shape      with z or m
//
//   record   uint32 parts, uint32 points      0 points: a null shape
//            uint32 points of each part
//            int32 x, y of each point; in the second one z, m
#ifndef INDEX_STRUCTURES_SHAPE_SHAPE_READERS_H_
#define INDEX_STRUCTURES_SHAPE_SHAPE_READERS_H_

#include <cstdint>
#include <memory>
#include <vector>

#include "index/structures/component.h"
#include "index/structures/shape/shape_file.h"
#include "storage/streams/stream_array.h"

namespace Vrel {

// A shape where it lies.
struct StoredShape {
  PackedValues<uint32_t> parts;    // number of points of each; none when all are one part
  PackedValues<SIntPoint> points;  // none: a null shape
  PackedValues<SIntPoint> zm;      // as many, when the storage has z or m
};

// Blocks of consecutive ids, and where they lie.
class ShapeDirectory {
 public:
  ShapeDirectory() = default;  // of no blocks
  // Throws CException unless the blocks hold all shapes, in order.
  ShapeDirectory(const CHndl<IStreamAdapter>& stream, const SShapeHeader& header);

  uint32_t GetBlockCount() const { return count_; }
  uint32_t GetBegin(uint32_t block) const { return block == 0 ? 0 : GetEnd(block - 1); }
  uint32_t GetEnd(uint32_t block) const { return entries_[uint64_t{block} * entry_size_]; }
  uint32_t GetXYOffset(uint32_t block) const { return entries_[uint64_t{block} * entry_size_ + 1]; }
  uint32_t GetZMOffset(uint32_t block) const { return entries_[uint64_t{block} * entry_size_ + 2]; }
  uint32_t FindBlock(uint32_t id) const;  // of an id below the shape count

 private:
  static constexpr uint32_t kStep = 1024;  // shapes

  StreamArray<uint32_t> entries_;
  std::vector<uint32_t> first_blocks_;  // of each kStep shapes, and the last one of all
  uint32_t entry_size_ = 2;
  uint32_t count_ = 0;
};

class ShapeBlock;

// Holds the block read last: its shapes stay valid, and others of it are found at once. One thread.
struct ShapeKeeper {
  std::shared_ptr<ShapeBlock> block;
  uint32_t begin = 0;  // its ids
  uint32_t end = 0;
};

struct CGGShapeReaderI {
  // `id` is below the shape count. Throws CException for a damaged shape. From any thread.
  virtual StoredShape ReadShape(uint32_t id, ShapeKeeper* keeper) = 0;
  // Adds those shapes of a block, in their order, whose boxes meet this one.
  virtual void FindShapes(uint32_t block, const ShapeBox& box, std::vector<uint32_t>* ids) = 0;
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CGGShapeReaderI() = default;
};

// The reader of a storage's form. Its cache, if it has one, is added to `caches`.
CHndl<CGGShapeReaderI> MakeShapeReader(const CHndl<IStreamAdapter>& stream,
                                       const SShapeHeader& header, const ShapeDirectory& directory,
                                       ValueCaches* caches);

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_SHAPE_SHAPE_READERS_H_
