// The box that a request wants its answers from.
//
//   CSearchExtent extent;
//   extent.SetGeometry(envelope.Get());
//   if (extent.IsValid() && !extent.ContainsPoint(x, y)) …          // not an answer
//
// In degrees, a longitude counts whichever way it is written: -175 lies in a box from 170 to 190,
// and 355 in one from -10 to 10. All else must have the coordinate system of the box.
#ifndef MODULE_SHAPES_SEARCH_EXTENT_H_
#define MODULE_SHAPES_SEARCH_EXTENT_H_

#include "platform/geometry/geometry.h"

namespace Vrel {

class CSearchExtent {
 public:
  // Reads the bounds: what the box becomes later does not count. Null clears the extent.
  void SetGeometry(IEnvelope* box);
  // Whether there is a box whose bounds could be read. Ask before the two calls below.
  bool IsValid() const { return valid_; }

  // The border counts.
  bool ContainsPoint(double x, double y) const { return Meets(x, y, x, y); }
  bool Meets(double x_min, double y_min, double x_max, double y_max) const;
  // A point lies inside, any other geometry's own box meets this one. True without a valid extent,
  // and for a geometry that tells no box.
  bool Intersects(IGeometry* geometry) const;

 private:
  bool valid_ = false;
  bool geographic_ = false;
  double x_min_ = 0, y_min_ = 0, x_max_ = 0, y_max_ = 0;
};

}  // namespace Vrel

#endif  // MODULE_SHAPES_SEARCH_EXTENT_H_
