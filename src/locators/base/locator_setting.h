// The settings of geocoding. Hosts read and change each of them by two members of an interface. Here
// it is one row of a table, from which all kinds of locators get both members:
//
//   class BareboneLocator : public WithSettings<MinimalLocator, IGeocodingProperties, …> {
//    protected:
//     HRESULT ReadSetting(const LocatorSetting& setting, Variant* out) override;
//     HRESULT WriteSetting(const LocatorSetting& setting, const Variant& value) override;
//   };
//
// A class with a rule of its own for one setting overrides that member. doc/code.md tells how to add
// a setting.
#ifndef LOCATORS_BASE_LOCATOR_SETTING_H_
#define LOCATORS_BASE_LOCATOR_SETTING_H_

#include <cmath>
#include <limits>

#include "interfaces/locators/address_inputs.h"
#include "interfaces/locators/locator_build_options.h"
#include "interfaces/locators/reverse_geocoding_properties.h"
#include "module/com/unknown.h"
#include "platform/core/values.h"

// interface, name, values, owner
#define VREL_SETTINGS(ROW)                                                           \
  ROW(IGeocodingProperties, MinimumMatchScore, NumberTo(100), kEachLocator)          \
  ROW(IGeocodingProperties, MinimumCandidateScore, NumberTo(100), kEachLocator)      \
  ROW(IGeocodingProperties, SpellingSensitivity, NumberTo(100), kEachLocator)        \
  ROW(IGeocodingProperties, EndOffset, NumberTo(50), kEachLocator)                   \
  ROW(IGeocodingProperties2, EndOffsetDistance, kAnyDistance, kEachLocator)          \
  ROW(IGeocodingProperties2, EndOffsetUnits, kUnits, kEachLocator)                   \
  ROW(IGeocodingProperties, SideOffset, kAnyDistance, kEachLocator)                  \
  ROW(IGeocodingProperties, SideOffsetUnits, kUnits, kEachLocator)                   \
  ROW(IGeocodingProperties, UseRelativePaths, kFlag, kComposite)                     \
  ROW(IGeocodingProperties, WriteXYCoordFields, kFlag, kComposite)                   \
  ROW(IGeocodingProperties, WriteStandardizedAddressField, kFlag, kComposite)        \
  ROW(IGeocodingProperties, WriteReferenceIDField, kFlag, kComposite)                \
  ROW(IGeocodingProperties, WritePercentAlongField, kFlag, kComposite)               \
  ROW(IGeocodingProperties, MatchIfScoresTie, kFlag, kEachLocator)                   \
  ROW(IGeocodingProperties, IntersectionConnectors, kText, kEachLocator)             \
  ROW(IVrelLocatorBuildOptionsEdit, StoreStandardizedRefData, kOption, kEachLocator) \
  ROW(IVrelLocatorBuildOptionsEdit, EmbedGeocodingRules, kOption, kEachLocator)      \
  ROW(IReverseGeocodingProperties, ReverseDistance, kDistanceFromZero, kComposite)   \
  ROW(IReverseGeocodingProperties, ReverseDistanceUnits, kUnits, kComposite)

namespace Vrel {

struct LocatorSetting {
  enum Kind { kNumber, kDistance, kFlag, kUnits, kText };
  // What it holds, and what classic and composite locators take for it.
  struct Values {
    Kind kind;
    double least = 0, most = 0;    // of numbers and distances
    bool is_always_there = false;  // can be set on a locator that was stored without it
  };
  // A composite locator sets its own settings on all participants.
  enum Owner { kEachLocator, kComposite };

