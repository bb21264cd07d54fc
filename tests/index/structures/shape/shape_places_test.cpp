// Where the shapes of a storage lie.
#include <gmock/gmock.h>

#include <random>

#include "index/structures/shape/shape_fixture.h"
#include "platform/com/com_object.h"
#include "platform/core/create.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Touching boxes meet at a gap of 0. A positive gap lets them lie that far apart, a negative one
// demands that they overlap by as much.
bool Meet(const XYExtent& a, const XYExtent& b, double gap) {
  return a.x_min <= b.x_max + gap && b.x_min <= a.x_max + gap && a.y_min <= b.y_max + gap &&
         b.y_min <= a.y_max + gap;
}

// Short lines in rows of towns, so that blocks are small and overlap little.
ShapeFixture Lines() {
  std::mt19937 random(3);
  std::uniform_real_distribution<double> place(0, 1);
  ShapeFixture fixture{.block_size = 20};
  for (int i = 0; i < 2000; ++i) {
    // The twenty shapes of a block start in one square degree, and ten squares make a row: shape
    // 437 starts at x from 1 to 2 and y from 42 to 43.
    const double x = i / 20 % 10 + place(random), y = 40 + i / 200 + place(random);
    if (i % 17 == 0)
      fixture.Add({});
    else
      fixture.Add({{{x, y}, {x + place(random) / 20, y + place(random) / 20}}});
  }
  return fixture;
}

// Everything beyond any doubt about the last steps.
TEST(ShapePlaces, AreFoundAsByLookingAtAll) {
  const ShapeFixture fixture = Lines();
  std::mt19937 random(4);
  std::uniform_real_distribution<double> x_of(-1, 12), y_of(39, 52), size(0, 1);
  for (const auto& shapes : fixture.Load()) {
    const double step = shapes->GetAxes().x.scale;
    std::vector<XYExtent> extents(2000);
    // Null shapes leave these swapped limits alone. At most two of twenty shapes in a row are
    // null, so every block gets a box.
    std::vector<XYExtent> blocks(100, {1e9, 1e9, -1e9, -1e9});
    for (uint32_t id = 0; id < 2000; ++id) {
      SShapeData shape;
      ASSERT_TRUE(shapes->GetShapeData(id, &shape));
      if (shape.is_null) continue;
      extents[id] = shape.extent;
      XYExtent& block = blocks[id / 20];
      block = {std::min(block.x_min, shape.extent.x_min), std::min(block.y_min, shape.extent.y_min),
               std::max(block.x_max, shape.extent.x_max),
               std::max(block.y_max, shape.extent.y_max)};
    }
    for (int i = 0; i < 300; ++i) {
      // Every ninth square covers all the shapes; the others reach at most 0.2 to each side before
      // the widening.
      const double x = x_of(random), y = y_of(random), half = i % 9 ? size(random) / 5 : 20;
      // Of degrees, a square on the ground.
      const double x_half = half / std::cos((y + half) * 0.017453292519943295);
      // The cosine is that of the upper edge, where degrees of longitude are shortest: at 60
      // degrees it is 0.5, and 0.1 becomes 0.2. That edge stays below 72 degrees, so the divisor
      // is far from zero.
      const XYExtent square{x - x_half, y - half, x + x_half, y + half};
      const std::vector<uint32_t> found = shapes->FindShapesNear(x, y, half);
      const std::vector<uint32_t> flags = shapes->GetBlocksInExtent(square);
      ASSERT_EQ(flags.size(), 100);
      // With less_equal two equal neighbours count as unsorted, so no id may come twice. The
      // binary search below needs the order.
      ASSERT_TRUE(std::is_sorted(found.begin(), found.end(), std::less_equal<>()));
      for (uint32_t id = 0; id < 2000; ++id) {
        const bool is_found = std::binary_search(found.begin(), found.end(), id);
        const bool is_null = fixture.shapes[id].is_null;
        // An overlap of more than three steps must be found, and a gap of more than three must
        // not; in between, rounding may decide either way.
        ASSERT_TRUE(is_found || is_null || !Meet(extents[id], square, -3 * step)) << id;
        ASSERT_TRUE(!is_found || (!is_null && Meet(extents[id], square, 3 * step))) << id;
        const XYExtent& block = blocks[id / 20];
        // The two ways to ask about a block have to agree exactly, without tolerance.
        ASSERT_EQ(flags[id / 20], shapes->IsShapeBlockInExtent(id, square));
        ASSERT_TRUE(flags[id / 20] || !Meet(block, square, -3 * step));
        ASSERT_TRUE(!flags[id / 20] || Meet(block, square, 3 * step));
      }
    }
  }
}

