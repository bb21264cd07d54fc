// Places of a type, such as "CAFE", and addresses that lie next to a location.

#include <algorithm>
#include <iterator>

#include "index/structures/relationship/label_collector.h"
#include "suggest/label_score.h"
#include "suggest/suggestion_search.h"

namespace Vrel {

// ---- A type at the beginning of the input ------------------------------------------------------

// The longest beginning that names a type of which there is a place.
void SuggestionSearch::SearchByType(Records* records) {
  constexpr size_t kMostTypeWords = 3;
  const CHndl<CGGDictionaryI>& types = index_.types_ext ? index_.types_ext : index_.types;
  const auto& rings = index_.proximity.GetRings();
  if (!types || !index_.labels_of_types || rings.empty()) return;
  timer_.Start();
  StringArray words = data_.words;
  generator_.ReplaceWordSequences(kMostTypeWords, generator_.tables().category_keys, &words);
  // Results are kept apart from `records`, which may already hold those of other searches: the
  // loop condition, the limit and the final cut must count only the records of this search.
  Records found;
  std::set<uint32_t> suggested;
  for (size_t count = words.size(); count > 0 && found.empty(); --count) {
    const auto end = words.begin() + static_cast<ptrdiff_t>(count);
    const StringArray rest(end, words.end());
    String text = JoinWords({words.begin(), end});
    // The text is passed by pointer and can be changed here, so this has to come before the
    // lookup. The return value is not needed, since a text that is no alias is looked up as well.
    generator_.IsCategoryAlias(&text);
    std::vector<CGGSDHit> hits;
    if (!types->SearchIdsDefault(text.c_str(), true, index_.strategy, kNoId, &hits)) continue;
    const size_t enough = (rest.empty() ? 5 : 10) * most_;
    for (size_t i = 0; i < hits.size() && found.size() < enough; ++i) {
      Type type = {static_cast<TypeId>(hits[i].id), {}};
      if (type.id != hits[i].id || !types->CopyWord(type.id, &type.name) ||
          !IsPlaceType(type.name)) {
        continue;
      }
      for (size_t ring = 0; ring < rings.size() && found.size() < enough; ++ring) {
        MakeTypeRecords(GetLabelsInCells(type.id, rings[ring]), rest, type.name, type, &suggested,
                        &found);
      }
    }
  }
  KeepBestRecords(most_, &found);
  timer_.StopAndLog("_SearchByType", found.size());
  std::move(found.begin(), found.end(), std::back_inserter(*records));
}

bool SuggestionSearch::IsPlaceType(const String& name) const {
  // The name of a category is enough. Otherwise, with only one dictionary of types, each type
  // counts as a place, while with both of them a type from `types_ext` must also be in `types`.
  // FindWord may accept a longer word too, such as CAFE BAR for CAFE.
  if (FindWord(index_.categories.dictionary, name) != kNoId) return true;
  return !index_.types_ext || !index_.types || FindWord(index_.types, name) != kNoId;
}

std::vector<LabelHit> SuggestionSearch::GetLabelsInCells(TypeId type,
                                                         const std::vector<uint32_t>& cells) const {
  std::vector<LabelHit> labels;
  std::set<uint32_t> ids;
  // Without cells there is nothing to look up, and a failed lookup gives no labels, so callers see
  // an empty list in both cases.
  if (cells.empty() || !index_.labels_of_types->GetMemberIdsOfGroups(type, cells, &ids)) {
    return labels;
  }
  String text;
  for (const uint32_t id : ids) {
    if (index_.labels->GetLabelText(id, &text)) labels.push_back({id, text});
  }
  return labels;
}

void SuggestionSearch::MakeTypeRecords(const std::vector<LabelHit>& labels,
                                       const StringArray& words, const String& search_label,
                                       const Type& type, std::set<uint32_t>* suggested,
                                       Records* records) {
  constexpr float kLeastScore = 0.75f;
  std::set<uint32_t> seen;
  for (const auto& [id, label] : labels) {
    SuggestionRecord record;
    record.score = 1;
    if (!words.empty()) {
      const String text = Normalized(label);
      // A quick test before the scoring: the first word must occur somewhere in the label, even
      // inside another word. Labels refused here or for their score do not enter `seen`, so
      // another label of the same group can still be taken.
      if (text.find(words[0]) == String::npos) continue;
      record.score = GetLabelScore(words, text, {.count_missing_characters = true});
      if (record.score < kLeastScore) continue;
    }
    if (!seen.insert(id).second || !FindBestPlace(id, &record, &seen) ||
        !suggested->insert(record.id).second) {
      continue;
    }
    record.text = label;
    record.search_label = search_label;
    record.score_input = 1;
    record.kind = SuggestionRecord::kPlaceOfCategory;
    generator_.GetRootCategory(type.name, &record.magic_key.category);
    // This is calculated from the record, so it comes after the score, rank and distance have been
    // filled in.
    record.integral_score = CalcIntegralScore(record, index_.rank_scale);
    records->push_back(std::move(record));
  }
}

// The nearest record of a display label, with its place and its rank. All labels of its group are
// seen with it. False when none of them has a record.
bool SuggestionSearch::FindBestPlace(uint32_t label, SuggestionRecord* record,
                                     std::set<uint32_t>* seen) {
  std::vector<uint64_t> places;  // search label, then the item of it in the upper half
  if (!index_.labels->GetPairs(label, &places)) return false;
  std::vector<SLabelItem> items;
  for (const uint64_t place : places) {
    const uint64_t number = place >> 32;
    if (!index_.labels->GetItems(static_cast<uint32_t>(place), &items) || number >= items.size()) {
      continue;
    }
    const SLabelItem& item = items[number];
    // The group is marked before the nearest record is looked up, so its other labels are not
    // tried again in this call even when this item has none.
    seen->insert(item.text_index);
    seen->insert(item.ids.begin(), item.ids.end());
    uint32_t id;
    NearestPoint point;
    double distance;
    if (!index_.proximity.FindNearest(item.pairs, &id, &point, &distance) || id == kNoId) continue;
    if (record->id != kNoId && (distance > record->distance ||
                                (distance == record->distance && item.rank >= record->rank))) {
      continue;
    }
    record->id = id;
    record->rank = item.rank;
    record->distance = distance;
    // Both coordinates are written for each better item, so that those of an earlier item cannot
    // remain beside the new id.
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

// ---- A short number near a location ------------------------------------------------------------

// Their labels are found later, and get the number.
void SuggestionSearch::SpecialSearch(Records* records) const {
  // The limit also counts what `records` holds on entry: with `most_` at 10 and 15 records from
  // before, at most 25 are added.
  const size_t enough = 4 * most_;
  timer_.Start();
  // The copy keeps out ids that are already taken as well as repeats from several cells. `taken_`
  // itself stays as it is, so the ids added here are not marked there.
  std::set<uint32_t> taken = taken_;
  std::vector<uint32_t> ids;
  for (const std::vector<uint32_t>& ring : index_.proximity.GetRings()) {
    if (ring.empty()) continue;
    double distance;
    // The distance of the first cell stands for the whole ring, so all records of a ring get the
    // same one. An empty ring has no first cell and must be skipped before this.
    index_.proximity.DistanceToRecord(ring[0], &distance);
    for (const uint32_t cell : ring) {
      if (!index_.records_of_cells->GetIds(cell, &ids)) continue;
      for (const uint32_t id : ids) {
        // This leaves only the loop over the ids. The loops over cells and rings run on but add
        // nothing more, because the number of records does not fall again.
        if (records->size() >= enough) break;
        if (taken.insert(id).second) {
          records->push_back(MakeRecord({}, {.id = id, .distance = distance}, 1));
        }
      }
    }
  }
  timer_.StopAndLog("_SpecialSearch");
}

// ---- Places of the categories that are wanted --------------------------------------------------

void SuggestionSearch::InitCategorySearchInfo() {
  timer_.Start();
  if (timer_.Writes()) {
    timer_.Log("Valid categories", FormatWordList({categories_.begin(), categories_.end()}));
  }
  // Returns whether the name has a number that TypeId can hold, and `type` may be used only then.
  // There is no separate test for a missing name: its kNoId has to be a number that changes when
  // it is cut to TypeId.
  const auto find = [&](const CHndl<CGGDictionaryI>& types, const String& name, TypeId* type) {
    const uint32_t id = FindWord(types, name);
    *type = static_cast<TypeId>(id);
    return *type == id;
  };
  TypeId id;
  for (const String& name : categories_) {
    if (find(index_.types_ext ? index_.types_ext : index_.types, name, &id)) {
      types_.push_back({id, name});
    }
  }
  // The ids in `types_` come from `types_ext` when that exists, but `type_names_` and the filter
  // need numbers of `types`. With one dictionary the ids can be used directly. With both, names
  // are looked up again: a category FOOD with the members CAFE and BAR gives the ids of CAFE, BAR
  // and FOOD, as far as `types` has them.
  const bool has_both = index_.types_ext && index_.types;
  const auto& members = generator_.tables().category_members;
  for (const Type& type : types_) {
    if (!has_both) {
      type_names_.emplace(type.id, type.name);
      continue;
    }
    const auto [first, last] = members.equal_range(type.name);
    for (auto member = first; member != last; ++member) {
      if (find(index_.types, member->second, &id)) type_names_.emplace(id, member->second);
    }
    if (find(index_.types, type.name, &id)) type_names_.emplace(id, type.name);
  }
  for (const auto& type : type_names_) type_filter_.insert(type.first);
  timer_.StopAndLog("_InitCategorySearchInfo");
}

void SuggestionSearch::SearchByCategory(Records* records) {
  timer_.Start();
  Records found;
  std::set<uint32_t> suggested;
  const auto search = [&](const std::vector<uint32_t>* cells) {
    // Needs the `types_` that InitCategorySearchInfo has filled. When there are none, all_of
    // returns true, so each ring is passed and nothing is found.
    return std::all_of(types_.begin(), types_.end(), [&](const Type& type) {
      return SearchOneCategory(type, cells, &suggested, &found);
    });
  };
  const auto& rings = index_.proximity.GetRings();
  if (data_.input_words.empty() || rings.empty()) {
    search(nullptr);
  } else {
    for (const std::vector<uint32_t>& ring : rings) {
      if (!search(&ring)) break;
    }
  }
  timer_.StopAndLog("_SearchByCategory", found.size());
  // The count was logged before this cut, so it can be larger than the number of records handed
  // on.
  KeepBestRecords(most_, &found);
  std::move(found.begin(), found.end(), std::back_inserter(*records));
}

// False when there are enough records.
bool SuggestionSearch::SearchOneCategory(const Type& category, const std::vector<uint32_t>* cells,
                                         std::set<uint32_t>* suggested, Records* records) {
  const StringArray& words = data_.input_words;
  std::vector<LabelHit> labels;
  if (cells) {
    labels = GetLabelsInCells(category.id, *cells);
  } else {
    LabelCollector collector;
    // The location is given to the collector only when no word was typed. With words, the labels
    // are chosen by the terms instead.
    if (words.empty() && index_.proximity.HasLocation()) collector.proximity = &index_.proximity;
    collector.terms = words;
    collector.normalize = [this](String* text) { generator_.NormalizeText(false, text); };
    collector.labels = index_.labels;
    collector.most_labels = static_cast<uint32_t>(most_);
    // A failed collection may leave some labels behind, and these are dropped so that no records
    // are made from a partial list.
    if (!index_.labels_of_types->CollectLabels(category.id, &collector, &labels)) labels.clear();
  }
  // For the type CAFE and the typed word BERLIN the search label becomes CAFE + BERLIN, and
  // without words it is just CAFE.
  const String text = category.name + (words.empty() ? u"" : u" + " + JoinWords(words));
  MakeTypeRecords(labels, words, text, category, suggested, records);
  return records->size() < most_;
}

}  // namespace Vrel
