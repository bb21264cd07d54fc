/*
 * Checks two ways in which shapes leave memory and come back: as well-known binary through
 * GeometryToWkb and GeometryFromWkb, and as saved objects through SaveObject and LoadObject on a
 * stream. A shared set of sample shapes goes through both and must compare equal after the round
 * trip, while bytes cut short must be refused and leave no object behind. Further tests compare
 * the bytes with the format as other programs use it, read curves as lines, and hand a saved
 * object to another thread.
 */
#include <cmath>
#include <numbers>
#include <thread>

#include "make.h"
#include "platform/core/saved_objects.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace {

const Ring kSquare = {0, 0, 0, 10, 10, 10, 10, 0, 0, 0};
const Ring kHole = {4, 4, 6, 4, 6, 6, 4, 6, 4, 4};
// Lies inside kHole and runs the same way round as it, counter-clockwise, although it is an outer
// border again; so direction alone does not tell the role of a ring here.
const Ring kIsland = {4.5, 4.5, 5.5, 4.5, 5.5, 5.5, 4.5, 5.5, 4.5, 4.5};
const Ring kNeighbour = {20, 0, 20, 5, 25, 5, 20, 0};

template <class T>
ComPtr<T> WithMeasures(ComPtr<T> shape) {
  // Changes the given shape itself; what is returned is the same object, not a copy.
  shape->SetHasZ(VARIANT_TRUE);
  shape->SetHasM(VARIANT_TRUE);
  shape->FillZ(12.5);
  return shape;
}

// One of each kind that can be stored.
std::vector<ComPtr<IGeometry>> Shapes() {
  ComPtr<IPoint> measured = WithMeasures(MakePoint(1.1, 2.2));
  measured->SetM(3.3);
  return {MakePoint(1.1, 2.2),
          measured,
          CreateObject<IPoint>(kPointClass),
          MakeParts(kMultipointClass, {{1, 2, 3, 4}}),
          MakeParts(kLineClass, {{1, 2, 3, 4, 5, 6}, {7, 8, 9, 10}}),
          WithMeasures(MakeParts(kLineClass, {{1, 2, 3, 4}})),
          CreateObject<IGeometry>(kLineClass),
          MakeParts(kPolygonClass, {kSquare}),
          MakeParts(kPolygonClass, {kSquare, kHole, kIsland, kNeighbour})};
}

std::vector<uint8_t> ToWkb(const ComPtr<IGeometry>& shape) {
  std::vector<uint8_t> wkb;
  // ASSERT needs a function that returns nothing, so a failure is noted here and the caller goes
  // on with the bytes there are.
  EXPECT_EQ(GeometryToWkb(shape.Get(), &wkb), S_OK);
  return wkb;
}

TEST(Wkb, ComesBackEqualAndIsRefusedWhenCut) {
  for (const ComPtr<IGeometry>& shape : Shapes()) {
    std::vector<uint8_t> wkb = ToWkb(shape);
    ComPtr<IGeometry> back;
    ASSERT_EQ(GeometryFromWkb(wkb, nullptr, back.Out()), S_OK);
    EXPECT_TRUE(AreEqual(shape, back));
    // No prefix of the bytes is a whole shape, so every length from 0 to one below the full size
    // has to fail and leave the output empty.
    for (size_t length = 0; length < wkb.size(); ++length) {
      // A copy of its own, so that the sanitizer sees a read beyond its end.
      std::vector<uint8_t> cut(wkb.begin(), wkb.begin() + static_cast<ptrdiff_t>(length));
      EXPECT_EQ(GeometryFromWkb(cut, nullptr, back.Out()), E_INVALIDARG) << length;
      EXPECT_FALSE(back);
    }
    // A changed byte gives another shape or a refusal.
    for (size_t i = 0; i < wkb.size(); ++i) {
      // Flips the lowest bit, the highest bit or the whole byte; the same XOR afterwards restores
      // it for the next round.
      for (uint8_t change : {0x01, 0x80, 0xFF}) {
        wkb[i] ^= change;
        HRESULT hr = GeometryFromWkb(wkb, nullptr, back.Out());
        EXPECT_EQ(Succeeded(hr), static_cast<bool>(back));
        // Whatever was accepted must also be fit to be written again; ToWkb reports it otherwise.
        if (back) ToWkb(back);
        wkb[i] ^= change;
      }
    }
  }
}