// Though they are stored a little beside it.
TEST(ShapePlaces, AreFoundWhereTheirSourceHasThem) {
  std::mt19937 random(5);
  std::uniform_real_distribution<double> place(10, 11);
  ShapeFixture fixture{.block_size = 3};
  for (int i = 0; i < 300; ++i) fixture.Add({{{place(random), place(random)}}});
  for (const auto& shapes : fixture.Load()) {
    for (uint32_t id = 0; id < 300; ++id) {
      const auto& [x, y, z, m] = fixture.shapes[id].points[0];
      // A step is about 1 / 80000000 of a degree here, so a stored point can be slightly off its
      // source, and even a search of size zero has to reach it.
      EXPECT_THAT(shapes->FindShapesNear(x, y, 0), ElementsAre(id));
      EXPECT_TRUE(shapes->IsShapeBlockInExtent(id, {x, y, x, y}));
    }
  }
}

TEST(ShapePlaces, GoOnBeyondTheDateLineOnlyInDegrees) {
  struct Case {
    double x, distance;
    std::vector<uint32_t> in_degrees, in_meters;
  };
  for (bool degrees : {true, false}) {
    ShapeFixture fixture{.block_size = 1};
    if (!degrees) fixture.coordref.text = u"EPSG:3857";
    for (double x : {-179.95, 0.0, 179.95}) fixture.Add({{{x, 10}}});
    for (const auto& shapes : fixture.Load()) {
      // From 179.9 the search passes 180 and meets -179.95, which is 180.05; the shape on the near
      // side comes first. From -180.01, which is 179.99, shape 2 is 0.04 away but shape 0 is 0.06.
      // A distance of 500 goes round more than once, yet gives each id once.
      for (const Case& c :
           {Case{179.9, 0.2, {2, 0}, {2}}, Case{-179.9, 0.2, {0, 2}, {0}}, Case{180, 0.01, {}, {}},
            Case{-180, 0.06, {0, 2}, {0}}, Case{-180.01, 0.05, {2}, {}},
            Case{0, 500, {0, 1, 2}, {0, 1, 2}}, Case{0, 10, {1}, {1}}, Case{-190, 9, {}, {}}}) {
        const std::vector<uint32_t> found = shapes->FindShapesNear(c.x, 10, c.distance);
        EXPECT_EQ(found, degrees ? c.in_degrees : c.in_meters) << c.x;
        const std::vector<uint32_t> flags =
            shapes->GetBlocksInExtent({c.x - c.distance, 9, c.x + c.distance, 11});
        for (uint32_t id : {0, 1, 2}) {
          // A block has one shape here, so its flag equals how often that shape was found, 0 or 1.
          EXPECT_EQ(flags[id], std::count(found.begin(), found.end(), id));
        }
      }
    }
  }
}

