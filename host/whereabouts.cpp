#include "whereabouts.h"

#include <algorithm>
#include <cctype>
#include <cmath>
#include <map>

#include "interfaces/locators/completer.h"
#include "interfaces/locators/distance_unit.h"
#include "interfaces/locators/locator_extent_info.h"
#include "interfaces/locators/reverse_geocoding.h"
#include "interfaces/locators/reverse_geocoding_properties.h"
#include "platform/data/arrays.h"
#include "platform/geometry/coordinate_system.h"
#include "platform/geometry/geometry.h"

namespace Host {

namespace {

// In degrees.
struct Place {
  double lon, lat;

  // In degrees of latitude.
  double DistanceTo(const Place& other) const {
    return std::hypot((lon - other.lon) * std::cos(lat * kDegree), lat - other.lat);
  }
};

struct House {
  Place place;
  std::string street;
};

struct Code {
  Place place;
  String state;
};

// Asks locators what is at a place.
class Asker {
 public:
  Asker() { MakeSpatialReference(kWgs84Text, wgs84_.Out()); }

  // The answer at a place; null when there is none near.
  ComPtr<IPropertySet> Ask(const ComPtr<ILocator>& locator, const Place& place) const {
    const auto reverse = locator.As<IReverseGeocoding>();
    const auto point = CreateObject<IPoint>(kPointClass);
    point->SetSpatialReference(wgs84_.Get());
    point->SetXY(place.lon, place.lat);
    ComPtr<IPropertySet> answer;
    return reverse && reverse->ReverseGeocode(point.Get(), VARIANT_FALSE, answer.Out()) == S_OK
               ? answer
               : nullptr;
  }

  // False for an answer without a place, and for none.
  bool ReadPlace(IPropertySet* answer, Place* place) const {
    Variant shape;
    if (!answer || Failed(answer->GetProperty(u"Shape", shape.Out())) ||
        shape.Kind() != VT_UNKNOWN) {
      return false;
    }
    const auto point = QueryFor<IPoint>(shape.Get().punkVal);
    return point && Succeeded(point->Project(wgs84_.Get())) &&
           point->GetXY(&place->lon, &place->lat) == S_OK;
  }

  // Points all over the area of a locator and `margin` degrees around it. None when it is too wide for a
  // town or a few.
  std::vector<Place> PointsOver(const ComPtr<ILocator>& locator, double margin) const {
    constexpr double kWidest = 0.3;  // degrees, some 25 km; of 259 towns the widest has 20 km
    constexpr int kColumns = 31;
    const auto known = locator.As<ILocatorExtentInfo>();
    ComPtr<IEnvelope> box;
    double west = 0, south = 0, east = 0, north = 0;
    std::vector<Place> points;
    if (!known || Failed(known->GetIndexExtent(box.Out())) || Failed(box->Project(wgs84_.Get())) ||
        Failed(box->GetBounds(&west, &south, &east, &north)) || east - west > kWidest ||
        north - south > kWidest) {
      return points;
    }
    const double width = east - west + 2 * margin, height = north - south + 2 * margin;
    for (int at = 0; at < kColumns * kColumns; ++at) {
      points.push_back({west - margin + width * (at % kColumns) / (kColumns - 1),
                        south - margin + height * (at / kColumns) / (kColumns - 1)});
    }
    return points;
  }