  const char16_t* name;  // that of the property, too
  Values values;
  Owner owner;
  // For any locator, by the interface: E_NOINTERFACE without it. The value is an int32_t, double,
  // bool or text, which may be null.
  HRESULT (*get)(IUnknown* locator, Variant* out);
  HRESULT (*set)(IUnknown* locator, const Variant& value);
};

// ---- From the rows to LocatorSetting -----------------------------------------------------------

namespace settings {

// The argument of a member: a place such as int32_t*, or a value.
template <class I, class T>
T ArgumentOf(HRESULT (I::*)(T));
template <auto kMember>
using Argument = decltype(ArgumentOf(kMember));

inline Variant Wrap(int32_t value) { return Variant(value); }
inline Variant Wrap(double value) { return Variant(value); }
inline Variant Wrap(VARIANT_BOOL value) { return Variant(value != 0); }
inline Variant Wrap(const char16_t* value) { return Variant(value); }
inline Variant Wrap(BSTR value) { return Variant(BString::Attach(value)); }  // takes it over
// What a host gives: a distance is a finite number.
template <class T>
Variant Given(T value) {
  if constexpr (std::is_same_v<T, double>) {
    if (!std::isfinite(value)) throw StatusError{E_INVALIDARG};
  }
  return Wrap(value);
}
inline void Unwrap(const VARIANT& value, int32_t* out) { *out = value.lVal; }
inline void Unwrap(const VARIANT& value, double* out) { *out = value.dblVal; }
inline void Unwrap(const VARIANT& value, VARIANT_BOOL* out) { *out = value.boolVal; }
inline void Unwrap(const VARIANT& value, const char16_t** out) { *out = value.bstrVal; }
inline void Unwrap(const VARIANT& value, BSTR* out) { *out = BString(value.bstrVal).Detach(); }

template <class I, auto kGetter>
HRESULT Get(IUnknown* locator, Variant* out) {
  const ComPtr<I> face = QueryFor<I>(locator);
  if (!face) return E_NOINTERFACE;
  std::remove_pointer_t<Argument<kGetter>> value{};
  const HRESULT hr = (face.Get()->*kGetter)(&value);
  *out = Wrap(value);
  return hr;
}

template <class I, auto kSetter>
HRESULT Set(IUnknown* locator, const Variant& value) {
  const ComPtr<I> face = QueryFor<I>(locator);
  if (!face) return E_NOINTERFACE;
  Argument<kSetter> argument;
  Unwrap(value, &argument);
  return (face.Get()->*kSetter)(argument);
}

inline constexpr double kLongest = std::numeric_limits<double>::max();
constexpr LocatorSetting::Values NumberTo(double most) {
  return {LocatorSetting::kNumber, 0, most};
}
inline constexpr LocatorSetting::Values kAnyDistance{LocatorSetting::kDistance, -kLongest,
                                                     kLongest};
inline constexpr LocatorSetting::Values kDistanceFromZero{LocatorSetting::kDistance, 0, kLongest,
                                                          true};
inline constexpr LocatorSetting::Values kFlag{LocatorSetting::kFlag};
inline constexpr LocatorSetting::Values kOption{LocatorSetting::kFlag, 0, 0, true};
inline constexpr LocatorSetting::Values kUnits{LocatorSetting::kUnits, 0, 0, true};  // DistanceUnit
inline constexpr LocatorSetting::Values kText{LocatorSetting::kText};

#define VREL_SETTING(Interface, Name, kValues, kOwner)                                \
  inline constexpr LocatorSetting k##Name{u"" #Name, kValues, LocatorSetting::kOwner, \
                                          Get<Interface, &Interface::Get##Name>,      \
                                          Set<Interface, &Interface::Set##Name>};
VREL_SETTINGS(VREL_SETTING)
#undef VREL_SETTING

}  // namespace settings

#define VREL_SETTING(Interface, Name, ...) &settings::k##Name,
inline constexpr const LocatorSetting* kLocatorSettings[] = {VREL_SETTINGS(VREL_SETTING)};
#undef VREL_SETTING

// ---- From the rows to the members --------------------------------------------------------------

// Base is a WithFaces that offers the interfaces of the settings, or some of them, so the members
// are not marked as overrides. Without its row, a member of an interface leaves the class abstract,
// and the compiler says so.
template <class Base>
class SettingMembers : public Base {
 public:
#define VREL_SETTING(Interface, Name, ...)                                                 \
  HRESULT Get##Name(settings::Argument<&Interface::Get##Name> out) {                       \
    return GetSetting(settings::k##Name, out);                                             \
  }                                                                                        \
  HRESULT Set##Name(settings::Argument<&Interface::Set##Name> value) {                     \
    return Guard([&] { return WriteSetting(settings::k##Name, settings::Given(value)); }); \
  }
  VREL_SETTINGS(VREL_SETTING)
#undef VREL_SETTING

 protected:
  using Base::Base;
  using WithFaces = SettingMembers;  // by which derived classes call their base

  // How this kind of locator keeps its settings. Both may throw a StatusError. `out` is null when
  // the host gave no place for the value; one that stays empty leaves that place as it is.
  virtual HRESULT ReadSetting(const LocatorSetting& setting, Variant* out) = 0;
  virtual HRESULT WriteSetting(const LocatorSetting& setting, const Variant& value) = 0;

 private:
  template <class T>
  HRESULT GetSetting(const LocatorSetting& setting, T* out) {
    if constexpr (!std::is_arithmetic_v<T> || std::is_same_v<T, VARIANT_BOOL>) {
      if (out) *out = {};
    }
    return Guard([&] {
      Variant value;
      const HRESULT hr = ReadSetting(setting, out ? &value : nullptr);
      if (value.Kind() != VT_EMPTY) settings::Unwrap(value, out);
      return hr;
    });
  }
};

template <class Base, class... Interfaces>
using WithSettings = SettingMembers<WithFaces<Base, Interfaces..., IReverseGeocodingProperties>>;

}  // namespace Vrel

#endif  // LOCATORS_BASE_LOCATOR_SETTING_H_
