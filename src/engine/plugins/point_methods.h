// Places made from coordinates, from other places and from areas.
//
//   CreatePoint              ("W", longitude, "N", latitude [, unused]) -> a candidate
//   CreatePointGeometry      (x, y [, z]) -> an IPoint
//   LatLongPlugin            (longitude, unused, latitude [, "LongLat"]) -> a candidate
//   DirectedOffset           (distance, unit code, bearing, candidate) -> a candidate there
//                            (distance, unit code, bearing, IArray of candidates) -> an IArray
//                            of them
//   CalculatePolygonCentroid (shape) -> a point: inside an area, halfway along a line, amid points
//
// Coordinates that a request gives are those of WGS 1984.
#ifndef ENGINE_PLUGINS_POINT_METHODS_H_
#define ENGINE_PLUGINS_POINT_METHODS_H_

#include "engine/plugins/base_plugin.h"
#include "interfaces/engine/plugins/candidate.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

// Methods whose points are given in WGS 1984 and handed out in the reference of the locator.
class PointPlugin : public BasePlugin<> {
 protected:
  void ReadParameters(IPropertySet* parameters) override;

  ComPtr<ISpatialReference> wgs84_;
  ComPtr<ISpatialReference> reference_;
};

// Longitude and latitude are numbers. A "W", "S" or "-" in front of them makes them negative; "E",
// "N", "+" and nothing leave them, anything else is E_INVALIDARG.
class CreatePoint : public PointPlugin {
 protected:
  void Run(const PluginArguments& arguments, IPropertySet* results, Variant* out) override;
};

class CreatePointGeometry : public PointPlugin {
 protected:
  void Run(const PluginArguments& arguments, IPropertySet* results, Variant* out) override;
};

// Longitude and latitude are texts as ParseAngle reads them (platform/geometry/geometry.h);
// E_INVALIDARG when they are none or out of range. "LongLat" says that the request gave the
// longitude first: the candidate's rank is 1 when "PreferLongLatOrder" (true) agrees, else 2.
class LatLongPlugin : public BasePlugin<> {
 public:
  HRESULT Configure(IPropertySet* parameters) override {
    return parameters ? BasePlugin::Configure(parameters) : E_POINTER;
  }

 protected:
  void ReadParameters(IPropertySet* parameters) override;
  void Run(const PluginArguments& arguments, IPropertySet* results, Variant* out) override;

 private:
  ComPtr<ISpatialReference> wgs84_;
  bool prefers_longitude_first_ = true;
};

// The bearing is in degrees, clockwise from north. Each new candidate has the score of its source,
// which is its related object, and "Distance", "Units" and "Bearing".
class DirectedOffset : public BasePlugin<> {
 protected:
  void Run(const PluginArguments& arguments, IPropertySet* results, Variant* out) override;
};

// A point comes back as it is. A shape of the engine gives one of the engine. What has no such
// point gives an empty one. With "KeepAreasFrom" an area that is so many meters across stays as it
// is, so that it can be found from every place in it.
class CalculatePolygonCentroid : public BasePlugin<> {
 protected:
  void ReadParameters(IPropertySet* parameters) override;
  void Run(const PluginArguments& arguments, IPropertySet* results, Variant* out) override;

 private:
  bool IsKept(IGeometry* area) const;

  ComPtr<ISpatialReference> reference_;
  double kept_from_ = 0;  // in meters; 0: no area is
};

}  // namespace Vrel

#endif  // ENGINE_PLUGINS_POINT_METHODS_H_
