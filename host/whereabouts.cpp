#include "whereabouts.h"

#include <algorithm>
#include <cctype>
#include <cmath>
#include <iterator>
#include <map>
#include <optional>

#include "interfaces/locators/completer.h"
#include "interfaces/locators/distance_unit.h"
#include "interfaces/locators/locator_extent_info.h"
#include "interfaces/locators/reverse_geocoding.h"
#include "interfaces/locators/reverse_geocoding_properties.h"
#include "platform/data/arrays.h"
#include "platform/geometry/coordinate_system.h"
#include "platform/geometry/geometry.h"
#include "spellings.h"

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

struct Box {
  double west, south, east, north;

  // Whether it may be that of a town or a few.
  bool IsTown() const {
    constexpr double kWidest = 0.3;  // some 25 km; of 259 towns the widest has 20 km
    return east - west <= kWidest && north - south <= kWidest;
  }
  // With `margin` degrees around it.
  Box Grown(double margin) const {
    return {west - margin, south - margin, east + margin, north + margin};
  }
};

struct House {
  Place place;
  std::string street, state;
};

constexpr size_t kFew = 10;          // less than one of so many houses
constexpr double kFarthest = 15000;  // meters from a place to an answer: locators look no further

// Asks locators that have an index of their own. Others may ask services on the web, for which thousands
// of places are too many.
class Asker {
 public:
  Asker() { Must(MakeSpatialReference(kWgs84Text, wgs84_.Out()), "WGS 84 is not known"); }

  static std::vector<ComPtr<ILocator>> Open(const std::vector<std::string>& paths) {
    std::vector<ComPtr<ILocator>> locators;
    for (const std::string& path : paths) {
      const ComPtr<ILocator> locator = OpenLocator(path);
      if (locator.As<ILocatorExtraction2>()) locators.push_back(locator);
    }
    return locators;
  }

