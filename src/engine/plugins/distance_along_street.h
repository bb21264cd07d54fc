// The place that lies a distance along the streets from another: "500 feet north of 12 Elm St".
//
//   (streets, distance, unit, bearing, start) -> a candidate
//
// Streets are an IArray of candidates near the start. The start is a point, or an IArray of
// candidates, of which the one with the highest score counts. The bearing is in degrees, clockwise
// from north. street_walk.h tells which place it is.
//
// The candidate has the score of the start, which is its related object, and "Distance", "Units"
// and "Bearing". Where the streets lead nowhere near the bearing the result is a null object; it is
// empty without streets or start.
#ifndef ENGINE_PLUGINS_DISTANCE_ALONG_STREET_H_
#define ENGINE_PLUGINS_DISTANCE_ALONG_STREET_H_

#include "engine/plugins/base_plugin.h"
#include "engine/plugins/street_settings.h"

namespace Vrel {

class DistanceAlongStreet : public BasePlugin<> {
 protected:
  void ReadParameters(IPropertySet* parameters) override {
    reference_ = ReadLocatorReference(parameters);
  }
  void Run(const PluginArguments& arguments, IPropertySet* results, Variant* out) override;

 private:
  LocatorReference reference_;
};

}  // namespace Vrel

#endif  // ENGINE_PLUGINS_DISTANCE_ALONG_STREET_H_
