#include "module/values/units.h"

#include <cmath>
#include <limits>

#include "module/values/variants.h"
#include "platform/data/property_set.h"
#include "platform/geometry/coordinate_system.h"

namespace Vrel {

namespace {

constexpr double kInch = 0.025400050800101603;  // 1 / 39.37 m
constexpr double kHalfMeridian = 20015077;      // meters

constexpr std::u16string_view kUnitNames[] = {u"ReferenceDataUnits",
                                              u"Inches",
                                              u"Points",
                                              u"Feet",
                                              u"Yards",
                                              u"Miles",
                                              u"NauticalMiles",
                                              u"Millimeters",
                                              u"Centimeters",
                                              u"Meters",
                                              u"Kilometers",
                                              u"DecimalDegrees",
                                              u"Decimeters"};

}  // namespace

HRESULT UnitsFromName(std::u16string_view name, DistanceUnit* out) {
  *out = DistanceUnit::kReferenceDataUnits;
  int32_t code = 0;
  for (std::u16string_view unit : kUnitNames) {
    if (CompareNoCase(name, unit) == 0) {
      *out = static_cast<DistanceUnit>(code);
      return S_OK;
    }
    ++code;
  }
  return S_FALSE;
}

std::u16string_view NameOfUnits(DistanceUnit unit) {
  const auto code = static_cast<uint32_t>(unit);
  return kUnitNames[code < std::size(kUnitNames) ? code : 0];
}

DistanceUnit VariantToUnits(const VARIANT& value) {
  Variant code;
  const String text = value.vt == VT_BSTR ? VariantToText(value) : String();
  const std::u16string_view start = TrimLeft(text);
  const bool may_be_number = value.vt != VT_BSTR || (!start.empty() && IsDigit(start[0]));
  if (may_be_number && Succeeded(VariantChangeType(code.Out(), &value, VT_I4))) {
    const int32_t number = code.Get().lVal;
    const bool known = number >= 0 && number < static_cast<int32_t>(std::size(kUnitNames));
    return known ? static_cast<DistanceUnit>(number) : DistanceUnit::kReferenceDataUnits;
  }
  DistanceUnit unit;
  UnitsFromName(text, &unit);
  return unit;
}

DistanceUnit GetPropertyAsUnits(IPropertySet* set, const char16_t* name) {
  Variant value;
  const bool absent = !set || Failed(set->GetProperty(name, value.Out()));
  return absent || (value.Kind() & VT_ARRAY) ? DistanceUnit::kMeters : VariantToUnits(value);
}

void DistanceToMetersAndRadians(double value, DistanceUnit unit, double* meters, double* radians) {
  // The order of the operations decides the last bits.
  switch (unit) {
    case DistanceUnit::kInches:
      value = value * kInch;
      break;
    case DistanceUnit::kPoints:
      value = value * kInch / 72;
      break;
    case DistanceUnit::kFeet:
      value = value * 12 * kInch;
      break;
    case DistanceUnit::kYards:
      value = value * 36 * kInch;
      break;
    case DistanceUnit::kMiles:
      value = value * 63360 * kInch;
      break;
    case DistanceUnit::kNauticalMiles:
      value = value * 72963.24 * kInch;
      break;
    case DistanceUnit::kMillimeters:
      value = value / 1000;
      break;
    case DistanceUnit::kCentimeters:
      value = value / 100;
      break;
    case DistanceUnit::kKilometers:
      value = value * 1000;
      break;
    case DistanceUnit::kDecimalDegrees:
      value = value * 111194.87222222223;
      break;
    case DistanceUnit::kDecimeters:
      value = value / 10;
      break;
    default:
      break;
  }
  *meters = value;
  *radians = value * 180 / kHalfMeridian * kDegree;
}

HRESULT GetSpatialReferenceInfo(ISpatialReference* reference, MapUnit* out) {
  *out = {};
  int32_t kind = 0;
  double size = 0;
  if (!reference) return S_OK;
  if (HRESULT hr = reference->GetKind(&kind, &size); Failed(hr)) return hr;
  if (kind == ISpatialReference::kUnknown) return S_OK;
  *out = {static_cast<ISpatialReference::Kind>(kind), size};
  return S_OK;
}

double DistanceToMapUnits(double value, DistanceUnit from, const MapUnit& to) {
  if (from == DistanceUnit::kReferenceDataUnits) return value;
  double meters, radians;
  DistanceToMetersAndRadians(value, from, &meters, &radians);
  return (to.IsGeographic() ? radians : meters) / to.size;
}

double NormalizeLongitude(double degrees) {
  if (std::isinf(degrees)) return degrees;  // lies nowhere
  const double rest = std::fmod(degrees, 360);
  return rest < -180 ? rest + 360 : rest > 180 ? rest - 360 : rest;
}

double DistanceBetween(double x, double y, double to_x, double to_y, bool is_geographic) {
  if (!is_geographic) return std::hypot(to_x - x, to_y - y);
  return std::hypot(std::remainder(to_x - x, 360) * std::cos((to_y + y) / 2 * kDegree), to_y - y);
}

double MetersBetween(IGeometry* one, IGeometry* other) {
  const auto from = QueryFor<IPoint>(one), to = QueryFor<IPoint>(other);
  double x = 0, y = 0, to_x = 0, to_y = 0;
  ComPtr<ISpatialReference> reference;
  MapUnit unit;
  if (!from || !to || from->GetXY(&x, &y) != S_OK || to->GetXY(&to_x, &to_y) != S_OK ||
      Failed(from->GetSpatialReference(reference.Out())) ||
      Failed(GetSpatialReferenceInfo(reference.Get(), &unit))) {
    return std::numeric_limits<double>::quiet_NaN();
  }
  return DistanceBetween(x, y, to_x, to_y, unit.IsGeographic()) /
         DistanceToMapUnits(1, DistanceUnit::kMeters, unit);
}

}  // namespace Vrel
