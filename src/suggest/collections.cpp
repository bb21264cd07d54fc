// Categories and business names that match the input: each is a suggestion to search for it.

#include <algorithm>

#include "suggest/suggestion_search.h"

namespace Vrel {

// Works on the whole of `records`: anything the caller has put there is sorted, freed of repeats
// and cut along with the new finds. If both collections are empty, the list is left exactly as it
// was.
void SuggestionSearch::SearchInCategoriesAndBusinessNames(Records* records) {
  if (index_.categories.IsEmpty() && index_.businesses.IsEmpty()) return;
  timer_.Start();
  String text = JoinWords(data_.words);
  SearchNamedCollection(text, index_.businesses, kNoDistance, nullptr, records);
  // The order of the two searches matters, since IsRequested can change `text` from an alias to
  // its category, and business names must be matched with what was typed.
  if (categories_.empty() || IsRequested(&text)) {
    TextSet suggested;
    SearchNamedCollection(text, index_.categories, near_ ? 0 : kNoDistance, &suggested, records);
  }

  // Equal ranks are ordered by text, and full ties stay in the order of insertion, which puts a
  // business before a category.
  std::stable_sort(records->begin(), records->end(),
                   [](const SuggestionRecord& a, const SuggestionRecord& b) {
                     return a.rank != b.rank ? a.rank < b.rank : a.text < b.text;
                   });
  TextSet texts;
  // Compares normalized texts, so spellings that normalize alike count as one; the sort has
  // already put the lowest rank in front.
  std::erase_if(*records, [&](const SuggestionRecord& record) {
    return !texts.insert(Normalized(record.text)).second;
  });
  if (records->size() > most_) records->resize(most_);
  timer_.StopAndLog("_SearchInCategoriesAndBusinessNames", records->size());
}

// Whether a category below a top one, or one above it, is among those that are wanted. An alias is
// replaced by its category.
bool SuggestionSearch::IsRequested(String* category) const {
  generator_.IsCategoryAlias(category);
  StringArray above;
  // An unsupported category ends the test at once, even if its name is among the wanted ones.
  return generator_.FindSupportedCategory(*category, &above) &&
         (categories_.contains(*category) ||
          std::any_of(above.begin(), above.end(),
                      [&](const String& name) { return categories_.contains(name); }));
}

// Of names for one category, told by `suggested`, only the first is taken.
void SuggestionSearch::SearchNamedCollection(const String& text, const NamedCollection& collection,
                                             double distance, TextSet* suggested,
                                             Records* records) const {
  std::vector<CGGSDHit> hits;
  // An empty text is refused before the dictionary is asked, so a request without words adds
  // nothing here.
  if (collection.IsEmpty() || text.empty() ||
      !collection.dictionary->SearchIdsDefault(text.c_str(), data_.ends_with_separator,
                                               index_.strategy, static_cast<uint32_t>(10 * most_),
                                               &hits)) {
    return;
  }
  const CIndexGenerator::Tables& tables = generator_.tables();
  SuggestionRecord record;
  record.search_label = text;
  record.score = record.score_input = 1;
  record.distance = distance;
  record.kind = SuggestionRecord::kCollection;
  if (!index_.locators.empty()) record.magic_key.source_name = index_.locators[0].first;
  if (index_.has_proximity) {
    // A missing location leaves 0 for both coordinates in the key, although the index has
    // proximity.
    const GeoPoint* location = index_.proximity.GetLocation();
    record.magic_key.x = location ? location->longitude : 0;
    record.magic_key.y = location ? location->latitude : 0;
  }
  for (const CGGSDHit& hit : hits) {
    if (hit.id >= collection.entries.size()) continue;  // the two files do not belong together
    const NamedCollection::Entry& entry = collection.entries[hit.id];
    record.text = entry.name;
    if (suggested) {
      const String name = Normalized(entry.name);
      const auto key = tables.category_keys.find(name);
      // Two lookups in a row: normalized name to category key, then key to display text. The first
      // may fail, so its result is tested before it is dereferenced.
      const auto shown = key != tables.category_keys.end() ? tables.category_texts.find(key->second)
                                                           : tables.category_texts.end();
      if (shown != tables.category_texts.end()) {
        // The key, not the name, is remembered, so a second name of the same category is skipped
        // even when it is spelled quite differently.
        if (!suggested->insert(key->second).second) continue;
        if (key->second.starts_with(name)) record.text = shown->second;
      }
    }
    record.id = hit.id;
    record.rank = std::min(entry.rank, collection.default_rank);
    // Calculated from the record itself, so it has to follow the assignment of the rank.
    record.integral_score = CalcIntegralScore(record, index_.rank_scale);
    records->push_back(record);
  }
}

}  // namespace Vrel
