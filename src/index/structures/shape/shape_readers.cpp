/*
 * Finds a shape by its id, and the shapes of a block that touch a box, in files of compressed
 * blocks and in mapped files of plain arrays. MakeShapeReader chooses the reader. For compressed
 * files the directory leads from an id to a block, the cache hands out a shared ShapeBlock, and
 * that block decodes itself from the front only as far as somebody asks. Threads share it: one
 * decodes under a mutex while others read the shapes already published. Mapped readers compute
 * where a shape lies and check the place against the file's size. Offsets and counts that
 * contradict each other raise CArchiveException.
 */
#include "index/structures/shape/shape_readers.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <mutex>
#include <optional>
#include <utility>

#include "storage/index-files/block_cache.h"
#include "storage/streams/word_mem_stream.h"

namespace Vrel {

// ---- The directory -----------------------------------------------------------------------------

ShapeDirectory::ShapeDirectory(const CHndl<IStreamAdapter>& stream, const SShapeHeader& header)
    : entry_size_(header.GetDirectoryEntrySize()), count_(header.block_count) {
  // Each entry begins with the number of shapes up to and including its block, so a block's ids
  // run from the end of the one before to its own end.
  entries_.Attach(stream, uint64_t{count_} * entry_size_, header.directory_offset);
  uint32_t end = 0;
  for (uint32_t block = 0; block < count_; ++block) {
    // FindBlock searches these ends by halving, which needs them in ascending order. Equal ends
    // are allowed and mean an empty block.
    if (GetEnd(block) < end) throw CArchiveException();
    end = GetEnd(block);
    // Entry i becomes the block that holds id i * kStep. A large block may fill several entries,
    // an empty one fills none. The limit by shape_count keeps a damaged end from growing the
    // table; the check behind the loop then rejects the file.
    while (uint64_t{kStep} * first_blocks_.size() < std::min(end, header.shape_count)) {
      first_blocks_.push_back(block);
    }
  }
  if (end != header.shape_count) throw CArchiveException();
  // One more entry, since FindBlock takes the following entry as the upper bound of its search,
  // also for the ids of the last step.
  first_blocks_.push_back(count_ - 1);
}

// Has no branches, since they could not be predicted.
uint32_t ShapeDirectory::FindBlock(uint32_t id) const {
  // The id must be below the shape count. The block sought is always among the `left` blocks from
  // `block` on. With the ends 3, 3, 7, 9 and id 3, the search starts with blocks 0 to 3: the end
  // of block 1 is not above 3, so it moves to block 2 with two left; the end of block 2 is 7, so
  // it stays there. The empty block 1 is passed over, because an end equal to the id counts as
  // before it.
  uint32_t block = first_blocks_[id / kStep];
  for (uint32_t left = first_blocks_[id / kStep + 1] - block + 1, half; left > 1; left -= half) {
    half = left / 2;
    block += GetEnd(block + half - 1) <= id ? half : 0;
  }
  return block;
}

// ---- Boxes of shapes ---------------------------------------------------------------------------

namespace {

// Also the most points that are decoded or tested in one go, and so the size of the buffers on the
// stack.
constexpr uint32_t kGroup = 32;  // shapes with one box in memory

// Without points the box stays empty and meets nothing, which is how null shapes drop out of every
// search by box.
ShapeBox GetBox(const PackedValues<SIntPoint>& points) {
  ShapeBox box;
  for (uint64_t i = 0; i < points.GetCount(); ++i) box.Add(points[i]);
  return box;
}

// Adds `first` + the index of each point, of one group at most, whose box meets this one. The tests
// need no branches, and mostly no point passes them.
void FindPoints(const PackedValues<SIntPoint>& points, const ShapeBox& box, uint32_t first,
                std::vector<uint32_t>* ids) {
  // Clamping lets the loop compare in 32 bits. An empty box turns into a minimum of INT32_MAX and
  // a maximum of INT32_MIN, which no point satisfies.
  const auto limit = [](int64_t step) {
    return static_cast<int32_t>(std::clamp<int64_t>(step, INT32_MIN, INT32_MAX));
  };
  // A point's own box reaches one step beyond it.
  const int32_t x_min = limit(box.x_min - 1), x_max = limit(box.x_max);
  // For a box from 10 to 20 the points from 9 to 20 pass: the box of 9 reaches to 10, and borders
  // count.
  const int32_t y_min = limit(box.y_min - 1), y_max = limit(box.y_max);
  SIntPoint some[kGroup];
  uint8_t meets[kGroup];
  const uint32_t count = static_cast<uint32_t>(points.GetCount());
  points.CopyTo(some, 0, count);
  uint8_t any = 0;
  for (uint32_t i = 0; i < count; ++i) {
    const auto [x, y] = some[i];
    // Single & instead of &&, so that all four comparisons are made and nothing is skipped by a
    // branch.
    meets[i] = (x >= x_min) & (x <= x_max) & (y >= y_min) & (y <= y_max);
    any |= meets[i];
  }
  // When no point has passed, the second loop ends before its first step.
  for (uint32_t i = 0; any != 0 && i < count; ++i) {
    if (meets[i]) ids->push_back(first + i);
  }
}

}  // namespace

// ---- Compressed blocks -------------------------------------------------------------------------

namespace {

// The shapes of a block as the file has them.
class CodedShapes {
 public:
  // Copies the words between the two offsets into memory of its own, so decoding does not go back
  // to the file. `end` must not lie before `offset`, or the size would wrap around; the
  // constructor of CGGShapeReaderBlocks checks this.
  CodedShapes(CCompFileStream& stream, uint32_t offset, uint32_t end, const SShapeHeader& header)
      : words_((end - offset) / 4,
               [&](uint32_t* out) {
                 // One call may deliver fewer words than asked for, so the loop goes on from where
                 // the last copy stopped. Fewer than four bytes at the end are left out.
                 for (uint32_t at = offset; end - at >= 4;) {
                   const uint32_t copied = stream.CopyWords(at, out, (end - at) / 4);
                   out += copied;
                   at += copied * 4;
                 }
               }),
        most_(Most(end - offset)),
        most_parts_(std::min(header.max_parts, most_)),
        most_points_(std::min(header.max_points, most_)) {
    // Starts the decoder, without which GetHeader has nothing to read. The totals have to be
    // checked here, because ShapeBlock allocates its arrays by them.
    GoTo(0);
    if (GetHeader().total_points > most_ || GetHeader().total_parts > most_) {
      throw CArchiveException();
    }
  }