TEST(Wkb, WritesWhatOthersRead) {
  // Little-endian, type 1001, x 1, y 2, z 3.
  auto point = MakePoint(1, 2);
  point->SetZ(3);
  point->SetHasZ(VARIANT_TRUE);
  // 0xE9 and 3 make 3 * 256 + 233 = 1001, which is 1 for a point plus 1000 for z.
  EXPECT_EQ(ToWkb(point),
            (std::vector<uint8_t>{1, 0xE9, 3, 0, 0, 0,    0, 0, 0, 0, 0, 0xF0, 0x3F, 0,   0,
                                  0, 0,    0, 0, 0, 0x40, 0, 0, 0, 0, 0, 0,    8,    0x40}));
  // Two polygons, the first with its hole, whatever the order of the rings; open rings are closed.
  Ring open_hole(kHole.begin(), kHole.end() - 2);
  // The hole comes first here and lacks its closing vertex, so writing has to find the ring around
  // it and close it.
  ComPtr<IGeometry> shape = MakeParts(kPolygonClass, {open_hole, kSquare, kNeighbour}), back;
  std::vector<uint8_t> wkb = ToWkb(shape);
  // Byte order, type and count take 1 + 4 + 4 = 9 bytes. The first polygon starts at 9, so its
  // ring count stands at 9 + 5 = 14. In all there are 9 + 18 + 12 + 14 * 16 = 263 bytes.
  EXPECT_EQ(wkb[1], 6);                                          // multipolygon
  EXPECT_EQ(wkb[5], 2);                                          // of two
  EXPECT_EQ(wkb[14], 2);                                         // rings of the first
  EXPECT_EQ(wkb.size(), 9u + 2 * 9 + 3 * 4 + (5 + 5 + 4) * 16);  // headers, counts, vertices
  ASSERT_EQ(GeometryFromWkb(wkb, nullptr, back.Out()), S_OK);
  EXPECT_TRUE(
      AreEqual(back, ComPtr<IGeometry>(MakeParts(kPolygonClass, {kSquare, kHole, kNeighbour}))));

  // A part that fills another's bay has all its corners on that one's border, and so has a hole
  // that touches each side. Slanted, so that no middle of an edge lies exactly on it.
  const Ring bay = {0, 0, 9, 1, 8, 4, 3, 3, 2, 6, 7, 7, 6, 10, -3, 9};
  const Ring plug = {8, 4, 7, 7, 2, 6, 3, 3};
  const Ring touching = {0, 5, 5, 10, 10, 5, 5, 0};
  // The plug touches the bay from outside, which makes two polygons; the touching ring lies within
  // the square and is its hole. A ring given twice counts as lying within its double, which leaves
  // one polygon.
  EXPECT_EQ(ToWkb(MakeParts(kPolygonClass, {bay, plug}))[5], 2);
  EXPECT_EQ(ToWkb(MakeParts(kPolygonClass, {kSquare, touching}))[5], 1);
  EXPECT_EQ(ToWkb(MakeParts(kPolygonClass, {bay, bay}))[5], 1);
  // A hole in a corner, where rounding puts its vertices on either side of the slanted border.
  auto turned = [](double size) {
    // A slanted square with one corner at the origin: size 10 gives (0, 0), (9, 3), (6, 12), (-3,
    // 9). A smaller one shares that corner and runs along two of the sides.
    const double s = 0.3 * size, c = 0.9 * size;
    return Ring{0, 0, c, s, c - s, c + s, -s, c};
  };
  for (int size = 1; size < 10; ++size) {
    EXPECT_EQ(ToWkb(MakeParts(kPolygonClass, {turned(10), turned(size)}))[5], 1) << size;
  }

  std::vector<uint8_t> none{1};
  EXPECT_EQ(GeometryToWkb(MakeBox(0, 0, 1, 1).Get(), &none), E_INVALIDARG);
}

