// The plain style, for classes of locators that bring none of their own: a name, texts and
// properties, which a host reads and writes through IPropertySet. It geocodes nothing.
#ifndef CLASSIC_INTEGRATION_GENERIC_LOCATOR_STYLE_H_
#define CLASSIC_INTEGRATION_GENERIC_LOCATOR_STYLE_H_

#include "interfaces/locators/create_loc_style.h"
#include "locators/base/minimal_locator.h"

namespace Vrel {

class GenericLocatorStyle final : public WithFaces<MinimalLocator, ILocatorStyle, IPropertySet> {
 public:
  explicit GenericLocatorStyle(IUnknown* outer = nullptr) : WithFaces(outer) { is_style_ = true; }

  HRESULT Clone(IUnknown** out) override;
  // ILocatorStyle and IPropertySet share this member: it always compares styles.
  HRESULT IsEqual(IUnknown* other, VARIANT_BOOL* out) override {
    return MinimalLocator::IsEqual(other, out);
  }

  // Of the style's own set.
  HRESULT Count(int32_t* out) override { return properties_->Count(out); }
  HRESULT GetProperty(const char16_t* name, VARIANT* out) override {
    return properties_->GetProperty(name, out);
  }
  HRESULT GetProperties(VARIANT* out) override { return properties_->GetProperties(out); }
  HRESULT GetAllProperties(VARIANT* names, VARIANT* values) override {
    return properties_->GetAllProperties(names, values);
  }
  HRESULT SetProperty(const char16_t* name, const VARIANT& value) override {
    return properties_->SetProperty(name, value);
  }
  HRESULT SetProperties(const VARIANT& names, const VARIANT& values) override {
    return properties_->SetProperties(names, values);
  }
  HRESULT RemoveProperty(const char16_t* name) override {
    return properties_->RemoveProperty(name);
  }

  using MinimalLocator::GetProperties;
  HRESULT SetProperties(IPropertySet* properties) override;  // keeps a copy

  // It has no data of its own.
  HRESULT OnDelete(int32_t) override { return S_OK; }
  HRESULT OnRename(const char16_t*, int32_t) override { return S_OK; }
  HRESULT OnCopy(ILocatorWorkspace*, const char16_t*, IPropertySet*, const char16_t*,
                 ITrackCancel*) override {
    return S_OK;
  }

 protected:
  GUID ClassIdentifier() const override { return kGenericLocatorStyleClass; }
  const char16_t* GetErrorSource() const override {
    return u"\"vrelLocation.GenericLocatorStyle\"";
  }

 private:
  GenericLocatorStyle(const GenericLocatorStyle& other) : WithFaces(other) {}
};

}  // namespace Vrel

#endif  // CLASSIC_INTEGRATION_GENERIC_LOCATOR_STYLE_H_
