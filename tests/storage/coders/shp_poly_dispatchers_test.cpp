/*
 * Writes lists of shapes in two passes, scan then compress, and reads them back whole, with some
 * skipped, as bare points, and after damage. The limits given to BeginDecode, parts first and then
 * points of one shape, bound what a block may hold. Decoding follows the order of writing, and
 * each decode or skip moves on to the next shape.
 */
#include "storage/coders/shp_poly_dispatchers.h"

#include <gmock/gmock.h>

#include <random>

#include "storage/coders/coded.h"

namespace Vrel {

namespace {

using Shapes = std::vector<SPolyShape>;

// `parts` holds the number of points of each part, and `points` all of them in one row; no parts
// at all means a null shape.
SPolyShape Shape(std::vector<std::vector<SIntPoint>> parts) {
  SPolyShape shape;
  shape.is_null = parts.empty();
  for (const auto& part : parts) {
    shape.parts.push_back(static_cast<uint32_t>(part.size()));
    shape.points.insert(shape.points.end(), part.begin(), part.end());
  }
  return shape;
}

std::vector<uint32_t> CodedShapes(const Shapes& shapes) {
  return Coded([&](CCompStream& stream) {
    CShpPolyCompDispatcher2 out(stream);
    out.BeginScan();
    for (const SPolyShape& shape : shapes) out.Scan(shape);
    out.EndScan();
    out.BeginCompress();
    for (const SPolyShape& shape : shapes) out.Compress(shape);
    out.EndCompress();
  });
}

TEST(ShpPolyDispatchers, StoreAHeaderAndOnlyWhatItLeavesOpen) {
  // Any null, all null, then a bit for each.
  EXPECT_EQ(Hex(CodedShapes({Shape({}), Shape({}), Shape({})})), "1f 00 00 00");

  // With a single part in each shape the header keeps total_parts at 0, though max_parts still
  // says 1.
  Decoded(CodedShapes({Shape({{{10, 20}, {13, 18}}})}), [](CCompStream& stream) {
    CShpPolyDecompDispatcher2 in(stream);
    in.BeginDecode(1, 2);
    EXPECT_FALSE(in.GetHeader().any_null);
    EXPECT_TRUE(in.GetHeader().all_single_part);
    EXPECT_EQ(in.GetHeader().total_points, 2);
    EXPECT_EQ(in.GetHeader().max_points, 2);
    EXPECT_EQ(in.GetHeader().total_parts, 0);
    EXPECT_EQ(in.GetHeader().max_parts, 1);
  });
}

TEST(ShpPolyDispatchers, ReadBackShapesOfEveryKind) {
  std::mt19937 random(6);
  auto point = [&] {
    // About one point in fifty lies at the ends of the 32-bit range, so the difference to its
    // neighbours can overflow an int32_t.
    return random() % 50 ? SIntPoint{static_cast<int32_t>(random() % 4000) - 2000,
                                     static_cast<int32_t>(random() % 300)}
                         : SIntPoint{INT32_MIN, INT32_MAX - 1};
  };
  for (int kind = 0; kind < 4; ++kind) {
    const bool nulls = kind & 1, multi = kind & 2;
    Shapes shapes;
    for (int i = 0; i < 100; ++i) {
      std::vector<std::vector<SIntPoint>> parts;
      if (!nulls || random() % 3) {
        parts.resize(multi ? 1 + random() % 4 : 1);
        for (auto& part : parts) {
          for (uint32_t size = 1 + random() % 9; size > 0; --size) part.push_back(point());
        }
        // Lines that go on where the one before ended.
        if (random() % 2 && i > 0 && !shapes.back().is_null) {
          // A null shape has no last point to take, hence the check above.
          parts[0][0] = shapes.back().points.back();
        }
      }
      shapes.push_back(Shape(parts));
    }
    auto coded = CodedShapes(shapes);
    Decoded(coded, [&](CCompStream& stream) {
      CShpPolyDecompDispatcher2 in(stream);
      // Up to 4 parts of up to 9 points give the limit of 36.
      in.BeginDecode(4, 36);
      SPolyShape shape;
      for (const SPolyShape& expected : shapes) {
        if (random() % 4 == 0) {
          // A skip must leave the decoder exactly where a decode would, or the shapes after it
          // come out wrong.
          in.SkipShape();
          continue;
        }
        in.DecodeShape(shape);
        ASSERT_EQ(shape.is_null, expected.is_null);
        ASSERT_EQ(shape.parts, expected.parts);
        ASSERT_EQ(shape.points, expected.points);
      }
    });
    if (multi) {
      EXPECT_THROW(Decoded(coded,
                           [](CCompStream& stream) {
                             CShpPolyDecompDispatcher2(stream).BeginDecode(3, 36);
                           }),
                   CArchiveException);
    }
  }
}

TEST(ShpPolyDispatchers, ReadPointsTogether) {
  const std::vector<SIntPoint> points{{3, 4}, {3, 4}, {-7, 9}, {INT32_MIN, INT32_MAX}, {5, 0}};
  Shapes shapes;
  for (const SIntPoint point : points) shapes.push_back(Shape({{point}}));
  Decoded(CodedShapes(shapes), [&](CCompStream& stream) {
    CShpPolyDecompDispatcher2 in(stream);
    in.BeginDecode(1, 1);
    ASSERT_TRUE(in.GetHeader().HasOnlyPoints());
    // The reads after the skip go on from each other: one point, then three.
    in.SkipShape();
    std::vector<SIntPoint> read(4);
    in.DecodePoints({&read[0], 1});
    in.DecodePoints({&read[1], 3});
    EXPECT_EQ(read, std::vector(points.begin() + 1, points.end()));
  });
}

TEST(ShpPolyDispatchers, SurviveDamage) {
  std::mt19937 random(7);
  Shapes shapes;
  for (int i = 0; i < 60; ++i) {
    // Each ninth shape, the first included, is null; the others have 2 parts and 3 points, well
    // below the limits of 10 and 100, so damaged sizes can stay within the limits and get decoded.
    shapes.push_back(i % 9 ? Shape({{{i, i * i}, {i + 5, i * i}}, {{i, -i}}}) : Shape({}));
  }
  std::vector<uint32_t> coded = CodedShapes(shapes);
  for (int i = 0; i < 2000; ++i) {
    std::vector<uint32_t> damaged = coded;
    damaged[random() % damaged.size()] ^= 1u << random() % 32;
    // Each tenth block is cut as well, possibly to no words at all.
    if (i % 10 == 0) damaged.resize(random() % damaged.size());
    Decoded(damaged, [&](CCompStream& stream) {
      try {
        CShpPolyDecompDispatcher2 in(stream);
        in.BeginDecode(10, 100);
        SPolyShape shape;
        for (size_t j = 0; j < shapes.size(); ++j) {
          in.DecodeShape(shape);
          EXPECT_LE(shape.parts.size(), 10);
          EXPECT_LE(shape.points.size(), 100);
        }
      } catch (const CException&) {
      }
    });
  }
  // A part without points is refused while writing.
  EXPECT_THROW(CodedShapes({Shape({{}})}), CNotSupportedException);
}

}  // namespace

}  // namespace Vrel
