/*
 * Finds the westernmost, easternmost, southernmost and northernmost place of a table and puts them
 * into one sentence. Add reduces a shape to the label point of its envelope and projects that to
 * WGS 84; what is then no longitude and latitude goes to odd_ and leaves the ends alone. Tell only
 * reads the ends, so it may be called between calls of Add.
 */
#include "extent.h"

#include <cmath>

namespace Host {

namespace {

// As in "69.2° W".
std::string Degrees(double value, const char* positive, const char* negative) {
  // Three decimals and no sign: -69.2004 becomes 69.2, and the letter alone tells the side.
  const double shown = std::round(std::abs(value) * 1000) / 1000;
  return ToUtf8(ValueToUSString(shown)) + "° " + (value < 0 ? negative : positive);
}
std::string Longitude(double value) { return Degrees(value, "E", "W"); }
std::string Latitude(double value) { return Degrees(value, "N", "S"); }

}  // namespace

std::string PlaceText(double lon, double lat) { return Longitude(lon) + " and " + Latitude(lat); }

void Extent::Add(const Variant& shape, int row) {
  ComPtr<IEnvelope> box;
  ComPtr<IPoint> middle;
  double lon = 0, lat = 0;
  if (shape.Kind() != VT_UNKNOWN ||
      Failed(QueryFor<IGeometry>(shape.Get().punkVal)->GetEnvelope(box.Out())) ||
      Failed(box.As<IArea>()->GetLabelPoint(middle.Out()))) {
    return;
  }
  const bool is_known = Succeeded(middle->Project(wgs84_.Get()));
  middle->GetXY(&lon, &lat);
  if (!(is_known && std::abs(lon) <= 360 && std::abs(lat) <= 90)) {
    if (odd_.empty()) odd_ = ToUtf8(Format("%.1f, %.1f", lon, lat));
    return;
  }
  // Row 0 marks an end without a place, so rows must be counted from 1. The first place sets all
  // four ends, which is why west_ can answer for the others.
  const bool is_first = west_.row == 0;
  if (is_first || lon < west_.degrees) west_ = {lon, row};
  if (is_first || lon > east_.degrees) east_ = {lon, row};
  if (is_first || lat < south_.degrees) south_ = {lat, row};
  if (is_first || lat > north_.degrees) north_ = {lat, row};
}

std::string Extent::Tell() const {
  if (west_.row == 0) return "";
  // Ends far apart may be a mistake in a single row, which is found by its number.
  const auto range = [](const End& from, const End& to, auto write) {
    constexpr double kFar = 10;  // degrees; towns, and most states, are smaller
    const auto end = [&](const End& each) {
      return write(each.degrees) +
             (to.degrees - from.degrees > kFar ? " (row " + std::to_string(each.row) + ")" : "");
    };
    // Texts are compared, not numbers: 69.2001 and 69.2004 both show as 69.2 and are told as one
    // place.
    return write(from.degrees) == write(to.degrees) ? "at " + write(from.degrees)
                                                    : "from " + end(from) + " to " + end(to);
  };
  constexpr double kAntarctica = -60;
  return "The places lie " + range(west_, east_, Longitude) + " and " +
         range(south_, north_, Latitude) +
         (north_.degrees < kAntarctica
              ? ". That is Antarctica: longitude and latitude may be interchanged"
              : "");
}

}  // namespace Host
