// A locator that stands in front of another one and hands every call on to it. The adapters of a
// broker's participants change what they need and keep the rest.
//
// It answers only the interfaces that the wrapped locator answers too, so callers see what the
// participant can really do.
#ifndef COMPOSITE_FORWARDING_LOCATOR_H_
#define COMPOSITE_FORWARDING_LOCATOR_H_

#include <functional>
#include <type_traits>

#include "interfaces/locators/address_candidates.h"
#include "interfaces/locators/address_geocoding.h"
#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/locator.h"
#include "interfaces/locators/locator_impl.h"
#include "interfaces/locators/map_extent_support.h"
#include "interfaces/locators/reverse_geocoding.h"
#include "interfaces/locators/reverse_geocoding_properties.h"
#include "interfaces/locators/single_line_address_input.h"
#include "module/com/unknown.h"
#include "platform/core/values.h"

namespace Vrel {

class ForwardingLocator
    : public WithFaces<Unknown, ILocator, IAddressGeocoding, IMapExtentSupport,
                       IGeocodingProperties, IAddressCandidates2, ISingleLineAddressInput,
                       ILocatorImpl, IReverseGeocoding, IReverseGeocodingProperties> {
  using P = IGeocodingProperties;
  using R = IReverseGeocodingProperties;

 public:
  HRESULT GetName(BSTR* out) override { return Get(&ILocator::GetName, out); }
  HRESULT GetDescription(BSTR* out) override { return Get(&ILocator::GetDescription, out); }
  HRESULT SetDescription(const char16_t* text) override {
    return Set<&ILocator::GetDescription, &ILocator::SetDescription>(text);
  }
  HRESULT GetCategory(BSTR* out) override { return Get(&ILocator::GetCategory, out); }
  HRESULT CreateUserInterface(IUnknown** out) override {
    return Get(&ILocator::CreateUserInterface, out);
  }

  HRESULT SetName(const char16_t* name) override {
    return Set<&ILocator::GetName, &ILocatorImpl::SetName>(name);
  }
  HRESULT SetCategory(const char16_t* category) override {
    return Set<&ILocator::GetCategory, &ILocatorImpl::SetCategory>(category);
  }
  HRESULT GetProperties(IPropertySet** out) override {
    return Get(&ILocatorImpl::GetProperties, out);
  }
  HRESULT SetProperties(IPropertySet* properties) override {
    return properties ? Forward(&ILocatorImpl::SetProperties, properties) : E_INVALIDARG;
  }

  HRESULT GetAddressFields(IFields** out) override { return Get(&P::GetAddressFields, out); }
  HRESULT GetDefaultInputFieldNames(const char16_t* field, VARIANT* out) override {
    return out ? Forward(&IAddressInputs::GetDefaultInputFieldNames, field, out) : no_place_;
  }
  HRESULT SetDefaultInputFieldNames(const char16_t* field, const VARIANT& names) override;

  HRESULT GetMinimumMatchScore(int32_t* out) override { return Get(&P::GetMinimumMatchScore, out); }
  HRESULT SetMinimumMatchScore(int32_t score) override {
    return Set<&P::GetMinimumMatchScore, &P::SetMinimumMatchScore>(score);
  }
  HRESULT GetMinimumCandidateScore(int32_t* out) override {
    return Get(&P::GetMinimumCandidateScore, out);
  }
  HRESULT SetMinimumCandidateScore(int32_t score) override {
    return Set<&P::GetMinimumCandidateScore, &P::SetMinimumCandidateScore>(score);
  }
  HRESULT GetSpellingSensitivity(int32_t* out) override {
    return Get(&P::GetSpellingSensitivity, out);
  }
  HRESULT SetSpellingSensitivity(int32_t sensitivity) override {
    return Set<&P::GetSpellingSensitivity, &P::SetSpellingSensitivity>(sensitivity);
  }
  HRESULT GetEndOffset(int32_t* out) override { return Get(&P::GetEndOffset, out); }
  HRESULT SetEndOffset(int32_t percent) override {
    return Set<&P::GetEndOffset, &P::SetEndOffset>(percent);
  }
  HRESULT GetSideOffset(double* out) override { return Get(&P::GetSideOffset, out); }
  HRESULT SetSideOffset(double distance) override {
    return Set<&P::GetSideOffset, &P::SetSideOffset>(distance);
  }
  HRESULT GetSideOffsetUnits(int32_t* out) override { return Get(&P::GetSideOffsetUnits, out); }
  HRESULT SetSideOffsetUnits(int32_t units) override {
    return Set<&P::GetSideOffsetUnits, &P::SetSideOffsetUnits>(units);
  }
  HRESULT GetWriteXYCoordFields(VARIANT_BOOL* out) override {
    return Get(&P::GetWriteXYCoordFields, out);
  }
  HRESULT SetWriteXYCoordFields(VARIANT_BOOL write) override {
    return Set<&P::GetWriteXYCoordFields, &P::SetWriteXYCoordFields>(write);
  }
  HRESULT GetWriteStandardizedAddressField(VARIANT_BOOL* out) override {
    return Get(&P::GetWriteStandardizedAddressField, out);
  }
  HRESULT SetWriteStandardizedAddressField(VARIANT_BOOL write) override {
    return Set<&P::GetWriteStandardizedAddressField, &P::SetWriteStandardizedAddressField>(write);
  }
  HRESULT GetWriteReferenceIDField(VARIANT_BOOL* out) override {
    return Get(&P::GetWriteReferenceIDField, out);
  }
  HRESULT SetWriteReferenceIDField(VARIANT_BOOL write) override {
    return Set<&P::GetWriteReferenceIDField, &P::SetWriteReferenceIDField>(write);
  }
  HRESULT GetWritePercentAlongField(VARIANT_BOOL* out) override {
    return Get(&P::GetWritePercentAlongField, out);
  }
  HRESULT SetWritePercentAlongField(VARIANT_BOOL write) override {
    return Set<&P::GetWritePercentAlongField, &P::SetWritePercentAlongField>(write);
  }
  HRESULT GetMatchIfScoresTie(VARIANT_BOOL* out) override {
    return Get(&P::GetMatchIfScoresTie, out);
  }
  HRESULT SetMatchIfScoresTie(VARIANT_BOOL match) override {
    return Set<&P::GetMatchIfScoresTie, &P::SetMatchIfScoresTie>(match);
  }
  HRESULT GetIntersectionConnectors(BSTR* out) override {
    return Get(&P::GetIntersectionConnectors, out);
  }
  HRESULT SetIntersectionConnectors(const char16_t* connectors) override {
    return Set<&P::GetIntersectionConnectors, &P::SetIntersectionConnectors>(connectors);
  }
  HRESULT GetUseRelativePaths(VARIANT_BOOL* out) override {
    return Get(&P::GetUseRelativePaths, out);
  }
  HRESULT SetUseRelativePaths(VARIANT_BOOL relative) override {
    return Set<&P::GetUseRelativePaths, &P::SetUseRelativePaths>(relative);
  }

  HRESULT GetReverseDistance(double* out) override { return Get(&R::GetReverseDistance, out); }
  HRESULT SetReverseDistance(double distance) override {
    return Set<&R::GetReverseDistance, &R::SetReverseDistance>(distance);
  }
  HRESULT GetReverseDistanceUnits(int32_t* out) override {
    return Get(&R::GetReverseDistanceUnits, out);
  }
  HRESULT SetReverseDistanceUnits(int32_t units) override {
    return Set<&R::GetReverseDistanceUnits, &R::SetReverseDistanceUnits>(units);
  }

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

  // A setting of a locator: how it is made and how it is read. Two of one name and of one field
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
  template <auto kSetter>
  static constexpr char kNameOf = 0;  // its address tells the settings apart

  template <auto kGetter, auto kSetter, class T>
  HRESULT Set(const T& value) {
    if constexpr (std::is_same_v<T, const char16_t*>) {
      const BString text(value);  // null stays null
      return Change({&kNameOf<kSetter>,
                     {},
                     [=](IUnknown* locator) {
                       return Call(locator, kSetter, static_cast<const char16_t*>(text.Get()));
                     },
                     [](IUnknown* locator) {
                       BString now;
                       return Succeeded(Call(locator, kGetter, now.Out())) ? Variant(now)
                                                                           : Variant();
                     }});
    } else {
      return Change({&kNameOf<kSetter>,
                     {},
                     [=](IUnknown* locator) { return Call(locator, kSetter, value); },
                     [](IUnknown* locator) {
                       T now{};
                       return Succeeded(Call(locator, kGetter, &now)) ? Variant(now) : Variant();
                     }});
    }
  }

  const HRESULT no_place_;
};

}  // namespace Vrel

#endif  // COMPOSITE_FORWARDING_LOCATOR_H_
