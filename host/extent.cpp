#include "extent.h"

#include <cmath>
#include <cstdio>

#include "library.h"

namespace Host {

namespace {

constexpr double kFar = 10;  // degrees; towns, and most states, are smaller

// As in "69.2° W".
std::string Degrees(double value, char positive, char negative) {
  char text[32];
  std::snprintf(text, sizeof(text), "%.3f", std::abs(value));
  std::string shown = text;
  shown.erase(shown.find_last_not_of('0') + 1);
  if (shown.ends_with('.')) shown.pop_back();
  return shown + "° " + (value < 0 ? negative : positive);
}
std::string Longitude(double value) { return Degrees(value, 'E', 'W'); }
std::string Latitude(double value) { return Degrees(value, 'N', 'S'); }

}  // namespace

std::string PlaceText(double lon, double lat) { return Longitude(lon) + " and " + Latitude(lat); }

void Extent::Ends::Add(double lon, double lat, int row) {
  const bool is_first = west.row == 0;
  if (is_first || lon < west.degrees) west = {lon, row};
  if (is_first || lon > east.degrees) east = {lon, row};
  if (is_first || lat < south.degrees) south = {lat, row};
  if (is_first || lat > north.degrees) north = {lat, row};
}

bool Extent::Ends::IsFarFrom(double lon, double lat) const {
  return west.row != 0 && (lon < west.degrees - kFar || lon > east.degrees + kFar ||
                           lat < south.degrees - kFar || lat > north.degrees + kFar);
}

void Extent::Add(double lon, double lat, int row) {
  if (lon != std::trunc(lon) || lat != std::trunc(lat)) return ends_.Add(lon, lat, row);
  Rows& rows = whole_[{static_cast<int>(lon), static_cast<int>(lat)}];
  if (rows.count++ == 0) rows.first_row = row;
}

std::vector<std::string> Extent::Tell() const {
  Ends all = ends_;
  std::vector<std::string> told(1);
  for (const auto& [place, rows] : whole_) {
    const auto [lon, lat] = place;
    if (!ends_.IsFarFrom(lon, lat)) {
      all.Add(lon, lat, rows.first_row);
      continue;
    }
    told.push_back(Counted(rows.count, "row lies", "rows lie") + " far from them, at " +
                   PlaceText(lon, lat) + ", the first one in row " +
                   std::to_string(rows.first_row) +
                   ". If that stands for an unknown place, leave it empty and load the file again");
  }
  if (all.west.row == 0) return {};
  // Ends far apart may be a mistake in a single row, which is found by its number.
  const auto range = [](const End& from, const End& to, auto write) {
    const auto end = [&](const End& each) {
      return write(each.degrees) +
             (to.degrees - from.degrees > kFar ? " (row " + std::to_string(each.row) + ")" : "");
    };
    return write(from.degrees) == write(to.degrees) ? "at " + write(from.degrees)
                                                    : "from " + end(from) + " to " + end(to);
  };
  told[0] = "The places lie " + range(all.west, all.east, Longitude) + " and " +
            range(all.south, all.north, Latitude);
  constexpr double kAntarctica = -60;
  if (all.north.degrees < kAntarctica) {
    told[0] += ". That is Antarctica: longitude and latitude may be interchanged";
  }
  return told;
}

}  // namespace Host
