// Points, envelopes, multipoints, lines and polygons, spatial references, what a shape field
// holds, the binary form of shapes, and positions written as text.
//
//   const auto wgs84 = MakeSpatialReference(kWgs84Text), mercator = MakeSpatialReference(u"EPSG:3857");
//   auto point = CreateObject<IPoint>(kPointClass);              // core/create.h
//   point->SetSpatialReference(wgs84.Get());
//   point->SetXY(10, 50);                                        // x is east, always
//   if (HRESULT hr = point->Project(mercator.Get()); Failed(hr)) return hr;
//   point->GetXY(&x, &y);                                        // 1113194.908, 6446275.841
//
// Status codes: a null out-pointer gives E_POINTER, a missing argument E_INVALIDARG, coordinates
// that cannot be read or converted E_FAIL. After a failure an object out is null, a number out
// keeps its value and the geometry is unchanged.
// Owning: a geometry owns its coordinates and holds one reference on its spatial reference.
// Every class below also answers IClone and IPersistStream (com/com.h). IClone::Clone copies the
// coordinates and shares the spatial reference; IPersistStream::Save keeps everything, the numbers
// to the last bit.
// Threads: one thread may change an object, or several may read it. No object belongs to a thread.
// Only the classes of this layer implement these interfaces; geometries and references of other
// classes are refused.
#ifndef PLATFORM_GEOMETRY_GEOMETRY_H_
#define PLATFORM_GEOMETRY_GEOMETRY_H_

#include <span>
#include <vector>

#include "platform/com/com.h"

namespace Vrel {

// ---- Spatial references ------------------------------------------------------------------------

// A coordinate system and its number ranges. A new object is the unknown reference.
inline constexpr GUID kSpatialReferenceClass = Uuid("B286C06B-0879-11D2-AACA-00C04FA33C20");
struct ISpatialReference : IUnknown {
  static constexpr GUID kIid = Uuid("4434D680-F4DA-11D1-BCA6-0000F875BCCE");
  enum Kind : int32_t {
    kUnknown = 0,     // unknown or local; unit size as for degrees
    kGeographic = 1,  // unit size in radians
    kProjected = 2,   // unit size in meters
  };

  // The text it was made from, never empty. MakeSpatialReference reads it back.
  virtual HRESULT GetText(BSTR* out) = 0;
  // The EPSG code, also when the text names none; 0 when there is none. 4326: WGS 1984 degrees.
  virtual HRESULT GetFactoryCode(int32_t* out) = 0;
  // A compound system counts by its horizontal part. `unit_size` may be null.
  virtual HRESULT GetKind(int32_t* kind, double* unit_size) = 0;