TEST(ShapePlaces, MayBeAskedForFarAwayAndRefuseNoNumber) {
  const double nan = std::nan(""), infinite = std::numeric_limits<double>::infinity();
  ShapeFixture fixture{.block_size = 2};
  fixture.coordref.text = u"EPSG:3857";
  for (int i = 0; i < 5; ++i) fixture.Add({{{i * 0.001, 0}}});
  // Shape 2 lies at 0.002, the centre of the axes, so the first search would find it if its steps
  // wrapped round.
  for (const auto& shapes : fixture.Load()) {
    // 2^32 steps away: the same place in 32 bits.
    EXPECT_THAT(shapes->FindShapesNear(shapes->GetAxes().x.ToWorld(4294967296.0), 0, 0.001),
                IsEmpty());
    for (double distance : {1e9, 1e300, infinite}) {
      EXPECT_THAT(shapes->FindShapesNear(1, 1, distance), ElementsAre(0, 1, 2, 3, 4));
      EXPECT_TRUE(shapes->IsShapeBlockInExtent(4, {-distance, -distance, distance, distance}));
      // The shapes lie at y = 0, below this box however large it is.
      EXPECT_FALSE(shapes->IsShapeBlockInExtent(4, {1, 1, distance, distance}));
    }
    // A search throws at what is no number, while the questions about blocks answer no. They also
    // do so for shape 5, one past the last.
    EXPECT_THROW(shapes->FindShapesNear(nan, 0, 1), StatusError);
    EXPECT_THROW(shapes->FindShapesNear(0, 0, nan), StatusError);
    EXPECT_FALSE(shapes->IsShapeBlockInExtent(0, {nan, -1, 1, 1}));
    EXPECT_FALSE(shapes->IsShapeBlockInExtent(5, {-1, -1, 1, 1}));
    EXPECT_THAT(shapes->GetBlocksInExtent({-1, -1, nan, 1}), ElementsAre(0, 0, 0));
  }
}

// ---- Is everything covered? --------------------------------------------------------------------

ComPtr<IGeometry> Polygon(const std::vector<double>& xy, const char16_t* reference) {
  auto polygon = CreateObject<IPointCollection>(kPolygonClass);
  // One ring from point 0; the callers repeat its first point at the end.
  const uint32_t first = 0;
  EXPECT_EQ(polygon->SetPoints(1, &first, static_cast<uint32_t>(xy.size() / 2), xy.data(), nullptr,
                               nullptr),
            S_OK);
  const ComPtr<ISpatialReference> wgs84 = MakeSpatialReference(kWgs84Text);
  const ComPtr<ISpatialReference> target = MakeSpatialReference(reference);
  // Project converts from the reference set here, so this has to come first.
  EXPECT_EQ(polygon->SetSpatialReference(wgs84.Get()), S_OK);
  EXPECT_EQ(polygon->Project(target.Get()), S_OK);
  return polygon;
}

TEST(ShapePlaces, TellWhetherAGeometryCoversThemAll) {
  ShapeFixture fixture{.block_size = 3};
  fixture.coordref.has_m = true;
  for (int i = 0; i < 3; ++i) fixture.Add({});  // a block of nothing
  for (const auto& [x, y] : {std::pair{10, 50}, {20, 50}, {15, 55}}) {
    fixture.Add({{{x + 0.0, y + 0.0}, {x + 0.1, y + 0.1}}});
    fixture.Add({});
  }
  struct Case {
    std::vector<double> polygon;
    bool covers;
  };
  // Block 1 has the two lower lines with a null shape between them, block 2 the upper line. The
  // first triangle leaves out the corner (10, 55.1) of the common box, yet at x = 10 its edge is
  // at 49.5 + 7.5 / 6 = 50.75, above the line there.
  const std::vector<Case> cases = {
      {{0, 40, 0, 60, 30, 60, 30, 40, 0, 40}, true},   // the box of all
      {{9, 49.5, 15, 57, 21, 49.5, 9, 49.5}, true},    // a triangle: not their box, but each shape
      {{9, 49.5, 15, 54, 21, 49.5, 9, 49.5}, false},   // without the upper one
      {{0, 40, 0, 60, 12, 60, 12, 40, 0, 40}, false},  // the left one
      {{40, 40, 40, 60, 50, 60, 50, 40, 40, 40}, false}  // none
  };
  for (const auto& shapes : fixture.Load()) {
    // The storage is in degrees, and the answer must be the same for a polygon that comes in
    // another reference.
    for (const char16_t* reference : {kWgs84Text, u"EPSG:3857"}) {
      for (const auto& [polygon, covers] : cases) {
        EXPECT_EQ(shapes->TestGeometry(Polygon(polygon, reference).Get()), covers)
            << polygon[0] << " " << polygon[3];
      }
    }
  }
}

}  // namespace

}  // namespace Vrel
