#include <thread>

#include "make.h"

namespace Vrel {

namespace {

const Ring kSquare = {0, 0, 0, 10, 10, 10, 10, 0, 0, 0};
const Ring kHole = {4, 4, 6, 4, 6, 6, 4, 6, 4, 4};
const Ring kIsland = {4.5, 4.5, 5.5, 4.5, 5.5, 5.5, 4.5, 5.5};  // open, inside the hole

TEST(Relation, AnswersCoversAndDisjoint) {
  ComPtr<IPointCollection> square = MakeParts(kPolygonClass, {kSquare});
  ComPtr<IPointCollection> holed = MakeParts(kPolygonClass, {kHole, kSquare});
  ComPtr<IPointCollection> island = MakeParts(kPolygonClass, {kHole, kSquare, kIsland});
  ComPtr<IPointCollection> bow = MakeParts(kPolygonClass, {{0, 0, 10, 10, 10, 0, 0, 10}});
  ComPtr<IPointCollection> spot = MakeParts(kPolygonClass, {{5, 5}});
  ComPtr<IPointCollection> flat = MakeParts(kPolygonClass, {{1, 1}, {1, 0, 2, 1}, {3, 3}});
  ComPtr<IPointCollection> line = MakeParts(kLineClass, {{0, 0, 10, 10}, {20, 0, 20, 10}});
  ComPtr<IPointCollection> loose = MakeParts(kLineClass, {{7, 4}, {2, 5, 7, 1}});
  ComPtr<IPointCollection> points = MakeParts(kMultipointClass, {{1, 1, 2, 2}});
  ComPtr<IEnvelope> box = MakeBox(10, 10, 0, 0);  // corners exchanged
  const double endless = std::numeric_limits<double>::infinity();
  struct Case {
    const char* name;
    ComPtr<IGeometry> shape, other;
    bool covers, is_disjoint;
  };
  const Case cases[] = {
      {"collapsed box", square, MakeBox(5, 5, 5, 5), true, false},
      {"flat box", square, MakeBox(5, 5, 10, 5), true, false},
      {"point in the hole", holed, MakePoint(5, 5), false, true},
      {"on the border", holed, MakePoint(10, 3), true, false},
      {"on the border of the hole", holed, MakePoint(4, 5), true, false},
      {"empty point", holed, CreateObject<IPoint>(kPointClass), false, true},
      {"null", holed, nullptr, false, true},
      {"island", island, MakePoint(5, 5), true, false},
      {"between hole and island", island, MakePoint(4.2, 5), false, true},
      {"square over the hole", holed, square, false, false},
      {"hole's box", square, holed, true, false},
      {"bow tie, inside", bow, MakePoint(1, 5), true, false},
      {"bow tie, outside", bow, MakePoint(5, 1), false, true},
      {"polygon of one vertex", square, spot, true, false},
      {"asked of it", spot, MakePoint(5, 5), true, false},
      {"rings without an area", flat, MakeParts(kLineClass, {{1.5, 0, 1.5, 9}}), false, false},
      {"points beside them", flat, points, false, true},
      {"touching boxes", box, MakeBox(10, 10, 20, 20), false, false},
      {"box and polygon", box, holed, true, false},
      {"box in the hole", MakeBox(4.8, 4.8, 5.2, 5.2), holed, false, true},
      {"hole and box", holed, MakeBox(4.8, 4.8, 5.2, 5.2), false, true},
      {"box across a line", MakeBox(4, 4, 5, 5), line, false, false},
      {"box beside a line", MakeBox(6, 1, 9, 4), line, false, true},
      {"flat box across a line", MakeBox(3, 1, 3, 9), line, false, false},
      {"line across a flat box", line, MakeBox(3, 1, 3, 9), false, false},
      {"line with a loose vertex", loose, MakePoint(7, 4), true, false},
      {"endless box", MakeBox(-endless, 1, endless, 2), line, false, false},
      {"line and endless box", line, MakeBox(-endless, 1, endless, 2), false, false},
      {"end of a line", line, MakePoint(10, 10), true, false},
      {"line and points", line, points, true, false},
      {"points and point", points, MakePoint(2, 2), true, false},
      {"point and point", MakePoint(2, 2), MakePoint(2, 2), true, false},
      {"point and points", MakePoint(2, 2), points, false, false},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(Covers(c.shape, c.other), c.covers);
    EXPECT_EQ(IsDisjoint(c.shape, c.other), c.is_disjoint);
  }
  // What was prepared for the old points is gone with them.
  square->SetPoints(0, nullptr, 0, nullptr, nullptr, nullptr);
  EXPECT_FALSE(Covers(square, MakePoint(5, 5)));
  EXPECT_TRUE(IsDisjoint(square, MakePoint(5, 5)));
}

// However often a large area is asked, the answer stays.
TEST(Relation, AnswersTheSameFromTheIndex) {
  Ring star;
  for (int i = 0; i < 500; ++i) {
    double angle = i * 6.283185307179586 / 500, radius = i % 2 ? 8 : 12;
    star.insert(star.end(), {radius * std::cos(angle), radius * std::sin(angle)});
  }
  ComPtr<IPointCollection> area = MakeParts(kPolygonClass, {star, kHole});
  for (int i = 0; i < 400; ++i) {
    ASSERT_TRUE(Covers(area, MakePoint(12, 0)));  // on a vertex
    ASSERT_TRUE(IsDisjoint(area, MakePoint(5, 5)));
    ASSERT_FALSE(IsDisjoint(MakePoint(-1, 1), area));
    ASSERT_FALSE(Covers(area, MakePoint(11.9, 0.15)));
  }
}

TEST(RelationThreads, AskOneShape) {
  ComPtr<IPointCollection> holed = MakeParts(kPolygonClass, {kSquare, kHole});
  std::vector<std::thread> threads;
  std::atomic<int> wrong{0};
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([&] {
      for (int i = 0; i < 200; ++i) {
        double x = i % 10 + 0.5;
        if (Covers(holed, MakePoint(x, 5)) != (x < 4 || x > 6)) ++wrong;
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
}

TEST(Proximity, StaysOnTheShape) {
  struct Case {
    const char* name;
    ComPtr<IGeometry> shape;
    double x, y, nearest_x, nearest_y, distance;
  };
  const Case cases[] = {
      {"beyond the end", MakeParts(kLineClass, {{0, 0, 10, 0}}), 13, 4, 10, 0, 5},
      {"beside", MakeParts(kLineClass, {{0, 0, 10, 0}}), 3, 4, 3, 0, 4},
      {"not in the gap", MakeParts(kLineClass, {{0, 0, 1, 0}, {9, 0, 10, 0}}), 4, 0, 1, 0, 3},
      {"inside an area", MakeParts(kPolygonClass, {kSquare}), 3, 4, 3, 4, 0},
      {"in a hole", MakeParts(kPolygonClass, {kSquare, kHole}), 5, 4.5, 5, 4, 0.5},
      {"closing side", MakeParts(kPolygonClass, {{0, 0, 10, 0, 10, 10, 0, 10}}), -2, 5, 0, 5, 2},
      {"points", MakeParts(kMultipointClass, {{0, 0, 10, 0}}), 6, 0, 10, 0, 4},
      {"box", MakeBox(0, 0, 10, 10), 13, 14, 10, 10, 5},
      {"point", MakePoint(1, 1), 4, 5, 1, 1, 5},
  };
  Reference wgs84 = MakeSpatialReference(kWgs84Text), held;
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    c.shape->SetSpatialReference(wgs84.Get());
    ComPtr<IPoint> nearest;
    double distance = -1;
    ASSERT_EQ(c.shape.As<IProximity>()->GetNearestPoint(MakePoint(c.x, c.y).Get(), nearest.Out(),
                                                        &distance),
              S_OK);
    EXPECT_EQ(XY(nearest), (std::vector{c.nearest_x, c.nearest_y}));
    EXPECT_EQ(distance, c.distance);
    nearest->GetSpatialReference(held.Out());
    EXPECT_EQ(held, wgs84);
  }
  ComPtr<IPoint> nearest = MakePoint(0, 0);
  double distance = -1;
  auto empty = CreateObject<IProximity>(kLineClass);
  EXPECT_EQ(empty->GetNearestPoint(MakePoint(0, 0).Get(), nearest.Out(), &distance), E_FAIL);
  EXPECT_FALSE(nearest);
  EXPECT_EQ(distance, -1);
}

TEST(Area, LabelPointLiesInside) {
  ComPtr<IPoint> label;
  auto square = MakeParts(kPolygonClass, {{0, 0, 2, 0, 2, 2, 0, 2, 0, 0}});
  ASSERT_EQ(square.As<IArea>()->GetLabelPoint(label.Out()), S_OK);
  EXPECT_EQ(XY(label), (std::vector<double>{1, 1}));
  auto c_shape =
      MakeParts(kPolygonClass, {{0, 0, 10, 0, 10, 1, 1, 1, 1, 9, 10, 9, 10, 10, 0, 10, 0, 0}});
  ASSERT_EQ(c_shape.As<IArea>()->GetLabelPoint(label.Out()), S_OK);
  EXPECT_TRUE(Covers(c_shape, label));
  ASSERT_EQ(MakeBox(0, 0, 4, 2).As<IArea>()->GetLabelPoint(label.Out()), S_OK);
  EXPECT_EQ(XY(label), (std::vector<double>{2, 1}));
  // A sliver without width still has a place.
  auto sliver = MakeParts(kPolygonClass, {{0, 0, 4, 0, 0, 0}});
  ASSERT_EQ(sliver.As<IArea>()->GetLabelPoint(label.Out()), S_OK);
  EXPECT_EQ(XY(label)[1], 0);

  EXPECT_EQ(CreateObject<IArea>(kPolygonClass)->GetLabelPoint(label.Out()), E_FAIL);
  for (const GUID& not_an_area : {kPointClass, kMultipointClass, kLineClass}) {
    EXPECT_FALSE(CreateObject<IArea>(not_an_area));
  }
}

// Small files may hold shapes that GEOS would repair for hours, with all memory.
TEST(Area, GivesUpWhatCannotBeRepaired) {
  Ring star;  // each edge crosses most others
  for (int i = 0; i < 2001; ++i) {
    star.insert(star.end(), {std::cos(i * 3.0), std::sin(i * 3.0)});
  }
  std::vector<Ring> fan;  // all touch in one corner
  for (int i = 1; i < 1500; ++i) fan.push_back({0, 0, 1.0 * i, 0, 1.0 * i, 1.0 * i, 0, 1.0 * i});
  for (const std::vector<Ring>& rings : {std::vector<Ring>{star}, fan}) {
    ComPtr<IPoint> label;
    EXPECT_EQ(MakeParts(kPolygonClass, rings).As<IArea>()->GetLabelPoint(label.Out()), E_FAIL);
  }
  // Neighbours that share their edges are joined, however many they are.
  std::vector<Ring> parcels;
  for (int i = 0; i < 300; ++i) {
    const double x = i % 20, y = i / 20;
    parcels.push_back({x, y, x + 1, y, x + 1, y + 1, x, y + 1});
  }
  ComPtr<IPoint> label;
  EXPECT_EQ(MakeParts(kPolygonClass, parcels).As<IArea>()->GetLabelPoint(label.Out()), S_OK);
}

TEST(Line, MidpointIgnoresGaps) {
  ComPtr<IPoint> middle;
  auto line = MakeParts(kLineClass, {{0, 0, 1, 0}, {100, 0, 103, 0}});
  ASSERT_EQ(line->GetMidpoint(middle.Out()), S_OK);
  EXPECT_EQ(XY(middle), (std::vector<double>{101, 0}));
  ASSERT_EQ(MakeParts(kLineClass, {{3, 4, 3, 4}})->GetMidpoint(middle.Out()), S_OK);
  EXPECT_EQ(XY(middle), (std::vector<double>{3, 4}));
  EXPECT_EQ(MakeParts(kPolygonClass, {kSquare})->GetMidpoint(middle.Out()), E_FAIL);
  EXPECT_FALSE(middle);
}

TEST(Envelope, ExpandsAndIntersects) {
  Reference wgs84 = MakeSpatialReference(kWgs84Text), mercator = MakeSpatialReference(u"EPSG:3857");
  ComPtr<IEnvelope> box = MakeBox(0, 0, 10, 10, wgs84);
  EXPECT_EQ(box->Expand(1, 2), S_OK);
  EXPECT_EQ(Bounds(box), (std::vector<double>{-1, -2, 11, 12}));
  // The other one is projected first.
  EXPECT_EQ(box->Intersect(MakeBox(0, 0, 556597.454, 1e7, mercator).Get()), S_OK);
  EXPECT_NEAR(Bounds(box)[0], 0, 1e-9);
  EXPECT_NEAR(Bounds(box)[2], 5, 1e-6);
  // Any geometry's box counts; touching leaves a line, a gap nothing.
  box = MakeBox(0, 0, 10, 10);
  EXPECT_EQ(box->Intersect(MakeParts(kLineClass, {{10, 2, 15, 4}}).Get()), S_OK);
  EXPECT_EQ(Bounds(box), (std::vector<double>{10, 2, 10, 4}));
  VARIANT_BOOL is_empty = VARIANT_TRUE;
  box->IsEmpty(&is_empty);
  EXPECT_EQ(is_empty, VARIANT_FALSE);
  EXPECT_EQ(box->Intersect(MakePoint(0, 0).Get()), S_OK);
  box->IsEmpty(&is_empty);
  EXPECT_EQ(is_empty, VARIANT_TRUE);
  double kept = 3;
  EXPECT_EQ(box->GetBounds(&kept, &kept, &kept, &kept), E_FAIL);
  EXPECT_EQ(kept, 3);
}

TEST(Shapes, HandOutTheirBoxWithTheirReference) {
  Reference wgs84 = MakeSpatialReference(kWgs84Text), held;
  ComPtr<IEnvelope> box;
  ASSERT_EQ(MakeParts(kLineClass, {{1, 8, 3, 2}}, wgs84)->GetEnvelope(box.Out()), S_OK);
  EXPECT_EQ(Bounds(box), (std::vector<double>{1, 2, 3, 8}));
  box->GetSpatialReference(held.Out());
  EXPECT_EQ(held, wgs84);
  ASSERT_EQ(CreateObject<IGeometry>(kLineClass)->GetEnvelope(box.Out()), S_OK);
  EXPECT_EQ(Bounds(box), std::vector<double>());
}

TEST(Shapes, KeepHeightsWhateverTheFlag) {
  for (const ComPtr<IGeometry>& shape :
       {ComPtr<IGeometry>(MakePoint(1, 2)),
        ComPtr<IGeometry>(MakeParts(kLineClass, {{0, 0, 1, 1}}))}) {
    VARIANT_BOOL is_complete = VARIANT_TRUE;
    EXPECT_EQ(shape->IsZComplete(&is_complete), S_OK);
    EXPECT_EQ(is_complete, VARIANT_FALSE);
    EXPECT_EQ(shape->FillZ(5), S_OK);  // the flag is off
    EXPECT_EQ(shape->SetHasZ(VARIANT_TRUE), S_OK);
    EXPECT_EQ(shape->IsZComplete(&is_complete), S_OK);
    EXPECT_EQ(is_complete, VARIANT_TRUE);
    double z[2] = {};
    if (auto point = shape.As<IPoint>()) {
      point->GetZ(z);
      EXPECT_EQ(z[0], 5);
    } else {
      shape.As<IPointCollection>()->GetPoints(nullptr, nullptr, z, nullptr);
      EXPECT_EQ((std::vector{z[0], z[1]}), (std::vector<double>{5, 5}));
    }
  }
}

TEST(Shapes, TakeAndGiveWholeArrays) {
  const uint32_t first[] = {0, 2};
  const double xy[] = {0, 0, 1, 1, 5, 5, 6, 6}, z[] = {1, NAN, 3, 4};
  auto line = CreateObject<IPointCollection>(kLineClass);
  ASSERT_EQ(line->SetPoints(2, first, 4, xy, z, nullptr), S_OK);
  uint32_t parts = 0, vertices = 0, first_out[2];
  double xy_out[8], z_out[4], m_out[4];
  line->GetCounts(&parts, &vertices);
  ASSERT_EQ((std::vector{parts, vertices}), (std::vector{2u, 4u}));
  ASSERT_EQ(line->GetPoints(first_out, xy_out, z_out, m_out), S_OK);
  EXPECT_TRUE(std::ranges::equal(first, first_out));
  EXPECT_TRUE(std::ranges::equal(xy, xy_out));
  EXPECT_TRUE(z_out[0] == 1 && std::isnan(z_out[1]) && z_out[3] == 4 && std::isnan(m_out[0]));

  // Refused without a trace: parts beyond the vertices, out of order, no vertex for the first one;
  // positions that are none.
  const uint32_t beyond[] = {0, 5}, unordered[] = {0, 3, 2}, late[] = {1, 2};
  const double nowhere[] = {0, 0, INFINITY, 1}, too_far[] = {0, 0, 1e200, 1};
  EXPECT_EQ(line->SetPoints(2, beyond, 4, xy, nullptr, nullptr), E_INVALIDARG);
  EXPECT_EQ(line->SetPoints(3, unordered, 4, xy, nullptr, nullptr), E_INVALIDARG);
  EXPECT_EQ(line->SetPoints(2, late, 4, xy, nullptr, nullptr), E_INVALIDARG);
  EXPECT_EQ(line->SetPoints(1, first, 2, nowhere, nullptr, nullptr), E_INVALIDARG);
  EXPECT_EQ(line->SetPoints(1, first, 2, too_far, nullptr, nullptr), E_INVALIDARG);
  EXPECT_EQ(line->SetPoints(1, first, 4, nullptr, nullptr, nullptr), E_INVALIDARG);
  line->GetCounts(&parts, &vertices);
  EXPECT_EQ(vertices, 4u);

  auto points = CreateObject<IPointCollection>(kMultipointClass);
  EXPECT_EQ(points->SetPoints(1, first, 4, xy, nullptr, nullptr), S_OK);
  points->GetCounts(&parts, &vertices);
  EXPECT_EQ(parts, 4u);
}

}  // namespace

}  // namespace Vrel
