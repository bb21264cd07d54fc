// A stored shape as the engine's geometry. It has everything that it tells, so it stays valid when
// its storage goes.
//
//   SShapeData shape;
//   if (!shapes->GetShapeData(id, &shape)) return E_FAIL;
//   HRESULT hr = PrimitiveShapeWrp::CreateInstance(std::move(shape), coordref, &out);
#ifndef INDEX_STRUCTURES_SHAPE_PRIMITIVE_SHAPE_WRP_H_
#define INDEX_STRUCTURES_SHAPE_PRIMITIVE_SHAPE_WRP_H_

#include "interfaces/engine/plugins/primitive_shape.h"
#include "interfaces/index/search/coordref.h"
#include "interfaces/index/structures/shape/gg_shape_storage.h"
#include "platform/com/com_object.h"

namespace Vrel {

class PrimitiveShapeWrp final : public ComObject<IPrimitiveShape> {
 public:
  // All shapes of a storage share one reference.
  static HRESULT CreateInstance(SShapeData shape, ICoordref* coordref, IPrimitiveShape** out);

  PrimitiveShapeWrp(SShapeData shape, ICoordref* coordref);

  HRESULT HasZ(bool* out) override;
  HRESULT HasM(bool* out) override;
  HRESULT IsEmpty(bool* out) override;
  HRESULT GetExtent(int32_t part, ShapeExtent* out) override;  // of all parts, whichever is asked
  HRESULT GetPartCount(uint32_t* out) override;
  HRESULT GetPointCount(int32_t part, uint32_t* out) override;
  HRESULT GetPoints(uint32_t* first_points, double* xy, double* z, double* m) override;
  HRESULT GetCoordref(ICoordref** out) override;
  HRESULT SetEmpty() override { return E_NOTIMPL; }
  HRESULT IsPolygon(bool* out) override;

 private:
  const SShapeData shape_;
  const ComPtr<ICoordref> coordref_;
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_SHAPE_PRIMITIVE_SHAPE_WRP_H_
