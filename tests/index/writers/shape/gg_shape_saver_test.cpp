/*
 * Stores shapes with the saver, loads them again as a search would and compares the two. Storing
 * may reorder shapes and fold equal ones, so Store gives a number for each added shape, in the
 * order of adding, and the tests look up results through these numbers. The calls go in the order
 * Init, Add, Store, Load, and Build makes them all for input that should succeed. Coordinates are
 * kept in steps, which is why most tests use whole numbers with a step of 1 and can compare
 * exactly.
 */
#include "index/writers/shape/gg_shape_saver.h"

#include <gmock/gmock.h>

#include <numeric>
#include <random>
#include <set>

#include "index/structures/shape/shape_fixture.h"
#include "storage/test_tracker.h"

namespace Vrel {

namespace {

using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;

using Points = std::vector<SShapePoint>;

// Without parts the result is a null shape.
SShpSourceShape Shape(std::vector<Points> parts) {
  ShapeFixture fixture;
  fixture.Add(parts);
  return fixture.shapes[0];
}

// A square that starts at its lower left corner, upwards.
SShpSourceShape Square(double x, double y, double half) {
  return Shape({{{x - half, y - half},
                 {x - half, y + half},
                 {x + half, y + half},
                 {x + half, y - half},
                 {x - half, y - half}}});
}

// Holds one saver with its files and what comes out of it. Tests change extent, coordref or files
// before Init, since Init is where the saver receives them.
struct SaverFixture {
  SaverFixture() {
    files.storage = MakeEngineObject<CCompFileStream>(CZStream::kWriting);
    files.storage->Open(folder / u"shapes", 256);
    files.folder = folder / u"";
    files.field_number = 7;
    files.shape_block_size = 10;
  }

  void Init() { saver->Init(extent, coordref, files); }
  bool Add(const std::vector<SShpSourceShape>& shapes) {
    return Try([&] {
      for (const SShpSourceShape& shape : shapes) saver->AddShape(shape);
    });
  }
  // The numbers are copied out of the temporary file, so shape_of[i] is the stored shape of the
  // record added as number i.
  bool Store() {
    return Try([&] {
      CTmpFileArray<uint32_t> numbers;
      numbers.Create(folder / u"numbers");
      saver->Store(tracker.Get(), 1000, &numbers);
      for (uint64_t i = 0; i < numbers.GetCount(); ++i) shape_of.push_back(numbers.At(i));
    });
  }

  // What a search finds. False when nothing is stored.
  bool Load() {
    storage = MakeEngineObject<CGGShapeStorage>();
    // The stream is closed before it is opened again for reading, with the same 256 as at its
    // creation.
    files.storage->Close();
    return Try(
        [&] { storage->Load(CreateIndexComponentStream(folder / u"shapes", 256, nullptr)); });
  }

  // All of it, for shapes that give no reason to fail.
  void Build(const std::vector<SShpSourceShape>& shapes) {
    // A failed ASSERT only leaves this function, not the test that called it. The shape count is
    // the number of added shapes before Store and that of stored ones after it, and the progress
    // steps must add up to the 1000 given to Store.
    Init();
    ASSERT_TRUE(Add(shapes));
    EXPECT_EQ(saver->GetShapeCount(), shapes.size());
    ASSERT_TRUE(Store() && Load());
    EXPECT_EQ(std::accumulate(tracker->steps.begin(), tracker->steps.end(), int64_t{0}), 1000);
    ASSERT_EQ(shape_of.size(), shapes.size());
    EXPECT_EQ(saver->GetShapeCount(), storage->GetShapeCount());
  }

