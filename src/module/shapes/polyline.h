// Places along a street line: of an address, of the houses of a range, nearest to a point.
//
//   LinePoint house;
//   HRESULT hr = InterpolateAlongLine(street, 0.25, {.side = 10, .end = 5}, false, &house);
//
// Positions are fractions of the line's length, 0 at its first point. Nothing ever stands between
// two parts of a line. Lengths are in the units of the coordinates; for geographic data, x and y in
// degrees, differences of x are scaled by the cosine of the latitude first, so that lengths and
// offsets are degrees of arc.
// A failure of the shape is returned as it comes. A shape without points, or with an end that is no
// number, has no places: InterpolateAlongLine gives S_FALSE, the others the largest double as
// distance.
#ifndef MODULE_SHAPES_POLYLINE_H_
#define MODULE_SHAPES_POLYLINE_H_

#include "interfaces/engine/plugins/primitive_shape.h"

namespace Vrel {

struct LinePoint {
  double x = 0;
  double y = 0;
  double z = 0;  // 0 when the line has none
};

struct LineOffsets {
  double side = 0;               // positive to the left of the line's direction
  double end = 0;                // kept free at both ends; negative counts as 0
  bool end_is_fraction = false;  // of the length, else a distance
};

// `extent` of all points of the line may be null. A line without length gives its first point.
HRESULT InterpolateAlongLine(IPrimitiveShape* line, double position, const LineOffsets& offsets,
                             bool geographic, LinePoint* out, XYExtent* extent = nullptr);

struct HouseOnLine {
  double position = 0;
  LinePoint point;
  double distance = 0;  // to the reference point
  int32_t number = 0;
};
// Spreads the house numbers of a range evenly along the line and gives the one nearest to (x, y),
// the first of equals. Without `every_number` only every second one, unless the ends are odd and
// even. A single number stands in the middle.
HRESULT GenerateHousePointsAlongLine(IPrimitiveShape* line, int32_t from, int32_t to,
                                     bool every_number, const LineOffsets& offsets, bool geographic,
                                     double x, double y, HouseOnLine* out);

struct NearestOnLine {
  enum Side : int32_t { kOn = 0, kLeft = 1, kRight = 2 };
  double distance = 0;
  double x = 0;
  double y = 0;
  double position = 0.5;  // stays so for a line without length
  Side side = kOn;        // of the line, where the point lies
};
// The point of the line nearest to (x, y). `x_scale` multiplies differences of x: 1, or the cosine
// of the latitude.
HRESULT PolylinePointHelper(IPrimitiveShape* line, double x, double y, double x_scale,
                            NearestOnLine* out);

}  // namespace Vrel

#endif  // MODULE_SHAPES_POLYLINE_H_