TEST(Wkb, ReadsSingleFormsOfBothByteOrders) {
  // The leading 0 means big-endian; 0x3FF0, 0x4000, 0x4008 and 0x4010 begin the doubles 1, 2, 3
  // and 4.
  const uint8_t big_line[] = {0,    0,    0, 0, 2, 0, 0, 0, 2,  // two vertices
                              0x3F, 0xF0, 0, 0, 0, 0, 0, 0, 0x40, 0,    0, 0, 0, 0, 0, 0,
                              0x40, 8,    0, 0, 0, 0, 0, 0, 0x40, 0x10, 0, 0, 0, 0, 0, 0};
  Reference wgs84 = MakeSpatialReference(kWgs84Text);
  ComPtr<IGeometry> line;
  ASSERT_EQ(GeometryFromWkb(big_line, wgs84.Get(), line.Out()), S_OK);
  EXPECT_TRUE(AreEqual(line, ComPtr<IGeometry>(MakeParts(kLineClass, {{1, 2, 3, 4}}, wgs84))));
  // Four billion vertices in nine bytes; a collection without its shape; a type beyond all.
  for (const std::vector<uint8_t>& bad : {std::vector<uint8_t>{1, 2, 0, 0, 0, 255, 255, 255, 255},
                                          {1, 7, 0, 0, 0, 1, 0, 0, 0},
                                          {1, 2, 0, 0, 0x10, 0, 0, 0, 0}}) {
    EXPECT_EQ(GeometryFromWkb(bad, nullptr, line.Out()), E_INVALIDARG);
  }
}

// It has flags for z and m, and the number of its system in front.
TEST(Wkb, ReadsWhatPostgisWrites) {
  const ComPtr<IGeometry> line = WithMeasures(MakeParts(kLineClass, {{1, 2, 3, 4}}));
  std::vector<uint8_t> wkb = ToWkb(line);  // a multiline with one member
  constexpr uint8_t kTypes[] = {5, 0, 0, 0xE0, 0xE6, 0x10, 0, 0}, kMember[] = {2, 0, 0, 0xC0};
  // The front takes 9 bytes and the member's byte order one more, so the member's type sits at 10.
  // It is overwritten first, since the next line moves what follows the outer type by four bytes.
  std::ranges::copy(kMember, wkb.begin() + 10);
  // Replaces the four bytes of the outer type by eight: type 5 with three flags, then 0x10E6 =
  // 4326 as the number of the system.
  wkb.insert(wkb.erase(wkb.begin() + 1, wkb.begin() + 5), std::begin(kTypes), std::end(kTypes));
  ComPtr<IGeometry> read;
  ASSERT_EQ(GeometryFromWkb(wkb, nullptr, read.Out()), S_OK);
  EXPECT_TRUE(AreEqual(line, read));
}

// A multipoint has one part per point, whatever its bytes say.
TEST(Saved, RefusesMultipointsWithoutTheirParts) {
  ComPtr<IPointCollection> points = MakeParts(kMultipointClass, {{1, 2, 3, 4}});
  ComPtr<IStream> stream = NewMemoryStream();
  ASSERT_EQ(SaveObject(stream.Get(), points.Get(), false), S_OK);
  uint64_t size = 0;
  stream->GetSize(&size);
  const uint32_t beyond = 2;  // in place of the second part's first vertex
  // The stream ends with two vertices of two doubles, 32 bytes, and in front of them stand the 4
  // bytes with the second part's first vertex. Valid vertices are 0 and 1, so 2 lies beyond the
  // last.
  stream->Seek(static_cast<int64_t>(size) - 4 * 8 - 4, IStream::kBegin, nullptr);
  stream->Write(&beyond, sizeof(beyond), nullptr);
  stream->Seek(0, IStream::kBegin, nullptr);
  ComPtr<IGeometry> loaded;
  EXPECT_LT(LoadObject(stream.Get(), IGeometry::kIid, reinterpret_cast<void**>(loaded.Out())), 0);
}

