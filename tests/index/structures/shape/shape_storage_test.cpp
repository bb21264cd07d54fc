/*
 * Checks what a storage of shapes answers in its two forms, one that decodes blocks of shapes on
 * demand and one that is mapped. RandomShapes fills a fixture from a seeded generator, the fixture
 * loads it in both forms, and Stored works out from the source points and the axes of the loaded
 * storage what has to come back. ExpectEqual and ExpectSummary compare the answers with that.
 * Later tests count decoded blocks, ask from several threads and change bytes before loading,
 * where an exception is an allowed answer.
 */
#include "index/structures/shape/shape_storage.h"

#include <gmock/gmock.h>

#include <cmath>
#include <cstring>
#include <random>
#include <thread>

#include "index/structures/shape/shape_fixture.h"
#include "interfaces/engine/plugins/primitive_shape.h"

namespace Vrel {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// ---- Shapes ------------------------------------------------------------------------------------

enum Kind : int { kNulls = 1, kSeveralParts = 2, kSeveralPoints = 4, kZ = 8, kM = 16 };

// The seed is kind + count, so the same arguments give the same shapes in each run. With kNulls
// about one shape in three stays without parts. With kSeveralParts a shape has one to four parts
// and counts as a polygon, and a part has up to most_points points, as with kSeveralPoints alone.
// Otherwise a shape is a single point.
ShapeFixture RandomShapes(int kind, uint32_t count, uint32_t block_size, uint32_t most_points = 9) {
  std::mt19937 random(kind + count);
  std::uniform_real_distribution<double> place(-1, 1);
  ShapeFixture fixture{.block_size = block_size};
  fixture.coordref.has_z = kind & kZ;
  fixture.coordref.has_m = kind & kM;
  fixture.coordref.is_polygon = kind & kSeveralParts;
  for (uint32_t i = 0; i < count; ++i) {
    ShapeFixture::Parts parts;
    if (!(kind & kNulls) || random() % 3) {
      parts.resize(kind & kSeveralParts ? 1 + random() % 4 : 1);
      const double x = 10 + 5 * place(random), y = 50 + 2 * place(random);
      for (auto& part : parts) {
        part.resize(kind & (kSeveralPoints | kSeveralParts) ? 1 + random() % most_points : 1);
        for (SShapePoint& point : part) {
          point = {x + place(random) / 10, y + place(random) / 10, 100 * place(random),
                   1000 * place(random)};
        }
      }
    }
    fixture.Add(parts);
  }
  return fixture;
}

// What a storage makes of a shape: its coordinates go to the nearest step toward the centre.
SShapeData Stored(const ShapeFixture& fixture, uint32_t id, const ShapeAxes& axes, bool mapped) {
  const SShpSourceShape& source = fixture.shapes[id];
  SShapeData shape;
  shape.is_null = source.is_null;
  // A null shape has to leave here: the ranges below dereference the smallest and the largest
  // point, so there must be at least one.
  if (source.is_null) return shape;
  shape.parts = source.parts;
  shape.has_z = fixture.coordref.has_z;
  shape.has_m = fixture.coordref.has_m;
  const auto round = [](const ShapeAxis& axis, double value) {
    return axis.ToWorld(axis.ToSteps(value));
  };
  for (const auto& [x, y, z, m] : source.points) {
    shape.points.push_back({round(axes.x, x), round(axes.y, y), 0, 0});
    if (!shape.has_z && !shape.has_m) continue;
    shape.points.back().z = round(axes.z, z);
    shape.points.back().m = round(axes.m, m);
  }
  // The lower end is the smallest stored value in both forms. The upper end is the largest one
  // when mapped, and one step more otherwise: with a step of 0.001 and points from 2 to 5, the
  // extent is 2 to 5 mapped and 2 to 5.001 in the other form.
  const auto range = [&](const ShapeAxis& axis, double SShapePoint::*value, double* min,
                         double* max) {
    const auto [low, high] = std::minmax_element(
        shape.points.begin(), shape.points.end(),
        [&](const SShapePoint& a, const SShapePoint& b) { return a.*value < b.*value; });
    *min = *low.*value;
    *max = *high.*value + (mapped ? 0 : axis.scale);
  };
  range(axes.x, &SShapePoint::x, &shape.extent.x_min, &shape.extent.x_max);
  range(axes.y, &SShapePoint::y, &shape.extent.y_min, &shape.extent.y_max);
  if (!shape.has_z && !shape.has_m) return shape;
  range(axes.z, &SShapePoint::z, &shape.extent.z_min, &shape.extent.z_max);
  range(axes.m, &SShapePoint::m, &shape.extent.m_min, &shape.extent.m_max);
  return shape;
}

// Points have to match exactly, while the extent may be off by 1e-9, as upper ends can come from
// an addition. A differing number of points ends this function, not the test that called it, and
// keeps the loop from reading behind the shorter list.
void ExpectEqual(const SShapeData& shape, const SShapeData& expected) {
  EXPECT_EQ(shape.is_null, expected.is_null);
  EXPECT_EQ(shape.has_z, expected.has_z);
  EXPECT_EQ(shape.has_m, expected.has_m);
  EXPECT_EQ(shape.parts, expected.parts);
  ASSERT_EQ(shape.points.size(), expected.points.size());
  for (size_t i = 0; i < shape.points.size(); ++i) {
    const auto& [x, y, z, m] = shape.points[i];
    EXPECT_THAT((std::array{x, y, z, m}), ElementsAre(expected.points[i].x, expected.points[i].y,
                                                      expected.points[i].z, expected.points[i].m));
  }
  const auto numbers = [](const ShapeExtent& extent) {
    return std::array{extent.x_min, extent.y_min, extent.x_max, extent.y_max,
                      extent.z_min, extent.z_max, extent.m_min, extent.m_max};
  };
  EXPECT_THAT(numbers(shape.extent),
              testing::Pointwise(testing::DoubleNear(1e-9), numbers(expected.extent)));
}

void ExpectSummary(const ShapeSummary& summary, const SShapeData& expected) {
  ASSERT_EQ(summary.point_count, expected.points.size());
  if (expected.points.empty()) return;
  EXPECT_EQ(summary.has_z, expected.has_z);
  const auto expect_end = [&](const ShapeSummary::End& end, const SShapePoint& point) {
    EXPECT_THAT((std::array{end.x, end.y, end.z}),
                ElementsAre(point.x, point.y, expected.has_z ? point.z : 0));
  };
  expect_end(summary.first, expected.points.front());
  expect_end(summary.last, expected.points.back());
  // The box holds each point, and is at most a step wider than they lie apart.
  const auto expect_range = [&](double SShapePoint::*value, double min, double max) {
    const auto [low, high] = std::ranges::minmax(expected.points, {}, value);
    EXPECT_EQ(min, low.*value);
    EXPECT_GE(max, high.*value);
    EXPECT_LT(max, high.*value + 1e-5);
  };
  expect_range(&SShapePoint::x, summary.box.x_min, summary.box.x_max);
  expect_range(&SShapePoint::y, summary.box.y_min, summary.box.y_max);
}

// The numbers 0 to 31 are all combinations of the five flags of Kind. Fifty shapes in blocks of
// seven make seven full blocks and an eighth with a single shape, which the last two checks ask
// about.
TEST(ShapeStorage, GivesShapesOfEveryKindInBothForms) {
  for (int kind = 0; kind < 32; ++kind) {
    SCOPED_TRACE(kind);
    const ShapeFixture fixture = RandomShapes(kind, 50, 7);
    std::mt19937 random(kind);
    for (bool mapped : {false, true}) {
      const auto shapes = fixture.Load()[mapped];
      ASSERT_EQ(shapes->GetShapeCount(), 50);
      SShapeData shape;  // the same one, so that nothing of the shape before may stay
      for (int i = 0; i < 100; ++i) {
        const uint32_t id = random() % 50;
        ASSERT_TRUE(shapes->GetShapeData(id, &shape));
        ExpectEqual(shape, Stored(fixture, id, shapes->GetAxes(), mapped));
      }
      // Not all of one block, and none in order.
      std::vector<uint32_t> ids = {49, 3, 8, 3, 0, 21};
      // Starts longer than the answer, since the call has to bring it to the number of ids: six,
      // with id 3 counted twice.
      std::vector<ShapeSummary> summaries(99);
      ASSERT_TRUE(shapes->SummarizeShapes(ids, &summaries, {}));
      ASSERT_EQ(summaries.size(), ids.size());
      for (size_t i = 0; i < ids.size(); ++i) {
        ExpectSummary(summaries[i], Stored(fixture, ids[i], shapes->GetAxes(), mapped));
      }
      // A filter is asked with a box in which the whole shape lies.
      for (const uint32_t id : ids) {
        const SShapeData stored = Stored(fixture, id, shapes->GetAxes(), mapped);
        // Says yes only to a box around the whole shape. With a smaller box the shape would be
        // refused, its summary would count no points, and ExpectSummary would fail. A null shape
        // has no points and passes with any box.
        const auto has_all = [&](const XYExtent& box) {
          return std::ranges::all_of(stored.points, [&](const SShapePoint& point) {
            return point.x >= box.x_min && point.x <= box.x_max && point.y >= box.y_min &&
                   point.y <= box.y_max;
          });
        };
        ASSERT_TRUE(shapes->SummarizeShapes({&id, 1}, &summaries, has_all));
        ExpectSummary(summaries[0], stored);
      }
      ASSERT_TRUE(shapes->SummarizeShapes(ids, &summaries, [](const XYExtent&) { return false; }));
      for (const ShapeSummary& summary : summaries) EXPECT_EQ(summary.point_count, 0);
      // Ids run from 0 to 49, so 50 is the first one too high. It makes the whole call fail,
      // though the six before it are good.
      ids.push_back(50);
      EXPECT_FALSE(shapes->SummarizeShapes(ids, &summaries, {}));
      EXPECT_FALSE(shapes->GetShapeData(50, &shape));
      EXPECT_EQ(shapes->GetBlockShapeCount(6), 7);
      EXPECT_EQ(shapes->GetBlockShapeCount(7), 1);
    }
  }
}

TEST(ShapeStorage, TellsWhatHoldsForAllShapes) {
  ShapeFixture fixture{.coordref = {.text = u"W",
                                    .x_origin = 1,
                                    .y_origin = 2,
                                    .xy_units = 3,
                                    .z_origin = 4,
                                    .z_units = 5,
                                    .first_flag = true,
                                    .has_z = true}};
  fixture.Add({{{10, 50}, {30, 55}}});
  for (const auto& shapes : fixture.Load()) {
    const SCoordref& coordref = shapes->GetCoordref();
    EXPECT_EQ(coordref.text, u"W");
    EXPECT_THAT((std::array{coordref.x_origin, coordref.y_origin, coordref.xy_units,
                            coordref.z_origin, coordref.z_units}),
                ElementsAre(1, 2, 3, 4, 5));
    EXPECT_TRUE(coordref.first_flag);
    EXPECT_TRUE(coordref.has_z);
    EXPECT_FALSE(coordref.has_m);
    EXPECT_FALSE(coordref.is_polygon);
    EXPECT_EQ(shapes->GetShapeFieldNumber(), 7);
    const ShapeExtent extent = shapes->GetExtent();
    EXPECT_NEAR(extent.x_min, 10, 1e-6);
    EXPECT_NEAR(extent.y_min, 50, 1e-6);
    EXPECT_NEAR(extent.x_max, 30, 1e-6);
    EXPECT_NEAR(extent.y_max, 55, 1e-6);
  }
}

// Files of sources with z alone may say so of the scale and the centre of m.
TEST(ShapeStorage, LoadsWhenTheAxisOfMIsNotANumber) {
  ShapeFixture fixture;
  fixture.coordref.has_z = true;
  fixture.Add({{{10, 50, 1}, {11, 51, 3}}});
  std::string bytes = fixture.CompressedBytes();
  const SShapeHeader header = SShapeHeader::Read(CompressedComponent(bytes));
  const double axis[] = {std::nan(""), std::nan("")};
  const uint64_t behind = 5 * sizeof(uint32_t);  // shifts, spans, block count
  // The numbers named above take the last 20 bytes of the header, and the two doubles lie right
  // before them, so writing begins 36 bytes before its end. Load still has to take the file and
  // give x and z as they were, while m comes out as not a number.
  std::memcpy(&bytes[header.offset + header.GetSize() - behind - sizeof(axis)], axis, sizeof(axis));
  const auto shapes = ShapeFixture::Load(CompressedComponent(bytes));
  SShapeData shape;
  ASSERT_TRUE(shapes->GetShapeData(0, &shape));
  EXPECT_NEAR(shape.points[1].x, 11, 1e-6);
  EXPECT_NEAR(shape.points[1].z, 3, 1e-6);
  EXPECT_TRUE(std::isnan(shape.points[1].m));
}

TEST(ShapeStorage, LoadsWithoutShapes) {
  SShapeData shape;
  for (const auto& shapes : ShapeFixture().Load()) {
    EXPECT_EQ(shapes->GetShapeCount(), 0);
    EXPECT_FALSE(shapes->GetShapeData(0, &shape));
    EXPECT_THAT(shapes->FindShapesNear(0, 0, 10), IsEmpty());
  }
  const auto unloaded = MakeEngineObject<CGGShapeStorage>();
  EXPECT_THROW(unloaded->Load(nullptr), CException);
  EXPECT_FALSE(unloaded->GetShapeData(0, &shape));
}

TEST(ShapeStorage, HandsOutShapesThatOutliveIt) {
  const ShapeFixture fixture = RandomShapes(kSeveralParts | kZ, 5, 5);
  for (bool mapped : {false, true}) {
    auto shapes = fixture.Load()[mapped];
    const SShapeData expected = Stored(fixture, 3, shapes->GetAxes(), mapped);
    ComPtr<IPrimitiveShape> shape;
    EXPECT_FALSE(shapes->GetShape(5, shape.Out()));
    ASSERT_TRUE(shapes->GetShape(3, shape.Out()));
    // Gives up the test's handle of the storage. The shape is read only afterwards, so nothing it
    // needs may go with that handle.
    shapes.Reset();
    std::vector<double> xy(2 * expected.points.size());
    ASSERT_EQ(shape->GetPoints(nullptr, xy.data(), nullptr, nullptr), S_OK);
    EXPECT_EQ(xy.back(), expected.points.back().y);
    bool polygon = false;
    EXPECT_EQ(shape->IsPolygon(&polygon), S_OK);
    EXPECT_TRUE(polygon);
  }
}

// ---- Decoded blocks ----------------------------------------------------------------------------

struct CountingManager final : EngineObject<CGGMemoryManagerI> {
  void NoteMiss(uint32_t) override { ++misses; }
  void NoteHit(uint32_t, uint32_t) override {}
  int misses = 0;
};

TEST(ShapeStorage, KeepsTenBlocksOrWhatTheLimitAllows) {
  const ShapeFixture fixture = RandomShapes(kSeveralPoints, 200, 10);
  const auto shapes = fixture.Load()[0];
  auto manager = MakeEngineObject<CountingManager>();
  shapes->AttachMemoryManager(1, manager.Get());
  // Walks through the blocks and returns how many misses that added. In each block it asks for
  // shape 5, then for 3 before it, then for 7 behind it, and the counts below allow one miss for
  // the three together.
  const auto misses = [&](uint32_t first, uint32_t last) {
    const int before = manager->misses;
    SShapeData shape;
    for (uint32_t block = first; block <= last; ++block) {
      for (uint32_t index : {5, 3, 7}) {
        EXPECT_TRUE(shapes->GetShapeData(block * 10 + index, &shape));
        ExpectEqual(shape, Stored(fixture, block * 10 + index, shapes->GetAxes(), false));
      }
    }
    return manager->misses - before;
  };
  EXPECT_TRUE(shapes->IsTrimmable());
  // The first walk fills ten places and the second finds all of them filled. Block 10 then takes
  // the place of block 0, so asking for block 0 misses once more.
  EXPECT_EQ(misses(0, 9), 10);
  EXPECT_EQ(misses(0, 9), 0);
  EXPECT_EQ(misses(10, 10), 1);  // the first one goes
  EXPECT_EQ(misses(0, 0), 1);
  EXPECT_NEAR(shapes->GetMemoryUsed(), shapes->GetMemoryLimit(), 10);

  // Twice what the whole storage wants leaves room for all twenty blocks, so after one walk
  // nothing is missed. The memory used then comes near to what is wanted, not to the limit.
  shapes->SetMemoryLimit(2 * shapes->GetMemoryWanted());
  misses(0, 19);
  EXPECT_EQ(misses(0, 19), 0);
  EXPECT_NEAR(shapes->GetMemoryUsed(), shapes->GetMemoryWanted(), 20);
  shapes->AttachMemoryManager(0, nullptr);

  const auto mapped = fixture.Load()[1];
  EXPECT_FALSE(mapped->IsTrimmable());
  EXPECT_EQ(mapped->GetMemoryUsed(), 0);
}

// Shapes of thousands of points are decoded only as far as they are asked for.
TEST(ShapeStorage, GoesOnWhereDecodingStopped) {
  // The order of the ids matters: after 5 is decoded, 3 lies before the place where block 0
  // stopped, and 7, 8 and 9 lie behind it. In between, 12, 17 and 19 go forward through block 1.
  const ShapeFixture fixture = RandomShapes(kSeveralPoints | kSeveralParts | kZ, 20, 10, 3000);
  const auto shapes = fixture.Load()[0];
  SShapeData shape;
  for (uint32_t id : {5, 12, 3, 7, 8, 17, 9, 19}) {
    ASSERT_TRUE(shapes->GetShapeData(id, &shape));
    ExpectEqual(shape, Stored(fixture, id, shapes->GetAxes(), false));
  }
}

TEST(ShapeStorageThreads, AnswerAsOne) {
  const ShapeFixture fixture = RandomShapes(kSeveralPoints | kNulls | kM, 400, 20, 300);
  for (bool mapped : {false, true}) {
    const auto shapes = fixture.Load()[mapped];
    shapes->SetMemoryLimit(0);
    std::vector<size_t> points;
    std::vector<std::vector<uint32_t>> near;
    for (uint32_t id = 0; id < 400; ++id) {
      points.push_back(fixture.shapes[id].points.size());
    }
    const std::vector<uint32_t> expected = shapes->FindShapesNear(10, 50, 1);
    std::atomic<int> wrong{0};
    std::vector<std::thread> threads;
    for (int seed = 0; seed < 8; ++seed) {
      threads.emplace_back([&, seed] {
        std::mt19937 random(seed);
        SShapeData shape;
        for (int i = 0; i < 200; ++i) {
          const uint32_t id = random() % 400;
          // Counts an id that fails or has another number of points; the size is not looked at
          // after a failure. Each thread has its own shape and generator, and the shared counter
          // is atomic.
          wrong += !shapes->GetShapeData(id, &shape) || shape.points.size() != points[id];
          if (i % 50 == 0) wrong += shapes->FindShapesNear(10, 50, 1) != expected;
        }
      });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(wrong, 0);
  }
}

// ---- Damage ------------------------------------------------------------------------------------

void AskEverything(const CHndl<IStreamAdapter>& stream) {
  const auto shapes = MakeEngineObject<CGGShapeStorage>();
  // A file that is refused on loading has given its answer. Further on the result of Try is
  // dropped, since damage may make those calls throw as well.
  if (!Try([&] { shapes->Load(stream); })) return;
  SShapeData shape;
  std::vector<uint32_t> found;
  for (uint32_t id = 0; id < std::min(shapes->GetShapeCount(), 50u); ++id) {
    Try([&] {
      shapes->GetShapeData(id, &shape);
      // Reached only if the call before it did not throw. Damage may change a shape, but being
      // null and having no points still go together.
      EXPECT_EQ(shape.is_null, shape.points.empty());
    });
    Try([&] { return shapes->IsShapeBlockInExtent(id, {9, 49, 10, 50}); });
  }
  Try([&] { found = shapes->FindShapesNear(10, 50, 0.5); });
  for (uint32_t id : found) EXPECT_LT(id, shapes->GetShapeCount());
  Try([&] { shapes->GetBlocksInExtent({9, 49, 10, 50}); });
}

TEST(ShapeStorage, SurvivesDamage) {
  // int{kNulls} gives the list one type: 0 and the combined flags are int, while a bare kNulls
  // would be a Kind, and no common type would be deduced.
  for (int kind : {0, int{kNulls}, kNulls | kSeveralParts | kZ}) {
    const ShapeFixture fixture = RandomShapes(kind, 50, 7);
    ForDamagedBytes(fixture.CompressedBytes(), 300,
                    [](const std::string& bytes) { AskEverything(CompressedComponent(bytes)); });
    ForDamagedBytes(fixture.MappedBytes(), 300,
                    [](const std::string& bytes) { AskEverything(MappedComponent(bytes)); });
  }
}

// Only a file that others made has its tables at such a place.
TEST(ShapeStorage, ReadsBlocksUpToWhereTheTablesBegin) {
  const ShapeFixture fixture = RandomShapes(kSeveralPoints, 20, 7);
  const std::string bytes = fixture.CompressedBytes();
  const SShapeHeader header = SShapeHeader::Read(CompressedComponent(bytes));
  // Puts a copy of the tables behind the end of the file, after none to three zero bytes, and
  // makes the first four bytes point to it. The four places differ by one, so each remainder by
  // four occurs once.
  for (size_t beyond = 0; beyond < 4; ++beyond) {
    std::string moved = bytes + std::string(beyond, '\0');
    const uint32_t place = static_cast<uint32_t>(moved.size());
    moved += bytes.substr(header.offset, header.GetSize());
    moved.replace(0, 4, NumberBytes(place));
    const auto shapes = ShapeFixture::Load(CompressedComponent(moved));
    SShapeData shape;
    ASSERT_TRUE(shapes->GetShapeData(19, &shape));
    ExpectEqual(shape, Stored(fixture, 19, shapes->GetAxes(), false));
  }
}

TEST(ShapeStorage, GoesOnAfterADamagedShape) {
  const ShapeFixture fixture = RandomShapes(kSeveralPoints, 40, 20, 2000);
  std::string bytes = fixture.CompressedBytes();
  const auto whole = CompressedComponent(bytes);
  const uint32_t second = ShapeDirectory(whole, SShapeHeader::Read(whole)).GetXYOffset(1);
  // Spoils the back half of what lies before the second block, except its last four bytes: if that
  // block begins at 8000, bytes 4000 to 7995 become FF. Shape 19 ends the first block and has to
  // fail, 0 and 3 come before the damage, and 25 and 39 are in the second block.
  bytes.replace(second / 2, second / 2 - 4, std::string(second / 2 - 4, '\xFF'));
  const auto shapes = ShapeFixture::Load(CompressedComponent(bytes));
  SShapeData shape;
  EXPECT_THROW(shapes->GetShapeData(19, &shape), CException);
  // Asked again, because the first failure must not leave anything behind that a second call takes
  // for an answer.
  EXPECT_THROW(shapes->GetShapeData(19, &shape), CException);
  for (uint32_t id : {0, 3, 25, 39}) {
    ASSERT_TRUE(shapes->GetShapeData(id, &shape));
    ExpectEqual(shape, Stored(fixture, id, shapes->GetAxes(), false));
  }
}

}  // namespace

}  // namespace Vrel
