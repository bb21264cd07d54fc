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

constexpr double kBeside = 100, kFarthest = 15000;  // meters from a place to an answer

void LookWithin(const ComPtr<ILocator>& locator, double meters) {
  const auto settings = locator.As<IReverseGeocodingProperties>();
  if (!settings) return;
  settings->SetReverseDistance(meters);
  settings->SetReverseDistanceUnits(static_cast<int32_t>(DistanceUnit::kMeters));
}

ISpatialReference* Wgs84() {
  static const ComPtr<ISpatialReference> wgs84 = [] {
    ComPtr<ISpatialReference> made;
    Must(MakeSpatialReference(kWgs84Text, made.Out()), "WGS 84 is not known");
    return made;
  }();
  return wgs84.Get();
}

// What is known of a place; empty without an answer.
struct Address {
  Address() = default;
  Address(const ComPtr<ILocator>& locator, const Place& at) {
    constexpr HRESULT kNothingNear = static_cast<HRESULT>(0x80040217);
    const auto point = CreateObject<IPoint>(kPointClass);
    point->SetSpatialReference(Wgs84());
    point->SetXY(at.lon, at.lat);
    ComPtr<IPropertySet> answer;
    const HRESULT hr =
        locator.As<IReverseGeocoding>()->ReverseGeocode(point.Get(), VARIANT_FALSE, answer.Out());
    // A style may lack the way back.
    if (hr != kNothingNear && hr != E_FAIL) Must(hr, "A locator cannot tell what is at a place");
    Variant shape;
    if (!answer || Failed(answer->GetProperty(u"Shape", shape.Out())) ||
        shape.Kind() != VT_UNKNOWN) {
      return;
    }
    const auto found = QueryFor<IPoint>(shape.Get().punkVal);
    is_found =
        found && Succeeded(found->Project(Wgs84())) && found->GetXY(&place.lon, &place.lat) == S_OK;
    if (!is_found) return;
    const auto read = [&](const char16_t* name) { return ToWide(TextOf(answer.Get(), name)); };
    street = read(u"Street");
    // "N Main St" without the number of the house.
    if (!street.empty() && IsDigit(street[0])) street.erase(0, street.find(u' '));
    town = read(u"City");
    code = read(u"Zip");
    state = read(u"State");
    country = read(u"Country");
  }

  bool is_found = false;
  Place place = {};
  String street, town, code, state, country;
};

// Where the data of a locator lie. None for one without an index, or with an empty one.
std::optional<Box> AreaOf(const ComPtr<ILocator>& locator) {
  const auto known = locator.As<ILocatorExtentInfo>();
  ComPtr<IEnvelope> box;
  Box area;
  if (!known || Failed(known->GetIndexExtent(box.Out())) || Failed(box->Project(Wgs84())) ||
      Failed(box->GetBounds(&area.west, &area.south, &area.east, &area.north)) ||
      !(area.west <= area.east && area.south <= area.north)) {
    return {};
  }
  return area;
}

