// Where one gets to by following streets for a given distance, heading for a bearing.
//
//   StreetWalk walk(x, y, geographic);
//   for (…) walk.AddStreet(shape);
//   StreetWalk::Place end;
//   if (walk.FindEnd(150, bearing, &end)) …                    // 150 units of the coordinates
//
// Streets are joined where they have an end at exactly the same x, y and z; of several between the
// same two ends only the first counts.
//
//   1. Start at the point of a street that is nearest to the place.
//   2. Follow the streets from there in both directions, on every way that passes no junction
//      twice, until the distance is used up.
//   3. Of the places reached take the one farthest from the start, as the crow flies, among those
//      that lie within 45 degrees of the bearing.
//
// The number of ways grows exponentially with the distance. So each junction's streets are tried in
// the order of how far they lead towards the bearing; a way is given up where even a straight line
// would end nearer than the best place so far; and the walk ends with that place when it has
// followed very many streets.
#ifndef ENGINE_PLUGINS_STREET_WALK_H_
#define ENGINE_PLUGINS_STREET_WALK_H_

#include <cstdint>
#include <optional>
#include <vector>

#include "module/shapes/polyline.h"

namespace Vrel {

class StreetWalk {
 public:
  // The place to start at, in the units of the coordinates; `geographic` as in polyline.h.
  StreetWalk(double x, double y, bool geographic) : x_(x), y_(y), geographic_(geographic) {}

  struct Place {
    double x = 0;
    double y = 0;
    std::optional<double> z;  // of streets that have it
  };

  // Streets without points are left out. Throws a StatusError.
  void AddStreet(const ComPtr<IPrimitiveShape>& shape);

  // `bearing` in radians, clockwise from north. False when no street leads there. Throws a
  // StatusError.
  bool FindEnd(double distance, double bearing, Place* end);

 private:
  static constexpr int kMostSteps = 1'000'000;  // in each of the two directions

  struct Node {
    double x, y, z;
    int32_t street;
    int32_t end;  // 0: the street begins here, 1: it ends here
  };
  struct Street {
    ComPtr<IPrimitiveShape> shape;
    bool has_z = false;
    double length = 0;
    int32_t junctions[2] = {-1, -1};  // at its two ends
    bool is_joined = false;           // false for a second street between the same ends
  };
  // A way out of a junction.
  struct Exit {
    int32_t street;
    int32_t end;  // of the street, that it leads to
  };
  struct Junction {
    double x, y, z;
    std::vector<Exit> exits;
    bool is_passed = false;
  };
  struct Start {
    int32_t street;
    NearestOnLine nearest;
  };

  void JoinStreets();
  void SortExits(double bearing);
  bool IsDouble(const Junction& junction, int32_t street) const;
  void Follow(const Start& start, int32_t end, double distance, double bearing);
  // From the start, as the crow flies.
  double DistanceFrom(const Start& start, double x, double y) const;
  // Looks at the place that lies `back` before an end of a street.
  void Reach(const Start& start, Exit exit, double back, double bearing);

  const double x_, y_;
  const bool geographic_;
  std::vector<Node> nodes_;
  std::vector<Street> streets_;
  std::vector<Junction> junctions_;
  std::vector<Start> starts_;  // all streets that are equally near

  bool found_ = false;
  double farthest_ = 0;
  Place end_;
};

}  // namespace Vrel

#endif  // ENGINE_PLUGINS_STREET_WALK_H_
