// Where the places of a table lie, told so that somebody who knows the area sees a mistake: longitude and
// latitude interchanged, a missing minus, places that stand for "unknown".
//
//   Extent extent;
//   extent.Add(-69.31, 43.2, row_number);
//   extent.Tell()   // "The places lie from 69.31° W to 69.2° W and from 43.2° N to 43.3° N"
#ifndef HOST_EXTENT_H_
#define HOST_EXTENT_H_

#include <string>

namespace Host {

// As in "69.2° W and 43.2° N".
std::string PlaceText(double lon, double lat);

class Extent {
 public:
  void Add(double lon, double lat, int row);
  std::string Tell() const;  // empty without any

 private:
  struct End {
    double degrees = 0;
    int row = 0;  // of the place that reaches it; 0 before the first one
  };
  End west_, east_, south_, north_;
};

}  // namespace Host

#endif  // HOST_EXTENT_H_