  // Declared first and so destroyed last, after the streams and the saver that use files in it.
  TempFolder folder;
  // One step is 1.
  ShapeExtent extent{{-4e7, -4e7, 4e7, 4e7}, -4e7, 4e7, -4e7, 4e7};
  SCoordref coordref{.text = u"odd", .xy_units = 1};
  ShapeSaverFiles files;
  ComPtr<Tracker> tracker = MakeObject<Tracker>();
  CHndl<CGGShapeSaver> saver = MakeEngineObject<CGGShapeSaver>();
  CHndl<CGGShapeStorage> storage;
  std::vector<uint32_t> shape_of;
};

TEST(GGShapeSaver, GivesEachRecordItsShape) {
  for (int kind = 0; kind < 8; ++kind) {
    SCOPED_TRACE(kind);
    std::mt19937 random(kind);
    SaverFixture build;
    // The bits of kind switch z, m and wide on and off, so that all eight combinations are run.
    build.coordref.has_z = kind & 1;
    build.coordref.has_m = kind & 2;
    build.files.wide = kind & 4;
    // Yields whole numbers up to 1000 away from the centre. Centres reach 30000000 at most, which
    // keeps the points inside the extent of 40000000.
    const auto place = [&](double around) {
      return around + static_cast<double>(random() % 2001) - 1000;
    };
    std::vector<SShpSourceShape> shapes;
    for (int i = 0; i < 500; ++i) {
      if (i > 0 && random() % 4 == 0) {  // one of the records before
        // Half of the repeats copy the record just before, the others one from anywhere earlier.
        shapes.push_back(shapes[random() % 2 ? i - 1 : random() % i]);
        continue;
      }
      // One in five has no parts and is null.
      std::vector<Points> parts(random() % 5 ? 1 + random() % 2 : 0);
      const double x = place(0) * 30000, y = place(0) * 20000;
      for (Points& part : parts) {
        for (size_t size = 1 + random() % 4; size > 0; --size) {
          part.push_back({place(x), place(y), place(0), place(5)});
        }
      }
      shapes.push_back(Shape(parts));
    }
    build.Build(shapes);

    // About a quarter of the 500 are repeats and the null shapes are equal as well, so a good part
    // must have been folded. The limit leaves room for equal shapes that were not found.
    EXPECT_LT(build.storage->GetShapeCount(), 430);
    for (size_t i = 0; i < shapes.size(); ++i) {
      SShapeData stored;
      ASSERT_TRUE(build.storage->GetShapeData(build.shape_of[i], &stored));
      ASSERT_EQ(stored.is_null, shapes[i].is_null);
      ASSERT_EQ(stored.parts, shapes[i].parts);
      for (size_t j = 0; j < stored.points.size(); ++j) {
        const SShapePoint &is = stored.points[j], &was = shapes[i].points[j];
        ASSERT_THAT((std::array{is.x, is.y}), ElementsAre(was.x, was.y));
        // With either z or m switched on both are expected back. With neither they are not
        // compared.
        if (kind & 3) {
          ASSERT_THAT((std::array{is.z, is.m}), ElementsAre(was.z, was.m));
        }
      }
    }
  }
}

TEST(GGShapeSaver, StoresEqualShapesOnce) {
  const SShpSourceShape a = Square(0, 0, 1e6), b = Square(0, 0, 2e6);
  const SShpSourceShape low = Shape({{{5, 5, 1}}}), high = Shape({{{5, 5, 2}}});
  const SShpSourceShape line = Shape({{{0, 0}, {1, 0}, {2, 0}, {3, 0}}});
  const SShpSourceShape lines = Shape({{{0, 0}, {1, 0}}, {{2, 0}, {3, 0}}});
  const SShpSourceShape point = Shape({{{0, 0}}}), null = Shape({});
  // Gives the expected number for each added shape. Equal shapes share one only where they meet as
  // neighbours: low, high, low has z between them and ends as 0, 1, 2, and a null shape between
  // two equal points keeps these apart too. Without has_z the same low and high count as equal.
  // The division into parts counts even where the points are the same.
  const struct {
    const char* name;
    std::vector<SShpSourceShape> shapes;
    std::vector<uint32_t> shape_of;
    bool has_z = false;
  } kCases[] = {
      {"equal", {low, low}, {0, 0}},
      {"around one centre", {a, b}, {0, 1}},
      {"a floor above", {low, high, low}, {0, 1, 2}, true},
      {"without floors", {low, high}, {0, 0}},
      {"with other parts", {line, lines, lines}, {0, 1, 1}},
      {"where null is counted from", {point, null, null, point}, {0, 1, 1, 2}},
      {"only null", {null, null}, {0, 0}},
      // Among those of one centre only neighbours are compared.
      {"separated", {a, b, a, a}, {0, 1, 2, 2}},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.name);
    SaverFixture build;
    build.coordref.has_z = test.has_z;
    build.Build(test.shapes);
    EXPECT_EQ(build.shape_of, test.shape_of);
  }
}

TEST(GGShapeSaver, MakesBlocksOfNeighbours) {
  std::vector<SShpSourceShape> shapes;
  for (int i = 0; i < 2500; ++i) shapes.push_back(Shape({{{i % 50 * 10.0, i / 50 * 10.0}}}));
  SaverFixture build;
  // Three blocks of 1000 would do for 2500 shapes, but they are halved until they fit: 2500, 1250,
  // 625. That makes four equal blocks, one for each quarter of the grid.
  build.files.shape_block_size = 1000;
  build.Build(shapes);
  std::vector<uint32_t> counts;
  for (uint32_t block = 0; block < 4; ++block) {
    counts.push_back(build.storage->GetBlockShapeCount(block));
  }
  EXPECT_THAT(counts, ElementsAre(625, 625, 625, 625));
  // Quarters: a corner lies in one block only.
  EXPECT_THAT(build.storage->GetBlocksInExtent({0, 0, 100, 100}), ElementsAre(1, 0, 0, 0));

  // Lines among them have a block of their own.
  SaverFixture mixed;
  // All four would fit into one block of 10. The points are numbered first, so the lines in
  // between get 2 and 3.
  mixed.Build({shapes[0], Shape({{{0, 0}, {9, 9}}}), shapes[1], Shape({{{0, 9}, {9, 0}}})});
  EXPECT_THAT(mixed.shape_of, ElementsAre(0, 2, 1, 3));
  EXPECT_EQ(mixed.storage->GetBlockShapeCount(0), 2);

  // Also of more shapes than are looked at together.
  CTmpShapes points(build.folder / u"points", false);
  // As 7 and 3000 have no common factor, x takes each value from 0 to 2999 once, in mixed order.
  for (int i = 0; i < 3000; ++i) points.Add({.parts = {1}, .points = {{i * 7 % 3000, i % 9}}}, {});
  ShapeBlocks made(points, build.files.folder, 20, 100);
  made.Make({}, 0);
  std::map<uint32_t, std::set<uint32_t>> columns;  // by block, hundreds
  for (uint64_t i = 0; i < made.GetShapes().GetCount(); ++i) {
    const SShpCellRec rec = made.GetShapes().At(i);
    columns[rec.block].insert(rec.x / 100);
  }
  EXPECT_EQ(made.GetShapes().GetCount(), 3000);
  // 3000 shapes in 240 blocks are 12.5 on average, below the limit of 20. That is 8 blocks for
  // each of the 30 hundreds, and no block may reach from one hundred into another.
  EXPECT_THAT(columns, testing::SizeIs(240));
  EXPECT_THAT(columns, testing::Each(testing::Field(&decltype(columns)::value_type::second,
                                                    testing::SizeIs(1))));
}

TEST(GGShapeSaver, KeepsTheStepsOfAnotherStorage) {
  SaverFixture source;
  source.extent = {{-0.1, 51.3, 0.7, 51.9}, 0, 1, -3, 8};
  source.coordref.has_z = true;
  std::mt19937 random(1);
  std::uniform_real_distribution<double> part(0, 1);
  std::vector<SShpSourceShape> shapes;
  for (int i = 0; i < 300; ++i) {
    shapes.push_back(Shape({{{-0.1 + 0.8 * part(random), 51.3 + 0.6 * part(random), part(random),
                              -3 + 11 * part(random)}}}));
  }
  source.Build(shapes);

  SaverFixture extract;
  extract.coordref = source.coordref;
  // Starts from the axes of the loaded storage instead of an extent. With the same steps the
  // coordinates, already rounded once, are not rounded again, so the comparison below can be
  // exact.
  extract.saver->Init(source.storage->GetAxes(), extract.coordref, extract.files);
  for (uint32_t id = 0; id < 300; ++id) {
    SShapeData shape;
    ASSERT_TRUE(source.storage->GetShapeData(id, &shape));
    extract.saver->AddShape(shape);
  }
  ASSERT_TRUE(extract.Store() && extract.Load());
  for (uint32_t id = 0; id < 300; ++id) {
    SShapeData was, is;
    ASSERT_TRUE(source.storage->GetShapeData(id, &was));
    // Here shape_of leads from an id in the source to the one in the extract.
    ASSERT_TRUE(extract.storage->GetShapeData(extract.shape_of[id], &is));
    ASSERT_THAT((std::array{is.points[0].x, is.points[0].y, is.points[0].z, is.points[0].m}),
                ElementsAre(was.points[0].x, was.points[0].y, was.points[0].z, was.points[0].m));
  }
}

TEST(GGShapeSaver, StoresShapesThatLieBeyondAllSteps) {
  const double kNothing = std::numeric_limits<double>::quiet_NaN();
  SaverFixture build;
  build.coordref.has_z = true;
  build.extent.z_min = kNothing;  // as sources say that have no shape with a z
  // Places are cut towards zero, so -0.9 and 0.9 both become 0. What does not fit into 32 bits
  // becomes INT32_MIN on either side, for 1e300 as for -1e300, while 2147483647 just fits and is
  // kept although it lies outside the extent. The null shape is left out of the points below.
  build.Build({Shape({{{1, 1}}}), Shape({{{1e300, 1}}}), Shape({{{2147483647, -1e300}}}),
               Shape({{{-0.9, 0.9}}}), Shape({})});
  std::vector<std::pair<double, double>> points;
  for (uint32_t shape : build.shape_of) {
    SShapeData data;
    ASSERT_TRUE(build.storage->GetShapeData(shape, &data));
    if (!data.is_null) points.push_back({data.points[0].x, data.points[0].y});
  }
  constexpr double kBeyond = INT32_MIN;
  EXPECT_THAT(points, ElementsAre(std::pair(1.0, 1.0), std::pair(kBeyond, 1.0),
                                  std::pair(2147483647.0, kBeyond), std::pair(0.0, 0.0)));
}

// Empty points come so from some sources. As places they would stretch the index across the globe.
TEST(GGShapeSaver, TakesPlacesThatAreNoNumbersForNone) {
  const double kNothing = std::numeric_limits<double>::quiet_NaN();
  SaverFixture build;
  build.coordref.has_z = true;
  // A z that is no number does no harm, but a single bad x or y makes the whole shape null, even
  // if its other point is good.
  build.Build({Shape({{{1, 2, kNothing}}}), Shape({{{kNothing, kNothing}}}),
               Shape({{{3, 4}, {5, kNothing}}}), Shape({{{7, 8}}})});
  std::vector<bool> are_null;
  for (uint32_t shape : build.shape_of) {
    SShapeData data;
    ASSERT_TRUE(build.storage->GetShapeData(shape, &data));
    are_null.push_back(data.is_null);
  }
  EXPECT_THAT(are_null, ElementsAre(false, true, true, false));
  const ShapeExtent extent = build.storage->GetExtent();
  EXPECT_EQ(extent.x_min, 1);
  EXPECT_EQ(extent.y_min, 2);
}

TEST(GGShapeSaver, StoresNothingWhenThereIsNothing) {
  SaverFixture build;
  // Storing and loading must both succeed with no shapes at all.
  build.Build({});
  EXPECT_EQ(build.storage->GetShapeCount(), 0);
}

TEST(GGShapeSaver, ReportsFailuresAndLeavesNoStorage) {
  const std::vector<SShpSourceShape> shapes(250, Square(3, 4, 5));
  {
    SaverFixture build;
    build.files.shape_block_size = 0;
    EXPECT_THROW(build.Init(), CException);
  }
  {
    SaverFixture build;
    build.extent.x_max = std::numeric_limits<double>::quiet_NaN();
    // The bad extent is not noticed here. A null shape has no coordinates and still passes, the
    // first shape with points fails.
    build.Init();
    EXPECT_TRUE(build.Add({Shape({})}));
    EXPECT_FALSE(build.Add(shapes));
  }
  {
    SaverFixture build;  // with parts that are not there
    build.Init();
    SShpSourceShape shape = shapes[0];
    // The square has only five points, far fewer than this part asks for.
    shape.parts = {1000000};
    EXPECT_FALSE(build.Add(std::vector(100, shape)));
  }
  {
    SaverFixture build;  // on a full disk
    build.files.storage = MakeEngineObject<CCompFileStream>(CZStream::kWriting);
    // Every write to this device fails for lack of space. Buffers decide whether that shows while
    // adding or only while storing, so the test accepts both, but closing the saver must report it
    // too.
    build.files.storage->Open(u"/dev/full", 4);
    build.Init();
    EXPECT_FALSE(build.Add(shapes) && build.Store());
    EXPECT_THROW(build.saver->Close(), CException);
  }
  // Cancelled whenever it is asked.
  int questions = 0;
  // Cancels at the first question, then at the second and so on, until a build gets through
  // because it asks fewer questions than that. Each round needs a new fixture, since a cancelled
  // saver has nothing to offer.
  for (int cancel_at = 1;; ++cancel_at) {
    SaverFixture build;
    build.tracker->cancel_at = cancel_at;
    build.Init();
    ASSERT_TRUE(build.Add(shapes));
    const bool is_stored = build.Store();
    EXPECT_EQ(is_stored, build.tracker->questions < cancel_at);
    // A cancelled build must leave nothing that can be loaded.
    EXPECT_EQ(build.Load(), is_stored);
    if (is_stored) break;
    ++questions;
  }
  // Guards against a Store that hardly asks, for which the loop would end early and prove little.
  EXPECT_GT(questions, 4);
}

}  // namespace

}  // namespace Vrel
