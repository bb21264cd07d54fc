/*
 * Turns geometry objects into the blobs of a GeoPackage and back, and gives SQLite functions that
 * read bounds from such blobs. On the way in, a shape is first fitted to the column's type,
 * reference and dimensions, then written as WKB, then brought into the form the column declares,
 * and at last put behind a header. On the way out, SplitShape checks the header and finds the WKB
 * for both ShapeFromStored and the SQL functions.
 */
#include "platform/data/stored_shape.h"

#include <bit>
#include <cmath>
#include <cstring>
#include <optional>
#include <vector>

#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "platform/data/geopackage.h"

namespace Vrel {

namespace {

// Bits 1 to 3 together are a number, the form of the bounds; kBoundsXY is form 1 in that place.
enum ShapeFlag : uint8_t {
  kLittleEndian = 1,
  kBoundsXY = 1 << 1,
  kEmpty = 1 << 4,
  kExtended = 1 << 5
};
// Two letters, a version byte, the flags and the 32-bit srs.
constexpr size_t kShapeHeader = 8;

// The WKB is a view into the bytes given to SplitShape, which must outlive it.
struct StoredShape {
  bool is_empty;
  std::optional<Bounds> bounds;
  std::string_view wkb;
};

// Gives nothing for a wrong start, another version, an extended type, an unknown form or bounds
// that are cut short. The WKB itself is not looked at. Flags of 3 mean little-endian with form 1,
// so 32 bytes of bounds follow the header and the WKB starts at byte 40.
std::optional<StoredShape> SplitShape(std::string_view bytes) {
  if (bytes.size() < kShapeHeader || !bytes.starts_with("GP") || bytes[2] != 0) return {};
  auto flags = static_cast<uint8_t>(bytes[3]);
  constexpr size_t kBoundsSizes[] = {0, 32, 48, 48, 64};
  size_t form = flags >> 1 & 7;
  if (form > 4 || (flags & kExtended) || bytes.size() < kShapeHeader + kBoundsSizes[form])
    return {};
  StoredShape shape{(flags & kEmpty) != 0, {}, bytes.substr(kShapeHeader + kBoundsSizes[form])};
  if (form) {
    // Every form begins with these four numbers, so z and m after them can be ignored. They are
    // copied because a blob need not be aligned for doubles.
    double numbers[4];  // x_min, x_max, y_min, y_max
    std::memcpy(numbers, bytes.data() + kShapeHeader, sizeof(numbers));
    // This flag speaks for the header alone; the WKB states its own byte order.
    if (((flags & kLittleEndian) != 0) != (std::endian::native == std::endian::little)) {
      for (double& number : numbers) {
        number = std::bit_cast<double>(__builtin_bswap64(std::bit_cast<uint64_t>(number)));
      }
    }
    // The blob has both x before both y, Bounds has the minima first: 1, 5, 2, 8 becomes {1, 2, 5,
    // 8}. With not-a-number the bounds stay unset, and BoundsOfStored goes on to the WKB.
    if (!std::isnan(numbers[0])) shape.bounds = {numbers[0], numbers[2], numbers[1], numbers[3]};
  }
  return shape;
}

// Nothing for an empty shape and for anything that is no shape.
std::optional<Bounds> BoundsOfStored(std::string_view bytes) {
  // Goes from cheap to costly: the bounds in the header, then the coordinates of a plain point,
  // and only then a geometry made from the WKB.
  auto stored = SplitShape(bytes);
  if (!stored || stored->is_empty) return {};
  if (stored->bounds) return stored->bounds;
  // Points have none, and are many.
  constexpr size_t kPointSize = 21;
  // 21 bytes are the byte order, a 32-bit type and two doubles. The two leading ones are
  // little-endian order and the low byte of type 1, so points with z or m take the long way.
  if (stored->wkb.size() == kPointSize && stored->wkb.starts_with("\1\1")) {
    double x, y;
    std::memcpy(&x, stored->wkb.data() + 5, sizeof(x));
    std::memcpy(&y, stored->wkb.data() + 5 + sizeof(x), sizeof(y));
    // WKB has no count for points, so an empty one is written with not-a-number.
    if (std::isnan(x)) return {};
    return Bounds{x, y, x, y};
  }
  ComPtr<IGeometry> shape;
  ComPtr<IEnvelope> envelope;
  Bounds bounds;
  const bool is_done = Try([&] {
    Check(ShapeFromStored(bytes, nullptr, shape.Out()));
    Check(shape->GetEnvelope(envelope.Out()));
    return envelope->GetBounds(&bounds.x_min, &bounds.y_min, &bounds.x_max, &bounds.y_max);
  });
  return is_done ? std::optional(bounds) : std::nullopt;
}

// The blob is asked for before its length, as SQLite wants it, because the first call may convert
// the value. NULL and a blob of no bytes both give an empty view.
std::string_view BytesOf(sqlite3_value* value) {
  auto* bytes = static_cast<const char*>(sqlite3_value_blob(value));
  return {bytes, bytes ? static_cast<size_t>(sqlite3_value_bytes(value)) : 0};
}

// SQLite knows no exceptions. A shape without bounds would be missing in the spatial index.
template <class Body>
void Answer(sqlite3_context* context, Body&& body) {
  // Whatever the failure was, the statement ends with the out-of-memory error rather than with a
  // NULL.
  if (Failed(StatusOf(body))) sqlite3_result_error_nomem(context);
}

// The side is a template argument, so each one becomes a plain function that SQLite can call.
// Without bounds no result is set, which SQLite takes as NULL.
template <double Bounds::*kSide>
void SqlBound(sqlite3_context* context, int, sqlite3_value** values) {
  Answer(context, [&] {
    const auto bounds = BoundsOfStored(BytesOf(values[0]));
    if (bounds) sqlite3_result_double(context, (*bounds).*kSide);
  });
}

void SqlIsEmpty(sqlite3_context* context, int, sqlite3_value** values) {
  Answer(context, [&] {
    if (!SplitShape(BytesOf(values[0]))) return;  // null
    // Empty means that no bounds are found, so a point with not-a-number for x counts even when
    // its flag is not set.
    sqlite3_result_int(context, !BoundsOfStored(BytesOf(values[0])));
  });
}

}  // namespace

// Functions belong to one connection, so each connection needs this call. SQLITE_INNOCUOUS lets
// triggers and views call them even where the schema is not trusted.
void AddShapeFunctions(sqlite3* db) {
  struct Function {
    const char* name;
    void (*call)(sqlite3_context*, int, sqlite3_value**);
  };
  constexpr Function kFunctions[] = {
      {"ST_IsEmpty", SqlIsEmpty},
      {"ST_MinX", SqlBound<&Bounds::x_min>},
      {"ST_MinY", SqlBound<&Bounds::y_min>},
      {"ST_MaxX", SqlBound<&Bounds::x_max>},
      {"ST_MaxY", SqlBound<&Bounds::y_max>},
  };
  for (const Function& function : kFunctions) {
    Check(HResultFromSqlite(sqlite3_create_function(
        db, function.name, 1, SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_INNOCUOUS, nullptr,
        function.call, nullptr, nullptr)));
  }
}

namespace {

// Lines and areas come in their multi form: byte order, type, count, then each part as a whole
// shape of the single form. Makes of it what the column declares, or refuses it.
void Reform(const Column& column, bool is_empty, std::vector<uint8_t>* wkb) {
  // Offsets of the fields behind the byte order mark; the first part starts at 9.
  constexpr size_t kType = 1, kCount = 5, kParts = 9;
  if (column.form == Column::kMultiForm) return;
  uint32_t type, count;
  std::memcpy(&type, wkb->data() + kType, sizeof(type));
  if (column.form == Column::kCollection) {
    constexpr uint32_t kCollectionType = 7, kDimensions = 1000;
    // Keeps the thousands, which stand for z and m in ISO WKB: 1005 becomes 1007. The shape as it
    // is then follows as the one member.
    type = type / kDimensions * kDimensions + kCollectionType;
    count = is_empty ? 0 : 1;
    uint8_t head[kParts] = {wkb->front()};
    std::memcpy(head + kType, &type, sizeof(type));
    std::memcpy(head + kCount, &count, sizeof(count));
    if (is_empty) wkb->clear();
    wkb->insert(wkb->begin(), std::begin(head), std::end(head));
    return;
  }
  std::memcpy(&count, wkb->data() + kCount, sizeof(count));
  if (column.form == Column::kArcs || count > 1) {
    throw StatusError{FailWith(
        E_INVALIDARG, u"The column %s takes no %s.", column.name,
        Sentence(column.form == Column::kArcs ? u"straight lines" : u"shapes of several parts"))};
  }
  // Without the 9 bytes in front, the single part is a whole shape of its own.
  if (column.form == Column::kOnePart && count == 1) {
    wkb->erase(wkb->begin(), wkb->begin() + kParts);
    return;
  }
  // An empty one has the count of the single form. A compound curve holds lines as a multi form
  // does.
  constexpr uint32_t kMultiToSingle = 3, kMultiToCompound = 4;
  // An empty line of type 5 becomes 2, or 1005 becomes 1002; as a compound curve 5 becomes 9.
  type = column.form == Column::kOnePart ? type - kMultiToSingle : type + kMultiToCompound;
  std::memcpy(wkb->data() + kType, &type, sizeof(type));
}

}  // namespace

// Nothing is appended to out before the shape has been converted, so a refused shape leaves it as
// it was. For an empty shape the bounds are not touched.
bool AppendStoredShape(const Column& column, IGeometry* shape, std::string* out, Bounds* bounds) {
  // Indexed by the geometry type, so a column that reaches it must have a type from 1 to 4.
  constexpr GUID kClasses[] = {{}, kPointClass, kMultipointClass, kLineClass, kPolygonClass};
  ComPtr<ISpatialReference> reference;
  VARIANT_BOOL has_z, has_m, is_empty;
  int32_t type;
  Check(shape->GetSpatialReference(reference.Out()));
  Check(shape->GetHasZ(&has_z));
  Check(shape->GetHasM(&has_m));
  Check(shape->IsEmpty(&is_empty));
  Check(shape->GetGeometryType(&type));
  ComPtr<IGeometry> stored;  // where it differs from the one given
  if (type != column.geometry_type && !column.takes_any_shape) {
    // An empty point stands for "no place" everywhere.
    if (!is_empty) throw StatusError{E_INVALIDARG};
    stored = CreateObject<IGeometry>(kClasses[column.geometry_type]);
    if (!stored) throw StatusError{E_FAIL};
    shape = stored.Get();
  } else if ((reference && !(reference == column.reference)) || (has_z && !column.has_z) ||
             (has_m && !column.has_m) || (column.needs_z && !has_z) || (column.needs_m && !has_m)) {
    // The caller's geometry must not change, so projecting and dropping dimensions work on a
    // clone. A shape that fits already is written without one.
    ComPtr<IUnknown> clone;
    ComPtr<IClone> source = QueryFor<IClone>(shape);
    if (!source) throw StatusError{E_INVALIDARG};
    Check(source->Clone(clone.Out()));
    stored = clone.As<IGeometry>();
    shape = stored.Get();
    Check(shape->Project(column.reference.Get()));
    if (!column.has_z) Check(shape->SetHasZ(VARIANT_FALSE));
    if (!column.has_m) Check(shape->SetHasM(VARIANT_FALSE));
  }
  // If heights are missing, one of the branches above has run, so this changes our own object and
  // not the caller's.
  if (column.needs_z && !has_z) {  // heights that nobody gave are 0, as other tools have it
    VARIANT_BOOL is_complete;
    Check(shape->SetHasZ(VARIANT_TRUE));
    Check(shape->IsZComplete(&is_complete));
    if (!is_complete) Check(shape->FillZ(0));
  }
  if (column.needs_m && !has_m) Check(shape->SetHasM(VARIANT_TRUE));

  std::vector<uint8_t> wkb;
  Check(GeometryToWkb(shape, &wkb));
  Reform(column, is_empty, &wkb);
  uint8_t flags = kLittleEndian;
  ComPtr<IPoint> point;
  if (is_empty) {
    flags |= kEmpty;
  } else if ((point = QueryFor<IPoint>(shape))) {
    // A point reports its bounds to the caller but leaves them out of the blob.
    Check(point->GetXY(&bounds->x_min, &bounds->y_min));
    bounds->x_max = bounds->x_min;
    bounds->y_max = bounds->y_min;
  } else {
    flags |= kBoundsXY;
    ComPtr<IEnvelope> envelope;
    Check(shape->GetEnvelope(envelope.Out()));
    Check(envelope->GetBounds(&bounds->x_min, &bounds->y_min, &bounds->x_max, &bounds->y_max));
  }
  auto append = [&](auto number) {
    out->append(reinterpret_cast<const char*>(&number), sizeof(number));
  };
  // Numbers are appended as they lie in memory while the flags say little-endian.
  static_assert(std::endian::native == std::endian::little);
  out->append("GP");
  append(uint8_t{0});
  append(flags);
  append(column.srs);
  if (flags & kBoundsXY) {
    for (double number : {bounds->x_min, bounds->x_max, bounds->y_min, bounds->y_max})
      append(number);
  }
  out->append(wkb.begin(), wkb.end());
  return !is_empty;
}

HRESULT ShapeFromStored(std::string_view bytes, ISpatialReference* reference, IGeometry** out) {
  return Guard([&] {
    const auto stored = SplitShape(bytes);
    return stored && Try([&] {
             auto* wkb = reinterpret_cast<const uint8_t*>(stored->wkb.data());
             return GeometryFromWkb({wkb, stored->wkb.size()}, reference, out);
           })
               ? S_OK
               : E_FAIL;
  });
}

}  // namespace Vrel
