// The crossing nearest to a place.
//
//   session->BeginSession(…);                 // (point, search distance in the coordinates' units)
//   method->Execute(…);                       // (candidate), for each street near the place
//   session->EndSession(nullptr, &crossing);  // a candidate
//   …                                         // or null: there is no crossing
//
// Streets cross where three of them have an end, or two that do not go straight on, and where they
// have two names at least. The answer's related objects are the nearest street of the crossing and
// the nearest one of another name.
//
// "FeatureNameFields" tells the fields of the candidates that hold the name of a street, one text
// or an array of texts: a street without a name does not count. "SideField" names the field that is
// empty for houses, which may be areas, and tells them from streets that end where they begin.
// "SearchDistance" is the distance for callers that begin no session.
#ifndef ENGINE_PLUGINS_REVERSE_GEOCODE_INTERSECTIONS_H_
#define ENGINE_PLUGINS_REVERSE_GEOCODE_INTERSECTIONS_H_

#include <limits>
#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "engine/plugins/base_plugin.h"
#include "engine/plugins/street_settings.h"
#include "interfaces/engine/plugins/candidate.h"
#include "interfaces/engine/plugins/primitive_shape.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

class ReverseGeocodeIntersections : public BasePlugin<IPluginMethodSession> {
 public:
  // Gives no result: EndSession does.
  HRESULT Execute(IValueBuffer* arguments, IPropertySet* results, VARIANT*) override {
    Variant none;
    return BasePlugin::Execute(arguments, results, none.Out());
  }
  HRESULT BeginSession(IValueBuffer* arguments) override;
  HRESULT EndSession(IValueBuffer* unused, VARIANT* result) override;

 protected:
  void ReadParameters(IPropertySet* parameters) override;
  void Run(const PluginArguments& arguments, IPropertySet* results, Variant* out) override;

 private:
  using Place = std::pair<double, double>;  // x and y

  struct Street {
    ComPtr<ICandidate> candidate;
    StringArray names;
    std::vector<Place> points;
    double distance = 0;  // from the place that is asked for

    bool HasShapeOf(const Street& other) const;  // in either direction
  };
  struct Junction {
    double distance = 0;
    int32_t shapes = 0;  // how many streets differ in shape from those before them
    int32_t names = 0;   // the same for their names
    bool has_corner = false;
    std::vector<std::shared_ptr<const Street>> streets;
  };
  using Junctions = std::map<Place, Junction>;

  void ForgetJunctions();
  bool IsHouse(ICandidate* street, IPrimitiveShape* shape) const;
  double LongitudeFor(const Place& place) const;  // of the location
  double DistanceTo(const Place& place) const;
  bool FormCorner(const Street& a, const Street& b, const Place& place) const;
  // Adds a street to a junction.
  void Join(const Place& place, Junction* junction, const std::shared_ptr<const Street>& street);
  ComPtr<ICandidate> MakeAnswer() const;

  ComPtr<ISpatialReference> reference_;
  bool is_projected_ = false;
  StreetTexts names_;
  String side_field_;

  static constexpr double kFar = std::numeric_limits<double>::max();
  Place location_ = {kFar, kFar};
  double x_scale_ = 1;
  double search_distance_ = 0;
  Junctions junctions_;
  const Junctions::value_type* nearest_ = nullptr;  // the nearest crossing
  double best_distance_ = kFar;
};

}  // namespace Vrel

#endif  // ENGINE_PLUGINS_REVERSE_GEOCODE_INTERSECTIONS_H_