TEST(Saved, ComeBackEqual) {
  std::vector<ComPtr<IUnknown>> objects;
  Reference reference = MakeSpatialReference(u"EPSG:3857");
  reference->SetXYRange(0.1, 0.7, 3, 9);
  reference->SetMDomain(1, 3);
  for (const ComPtr<IGeometry>& shape : Shapes()) {
    shape->SetSpatialReference(reference.Get());
    objects.push_back(shape);
  }
  auto definition = CreateObject<IGeometryDefinition>(kGeometryDefinitionClass);
  definition->SetGeometryType(IGeometry::kLine);
  definition->SetSpatialReference(reference.Get());
  // The box has its left side at 5 and its right side at 3, and must come back that way, not put
  // in order.
  objects.insert(objects.end(),
                 {reference, definition, MakeSpatialReference(kUnknownReferenceText),
                  MakeBox(5, 6, 3, 4, reference), CreateObject<IEnvelope>(kEnvelopeClass),
                  CreateObject<IGeometryDefinition>(kGeometryDefinitionClass)});
  for (const ComPtr<IUnknown>& object : objects) {
    ComPtr<IStream> stream = NewMemoryStream();
    ASSERT_EQ(SaveObject(stream.Get(), object.Get(), false), S_OK);
    uint64_t size = 0, position = 0;
    stream->GetSize(&size);
    stream->Seek(0, IStream::kBegin, nullptr);
    ComPtr<IUnknown> loaded;
    ASSERT_EQ(LoadObject(stream.Get(), IUnknown::kIid, reinterpret_cast<void**>(loaded.Out())),
              S_OK);
    EXPECT_TRUE(AreEqual(object, loaded));
    stream->Seek(0, IStream::kCurrent, &position);
    // Loading must use up exactly the bytes that saving wrote, or an object behind this one in the
    // same stream could not be read.
    EXPECT_EQ(position, size);
    // Cut short, it fails and leaves nothing.
    std::vector<uint8_t> bytes(size);
    stream->Seek(0, IStream::kBegin, nullptr);
    stream->Read(bytes.data(), static_cast<uint32_t>(size), nullptr);
    for (uint32_t length = 0; length < size; length += 3) {
      ComPtr<IStream> cut = NewMemoryStream();
      cut->Write(bytes.data(), length, nullptr);
      cut->Seek(0, IStream::kBegin, nullptr);
      EXPECT_LT(LoadObject(cut.Get(), IUnknown::kIid, reinterpret_cast<void**>(loaded.Out())), 0);
      EXPECT_FALSE(loaded);
    }
  }
}

// A request's properties go to another thread by value.
TEST(SavedThreads, LeaveTheOriginalAlone) {
  ComPtr<IPoint> point = MakePoint(1113194.908, 6446275.841, MakeSpatialReference(u"EPSG:3857"));
  point->SetHasZ(VARIANT_TRUE);
  point->SetZ(12.5);
  ComPtr<IPropertySet> request = NewPropertySet();
  request->SetProperty(u"Location", Variant(point));
  ComPtr<IPoint> before = CloneOf(point);
  ComPtr<IStream> stream = NewMemoryStream();
  ASSERT_EQ(SaveObject(stream.Get(), request.Get(), false), S_OK);
  stream->Seek(0, IStream::kBegin, nullptr);
  // An ASSERT in here leaves only the lambda, not the test. The join at its end lets the captured
  // locals outlive the thread.
  std::thread([&] {
    ComPtr<IPropertySet> loaded;
    ASSERT_EQ(LoadObject(stream.Get(), IPropertySet::kIid, reinterpret_cast<void**>(loaded.Out())),
              S_OK);
    EXPECT_TRUE(AreEqual(loaded, request));
    Variant value;
    ASSERT_EQ(loaded->GetProperty(u"Location", value.Out()), S_OK);
    ComPtr<IPoint> location = QueryFor<IPoint>(value.Get().punkVal);
    EXPECT_EQ(location->Project(MakeSpatialReference(kWgs84Text).Get()), S_OK);
    EXPECT_NEAR(XY(location)[0], 10, 1e-6);
  }).join();
  EXPECT_TRUE(AreEqual(point, before));
}

