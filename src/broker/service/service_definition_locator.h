// The root of the classes by which processes rate locators for each other. They are locators only so that hosts make them
// like all others: they have no index and no reference data, match nothing, and cannot be copied or stored.
#ifndef BROKER_SERVICE_SERVICE_DEFINITION_LOCATOR_H_
#define BROKER_SERVICE_SERVICE_DEFINITION_LOCATOR_H_

#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/address_inputs.h"
#include "locators/base/minimal_locator.h"

namespace Vrel {

class ServiceDefinitionMinimalLocator
    : public WithFaces<MinimalLocator, IAddressGeocoding, IAddressInputs> {
 public:
  // Refuses properties that say the class: those stand in a file, which others may have written.
  HRESULT SetProperties(IPropertySet* properties) override;

  HRESULT GetMatchFields(IFields** out) override;    // "Shape", a point, and "Status"
  HRESULT GetAddressFields(IFields** out) override;  // none
  HRESULT CheckLocatorValid() override { return S_OK; }

  HRESULT GeocodeAddress(IPropertySet*, IPropertySet**) override { return E_NOTIMPL; }
  HRESULT MatchTable(ITable*, const char16_t*, const char16_t*, IUnknown*, const char16_t*,
                     IPropertySet*, ITrackCancel*) override {
    return E_NOTIMPL;
  }
  HRESULT GetDefaultInputFieldNames(const char16_t*, VARIANT*) override { return E_NOTIMPL; }
  HRESULT Clone(IUnknown** out) override { return out ? E_NOTIMPL : E_POINTER; }
  HRESULT Assign(IUnknown* source) override { return source ? E_NOTIMPL : E_INVALIDARG; }

 protected:
  using WithFaces::WithFaces;
  HRESULT InternalQueryInterface(const GUID& iid, void** out) override;
};

}  // namespace Vrel

#endif  // BROKER_SERVICE_SERVICE_DEFINITION_LOCATOR_H_
