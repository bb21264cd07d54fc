// ISO well-known binary:
//
//   byte order (0 big, 1 little), type as u32, then
//   point          x y [z] [m]
//   line           vertex count, vertices
//   polygon        ring count, for each its vertex count and vertices
//   multi forms    count, for each a whole geometry of the single form
//
// The type is 1 point, 2 line, 3 polygon, 4 to 6 their multi forms, + 1000 with z, + 2000 with m.
//
// Curves are only read, and become lines:
//
//   8 arcs              as a line; each arc goes from one vertex through the next to the one after
//   9 compound curve    count, for each a whole line or arcs that go on where the last one ended
//   10 curve polygon    count, for each a whole line, arcs or compound curve as a ring
//   11, 12              multi forms of what is a line and of what is an area
//
// A collection (7: count, for each a whole geometry) is read when all in it is of one kind.
//
// PostGIS has flags in the type instead: 0x80000000 with z, 0x40000000 with m, and 0x20000000 when the number of
// the coordinate system follows as u32. They are read, too; the caller knows the system.
#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <numbers>

#include "platform/geometry/point_collection.h"

namespace Vrel {

namespace {

enum WkbType : uint32_t {
  kWkbPoint = 1,
  kWkbLine = 2,
  kWkbPolygon = 3,
  kWkbMultipoint = 4,
  kWkbMultiline = 5,
  kWkbMultipolygon = 6,
  kWkbCollection = 7,
  kWkbArcs = 8,
  kWkbCompoundCurve = 9,
  kWkbCurvePolygon = 10,
  kWkbMulticurve = 11,
  kWkbMultisurface = 12,
};

// ---- Writing -----------------------------------------------------------------------------------

class WkbWriter {
 public:
  WkbWriter(bool has_z, bool has_m, std::vector<uint8_t>* out)
      : has_z_(has_z), has_m_(has_m), out_(*out) {}

  void Header(WkbType type) {
    out_.push_back(1);
    Number(type + (has_z_ ? 1000u : 0u) + (has_m_ ? 2000u : 0u));
  }
  void Count(size_t count) { Number(static_cast<uint32_t>(count)); }
  void Vertex(double x, double y, double z, double m) {
    Number(x);
    Number(y);
    if (has_z_) Number(z);
    if (has_m_) Number(m);
  }
  void Vertices(const Points& points, uint32_t begin, uint32_t end) {
    for (uint32_t i = begin; i < end; ++i) {
      Vertex(points.xy()[2 * size_t{i}], points.xy()[2 * size_t{i} + 1], points.z(i), points.m(i));
    }
  }

 private:
  template <class T>
  void Number(T value) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(&value);
    out_.insert(out_.end(), bytes, bytes + sizeof(T));
  }