// Arcs become short straight pieces.
TEST(Wkb, ReadsCurvesAsLines) {
  // Appends the bytes as they lie in memory, so the machine must be little-endian to match the
  // leading 1 that shape writes.
  const auto number = [](auto value, std::vector<uint8_t>* out) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(&value);
    out->insert(out->end(), bytes, bytes + sizeof(value));
  };
  // The count is given apart from the numbers: it counts vertices for lines and arcs, but members
  // for the kinds that hold others, whose bytes join adds later.
  const auto shape = [&](uint32_t type, uint32_t count, const std::vector<double>& numbers) {
    std::vector<uint8_t> wkb = {1};
    number(type, &wkb);
    number(count, &wkb);
    for (double each : numbers) number(each, &wkb);
    return wkb;
  };
  const auto join = [](std::vector<uint8_t> head,
                       std::initializer_list<std::vector<uint8_t>> members) {
    for (const auto& member : members) head.insert(head.end(), member.begin(), member.end());
    return head;
  };
  constexpr uint32_t kLine = 2, kArcs = 8, kCompound = 9, kCurvePolygon = 10, kMulticurve = 11,
                     kMultisurface = 12;
  const double pi = std::numbers::pi;
  // An arc has three vertices: its start, a point on the way and its end. This one runs from (2,
  // 0) over (0, 2) to (-2, 0), so its length is 2 * pi.
  const auto half = shape(kArcs, 3, {2, 0, 0, 2, -2, 0});       // of a circle of radius 2
  const auto clockwise = shape(kArcs, 3, {-2, 0, 0, 2, 2, 0});  // the same backwards
  const auto whole = shape(kArcs, 3, {2, 0, -2, 0, 2, 0});      // its middle lies opposite
  // No circle goes through three vertices on one straight line; the arc is then the line itself, 4
  // * sqrt(2) long.
  const auto straight = shape(kArcs, 3, {0, 0, 1, 1, 4, 4});
  const auto back = shape(kLine, 2, {-2, 0, 2, 0});
  // Arc and chord follow each other into one closed ring of length 2 * pi + 4, which counts as a
  // single part.
  const auto disc = join(shape(kCompound, 2, {}), {half, back});
  const struct {
    std::vector<uint8_t> wkb;
    int32_t type;
    uint32_t parts;
    double length;
  } kCases[] = {
      {half, IGeometry::kLine, 1, 2 * pi},
      {clockwise, IGeometry::kLine, 1, 2 * pi},
      {whole, IGeometry::kLine, 1, 4 * pi},
      {straight, IGeometry::kLine, 1, 4 * std::sqrt(2)},
      {shape(kArcs, 0, {}), IGeometry::kLine, 0, 0},
      {disc, IGeometry::kLine, 1, 2 * pi + 4},
      {join(shape(kMulticurve, 3, {}), {back, half, disc}), IGeometry::kLine, 3, 4 * pi + 8},
      {join(shape(kCurvePolygon, 2, {}), {disc, whole}), IGeometry::kPolygon, 2, 6 * pi + 4},
      {join(shape(kMultisurface, 1, {}), {join(shape(kCurvePolygon, 1, {}), {whole})}),
       IGeometry::kPolygon, 1, 4 * pi},
  };
  for (const auto& expected : kCases) {
    SCOPED_TRACE(&expected - kCases);
    ComPtr<IGeometry> geometry;
    ASSERT_EQ(GeometryFromWkb(expected.wkb, nullptr, geometry.Out()), S_OK);
    int32_t type = 0;
    uint32_t parts = 0, vertices = 0;
    geometry->GetGeometryType(&type);
    geometry.As<IPointCollection>()->GetCounts(&parts, &vertices);
    EXPECT_EQ(type, expected.type);
    ASSERT_EQ(parts, expected.parts);
    std::vector<uint32_t> first(parts);
    std::vector<double> xy(2 * vertices);
    geometry.As<IPointCollection>()->GetPoints(first.data(), xy.data(), nullptr, nullptr);
    // The vertex count is added as the end of the last part, so that first[part + 1] can be read
    // for that one, too.
    first.push_back(vertices);
    double length = 0;
    for (uint32_t part = 0; part < parts; ++part) {
      for (uint32_t i = first[part] + 1; i < first[part + 1]; ++i) {
        length += std::hypot(xy[2 * i] - xy[2 * i - 2], xy[2 * i + 1] - xy[2 * i - 1]);
      }
    }
    // Chords are shorter than their arc, so one thousandth is allowed; the empty case has to give
    // exactly 0.
    EXPECT_NEAR(length, expected.length, 0.001 * expected.length);
    for (size_t cut = 0; cut < expected.wkb.size(); ++cut) {
      EXPECT_EQ(GeometryFromWkb({expected.wkb.data(), cut}, nullptr, geometry.Out()), E_INVALIDARG);
    }
  }
  // A file of 60,000 circles would take 45 times its size.
  std::vector<double> circles = {2, 0};
  for (int i = 0; i < 60'000; ++i) circles.insert(circles.end(), {-2, 0, 2, 0});
  ComPtr<IGeometry> geometry;
  // Neighbouring circles share a vertex, so 60,000 of them need 1 + 2 * 60,000 = 120,001 vertices,
  // about 1.9 MB. Count and bytes agree, so the refusal is for the size of the result.
  EXPECT_EQ(GeometryFromWkb(shape(kArcs, 120'001, circles), nullptr, geometry.Out()), E_INVALIDARG);
}

}  // namespace

}  // namespace Vrel