// Points all over an area, so many that even the District of Columbia has one, unless it is that of a whole
// country: then each place has one within `kFarthest`.
std::vector<Place> PointsOver(const Box& area) {
  const auto count = [](double degrees) {
    constexpr double kApart = 0.1;  // 11 km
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

// Some of a locator's houses, from all parts of its area.
std::vector<Address> SomeHouses(const ComPtr<ILocator>& locator, const Box& area) {
  std::vector<Address> houses;
  // Between any address of a town and one of the points lie at most some 800.
  LookWithin(locator, area.IsTown() ? 1000 : kFarthest);
  for (const Place& point : PointsOver(area)) {
    Address house(locator, point);
    if (house.is_found) houses.push_back(std::move(house));
  }
  return houses;
}

// What stands in `Whereabouts::codes` for a code.
String BeginningOf(const String& code, bool is_town) {
  const bool is_number = !code.empty() && IsDigit(code[0]);
  return code.substr(0, is_town ? (is_number ? 5 : 3) : (is_number ? 2 : 1));
}

// The codes that houses may have by the places of all codes around. A house may have that of a post office which
// is farther away than the next one: of 343,000 houses in 272 towns 97 of 100 have a code within this many
// times the distance, and 91 the nearest one.
std::set<String> CodesNear(const std::vector<Address>& houses, const Box& area,
                           const std::vector<ComPtr<ILocator>>& locators) {
  constexpr double kFarther = 1.5;
  std::map<String, Place> all;
  for (const Place& point : PointsOver(area.Grown(0.1))) {
    for (const ComPtr<ILocator>& locator : locators) {
      const Address known(locator, point);
      if (!known.code.empty()) all.try_emplace(BeginningOf(known.code, true), known.place);
    }
  }
  std::set<String> codes;
  for (const Address& house : houses) {
    double nearest = 360;
    for (const auto& [code, place] : all) {
      nearest = std::min(nearest, house.place.DistanceTo(place));
    }
    for (const auto& [code, place] : all) {
      if (house.place.DistanceTo(place) <= kFarther * nearest) codes.insert(code);
    }
  }
  return codes;
}

// The towns of these houses by what others tell of each. None when they only know some of the area, such as a
// town beside it.
StringArray TownsOf(const std::vector<Address>& houses, const std::vector<Address>& told) {
  std::map<String, size_t> counts;
  size_t known = 0;
  for (size_t i = 0; i < houses.size(); ++i) {
    known += !told[i].town.empty();
    // Beyond a border it is another one.
    if (!told[i].town.empty() && told[i].street == houses[i].street) ++counts[told[i].town];
  }
  StringArray towns;
  if (3 * known < 2 * houses.size()) return towns;
  for (const auto& [town, count] : counts) {
    if (200 * count >= houses.size()) towns.push_back(town);  // else a road along the border
  }
  return towns;
}

// The codes or states that others tell. None when they only know some of the houses: the rest may lie elsewhere,
// less so in a town.
std::set<String> AllOf(const std::vector<Address>& told, String Address::*field, bool is_town) {
  std::set<String> values;
  for (const Address& each : told) values.insert(each.*field);
  values.erase(u"");
  const auto unknown = static_cast<size_t>(std::ranges::count(told, String(), field));
  return (is_town ? 3 : 10) * unknown > told.size() ? std::set<String>() : values;
}

// A single town of Ontario makes a table one of Canada, too.
std::set<String> CountriesOf(const std::vector<Address>& houses, const std::vector<Address>& told) {
  std::map<String, StringArray> by_state;
  for (size_t i = 0; i < houses.size(); ++i) {
    if (!told[i].country.empty()) by_state[houses[i].state].push_back(told[i].country);
  }
  std::set<String> countries;
  for (const auto& [state, named] : by_state) {
    // A state lies in one country, and some of its houses beside another one. Military post offices, which
    // have no such state, lie in many.
    const size_t least = StateNames().Knows(state) ? named.size() / 2 : houses.size() / 10;
    for (const String& country : std::set<String>(named.begin(), named.end())) {
      const auto count = static_cast<size_t>(std::ranges::count(named, country));
      if (count >= least) countries.insert(country);
    }
  }
  if (countries.contains(u"PR")) countries.insert(u"US");  // Puerto Rico has its post
  return countries;
}

}  // namespace

Neighbours::Neighbours(const std::vector<ComPtr<ILocator>>& locators) {
  for (const ComPtr<ILocator>& each : locators) {
    if (each.As<ILocatorExtraction2>()) (KnowsStreets(each) ? streets_ : places_).push_back(each);
  }
}

Whereabouts Neighbours::Find(const ComPtr<ILocator>& locator) const {
  const std::optional<Box> area = AreaOf(locator);
  if (!area) return {};
  const std::vector<Address> houses = SomeHouses(locator, *area);
  for (const ComPtr<ILocator>& each : streets_) LookWithin(each, kBeside);
  for (const ComPtr<ILocator>& each : places_) LookWithin(each, kFarthest);

  std::vector<Address> told;  // of each house, by all together
  for (const Address& house : houses) {
    Address& all = told.emplace_back();
    const auto ask = [&](const ComPtr<ILocator>& other) {
      const Address known(other, house.place);
      if (all.code.empty()) all.code = known.code;
      if (all.state.empty()) all.state = known.state;
      if (all.country.empty()) all.country = known.country;
      return known;
    };
    for (const ComPtr<ILocator>& each : streets_) {
      const Address known = ask(each);
      if (!all.town.empty() || known.street.empty()) continue;
      all.street = known.street;
      all.town = known.town;
    }
    for (const ComPtr<ILocator>& each : places_) ask(each);
  }

  Whereabouts found;
  found.is_town = area->IsTown() && !houses.empty();
  if (found.is_town) found.towns = TownsOf(houses, told);
  for (const String& code : AllOf(told, &Address::code, found.is_town)) {
    found.codes.insert(BeginningOf(code, found.is_town));
  }
  if (found.is_town && !found.codes.empty()) found.codes.merge(CodesNear(houses, *area, places_));
  found.states = AllOf(told, &Address::state, found.is_town);
  // How people write the states of other countries nobody knows.
  const auto is_known = [](const String& state) { return StateNames().Knows(state); };
  if (std::ranges::none_of(found.states, is_known)) found.states.clear();
  found.countries = CountriesOf(houses, told);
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
