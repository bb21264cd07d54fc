#include "module/shapes/geometry_fields.h"

#include "interfaces/locators/address_geocoding.h"
#include "module/values/field_names.h"
#include "module/values/objects.h"
#include "platform/data/fields.h"
#include "platform/geometry/geometry.h"

namespace Vrel {

HRESULT FindGeometryField(IFields* fields, IField** out) {
  return GuardOut(out, [&] {
    if (!fields) return E_INVALIDARG;
    for (const ComPtr<IField>& field : ListFields(fields)) {
      int32_t type = 0;
      Check(field->GetType(&type));
      if (type == kFieldGeometry) return field.CopyTo(out);
    }
    return E_FAIL;
  });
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
