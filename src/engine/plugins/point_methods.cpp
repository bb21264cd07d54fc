/*
 * Makes places out of coordinates, candidates and shapes. ReadParameters, where a method has one,
 * fetches references and settings that Run relies on; Run then checks its arguments, computes and
 * writes the result. CreatePoint and CreatePointGeometry build in WGS 1984 and project to the
 * locator's reference, while LatLongPlugin leaves its candidate in WGS 1984 and DirectedOffset
 * works in the reference of the point it moves. Input that cannot be used ends the call with a
 * StatusError.
 */
#include "engine/plugins/point_methods.h"

#include <cmath>

#include "engine/plugins/candidate.h"
#include "engine/plugins/shapes.h"
#include "engine/plugins/street_settings.h"
#include "module/com/module.h"
#include "module/shapes/shape_conversion.h"
#include "module/shapes/wgs84.h"
#include "module/values/properties.h"
#include "platform/geometry/coordinate_system.h"

namespace Vrel {

namespace {

// A text of the library with the values in the places of %1, %2 … Texts that come from outside go
// last: they may have such places of their own.
String FillMessage(uint32_t number, std::initializer_list<String> values) {
  // The values go in one after the other over the whole text: "%1, %2" with A and B becomes "A,
  // %2" and then "A, B". A place inside an earlier value would be filled by a later one.
  String text = ModuleMessage(number);
  int place = 0;
  for (const String& value : values) ReplaceAll(&text, Format(u"%%%d", ++place), value);
  return text;
}

String FormatCoordinate(double value) { return Format(ModuleMessage(1042), value); }

}  // namespace

// ---- Coordinates -------------------------------------------------------------------------------

void PointPlugin::ReadParameters(IPropertySet* set) {
  wgs84_ = CreateWgs84SpatialReference();
  reference_ = ReadLocatorReference(set).reference;
}

void CreatePoint::Run(const PluginArguments& arguments, IPropertySet*, Variant* out) {
  arguments.Expect(4, 5, E_INVALIDARG);
  const double longitude = arguments.Number(1), latitude = arguments.Number(3);
  // A minus letter turns the sign round rather than forcing it: "W" with 10 gives -10, and "W"
  // with -10 gives 10.
  const auto apply_sign = [&](int32_t index, double value, const char16_t* plus,
                              const char16_t* minus) {
    const String text = arguments.Text(index);
    const std::u16string_view sign = Trim(text);
    if (sign == u"-" || CompareNoCase(sign, minus) == 0) return -value;
    if (sign.empty() || sign == u"+" || CompareNoCase(sign, plus) == 0) return value;
    throw StatusError{E_INVALIDARG};
  };
  const double x = apply_sign(0, longitude, u"E", u"W"), y = apply_sign(2, latitude, u"N", u"S");
  const ComPtr<Candidate> candidate = MakeCandidateAt(x, y, std::nullopt, wgs84_.Get(), nullptr);
  // Projecting needs the WGS 1984 reference that the candidate was made with. x and y keep the
  // degrees, so the address below shows those and not the projected values.
  Check(candidate->geometry->Project(reference_.Get()));
  candidate->match_address = FillMessage(1041, {FormatCoordinate(x), FormatCoordinate(y)});
  candidate->score = 1;
  *out = candidate.As<ICandidate>();
}

void CreatePointGeometry::Run(const PluginArguments& arguments, IPropertySet*, Variant* out) {
  arguments.Expect(2, 3, E_INVALIDARG);
  const double x = arguments.Number(0), y = arguments.Number(1);
  ComPtr<IPoint> point;
  Check(CreateInstance(kPointClass, point.Out()));
  Check(point->SetSpatialReference(wgs84_.Get()));
  Check(point->SetXY(x, y));
  if (arguments.count() == 3) {
    Check(point->SetHasZ(VARIANT_TRUE));
    Check(point->SetZ(arguments.Number(2)));
  }
  Check(point->Project(reference_.Get()));
  *out = point;
}

void LatLongPlugin::ReadParameters(IPropertySet* set) {
  wgs84_ = CreateWgs84SpatialReference();
  GetPropertyAsBool(set, u"PreferLongLatOrder", &prefers_longitude_first_, true);
}

void LatLongPlugin::Run(const PluginArguments& arguments, IPropertySet*, Variant* out) {
  arguments.Expect(3, 4);
  const auto read = [&](int32_t index, bool is_latitude) {
    double degrees = 0;
    Check(ParseAngle(arguments.Text(index).c_str(), is_latitude, &degrees));
    // The limits themselves are valid: 90 passes as a latitude, while 90.5 passes as a longitude
    // only.
    if (std::abs(degrees) > (is_latitude ? 90 : 180)) throw StatusError{E_INVALIDARG};
    return degrees;
  };
  const double x = read(0, false), y = read(2, true);
  const ComPtr<Candidate> candidate = MakeCandidateAt(x, y, std::nullopt, wgs84_.Get(), nullptr);
  candidate->match_address = Format(u"%f %f", x, y);
  candidate->score = 1;
  if (arguments.count() == 4) {
    // A fourth text other than exactly "LongLat" counts as latitude first. With the preference
    // true, "LongLat" gets rank 1 and "LatLong" rank 2; with false it is the other way round.
    // Without a fourth argument the rank is not touched here.
    const bool longitude_first = arguments.Text(3) == u"LongLat";
    candidate->rank = longitude_first == prefers_longitude_first_ ? 1 : 2;
  }
  *out = candidate.As<ICandidate>();
}

// ---- DirectedOffset ----------------------------------------------------------------------------

namespace {

// The place in units of the reference: on a plane for a projected one, else on a sphere.
void MovePlace(double distance, DistanceUnit unit, double bearing, ISpatialReference* reference,
               double* x, double* y) {
  double meters = 0, radians = 0;
  DistanceToMetersAndRadians(distance, unit, &meters, &radians);
  // Bearings run clockwise from north, but sine and cosine count anticlockwise from east. Bearing
  // 0 becomes 90 degrees and moves y, bearing 90 becomes 0 and moves x.
  const double direction = (bearing - 90) * -kDegree;
  MapUnit map;
  Check(GetSpatialReferenceInfo(reference, &map));
  const double length = map.IsGeographic() ? radians / kDegree : meters / map.size;
  // A degree of longitude shrinks with the cosine of the latitude. At 60 degrees north that is
  // 0.5, so a move of 1 degree of arc to the east adds 2 to x. The latitude of the start counts,
  // as y has not changed yet.
  const double x_scale = map.IsGeographic() ? std::cos(*y * kDegree) : 1;
  *x += std::cos(direction) * length / x_scale;
  *y += std::sin(direction) * length;
}

// Moves a copy of the source's coordinates and makes a new candidate there, in the reference of
// the source's point. A height is carried over unchanged.
ComPtr<ICandidate> OffsetCandidate(double distance, DistanceUnit unit, double bearing,
                                   ICandidate* source) {
  ComPtr<IGeometry> shape;
  Check(source->GetShape(shape.Out()));
  const ComPtr<IPoint> point = shape.As<IPoint>();
  if (!point) throw StatusError{E_NOINTERFACE};
  double x = 0, y = 0, z = 0, score = 0;
  ComPtr<ISpatialReference> reference;
  VARIANT_BOOL has_z = VARIANT_FALSE;
  BString address;
  Check(point->GetXY(&x, &y));
  Check(point->GetSpatialReference(reference.Out()));
  Check(point->GetHasZ(&has_z));
  if (has_z) Check(point->GetZ(&z));
  Check(source->GetScore(&score));
  Check(source->GetMatchAddress(address.Out()));
  String from(Trim(address, u" "));
  // A source without an address is named by its coordinates. This has to come before MovePlace,
  // which overwrites x and y with the new place.
  if (from.empty()) from = FillMessage(1039, {FormatCoordinate(x), FormatCoordinate(y)});

  MovePlace(distance, unit, bearing, reference.Get(), &x, &y);
  const ComPtr<Candidate> moved =
      MakeCandidateAt(x, y, has_z ? std::optional(z) : std::nullopt, reference.Get(), source);
  const String unit_name(NameOfUnits(unit));
  moved->match_address = FillMessage(1040, {Format(ModuleMessage(1043), distance), unit_name,
                                            Format(ModuleMessage(1143), bearing), from});
  moved->score = score;
  Check(moved->SetProperty(u"Distance", Variant(distance)));
  Check(moved->SetProperty(u"Units", Variant(unit_name)));
  Check(moved->SetProperty(u"Bearing", Variant(bearing)));
  return moved.As<ICandidate>();
}

}  // namespace

void DirectedOffset::Run(const PluginArguments& arguments, IPropertySet*, Variant* out) {
  arguments.Expect(4, 4, E_INVALIDARG);
  const double distance = arguments.Number(0);
  const auto unit = static_cast<DistanceUnit>(arguments.Integer(1));
  const double bearing = arguments.Number(2);
  const Variant what = arguments.Single(3);
  if (const ComPtr<ICandidate> candidate = ObjectOf<ICandidate>(what)) {
    *out = OffsetCandidate(distance, unit, bearing, candidate.Get());
    return;
  }
  // What is no candidate must be an array of them. The result is set after the loop, so an entry
  // that is no candidate fails the call without a partial answer.
  const ComPtr<IArray> candidates = ObjectOf<IArray>(what), moved = NewArray();
  if (!candidates) throw StatusError{E_NOINTERFACE};
  ForEachCandidate(candidates.Get(), [&](const ComPtr<ICandidate>& candidate) {
    if (!candidate) throw StatusError{E_NOINTERFACE};
    Check(moved->Add(OffsetCandidate(distance, unit, bearing, candidate.Get()).Get()));
  });
  *out = moved;
}

// ---- CalculatePolygonCentroid ------------------------------------------------------------------

void CalculatePolygonCentroid::ReadParameters(IPropertySet* set) {
  reference_ = ReadLocatorReference(set).reference;
  GetPropertyAsDouble(set, u"KeepAreasFrom", &kept_from_, 0);
}

// By the area's own units: while an index is built, the locator has no reference yet.
bool CalculatePolygonCentroid::IsKept(IGeometry* area) const {
  VARIANT_BOOL is_empty = VARIANT_FALSE;
  Check(area->IsEmpty(&is_empty));
  // The negated comparison also turns away a threshold that is not a number.
  if (!(kept_from_ > 0) || is_empty) return false;
  ComPtr<ISpatialReference> reference;
  ComPtr<IEnvelope> extent;
  MapUnit unit;
  double x_min = 0, y_min = 0, x_max = 0, y_max = 0;
  Check(area->GetSpatialReference(reference.Out()));
  Check(GetSpatialReferenceInfo(reference.Get(), &unit));
  Check(area->GetEnvelope(extent.Out()));
  Check(extent->GetBounds(&x_min, &y_min, &x_max, &y_max));
  // The size is the diagonal of the bounding box, so a long thin area counts by its length. In
  // degrees the width is first shrunk by the latitude of the southern edge: 0.06 wide at 60
  // degrees north counts as 0.03, and with a height of 0.04 the diagonal is 0.05.
  double width = x_max - x_min;
  if (unit.IsGeographic()) width *= std::cos(y_min * kDegree);
  return std::hypot(width, y_max - y_min) >=
         DistanceToMapUnits(kept_from_, DistanceUnit::kMeters, unit);
}

namespace {

// Halfway along a line, or the mean of points that nothing joins. Null for an empty shape.
ComPtr<IPoint> FindMiddle(IPointCollection* points) {
  uint32_t parts = 0, count = 0;
  Check(points->GetCounts(&parts, &count));
  ComPtr<IPoint> middle;
  if (count == 0) return middle;
  // Fewer parts than points means that some part joins two or more. Five points in two parts are
  // treated as a line; three points in three parts are averaged below.
  if (parts < count) {
    points->GetMidpoint(middle.Out());
    return middle;
  }
  std::vector<double> xy(2 * size_t{count});
  Check(points->GetPoints(nullptr, xy.data(), nullptr, nullptr));
  double x = 0, y = 0;
  for (size_t i = 0; i < xy.size(); i += 2) {
    // Every point adds its share at once: (0, 0) and (4, 2) give 0 + 2 and 0 + 1, so (2, 1).
    x += xy[i] / count;
    y += xy[i + 1] / count;
  }
  ComPtr<ISpatialReference> reference;
  Check(points->GetSpatialReference(reference.Out()));
  Check(CreateInstance(kPointClass, middle.Out()));
  Check(middle->SetSpatialReference(reference.Get()));
  Check(middle->SetXY(x, y));
  return middle;
}

}  // namespace

void CalculatePolygonCentroid::Run(const PluginArguments& arguments, IPropertySet*, Variant* out) {
  arguments.Expect(1, 1, E_INVALIDARG);
  const Variant value = arguments.Single(0);
  // The argument may be a shape of the engine or a geometry of the framework. Which it was decides
  // at the end whether the point is wrapped.
  const ComPtr<IPrimitiveShape> shape = ObjectOf<IPrimitiveShape>(value);
  ComPtr<IGeometry> geometry = ObjectOf<IGeometry>(value);
  if (shape) {
    uint32_t points = 0;
    if (shape->GetPointCount(0, &points) == S_OK && points == 1) {
      *out = value;  // already what is asked for: most records of most locators
      return;
    }
    const HRESULT hr =
        ShapeConversion::ToFrameworkGeometry(shape.Get(), reference_.Get(), geometry.Out());
    if (IsReadFailure(hr)) throw StatusError{hr};
  }

  ComPtr<IPoint> point = geometry.As<IPoint>();
  // The order matters for a geometry that offers both interfaces: as an area it gives its label
  // point, as a collection of points it would give the middle that FindMiddle computes.
  if (const ComPtr<IArea> area = geometry.As<IArea>()) {
    if (IsKept(geometry.Get())) {
      *out = value;
      return;
    }
    IsDone(area->GetLabelPoint(point.Out()));
  } else if (const ComPtr<IPointCollection> points = geometry.As<IPointCollection>()) {
    point = FindMiddle(points.Get());
  }
  // No point was found, for example because FindMiddle met an empty shape. A new point without
  // coordinates stands in, so that the caller does not get null.
  if (!point) Check(CreateInstance(kPointClass, point.Out()));
  if (shape) {
    ComPtr<IPrimitiveShape> wrapped;
    Check(WrapFrameworkGeometry(point.Get(), wrapped.Out()));
    *out = wrapped;
  } else {
    *out = point;
  }
}

}  // namespace Vrel
