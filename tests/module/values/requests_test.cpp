/*
 * Checks how a geometry is read from a property of a request and brought into the spatial
 * reference asked for. The result is a projected copy, nothing where no value is given, or a
 * StatusError where the value is of another kind.
 */
#include "module/values/requests.h"

#include <gtest/gtest.h>

#include "platform/core/create.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

namespace {

TEST(Requests, GiveAPlaceOrNone) {
  const ComPtr<ISpatialReference> wgs84 = MakeSpatialReference(kWgs84Text);
  const ComPtr<ISpatialReference> mercator = MakeSpatialReference(u"EPSG:3857");
  const auto read = [&](const Variant& value) {
    const ComPtr<IPropertySet> request = NewPropertySet();
    request->SetProperty(u"searchExtent", value);
    return ReadGeometry<IEnvelope>(request.Get(), u"searchExtent", mercator.Get());
  };
  const ComPtr<IEnvelope> extent = MakeEnvelope(0, 0, 10, 10, wgs84.Get());
  double x_min, y_min, x_max = 0, y_max;
  read(Variant(extent))->GetBounds(&x_min, &y_min, &x_max, &y_max);
  // 10 degrees of longitude are 6378137 * pi / 18 = 1113194.9 meters in this projection, so the
  // coordinates were converted and not just given another reference.
  EXPECT_NEAR(x_max, 1113194.9, 0.1);
  extent->GetBounds(&x_min, &y_min, &x_max, &y_max);
  EXPECT_EQ(x_max, 10);  // the caller's own stays

  EXPECT_FALSE(ReadGeometry<IEnvelope>(NewPropertySet().Get(), u"searchExtent", mercator.Get()));
  for (const Variant& none : {Variant(), Variant::Null(), Variant(static_cast<IUnknown*>(nullptr)),
                              Variant::Array(SafeArrayCreateVector(VT_VARIANT, 0))}) {
    EXPECT_FALSE(read(none)) << none.Kind();
  }
  // An empty text does not pass as no value, and a point is refused although it is a geometry,
  // because an envelope was asked for.
  for (const Variant& other :
       {Variant(u""), Variant(1), Variant(CreateObject<IPoint>(kPointClass))}) {
    EXPECT_THROW(read(other), StatusError) << other.Kind();
  }
}

}  // namespace

}  // namespace Vrel