 private:
  ComPtr<ISpatialReference> wgs84_;
};

void LookWithin(const ComPtr<ILocator>& locator, double meters) {
  const auto settings = locator.As<IReverseGeocodingProperties>();
  if (!settings) return;
  settings->SetReverseDistance(meters);
  settings->SetReverseDistanceUnits(static_cast<int32_t>(DistanceUnit::kMeters));
}

// The street of an answer at a place, as "N Main St" without the number of the house.
std::string StreetOf(IPropertySet* answer) {
  const std::string street = TextOf(answer, u"Street");
  return std::isdigit(static_cast<uint8_t>(street[0]))
             ? street.substr(std::min(street.find(' '), street.size()))
             : street;
}

// Some of a locator's houses, from all parts of its area.
std::vector<House> SomeHouses(const Asker& asker, const ComPtr<ILocator>& locator) {
  std::vector<House> houses;
  LookWithin(locator, 1000);  // at most some 800 lie between any address and one of the points
  for (const Place& point : asker.PointsOver(locator, 0)) {
    const ComPtr<IPropertySet> address = asker.Ask(locator, point);
    Place place;
    if (asker.ReadPlace(address.Get(), &place)) houses.push_back({place, StreetOf(address.Get())});
  }
  return houses;
}

// The towns of these houses, as locators call them that know their streets. None when they only know
// some of the area, such as a town beside it.
StringArray TownsOf(const Asker& asker, const std::vector<House>& houses,
                    const std::vector<ComPtr<ILocator>>& locators) {
  std::map<std::string, size_t> counts;
  size_t known = 0;
  for (const House& house : houses) {
    std::string town;
    for (size_t i = 0; i < locators.size() && town.empty(); ++i) {
      const ComPtr<IPropertySet> answer = asker.Ask(locators[i], house.place);
      const std::string street = StreetOf(answer.Get());
      if (!street.empty()) town = TextOf(answer.Get(), u"City");
      // Beyond a border it is another one.
      if (!town.empty() && street == house.street) ++counts[town];
    }
    known += !town.empty();
  }
  StringArray towns;
  if (3 * known < 2 * houses.size()) return towns;
  for (const auto& [town, count] : counts) {
    if (200 * count >= houses.size())
      towns.push_back(ToWide(town));  // else a road along the border
  }
  return towns;
}

// The postal codes in and around the area of a locator.
std::map<String, Code> CodesAround(const Asker& asker, const ComPtr<ILocator>& houses,
                                   const std::vector<ComPtr<ILocator>>& locators) {
  std::map<String, Code> codes;
  const std::vector<Place> points = asker.PointsOver(houses, 0.1);
  for (const ComPtr<ILocator>& locator : locators) {
    if (KnowsStreets(locator)) continue;
    LookWithin(locator, 15000);
    for (const Place& point : points) {
      const ComPtr<IPropertySet> answer = asker.Ask(locator, point);
      const std::string code = TextOf(answer.Get(), u"Zip");
      Place place;
      if (code.empty() || !asker.ReadPlace(answer.Get(), &place)) continue;
      codes.try_emplace(ToWide(code), place, ToWide(TextOf(answer.Get(), u"State")));
    }
  }
  return codes;
}

}  // namespace

Whereabouts FindWhereabouts(const ComPtr<ILocator>& houses,
                            const std::vector<std::string>& others) {
  // A house may have the code of a post office that is farther away than the next one. Of 343,000 houses
  // in 272 towns 97 of 100 have a code within this many times the distance, and 91 the nearest one.
  constexpr double kFarther = 1.5;
  const Asker asker;
  const std::vector<House> some = SomeHouses(asker, houses);
  std::vector<ComPtr<ILocator>> locators;
  for (const std::string& path : others) locators.push_back(OpenLocator(path));
  Whereabouts found{!some.empty(), TownsOf(asker, some, locators), {}, {}};
  if (!found.is_town || !found.towns.empty()) return found;

  const std::map<String, Code> codes = CodesAround(asker, houses, locators);
  for (const House& house : some) {
    double nearest = 360;
    for (const auto& [code, at] : codes) {
      nearest = std::min(nearest, house.place.DistanceTo(at.place));
    }
    for (const auto& [code, at] : codes) {
      if (house.place.DistanceTo(at.place) > kFarther * nearest) continue;
      found.codes.insert(code);
      if (at.state.size() == 2) found.states.insert(at.state);
    }
  }
  return found;
}

bool KnowsStreets(const ComPtr<ILocator>& locator) {
  const auto reader = locator.As<ICategoryHierarchyReader>();
  ComPtr<IArray> categories;
  if (!reader || Failed(reader->GetCategoryHierarchy(categories.Out()))) return true;
  const int32_t count = CountOf(categories.Get());
  for (int32_t i = 0; i < count; ++i) {
    ComPtr<IUnknown> category;
    categories->Element(i, category.Out());
    if (TextOf(category.As<IPropertySet>().Get(), u"name") == "Address") return true;
  }
  return count == 0;
}

}  // namespace Host
