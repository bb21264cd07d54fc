// References of the military grid, such as 32UMV1234567890: a zone (32), its band of latitude (U),
// a square of 100 km (MV) and digits of easting and northing. Polar ones have no zone.
//
//   CreatePointMGRS  ([[[zone,] band,] square,] digits) -> a candidate with "Xmin", "Ymin", "Xmax"
//                    and "Ymax": one step of the last digit given around the place. The zone
//                    "_UPS_" stands for a polar reference. S_FALSE for fewer than two digits
//   ReverseMGRS      (point, unused) -> a candidate with the property "MGRS"
#ifndef ENGINE_PLUGINS_GRID_REFERENCES_H_
#define ENGINE_PLUGINS_GRID_REFERENCES_H_

#include "engine/plugins/base_plugin.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

// "GZDand100kmIDOption" tells where the parts come from that a request leaves out:
//
//   0  the place that the host names as its default position
//   1  "GZDDefaultValue" (32U) and "HundredKmIDDefaultValue" (AA)
//   2  the last reference that any of these methods has found in this process
//
// This property, "GZDDefaultValue" and "WriteXYCoordFields" are required.
class CreatePointMGRS : public BasePlugin<> {
 public:
  HRESULT Configure(IPropertySet* parameters) override {
    return parameters ? BasePlugin::Configure(parameters) : E_INVALIDARG;
  }

 protected:
  void ReadParameters(IPropertySet* parameters) override;
  void Run(const PluginArguments& arguments, IPropertySet* results, Variant* out) override;

 private:
  struct GridSquare {
    String zone = u"32";  // empty for a polar one
    String band = u"N";
    String square = u"AA";
  };

  static GridSquare SquareOf(std::u16string_view reference);
  GridSquare FindDefaultSquare() const;
  // The place of a reference; null when there is no such square.
  ComPtr<IPoint> Locate(const String& reference) const;
  // Half the width and height of the extent around a place. `precision`: how many digits of easting
  // and northing were given.
  void MeasureStep(const String& reference, IPoint* place, const size_t* precision, double* width,
                   double* height) const;

  int32_t option_ = 0;
  GridSquare configured_;
  ComPtr<ISpatialReference> wgs84_;
};

class ReverseMGRS : public BasePlugin<> {
 protected:
  void Run(const PluginArguments& arguments, IPropertySet* results, Variant* out) override;
};

}  // namespace Vrel

#endif  // ENGINE_PLUGINS_GRID_REFERENCES_H_
