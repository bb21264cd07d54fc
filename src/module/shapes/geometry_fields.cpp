#include "module/shapes/geometry_fields.h"

#include "interfaces/locators/address_geocoding.h"
#include "module/values/objects.h"
#include "platform/data/fields.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

HRESULT FindGeometryField(IFields* fields, IField** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (!fields) return E_INVALIDARG;
  int32_t count = 0;
  if (HRESULT hr = fields->GetCount(&count); Failed(hr)) return hr;
  for (int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    int32_t type = 0;
    HRESULT hr = fields->GetField(i, field.Out());
    if (Succeeded(hr)) hr = field->GetType(&type);
    if (Failed(hr)) return hr;
    if (type != kFieldGeometry) continue;
    *out = field.Detach();
    return S_OK;
  }
  return E_FAIL;
}

HRESULT GetGeometryFieldDefinition(IFields* fields, ISpatialReference** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  ComPtr<IField> field;
  ComPtr<IGeometryDefinition> definition;
  ComPtr<ISpatialReference> reference;
  HRESULT hr = FindGeometryField(fields, field.Out());
  if (Succeeded(hr)) hr = field->GetGeometryDefinition(definition.Out());
  if (Succeeded(hr))
    hr = definition ? definition->GetSpatialReference(reference.Out()) : E_NOINTERFACE;
  return Failed(hr) ? hr : CloneAs(reference.Get(), out);
}

HRESULT GetClassGeometryDefinition(IUnknown* locator, ISpatialReference** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  ComPtr<IAddressGeocoding> geocoding = QueryFor<IAddressGeocoding>(locator);
  if (!geocoding) return E_NOINTERFACE;
  ComPtr<IFields> fields;
  HRESULT hr = geocoding->GetMatchFields(fields.Out());
  return Failed(hr) ? hr : GetGeometryFieldDefinition(fields.Get(), out);
}

}  // namespace Vrel
