/*
 * Sorts shapes by place, keeps one of each run of equal ones and cuts the rest into blocks. Make
 * passes the data through scratch files: ReadShapes fills all_ with one record per shape,
 * RemoveDuplicates sorts it into unique_ and members_, and DivideShapes rewrites unique_ in the
 * order of the blocks. Until that last pass the block field of a record only tells points and null
 * shapes (0) from the others (1). ReadShape uses the box and scratch shapes that Make worked with,
 * so it comes after Make. The block counters are not reset, so an object makes its blocks once.
 */
#include "index/writers/shape/shape_blocks.h"

#include <algorithm>
#include <bit>

#include "platform/core/path.h"
#include "storage/sort/external_sort.h"

namespace Vrel {

namespace {

// ---- Orders ------------------------------------------------------------------------------------

uint64_t Joined(uint32_t high, uint32_t low) { return uint64_t{high} << 32 | low; }

// Compares block, x, y and shape number in this order, two fields at a time as one 64-bit number.
// With the shape number last, the first of a run of equal shapes is the one added earliest.
struct CompareByPosition {
  bool operator()(const SShpCellRec& a, const SShpCellRec& b) const {
    const uint64_t x = Joined(a.block, a.x), y = Joined(b.block, b.x);
    return x != y ? x < y : Joined(a.y, a.shape) < Joined(b.y, b.shape);
  }
};

// Orders shapes by their centres, along the longer side of an area.
struct CompareAcross {
  // Set when the area is higher than wide; then y decides and x only breaks ties.
  bool is_high;
  bool operator()(const SShpCellRec& a, const SShpCellRec& b) const {
    const uint64_t x = is_high ? Joined(a.y, a.x) : Joined(a.x, a.y);
    const uint64_t y = is_high ? Joined(b.y, b.x) : Joined(b.x, b.y);
    // No two records compare equal, so the halves hold the same shapes whatever way nth_element
    // works.
    return x != y ? x < y : a.shape < b.shape;
  }
};

// ---- Equal shapes ------------------------------------------------------------------------------

// These two signatures describe a shape completely: of a point the centre is all there is.
enum : uint32_t { kNull = 0, kPoint = 1 };

// Depends on all that is stored of a shape.
uint32_t ShapeSignature(const CTmpShapes::Shape& shape) {
  if (shape.xy.is_null) return kNull;
  // A single point with z or m is hashed instead, since its centre says nothing of these.
  if (shape.xy.points.size() == 1 && shape.zm.points.empty()) return kPoint;
  uint64_t hash = 0;
  const auto add = [&](uint64_t value) {
    // The rotation makes the result depend on the order of the values, not just on which ones
    // there are.
    hash = (std::rotl(hash, 29) ^ value) * 0x9E3779B97F4A7C15;
  };
  for (uint32_t points : shape.xy.parts) add(points);
  for (const SPolyShape* part : {&shape.xy, &shape.zm}) {
    for (const SIntPoint& point : part->points) {
      add(Joined(static_cast<uint32_t>(point.x), static_cast<uint32_t>(point.y)));
    }
  }
  // Hash values 0 and 1 become 2, so that a hashed shape is not taken for a null shape or a plain
  // point.
  return std::max(static_cast<uint32_t>(hash >> 32), kPoint + 1);
}

}  // namespace

// ---- Making blocks -----------------------------------------------------------------------------

void ShapeBlocks::Make(const BuildTracker& tracker, uint32_t units) {
  tracker_ = tracker;
  box_ = shapes_.GetBox();
  if (box_.IsEmpty()) box_.Add(SIntPoint{});  // only null shapes
  // 705 units are shared out as 280, 210 and 215: the last pass gets what the rounding leaves.
  const uint32_t tenth = units / 10;
  ReadShapes(4 * tenth);
  RemoveDuplicates(3 * tenth);
  DivideShapes(units - 7 * tenth);
}

void ShapeBlocks::ReadShapes(uint32_t units) {
  all_.Create(JoinPath(folder_, u"orig.shp.la"));
  CProgressStepper progress(tracker_, units, shapes_.GetCount());
  for (uint32_t i = 0; i < shapes_.GetCount(); ++i) {
    const CTmpShapes::Shape& shape = shapes_.Read(i);
    // A null shape keeps block 0 and centre 0, 0, and so sorts among points in the lowest corner.
    // Its signature keeps it apart from them.
    SShpCellRec rec{.shape = i, .signature = ShapeSignature(shape)};
    if (!shape.xy.is_null) {
      ShapeBox own;
      for (const SIntPoint& point : shape.xy.points) own.Add(point);
      // The centre is rounded down: x from 10 to 15 in a box that starts at 4 gives (10 + 15 - 8)
      // / 2 = 8. For a single point the division is exact, and ReadShape relies on that to get the
      // point back.
      rec.x = static_cast<uint32_t>((own.x_min + own.x_max - 2 * box_.x_min) / 2);
      rec.y = static_cast<uint32_t>((own.y_min + own.y_max - 2 * box_.y_min) / 2);
      rec.block = shape.xy.points.size() > 1;
    }
    all_.Append(rec);
    progress.Tick();
  }
}

void ShapeBlocks::RemoveDuplicates(uint32_t units) {
  ExternalSort(all_, CompareByPosition(), tracker_, units / 2);
  unique_.Create(JoinPath(folder_, u"shp.la"));
  members_.Create(JoinPath(folder_, u"origRecs.shp.la"));
  CProgressStepper progress(tracker_, units - units / 2, all_.GetCount());
  SShpCellRec first;  // of the group
  const auto is_equal = [&](const SShpCellRec& rec) {
    // Cheap comparisons come first, so the scratch file is read only when place and signature
    // agree.
    if (rec.x != first.x || rec.y != first.y || rec.signature != first.signature) return false;
    if (rec.signature <= kPoint) return true;
    // A copy, because Read returns a reference to one shared shape. With a reference the second
    // Read would overwrite it and the shape would be compared with itself.
    const CTmpShapes::Shape shape = shapes_.Read(rec.shape);
    return shape == shapes_.Read(first.shape);
  };
  for (uint64_t i = 0; i < all_.GetCount(); ++i) {
    const SShpCellRec rec = all_.At(i);
    // Without the test for the first record, a null shape at the start would equal the empty
    // `first` and never reach unique_.
    if (i == 0 || !is_equal(rec)) {
      first = rec;
      first.group = static_cast<uint32_t>(unique_.GetCount());
      unique_.Append(first);
    }
    // Groups are made in ascending order and the sort puts shape numbers in order within them, so
    // members_ comes out sorted by itself.
    members_.Append({first.group, rec.shape});
    progress.Tick();
  }
  all_.Close();
}

// Points without z and m need not be read: they are known.
void ShapeBlocks::ReadShape(const SShpCellRec& rec, ShapeChunk& chunk) {
  // Adds the start of the box again: 8 in a box from 4 is 12. No z and m need adding, because with
  // them a shape does not get this signature; so xy and zm of a chunk stay in step.
  if (rec.signature == kPoint) {
    SPolyShape& point = chunk.xy.emplace_back();
    point.parts = {1};
    point.points = {
        {static_cast<int32_t>(box_.x_min + rec.x), static_cast<int32_t>(box_.y_min + rec.y)}};
    return;
  }
  const CTmpShapes::Shape& shape = shapes_.Read(rec.shape);
  chunk.xy.push_back(shape.xy);
  if (shapes_.HasZM()) chunk.zm.push_back(shape.zm);
}

// ---- Dividing shapes ---------------------------------------------------------------------------

void ShapeBlocks::DivideShapes(uint32_t units) {
  CProgressStepper progress(tracker_, units, unique_.GetCount());
  std::vector<SShpCellRec> in_memory;
  in_memory.reserve(std::min<uint64_t>(unique_.GetCount(), most_in_memory_));
  for (uint64_t i = 0; i < unique_.GetCount(); ++i) {
    const SShpCellRec rec = unique_.At(i);
    // A batch ends when memory is full or the kind of shape changes, which keeps points out of the
    // blocks of lines and areas. Record i is read before the batch is written back, so the writing
    // stays behind the reading.
    if (!in_memory.empty() &&
        (in_memory.size() == most_in_memory_ || in_memory[0].block != rec.block)) {
      Divide(in_memory);
      in_memory.clear();
    }
    in_memory.push_back(rec);
    progress.Tick();
  }
  Divide(in_memory);
}

// Halves until a part fits: 2500 shapes with a limit of 1000 become 1250 and 1250, then four
// blocks of 625. The limit has to be at least 1, as CGGShapeSaver::Init checks, or the halving
// would not end.
void ShapeBlocks::Divide(std::span<SShpCellRec> shapes) {
  if (shapes.size() <= block_size_) return AddBlock(shapes);
  const auto length = [&](uint32_t SShpCellRec::*place) {
    const auto [first, last] = std::ranges::minmax_element(shapes, {}, place);
    return *last.*place - *first.*place;
  };
  const CompareAcross order{length(&SShpCellRec::x) < length(&SShpCellRec::y)};
  const size_t half = (shapes.size() + 1) / 2;
  // Only splits the range, without sorting the halves: AddBlock sorts each finished block anyway.
  std::nth_element(shapes.begin(), shapes.begin() + static_cast<ptrdiff_t>(half), shapes.end(),
                   order);
  Divide(shapes.first(half));
  Divide(shapes.subspan(half));
}

// Writes over entries that have been read already.
void ShapeBlocks::AddBlock(std::span<SShpCellRec> shapes) {
  // In the order of the source, a block's shapes are read from the scratch file front to back.
  std::sort(shapes.begin(), shapes.end(),
            [](const SShpCellRec& a, const SShpCellRec& b) { return a.shape < b.shape; });
  for (SShpCellRec& rec : shapes) {
    rec.block = block_count_;
    unique_.Set(shapes_in_blocks_++, rec);
  }
  ++block_count_;
}

}  // namespace Vrel
