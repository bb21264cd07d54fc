// Finds places by their type, such as "CAFE".

#include <algorithm>
#include <tuple>

#include "index/structures/relationship/label_collector.h"
#include "suggest/label_score.h"
#include "suggest/search_stages.h"

namespace Vrel {

namespace {

// Turns types of places into records, either for a type at the start of the input or for the types
// in the scope's categories. Both ways gather display labels, which AddRecords filters by the
// other words before FindBestPlace picks a record for each. An object serves one search:
// `suggested_` and `records_` grow over all its rings and types, and the result is moved out at
// the end.
class TypeSearch {
 public:
  TypeSearch(const SearchScope& scope, const SearchData& input)
      : scope_(scope), index_(scope.index), generator_(scope.words.generator), input_(input) {}

  SuggestionRecords FindTypedType();
  SuggestionRecords FindWantedTypes();

 private:
  bool IsPlaceType(const String& name) const;
  // Returns false when there are enough records.
  bool SearchWantedType(const PlaceType& type, const std::vector<uint32_t>* cells);
  std::vector<LabelHit> GetLabelsInCells(uint16_t type, const std::vector<uint32_t>& cells) const;
  // Adds a record for each display label that holds the words.
  void AddRecords(const std::vector<LabelHit>& labels, const StringArray& words,
                  const String& search_label, const PlaceType& type);
  bool FindBestPlace(uint32_t label, SuggestionRecord* record, std::set<uint32_t>* seen) const;

