// The shapes that the engine makes itself, and geometries of a host seen as shapes of the engine.
//
//   ComPtr<IPrimitiveShape> street;
//   if (HRESULT hr = WrapFrameworkGeometry(geometry, street.Out()); Failed(hr)) return hr;
//
// The way back is ShapeConversion::ToFrameworkGeometry (module/shapes/shape_conversion.h).
#ifndef ENGINE_PLUGINS_SHAPES_H_
#define ENGINE_PLUGINS_SHAPES_H_

#include <optional>

#include "interfaces/engine/plugins/primitive_shape.h"
#include "interfaces/index/search/coordref.h"
#include "platform/com/com_object.h"

namespace Vrel {

namespace LE {

struct PointValues {
  double x = 0;
  double y = 0;
  std::optional<double> z;
  std::optional<double> m;
};

// One point, or none.
class PrimitiveShapePoint : public ComObject<IPrimitiveShape> {
 public:
  explicit PrimitiveShapePoint(std::optional<PointValues> point, ComPtr<ICoordref> reference = {})
      : point_(point), reference_(std::move(reference)) {}

  HRESULT HasZ(bool* out) override;
  HRESULT HasM(bool* out) override;
  HRESULT IsEmpty(bool* out) override;
  HRESULT GetExtent(int32_t part, ShapeExtent* out) override;
  HRESULT GetPartCount(uint32_t* out) override;
  HRESULT GetPointCount(int32_t part, uint32_t* out) override;
  HRESULT GetPoints(uint32_t* first_points, double* xy, double* z, double* m) override;
  HRESULT GetCoordref(ICoordref** out) override;
  HRESULT SetEmpty() override;
  HRESULT IsPolygon(bool* out) override;

 private:
  std::optional<PointValues> point_;
  ComPtr<ICoordref> reference_;
};

}  // namespace LE

// A point is copied, every other geometry is looked at in place. E_NOINTERFACE for what is none. A
// wrapper writes 0 for a z or m that is missing.
HRESULT WrapFrameworkGeometry(IUnknown* geometry, IPrimitiveShape** out);

// A longitude as shapes between these two see it: -179.9 is 180.1 for those at 179.9.
double TurnTowards(double x, double x_min, double x_max);

// Whether a shape is an area. In an index of areas lines are called polygons, too, but they do not
// end where they begin.
bool IsArea(IPrimitiveShape* shape);

// The shape or geometry in a value; E_FAIL for a value that is no object.
HRESULT ShapeFromValue(const VARIANT& value, IPrimitiveShape** out);

}  // namespace Vrel

#endif  // ENGINE_PLUGINS_SHAPES_H_