  const bool has_z_;
  const bool has_m_;
  std::vector<uint8_t>& out_;
};

void WriteMultipoint(const Points& points, WkbWriter* writer) {
  writer->Header(kWkbMultipoint);
  writer->Count(points.vertex_count());
  for (uint32_t i = 0; i < points.vertex_count(); ++i) {
    writer->Header(kWkbPoint);
    writer->Vertices(points, i, i + 1);
  }
}

void WriteLines(const Points& points, WkbWriter* writer) {
  writer->Header(kWkbMultiline);
  writer->Count(points.part_count());
  for (uint32_t part = 0; part < points.part_count(); ++part) {
    writer->Header(kWkbLine);
    writer->Count(points.end(part) - points.begin(part));
    writer->Vertices(points, points.begin(part), points.end(part));
  }
}

void WritePolygons(const Points& points, WkbWriter* writer) {
  std::vector<std::vector<uint32_t>> polygons = points.GroupRings();
  writer->Header(kWkbMultipolygon);
  writer->Count(polygons.size());
  for (const std::vector<uint32_t>& rings : polygons) {
    writer->Header(kWkbPolygon);
    writer->Count(rings.size());
    for (uint32_t ring : rings) {
      // Other readers refuse an open ring.
      uint32_t begin = points.begin(ring), end = points.end(ring);
      std::span<const double> xy = points.xy(ring);
      bool is_open = xy[0] != xy[xy.size() - 2] || xy[1] != xy.back();
      writer->Count(end - begin + (is_open ? 1 : 0));
      writer->Vertices(points, begin, end);
      if (is_open) writer->Vertices(points, begin, begin + 1);
    }
  }
}

// ---- Reading -----------------------------------------------------------------------------------

[[noreturn]] void Refuse() { throw StatusError{E_INVALIDARG}; }

using Vertex = std::array<double, 4>;  // x, y, z, m

// Gives the vertices of an arc behind its first one to `add`. Pieces turn by 4 degrees at most, so
// none leaves the arc by more than a thousandth of its radius.
template <class Add>
void DivideArc(const Vertex& from, const Vertex& through, const Vertex& to, Add add) {
  constexpr double kTurn = 2 * std::numbers::pi;
  constexpr double kPiece = kTurn / 90;
  const double ax = through[0] - from[0], ay = through[1] - from[1];
  const double bx = to[0] - from[0], by = to[1] - from[1];
  const double cross = ax * by - ay * bx;
  double x, y;               // the centre, seen from the first vertex
  if (bx == 0 && by == 0) {  // a whole circle: the middle vertex lies opposite
    x = ax / 2;
    y = ay / 2;
  } else {
    const double a = ax * ax + ay * ay, b = bx * bx + by * by;
    x = (by * a - ay * b) / (2 * cross);
    y = (ax * b - bx * a) / (2 * cross);
  }
  const double radius = std::hypot(x, y);
  const auto add_half = [&](const Vertex& begin, const Vertex& end) {
    // A straight one has no centre.
    if (std::isfinite(radius) && radius > 0) {
      const double first = std::atan2(begin[1] - from[1] - y, begin[0] - from[0] - x);
      double turn = std::atan2(end[1] - from[1] - y, end[0] - from[0] - x) - first;
      if (cross >= 0 && turn < 0) turn += kTurn;
      if (cross < 0 && turn > 0) turn -= kTurn;
      const int pieces = static_cast<int>(std::ceil(std::abs(turn) / kPiece));
      for (int i = 1; i < pieces; ++i) {
        const double part = static_cast<double>(i) / pieces;
        const double angle = first + part * turn;
        add(Vertex{from[0] + x + radius * std::cos(angle), from[1] + y + radius * std::sin(angle),
                   std::lerp(begin[2], end[2], part), std::lerp(begin[3], end[3], part)});
      }
    }
    add(end);
  };
  add_half(from, through);
  add_half(through, to);
}

class WkbReader {
 public:
  explicit WkbReader(std::span<const uint8_t> bytes) : rest_(bytes) {}

  ComPtr<IGeometry> Read(const HeldReference& reference) {
    const WkbType type = Header();
    has_z_ = dimensions_ & 1;
    has_m_ = dimensions_ & 2;
    const int32_t kind = type == kWkbCollection ? Collection() : Content(type);
    if (!rest_.empty()) Refuse();
    switch (kind) {
      case IGeometry::kPoint:
        return NewPoint(reference);
      case IGeometry::kMultipoint:
        return NewCollection<Multipoint>(reference);
      case IGeometry::kLine:
        return NewCollection<Line>(reference);
      default:
        return NewCollection<Polygon>(reference);
    }
  }

 private:
  // What stands behind a header, and the kind of shape that it makes.
  int32_t Content(WkbType type) {
    switch (type) {
      case kWkbPoint:
        AddVertex(ReadVertex());
        return IGeometry::kPoint;
      case kWkbMultipoint:
        Repeat(Count(), {kWkbPoint}, [&](WkbType) { AddVertex(ReadVertex()); });
        return IGeometry::kMultipoint;
      case kWkbLine:
      case kWkbArcs:
      case kWkbCompoundCurve:
        Part(type);
        return IGeometry::kLine;
      case kWkbMultiline:
        Repeat(Count(), {kWkbLine}, [&](WkbType member) { Part(member); });
        return IGeometry::kLine;
      case kWkbMulticurve:
        Repeat(Count(), kCurves, [&](WkbType member) { Part(member); });
        return IGeometry::kLine;
      case kWkbPolygon:
      case kWkbCurvePolygon:
        Rings(type);
        return IGeometry::kPolygon;
      case kWkbMultipolygon:
        Repeat(Count(), {kWkbPolygon}, [&](WkbType member) { Rings(member); });
        return IGeometry::kPolygon;
      case kWkbMultisurface:
        Repeat(Count(), {kWkbPolygon, kWkbCurvePolygon}, [&](WkbType member) { Rings(member); });
        return IGeometry::kPolygon;
      default:
        Refuse();
    }
  }