  // Domains and ranges are two views of the same numbers: units = 2^53 / widest span. They are
  // carried and never applied: no coordinate is rounded, clipped or refused. Defaults: x and y
  // -400 to 400 for a geographic system, else -1e8 to 1e8; z and m 0 to 1e6.
  virtual HRESULT SetXYDomain(double x_origin, double y_origin, double units) = 0;
  virtual HRESULT GetXYDomain(double* x_origin, double* y_origin, double* units) = 0;
  virtual HRESULT SetZDomain(double origin, double units) = 0;
  virtual HRESULT GetZDomain(double* origin, double* units) = 0;
  virtual HRESULT SetMDomain(double origin, double units) = 0;
  virtual HRESULT GetMDomain(double* origin, double* units) = 0;
  // Not the order of an envelope. What was set comes back exactly.
  virtual HRESULT SetXYRange(double x_min, double x_max, double y_min, double y_max) = 0;
  virtual HRESULT GetXYRange(double* x_min, double* x_max, double* y_min, double* y_max) = 0;
  virtual HRESULT SetZRange(double min, double max) = 0;
  virtual HRESULT GetZRange(double* min, double* max) = 0;
  virtual HRESULT SetMRange(double min, double max) = 0;
  virtual HRESULT GetMRange(double* min, double* max) = 0;
};

// WGS 1984 in degrees, factory code 4326.
inline constexpr char16_t kWgs84Text[] =
    u"GEOGCS[\"GCS_WGS_1984\",DATUM[\"D_WGS_1984\",SPHEROID[\"WGS_1984\",6378137.0,"
    u"298.257223563]],PRIMEM[\"Greenwich\",0.0],UNIT[\"Degree\",0.0174532925199433],"
    u"AUTHORITY[\"EPSG\",4326]]";
// The text of the unknown reference, from which MakeSpatialReference makes it.
inline constexpr char16_t kUnknownReferenceText[] = u"{B286C06B-0879-11D2-AACA-00C04FA33C20}";

// Reads any text that PROJ reads: well-known text old and new, "EPSG:3857", PROJ strings. Null,
// empty or unreadable: E_INVALIDARG.
HRESULT MakeSpatialReference(const char16_t* text, ISpatialReference** out);
ComPtr<ISpatialReference> MakeSpatialReference(const char16_t* text);  // throws a StatusError
// The reference in well-known text of version 1 or 2, with its axes, for files that other tools
// read. What cannot be said so, and the unknown reference, comes as GetText has it, with S_FALSE.
HRESULT WellKnownText(ISpatialReference* reference, int version, BSTR* out);
// For files that describe a system twice, by a text and by an EPSG code, 0 for none: the reference
// of the text when that has the same code, or when there is none of the code, else that of the
// code, by which other programs go. Null when there is neither.
ComPtr<ISpatialReference> ChooseReference(ISpatialReference* of_text, int32_t code);

// ---- Geometries --------------------------------------------------------------------------------

struct IEnvelope;

// What every geometry answers. A new one is empty and has no reference.
struct IGeometry : IUnknown {
  static constexpr GUID kIid = Uuid("1B07790D-38C5-11D0-92D2-00805F7C28B0");
  enum Type : int32_t { kPoint = 1, kMultipoint = 2, kLine = 3, kPolygon = 4, kEnvelope = 5 };

  virtual HRESULT GetSpatialReference(ISpatialReference** out) = 0;       // null: none
  virtual HRESULT SetSpatialReference(ISpatialReference* reference) = 0;  // moves no coordinate
  virtual HRESULT IsEmpty(VARIANT_BOOL* out) = 0;
  virtual HRESULT SetEmpty() = 0;  // keeps reference and flags
  // Converts the coordinates in place and takes the target as reference; z and m stay.
  //   equivalent systems, no or the unknown reference here: every coordinate stays to the bit
  //   null or unknown target: nothing changes
  //   a vertex that cannot be converted: E_FAIL, nothing changes
  virtual HRESULT Project(ISpatialReference* target) = 0;
  virtual HRESULT GetGeometryType(int32_t* out) = 0;  // a Type
  virtual HRESULT GetEnvelope(IEnvelope** out) = 0;   // a new one with the same reference

