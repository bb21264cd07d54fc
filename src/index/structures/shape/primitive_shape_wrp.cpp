#include "index/structures/shape/primitive_shape_wrp.h"

#include <utility>

#include "platform/core/values.h"

namespace Vrel {

HRESULT PrimitiveShapeWrp::CreateInstance(SShapeData shape, ICoordref* coordref,
                                          IPrimitiveShape** out) {
  return GuardOut(
      out, [&] { *out = MakeObject<PrimitiveShapeWrp>(std::move(shape), coordref).Detach(); });
}

PrimitiveShapeWrp::PrimitiveShapeWrp(SShapeData shape, ICoordref* coordref)
    : shape_(std::move(shape)), coordref_(coordref) {}

HRESULT PrimitiveShapeWrp::HasZ(bool* out) { return HandOut(shape_.has_z, out); }
HRESULT PrimitiveShapeWrp::HasM(bool* out) { return HandOut(shape_.has_m, out); }
HRESULT PrimitiveShapeWrp::IsEmpty(bool* out) { return HandOut(shape_.is_null, out); }

HRESULT PrimitiveShapeWrp::GetExtent(int32_t, ShapeExtent* out) {
  return HandOut(shape_.is_null ? kEmptyExtent : shape_.extent, out);
}

HRESULT PrimitiveShapeWrp::GetPartCount(uint32_t* out) {
  return HandOut(static_cast<uint32_t>(shape_.parts.size()), out);
}

HRESULT PrimitiveShapeWrp::GetPointCount(int32_t part, uint32_t* out) {
  if (part < 0 || static_cast<uint32_t>(part) > shape_.parts.size()) return E_INVALIDARG;
  return HandOut(part == 0 ? static_cast<uint32_t>(shape_.points.size()) : shape_.parts[part - 1],
                 out);
}

HRESULT PrimitiveShapeWrp::GetPoints(uint32_t* first_points, double* xy, double* z, double* m) {
  for (const SShapePoint& point : shape_.points) {
    if (xy) {
      *xy++ = point.x;
      *xy++ = point.y;
    }
    if (z) *z++ = point.z;
    if (m) *m++ = point.m;
  }
  uint32_t first = 0;
  for (uint32_t part : shape_.parts) {
    if (first_points) *first_points++ = first;
    first += part;
  }
  return S_OK;
}

HRESULT PrimitiveShapeWrp::GetCoordref(ICoordref** out) { return coordref_.CopyTo(out); }

HRESULT PrimitiveShapeWrp::IsPolygon(bool* out) {
  if (!out) return E_POINTER;
  VARIANT_BOOL polygon = VARIANT_FALSE;
  if (coordref_) {
    if (HRESULT hr = coordref_->IsPolygon(&polygon); Failed(hr)) return hr;
  }
  *out = polygon != VARIANT_FALSE;
  return S_OK;
}

}  // namespace Vrel
