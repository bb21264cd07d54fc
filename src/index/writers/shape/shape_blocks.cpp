#include "index/writers/shape/shape_blocks.h"

#include <algorithm>
#include <bit>
#include <numeric>

#include "platform/core/path.h"
#include "storage/sort/external_sort.h"

namespace Vrel {

namespace {

// ---- Orders ------------------------------------------------------------------------------------

uint64_t Joined(uint32_t high, uint32_t low) { return uint64_t{high} << 32 | low; }

struct CompareCellThenShape {
  bool operator()(const SShpCellRec& a, const SShpCellRec& b) const {
    return Joined(a.cell, a.shape) < Joined(b.cell, b.shape);
  }
};

struct CompareByPosition {
  bool operator()(const SShpCellRec& a, const SShpCellRec& b) const {
    const uint64_t x = Joined(a.cell, a.x), y = Joined(b.cell, b.x);
    return x != y ? x < y : Joined(a.y, a.shape) < Joined(b.y, b.shape);
  }
};

// Orders shapes by their centres, along the longer side of an area.
struct CompareAcross {
  bool is_high;
  bool operator()(const SShpCellRec& a, const SShpCellRec& b) const {
    const uint64_t x = is_high ? Joined(a.y, a.x) : Joined(a.x, a.y);
    const uint64_t y = is_high ? Joined(b.y, b.x) : Joined(b.x, b.y);
    return x != y ? x < y : a.shape < b.shape;
  }
};

// ---- Equal shapes ------------------------------------------------------------------------------

// These two signatures describe a shape completely: of a point the centre is all there is.
enum : uint32_t { kNull = 0, kPoint = 1 };

// Depends on all that is stored of a shape.
uint32_t ShapeSignature(const CTmpShapeReader::Shape& shape) {
  if (shape.xy.is_null) return kNull;
  if (shape.xy.points.size() == 1 && shape.zm.points.empty()) return kPoint;
  uint64_t hash = 0;
  const auto add = [&](uint64_t value) {
    hash = (std::rotl(hash, 29) ^ value) * 0x9E3779B97F4A7C15;
  };
  for (uint32_t points : shape.xy.parts) add(points);
  for (const SPolyShape* part : {&shape.xy, &shape.zm}) {
    for (const SIntPoint& point : part->points) {
      add(Joined(static_cast<uint32_t>(point.x), static_cast<uint32_t>(point.y)));
    }
  }
  return std::max(static_cast<uint32_t>(hash >> 32), kPoint + 1);
}

}  // namespace

// ---- Merging cells -----------------------------------------------------------------------------

CShpCellMerger::CShpCellMerger(std::vector<uint32_t> counts, uint32_t columns, uint32_t block_size)
    : counts_(std::move(counts)),
      columns_(columns),
      rows_(static_cast<uint32_t>(counts_.size() / columns)),
      block_size_(block_size),
      merged_(counts_.size()),
      sums_((uint64_t{rows_} + 1) * (columns_ + 1)) {
  std::iota(merged_.begin(), merged_.end(), 0);
  for (uint32_t row = 0; row < rows_; ++row) {
    uint32_t* sum = &sums_[(uint64_t{row} + 1) * (columns_ + 1)];
    uint32_t in_row = 0;
    for (uint32_t column = 0; column < columns_; ++column) {
      in_row += counts_[uint64_t{row} * columns_ + column];
      ++sum;
      *sum = sum[-int64_t{columns_} - 1] + in_row;
    }
  }
}

std::vector<uint32_t> CShpCellMerger::Run(CProgressStepper& progress) {
  for (uint32_t row = 0; row < rows_; ++row) {
    const auto cells = counts_.begin() + int64_t{row} * columns_, end = cells + columns_;
    auto taken = cells;  // the next one that a rectangle of an earlier row has
    for (auto cell = cells; cell != end; ++cell) {
      if (taken <= cell) taken = std::find(cell, end, kTaken);
      if (*cell < block_size_) {
        Absorb(row, static_cast<uint32_t>(cell - cells), static_cast<uint32_t>(taken - cell));
      }
      progress.Tick();
    }
  }
  return std::move(merged_);
}

// Takes the rectangle with this first cell that holds most shapes, but not too many, and is at most
// 2 cells longer than wide; of equally full ones the lowest, then the narrowest. Cells are taken in
// their order, so one that is taken already can only stand in the first row.
//
// A larger rectangle holds at least as many shapes. So among those with the same difference of
// width and height, a binary search finds the fullest. Looking at all rectangles took minutes when
// one stray place left most cells empty.
void CShpCellMerger::Absorb(uint32_t row, uint32_t column, uint32_t most_columns) {
  constexpr int64_t kWider = 2;
  const int64_t most_rows = rows_ - row;
  const auto sum = [&](int64_t height, int64_t wider) {
    return Sum(row, column, static_cast<uint32_t>(height), static_cast<uint32_t>(height + wider));
  };
  // The height of the first one with more than `count` shapes, or behind the last.
  const auto find = [&](int64_t wider, uint32_t count) {
    int64_t low = std::max<int64_t>(1, 1 - wider);
    int64_t high = std::max(low, std::min(most_rows, most_columns - wider) + 1);
    while (low < high) {
      const int64_t middle = (low + high) / 2;
      if (sum(middle, wider) > count) {
        high = middle;
      } else {
        low = middle + 1;
      }
    }
    return low;
  };

  uint32_t most = 0;
  for (int64_t wider = -kWider; wider <= kWider; ++wider) {
    const int64_t height = find(wider, block_size_) - 1;
    if (height > 0 && height + wider > 0) most = std::max(most, sum(height, wider));
  }
  int64_t best_height = 1, best_width = 1;
  if (most > 0) {
    best_height = INT64_MAX;
    for (int64_t wider = -kWider; wider <= kWider; ++wider) {
      const int64_t height = find(wider, most - 1);
      if (height < best_height && height < find(wider, most)) {
        best_height = height;
        best_width = height + wider;
      }
    }
  }
  const uint32_t cell = row * columns_ + column;
  for (int64_t i = 0; i < best_height; ++i) {
    const int64_t first = cell + i * columns_;
    std::fill_n(counts_.begin() + first, best_width, kTaken);
    std::fill_n(merged_.begin() + first, best_width, cell);
  }
}

// ---- Making blocks -----------------------------------------------------------------------------

void ShapeBlocks::Make(const CHndl<CTrackCancelI>& tracker, uint32_t units) {
  tracker_ = tracker;
  box_ = shapes_.GetBox();
  if (box_.IsEmpty()) box_.Add(SIntPoint{});  // only null shapes
  // From the smallest to the largest coordinate.
  const ShapeGrid grid(static_cast<uint32_t>(box_.x_max - 1 - box_.x_min),
                       static_cast<uint32_t>(box_.y_max - 1 - box_.y_min), shapes_.GetChunkCount());
  const uint32_t tenth = units / 10;
  ReadShapes(grid, 4 * tenth);
  RemoveDuplicates(3 * tenth);
  MergeCells(grid, 2 * tenth);
  SplitCells(units - 9 * tenth);
}

void ShapeBlocks::ReadShapes(const ShapeGrid& grid, uint32_t units) {
  all_.Create(JoinPath(folder_, u"orig.shp.la"));
  CProgressStepper progress(tracker_, units, shapes_.GetCount());
  for (uint32_t i = 0; i < shapes_.GetCount(); ++i) {
    const CTmpShapeReader::Shape shape = reader_.Read(i);
    SShpCellRec rec{.shape = i, .signature = ShapeSignature(shape)};
    if (!shape.xy.is_null) {
      ShapeBox own;
      for (const SIntPoint& point : shape.xy.points) own.Add(point);
      rec.x = static_cast<uint32_t>((own.x_min + own.x_max - 2 * box_.x_min) / 2);
      rec.y = static_cast<uint32_t>((own.y_min + own.y_max - 2 * box_.y_min) / 2);
      rec.cell = grid.Row(rec.y) * grid.columns + grid.Column(rec.x);
      if (shape.xy.points.size() > 1) rec.cell += grid.GetCellCount();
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
  CTmpShapeReader other_reader(shapes_);
  SShpCellRec first;  // of the group
  const auto is_equal = [&](const SShpCellRec& rec) {
    if (rec.x != first.x || rec.y != first.y || rec.signature != first.signature) return false;
    if (rec.signature <= kPoint) return true;
    return reader_.Read(rec.shape) == other_reader.Read(first.shape);
  };
  for (uint64_t i = 0; i < all_.GetCount(); ++i) {
    const SShpCellRec rec = all_.At(i);
    if (i == 0 || !is_equal(rec)) {
      first = rec;
      first.group = static_cast<uint32_t>(unique_.GetCount());
      unique_.Append(first);
    }
    members_.Append({first.group, rec.shape});
    progress.Tick();
  }
  all_.Close();
}

void ShapeBlocks::MergeCells(const ShapeGrid& grid, uint32_t units) {
  const auto cells = static_cast<uint32_t>(grid.GetCellCount());
  std::vector<uint32_t> counts(2 * uint64_t{cells}), merged;
  for (uint64_t i = 0; i < unique_.GetCount(); ++i) ++counts[unique_.At(i).cell];
  CProgressStepper progress(tracker_, units / 2, counts.size());
  for (const uint32_t first : {0u, cells}) {
    const auto own = counts.begin() + first;
    CShpCellMerger merger({own, own + cells}, grid.columns, block_size_);
    for (const uint32_t cell : merger.Run(progress)) merged.push_back(first + cell);
  }
  for (uint64_t i = 0; i < unique_.GetCount(); ++i) {
    SShpCellRec rec = unique_.At(i);
    rec.cell = merged[rec.cell];
    unique_.Set(i, rec);
  }
  ExternalSort(unique_, CompareCellThenShape(), tracker_, units - units / 2);
}

// Points without z and m need not be read: they are known.
void ShapeBlocks::ReadShape(const SShpCellRec& rec, ShapeChunk& chunk) {
  if (rec.signature == kPoint) {
    SPolyShape& point = chunk.xy.emplace_back();
    point.parts = {1};
    point.points = {
        {static_cast<int32_t>(box_.x_min + rec.x), static_cast<int32_t>(box_.y_min + rec.y)}};
    return;
  }
  const CTmpShapeReader::Shape shape = reader_.Read(rec.shape);
  chunk.xy.push_back(shape.xy);
  if (shapes_.HasZM()) chunk.zm.push_back(shape.zm);
}

// ---- Splitting cells ---------------------------------------------------------------------------

void ShapeBlocks::SplitCells(uint32_t units) {
  CProgressStepper progress(tracker_, units, unique_.GetCount());
  for (uint64_t begin = 0, end = 0; begin < unique_.GetCount(); begin = end) {
    const uint32_t cell = unique_.At(begin).cell;
    Area area;
    for (; end < unique_.GetCount(); ++end) {
      const SShpCellRec rec = unique_.At(end);
      if (rec.cell != cell) break;
      area = {std::min(area.x_min, rec.x), std::min(area.y_min, rec.y), std::max(area.x_max, rec.x),
              std::max(area.y_max, rec.y)};
      progress.Tick();
    }
    Split(unique_, begin, end, area);
  }
}

void ShapeBlocks::Split(CTmpFileArray<SShpCellRec>& shapes, uint64_t begin, uint64_t end,
                        const Area& area) {
  if (end - begin <= most_in_memory_) {
    std::vector<SShpCellRec> in_memory;
    for (uint64_t i = begin; i < end; ++i) in_memory.push_back(shapes.At(i));
    return Split(in_memory, area);
  }
  constexpr uint32_t kShift = 16;  // several are open at a time
  CTmpFileArray<SShpCellRec> cell;
  cell.Create(JoinPath(folder_, u"cell.shp.la"), kShift);
  for (uint64_t i = begin; i < end; ++i) cell.Append(shapes.At(i));
  ExternalSort(cell, CompareAcross{area.IsHigh()}, tracker_);
  const uint64_t count = end - begin, half = (count + 1) / 2;
  Split(cell, 0, half, area.GetPart(cell.At(0), cell.At(half - 1)));
  Split(cell, half, count, area.GetPart(cell.At(half), cell.At(count - 1)));
}

void ShapeBlocks::Split(std::span<SShpCellRec> cell, const Area& area) {
  if (cell.size() <= block_size_) return AddBlock(cell);
  std::sort(cell.begin(), cell.end(), CompareAcross{area.IsHigh()});
  const size_t half = (cell.size() + 1) / 2;
  Split(cell.first(half), area.GetPart(cell.front(), cell[half - 1]));
  Split(cell.subspan(half), area.GetPart(cell[half], cell.back()));
}

// Writes over entries that have been read already.
void ShapeBlocks::AddBlock(std::span<SShpCellRec> shapes) {
  std::sort(shapes.begin(), shapes.end(),
            [](const SShpCellRec& a, const SShpCellRec& b) { return a.shape < b.shape; });
  for (SShpCellRec& rec : shapes) {
    rec.cell = block_count_;
    unique_.Set(shapes_in_blocks_++, rec);
  }
  ++block_count_;
}

}  // namespace Vrel
