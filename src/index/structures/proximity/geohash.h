// Geohash cells: the world is halved again and again, and every five halvings give the name of a
// cell one more letter. Records of a suggestions index are filed under the cells of five letters,
// some 5 km wide at the equator, in which they lie.
//
//   String cell;
//   if (!GeohashEncode({latitude, longitude}, 5, &cell)) …     // outside the world
//   std::vector<String> ring = {cell};
//   GeohashNextRing(ring, &ring);                               // the 8 cells around it
//
// Degrees on WGS 1984, latitude first; distances in metres. East and west go round the world; there
// is no neighbour beyond a pole.
#ifndef INDEX_STRUCTURES_PROXIMITY_GEOHASH_H_
#define INDEX_STRUCTURES_PROXIMITY_GEOHASH_H_

#include <algorithm>
#include <cstddef>
#include <vector>

#include "platform/core/text.h"

namespace Vrel {

struct GeoPoint {
  double latitude = 0;
  double longitude = 0;
  bool IsOnEarth() const {
    return latitude >= -90 && latitude <= 90 && longitude >= -180 && longitude <= 180;
  }
};

struct GeoBox {
  double min_latitude = 0;
  double min_longitude = 0;
  double max_latitude = 0;
  double max_longitude = 0;

  GeoPoint Centre() const {
    return {(min_latitude + max_latitude) / 2, (min_longitude + max_longitude) / 2};
  }
  // Touching boxes do. A longitude counts whichever way it is written: a box from 179 to 182 meets
  // what lies at -179. A box with its minimum above its maximum meets nothing.
  bool Meets(const GeoBox& other) const {
    const auto meets = [&](double turn) {
      return min_longitude <= other.max_longitude + turn &&
             other.min_longitude + turn <= max_longitude;
    };
    return min_latitude <= other.max_latitude && other.min_latitude <= max_latitude &&
           (meets(0) || meets(360) || meets(-360));
  }
  // Makes it hold the other one, too.
  void Include(const GeoBox& other) {
    min_latitude = std::min(min_latitude, other.min_latitude);
    min_longitude = std::min(min_longitude, other.min_longitude);
    max_latitude = std::max(max_latitude, other.max_latitude);
    max_longitude = std::max(max_longitude, other.max_longitude);
  }
  // Its borders belong to it.
  bool Contains(const GeoPoint& point) const {
    return Meets({point.latitude, point.longitude, point.latitude, point.longitude});
  }
};

// On a sphere with a radius of 6371 km.
double GreatCircleDistance(const GeoPoint& a, const GeoPoint& b);

// The cell of a point; on a border the northern or eastern one. False, and `out` as it was, for a
// point outside the world.
bool GeohashEncode(const GeoPoint& point, size_t length, String* out);
// A cell as a number and back. Those of one length, up to 6, have the order of their texts.
uint32_t GeohashToNumber(std::u16string_view cell);
String GeohashFromNumber(uint32_t number, size_t length);
// False for a text that is no cell. The empty one is the world.
bool GeohashDecode(std::u16string_view cell, GeoBox* out);

enum class GeohashDirection { kNorth, kEast, kSouth, kWest };
// False, and an empty text, beyond a pole.
bool GeohashNeighbour(std::u16string_view cell, GeohashDirection direction, String* out);

// The ring around one cell or around a ring, clockwise from its north-west corner. Beyond a pole
// its texts are empty. False, and `out` as it was, when the cells are no ring.
bool GeohashNextRing(const std::vector<String>& cells, std::vector<String>* out);

// The cells that a box meets, row by row from the south-west, no more than `most`. False, and `out`
// as it was, for a corner outside the world: a box that crosses the 180th meridian has two halves.
bool GeohashCoverBox(const GeoPoint& south_west, const GeoPoint& north_east, size_t length,
                     size_t most, std::vector<String>* out);

// From the point to the centre of the cell; -1 for a text that is no cell.
double GeohashDistanceToCell(const GeoPoint& point, std::u16string_view cell);
bool GeohashCellIntersectsBox(std::u16string_view cell, const GeoBox& box);

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_PROXIMITY_GEOHASH_H_
