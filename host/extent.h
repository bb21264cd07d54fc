// Where the shapes of a table lie, told so that somebody who knows the area sees a mistake: longitude and
// latitude interchanged, a missing minus, places that stand for "unknown".
//
//   Extent extent;
//   extent.Add(-69.31, 43.2, row_number);
//   extent.Tell()[0]   // "The places lie from 69.31° W to 69.2° W and from 43.2° N to 43.3° N"
#ifndef HOST_EXTENT_H_
#define HOST_EXTENT_H_

#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

namespace Host {

// As in "69.2° W and 43.2° N".
std::string PlaceText(double lon, double lat);

class Extent {
 public:
  void Add(double lon, double lat, int row);
  // A sentence, and one for each place that seems to mean "unknown". None when there was no shape.
  std::vector<std::string> Tell() const;

 private:
  struct End {
    double degrees = 0;
    int row = 0;  // of the shape that reaches it; 0 before the first one
  };
  struct Ends {
    End west, south, east, north;
    void Add(double lon, double lat, int row);
    bool IsFarFrom(double lon, double lat) const;
  };
  struct Rows {
    int64_t count = 0;
    int first_row = 0;
  };

  Ends ends_;
  // Points at whole degrees. Hardly any address lies there, but "-1, -1" is often written for none.
  std::map<std::pair<int, int>, Rows> whole_;
};

}  // namespace Host

#endif  // HOST_EXTENT_H_
