#include "classic/integration/address_locator_style.h"

#include "module/values/properties.h"

namespace Vrel {

template <class Call>
HRESULT AddressLocatorStyle::AsStyle(Call call) {
  static constexpr char16_t kQuery[] = u"Query.CLSID", kIndex[] = u"RD.LocatorIndex",
                            kRules[] = u"EmbedGeocodingRules";
  return Guard([&] {
    Variant value;
    // The property stays in the style, though empty: readers expect it.
    if (properties_->GetProperty(kQuery, value.Out()) != S_OK) {
      Check(properties_->SetProperty(kQuery, Variant()));
    }
    ScopedProperties properties(&properties_);
    properties.Set(kQuery, u"{0CD74639-E97C-4abb-B627-AFFF13F2210E}");
    if (properties_->GetProperty(kIndex, value.Out()) == S_OK) properties.Remove(kIndex);
    if (properties_->GetProperty(kRules, value.Out()) == S_OK) properties.Set(kRules, u"False");
    return call();
  });
}

HRESULT AddressLocatorStyle::GetOutputFields(IFields** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  return AsStyle([&] {
    return library_ ? library_->GetOutputFields(static_cast<ILocator2*>(this), out) : E_UNEXPECTED;
  });
}

HRESULT AddressLocatorStyle::StandardizeTable(ITable* input, const char16_t* address_fields,
                                              const char16_t* filter, IUnknown* output,
                                              const char16_t* output_fields,
                                              IPropertySet* properties, ITrackCancel* tracker) {
  return AsStyle([&] {
    return WithFaces::StandardizeTable(input, address_fields, filter, output, output_fields,
                                       properties, tracker);
  });
}

HRESULT AddressLocatorStyle::GetStandardizationFields(IFields** out) {
  return AsStyle([&] { return WithFaces::GetStandardizationFields(out); });
}

HRESULT AddressLocatorStyle::StandardizeAddress(const char16_t* address, IPropertySet** out) {
  return AsStyle([&] { return WithFaces::StandardizeAddress(address, out); });
}

HRESULT AddressLocatorStyle::Clone(IUnknown** out) {
  return GuardOut(out, [&] {
    const auto copy = ComPtr<AddressLocatorStyle>::Attach(new AddressLocatorStyle(*this));
    Check(copy->SetProperties(properties_.Get()));
    Check(copy->CopyReferenceDataTables(Outer()));
    return copy->QueryInterface(IClone::kIid, reinterpret_cast<void**>(out));
  });
}

HRESULT AddressLocatorStyle::Assign(IUnknown* source) {
  if (source && !QueryFor<IGeocodingProperties>(source)) return Refused(E_INVALIDARG);
  const HRESULT hr = WithFaces::Assign(source);
  // Takes over the preferred field names, which the properties of a locator no longer hold.
  if (Succeeded(hr)) CopyReferenceDataTables(source);
  return hr;
}

HRESULT AddressLocatorStyle::IsEqual(IUnknown* other, VARIANT_BOOL* out) {
  if (!other || !out) return E_POINTER;
  *out = VARIANT_FALSE;
  return QueryFor<IGeocodingProperties>(other) ? WithFaces::IsEqual(other, out) : E_INVALIDARG;
}

}  // namespace Vrel
