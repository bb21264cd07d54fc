#include "extent.h"

#include <cmath>
#include <cstdio>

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

void Extent::Ends::Add(const Box& box, int line) {
  const bool is_first = west.line == 0;
  if (is_first || box.west < west.degrees) west = {box.west, line};
  if (is_first || box.south < south.degrees) south = {box.south, line};
  if (is_first || box.east > east.degrees) east = {box.east, line};
  if (is_first || box.north > north.degrees) north = {box.north, line};
}

bool Extent::Ends::IsFarFrom(double lon, double lat) const {
  return west.line != 0 && (lon < west.degrees - kFar || lon > east.degrees + kFar ||
                            lat < south.degrees - kFar || lat > north.degrees + kFar);
}

void Extent::Add(const Box& box, int line) {
  const bool is_whole = box.west == box.east && box.south == box.north &&
                        box.west == std::trunc(box.west) && box.south == std::trunc(box.south);
  if (!is_whole) return ends_.Add(box, line);
  Rows& rows = whole_[{static_cast<int>(box.west), static_cast<int>(box.south)}];
  if (rows.count++ == 0) rows.first_line = line;
}

std::string Extent::Tell() const {
  Ends all = ends_;
  std::string unknown;
  for (const auto& [place, rows] : whole_) {
    const auto [lon, lat] = place;
    const double x = lon, y = lat;
    if (!ends_.IsFarFrom(x, y)) {
      all.Add({x, y, x, y}, rows.first_line);
      continue;
    }
    unknown += "\n" + std::to_string(rows.count) + " rows lie far from them, at " +
               PlaceText(x, y) + ", the first one in line " + std::to_string(rows.first_line) +
               ". If that stands for an unknown place, leave it empty and load the file again";
  }
  if (all.west.line == 0) return "";
  // Ends far apart may be a mistake in a single row, which is found by its line.
  const auto range = [](const End& from, const End& to, auto write) {
    const auto end = [&](const End& each) {
      return write(each.degrees) +
             (to.degrees - from.degrees > kFar ? " (line " + std::to_string(each.line) + ")" : "");
    };
    return write(from.degrees) == write(to.degrees) ? "at " + write(from.degrees)
                                                    : "from " + end(from) + " to " + end(to);
  };
  std::string text = "The places lie " + range(all.west, all.east, Longitude) + " and " +
                     range(all.south, all.north, Latitude);
  constexpr double kAntarctica = -60;
  if (all.north.degrees < kAntarctica) {
    text += ". That is Antarctica: longitude and latitude may be interchanged";
  }
  return text + unknown;
}

}  // namespace Host