  // The most points or parts that a block of this size may claim. Equal values take no bits, so
  // there is an allowance for them; without a limit a few damaged bytes could demand any memory.
  static uint32_t Most(uint32_t bytes) {
    // Eight values a byte and 1,048,576 on top: a block of 1,000 bytes may claim 1,056,576. The
    // sum is made in 64 bits and cut to what 32 bits hold.
    return static_cast<uint32_t>(std::min<uint64_t>(uint64_t{bytes} * 8 + (1 << 20), UINT32_MAX));
  }

  // Not to be called between Restart and the next GoTo, when there is no reader.
  const SShpBlockHeader& GetHeader() const { return reader_->shapes.GetHeader(); }
  // Only has an effect after Restart: otherwise the reader is at this shape already.
  void GoTo(uint32_t index) {
    // After Restart the words are read again from the first one, and the shapes before `index` are
    // skipped, since a shape can only be reached through those before it.
    if (reader_) return;
    words_.Reset();
    reader_.emplace(words_);
    reader_->shapes.BeginDecode(most_parts_, most_points_);
    for (; index > 0; --index) reader_->shapes.SkipShape();
  }
  void Restart() { reader_.reset(); }
  // The result is overwritten by the next call.
  const SPolyShape& ReadNext() {
    reader_->shapes.DecodeShape(shape_);
    return shape_;
  }
  void ReadNext(std::span<SIntPoint> points) { reader_->shapes.DecodePoints(points); }
  // In bytes. The tables of the reader take about 10 KB.
  uint64_t GetMemory() const { return sizeof(*this) + words_.GetWords().size() * 4 + 10000; }

 private:
  // The order of the members matters: `shapes` is built on `stream`, which therefore has to exist
  // first and go last.
  struct Reader {
    explicit Reader(CZWordMemStream& words) : stream(CZStream::kReading, &words), shapes(stream) {}
    CCompStream stream;
    CShpPolyDecompDispatcher2 shapes;
  };

