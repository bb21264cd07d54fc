// Where the houses of a table lie that does not name their town, as other locators tell it.
//
//   const Whereabouts around = FindWhereabouts(OpenLocator("Parcels"), {"Streets", "Codes"});
//   if (around.is_town && around.towns.empty()) …    // nobody knows their streets
#ifndef HOST_WHEREABOUTS_H_
#define HOST_WHEREABOUTS_H_

#include <set>
#include <string>
#include <vector>

#include "library.h"

namespace Host {

struct Whereabouts {
  bool is_town = false;  // false when the houses are too far apart for a town or a few
  StringArray towns;     // of those who know their streets
  // The postal codes that houses there may have, and their states, as "ME" or "Maine". Only without towns,
  // and from those who know nothing but codes or towns.
  std::set<String> codes, states;
};
Whereabouts FindWhereabouts(const ComPtr<ILocator>& houses, const std::vector<std::string>& others);

// The countries in which a locator's data lie, as the others write them. None when nobody can tell.
std::set<String> CountriesOf(const ComPtr<ILocator>& houses,
                             const std::vector<std::string>& others);

// Whether a locator answers with houses or streets, not only with the places of codes or towns.
bool KnowsStreets(const ComPtr<ILocator>& locator);

}  // namespace Host

#endif  // HOST_WHEREABOUTS_H_
