// A locator that stands in front of another one and hands every call on to it. The adapters of a
// broker's participants change what they need and keep the rest.
//
// It answers only the interfaces that the wrapped locator answers too, so callers see what the
// participant can really do.
#ifndef COMPOSITE_FORWARDING_LOCATOR_H_
#define COMPOSITE_FORWARDING_LOCATOR_H_

#include <functional>

#include "interfaces/locators/address_candidates.h"
#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/locator.h"
#include "interfaces/locators/locator_impl.h"
#include "interfaces/locators/map_extent_support.h"
#include "interfaces/locators/reverse_geocoding.h"
#include "interfaces/locators/setting_changes.h"
#include "interfaces/locators/single_line_address_input.h"
#include "locators/base/locator_setting.h"

namespace Vrel {

class ForwardingLocator
    : public WithSettings<Unknown, ILocator, IAddressGeocoding, IMapExtentSupport,
                          IGeocodingProperties, IAddressCandidates2, ISingleLineAddressInput,
                          ILocatorImpl, IReverseGeocoding, ISettingChanges> {
 public:
  HRESULT GetName(BSTR* out) override { return Get(&ILocator::GetName, out); }
  HRESULT GetDescription(BSTR* out) override { return Get(&ILocator::GetDescription, out); }
  HRESULT SetDescription(const char16_t* text) override {
    return SetText<ILocator, &ILocator::GetDescription, &ILocator::SetDescription>(text);
  }
  HRESULT GetCategory(BSTR* out) override { return Get(&ILocator::GetCategory, out); }
  HRESULT CreateUserInterface(IUnknown** out) override {
    return Get(&ILocator::CreateUserInterface, out);
  }

  HRESULT SetName(const char16_t* name) override {
    return SetText<ILocatorImpl, &ILocator::GetName, &ILocatorImpl::SetName>(name);
  }
  HRESULT SetCategory(const char16_t* category) override {
    return SetText<ILocatorImpl, &ILocator::GetCategory, &ILocatorImpl::SetCategory>(category);
  }
  HRESULT GetProperties(IPropertySet** out) override {
    return Get(&ILocatorImpl::GetProperties, out);
  }
  HRESULT SetProperties(IPropertySet* properties) override {
    return properties ? Forward(&ILocatorImpl::SetProperties, properties) : E_INVALIDARG;
  }

  uint64_t CountSettingChanges() override {
    const auto changes = QueryFor<ISettingChanges>(locator_.Get());
    return changes ? changes->CountSettingChanges() : 0;
  }

  HRESULT GetAddressFields(IFields** out) override {
    return Get(&IAddressInputs::GetAddressFields, out);
  }
  HRESULT GetDefaultInputFieldNames(const char16_t* field, VARIANT* out) override {
    return out ? Forward(&IAddressInputs::GetDefaultInputFieldNames, field, out) : no_place_;
  }
  HRESULT SetDefaultInputFieldNames(const char16_t* field, const VARIANT& names) override;

  HRESULT GetMatchFields(IFields** out) override {
    return Get(&IAddressGeocoding::GetMatchFields, out);
  }
  HRESULT CheckLocatorValid() override { return Forward(&IAddressGeocoding::CheckLocatorValid); }
  HRESULT GetCandidateFields(IFields** out) override {
    return Get(&IAddressCandidates::GetCandidateFields, out);
  }
  HRESULT GetSingleLineAddressField(IField** out) override {
    return Get(&ISingleLineAddressInput::GetSingleLineAddressField, out);
  }
  HRESULT GetSingleLineFieldNames(VARIANT* out) override {
    return Get(&ISingleLineAddressInput::GetSingleLineFieldNames, out);
  }

 protected:
  // `no_place` is the answer to a null out-pointer.
  explicit ForwardingLocator(HRESULT no_place) : no_place_(no_place) {}
  HRESULT InternalQueryInterface(const GUID& iid, void** out) override;

  // Around every call of the wrapped locator.
  virtual HRESULT Run(const std::function<HRESULT()>& call) = 0;

  HRESULT ReadSetting(const LocatorSetting& setting, Variant* out) override {
    return out ? Run([&] { return setting.get(locator_.Get(), out); }) : no_place_;
  }
  HRESULT WriteSetting(const LocatorSetting& setting, const Variant& value) override {
    return Change({&setting,
                   {},
                   [&setting, value](IUnknown* locator) { return setting.set(locator, value); },
                   [&setting](IUnknown* locator) {
                     Variant now;
                     return Succeeded(setting.get(locator, &now)) ? now : Variant();
                   }});
  }

  // A change of a locator: how it is made and how it is seen. Two with the same name and field
  // replace each other.
  struct Setting {
    const void* name;
    String field;  // only default input field names belong to one
    std::function<HRESULT(IUnknown* locator)> set;
    std::function<Variant(IUnknown* locator)> get;  // empty when it cannot be read
  };
  virtual HRESULT Change(const Setting& setting) {
    return Run([&] { return setting.set(locator_.Get()); });
  }

  // E_NOINTERFACE when the locator lacks the interface.
  template <class I, class... Parameters, class... Arguments>
  static HRESULT Call(IUnknown* locator, HRESULT (I::*method)(Parameters...),
                      const Arguments&... arguments) {
    const ComPtr<I> face = QueryFor<I>(locator);
    return face ? (face.Get()->*method)(arguments...) : E_NOINTERFACE;
  }
  template <class I, class... Parameters, class... Arguments>
  HRESULT Forward(HRESULT (I::*method)(Parameters...), const Arguments&... arguments) {
    return Run([&] { return Call(locator_.Get(), method, arguments...); });
  }
  template <class I, class T>
  HRESULT Get(HRESULT (I::*getter)(T*), T* out) {
    return out ? Forward(getter, out) : no_place_;
  }

  ComPtr<ILocator> locator_;  // the wrapped one; null before the initialisation

 private:
  template <class I, auto kGetter, auto kSetter>
  HRESULT SetText(const char16_t* text) {
    static constexpr LocatorSetting kSetting{nullptr, settings::kText, LocatorSetting::kEachLocator,
                                             settings::Get<ILocator, kGetter>,
                                             settings::Set<I, kSetter>};
    return Guard([&] { return WriteSetting(kSetting, Variant(text)); });
  }

  const HRESULT no_place_;
};

}  // namespace Vrel

#endif  // COMPOSITE_FORWARDING_LOCATOR_H_
