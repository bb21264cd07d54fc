// Distances with a unit, and the units of a spatial reference.
//
//   MapUnit unit;
//   if (HRESULT hr = GetSpatialReferenceInfo(reference, &unit); Failed(hr)) return hr;
//   double offset = DistanceToMapUnits(20, DistanceUnit::kFeet, unit);
#ifndef MODULE_VALUES_UNITS_H_
#define MODULE_VALUES_UNITS_H_

#include "interfaces/locators/distance_unit.h"
#include "platform/core/text.h"
#include "platform/geometry/coordinate_system.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

struct IPropertySet;

// In any letter case. An unknown name gives S_FALSE and kReferenceDataUnits.
HRESULT UnitsFromName(std::u16string_view name, DistanceUnit* out);
// "ReferenceDataUnits" for a number that is none of them.
std::u16string_view NameOfUnits(DistanceUnit unit);
// A name or a code, which may be written as text. All else gives kReferenceDataUnits.
DistanceUnit VariantToUnits(const VARIANT& value);
// Of a property; kMeters when it is absent or an array.
DistanceUnit GetPropertyAsUnits(IPropertySet* set, const char16_t* name);

// The same distance in meters and as an arc of the earth.
void DistanceToMetersAndRadians(double value, DistanceUnit unit, double* meters, double* radians);

// What one unit of the coordinates is.
struct MapUnit {
  ISpatialReference::Kind kind = ISpatialReference::kGeographic;  // never kUnknown
  double size = kDegree;                                          // radians; projected: meters
  bool IsGeographic() const { return kind == ISpatialReference::kGeographic; }
};
// No reference, or an unknown one, counts as degrees.
HRESULT GetSpatialReferenceInfo(ISpatialReference* reference, MapUnit* out);

double DistanceToMapUnits(double value, DistanceUnit from, const MapUnit& to);

// Brought into -180 to 180.
double NormalizeLongitude(double degrees);

// Between two places in map units, degrees as long as those from north to south. The way across the
// date line may be the shorter one.
double DistanceBetween(double x, double y, double to_x, double to_y, bool is_geographic);

// One address may have two places so near each other: two sources place a house differently, and
// where two blocks meet, both may begin with its number.
constexpr double kOneHouseMeters = 200;
// Not a number where one of them is no point or lies nowhere.
double MetersBetween(IGeometry* one, IGeometry* other);

}  // namespace Vrel

#endif  // MODULE_VALUES_UNITS_H_
