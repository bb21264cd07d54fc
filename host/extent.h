// Where the places of a table lie, told so that somebody who knows the area sees a mistake: longitude and
// latitude interchanged, a missing minus, places that stand for "unknown".
//
//   Extent extent;
//   extent.Add(shape, row_number);
//   extent.Tell()   // "The places lie from 69.31° W to 69.2° W and from 43.2° N to 43.3° N"
#ifndef HOST_EXTENT_H_
#define HOST_EXTENT_H_

#include <string>

#include "library.h"
#include "platform/geometry/geometry.h"

namespace Host {

// As in "69.2° W and 43.2° N".
std::string PlaceText(double lon, double lat);

class Extent {
 public:
  void Add(const Variant& shape, int row);
  std::string Tell() const;  // empty without any
  const std::string& NoDegrees() const {
    return odd_;
  }  // the first place without degrees, as "500000.0, 4300000.0"

 private:
  struct End {
    double degrees = 0;
    int row = 0;  // of the place that reaches it; 0 before the first one
  };
  const ComPtr<ISpatialReference> wgs84_ = MakeSpatialReference(kWgs84Text);
  End west_, east_, south_, north_;
  std::string odd_;
};

}  // namespace Host

#endif  // HOST_EXTENT_H_