  // Stands before the reader, which holds its address.
  CZWordMemStream words_;
  uint32_t most_, most_parts_, most_points_;
  std::optional<Reader> reader_;
  SPolyShape shape_;
};

}  // namespace

// A block as far as anybody asked for it: its shapes one after the other in arrays that never move,
// so that they can be read while another thread decodes more.
class ShapeBlock {
 public:
  // `zm` is null without z and m.
  ShapeBlock(uint32_t shape_count, std::unique_ptr<CodedShapes> xy,
             std::unique_ptr<CodedShapes> zm);

  // The acquire belongs to the release in Decode: whoever sees the new number also sees the values
  // written before it, and needs no lock to read them.
  bool Has(uint32_t index) const { return index < decoded_.load(std::memory_order_acquire); }
  // True when nothing is left to decode and the block takes less memory.
  bool Decode(uint32_t index);
  StoredShape Get(uint32_t index) const;  // of a shape that it has
  // Only once all shapes are decoded. Adds `first` + the index of each whose box meets this one.
  void Find(const ShapeBox& box, uint32_t first, std::vector<uint32_t>* ids) const;
  uint64_t GetMemory() const { return memory_; }

 private:
  // An array of fixed size, filled from the front. Its address never changes, so views into it
  // stay valid while more is written.
  template <class T>
  class Values {
   public:
    // What is not written yet takes no memory.
    explicit Values(uint32_t count)
        : bytes_(count > 0 ? TakeBlockMemory(uint64_t{count} * sizeof(T)) : nullptr,
                 {uint64_t{count} * sizeof(T)}),
          count_(count) {}
    // Returns where they end.
    uint32_t Put(uint32_t begin, std::span<const T> values) {
      // The header's totals set the size, so a shape that goes beyond them is refused instead of
      // written past the end.
      if (values.size() > count_ - begin) throw CArchiveException();
      // An array of size 0 has no memory, and memcpy must not be given a null pointer even for no
      // bytes.
      if (values.empty()) return begin;
      std::memcpy(bytes_.get() + uint64_t{begin} * sizeof(T), values.data(),
                  values.size() * sizeof(T));
      return begin + static_cast<uint32_t>(values.size());
    }
    PackedValues<T> Get(uint32_t begin, uint32_t end) const {
      return {bytes_.get() + uint64_t{begin} * sizeof(T), end - begin};
    }
    uint64_t GetMemory() const { return uint64_t{count_} * sizeof(T); }

   private:
    std::unique_ptr<uint8_t[], FreeBlockMemory> bytes_;
    uint32_t count_;
  };
  using Ends = std::vector<uint32_t, BlockAllocator<uint32_t>>;
  // At least so many points at a time: all of most blocks of addresses. Measured at random on 16
  // million: with 256 the cached blocks take 40 % more memory, since most have something left to
  // decode and keep the tables for that.
  static constexpr uint32_t kStride = 1024;

  void DecodeNext(uint32_t index);
  void DecodePoints(uint32_t begin, uint32_t end);
  static uint32_t BeginOf(uint32_t index, const Ends& ends) {
    return index == 0 ? 0 : ends[index - 1];
  }
  uint32_t GetFirstPoint(uint32_t index) const {
    return are_points_ ? index : BeginOf(index, point_ends_);
  }

  const uint32_t count_;   // of shapes
  const bool are_points_;  // each is one point
  std::mutex decoding_;
  std::unique_ptr<CodedShapes> xy_, zm_;  // null when all are decoded
  // Shapes below this number are complete and are not written again. Only Decode raises it, while
  // it holds the mutex.
  std::atomic<uint32_t> decoded_{0};      // shapes
  // Atomic because GetMemory reads it without the mutex.
  std::atomic<uint64_t> memory_;          // in bytes

