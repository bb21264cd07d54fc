// The properties of a locator, and typed access to those that its classes read.
//
//   settings.definition                    the definition's own, changed by hosts; these win
//   settings.locator                       what the engine adds: its spatial reference, its
//                                          character tables
//   settings.minimum_match_score.Get()     90 when the definition has none
#ifndef ENGINE_DEFINITION_LOCATOR_SETTINGS_H_
#define ENGINE_DEFINITION_LOCATOR_SETTINGS_H_

#include <vector>

#include "module/values/properties.h"
#include "platform/com/com_object.h"

namespace Vrel {

namespace LE {

class SettingBase;

// Properties that know which of them were changed.
class TrackedProperties {
 public:
  TrackedProperties() = default;
  TrackedProperties(const TrackedProperties&) = delete;
  TrackedProperties& operator=(const TrackedProperties&) = delete;

  void Attach(ComPtr<IPropertySet> set) { set_ = std::move(set); }
  IPropertySet* Get() const { return set_.Get(); }  // null at first

  // Changes nothing when the property has that value already. E_INVALIDARG without a set.
  HRESULT SetProperty(const char16_t* name, const Variant& value);
  // The names of those that were changed since the last ClearChanged, each once.
  const StringArray& changes() const { return changes_; }
  bool IsChanged() const { return !changes_.empty(); }
  void ClearChanged() { changes_.clear(); }

  // Null when there is none of exactly that name.
  const SettingBase* Find(std::u16string_view name) const;

 private:
  friend SettingBase;
  ComPtr<IPropertySet> set_;
  StringArray changes_;
  std::vector<const SettingBase*> settings_;  // each adds itself
};

class SettingBase {
 public:
  const String& Name() const { return name_; }
  virtual Variant Value() const = 0;

 protected:
  SettingBase(TrackedProperties* owner, const char16_t* name) : owner_(*owner), name_(name) {
    owner->settings_.push_back(this);
  }
  ~SettingBase() = default;

  const TrackedProperties& owner_;
  const String name_;
};

// T is bool, int32_t, double or String.
template <class T>
class Setting final : public SettingBase {
 public:
  Setting(TrackedProperties* owner, const char16_t* name, T absent)
      : SettingBase(owner, name), absent_(std::move(absent)) {}

  // Converted by the rules of properties.h.
  T Get() const {
    T value = absent_;
    const auto read = [&](auto reader) { reader(owner_.Get(), name_.c_str(), &value, absent_); };
    if constexpr (std::is_same_v<T, bool>) read(GetPropertyAsBool);
    if constexpr (std::is_same_v<T, int32_t>) read(GetPropertyAsLong);
    if constexpr (std::is_same_v<T, double>) read(GetPropertyAsDouble);
    if constexpr (std::is_same_v<T, String>) read(GetPropertyAsString);
    return value;
  }
  Variant Value() const override { return Variant(Get()); }

 private:
  const T absent_;
};

struct LocatorSettings {
  TrackedProperties definition;
  TrackedProperties locator;

  Setting<int32_t> minimum_candidate_score{&definition, u"MinimumCandidateScore", 10};
  Setting<int32_t> minimum_match_score{&definition, u"MinimumMatchScore", 90};
  Setting<int32_t> spelling_sensitivity{&definition, u"SpellingSensitivity", 80};
  Setting<double> side_offset{&definition, u"SideOffset", 20.0};
  Setting<String> side_offset_units{&definition, u"SideOffsetUnits", u"Feet"};
  Setting<double> end_offset{&definition, u"EndOffset", 3.0};
  Setting<String> end_offset_units{&definition, u"EndOffsetUnits", u"Unknown"};
  Setting<bool> match_if_scores_tie{&definition, u"MatchIfScoresTie", true};
  Setting<bool> use_relative_paths{&definition, u"UseRelativePaths", true};
  Setting<bool> write_percent_along_field{&definition, u"WritePercentAlongField", false};
  Setting<bool> write_reference_id_field{&definition, u"WriteReferenceIDField", false};
  Setting<bool> write_xy_coord_fields{&definition, u"WriteXYCoordFields", false};
  Setting<bool> supports_intersections{&definition, u"supportsIntersections", false};
  Setting<String> intersection_connectors{&definition, u"IntersectionConnectors", u"&"};
  Setting<double> search_distance{&definition, u"SearchDistance", 20.0};
  Setting<String> search_distance_units{&definition, u"SearchDistanceUnits", u"Meters"};
  Setting<bool> store_standardized_ref_data{&definition, u"StoreStandardizedRefData", false};
  Setting<bool> embed_geocoding_rules{&definition, u"EmbedGeocodingRules", false};
  Setting<bool> exact_presearch{&definition, u"ExactPresearch", false};
  Setting<String> default_language{&definition, u"DefaultLanguage", u"en"};
  Setting<String> transliterated_language_code{&definition, u"TransliteratedLanguageCode", u"xx"};
  Setting<String> language_field_name{&definition, u"LanguageFieldName", u"LangCode2"};
};

}  // namespace LE

}  // namespace Vrel

#endif  // ENGINE_DEFINITION_LOCATOR_SETTINGS_H_
