// The properties of a locator, and typed access to those that its classes read often.
//
//   settings.definition    the definition's own, changed by hosts; these win
//   settings.locator       what the engine adds: its spatial reference, its character tables
#ifndef ENGINE_DEFINITION_LOCATOR_SETTINGS_H_
#define ENGINE_DEFINITION_LOCATOR_SETTINGS_H_

#include "module/values/cached_properties.h"

namespace Vrel {

namespace LE {

struct LocatorSettings {
  CachedPropertySet definition;
  CachedPropertySet locator;

  template <class T>
  using Setting = CachedProperty<T>;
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
  Setting<bool> exact_presearch{&definition, u"ExactPresearch", false};
  Setting<String> default_language{&definition, u"DefaultLanguage", u"en"};
  Setting<String> transliterated_language_code{&definition, u"TransliteratedLanguageCode", u"xx"};
  Setting<String> language_field_name{&definition, u"LanguageFieldName", u"LangCode2"};
};

}  // namespace LE

}  // namespace Vrel

#endif  // ENGINE_DEFINITION_LOCATOR_SETTINGS_H_
