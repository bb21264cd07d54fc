#include "index/structures/spatial/cell_iterator.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <functional>

namespace Vrel {

// ---- SpatialGrid -------------------------------------------------------------------------------

namespace {

// Also gives 0 for a not-a-number, which infinite coordinates lead to.
uint32_t Nearest(double place, uint32_t count) {
  return place > 0 ? static_cast<uint32_t>(std::min(place, count - 1.0)) : 0;
}

}  // namespace

bool SpatialGrid::IsSound() const {
  return std::abs(x_min) <= kFarthest && std::abs(y_min) <= kFarthest && cell_width > 0 &&
         cell_width <= 360 && cell_height > 0 && cell_height <= 180 && columns > 0 && rows > 0 &&
         uint64_t{columns} * rows <= kMostCells && columns * cell_width <= 2 * kFarthest + 360;
}

uint32_t SpatialGrid::GetColumn(double x) const {
  double column = (x - x_min) / cell_width;
  if (column < 0 || column > columns) {
    // The same place, shifted by a multiple of 360 degrees, may lie nearer or inside the grid.
    const double turn = 360 / cell_width;
    column -= turn * std::round((column - columns / 2.0) / turn);
  }
  return Nearest(column, columns);
}

uint32_t SpatialGrid::GetRow(double y) const { return Nearest((y - y_min) / cell_height, rows); }

std::vector<CellRange> SpatialGrid::FindCells(const XYExtent& extent) const {
  std::vector<CellRange> ranges;
  const auto [south, north] = std::minmax(extent.y_min, extent.y_max);
  const double first_row = (south - y_min) / cell_height, last_row = (north - y_min) / cell_height;
  if (last_row < 0 || first_row > rows) return ranges;
  const auto add = [&](double first_column, double last_column) {
    if (last_column < 0 || first_column > columns) return;
    ranges.push_back({Nearest(first_column, columns), Nearest(first_row, rows),
                      Nearest(last_column, columns), Nearest(last_row, rows)});
  };
  const auto [west, east] = std::minmax(extent.x_min, extent.x_max);
  if (east - west >= 360) {
    add(0, columns);
    return ranges;
  }
  // Tries the extent itself and shifted by multiples of 360 degrees, wherever it may meet the grid.
  const double first = std::floor((west - x_min - columns * cell_width) / 360);
  const int count = static_cast<int>(std::ceil((east - x_min) / 360) - first) + 1;
  for (int i = 0; i < count; ++i) {
    const double turn = 360 * (first + i);
    add((west - turn - x_min) / cell_width, (east - turn - x_min) / cell_width);
  }
  return ranges;
}

XYExtent SpatialGrid::GetPlace(uint32_t cell) const {
  constexpr double kBorder = 1e-6;
  const double column = cell % columns, row = cell / columns;
  return {x_min + (column - kBorder) * cell_width, y_min + (row - kBorder) * cell_height,
          x_min + (column + 1 + kBorder) * cell_width, y_min + (row + 1 + kBorder) * cell_height};
}

// ---- CellIterator ------------------------------------------------------------------------------

void CellIterator::Start(uint32_t column, uint32_t row,
                         std::optional<std::vector<CellRange>> ranges) {
  centre_column_ = column;
  centre_row_ = row;
  west_ = is_full_circle_ ? (grid_.columns - 1) / 2 : column;
  east_ = grid_.columns - 1 - west_;
  grid_reach_ = GetReach({0, 0, grid_.columns - 1, grid_.rows - 1});
  ranges_ = std::move(ranges);
  ranges_reach_ = ranges_ ? Reach() : grid_reach_;
  if (ranges_) {
    for (const CellRange& range : *ranges_) {
      const Reach reach = GetReach(range);
      ranges_reach_.columns = std::max(ranges_reach_.columns, reach.columns);
      ranges_reach_.rows = std::max(ranges_reach_.rows, reach.rows);
    }
  }
  Restart();
}

int64_t CellIterator::GetColumnOffset(uint32_t column) const {
  const int64_t offset = column - centre_column_;
  if (offset > east_) return offset - grid_.columns;
  return offset < -west_ ? offset + grid_.columns : offset;
}

CellIterator::Reach CellIterator::GetReach(const CellRange& range) const {
  const int64_t first = GetColumnOffset(range.first_column);
  const int64_t last = GetColumnOffset(range.last_column);
  // A range across the column opposite to the centre contains the farthest column.
  const bool is_parted = last - first != int64_t{range.last_column} - range.first_column;
  return {
      is_parted ? std::max(west_, east_) : std::max(std::abs(first), std::abs(last)),
      std::max(std::abs(range.first_row - centre_row_), std::abs(range.last_row - centre_row_))};
}

// First the ring's two sides, from the centre's row on by turns down and up; then its top and
// bottom with the corners, from the centre's column on outwards. The second ring:
//
//   14  10   7   9  13
//    6               5
//    2       o       1
//    4               3
//   16  12   8  11  15
//
// What lies beyond the reach is passed over side by side, not step by step.
bool CellIterator::FindStep(const Reach& reach, Offset* out) {
  auto& [ring, step] = next_;
  while (ring <= std::max(reach.columns, reach.rows)) {
    if (ring == 0) {
      *out = {0, 0};
      ring = 1;
      return true;
    }
    const int64_t side_steps = 4 * ring - 2;
    const int64_t east = step % 2 == 0 ? 1 : -1;
    const int64_t north = step % 4 < 2 ? 1 : -1;
    if (step < side_steps) {
      const int64_t rows = (step + 2) / 4;
      if (ring <= reach.columns && rows <= reach.rows) {
        *out = {ring * east, rows * north};
        ++step;
        return true;
      }
      step = side_steps;
    } else {
      const int64_t columns = (step - side_steps + 2) / 4;
      if (ring <= reach.rows && columns <= reach.columns) {
        *out = {columns * east, step == side_steps ? ring : ring * north};
        if (++step == 8 * ring) {
          step = 0;
          ++ring;
        }
        return true;
      }
      step = 0;
      ++ring;
    }
  }
  return false;
}

CellIterator::Step CellIterator::GetStep(uint32_t cell) const {
  const int64_t columns = GetColumnOffset(cell % grid_.columns);
  const int64_t rows = cell / grid_.columns - centre_row_;
  const int64_t ring = std::max(std::abs(columns), std::abs(rows));
  const bool west = columns < 0, south = rows < 0;
  if (std::abs(rows) < ring) {
    return {ring, rows == 0 ? west : 4 * std::abs(rows) - 2 * south + west};
  }
  if (ring == 0) return {};
  return {ring,
          4 * ring - 2 + (columns == 0 ? south : 4 * std::abs(columns) - 2 + 2 * south + west)};
}

void CellIterator::Restart() {
  next_ = {};
  kept_.clear();
  has_kept_ = false;
}

void CellIterator::KeepOnly(std::span<const uint32_t> cells) {
  for (uint32_t cell : cells) {
    if (const Step step = GetStep(cell); step >= next_) kept_.emplace_back(step, cell);
  }
  has_kept_ = true;
  in_order_ = 0;
  next_in_order_ = 128;
}

// Sorts only as many cells as may be needed, since the first ones often have all that is wanted:
// the nearest 20 places of a country, among those of the world, then take a third of the time.
void CellIterator::SortNearest() {
  in_order_ = std::min(next_in_order_, kept_.size());
  next_in_order_ *= 2;
  const auto nearest = kept_.end() - static_cast<ptrdiff_t>(in_order_);
  std::nth_element(kept_.begin(), nearest, kept_.end(), std::greater<>());
  std::sort(nearest, kept_.end(), std::greater<>());
}

bool CellIterator::Next(bool unrestricted, uint32_t* cell) {
  while (has_kept_ && !kept_.empty()) {
    if (in_order_ == 0) SortNearest();
    --in_order_;
    *cell = kept_.back().second;
    kept_.pop_back();
    if (unrestricted || Contains(*cell % grid_.columns, *cell / grid_.columns)) return true;
  }
  if (has_kept_) return false;
  const Reach& reach = unrestricted ? grid_reach_ : ranges_reach_;
  for (Offset offset; FindStep(reach, &offset);) {
    if (offset.columns < -west_ || offset.columns > east_) continue;
    const int64_t row = centre_row_ + offset.rows;
    if (row < 0 || row >= grid_.rows) continue;
    int64_t column = centre_column_ + offset.columns;
    if (column < 0) column += grid_.columns;
    if (column >= grid_.columns) column -= grid_.columns;
    if (unrestricted || Contains(static_cast<uint32_t>(column), static_cast<uint32_t>(row))) {
      *cell = static_cast<uint32_t>(row * grid_.columns + column);
      return true;
    }
  }
  return false;
}

bool CellIterator::Contains(uint32_t column, uint32_t row) const {
  return !ranges_ || std::any_of(ranges_->begin(), ranges_->end(), [&](const CellRange& range) {
    return range.first_column <= column && column <= range.last_column && range.first_row <= row &&
           row <= range.last_row;
  });
}

}  // namespace Vrel
