/*
 * Decides which interfaces the wrapper shows, and packs a change of the default input field names
 * as a Setting that owns its values, so an override of Change can keep it after the call.
 */
#include "composite/forwarding_locator.h"

namespace Vrel {

HRESULT ForwardingLocator::InternalQueryInterface(const GUID& iid, void** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (locator_ && iid != IUnknown::kIid && iid != ILocator::kIid) {
    ComPtr<IUnknown> face;
    void* answer = nullptr;
    if (Failed(locator_->QueryInterface(iid, &answer))) return E_NOINTERFACE;
    // Takes over the reference that QueryInterface added, so the probe is released when the block
    // ends. The caller gets a face of this object, not of the wrapped locator.
    face = ComPtr<IUnknown>::Attach(static_cast<IUnknown*>(answer));
  }
  return WithFaces::InternalQueryInterface(iid, out);
}

HRESULT ForwardingLocator::SetDefaultInputFieldNames(const char16_t* field, const VARIANT& names) {
  // Only its address matters: it is the name under which changes for the same field replace each
  // other.
  static constexpr char kName = 0;
  return Guard([&] {
    const BString field_text(field);  // null stays null
    return Change({&kName, field_text.Str(),
                   [field_text, names = Variant(names)](IUnknown* locator) {
                     return Call(locator, &IGeocodingProperties::SetDefaultInputFieldNames,
                                 static_cast<const char16_t*>(field_text.Get()), names);
                   },
                   [field_text](IUnknown* locator) {
                     Variant now;
                     Call(locator, &IAddressInputs::GetDefaultInputFieldNames,
                          static_cast<const char16_t*>(field_text.Get()), now.Out());
                     return now;
                   }});
  });
}

}  // namespace Vrel
