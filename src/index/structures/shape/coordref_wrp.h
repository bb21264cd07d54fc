// The coordinate reference of stored shapes as the engine asks for it.
#ifndef INDEX_STRUCTURES_SHAPE_COORDREF_WRP_H_
#define INDEX_STRUCTURES_SHAPE_COORDREF_WRP_H_

#include <utility>

#include "interfaces/index/search/coordref.h"
#include "interfaces/index/structures/shape/gg_shape_storage.h"
#include "platform/com/com_object.h"

namespace Vrel {

class CoordrefWrp final : public ComObject<ICoordref> {
 public:
  explicit CoordrefWrp(SCoordref coordref) : coordref_(std::move(coordref)) {}

  HRESULT GetXY(double* x_origin, double* y_origin, double* units) override;
  HRESULT GetZ(double* origin, double* units) override;
  HRESULT GetM(double* origin, double* units) override;
  HRESULT GetFirstFlag(VARIANT_BOOL* out) override;
  HRESULT HasZ(VARIANT_BOOL* out) override;
  HRESULT HasM(VARIANT_BOOL* out) override;
  HRESULT IsPolygon(VARIANT_BOOL* out) override;
  HRESULT GetText(BSTR* out) override;

 private:
  const SCoordref coordref_;
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_SHAPE_COORDREF_WRP_H_
