/*
 * Answers one request by setting the filters, searching for labels and merging what the stages
 * find. Run sets the filters first, because the later stages read them from the scope. Search
 * finds and rates labels, turns them into records, and may fill up the list with other places of
 * the wanted categories. When the labels found lack typed words, Run repeats Search with guessed
 * texts. The stages share the scope, and the set of seen labels passes from one lookup to the
 * next.
 */
#include "suggest/suggestion_search.h"

#include <algorithm>
#include <iterator>

#include "module/diag/logger.h"
#include "suggest/typed_countries.h"

namespace Vrel {

namespace {

template <class Record>
void Append(std::vector<Record> from, std::vector<Record>* to) {
  std::move(from.begin(), from.end(), std::back_inserter(*to));
}

}  // namespace

SuggestionRecords SuggestionSearch::Run() {
  // A filter that nothing can pass ends the search here with an empty answer.
  if (!SetCountryFilter() || !SetCategoryFilter()) return {};
  SetProximityFilter();
  const SearchData input = MakeSearchData(scope_, scope_.request.text);
  bool lacks_word = false;
  SuggestionRecords result = Search(input, &lacks_word);
  // This stays false when Search looked up no labels, so an input without words leads to no
  // guesses.
  if (lacks_word) {
    SuggestionRecords guessed;
    for (const String& text : GuessTexts(scope_, input)) {
      // What it finds is meant even where it lacks a word, such as one that is only begun.
      Append(Search(MakeSearchData(scope_, text), &lacks_word), &guessed);
    }
    // Different guesses may find the same text, so the lists are joined before they are cut.
    KeepBestTexts(scope_.most, &guessed);
    // Guesses replace the first result and are not mixed with it. If they find nothing, the
    // partial matches stay.
    if (!guessed.empty()) result = std::move(guessed);
  }
  if (scope_.timer.Writes(Geocoding::kLogLow)) {
    scope_.timer.Log("Results", FormatRecords(result), Geocoding::kLogLow);
  }
  return result;
}

SuggestionRecords SuggestionSearch::Search(const SearchData& input, bool* lacks_word) const {
  const WantedCategories& categories = scope_.categories;
  const bool wants_all = categories.names.empty();
  // Without words and without categories there is nothing to look for. With categories alone the
  // search goes on to the places of those categories.
  if (wants_all && input.words.empty()) return {};
  // With wanted categories, labels are searched if some wanted type can be shown, or if the index
  // has neither extended types nor ranks in use.
  const bool has_wanted_labels = wants_all || !categories.shown_types.empty() ||
                                 (!scope_.index.types_ext && !scope_.index.uses_ranks);
  SuggestionRecords result;
  bool allows_other_places = !wants_all;
  if (!input.words.empty() && has_wanted_labels) {
    // No label at all also counts as lacking a word, since all_of is true for an empty list. The
    // answer must be judged before MergeResults, which takes the labels away.
    FoundLabels found = FindLabels(input);
    *lacks_word = found.answer == Answer::kLittle && found.by_beginning.empty() &&
                  std::ranges::all_of(found.by_key, &SearchLabel::lacks_word);
    allows_other_places = allows_other_places && AllowsOtherPlaces(input, found);
    result = MergeResults(input, std::move(found));
  }
  if (allows_other_places) AddPlacesOfCategories(input, &result);
  return result;
}

// ---- Filters -----------------------------------------------------------------------------------

bool SuggestionSearch::SetCountryFilter() {
  const CIndexGenerator& generator = scope_.words.generator;
  const String& countries = scope_.request.countries;
  RecordIdFilter& filter = scope_.index.countries;
  // The index outlives this search, so ids left by an earlier request have to go first.
  filter.accepted.clear();
  StringArray codes = SplitWordsCJK(generator.Normalized(countries), kWordSeparators);
  scope_.words.ReplaceCountryNames(&codes);
  for (String& code : codes) generator.FindCountryByIso2(&code);
  // Without codes, or in an index that has no country filter, the search goes on with an empty
  // list.
  if (codes.empty() || !filter.enabled) return true;
  for (const String& code : codes) {
    const CHndl<CGGSearchResultI> ids = filter.dictionary->Search(
        code.c_str(), static_cast<uint32_t>(code.size()), filter.strategy);
    ids->Reset(nullptr);
    for (uint32_t id; ids->Next(&id);) filter.accepted.push_back(id);
  }
  // The ids of several codes were appended one after the other, so they are brought into one order
  // here.
  std::sort(filter.accepted.begin(), filter.accepted.end());
  // Countries were named but no record lies in them. Returning false gives an empty answer instead
  // of one from other countries.
  if (filter.accepted.empty()) {
    LogLine(scope_.timer.GetLogger(), Geocoding::kLogNormal,
            u"We have no candidates for input country codes: %s", countries);
    return false;
  }
  scope_.timer.Log("Filter by country code used. Input country codes: ", countries);
  return true;
}

bool SuggestionSearch::SetCategoryFilter() {
  const String& wanted = scope_.request.category;
  // An empty set of names is what the other methods read as "all categories".
  if (wanted.empty()) return true;
  TextSet& names = scope_.categories.names;
  names = scope_.words.generator.LoadCategoryNames(wanted);
  if (!scope_.words.generator.PruneRequestedCategories(&names)) {
    LogLine(scope_.timer.GetLogger(), Geocoding::kLogNormal,
            u"Not supported categories detected: %s", wanted);
    return false;
  }
  // This needs the pruned names, and it fills in the types that Search and AddPlacesOfCategories
  // test.
  FindWantedTypes();
  return true;
}

// Turns category names into type ids. `types` holds the wanted types themselves, and `shown_types`
// the ones to look for on labels. The two differ only in an index with both dictionaries.
void SuggestionSearch::FindWantedTypes() {
  StageTimer& timer = scope_.timer;
  const SuggestionsIndex& index = scope_.index;
  auto& [names, types, shown_types, filter] = scope_.categories;
  timer.Start();
  if (timer.Writes()) timer.Log("Valid categories", FormatWordList({names.begin(), names.end()}));
  const auto find = [&](const CHndl<CGGDictionaryI>& dictionary, const String& name,
                        uint16_t* type) {
    const uint32_t id = index.FindWord(dictionary, name);
    *type = static_cast<uint16_t>(id);
    // Types have 16 bits. An id that does not survive the cut is refused, or else 65537 would pass
    // for type 1.
    return *type == id;
  };
  uint16_t id;
  for (const String& name : names) {
    if (find(index.types_ext ? index.types_ext : index.types, name, &id))
      types.push_back({id, name});
  }
  const bool has_both = index.types_ext && index.types;
  const auto& members = scope_.words.generator.tables().category_members;
  for (const PlaceType& type : types) {
    // With a single dictionary the wanted types are already the ones on the labels.
    if (!has_both) {
      shown_types.emplace(type.id, type.name);
      continue;
    }
    // The ids in `types` come from the extended dictionary here and mean nothing in the other one.
    // So the members of the category, and then its own name, are looked up again by text.
    const auto [first, last] = members.equal_range(type.name);
    for (auto member = first; member != last; ++member) {
      if (find(index.types, member->second, &id)) shown_types.emplace(id, member->second);
    }
    if (find(index.types, type.name, &id)) shown_types.emplace(id, type.name);
  }
  for (const auto& type : shown_types) filter.insert(type.first);
  timer.StopAndLog("_InitCategorySearchInfo");
}

void SuggestionSearch::SetProximityFilter() {
  constexpr double kMostProximity = 50000;  // metres, the largest radius of the filter
  StageTimer& timer = scope_.timer;
  const SuggestionRequest& request = scope_.request;
  timer.Start();
  // The parameter is a reference, so the pointer leads into the request itself and not to a copy.
  const auto pointer = [](const auto& value) { return value ? &*value : nullptr; };
  const GeoBox* extent = pointer(request.extent);
  const GeoPoint* location = pointer(request.location);
  scope_.is_near = scope_.index.proximity.Setup(extent, location, request.distance);
  // With a larger radius the filter still applies, but no stage starts a search of its own there.
  if (!extent && request.distance > kMostProximity) scope_.is_near = false;
  // The time is logged before the early return, so it appears for searches without a location too.
  timer.StopAndLog("_InitProximityFilter");
  if (!scope_.is_near || !timer.Writes()) return;
  if (extent) {
    timer.Log(Format("Search extent used: %f,%f,%f,%f", extent->min_longitude, extent->min_latitude,
                     extent->max_longitude, extent->max_latitude));
  } else {
    timer.Log(Format("Proximity search used. Location: %f,%f Distance = %f", location->latitude,
                     location->longitude, request.distance));
  }
}

// ---- Search labels -----------------------------------------------------------------------------

SuggestionSearch::FoundLabels SuggestionSearch::FindLabels(const SearchData& input) const {
  const SuggestionsIndex& index = scope_.index;
  FoundLabels found;
  SeenLabels seen;
  // The lookups run from the most exact to the loosest. They share `seen`, so a label found by one
  // need not come again from the next.
  found.by_beginning = FindLabelsByBeginning(scope_, input, &seen);
  RateBeginnings(input, &found);
  // RateBeginnings must have set the answer by now. The key lookup runs only if that answer is too
  // little, and then only if the list is short or the input ends with a number.
  if (found.answer == Answer::kLittle && index.records_of_keys &&
      (found.by_beginning.size() < scope_.most || input.ends_with_number)) {
    found.by_key = FindLabelsByWords(scope_, input, &seen);
  }
  if (input.is_short_number_nearby && index.has_house_numbers) {
    // This is the last user of the set, so it may take it over.
    found.nearby = FindLabelsNearby(scope_, std::move(seen));
  }
  return found;
}

void SuggestionSearch::RateBeginnings(const SearchData& input, FoundLabels* found) const {
  const ProximityFilter& proximity = scope_.index.proximity;
  size_t nearby = 0;
  for (const SearchLabel& record : found->by_beginning) {
    // Only a score of 1 counts as a full match; labels that fit in part do not make an answer
    // sufficient.
    if (record.score < 1) continue;
    ++found->full_matches;
    nearby += proximity.HasLocation() && record.distance <= proximity.GetDistance();
  }
  // Whoever types a house number near a location is likely to mean a street there.
  const bool needs_nearby = scope_.is_near && !input.house_number.empty();
  // With 10 wanted and 12 full matches the answer is enough, unless a house number was typed near
  // a location and none of the 12 lies within the radius. Then it is rated as some or little.
  if (found->full_matches >= scope_.most && (!needs_nearby || nearby > 0)) {
    found->answer = Answer::kEnough;
  } else if (scope_.index.uses_ranks && (found->full_matches > 0 || input.is_short_number_nearby) &&
             TypedCountries(scope_, input).GetOnlyOne().empty()) {
    found->answer = Answer::kSome;
  }
}

// Collects labels around the location without comparing their texts, ring by ring, and skips those
// that earlier lookups have seen.
SearchLabels FindLabelsNearby(const SearchScope& scope, SeenLabels seen) {
  SuggestionsIndex& index = scope.index;
  // With 10 wanted, up to 40 labels are collected, because they still have to compete after this.
  const size_t enough = 4 * scope.most;
  SearchLabels records;
  scope.timer.Start();
  std::vector<uint32_t> ids;
  for (const std::vector<uint32_t>& ring : index.proximity.GetRings()) {
    if (ring.empty()) continue;
    double distance;
    // The distance is measured once, to the first cell, and stands for every label of the ring.
    index.proximity.DistanceToRecord(ring[0], &distance);
    for (const uint32_t cell : ring) {
      index.records_of_cells->GetIds(cell, &ids);
      for (const uint32_t id : ids) {
        if (records.size() >= enough) break;
        // The insertion fails for an id already seen, which also covers a record that lies in
        // several cells.
        if (seen.insert(id).second) {
          records.push_back(scope.MakeLabel({}, {.id = id, .distance = distance}, 1));
        }
      }
    }
  }
  scope.timer.StopAndLog("_SpecialSearch");
  return records;
}

// ---- Results -----------------------------------------------------------------------------------

bool SuggestionSearch::AllowsOtherPlaces(const SearchData& input, const FoundLabels& found) const {
  constexpr double kSameRegion = 1500000;  // metres
  switch (found.answer) {
    case Answer::kEnough:
      return true;  // there is still room when several labels show the same place
    case Answer::kSome:
      // Full matches alone leave no room for other places, unless a location is known or the input
      // has no such words.
      return found.full_matches == 0 || scope_.index.proximity.HasLocation() ||
             input.input_words.empty();
    case Answer::kLittle:
      break;
  }
  // A copy is sorted and cut, since MergeResults still needs the whole list. If no label was found
  // by key, the result is false.
  SearchLabels best = found.by_key;
  KeepBestRecords(scope_.most, &best);
  return std::any_of(best.begin(), best.end(),
                     [](const SearchLabel& label) { return label.distance < kSameRegion; });
}

// Puts the streets first that can have the typed house. Their texts are not needed for that.
void SuggestionSearch::RateHouses(const SearchData& input, SearchLabels* labels) const {
  SuggestionsIndex& index = scope_.index;
  if (input.house_number.empty() || scope_.request.any_house_number) return;
  std::vector<SLabelItem> items;
  for (SearchLabel& label : *labels) {
    const String* const house = FindHouseToken(input.house_tokens, label.text);
    // A label without a house token or without items keeps its score.
    if (!house || !index.labels->GetItems(label.id, &items)) continue;
    HouseNumbers::Answer best = HouseNumbers::kImpossible;
    for (const SLabelItem& item : items) {
      // Smaller answers are better, so one item that can have the house is enough to lift the
      // whole label.
      best = std::min(best, index.houses.Find(item.text_index, *house));
    }
    label.integral_score *= HouseNumbers::kScores[best];
  }
}

SuggestionRecords SuggestionSearch::MergeResults(const SearchData& input, FoundLabels found) const {
  constexpr double kFar = 50000;  // metres, the largest radius of the proximity filter
  constexpr size_t kPostalCodeLength = 5;
  const bool wants_all = scope_.categories.names.empty();
  SuggestionRecords by_type, collections;
  // Places of a typed type are sought only near a location and without wanted categories.
  if (wants_all && scope_.is_near) by_type = FindPlacesOfTypedType(scope_, input);
  if (wants_all || scope_.categories.Contains(u"POI")) collections = FindCollections(scope_, input);
  const auto log = [&](const char* name, const auto& records, int32_t level) {
    if (scope_.timer.Writes(level)) {
      scope_.timer.Log(name, FormatRecords(records), level);
    }
  };
  log("Candidates by type", by_type, Geocoding::kLogLow);
  log("Categories and business names", collections, Geocoding::kLogNormal);
  log("Candidates from root", found.by_beginning, Geocoding::kLogLow);
  log("Candidates by search key", found.by_key, Geocoding::kLogLow);
  log("Candidates by spec input", found.nearby, Geocoding::kLogLow);

  // The lists are emptied from here on, so the logging above has to come first.
  SearchLabels labels = std::move(found.by_beginning);
  Append(std::move(found.by_key), &labels);
  // This runs before the nearby labels are added, so they are not tested against the limit.
  if (scope_.index.uses_ranks && input.is_short_number_nearby) {
    std::erase_if(labels, [](const SearchLabel& label) { return label.distance > kFar; });
  }
  Append(std::move(found.nearby), &labels);
  // The houses are rated before the cut, so that a street that cannot have the number may lose its
  // place to another.
  RateHouses(input, &labels);
  // With 10 wanted, 60 labels go on. Collections and places by type join later and take none of
  // these places.
  KeepBestRecords(6 * scope_.most, &labels);  // several of them may show the same place
  SuggestionRecords result = FindDisplayLabels(scope_, input, labels);
  Append(std::move(collections), &result);
  Append(std::move(by_type), &result);
  KeepBestTexts(scope_.most, &result);

  // Five digits are likely to be a postal code, so a label that begins with them comes first.
  const StringArray& words = input.upper_words;
  if (words.size() == 1 && words[0].size() == kPostalCodeLength && IsAllDigits(words[0])) {
    for (SuggestionRecord& record : result) {
      // The best rank adds just as much in CalcIntegralScore, and a record without a rank got
      // nothing there.
      if (record.score >= 1 && record.rank == kNoId) record.integral_score += 0.1f;
    }
  }
  return result;
}

void SuggestionSearch::AddPlacesOfCategories(const SearchData& input,
                                             SuggestionRecords* records) const {
  // Nothing is added to a full list. The relationship is optional in an index, so it is tested
  // before use.
  if (!scope_.index.labels_of_types || scope_.categories.types.empty() ||
      records->size() >= scope_.most) {
    return;
  }
  Append(FindPlacesOfCategories(scope_, input), records);
  // The added places compete with the earlier records, and a text found twice stays once.
  KeepBestTexts(scope_.most, records);
}

}  // namespace Vrel
