/*
 * Replaces the names of countries in a list of words, and combines a hit of the index with its
 * text and score into a SearchLabel.
 */
#include "suggest/search_scope.h"

namespace Vrel {

void SuggestionWords::ReplaceCountryNames(StringArray* words) const {
  constexpr size_t kLongestName = 11;  // words, as in CIndexGenerator::ApplyAllMappings
  CIndexGenerator::ReplaceWordSequences(kLongestName, generator.tables().country_names, words);
}

SearchLabel SearchScope::MakeLabel(const String& text, const CGGSDHit& match, float score) const {
  SearchLabel record;
  record.text = text;
  record.id = match.id;
  record.score = score;
  record.rank = match.rank;
  record.distance = match.distance;
  // Computed from the record itself, so the fields above must be set first.
  record.integral_score = CalcIntegralScore(record, index.rank_scale);
  return record;
}

}  // namespace Vrel