  // The answer at a place; null when there is none near.
  ComPtr<IPropertySet> Ask(const ComPtr<ILocator>& locator, const Place& place) const {
    constexpr HRESULT kNothingNear = static_cast<HRESULT>(0x80040217);
    const auto point = CreateObject<IPoint>(kPointClass);
    point->SetSpatialReference(wgs84_.Get());
    point->SetXY(place.lon, place.lat);
    ComPtr<IPropertySet> answer;
    const HRESULT hr =
        locator.As<IReverseGeocoding>()->ReverseGeocode(point.Get(), VARIANT_FALSE, answer.Out());
    // A style may lack the way back.
    if (hr != kNothingNear && hr != E_FAIL) Must(hr, "A locator cannot tell what is at a place");
    return answer;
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

  // Where the data of a locator lie. None for one without an index, or with an empty one.
  std::optional<Box> AreaOf(const ComPtr<ILocator>& locator) const {
    const auto known = locator.As<ILocatorExtentInfo>();
    ComPtr<IEnvelope> box;
    Box area;
    if (!known || Failed(known->GetIndexExtent(box.Out())) || Failed(box->Project(wgs84_.Get())) ||
        Failed(box->GetBounds(&area.west, &area.south, &area.east, &area.north)) ||
        !(area.west <= area.east && area.south <= area.north)) {
      return {};
    }
    return area;
  }

 private:
  ComPtr<ISpatialReference> wgs84_;
};

// Points all over an area, so many that each place has one within `kFarthest`, unless the area is larger
// than the United States.
std::vector<Place> PointsOver(const Box& area) {
  const auto count = [](double degrees) {
    constexpr double kApart = 0.19;  // 21 km
    return static_cast<int>(std::clamp(degrees / kApart + 2, 31.0, 301.0));
  };
  const double width = area.east - area.west, height = area.north - area.south;
  const int columns = count(width * std::cos((area.south + area.north) / 2 * kDegree)),
            rows = count(height);
  std::vector<Place> points;
  for (int row = 0; row < rows; ++row) {
    for (int column = 0; column < columns; ++column) {
      points.push_back(
          {area.west + width * column / (columns - 1), area.south + height * row / (rows - 1)});
    }
  }
  return points;
}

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
std::vector<House> SomeHouses(const Asker& asker, const ComPtr<ILocator>& locator,
                              const Box& area) {
  std::vector<House> houses;
  // Between any address of a town and one of the points lie at most some 800.
  LookWithin(locator, area.IsTown() ? 1000 : kFarthest);
  for (const Place& point : PointsOver(area)) {
    const ComPtr<IPropertySet> address = asker.Ask(locator, point);
    Place place;
    if (asker.ReadPlace(address.Get(), &place)) {
      houses.push_back({place, StreetOf(address.Get()), TextOf(address.Get(), u"State")});
    }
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

// The postal codes in and around an area, with their places.
std::map<String, Place> CodesAround(const Asker& asker, const Box& area,
                                    const std::vector<ComPtr<ILocator>>& locators) {
  std::map<String, Place> codes;
  for (const Place& point : PointsOver(area.Grown(0.1))) {
    for (const ComPtr<ILocator>& locator : locators) {
      const ComPtr<IPropertySet> answer = asker.Ask(locator, point);
      const std::string code = TextOf(answer.Get(), u"Zip");
      Place place;
      if (!code.empty() && asker.ReadPlace(answer.Get(), &place)) {
        codes.try_emplace(ToWide(code), place);
      }
    }
  }
  return codes;
}

// The states or countries that locators name at these houses, if they do so at so many. A few may lie
// elsewhere, as the next town beyond a border.
std::set<String> NamesAt(const Asker& asker, const std::vector<House>& houses,
                         const std::vector<ComPtr<ILocator>>& locators, const char16_t* field,
                         size_t least) {
  std::map<String, size_t> counts;
  for (const House& house : houses) {
    String name;
    for (size_t i = 0; i < locators.size() && name.empty(); ++i) {
      name = ToWide(TextOf(asker.Ask(locators[i], house.place).Get(), field));
    }
    if (!name.empty()) ++counts[name];
  }
  std::set<String> names;
  for (const auto& [name, count] : counts) {
    if (count >= least) names.insert(name);
  }
  return names;
}

}  // namespace

Whereabouts FindWhereabouts(const ComPtr<ILocator>& houses,
                            const std::vector<std::string>& others) {
  // A house may have the code of a post office that is farther away than the next one. Of 343,000 houses
  // in 272 towns 97 of 100 have a code within this many times the distance, and 91 the nearest one.
  constexpr double kFarther = 1.5;
  const Asker asker;
  Whereabouts found;
  const std::optional<Box> area = asker.AreaOf(houses);
  if (!area || !area->IsTown()) return found;
  const std::vector<House> some = SomeHouses(asker, houses, *area);
  const std::vector<ComPtr<ILocator>> locators = Asker::Open(others);
  found.is_town = !some.empty();
  found.towns = TownsOf(asker, some, locators);
  if (!found.is_town || !found.towns.empty()) return found;

  std::vector<ComPtr<ILocator>> places;  // those who know nothing but codes or towns
  std::ranges::remove_copy_if(locators, std::back_inserter(places), KnowsStreets);
  for (const ComPtr<ILocator>& each : places) LookWithin(each, kFarthest);
  found.states = NamesAt(asker, some, places, u"State", some.size() / kFew);
  const std::map<String, Place> codes = CodesAround(asker, *area, places);
  for (const House& house : some) {
    double nearest = 360;
    for (const auto& [code, place] : codes) {
      nearest = std::min(nearest, house.place.DistanceTo(place));
    }
    for (const auto& [code, place] : codes) {
      if (house.place.DistanceTo(place) <= kFarther * nearest) found.codes.insert(code);
    }
  }
  return found;
}

std::set<String> CountriesOf(const ComPtr<ILocator>& houses,
                             const std::vector<std::string>& others) {
  const Asker asker;
  const std::optional<Box> area = asker.AreaOf(houses);
  const std::vector<ComPtr<ILocator>> locators = Asker::Open(others);
  std::set<String> countries;
  if (!area || locators.empty()) return countries;
  for (const ComPtr<ILocator>& each : locators) LookWithin(each, kFarthest);
  const std::vector<House> all = SomeHouses(asker, houses, *area);
  std::map<std::string, std::vector<House>> states;
  for (const House& house : all) states[house.state].push_back(house);
  for (const auto& [state, some] : states) {
    // A single town of Ontario makes a table one of Canada, too. But military post offices, which have no
    // such state, lie in many countries.
    const size_t least = (StateNames().Knows(ToWide(state)) ? some : all).size() / kFew;
    countries.merge(NamesAt(asker, some, locators, u"Country", least));
  }
  if (countries.contains(u"PR")) countries.insert(u"US");  // Puerto Rico has its post
  return countries;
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