  Ends point_ends_;                    // by shape; empty when each is one point
  std::vector<ShapeBox> group_boxes_;  // of kGroup shapes each
  Ends part_ends_;                     // empty when all have one part
  Values<SIntPoint> points_, zm_points_;
  Values<uint32_t> parts_;
};

// The members are set in the order of their declaration: are_points_ still asks the parameters,
// everything behind xy_ and zm_ has to ask the members, as the parameters are empty by then.
// zm_points_ gets the size of points_, since both are addressed by the same ends.
ShapeBlock::ShapeBlock(uint32_t shape_count, std::unique_ptr<CodedShapes> xy,
                       std::unique_ptr<CodedShapes> zm)
    : count_(shape_count),
      are_points_(xy->GetHeader().HasOnlyPoints() && (!zm || zm->GetHeader().HasOnlyPoints())),
      xy_(std::move(xy)),
      zm_(std::move(zm)),
      point_ends_(are_points_ ? 0 : shape_count),
      group_boxes_(shape_count / kGroup + 1),
      part_ends_(xy_->GetHeader().all_single_part ? 0 : shape_count),
      points_(xy_->GetHeader().total_points),
      zm_points_(zm_ ? xy_->GetHeader().total_points : 0),
      parts_(xy_->GetHeader().total_parts) {
  memory_ = sizeof(*this) + (point_ends_.size() + part_ends_.size()) * 4 +
            group_boxes_.size() * sizeof(ShapeBox) + points_.GetMemory() + zm_points_.GetMemory() +
            parts_.GetMemory() + xy_->GetMemory() + (zm_ ? zm_->GetMemory() : 0);
}

// Decodes up to `index` at least, and on until 1,024 points are done or the block ends. In a block
// of single points, a request for shape 5 decodes shapes 0 to 1023; one for shape 3000 stops at
// 3008, the end of its group of 32.
bool ShapeBlock::Decode(uint32_t index) {
  std::lock_guard guard(decoding_);
  uint32_t next = decoded_;
  // Another thread may have decoded the shape while this one waited for the mutex.
  if (index < next) return false;
  try {
    xy_->GoTo(next);
    if (zm_) zm_->GoTo(next);
    for (const uint64_t enough = uint64_t{GetFirstPoint(next)} + kStride;
         next < count_ && (next <= index || GetFirstPoint(next) < enough);) {
      const uint32_t end = are_points_ ? std::min(next + kGroup, count_) : next + 1;
      are_points_ ? DecodePoints(next, end) : DecodeNext(next);
      // Must come after all writes for these shapes, since readers may use them from this moment
      // on.
      decoded_.store(next = end, std::memory_order_release);
    }
  } catch (...) {
    // Whoever asks for the failed shape gets the failure, and the decoders begin anew.
    xy_->Restart();
    // The two decoders may have stopped at different shapes, so both start over. The next call
    // skips to the first unpublished shape and writes the same places again, which harms nobody,
    // as no reader has seen them.
    if (zm_) zm_->Restart();
    // A failure further on is no concern of a caller whose own shape is already there.
    if (index >= next) throw;
    return false;
  }
  if (next < count_) return false;
  // The decoders have to be counted before they are released. This point is reached once in the
  // life of a block, so they are subtracted once, and the caller then knows that the cache's sum
  // needs an update.
  memory_ = memory_ - xy_->GetMemory() - (zm_ ? zm_->GetMemory() : 0);
  xy_.reset();
  zm_.reset();
  return true;
}

void ShapeBlock::DecodeNext(uint32_t index) {
  const SPolyShape& shape = xy_->ReadNext();
  const uint32_t begin = BeginOf(index, point_ends_);
  point_ends_[index] = points_.Put(begin, shape.points);
  // Grows the group's box shape by shape. Adding a shape a second time after a failure changes
  // nothing.
  group_boxes_[index / kGroup].Add(GetBox(points_.Get(begin, point_ends_[index])));
  if (!part_ends_.empty()) {
    part_ends_[index] = parts_.Put(BeginOf(index, part_ends_), shape.parts);
  }
  // Both streams must give the shape the same number of points, because Get cuts x, y and z, m
  // with the same two ends.
  if (zm_ && zm_points_.Put(begin, zm_->ReadNext().points) != point_ends_[index]) {
    throw CArchiveException();
  }
}

// Of one group.
void ShapeBlock::DecodePoints(uint32_t begin, uint32_t end) {
  // `begin` is a multiple of kGroup, so the points fill one group from its start and its box can
  // be assigned instead of extended.
  SIntPoint some[kGroup];
  const std::span<SIntPoint> points(some, end - begin);
  xy_->ReadNext(points);
  points_.Put(begin, points);
  group_boxes_[begin / kGroup] = GetBox(points_.Get(begin, end));
  if (!zm_) return;
  // Reuses the buffer; x and y have been copied out by now.
  zm_->ReadNext(points);
  zm_points_.Put(begin, points);
}

// Copies nothing: the result points into the arrays of this block and is valid only as long as
// somebody holds the block.
StoredShape ShapeBlock::Get(uint32_t index) const {
  const uint32_t begin = GetFirstPoint(index), end = GetFirstPoint(index + 1);
  StoredShape shape{{}, points_.Get(begin, end), {}};
  if (!part_ends_.empty()) {
    shape.parts = parts_.Get(BeginOf(index, part_ends_), part_ends_[index]);
  }
  // Asks the array and not zm_, which is released when decoding ends and belongs to the thread
  // that holds the mutex.
  if (zm_points_.GetMemory() > 0) shape.zm = zm_points_.Get(begin, end);
  return shape;
}

void ShapeBlock::Find(const ShapeBox& box, uint32_t first, std::vector<uint32_t>* ids) const {
  for (uint32_t group = 0; group < count_; group += kGroup) {
    // One test spares up to 32 shapes. The boxes are complete only when the whole block is
    // decoded, and they are read without a lock, hence the condition on calling this.
    if (!group_boxes_[group / kGroup].Meets(box)) continue;
    const uint32_t end = std::min(group + kGroup, count_);
    if (are_points_) {
      FindPoints(points_.Get(group, end), box, first + group, ids);
      continue;
    }
    for (uint32_t i = group; i < end; ++i) {
      if (GetBox(points_.Get(BeginOf(i, point_ends_), point_ends_[i])).Meets(box)) {
        ids->push_back(first + i);
      }
    }
  }
}

namespace {

// What the cache stores: a shared pointer, so that a block in use outlives its place in the cache.
// GetData returns the entry itself, and View casts it back.
struct CachedBlock {
  struct View {
    View(const void* data, uint8_t) : block(static_cast<const CachedBlock*>(data)->block) {}
    const std::shared_ptr<ShapeBlock>& block;
  };
  uint64_t GetMemory() const { return block->GetMemory(); }
  const void* GetData() const { return this; }
  uint8_t GetDataShift() const { return 0; }
  std::shared_ptr<ShapeBlock> block;
};

class CGGShapeReaderBlocks final : public EngineObject<CGGShapeReaderI>,
                                   public BlockCache<CachedBlock> {
 public:
  CGGShapeReaderBlocks(const CHndl<IStreamAdapter>& stream, const SShapeHeader& header,
                       const ShapeDirectory& directory);
  StoredShape ReadShape(uint32_t id, ShapeKeeper* keeper) override;
  void FindShapes(uint32_t block, const ShapeBox& box, std::vector<uint32_t>* ids) override;

 private:
  static constexpr uint32_t kMostBlocks = 10;  // cached without a memory limit

  std::shared_ptr<ShapeBlock> GetBlock(uint32_t number);

  void Load(uint32_t number, CachedBlock& out) const;
  // A block has no stored length: it ends where the next one begins, the last one at the header.
  uint32_t GetEndOffset(uint32_t number) const {
    return number + 1 < directory_.GetBlockCount() ? directory_.GetXYOffset(number + 1)
                                                   : header_.offset;
  }

  const CHndl<CCompFileStream> stream_;
  const SShapeHeader header_;
  const ShapeDirectory directory_;
};

CGGShapeReaderBlocks::CGGShapeReaderBlocks(const CHndl<IStreamAdapter>& stream,
                                           const SShapeHeader& header,
                                           const ShapeDirectory& directory)
    : stream_(GetBitStream(stream)), header_(header), directory_(directory) {
  // The first word of the file holds the header's offset, so no block begins before byte 4. Every
  // offset must be a whole word, lie before the header and be at least 4 above the one before.
  // That gives each range at least one word and keeps the subtractions in Load from wrapping
  // around.
  uint32_t end = 4;
  const auto check = [&](uint32_t offset) {
    if (offset < end || offset % 4 != 0 || offset >= header_.offset) throw CArchiveException();
    end = offset + 4;
  };
  const uint32_t count = directory_.GetBlockCount();
  for (uint32_t number = 0; number < count; ++number) {
    check(directory_.GetXYOffset(number));
    if (header_.HasZM()) check(directory_.GetZMOffset(number));
  }
  // Decoded, points and lines take about three times as much as in the file.
  StartCache(count, sizeof(*this), kMostBlocks, uint64_t{3} * header_.offset / std::max(count, 1u));
}

StoredShape CGGShapeReaderBlocks::ReadShape(uint32_t id, ShapeKeeper* keeper) {
  // The keeper remembers the block of the last call, so ids from the same block need neither
  // directory nor cache. It must not be null here. It also keeps alive the memory that the
  // returned shape points to.
  if (id < keeper->begin || id >= keeper->end) {
    *keeper = {};
    // The keeper has let go of its former block by now, so it does not hold two while the next is
    // loaded.
    const uint32_t number = directory_.FindBlock(id);
    keeper->block = GetBlock(number);
    keeper->begin = directory_.GetBegin(number);
    keeper->end = directory_.GetEnd(number);
  }
  const uint32_t index = id - keeper->begin;
  if (!keeper->block->Has(index) && keeper->block->Decode(index)) {
    UpdateMemory(directory_.FindBlock(id));
  }
  return keeper->block->Get(index);
}

void CGGShapeReaderBlocks::FindShapes(uint32_t number, const ShapeBox& box,
                                      std::vector<uint32_t>* ids) {
  const uint32_t begin = directory_.GetBegin(number), end = directory_.GetEnd(number);
  // Without this an empty block would make `last` wrap around to the largest number.
  if (begin == end) return;
  const std::shared_ptr<ShapeBlock> block = GetBlock(number);
  for (uint32_t last = end - begin - 1; !block->Has(last);) {
    // Decode either gets as far as `last` or throws, so the loop cannot go round without progress.
    if (block->Decode(last)) UpdateMemory(number);
  }
  block->Find(box, begin, ids);
}

std::shared_ptr<ShapeBlock> CGGShapeReaderBlocks::GetBlock(uint32_t number) {
  std::shared_ptr<ShapeBlock> block;
  // Copies the pointer while the cache shows the entry; afterwards the block no longer depends on
  // it.
  const auto copy = [&](CachedBlock::View cached) { block = cached.block; };
  if (!UseCached(number, copy)) {
    UseLoaded(
        number, [&](CachedBlock& cached) { Load(number, cached); }, copy);
  }
  return block;
}

void CGGShapeReaderBlocks::Load(uint32_t number, CachedBlock& out) const {
  const uint32_t xy = directory_.GetXYOffset(number), end = GetEndOffset(number);
  // Without z and m the x and y reach to the end of the block.
  const uint32_t zm = header_.HasZM() ? directory_.GetZMOffset(number) : end;
  const uint32_t count = directory_.GetEnd(number) - directory_.GetBegin(number);
  // The arrays of ends are sized by this number, which comes from the directory and not from the
  // block, so it is held to the same limit as the totals.
  if (count > CodedShapes::Most(zm - xy)) throw CArchiveException();
  out.block = std::make_shared<ShapeBlock>(
      count, std::make_unique<CodedShapes>(*stream_, xy, zm, header_),
      header_.HasZM() ? std::make_unique<CodedShapes>(*stream_, zm, end, header_) : nullptr);
}

// ---- Mapped shapes -----------------------------------------------------------------------------

class MappedShapes : public EngineObject<CGGShapeReaderI> {
 public:
  void FindShapes(uint32_t block, const ShapeBox& box, std::vector<uint32_t>* ids) override {
    const uint32_t end = directory_.GetEnd(block);
    for (uint32_t id = directory_.GetBegin(block); id < end; ++id) {
      // Passes no keeper, which the mapped readers ignore. Each box is computed from the points
      // anew.
      if (GetBox(ReadShape(id, nullptr).points).Meets(box)) ids->push_back(id);
    }
  }

