/*
 * Answers questions about a shape field's coordinates from two objects: the geometry definition
 * tells whether there are Z and M values and which shape type it is, and the spatial reference
 * supplies ranges and text. Create fetches the reference once and refuses to build a wrapper
 * without it, so the methods use both pointers unchecked. The definition is asked anew on each
 * call.
 */
#include "engine/definition/ux_coordref_wrapper.h"

#include "platform/core/values.h"

namespace Vrel {

namespace {

// Reads a range of the shapes' coordinates; E_UNEXPECTED when the definition has none.
template <class Get>
HRESULT GetDomain(HRESULT (IGeometryDefinition::*has)(VARIANT_BOOL*),
                  IGeometryDefinition* definition, Get get) {
  // Starting from false means that a range is read only after the definition has confirmed that
  // its shapes have that coordinate.
  VARIANT_BOOL flag = VARIANT_FALSE;
  if (HRESULT hr = (definition->*has)(&flag); Failed(hr)) return hr;
  return flag ? get() : E_UNEXPECTED;
}

}  // namespace

HRESULT UxCoordrefWrapper::Create(IGeometryDefinition* definition, ICoordref** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (!definition) return E_INVALIDARG;
  ComPtr<ISpatialReference> reference;
  if (HRESULT hr = definition->GetSpatialReference(reference.Out()); Failed(hr)) return hr;
  if (!reference) return E_FAIL;
  // Detach passes the new object's reference to the caller, who has to release it.
  return Guard([&] { *out = MakeObject<UxCoordrefWrapper>(definition, reference.Get()).Detach(); });
}

HRESULT UxCoordrefWrapper::GetXY(double* x_origin, double* y_origin, double* units) {
  return reference_->GetXYDomain(x_origin, y_origin, units);
}
HRESULT UxCoordrefWrapper::GetZ(double* origin, double* units) {
  return GetDomain(&IGeometryDefinition::GetHasZ, definition_.Get(),
                   [&] { return reference_->GetZDomain(origin, units); });
}
HRESULT UxCoordrefWrapper::GetM(double* origin, double* units) {
  return GetDomain(&IGeometryDefinition::GetHasM, definition_.Get(),
                   [&] { return reference_->GetMDomain(origin, units); });
}
HRESULT UxCoordrefWrapper::GetFirstFlag(VARIANT_BOOL* out) { return HandOut(false, out); }
HRESULT UxCoordrefWrapper::HasZ(VARIANT_BOOL* out) { return definition_->GetHasZ(out); }
HRESULT UxCoordrefWrapper::HasM(VARIANT_BOOL* out) { return definition_->GetHasM(out); }
HRESULT UxCoordrefWrapper::IsPolygon(VARIANT_BOOL* out) {
  // The result is false before the type is asked for, so a failing call leaves a defined value
  // behind.
  if (!out) return E_POINTER;
  *out = VARIANT_FALSE;
  int32_t type = 0;
  if (HRESULT hr = definition_->GetGeometryType(&type); Failed(hr)) return hr;
  *out = ToVariantBool(type == IGeometry::kPolygon);
  return S_OK;
}
HRESULT UxCoordrefWrapper::GetText(BSTR* out) { return reference_->GetText(out); }

}  // namespace Vrel
