/*
 * Checks the walk over the cells of a grid and the arithmetic from places to cells. Cells are
 * numbered row by row, as row times columns plus column. Start sets the centre and the ranges,
 * Next is told at each call whether the ranges bind it, and Restart and KeepOnly change a walk
 * under way. The walk has to go outward in square rings and give no cell twice.
 */
#include "index/structures/spatial/cell_iterator.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <random>

namespace Vrel {

namespace {

using testing::ElementsAre;
using Cells = std::vector<uint32_t>;

SpatialGrid MakeGrid(uint32_t columns, uint32_t rows, double x_min = 0, double cell_width = 1) {
  return {x_min, 0, cell_width, 1, columns, rows};
}

Cells Walk(CellIterator& cells, bool unrestricted, size_t most = SIZE_MAX) {
  Cells walked;
  // The limit is checked before Next, so no cell is taken from the iterator and then lost, and the
  // following Walk goes on right behind the last one given.
  for (uint32_t cell; walked.size() < most && cells.Next(unrestricted, &cell);) {
    walked.push_back(cell);
  }
  return walked;
}

TEST(CellIterator, GoesRoundTheCentreInRings) {
  CellIterator cells(MakeGrid(20, 10));
  EXPECT_THAT(Walk(cells, true), ElementsAre());
  cells.Start(5, 5);
  EXPECT_THAT(Walk(cells, true, 9), ElementsAre(105, 106, 104, 125, 85, 126, 124, 86, 84));
  EXPECT_THAT(Walk(cells, true, 16),
              ElementsAre(107, 103, 87, 83, 127, 123, 145, 65, 146, 144, 66, 64, 147, 143, 67, 63));
}

// How many rings lie between two cells.
uint32_t GetRing(const SpatialGrid& grid, uint32_t a, uint32_t b) {
  const auto distance = [](uint32_t a, uint32_t b) { return a > b ? a - b : b - a; };
  uint32_t columns = distance(a % grid.columns, b % grid.columns);
  // Round the whole globe the shorter way counts: of 12 columns, 1 and 11 are 2 apart, not 10.
  if (grid.IsFullCircle()) columns = std::min(columns, grid.columns - columns);
  return std::max(columns, distance(a / grid.columns, b / grid.columns));
}

TEST(CellIterator, GivesEveryAllowedCellOnceAndNearerRingsFirst) {
  std::mt19937 random(7);
  const auto below = [&](uint32_t limit) { return static_cast<uint32_t>(random() % limit); };
  for (int i = 0; i < 2000; ++i) {
    const uint32_t columns = 1 + below(i % 3 ? 12 : 3), rows = 1 + below(i % 4 ? 12 : 50);
    const SpatialGrid grid = MakeGrid(columns, rows, 0, i % 2 ? 360.0 / columns : 1);
    const Cells centre = {below(columns), below(rows)};
    std::vector<CellRange> ranges(below(3));
    for (CellRange& range : ranges) {
      range = {below(columns), below(rows), below(columns), below(rows)};
      if (range.first_column > range.last_column) std::swap(range.first_column, range.last_column);
      if (range.first_row > range.last_row) std::swap(range.first_row, range.last_row);
    }
    CellIterator cells(grid);
    cells.Start(centre[0], centre[1], ranges);
    // The first cells, nine at most, come without regard to the ranges, the rest only from within
    // them. An empty list of ranges leaves the second walk nothing, while Start without a list,
    // further below, allows every cell.
    Cells walked = Walk(cells, true, below(10));
    const Cells restricted = Walk(cells, false);

    Cells allowed = walked;
    for (uint32_t cell = 0; cell < grid.GetCellCount(); ++cell) {
      const uint32_t column = cell % columns, row = cell / columns;
      for (const CellRange& range : ranges) {
        if (column >= range.first_column && column <= range.last_column && row >= range.first_row &&
            row <= range.last_row) {
          allowed.push_back(cell);
          break;
        }
      }
    }
    std::sort(allowed.begin(), allowed.end());
    // Ranges may overlap, so duplicates go here. They stay in walked, where a cell given twice
    // makes the comparison fail.
    allowed.erase(std::unique(allowed.begin(), allowed.end()), allowed.end());
    walked.insert(walked.end(), restricted.begin(), restricted.end());
    const uint32_t start = centre[1] * columns + centre[0];
    EXPECT_TRUE(std::is_sorted(walked.begin(), walked.end(), [&](uint32_t a, uint32_t b) {
      return GetRing(grid, start, a) < GetRing(grid, start, b);
    }));
    std::sort(walked.begin(), walked.end());
    ASSERT_EQ(walked, allowed) << columns << " x " << rows << " from " << start;

    cells.Start(centre[0], centre[1]);
    const Cells all = Walk(cells, i % 5 > 0);
    EXPECT_EQ(all.size(), grid.GetCellCount());
    // Some of them, after a part of the walk.
    const size_t done = below(static_cast<uint32_t>(all.size()));
    Cells expected, some;
    for (size_t step = 0; step < all.size(); ++step) {
      if (below(3) > 0) continue;
      some.push_back(all[step]);
      if (step >= done) expected.push_back(all[step]);
    }
    std::sort(some.begin(), some.end());
    cells.Restart();
    Walk(cells, true, done);
    // Cells already passed do not come back: with steps 0, 3 and 5 picked and two steps done, 3
    // and 5 have to follow.
    cells.KeepOnly(some);
    EXPECT_EQ(Walk(cells, true), expected);
  }
}

TEST(SpatialGrid, FindsTheCellsOfPlacesAndExtents) {
  using Ranges = std::vector<CellRange>;
  const SpatialGrid globe = {-180, -90, 10, 10, 36, 18};
  const SpatialGrid pacific = {170, 0, 1, 1, 20, 10};  // its places reach to 190
  // Ends in the wrong order are put right: 15 to -15 covers columns 16 (165 / 10) to 19 (195 /
  // 10). Longitudes count modulo 360, so 530 is 170, in column 35, and -190 to -170 splits into
  // two ranges at the date line. On the second grid -175.5 is 184.5, in column 14, and rows end at
  // 9.
  const struct {
    const SpatialGrid& grid;
    XYExtent extent;
    Ranges cells;
  } cases[] = {
      {globe, {15, -5, -15, 5}, {{16, 8, 19, 9}}},
      {globe, {-190, 0, -170, 5}, {{35, 9, 35, 9}, {0, 9, 1, 9}}},
      {globe, {530, 0, 535, 5}, {{35, 9, 35, 9}}},
      {globe, {-500, -200, 500, 200}, {{0, 0, 35, 17}}},
      {globe, {0, 91, 1, 92}, {}},
      {pacific, {-175.5, 2, -174.5, 20}, {{14, 2, 15, 9}}},
      {pacific, {0, 2, 169, 20}, {}},
      {pacific, {1e300, 0, 1e300, 0}, {}},
  };
  for (const auto& [grid, extent, cells] : cases) {
    Ranges found = grid.FindCells(extent);
    EXPECT_TRUE(std::is_permutation(found.begin(), found.end(), cells.begin(), cells.end()))
        << extent.x_min << " " << extent.y_min;
  }

  EXPECT_EQ(globe.GetColumn(-180), 0);
  EXPECT_EQ(globe.GetColumn(180), 35);
  EXPECT_EQ(globe.GetColumn(-190), 35);
  EXPECT_EQ(globe.GetColumn(725), 18);
  EXPECT_EQ(globe.GetRow(100), 17);
  EXPECT_EQ(pacific.GetColumn(-179), 11);
  // -160 is 200 here, ten degrees behind the end of the grid, and goes to the last column.
  EXPECT_EQ(pacific.GetColumn(-160), 19);
  EXPECT_EQ(pacific.GetColumn(160), 0);
}

}  // namespace

}  // namespace Vrel
