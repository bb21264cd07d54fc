/*
 * Finds the shape field of a field collection and hands out a copy of the spatial reference behind
 * it. The functions build on each other: the locator one fetches the match fields, the next one
 * looks up the geometry field in them and clones its reference.
 */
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
      // The first match in list order wins, so later geometry fields are not seen.
      if (type == kFieldGeometry) return field.CopyTo(out);
    }
    return E_FAIL;
  });
}

HRESULT GetGeometryFieldDefinition(IFields* fields, ISpatialReference** out) {
  return GuardOut(out, [&] {
    ComPtr<IField> field;
    ComPtr<IGeometryDefinition> definition;
    ComPtr<ISpatialReference> reference;
    Check(FindGeometryField(fields, field.Out()));
    Check(field->GetGeometryDefinition(definition.Out()));
    // The call can succeed and still leave no definition, which the next line would dereference.
    if (!definition) return E_NOINTERFACE;
    Check(definition->GetSpatialReference(reference.Out()));
    return CloneAs(reference.Get(), out);
  });
}

HRESULT GetClassGeometryDefinition(IUnknown* locator, ISpatialReference** out) {
  return GuardOut(out, [&] {
    const auto geocoding = QueryFor<IAddressGeocoding>(locator);
    ComPtr<IFields> fields;
    if (!geocoding) return E_NOINTERFACE;
    Check(geocoding->GetMatchFields(fields.Out()));
    return GetGeometryFieldDefinition(fields.Get(), out);
  });
}

}  // namespace Vrel
