/*
 * Turns points into geohash cells and back, and steps from cell to cell on the text itself,
 * without going through coordinates. Encoding halves the two axes in turns; decoding gathers the
 * same bits into a column and a row. GeohashNeighbour adds or subtracts one on the bits of a
 * single axis, and rings and box covers are built from such steps. An empty text marks a place
 * beyond a pole and passes through further steps as empty.
 */
#include "index/structures/proximity/geohash.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "platform/geometry/coordinate_system.h"

namespace Vrel {

namespace {

// The letters ascend in character order, which is why numbers made from cells of one length sort
// as their texts do.
constexpr char16_t kAlphabet[] = u"0123456789bcdefghjkmnpqrstuvwxyz";
constexpr int kNoLetter = -1;

constexpr auto kLetterValues = [] {
  std::array<int8_t, 128> values{};
  values.fill(kNoLetter);
  for (int i = 0; i < 32; ++i) values[kAlphabet[i]] = static_cast<int8_t>(i);
  return values;
}();

// Capital letters have no value, so a text with one is no cell.
int LetterValue(char16_t letter) {
  return letter < kLetterValues.size() ? kLetterValues[letter] : kNoLetter;
}

// The five bits of a letter belong to longitude and latitude in turns, the first one of the text to
// longitude. So a letter has three bits of one axis around two of the other.
constexpr unsigned kOuterBits = 0b10101;
constexpr unsigned kInnerBits = 0b01010;
// Gathers bits 4, 2 and 0 into a number of three bits, and Inner bits 3 and 1 into one of two:
// 0b10010 gives 4 and 1.
unsigned Outer(unsigned letter) { return (letter >> 2 & 4) | (letter >> 1 & 2) | (letter & 1); }
unsigned Inner(unsigned letter) { return (letter >> 2 & 2) | (letter >> 1 & 1); }

}  // namespace

// The haversine formula. Its squared sines make a full turn of longitude vanish, so 179 and -179
// count as 2 degrees apart. For opposite points rounding can lift part above 1, hence the bound
// before the root.
double GreatCircleDistance(const GeoPoint& a, const GeoPoint& b) {
  constexpr double kRadius = 6.371e6;
  const double north = std::sin((b.latitude - a.latitude) * kDegree / 2);
  const double east = std::sin((b.longitude - a.longitude) * kDegree / 2);
  const double part =
      north * north + std::cos(a.latitude * kDegree) * std::cos(b.latitude * kDegree) * east * east;
  return 2 * std::atan2(std::sqrt(part), std::sqrt(std::max(0.0, 1 - part))) * kRadius;
}

bool GeohashEncode(const GeoPoint& point, size_t length, String* out) {
  if (!point.IsOnEarth()) return false;
  struct Axis {
    double value, min, max;
    unsigned Halve() {
      const double middle = (min + max) / 2;
      const bool is_upper = value >= middle;
      (is_upper ? min : max) = middle;
      return is_upper;
    }
  } axes[] = {{point.longitude, -180, 180}, {point.latitude, -90, 90}};
  out->resize(length);
  // The axis carries over from letter to letter: as five is odd, every second letter begins with
  // latitude. Latitude 0, longitude 0 gives the bits 11000, which is 24, the letter s.
  unsigned axis = 0;
  for (char16_t& letter : *out) {
    unsigned value = 0;
    for (int bit = 0; bit < 5; ++bit, axis ^= 1) value = value << 1 | axes[axis].Halve();
    letter = kAlphabet[value];
  }
  return true;
}

// Expects a valid cell. Each letter takes five bits, so six fit into 30, while a seventh pushes
// bits of the first one out.
uint32_t GeohashToNumber(std::u16string_view cell) {
  uint32_t number = 0;
  for (const char16_t letter : cell) number = number << 5 | LetterValue(letter);
  return number;
}

// The length has to be given because leading zeros leave no trace in the number: 24 is "s" with
// length 1 and "00s" with length 3.
String GeohashFromNumber(uint32_t number, size_t length) {
  String cell(length, 0);
  for (; length > 0; number >>= 5) cell[--length] = kAlphabet[number & 31];
  return cell;
}

bool GeohashDecode(std::u16string_view cell, GeoBox* out) {
  // Exact, as halving is: powers of two divide the world.
  double column = 0, row = 0, width = 360, height = 180;
  for (size_t i = 0; i < cell.size(); ++i) {
    const int value = LetterValue(cell[i]);
    if (value == kNoLetter) return false;
    // Letters at even positions begin with a longitude bit and so hold three of them. For "s",
    // column 4 and row 2 with cells of 45 by 45 degrees give latitude 0 to 45 and longitude 0 to
    // 45.
    if (i % 2 == 0) {
      column = column * 8 + Outer(value);
      row = row * 4 + Inner(value);
      width /= 8;
      height /= 4;
    } else {
      column = column * 4 + Inner(value);
      row = row * 8 + Outer(value);
      width /= 4;
      height /= 8;
    }
  }
  *out = {row * height - 90, column * width - 180, (row + 1) * height - 90,
          (column + 1) * width - 180};
  return true;
}

// The cell may be a view of the output string, as in GeohashCoverBox, so it is not read again
// after the copy.
bool GeohashNeighbour(std::u16string_view cell, GeohashDirection direction, String* out) {
  const bool is_longitude =
      direction == GeohashDirection::kEast || direction == GeohashDirection::kWest;
  const bool goes_up =
      direction == GeohashDirection::kNorth || direction == GeohashDirection::kEast;
  *out = cell;
  // One more or one less on the bits of one axis, carried from letter to letter.
  for (size_t i = out->size(); i-- > 0;) {
    const int letter = LetterValue((*out)[i]);
    if (letter == kNoLetter) {
      out->clear();
      return false;
    }
    const unsigned bits = is_longitude == (i % 2 == 0) ? kOuterBits : kInnerBits;
    const unsigned before = letter & bits;
    // Going up, the bits of the other axis are filled with ones so that the carry runs through
    // them: 00101 becomes 01111, then 10000. Going down, the borrow crosses their zeros: 10000
    // becomes 01111, masked to 00101.
    const unsigned after = (goes_up ? (before | ~bits) + 1 : before - 1) & bits;
    (*out)[i] = kAlphabet[(letter & ~bits) | after];
    // A value that moved against the direction has turned over, and the letter before it must take
    // the carry.
    if ((after > before) == goes_up) return true;
  }
  // All letters have turned over: on this axis that is the other end of the world.
  if (!is_longitude) out->clear();
  return !out->empty();
}

bool GeohashNextRing(const std::vector<String>& cells, std::vector<String>* out) {
  using enum GeohashDirection;
  constexpr GeohashDirection kSides[] = {kNorth, kEast, kSouth, kWest};
  const size_t count = cells.size();
  // Built aside because the output may be the very list of cells being read.
  std::vector<String> ring;
  if (count == 1) {
    ring.resize(8);
    for (size_t side = 0; side < 4; ++side) {
      GeohashNeighbour(cells[0], kSides[side], &ring[2 * side + 1]);
    }
    // Each corner is a neighbour of the side that follows it.
    for (size_t side = 0; side < 4; ++side) {
      GeohashNeighbour(ring[2 * side + 1], kSides[(side + 3) % 4], &ring[2 * side]);
    }
  } else if (count > 0 && count % 8 == 0) {
    // A ring of 8 has 2 steps a side and gives one of 16. Its first side fills places 1 to 3 from
    // cells 0 to 2, then corner 4. Corner cells serve two sides, and the last corner wraps round
    // to place 0. The cells must run clockwise from the north-west corner, since their number is
    // all that is checked.
    const size_t steps = count / 4;  // from corner to corner
    ring.resize(count + 8);
    size_t next = 1;
    for (size_t side = 0; side < 4; ++side) {
      for (size_t i = 0; i <= steps; ++i) {
        GeohashNeighbour(cells[(side * steps + i) % count], kSides[side], &ring[next++]);
      }
      const size_t corner = next % ring.size();
      GeohashNeighbour(ring[next - 1], kSides[(side + 1) % 4], &ring[corner]);
      ++next;
    }
  } else {
    return false;
  }
  *out = std::move(ring);
  return true;
}

bool GeohashCoverBox(const GeoPoint& south_west, const GeoPoint& north_east, size_t length,
                     size_t most, std::vector<String>* out) {
  // The first and last cells of the southern row, and the first of the northern one. The fourth
  // corner is encoded just to check that it lies in the world.
  String first, last, top, corner;
  if (!GeohashEncode(south_west, length, &first) || !GeohashEncode(north_east, length, &corner) ||
      !GeohashEncode({north_east.latitude, south_west.longitude}, length, &top) ||
      !GeohashEncode({south_west.latitude, north_east.longitude}, length, &last)) {
    return false;
  }
  std::vector<String> cells;
  while (cells.size() < most) {
    String cell = first;
    do {
      cells.push_back(cell);
    } while (cell != last && cells.size() < most &&
             GeohashNeighbour(cell, GeohashDirection::kEast, &cell));
    // Both ends of the row climb together and keep their columns, as a step north leaves the
    // longitude bits alone. A list cut short by the limit still returns true.
    if (first == top || !GeohashNeighbour(first, GeohashDirection::kNorth, &first) ||
        !GeohashNeighbour(last, GeohashDirection::kNorth, &last)) {
      break;
    }
  }
  *out = std::move(cells);
  return true;
}

double GeohashDistanceToCell(const GeoPoint& point, std::u16string_view cell) {
  GeoBox box;
  return GeohashDecode(cell, &box) ? GreatCircleDistance(point, box.Centre()) : -1;
}

// Touching counts as meeting, so a box that ends on a cell's border meets the cells on both sides
// of it.
bool GeohashCellIntersectsBox(std::u16string_view cell, const GeoBox& box) {
  GeoBox own;
  return GeohashDecode(cell, &own) && own.Meets(box);
}

}  // namespace Vrel
