#include "index/structures/shape/coordref_wrp.h"

#include "platform/core/values.h"

namespace Vrel {

namespace {

HRESULT HandOutRange(bool has, double origin, double units, double* origin_out, double* units_out) {
  if (!origin_out || !units_out) return E_POINTER;
  if (!has) return E_UNEXPECTED;
  *origin_out = origin;
  *units_out = units;
  return S_OK;
}

}  // namespace

HRESULT CoordrefWrp::GetXY(double* x_origin, double* y_origin, double* units) {
  if (!x_origin || !y_origin || !units) return E_POINTER;
  *x_origin = coordref_.x_origin;
  *y_origin = coordref_.y_origin;
  *units = coordref_.xy_units;
  return S_OK;
}

HRESULT CoordrefWrp::GetZ(double* origin, double* units) {
  return HandOutRange(coordref_.has_z, coordref_.z_origin, coordref_.z_units, origin, units);
}

// An index does not keep the range of m, and no host could use units of 0.
HRESULT CoordrefWrp::GetM(double* origin, double* units) {
  const bool lost = coordref_.m_origin == 0 && coordref_.m_units == 0;
  return HandOutRange(coordref_.has_m, coordref_.m_origin, lost ? 1 : coordref_.m_units, origin,
                      units);
}

HRESULT CoordrefWrp::GetFirstFlag(VARIANT_BOOL* out) { return HandOut(coordref_.first_flag, out); }
HRESULT CoordrefWrp::HasZ(VARIANT_BOOL* out) { return HandOut(coordref_.has_z, out); }
HRESULT CoordrefWrp::HasM(VARIANT_BOOL* out) { return HandOut(coordref_.has_m, out); }
HRESULT CoordrefWrp::IsPolygon(VARIANT_BOOL* out) { return HandOut(coordref_.is_polygon, out); }
HRESULT CoordrefWrp::GetText(BSTR* out) { return HandOut(coordref_.text, out); }

}  // namespace Vrel
