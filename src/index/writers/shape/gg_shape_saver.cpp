/*
 * Collects shapes one by one and writes them out as numbered blocks. AddShape rounds the
 * coordinates to steps on the axes chosen by Init and appends the result to shapes_, so Init has
 * to come first. Store lets ShapeBlocks group and order that scratch file, writes the blocks,
 * works out which stored shape each added one became, and ends with the tables. shape_count_ is
 * shared by all this and changes its meaning in StoreBlocks, from shapes added to shapes stored.
 */
#include "index/writers/shape/gg_shape_saver.h"

#include <algorithm>
#include <cmath>

#include "platform/core/path.h"
#include "storage/index-files/comp_storage_writer.h"
#include "storage/sort/external_sort.h"

namespace Vrel {

// ---- Taking shapes -----------------------------------------------------------------------------

void CGGShapeSaver::Init(const ShapeExtent& extent, const SCoordref& coordref,
                         const ShapeSaverFiles& files) {
  // The other Init sets both flags to true, so they are overwritten after this call and not before
  // it.
  Init(MakeShapeAxes(extent), coordref, files);
  are_steps_ = false;
  // A bound that is infinite or not a number makes the difference not finite. AddShape then
  // accepts null shapes only.
  has_extent_ =
      std::isfinite(extent.x_max - extent.x_min) && std::isfinite(extent.y_max - extent.y_min);
}

void CGGShapeSaver::Init(const ShapeAxes& axes, const SCoordref& coordref,
                         const ShapeSaverFiles& files) {
  CheckDone(files.shape_block_size > 0 && files.storage);
  files_ = files;
  coordref_ = coordref;
  axes_ = axes;
  are_steps_ = has_extent_ = true;
  shape_count_ = 0;
  shapes_.emplace(JoinPath(files.folder, u"shapes.tmp"), coordref.has_z || coordref.has_m);
}

namespace {

// A point without a place has coordinates that are not numbers.
bool HasPlace(const SShpSourceShape& shape) {
  // NaN in z or m does not make a shape null; only x and y are looked at.
  return !shape.is_null && !shape.points.empty() &&
         std::none_of(shape.points.begin(), shape.points.end(), [](const SShapePoint& point) {
           return std::isnan(point.x) || std::isnan(point.y);
         });
}

}  // namespace

void CGGShapeSaver::AddShape(const SShpSourceShape& shape) {
  SPolyShape xy, zm;
  // A null shape is still added, as an entry without content, so that the n-th entry remains that
  // of the n-th call.
  xy.is_null = zm.is_null = !HasPlace(shape);
  if (!xy.is_null) {
    // Without an extent a step is a whole unit, which would lose all but the degrees.
    CheckDone(has_extent_);
    xy = ToSteps(shape, axes_.x, &SShapePoint::x, axes_.y, &SShapePoint::y);
    if (shapes_->HasZM()) {
      // z and m travel as the x and y of a second SPolyShape, so the same conversion and storage
      // code serves both pairs.
      zm = ToSteps(shape, axes_.z, &SShapePoint::z, axes_.m, &SShapePoint::m);
    }
  }
  shapes_->Add(xy, zm);
  ++shape_count_;
}

SPolyShape CGGShapeSaver::ToSteps(const SShpSourceShape& shape, const ShapeAxis& x_axis,
                                  double SShapePoint::*x, const ShapeAxis& y_axis,
                                  double SShapePoint::*y) const {
  // ToSteps cuts off toward the centre, so half a step more makes it round.
  const auto to_steps = [this](const ShapeAxis& axis, double coordinate) {
    // With centre 0 and a scale of 1, 2.7 becomes 3.2 and is cut to 3, and -2.7 becomes -3.2 and
    // is cut to -3. The sign is taken from the side of the centre, not from the coordinate itself.
    if (are_steps_) coordinate += std::copysign(axis.scale / 2, coordinate - axis.centre);
    return axis.ToSteps(coordinate);
  };
  SPolyShape stored;
  stored.parts = shape.parts;
  stored.points.reserve(shape.points.size());
  for (const SShapePoint& point : shape.points) {
    stored.points.push_back({to_steps(x_axis, point.*x), to_steps(y_axis, point.*y)});
  }
  return stored;
}

// ---- Storing them ------------------------------------------------------------------------------

void CGGShapeSaver::Store(const BuildTracker& tracker, uint32_t units,
                          CTmpFileArray<uint32_t>* numbers) {
  const auto check = [&] {
    if (!tracker.Continue()) throw CException();
  };
  // Of 900 units Make gets 630, StoreBlocks 135 and TellNumbers 135. The shares are differences,
  // so that rounding loses no unit.
  const uint32_t store_units = units * 3 / 10;
  ShapeBlocks blocks(*shapes_, files_.folder, files_.shape_block_size);
  blocks.Make(tracker, units - store_units);
  check();

  const std::vector<SShapeBlock> stored = StoreBlocks(blocks, tracker, store_units / 2);
  // Has to follow StoreBlocks, which sets shape_count_ to the number of stored shapes that
  // TellNumbers goes through.
  TellNumbers(blocks, tracker, store_units - store_units / 2, numbers);
  check();

  // Last of all: without its tables nobody opens the storage.
  constexpr uint32_t kInCell = 100;  // shapes, on the average
  SShapeHeader header;
  header.field_number = files_.field_number;
  header.coordref = coordref_;
  header.block_capacity = files_.shape_block_size;
  header.axes = axes_;
  // The division rounds up: 250 shapes give 3 cells. Counted are the added shapes, duplicates
  // included.
  WriteShapeTables(std::move(header), stored, (shapes_->GetCount() + kInCell - 1) / kInCell,
                   files_.wide, *files_.storage);
}

// The shapes get their numbers in the order in which they are stored.
std::vector<SShapeBlock> CGGShapeSaver::StoreBlocks(ShapeBlocks& blocks,
                                                    const BuildTracker& tracker, uint32_t units) {
  std::vector<SShapeBlock> stored;
  const uint64_t count = blocks.GetShapes().GetCount();
  CProgressStepper progress(tracker, units, count);
  files_.storage->WriteUInt32(0);
  ShapeChunk chunk;
  for (uint64_t i = 0; i < count; ++i) {
    const SShpCellRec rec = blocks.GetShapes().At(i);
    blocks.ReadShape(rec, chunk);
    // A block ends at the last shape or where the next one has another block number. This relies
    // on the shapes being sorted by block: block numbers 0, 0, 1 give a chunk of two shapes and
    // one of a single shape.
    if (i + 1 == count || blocks.GetShapes().At(i + 1).block != rec.block) {
      stored.push_back(WriteShapeBlock(chunk.xy, chunk.zm, *files_.storage));
      chunk = {};
    }
    progress.Tick();
  }
  // From here on the count is that of distinct stored shapes, so a caller has to compare it with
  // its records before Store.
  shape_count_ = static_cast<uint32_t>(count);
  return stored;
}

// Joins two lists by sorting. Say shapes 1 and 2 are equal and form group 0, shape 0 is group 1,
// and shape 0 is stored first. Then `stored` sorts to {0, 1}, {1, 0}, `added` sorts to {0, 0}, {1,
// 1}, {2, 1}, and the numbers told are 0, 1, 1.
void CGGShapeSaver::TellNumbers(ShapeBlocks& blocks, const BuildTracker& tracker, uint32_t units,
                                CTmpFileArray<uint32_t>* numbers) const {
  const uint32_t third = units / 3;
  CTmpFileArray<UIntPair> stored;  // {group, its number}
  stored.Create(JoinPath(files_.folder, u"uniqRecsMap.la"));
  for (uint32_t i = 0; i < shape_count_; ++i) stored.Append({blocks.GetShapes().At(i).group, i});
  // Groups are numbered without gaps and each has one stored shape, so after sorting the entry at
  // place g is that of group g and can be looked up directly.
  ExternalSort(stored, CompareUIntPairLess(), tracker, third);

  CTmpFileArray<UIntPair> added;  // {added shape, its number}
  added.Create(JoinPath(files_.folder, u"recToShp.la"));
  for (uint64_t i = 0; i < blocks.GetMembers().GetCount(); ++i) {
    const UIntPair member = blocks.GetMembers().At(i);
    added.Append({member.second, stored.At(member.first).second});
  }
  // The members come by group; sorting by the added shape brings the numbers back into the order
  // of the AddShape calls.
  ExternalSort(added, CompareUIntPairLess(), tracker, third);
  CProgressStepper progress(tracker, units - 2 * third, added.GetCount());
  for (uint64_t i = 0; i < added.GetCount(); ++i) {
    numbers->Append(added.At(i).second);
    progress.Tick();
  }
}

// ---- Closing -----------------------------------------------------------------------------------

void CGGShapeSaver::Close() {
  // Released first, so the scratch shapes are gone even if closing the storage throws. AddShape
  // needs a new Init after this.
  shapes_.reset();
  files_.storage->Close();
}

}  // namespace Vrel