 protected:
  // `stream` has been moved from after the first member, so address and size are asked of the
  // member.
  MappedShapes(CHndl<IStreamAdapter> stream, const ShapeDirectory& directory)
      : stream_(std::move(stream)),
        data_(stream_->GetMappedBase()),
        size_(stream_->GetSize()),
        directory_(directory) {}

  template <class T>
  PackedValues<T> View(uint64_t offset, uint64_t count) const {
    // Divides instead of multiplying, so that no large count can overflow. With 100 bytes and
    // offset 92, two 32-bit values fit and three throw.
    if (offset > size_ || count > (size_ - offset) / sizeof(T)) throw CArchiveException();
    return {data_ + offset, count};
  }

 private:
  const CHndl<IStreamAdapter> stream_;
  const uint8_t* const data_;
  const uint64_t size_;
  const ShapeDirectory directory_;
};

class CGGShapeReaderSinglePoint final : public MappedShapes {
 public:
  CGGShapeReaderSinglePoint(const CHndl<IStreamAdapter>& stream, const SShapeHeader& header,
                            const ShapeDirectory& directory)
      : MappedShapes(stream, directory) {
    // Without shapes there may be no block whose offset could be asked for.
    if (header.shape_count == 0) return;
    // The points of all blocks lie behind one another, so the first block's offset and the id are
    // enough to find any of them.
    xy_ = View<SIntPoint>(directory.GetXYOffset(0), header.shape_count);
    if (header.HasZM()) zm_ = View<SIntPoint>(directory.GetZMOffset(0), header.shape_count);
  }