  // Shapes of one kind become one; an empty collection is an empty point.
  int32_t Collection() {
    int32_t kind = -1;
    const uint32_t dimensions = dimensions_;
    for (uint32_t left = Count(); left > 0; --left) {
      const WkbType type = Header();
      if (dimensions_ != dimensions) Refuse();
      const int32_t member = Content(type);
      const bool are_points = kind == IGeometry::kPoint || kind == IGeometry::kMultipoint;
      if (kind == -1) {
        kind = member;
      } else if (are_points && (member == IGeometry::kPoint || member == IGeometry::kMultipoint)) {
        kind = IGeometry::kMultipoint;
      } else if (member != kind) {
        Refuse();
      }
    }
    if (kind != -1) return kind;
    AddVertex({kMissing, kMissing, kMissing, kMissing});
    return IGeometry::kPoint;
  }

  template <class T>
  T Number() {
    if (rest_.size() < sizeof(T)) Refuse();
    uint8_t bytes[sizeof(T)];
    std::memcpy(bytes, rest_.data(), sizeof(T));
    if (is_swapped_) std::reverse(bytes, bytes + sizeof(T));
    rest_ = rest_.subspan(sizeof(T));
    return std::bit_cast<T>(bytes);
  }

  WkbType Header() {
    uint8_t order = Number<uint8_t>();
    if (order > 1) Refuse();
    is_swapped_ = order == 0;
    uint32_t type = Number<uint32_t>();
    const uint32_t flags = type >> 29;
    if (flags & 1) Number<uint32_t>();
    type &= 0x1FFFFFFF;
    dimensions_ = type / 1000 + (flags >> 2) + (flags & 2);
    if (dimensions_ > 3) Refuse();
    return static_cast<WkbType>(type % 1000);
  }

  // The members of a multi form, each with a header of its own.
  template <class Body>
  void Repeat(uint32_t count, std::initializer_list<WkbType> types, Body body) {
    const uint32_t dimensions = dimensions_;
    for (uint32_t i = 0; i < count; ++i) {
      const WkbType type = Header();
      if (std::ranges::find(types, type) == types.end() || dimensions_ != dimensions) Refuse();
      body(type);
    }
  }

  uint32_t Count() { return Number<uint32_t>(); }

  Vertex ReadVertex() {
    Vertex vertex{};
    vertex[0] = Number<double>();
    vertex[1] = Number<double>();
    if (has_z_) vertex[2] = Number<double>();
    if (has_m_) vertex[3] = Number<double>();
    return vertex;
  }
  void AddVertex(const Vertex& vertex) {
    xy_.push_back(vertex[0]);
    xy_.push_back(vertex[1]);
    if (has_z_) z_.push_back(vertex[2]);
    if (has_m_) m_.push_back(vertex[3]);
  }

