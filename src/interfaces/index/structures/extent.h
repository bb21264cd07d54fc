// The boxes that the index engine hands around, in the coordinates of the stored shapes.
#ifndef INTERFACES_INDEX_STRUCTURES_EXTENT_H_
#define INTERFACES_INDEX_STRUCTURES_EXTENT_H_

#include <functional>
#include <limits>

namespace Vrel {

struct XYExtent {
  double x_min = 0;
  double y_min = 0;
  double x_max = 0;
  double y_max = 0;
  bool operator==(const XYExtent&) const = default;
};

// Whether shapes in this box are wanted.
using BoxFilter = std::function<bool(const XYExtent&)>;

// The extent of a shape, with zeros for a missing z or m. It always has all eight numbers, so that
// whoever fills it in never writes beyond the caller's memory.
struct ShapeExtent : XYExtent {
  double z_min = 0;
  double z_max = 0;
  double m_min = 0;
  double m_max = 0;
  bool operator==(const ShapeExtent&) const = default;
};

// The extent of nothing: any extent that is joined to it stays as it is.
inline constexpr double kMostExtent = std::numeric_limits<double>::max();
inline constexpr ShapeExtent kEmptyExtent = {{kMostExtent, kMostExtent, -kMostExtent, -kMostExtent},
                                             kMostExtent,
                                             -kMostExtent,
                                             kMostExtent,
                                             -kMostExtent};

}  // namespace Vrel

#endif  // INTERFACES_INDEX_STRUCTURES_EXTENT_H_