  const SearchScope& scope_;
  SuggestionsIndex& index_;
  const CIndexGenerator& generator_;
  const SearchData& input_;
  std::set<uint32_t> suggested_;  // the locator's records that are in `records_`
  SuggestionRecords records_;
};

// ---- A type at the beginning of the input ------------------------------------------------------

// Uses the longest beginning of the input that is a type with a place nearby.
SuggestionRecords TypeSearch::FindTypedType() {
  constexpr size_t kMostTypeWords = 3;
  const CHndl<CGGDictionaryI>& types = index_.types_ext ? index_.types_ext : index_.types;
  const auto& rings = index_.proximity.GetRings();
  if (!types || !index_.labels_of_types || rings.empty()) return {};
  scope_.timer.Start();
  StringArray words = input_.words;
  generator_.ReplaceWordSequences(kMostTypeWords, generator_.tables().category_keys, &words);
  // The whole input is tried first, then one word less each time, until a beginning yields a
  // record. For CAFE BERLIN MITTE the second try is CAFE BERLIN with MITTE as the rest, and the
  // third is CAFE with BERLIN MITTE as the rest.
  for (size_t count = words.size(); count > 0 && records_.empty(); --count) {
    const auto end = words.begin() + static_cast<ptrdiff_t>(count);
    const StringArray rest(end, words.end());
    String text = JoinWords({words.begin(), end});
    generator_.IsCategoryAlias(&text);
    std::vector<CGGSDHit> hits;
    if (!types->SearchIdsDefault(text.c_str(), true, index_.strategy, kNoId, &hits)) continue;
    // More records than wanted are gathered, so that KeepBestRecords has a choice. With `most` at
    // 10 the limit is 50 for a type alone and 100 when other words follow. It is tested between
    // rings, not inside one, so the last ring may exceed it.
    const size_t enough = (rest.empty() ? 5 : 10) * scope_.most;
    for (size_t i = 0; i < hits.size() && records_.size() < enough; ++i) {
      // Cells are searched by a 16-bit type, so an id that does not fit is skipped below: 65537
      // would be cut to 1 and lead to places of another type.
      PlaceType type = {static_cast<uint16_t>(hits[i].id), {}};
      if (type.id != hits[i].id || !types->CopyWord(type.id, &type.name) ||
          !IsPlaceType(type.name)) {
        continue;
      }
      for (size_t ring = 0; ring < rings.size() && records_.size() < enough; ++ring) {
        AddRecords(GetLabelsInCells(type.id, rings[ring]), rest, type.name, type);
      }
    }
  }
  KeepBestRecords(scope_.most, &records_);
  scope_.timer.StopAndLog("_SearchByType", records_.size());
  return std::move(records_);
}

bool TypeSearch::IsPlaceType(const String& name) const {
  if (index_.FindWord(index_.categories.dictionary, name) != kNoId) return true;
  return !index_.types_ext || !index_.types || index_.FindWord(index_.types, name) != kNoId;
}

std::vector<LabelHit> TypeSearch::GetLabelsInCells(uint16_t type,
                                                   const std::vector<uint32_t>& cells) const {
  std::vector<LabelHit> labels;
  std::set<uint32_t> ids;
  index_.labels_of_types->GetMemberIdsOfGroups(type, cells, &ids);
  String text;
  for (const uint32_t id : ids) {
    if (index_.labels->GetLabelText(id, &text)) labels.push_back({id, text});
  }
  return labels;
}

void TypeSearch::AddRecords(const std::vector<LabelHit>& labels, const StringArray& words,
                            const String& search_label, const PlaceType& type) {
  constexpr float kLeastScore = 0.75f;
  // `seen` holds display labels and lasts for this call. `suggested_` holds records and lasts for
  // the whole search, so a place met again in a later ring or under another type is not added
  // twice.
  std::set<uint32_t> seen;
  for (const auto& [id, label] : labels) {
    SuggestionRecord record;
    record.score = 1;
    if (!words.empty()) {
      const String text = generator_.Normalized(label);
      if (text.find(words[0]) == String::npos) continue;
      record.score = GetLabelScore(words, text, {.count_missing_characters = true});
      if (record.score < kLeastScore) continue;
    }
    // The order matters: a label already seen skips the lookup of its place, and FindBestPlace
    // must set `record.id` before it goes into `suggested_`.
    if (!seen.insert(id).second || !FindBestPlace(id, &record, &seen) ||
        !suggested_.insert(record.id).second) {
      continue;
    }
    record.text = label;
    record.search_label = search_label;
    record.score_input = 1;
    generator_.GetRootCategory(type.name, &record.magic_key.category);
    record.integral_score = CalcIntegralScore(record, index_.rank_scale);
    records_.push_back(std::move(record));
  }
}

// Fills in the nearest record of a display label, with its place and its rank, and adds all labels
// of its group to `seen`. Returns false when the label has no record.
bool TypeSearch::FindBestPlace(uint32_t label, SuggestionRecord* record,
                               std::set<uint32_t>* seen) const {
  // The record must arrive with kNoId as its id, which marks that no place has been found yet. As
  // an example of an entry, 8589934599 is 2 * 2^32 + 7, that is item 2 of search label 7.
  std::vector<uint64_t> places;  // lower half: a search label; upper half: the number of its item
  if (!index_.labels->GetPairs(label, &places)) return false;
  std::vector<SLabelItem> items;
  for (const uint64_t place : places) {
    const uint64_t number = place >> 32;
    if (!index_.labels->GetItems(static_cast<uint32_t>(place), &items) || number >= items.size()) {
      continue;
    }
    const SLabelItem& item = items[number];
    seen->insert(item.text_index);
    seen->insert(item.ids.begin(), item.ids.end());
    uint32_t id;
    NearestPoint point;
    double distance;
    if (!index_.proximity.FindNearest(item.pairs, &id, &point, &distance) || id == kNoId) continue;
    // The smaller distance wins, then the smaller rank, and on a full tie the earlier item stays.
    // If the record has distance 5 and rank 3, an item at distance 5 with rank 2 replaces it, but
    // one at distance 6 does not, whatever its rank.
    if (record->id != kNoId && (distance > record->distance ||
                                (distance == record->distance && item.rank >= record->rank))) {
      continue;
    }
    record->id = id;
    record->rank = item.rank;
    record->distance = distance;
    record->magic_key.x = point.found ? point.longitude : MagicKeyRecord::kNoCoordinate;
    record->magic_key.y = point.found ? point.latitude : MagicKeyRecord::kNoCoordinate;
  }
  if (record->id == kNoId) return false;
  record->magic_key.record_id = record->id;
  if (!index_.locators.empty()) {
    std::tie(record->magic_key.source_name, record->magic_key.sub_source_name) = index_.locators[0];
  }
  return true;
}

// ---- Types that the request wants --------------------------------------------------------------

SuggestionRecords TypeSearch::FindWantedTypes() {
  scope_.timer.Start();
  const auto search = [&](const std::vector<uint32_t>* cells) {
    // The first type for which SearchWantedType returns false ends the pass, so later types are
    // not searched once there are enough records. The loop over the rings then ends too.
    const std::vector<PlaceType>& types = scope_.categories.types;
    return std::all_of(types.begin(), types.end(),
                       [&](const PlaceType& type) { return SearchWantedType(type, cells); });
  };
  const auto& rings = index_.proximity.GetRings();
  // Without typed words or without rings there is a single pass, and the null pointer makes
  // SearchWantedType collect labels from the groups of the type instead of from cells.
  if (input_.input_words.empty() || rings.empty()) {
    search(nullptr);
  } else {
    for (const std::vector<uint32_t>& ring : rings) {
      if (!search(&ring)) break;
    }
  }
  scope_.timer.StopAndLog("_SearchByCategory", records_.size());
  KeepBestRecords(scope_.most, &records_);
  return std::move(records_);
}

bool TypeSearch::SearchWantedType(const PlaceType& type, const std::vector<uint32_t>* cells) {
  const StringArray& words = input_.input_words;
  std::vector<LabelHit> labels;
  if (cells) {
    labels = GetLabelsInCells(type.id, *cells);
  } else {
    LabelCollector collector;
    if (words.empty() && index_.proximity.HasLocation()) collector.proximity = &index_.proximity;
    collector.terms = words;
    collector.normalize = [this](String* text) { generator_.NormalizeText(false, text); };
    collector.labels = index_.labels;
    collector.most_labels = static_cast<uint32_t>(scope_.most);
    collector.CollectList(index_.labels_of_types->GetGroups(type.id), &labels);
  }
  const String text = type.name + (words.empty() ? u"" : u" + " + JoinWords(words));
  AddRecords(labels, words, text, type);
  // With `most` at 5, four records let the search go on and five end it. All labels of this step
  // have been handled by then, so there may be more than `most` until FindWantedTypes cuts them.
  return records_.size() < scope_.most;
}

}  // namespace

SuggestionRecords FindPlacesOfTypedType(const SearchScope& scope, const SearchData& input) {
  return TypeSearch(scope, input).FindTypedType();
}

SuggestionRecords FindPlacesOfCategories(const SearchScope& scope, const SearchData& input) {
  return TypeSearch(scope, input).FindWantedTypes();
}

}  // namespace Vrel
