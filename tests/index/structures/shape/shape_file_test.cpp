/*
 * Checks the tables behind the blocks of a compressed storage and the arithmetic that leads to
 * them. Axes turn coordinates into whole steps from a centre, and a grid divides the box of those
 * steps into cells. The file tests let the fixture write a storage and compare its header,
 * directory, block boxes and grid, which follow each other in this order, with fixed numbers.
 */
#include "index/structures/shape/shape_file.h"

#include <gmock/gmock.h>

#include "index/structures/shape/shape_fixture.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

// One step to a unit, from the corner of the box of all shapes to the opposite one.
TEST(ShapeFile, HasItsTablesBehindTheBlocks) {
  ShapeFixture fixture{.coordref = {.text = u"W",
                                    .x_origin = 1,
                                    .y_origin = 2,
                                    .xy_units = 3,
                                    .z_origin = 4,
                                    .z_units = 5,
                                    .first_flag = true,
                                    .is_polygon = true}};
  fixture.Add({{{0, 0}}});
  fixture.Add({{{80000000, 40000000}}});
  const std::string bytes = fixture.CompressedBytes();
  const auto stream = CompressedComponent(bytes);
  const SShapeHeader header = SShapeHeader::Read(stream);
  const uint32_t directory = header.directory_offset;
  // The single block has 8 bytes of directory, with the end of its ids, 2, and its offset, 4, and
  // 16 bytes of box, hence directory + 8 and + 24. With its one letter the header takes 146 bytes,
  // and two zeros bring it to 148. Spans count both ends: 80000000 + 1.
  const std::string expected =
      NumberBytes(0x00010000, 1, 0, 0, directory, directory + 8, directory + 24, 7, 1, u'W', 1.0,
                  2.0, 3.0, 4.0, 5.0, 1, 1000, 96, 2, 1, 1, 1.0, 4e7, 2e7, 40000000, 20000000,
                  80000001, 40000001, 1) +
      std::string(2, '\0') + NumberBytes(2, 4, 0, 80000001, 0, 40000001);
  EXPECT_EQ(bytes.substr(0, 4), NumberBytes(header.offset));
  EXPECT_EQ(bytes.substr(header.offset, expected.size()), expected);
  EXPECT_EQ(header.offset + expected.size(), header.grid_offset);

  const auto grid = OpenComponentValues<uint32_t>(stream, header.grid_offset);
  std::vector<uint32_t> values(grid->GetCount());
  grid->GetRange(0, values.size(), values.data());
  // One cell of 80000001 + 1 by 40000001 + 1 steps. Its list begins at index 6 and has one block,
  // number 0.
  EXPECT_THAT(values, ElementsAre(1, 1, 80000002, 40000002, 1, 6, 1, 0));
}

TEST(ShapeFile, DividesTheBoxOfAllShapesIntoCells) {
  struct Case {
    uint32_t x_span, y_span, cells;
    std::array<uint32_t, 4> grid;
  };
  // A cell is one step wider than the quotient: at 100 / 4 = 25, step 100 would fall into a fifth
  // column, but at 26 it is in the fourth. The number of cells is a wish, as 1 gives a wide box
  // three columns.
  for (const Case& c : {Case{100, 100, 16, {4, 4, 26, 26}}, Case{1000, 100, 1, {3, 1, 334, 101}},
                        Case{100, 1000, 1, {1, 1, 101, 1001}}, Case{0, 0, 4, {2, 2, 1, 1}},
                        Case{0, 0, 0, {1, 1, 1, 1}}}) {
    const ShapeGrid grid(c.x_span, c.y_span, c.cells);
    EXPECT_EQ((std::array{grid.columns, grid.rows, grid.cell_width, grid.cell_height}), c.grid);
    EXPECT_EQ(grid.Column(c.x_span), grid.columns - (c.x_span > 0 ? 1 : grid.columns));
    // Places outside the box belong to the cells at its edge.
    EXPECT_EQ(grid.Column(-5), 0);
    EXPECT_EQ(grid.Row(int64_t{1} << 40), grid.rows - 1);
  }
}

// Of a block of null shapes nothing is known but its number.
TEST(ShapeFile, ListsEveryBlockInTheCellsThatItTouches) {
  ShapeFixture fixture{.block_size = 1};
  fixture.Add({{{0, 0}}});
  fixture.Add({});
  fixture.Add({{{80000000, 80000000}}});
  fixture.Add({{{0, 0}, {80000000, 0}}});
  const auto stream = CompressedComponent(fixture.CompressedBytes());
  const auto grid = OpenComponentValues<uint32_t>(stream, SShapeHeader::Read(stream).grid_offset);
  std::vector<uint32_t> values(grid->GetCount());
  grid->GetRange(0, values.size(), values.data());
  // The lists of the cells begin at 9, 12, 14 and 15, each with its length first. Cell 0 has
  // blocks 0 and 3, cell 1 has 3, cell 2 none and cell 3 has 2. The null shape's block 1 is in no
  // list.
  EXPECT_THAT(values, ElementsAre(2, 2, 40000001, 40000001, 4,  //
                                  9, 12, 14, 15,                //
                                  2, 0, 3, 1, 3, 0, 1, 2));
}

TEST(ShapeAxes, CountStepsFromTheCentre) {
  const ShapeAxes axes = MakeShapeAxes({{10, 50, 18, 52}, 5, 5, 0, 80000000});
  // The longer side has 80 million steps, so 8 / 80000000, and y shares the scale of x.
  EXPECT_EQ(axes.x.scale, 1e-7);
  EXPECT_EQ(axes.y.scale, 1e-7);
  EXPECT_EQ(axes.x.centre, 14);
  EXPECT_EQ(axes.y.centre, 51);
  // Without a range, as in z from 5 to 5, a step is 1.
  EXPECT_EQ(axes.z.scale, 1);
  EXPECT_EQ(axes.m.scale, 1);
  const ShapeAxis m = axes.m;
  // Fractions are cut off towards zero. What does not fit into 32 bits, or is no number, becomes
  // INT32_MIN.
  for (const auto& [value, steps] : {std::pair{4e7, 0},
                                     {4e7 + 1, 1},
                                     {4e7 - 0.9, 0},
                                     {4e7 + 2147483647.5, INT32_MAX},
                                     {4e7 + 2147483648.0, INT32_MIN},
                                     {4e7 - 2147483648.5, INT32_MIN},
                                     {1e300, INT32_MIN},
                                     {std::nan(""), INT32_MIN}}) {
    EXPECT_EQ(m.ToSteps(value), steps) << value;
  }
}

}  // namespace

}  // namespace Vrel
