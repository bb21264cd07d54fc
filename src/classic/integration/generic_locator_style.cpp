/*
 * Takes a copy of the host's property set as the style's own, and clones a style by passing that
 * set through the same path.
 */
#include "classic/integration/generic_locator_style.h"

namespace Vrel {

HRESULT GenericLocatorStyle::SetProperties(IPropertySet* properties) {
  if (!properties) return E_POINTER;
  ComPtr<IPropertySet> copy;
  HRESULT hr = CopyPropertySet(properties, copy.Out());
  if (Succeeded(hr)) hr = MinimalLocator::SetProperties(properties);
  // Replaced last, so a failure above does not reach this step.
  if (Succeeded(hr)) properties_ = std::move(copy);
  return hr;
}

HRESULT GenericLocatorStyle::Clone(IUnknown** out) {
  return GuardOut(out, [&] {
    const auto copy = ComPtr<GenericLocatorStyle>::Attach(new GenericLocatorStyle(*this));
    Check(copy->SetProperties(properties_.Get()));
    return copy->QueryInterface(IClone::kIid, reinterpret_cast<void**>(out));
  });
}

}  // namespace Vrel
