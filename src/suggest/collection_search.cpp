// Finds the categories and business names that begin with the input.

#include <algorithm>

#include "suggest/search_stages.h"

namespace Vrel {

namespace {

// Serves a single search: Run moves records_ out at its end, so an object is not run twice. The
// scope and the input are held by reference and have to outlive it.
class CollectionSearch {
 public:
  CollectionSearch(const SearchScope& scope, const SearchData& input)
      : scope_(scope), index_(scope.index), generator_(scope.words.generator), input_(input) {}

  SuggestionRecords Run();

 private:
  bool IsWanted(String* category) const;
  // `suggested` holds the categories that have a record already. With it, a category that has
  // several names is suggested only once.
  void Search(const String& text, const NamedCollection& collection, double distance,
              TextSet* suggested);

  const SearchScope& scope_;
  const SuggestionsIndex& index_;
  const CIndexGenerator& generator_;
  const SearchData& input_;
  SuggestionRecords records_;
};

SuggestionRecords CollectionSearch::Run() {
  if (index_.categories.IsEmpty() && index_.businesses.IsEmpty()) return {};
  scope_.timer.Start();
  String text = JoinWords(input_.words);
  Search(text, index_.businesses, kNoDistance, nullptr);
  // IsWanted may put a category in place of an alias in `text`, so the businesses are looked up
  // before it, with the words as typed. When no categories are named it is not called, and the
  // typed words serve for both.
  if (scope_.categories.names.empty() || IsWanted(&text)) {
    TextSet suggested;
    Search(text, index_.categories, scope_.is_near ? 0 : kNoDistance, &suggested);
  }

  // Lower ranks come first. The removal below keeps the first record of each normalized text, so
  // the sort has to precede it for the best rank to survive.
  std::stable_sort(records_.begin(), records_.end(),
                   [](const SuggestionRecord& a, const SuggestionRecord& b) {
                     return a.rank != b.rank ? a.rank < b.rank : a.text < b.text;
                   });
  TextSet texts;
  std::erase_if(records_, [&](const SuggestionRecord& record) {
    return !texts.insert(generator_.Normalized(record.text)).second;
  });
  // Cut last, so that repeated texts take no places: of 7 records with 2 repeats, 5 remain when 5
  // are wanted.
  if (records_.size() > scope_.most) records_.resize(scope_.most);
  scope_.timer.StopAndLog("_SearchInCategoriesAndBusinessNames", records_.size());
  return std::move(records_);
}

// Whether the request wants a category or one of those above it. Top categories do not count. The
// function replaces an alias by its category.
bool CollectionSearch::IsWanted(String* category) const {
  // Comes first because the lookup of the categories above and both comparisons need the
  // category's name, not its alias.
  generator_.IsCategoryAlias(category);
  StringArray above;
  return generator_.FindSupportedCategory(*category, &above) &&
         (scope_.categories.Contains(*category) ||
          std::any_of(above.begin(), above.end(),
                      [&](const String& name) { return scope_.categories.Contains(name); }));
}

void CollectionSearch::Search(const String& text, const NamedCollection& collection,
                              double distance, TextSet* suggested) {
  // Ten hits are requested for each wanted record, 50 for 5, because names of one category and
  // repeated texts drop out later.
  std::vector<CGGSDHit> hits;
  if (collection.IsEmpty() || text.empty() ||
      !collection.dictionary->SearchIdsDefault(text.c_str(), input_.ends_with_separator,
                                               index_.strategy,
                                               static_cast<uint32_t>(10 * scope_.most), &hits)) {
    return;
  }
  const CIndexGenerator::Tables& tables = generator_.tables();
  // One record is reused for all hits. What is set before the loop is common to them; text, id,
  // rank and integral score must be set anew for each.
  SuggestionRecord record;
  record.search_label = text;
  record.score = record.score_input = 1;
  record.distance = distance;
  record.is_collection = true;
  if (!index_.locators.empty()) record.magic_key.source_name = index_.locators[0].first;
  if (index_.has_proximity) {
    const GeoPoint* location = index_.proximity.GetLocation();
    record.magic_key.x = location ? location->longitude : 0;
    record.magic_key.y = location ? location->latitude : 0;
  }
  for (const CGGSDHit& hit : hits) {
    if (hit.id >= collection.entries.size()) continue;  // the files are of different builds
    const NamedCollection::Entry& entry = collection.entries[hit.id];
    record.text = entry.name;
    if (suggested) {
      const String name = generator_.Normalized(entry.name);
      const auto key = tables.category_keys.find(name);
      // A name without a key, or a key without a text, ends up at end() here. Such an entry keeps
      // its own name and is not checked against `suggested`.
      const auto shown = key != tables.category_keys.end() ? tables.category_texts.find(key->second)
                                                           : tables.category_texts.end();
      if (shown != tables.category_texts.end()) {
        if (!suggested->insert(key->second).second) continue;
        // The category's display text replaces the entry's name only if its key begins with that
        // name; another name for the category is shown as it is.
        if (key->second.starts_with(name)) record.text = shown->second;
      }
    }
    record.id = hit.id;
    // The default rank is an upper limit, not just a substitute: with a default of 500, an entry
    // of 900 gets 500 and one of 20 keeps 20.
    record.rank = std::min(entry.rank, collection.default_rank);
    record.integral_score = CalcIntegralScore(record, index_.rank_scale);
    records_.push_back(record);
  }
}

}  // namespace

SuggestionRecords FindCollections(const SearchScope& scope, const SearchData& input) {
  return CollectionSearch(scope, input).Run();
}

}  // namespace Vrel
