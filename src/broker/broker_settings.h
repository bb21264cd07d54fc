// What the properties of a broker say, beside those of every composite locator.
//
//   separator_list = ,                          BrokerDataFolder = Recognition
//   CL.AddrTypePriority = PointAddress, …       CategoryPath = Categories.xml
//   Category.Address = Address                  RankedLocatorsLimit = 5
//
// Each reader below takes one setting of several values. None knows the broker.
#ifndef BROKER_BROKER_SETTINGS_H_
#define BROKER_BROKER_SETTINGS_H_

#include <map>

#include "broker/candidate_order.h"

namespace Vrel {

struct IPropertySet;

// What a request can ask for by "category".
enum CategoryClass : int32_t {
  kPopulatedPlaces = 0,
  kPostalAreas = 3,
  kAddresses = 5,
  kPointsOfInterest = 10,
  kCoordinateSystems = 100,
};
using CategoryClasses = std::map<String, int32_t>;  // by the category's name in capitals

struct BrokerSettings {
  String separators = u" ";       // between the words of a request
  int32_t matcher_version = 202;  // 202, 210 or 260: what the recognition data allow

  bool use_heuristic = false;  // for tables
  uint32_t heuristic_threshold = 70;
  uint32_t heuristic_minimum_match = 30;

  AddressTypeRanks address_types;  // in the order of the candidates
  CategoryClasses categories;
  bool allows_tests = false;  // requests can ask how the broker decides
};

// "Type", "Type," or "Type,7"; the first entry ranks highest and the last one of a type counts.
// E_FAIL for any other entry, and the old ranks stay.
HRESULT ReadAddressTypePriorities(const StringArray& entries, AddressTypeRanks* out);

// The names of "Category.Address" and the four other properties. Of several properties with one
// name the last class counts.
void ReadCategoryNames(IPropertySet* properties, CategoryClasses* out);

}  // namespace Vrel

#endif  // BROKER_BROKER_SETTINGS_H_
