#include "engine/plugins/interpolate.h"

#include <algorithm>

#include "engine/plugins/shapes.h"
#include "module/shapes/shape_conversion.h"
#include "module/values/properties.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace {

// From 0 to 1. What is no number counts as 0.
double PositionOf(const Variant& percent) {
  if (percent.Kind() == VT_EMPTY) return 0.5;
  const double number = ToKind(percent, VT_R8).dblVal;
  return number > 0 ? std::min(number, 100.0) / 100 : 0;
}

void WriteExtent(const XYExtent& street, const LinePoint& house, double padding,
                 IPropertySet* results) {
  results->SetProperty(u"MinX", Variant(std::min(house.x, street.x_min) - padding));
  results->SetProperty(u"MinY", Variant(std::min(house.y, street.y_min) - padding));
  results->SetProperty(u"MaxX", Variant(std::max(house.x, street.x_max) + padding));
  results->SetProperty(u"MaxY", Variant(std::max(house.y, street.y_max) + padding));
}

// A house may be an area: it stands at a point within. Null for an area that has none.
ComPtr<IPrimitiveShape> PointWithin(IPrimitiveShape* shape) {
  ComPtr<IGeometry> geometry;
  ComPtr<IPoint> point;
  ComPtr<IPrimitiveShape> wrapped;
  Check(ShapeConversion::ToFrameworkGeometry(shape, nullptr, geometry.Out()));
  const ComPtr<IArea> area = geometry.As<IArea>();
  if (area && IsDone(area->GetLabelPoint(point.Out()))) {
    Check(WrapFrameworkGeometry(point.Get(), wrapped.Out()));
  }
  return wrapped;
}

}  // namespace

void Interpolate::ReadParameters(IPropertySet* set) {
  MapUnit unit;
  Check(GetSpatialReferenceInfo(ReadSpatialReferenceProperty(set).Get(), &unit));
  settings_ = ReadStreetOffsets(set, unit);
  geographic_ = unit.IsGeographic();
  auto read_padding = [&](const char16_t* name, double absent) {
    double meters = 0;
    GetPropertyAsDouble(set, name, &meters, absent);
    return DistanceToMapUnits(meters, DistanceUnit::kMeters, unit);
  };
  point_padding_ = read_padding(u"OutExtentPaddingMeters:Point", 111.111);
  polyline_padding_ = read_padding(u"OutExtentPaddingMeters:Polyline", 11.1111);
}

void Interpolate::Run(const PluginArguments& arguments, IPropertySet* results, Variant* out) {
  arguments.Expect(3, 5);
  ComPtr<IPrimitiveShape> street;
  Check(ShapeFromValue(arguments.OrEmpty(0), street.Out()));
  const double position = PositionOf(arguments.OrEmpty(1));
  LineOffsets offsets = settings_.offsets;
  const int side = settings_.Side(VariantToText(arguments.OrEmpty(2)));
  if (arguments.count() > 3) offsets.side = ToKind(arguments.OrEmpty(3), VT_R8).dblVal;
  if (arguments.count() > 4) offsets.end = ToKind(arguments.OrEmpty(4), VT_R8).dblVal;
  offsets.side *= side;
  if (side == 0 && IsArea(street.Get())) {
    if (const ComPtr<IPrimitiveShape> point = PointWithin(street.Get())) street = point;
  }

  LinePoint house;
  XYExtent extent;
  const HRESULT hr = InterpolateAlongLine(street.Get(), position, offsets, geographic_, &house,
                                          results ? &extent : nullptr);
  Check(hr);
  if (hr == S_FALSE) {
    *out = MakeObject<LE::PrimitiveShapePoint>(std::nullopt);
    return;
  }
  if (results) {
    uint32_t points = 0;
    Check(street->GetPointCount(0, &points));
    WriteExtent(extent, house, points < 2 ? point_padding_ : polyline_padding_, results);
  }

  ComPtr<ICoordref> reference;
  Check(street->GetCoordref(reference.Out()));
  VARIANT_BOOL has_z = VARIANT_FALSE, has_m = VARIANT_FALSE;
  if (reference) {
    Check(reference->HasZ(&has_z));
    Check(reference->HasM(&has_m));
  }
  LE::PointValues point{house.x, house.y, std::nullopt, std::nullopt};
  if (has_z) point.z = house.z;
  if (has_m) point.m = 0;
  *out = MakeObject<LE::PrimitiveShapePoint>(point, std::move(reference));
}

}  // namespace Vrel