  // One line or ring.
  void Part(WkbType type) {
    first_.push_back(static_cast<uint32_t>(xy_.size() / 2));
    if (type == kWkbCompoundCurve) {
      Repeat(Count(), {kWkbLine, kWkbArcs}, [&](WkbType member) { AddVertices(member); });
    } else {
      AddVertices(type);
    }
  }
  void Rings(WkbType type) {
    if (type == kWkbCurvePolygon) {
      Repeat(Count(), kCurves, [&](WkbType member) { Part(member); });
    } else {
      for (uint32_t left = Count(); left > 0; --left) Part(kWkbLine);
    }
  }
  void AddVertices(WkbType type) {
    uint32_t count = Count();
    size_t vertex_size = 8 * (2 + (has_z_ ? 1 : 0) + (has_m_ ? 1 : 0));
    if (count > rest_.size() / vertex_size) Refuse();
    if (count == 0) return;
    Vertex last = ReadVertex();
    // A piece of a compound curve begins where the one before it ended.
    const size_t end = xy_.size();
    const bool goes_on =
        end > 2 * size_t{first_.back()} && xy_[end - 2] == last[0] && xy_[end - 1] == last[1];
    if (!goes_on) AddVertex(last);
    uint32_t left = count - 1;
    for (; type == kWkbArcs && left >= 2; left -= 2) {
      // An arc of 32 bytes may take 1,440: a small file must not fill the memory.
      constexpr size_t kMostVertices = 5'000'000;
      if (xy_.size() / 2 > kMostVertices) Refuse();
      const Vertex through = ReadVertex(), to = ReadVertex();
      DivideArc(last, through, to, [&](const Vertex& vertex) { AddVertex(vertex); });
      last = to;
    }
    for (; left > 0; --left) AddVertex(ReadVertex());
  }

  ComPtr<IGeometry> NewPoint(const HeldReference& reference) {
    ComPtr<IPoint> point = MakePoint({xy_[0], xy_[1]}, reference);
    if (has_z_) point->SetZ(z_[0]);
    if (has_m_) point->SetM(m_[0]);
    return Finish(std::move(point));
  }
  template <class T>
  ComPtr<IGeometry> NewCollection(const HeldReference& reference) {
    ComPtr<T> collection = MakeObject<T>();
    Check(collection->SetPoints(static_cast<uint32_t>(first_.size()), first_.data(),
                                static_cast<uint32_t>(xy_.size() / 2), xy_.data(),
                                has_z_ ? z_.data() : nullptr, has_m_ ? m_.data() : nullptr));
    collection->SetReference(reference);
    return Finish(std::move(collection));
  }
  ComPtr<IGeometry> Finish(ComPtr<IGeometry> geometry) {
    geometry->SetHasZ(ToVariantBool(has_z_));
    geometry->SetHasM(ToVariantBool(has_m_));
    return geometry;
  }

  static constexpr std::initializer_list<WkbType> kCurves = {kWkbLine, kWkbArcs, kWkbCompoundCurve};

  std::span<const uint8_t> rest_;
  bool is_swapped_ = false;
  uint32_t dimensions_ = 0;  // of the last header: 1 = z, 2 = m
  bool has_z_ = false;
  bool has_m_ = false;
  std::vector<uint32_t> first_;
  std::vector<double> xy_, z_, m_;
};

}  // namespace

HRESULT GeometryToWkb(IGeometry* geometry, std::vector<uint8_t>* out) {
  if (!out) return E_POINTER;
  out->clear();
  if (!geometry) return E_INVALIDARG;
  return Guard([&] {
    const Shape* shape = Shape::Behind(geometry);
    WkbWriter writer(shape->has_z(), shape->has_m(), out);
    switch (shape->type()) {
      case IGeometry::kPoint: {
        auto* point = static_cast<IPoint*>(geometry);
        double x = kMissing, y = kMissing, z, m;
        point->GetXY(&x, &y);
        point->GetZ(&z);
        point->GetM(&m);
        writer.Header(kWkbPoint);
        writer.Vertex(x, y, z, m);
        return S_OK;
      }
      case IGeometry::kMultipoint:
        WriteMultipoint(shape->form()->points(), &writer);
        return S_OK;
      case IGeometry::kLine:
        WriteLines(shape->form()->points(), &writer);
        return S_OK;
      case IGeometry::kPolygon:
        WritePolygons(shape->form()->points(), &writer);
        return S_OK;
      default:
        return E_INVALIDARG;
    }
  });
}

HRESULT GeometryFromWkb(std::span<const uint8_t> bytes, ISpatialReference* reference,
                        IGeometry** out) {
  return GuardOut(out, [&] {
    SpatialReference* own = SpatialReference::Behind(reference);
    if (reference && !own) return E_INVALIDARG;
    *out = WkbReader(bytes).Read(HeldReference(own)).Detach();
    return S_OK;
  });
}

}  // namespace Vrel
