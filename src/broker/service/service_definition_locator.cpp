/*
 * Gives the service classes the little that hosts expect of a locator: properties, match fields
 * and address fields. The rest is refused or left to the base class.
 */
#include "broker/service/service_definition_locator.h"

#include "module/shapes/wgs84.h"
#include "module/values/properties.h"
#include "platform/com/failure.h"
#include "platform/core/create.h"
#include "platform/data/fields.h"

namespace Vrel {

HRESULT ServiceDefinitionMinimalLocator::InternalQueryInterface(const GUID& iid, void** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  // The base class would answer for these interfaces. Hiding them keeps a caller from finding
  // abilities that the class does not have.
  for (const GUID& hidden :
       {IClone::kIid, IRulLocator::kIid, ISQLPrivilege::kIid, ILocatorEvents::kIid}) {
    if (iid == hidden) return E_NOINTERFACE;
  }
  return WithFaces::InternalQueryInterface(iid, out);
}

HRESULT ServiceDefinitionMinimalLocator::SetProperties(IPropertySet* properties) {
  GUID clsid;
  // Only a CLSID equal to this class's own is refused. Properties without one, or with another, go
  // on to the base class.
  if (Succeeded(GetPropertyClsid(properties, u"CLSID", &clsid)) && clsid == ClassIdentifier()) {
    return FailWith(E_ACCESSDENIED, u"No file starts a broker's service: a program makes it.");
  }
  return WithFaces::SetProperties(properties);
}

HRESULT ServiceDefinitionMinimalLocator::GetMatchFields(IFields** out) {
  return GuardOut(out, [&] {
    const ComPtr<IFieldsEdit> fields = NewFields();
    Check(fields->AddField(NewShapeField(u"Shape", IGeometry::kPoint, MakeDegrees().Get()).Get()));
    Check(fields->AddField(NewField(u"Status", kFieldText, -1).Get()));
    return fields.CopyTo(out);
  });
}

HRESULT ServiceDefinitionMinimalLocator::GetAddressFields(IFields** out) {
  // The caller gets an empty collection, not null.
  return Guard([&] { return NewFields().CopyTo(out); });
}

}  // namespace Vrel
