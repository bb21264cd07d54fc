// The units in which hosts give distances.
#ifndef INTERFACES_LOCATORS_DISTANCE_UNIT_H_
#define INTERFACES_LOCATORS_DISTANCE_UNIT_H_

#include <cstdint>

namespace Vrel {

// Numbers as stored; names as in "Feet".
enum class DistanceUnit : int32_t {
  kReferenceDataUnits = 0,  // already in the units of the data: never converted
  kInches = 1,
  kPoints = 2,
  kFeet = 3,
  kYards = 4,
  kMiles = 5,
  kNauticalMiles = 6,
  kMillimeters = 7,
  kCentimeters = 8,
  kMeters = 9,
  kKilometers = 10,
  kDecimalDegrees = 11,
  kDecimeters = 12,
};

}  // namespace Vrel

#endif  // INTERFACES_LOCATORS_DISTANCE_UNIT_H_