  // Only flags: they decide whether z and m are passed on, and neither add nor drop numbers.
  virtual HRESULT GetHasZ(VARIANT_BOOL* out) = 0;
  virtual HRESULT SetHasZ(VARIANT_BOOL value) = 0;
  virtual HRESULT GetHasM(VARIANT_BOOL* out) = 0;
  virtual HRESULT SetHasM(VARIANT_BOOL value) = 0;
  virtual HRESULT IsZComplete(VARIANT_BOOL* out) = 0;  // no z is missing (not-a-number)
  virtual HRESULT FillZ(double z) = 0;                 // sets every z, whatever the flag
};

// One position. Cheap to make: one is made per candidate and output row.
inline constexpr GUID kPointClass = Uuid("00A5CB41-52DA-11D0-A8F2-00608C85EDE5");
struct IPoint : IGeometry {
  static constexpr GUID kIid = Uuid("1B077915-38C5-11D0-92D2-00805F7C28B0");
  using Extends = IGeometry;
  virtual HRESULT GetXY(double* x, double* y) = 0;  // E_FAIL when empty
  virtual HRESULT SetXY(double x, double y) = 0;    // a not-a-number empties the point
  virtual HRESULT GetZ(double* out) = 0;            // not-a-number until set, whatever the flag
  virtual HRESULT SetZ(double z) = 0;
  virtual HRESULT GetM(double* out) = 0;  // the same
  virtual HRESULT SetM(double m) = 0;
};
ComPtr<IPoint> MakePoint(double x, double y, ISpatialReference* reference = nullptr);

// A box. Its bounds are kept as given: a minimum above its maximum and an x beyond 180 degrees are
// neither refused nor swapped.
inline constexpr GUID kEnvelopeClass = Uuid("30707212-52D5-11D0-A8F2-00608C85EDE5");
struct IEnvelope : IGeometry {
  static constexpr GUID kIid = Uuid("1B077914-38C5-11D0-92D2-00805F7C28B0");
  using Extends = IGeometry;
  virtual HRESULT SetBounds(double x_min, double y_min, double x_max, double y_max) = 0;
  // E_FAIL when empty.
  virtual HRESULT GetBounds(double* x_min, double* y_min, double* x_max, double* y_max) = 0;
  virtual HRESULT Expand(double dx, double dy) = 0;  // a distance on every side, not a ratio
  // Becomes the common part with the other's box, which is projected first when both references
  // are known and differ. Touching boxes leave a box without width, which is not empty; nothing in
  // common leaves it empty.
  virtual HRESULT Intersect(IGeometry* other) = 0;
};
ComPtr<IEnvelope> MakeEnvelope(double x_min, double y_min, double x_max, double y_max,
                               ISpatialReference* reference = nullptr);

// The parts and vertices of a multipoint, line or polygon, as whole arrays. Part i begins at vertex
// first_vertices[i]; the parts of a polygon are its rings, outer and inner in any order; a
// multipoint has one part per point.
inline constexpr GUID kMultipointClass = Uuid("00A5CB40-52DA-11D0-A8F2-00608C85EDE5");
inline constexpr GUID kLineClass = Uuid("30707210-52D5-11D0-A8F2-00608C85EDE5");
inline constexpr GUID kPolygonClass = Uuid("00A5CB42-52DA-11D0-A8F2-00608C85EDE5");
struct IPointCollection : IGeometry {
  static constexpr GUID kIid = Uuid("DE08A214-4FC2-11D1-834E-0000F8775BE9");
  using Extends = IGeometry;
  // Replaces everything. xy holds `vertex_count` pairs; z and m one number per vertex, or null.
  virtual HRESULT SetPoints(uint32_t part_count, const uint32_t* first_vertices,
                            uint32_t vertex_count, const double* xy, const double* z,
                            const double* m) = 0;
  virtual HRESULT GetCounts(uint32_t* parts, uint32_t* vertices) = 0;
  // Into the caller's buffers, sized by GetCounts; each may be null. A missing z or m is
  // not-a-number.
  virtual HRESULT GetPoints(uint32_t* first_vertices, double* xy, double* z, double* m) = 0;
  // The point at half the length over all parts, gaps not counted. Lines only, else E_FAIL.
  virtual HRESULT GetMidpoint(IPoint** out) = 0;
};

// ---- Questions to a geometry -------------------------------------------------------------------

// Tests against another geometry, in the coordinates as they are: project first. Every geometry
// answers it. Holds on to what it prepared, so ask the same object about many others.
struct IRelation : IUnknown {
  static constexpr GUID kIid = Uuid("1B07790E-38C5-11D0-92D2-00805F7C28B0");
  // No point of the other lies outside this one; the border counts. Null or empty other: false.
  virtual HRESULT Covers(IGeometry* other, VARIANT_BOOL* out) = 0;
  // Nothing in common. Null or empty other: true.
  virtual HRESULT IsDisjoint(IGeometry* other, VARIANT_BOOL* out) = 0;
};

// Every geometry answers it.
struct IProximity : IUnknown {
  static constexpr GUID kIid = Uuid("1B07790F-38C5-11D0-92D2-00805F7C28B0");
  // The nearest point of the shape itself, and its distance: planar, in units of the coordinates.
  // Inside an area: the query point and 0. `distance` may be null. Empty: E_FAIL.
  virtual HRESULT GetNearestPoint(IPoint* query, IPoint** out, double* distance) = 0;
};

// Only polygons and envelopes answer it: the test "is an area".
struct IArea : IUnknown {
  static constexpr GUID kIid = Uuid("6039E192-4CC8-11D1-834E-0000F8775BE9");
  // The centroid when it lies inside, else a point inside. Empty: E_FAIL.
  virtual HRESULT GetLabelPoint(IPoint** out) = 0;
};

// ---- What a shape field holds ------------------------------------------------------------------

inline constexpr GUID kGeometryDefinitionClass = Uuid("439A0D52-3915-11D1-9CA7-0000F8780619");
struct IGeometryDefinition : IUnknown {
  static constexpr GUID kIid = Uuid("439A0D50-3915-11D1-9CA7-0000F8780619");
  // The same interface under the name by which editors ask for it.
  static constexpr GUID kEditIid = Uuid("439A0D51-3915-11D1-9CA7-0000F8780619");
  virtual HRESULT GetGeometryType(int32_t* out) = 0;  // IGeometry::Type; a new one: kPoint
  virtual HRESULT SetGeometryType(int32_t type) = 0;
  virtual HRESULT GetSpatialReference(ISpatialReference** out) = 0;  // copy it before changing it
  virtual HRESULT SetSpatialReference(ISpatialReference* reference) = 0;
  virtual HRESULT GetHasZ(VARIANT_BOOL* out) = 0;
  virtual HRESULT SetHasZ(VARIANT_BOOL value) = 0;
  virtual HRESULT GetHasM(VARIANT_BOOL* out) = 0;
  virtual HRESULT SetHasM(VARIANT_BOOL value) = 0;
};
// `type` is an IGeometry::Type. Throws a StatusError.
ComPtr<IGeometryDefinition> MakeGeometryDefinition(int32_t type, ISpatialReference* reference);

// ---- Binary form of stored shapes --------------------------------------------------------------

// ISO WKB, little-endian; `out` is replaced and keeps its room for the next one. Lines and polygons
// are written in their multi form, rings closed and grouped into polygons with holes; z and m by
// the flags; an empty point as two not-a-numbers. An envelope: E_INVALIDARG.
HRESULT GeometryToWkb(IGeometry* geometry, std::vector<uint8_t>* out);
// Single and multi forms, both byte orders; sets the flags. Cut off or unknown: E_INVALIDARG.
HRESULT GeometryFromWkb(std::span<const uint8_t> bytes, ISpatialReference* reference,
                        IGeometry** out);

// ---- Positions written as text -----------------------------------------------------------------

// Grid references of the military grid, down to the meter: "32UMV1234567890", at the poles
// "ZAB1234567890". Both honour the point's reference; none means WGS 1984.
HRESULT GridReferenceFromPoint(IPoint* point, BSTR* out);
// Fills the point with the centre of the square. A refused text: E_INVALIDARG, point unchanged.
HRESULT PointFromGridReference(const char16_t* text, IPoint* point);
// Degrees, or degrees, minutes and seconds divided by their signs, colons or blanks; a sign in
// front or a hemisphere letter at either end. A letter of the other axis or any other text:
// E_INVALIDARG. The range is the caller's check.
HRESULT ParseAngle(const char16_t* text, bool is_latitude, double* degrees);

}  // namespace Vrel

#endif  // PLATFORM_GEOMETRY_GEOMETRY_H_
