/*
 * Checks the conversion of distances to meters, arcs and map units, the reading of units from
 * names and properties, and the wrapping of longitudes. A unit that is not understood falls back
 * to that of the reference data, and distances in that unit are passed on without conversion.
 */
#include "module/values/units.h"

#include <gtest/gtest.h>

#include "platform/core/create.h"
#include "platform/core/values.h"
#include "platform/data/property_set.h"

namespace Vrel {

namespace {

TEST(Units, ToMetersAndArcs) {
  struct Row {
    const char16_t* name;
    double meters;  // of one unit
  };
  // The rows must stand in the order of the enumeration, as the loop counts the codes from 1 along
  // with them. Inches to miles rest on the foot of 1200/3937 meters, not on 0.3048.
  const Row rows[] = {
      {u"inches", 0.025400050800101603},
      {u"POINTS", 0.025400050800101603 / 72},
      {u"Feet", 0.30480060960121924},
      {u"Yards", 0.9144018288036577},
      {u"Miles", 1609.3472186944375},
      {u"NauticalMiles", 1853.2700025400054},
      {u"Millimeters", 0.001},
      {u"Centimeters", 0.01},
      {u"meters", 1},
      {u"Kilometers", 1000},
      {u"DecimalDegrees", 111194.87222222223},
      {u"Decimeters", 0.1},
  };
  int32_t code = 0;
  for (const Row& row : rows) {
    DistanceUnit unit;
    EXPECT_EQ(UnitsFromName(row.name, &unit), S_OK);
    EXPECT_EQ(static_cast<int32_t>(unit), ++code);
    double meters = 0, radians = 0;
    DistanceToMetersAndRadians(1, unit, &meters, &radians);
    EXPECT_EQ(meters, row.meters) << ToUtf8(row.name);
    // 20015077 meters make 180 degrees, so one of the DecimalDegrees, 111194.87 meters, is an arc
    // of 1 degree or 0.01745 radians.
    EXPECT_DOUBLE_EQ(radians, meters * 180 / 20015077 * 0.017453292519943295);
  }
  DistanceUnit unit;
  // An unknown name is no error but S_FALSE, and the unit is still set.
  EXPECT_EQ(UnitsFromName(u"Furlongs", &unit), S_FALSE);
  EXPECT_EQ(unit, DistanceUnit::kReferenceDataUnits);
}

TEST(Units, OfSpatialReferences) {
  MapUnit degrees, feet;
  ASSERT_EQ(GetSpatialReferenceInfo(MakeSpatialReference(kWgs84Text).Get(), &degrees), S_OK);
  ASSERT_EQ(GetSpatialReferenceInfo(MakeSpatialReference(u"EPSG:2225").Get(), &feet), S_OK);
  EXPECT_TRUE(degrees.IsGeographic());
  EXPECT_FALSE(feet.IsGeographic());
  // 100 / 111194.87 meters per degree gives 0.000899322 degrees.
  EXPECT_NEAR(DistanceToMapUnits(100, DistanceUnit::kMeters, degrees), 0.000899322, 1e-9);
  EXPECT_NEAR(DistanceToMapUnits(1, DistanceUnit::kYards, feet), 3, 1e-9);
  EXPECT_EQ(DistanceToMapUnits(7, DistanceUnit::kReferenceDataUnits, feet), 7);

  // A missing reference and the unknown one both count as degrees of the same size as in WGS84,
  // with S_OK, so callers get a usable unit.
  for (const ComPtr<ISpatialReference>& none :
       {ComPtr<ISpatialReference>(), MakeSpatialReference(kUnknownReferenceText)}) {
    MapUnit unit;
    ASSERT_EQ(GetSpatialReferenceInfo(none.Get(), &unit), S_OK);
    EXPECT_TRUE(unit.IsGeographic());
    EXPECT_DOUBLE_EQ(unit.size, degrees.size);
  }
}

TEST(Units, InProperties) {
  // A code may be a number or a text, and 3.2 counts as 3. Codes outside the range, unknown names
  // and mixtures such as 3 feet give the unit of the reference data. The array gives meters
  // instead, like the missing property below.
  const std::pair<Variant, DistanceUnit> rows[] = {
      {Variant(u"feet"), DistanceUnit::kFeet},
      {Variant(u" 3"), DistanceUnit::kFeet},
      {Variant(3.2), DistanceUnit::kFeet},
      {Variant(u"Furlongs"), DistanceUnit::kReferenceDataUnits},
      {Variant(u"3 feet"), DistanceUnit::kReferenceDataUnits},
      {Variant(14), DistanceUnit::kReferenceDataUnits},
      {Variant(-1), DistanceUnit::kReferenceDataUnits},
      {Variant(), DistanceUnit::kReferenceDataUnits},
      {Variant::Array(SafeArrayCreateVector(VT_I4, 1)), DistanceUnit::kMeters},
  };
  ComPtr<IPropertySet> set = NewPropertySet();
  EXPECT_EQ(GetPropertyAsUnits(set.Get(), u"Unit"), DistanceUnit::kMeters);
  for (const auto& [value, unit] : rows) {
    set->SetProperty(u"Unit", value);
    EXPECT_EQ(GetPropertyAsUnits(set.Get(), u"Unit"), unit);
  }
}

TEST(Units, Longitudes) {
  // Whole turns of 360 are added or taken off until the value lies from -180 to 180: 540 - 360 =
  // 180 and -190 + 360 = 170. Both ends stay as they are, so 180 and -180 are not made one.
  const std::pair<double, double> rows[] = {{181, -179}, {-181, 179},  {360, 0},    {540, 180},
                                            {180, 180},  {-180, -180}, {-190, 170}, {12.5, 12.5}};
  for (auto [given, normal] : rows) EXPECT_EQ(NormalizeLongitude(given), normal) << given;
}

}  // namespace

}  // namespace Vrel