  StoredShape ReadShape(uint32_t id, ShapeKeeper*) override {
    // A null shape is stored as this point, since each shape has to fill its place in the array.
    if (xy_[id] == SIntPoint{INT32_MIN, INT32_MIN}) return {};
    return {{}, xy_.Slice(id, 1), zm_.GetCount() ? zm_.Slice(id, 1) : zm_};
  }

 private:
  PackedValues<SIntPoint> xy_, zm_;
};

class CGGShapeReaderMultiPoint final : public MappedShapes {
 public:
  CGGShapeReaderMultiPoint(const CHndl<IStreamAdapter>& stream, const SShapeHeader& header,
                           const ShapeDirectory& directory)
      : MappedShapes(stream, directory),
        max_parts_(header.max_parts),
        max_points_(header.max_points) {
    xy_records_ = View<uint32_t>(header.xy_records_offset, header.shape_count);
    if (header.HasZM()) zm_records_ = View<uint32_t>(header.zm_records_offset, header.shape_count);
  }

  StoredShape ReadShape(uint32_t id, ShapeKeeper*) override {
    // In 64 bits, so that the sums below cannot wrap around.
    const uint64_t record = xy_records_[id];
    const PackedValues<uint32_t> counts = View<uint32_t>(record, 2);
    const uint32_t parts = counts[0], points = counts[1];
    // Tested before the number of parts, so a null shape passes whatever that number is.
    if (points == 0) return {};
    if (parts == 0 || parts > max_parts_ || points > max_points_) throw CArchiveException();
    // Two counts, then the points of each part, then the points: with 2 parts these begin 16 bytes
    // into the record.
    const uint64_t places = 8 + uint64_t{parts} * 4;
    StoredShape shape{
        View<uint32_t>(record + 8, parts), View<SIntPoint>(record + places, points), {}};
    uint64_t sum = 0;
    for (uint32_t part = 0; part < parts; ++part) sum += shape.parts[part];
    // Callers can walk the points part by part without running past the end.
    if (sum != points) throw CArchiveException();
    // The record for z and m has the same layout; its own counts are not read, those of x and y
    // apply.
    if (zm_records_.GetCount()) shape.zm = View<SIntPoint>(zm_records_[id] + places, points);
    return shape;
  }

 private:
  const uint32_t max_parts_, max_points_;
  PackedValues<uint32_t> xy_records_, zm_records_;
};

}  // namespace

CHndl<CGGShapeReaderI> MakeShapeReader(const CHndl<IStreamAdapter>& stream,
                                       const SShapeHeader& header, const ShapeDirectory& directory,
                                       ValueCaches* caches) {
  // Only this reader keeps decoded blocks, so only this one is entered in the caches.
  if (!stream->IsMapped()) {
    auto reader = MakeEngineObject<CGGShapeReaderBlocks>(stream, header, directory);
    caches->Add(reader);
    return reader;
  }
  // With at most one point a shape, the id alone gives the place; otherwise each shape is found
  // through a table of record offsets.
  if (header.max_points < 2) {
    return MakeEngineObject<CGGShapeReaderSinglePoint>(stream, header, directory);
  }
  return MakeEngineObject<CGGShapeReaderMultiPoint>(stream, header, directory);
}

}  // namespace Vrel
