// The cells of a grid in square rings round one of them, the nearest ring first.
//
//   CellIterator cells(grid);
//   cells.Start(grid.GetColumn(x), grid.GetRow(y));
//   for (uint32_t cell; cells.Next(true, &cell);) …            // every cell of the grid, once
#ifndef INDEX_STRUCTURES_SPATIAL_CELL_ITERATOR_H_
#define INDEX_STRUCTURES_SPATIAL_CELL_ITERATOR_H_

#include <cstdint>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "interfaces/index/structures/extent.h"

namespace Vrel {

// Columns and rows from the first to the last one.
struct CellRange {
  uint32_t first_column, first_row, last_column, last_row;
  bool operator==(const CellRange&) const = default;
};

// Equal cells over longitude and latitude, all numbers in degrees. The cells of a row follow each
// other; then comes the row to the north.
struct SpatialGrid {
  static constexpr uint32_t kMostCells = 0x7FFFFFFF;
  static constexpr double kFarthest = 400;  // no place lies farther from 0

  // When it is false, none of the members below may be called.
  bool IsSound() const;
  uint32_t GetCellCount() const { return columns * rows; }
  // The last column has the first one for a neighbour.
  bool IsFullCircle() const { return columns * cell_width > 360 - 1e-6; }
  // The column or row of a place; for one outside the grid the nearest.
  uint32_t GetColumn(double x) const;
  uint32_t GetRow(double y) const;
  // The cells that the extent touches. It may reach over the date line.
  std::vector<CellRange> FindCells(const XYExtent& extent) const;
  // The same one by one, some perhaps twice.
  template <class Body>
  void ForCells(const XYExtent& extent, Body&& body) const {
    for (const CellRange& range : FindCells(extent)) {
      for (uint32_t row = range.first_row; row <= range.last_row; ++row) {
        for (uint32_t column = range.first_column; column <= range.last_column; ++column) {
          body(row * columns + column);
        }
      }
    }
  }
  // A little more than the cell: rounding may put a place on its border elsewhere in other grids.
  XYExtent GetPlace(uint32_t cell) const;

  double x_min = 0;
  double y_min = 0;
  double cell_width = 1;
  double cell_height = 1;
  uint32_t columns = 0;
  uint32_t rows = 0;
};

class CellIterator {
 public:
  // Has no cells until it is started.
  explicit CellIterator(const SpatialGrid& grid)
      : grid_(grid), is_full_circle_(grid.IsFullCircle()) {}

  // Without ranges all cells count.
  void Start(uint32_t column, uint32_t row, std::optional<std::vector<CellRange>> ranges = {});
  // The same cells once more.
  void Restart();
  // False when none is left. `unrestricted`: this one may lie outside the ranges.
  bool Next(bool unrestricted, uint32_t* cell);
  // Leaves only these of the cells to come, until the next start. Their order stays the same.
  void KeepOnly(std::span<const uint32_t> cells);

 private:
  // The numbers of the last rings with cells beside the centre, and above or below it.
  struct Reach {
    int64_t columns = -1;
    int64_t rows = -1;
  };
  // From the centre, eastwards and northwards.
  struct Offset {
    int64_t columns, rows;
  };
  // The position of a cell in the order of iteration.
  struct Step {
    int64_t ring = 0;
    int64_t number = 0;  // in the ring
    auto operator<=>(const Step&) const = default;
  };
  bool FindStep(const Reach& reach, Offset* out);
  Step GetStep(uint32_t cell) const;
  void SortNearest();
  int64_t GetColumnOffset(uint32_t column) const;
  Reach GetReach(const CellRange& range) const;
  bool Contains(uint32_t column, uint32_t row) const;

  const SpatialGrid grid_;
  const bool is_full_circle_;
  std::optional<std::vector<CellRange>> ranges_;
  Reach grid_reach_, ranges_reach_;
  int64_t centre_column_ = 0;
  int64_t centre_row_ = 0;
  int64_t west_ = 0;  // columns west of the centre: in a full circle half of the others
  int64_t east_ = 0;
  Step next_;
  bool has_kept_ = false;  // KeepOnly was called: only kept_ counts
  // The cells to come. The last in_order_ ones are sorted, the next one last; others come later.
  std::vector<std::pair<Step, uint32_t>> kept_;
  size_t in_order_ = 0;
  size_t next_in_order_ = 0;  // how many to sort when those are used up
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_SPATIAL_CELL_ITERATOR_H_
