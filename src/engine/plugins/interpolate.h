// The place of a house on its street.
//
//   (street, percent, side [, side offset [, end offset]]) -> a point of the engine
//
// The percentage counts from the first point of the street; without one the house stands in the
// middle. The offsets are those of street_settings.h unless the call gives its own, in units of the
// coordinates. A street without points gives an empty shape.
//
// "MinX", "MinY", "MaxX" and "MaxY" become what a map should show: street and house, and
// "OutExtentPaddingMeters:Polyline" (11.1111) around them, for a street of one point
// "OutExtentPaddingMeters:Point" (111.111).
#ifndef ENGINE_PLUGINS_INTERPOLATE_H_
#define ENGINE_PLUGINS_INTERPOLATE_H_

#include "engine/plugins/base_plugin.h"
#include "engine/plugins/street_settings.h"

namespace Vrel {

class Interpolate : public BasePlugin<> {
 protected:
  void ReadParameters(IPropertySet* parameters) override;
  void Run(const PluginArguments& arguments, IPropertySet* results, Variant* out) override;

 private:
  StreetOffsets settings_;
  double point_padding_ = 0;
  double polyline_padding_ = 0;
  bool geographic_ = true;
};

}  // namespace Vrel

#endif  // ENGINE_PLUGINS_INTERPOLATE_H_
