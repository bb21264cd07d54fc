// Where the houses of a table lie that does not say it itself, as other locators tell it.
//
//   const Neighbours neighbours({OpenLocator("Streets"), OpenLocator("Codes")});
//   const Whereabouts around = neighbours.Find(OpenLocator("Parcels"));
//   if (around.is_town && around.towns.empty()) …    // nobody knows their streets
#ifndef HOST_WHEREABOUTS_H_
#define HOST_WHEREABOUTS_H_

#include <set>
#include <vector>

#include "library.h"

namespace Host {

// What nobody can tell is empty.
struct Whereabouts {
  bool is_town = false;  // false when the houses are too far apart for a town or a few
  StringArray towns;     // of those who know their streets
  // The beginnings of the postal codes that the houses may have: "02139" or "N1H" in a town, "02" or "N" in a
  // wider area. And their states and countries, as "ME" or "Maine".
  std::set<String> codes, states, countries;
};

// Locators that tell of each other's data what they know. Only those with an index of their own are asked: others
// may ask services on the web, for which thousands of places are too many.
class Neighbours {
 public:
  explicit Neighbours(const std::vector<ComPtr<ILocator>>& locators);
  Whereabouts Find(const ComPtr<ILocator>& houses) const;

 private:
  std::vector<ComPtr<ILocator>> streets_;  // those who know them
  std::vector<ComPtr<ILocator>> places_;   // those who know nothing but codes or towns
};

// Whether a locator answers with houses or streets, not only with the places of codes or towns.
bool KnowsStreets(const ComPtr<ILocator>& locator);

}  // namespace Host

#endif  // HOST_WHEREABOUTS_H_
