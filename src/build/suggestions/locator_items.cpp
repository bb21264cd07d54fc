// What each search label leads to: display labels with their ranks, types, shapes and positions.

#include <algorithm>
#include <map>

#include "build/suggestions/build_log.h"
#include "build/suggestions/locator_steps.h"
#include "index/structures/relationship/gg_reverse_relationship.h"
#include "index/writers/suggestion_files.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/path.h"
#include "platform/system/files.h"
#include "storage/sort/external_sort.h"

namespace Vrel {

using Geocoding::CallTrace;

namespace {

constexpr uint32_t kNoRank = 0xFFFFFFFF, kWorstRank = 0xFFFFFFFE;
constexpr uint32_t kBestMark = 0x80000000;

// Of streets that fit alike, those with the most houses come first. Ranks as high as these add
// nothing to a score.
uint32_t RankStreet(size_t houses) {
  constexpr size_t kMostHouses = 1'000'000;
  return static_cast<uint32_t>(2 * kMostHouses - std::min(houses, kMostHouses));
}

CHndl<CGGReverseRelationship> RecordsOf(CGGDataManager& index, uint32_t count) {
  CHndl<CGGReverseRelationship> values;
  if (!index.GetReverseRelationship(0, &values) || values->GetRecordCount() < count) {
    throw StatusError{FailWith(E_FAIL, u"The locator's index does not hold all of its records.")};
  }
  return values;
}

// A rank with two digits behind the point: "12.5" is 1250. False for a text without a number.
bool ParseRank(std::u16string_view text, uint32_t* rank) {
  std::u16string_view rest;
  const float number = static_cast<float>(ToNumber<double>(text, &rest));
  *rank = 0;
  if (rest.size() == text.size()) return false;
  const float scaled = number * 100.0f;
  if (scaled > 0) *rank = scaled < 4294967040.0f ? static_cast<uint32_t>(scaled) : kWorstRank;
  return true;
}

}  // namespace

// ---- What the index says -----------------------------------------------------------------------

void LocatorSteps::ReadRanks(CGGDataManager& index) {
  const uint32_t column = locator_.rank_field;
  const auto values = RecordsOf(index, locator_.record_count);
  CHndl<CGGDictionaryI> texts;
  const uint32_t type = values->GetFieldType(column);
  if (type == CGGReverseRelationship::kKeyId) {
    index.GetDictionaryByField(values->GetDataFieldIndex(column), &texts);
  }
  bool has_numbers = false;
  ranks_.resize(locator_.record_count);
  for (uint32_t record = 0; record < ranks_.size(); ++record) {
    uint32_t key = 0;
    uint64_t number = 0;
    const char16_t* word = nullptr;
    String text;
    if (texts) {
      values->GetUInt32(record, column, &key);
      // A record without a value has no word either.
      if (texts->GetWord(key, &word)) has_numbers |= ParseRank(word, &ranks_[record]);
    } else if (type == CGGReverseRelationship::kKeyId) {
      values->GetUInt32(record, column, &ranks_[record]);
      has_numbers = true;
    } else if (type == CGGReverseRelationship::kUInt64) {
      values->GetUInt64(record, column, &number);
      ranks_[record] = static_cast<uint32_t>(std::min<uint64_t>(number, kWorstRank));
      has_numbers = true;
    } else {
      values->GetValueText(record, column, &text);
      has_numbers |= ParseRank(text, &ranks_[record]);
    }
  }
  if (!has_numbers) ranks_.clear();
}

void LocatorSteps::ReadShapeNumbers(CGGDataManager& index) {
  const auto values = RecordsOf(index, locator_.record_count);
  shapes_.resize(locator_.record_count);
  for (uint32_t record = 0; record < shapes_.size(); ++record) {
    if (!values->GetUInt32(record, locator_.shape_field, &shapes_[record])) {
      throw StatusError{FailWith(E_FAIL, u"The shapes of the locator cannot be read.")};
    }
  }
}

void LocatorSteps::StoreTypeInfo() {
  const CallTrace trace("IndexBuilder::_StoreTypeInfo", log_);
  if (!FileExists(locator_.types_file)) return;
  const auto open = [&] { return CLinkedItemsReader(locator_.types_file, false); };
  CLinkedItemsReader names = open(), again = open();
  if (names.GetCount() != locator_.record_count) throw StatusError{E_FAIL};
  std::map<String, uint32_t> places;  // in the dictionary
  while (names.Next()) places[names.GetKey()] = 0;
  StringArray distinct;
  for (auto& [name, place] : places) {
    place = static_cast<uint32_t>(distinct.size());
    distinct.push_back(name);
  }
  while (again.Next()) types_.push_back(places[again.GetKey()]);
  const FileSystemPath path(locator_.GetIntermediatePath(u"typeIDs"));
  if (!StoreFieldDictionary(distinct, path.GetName(), path.GetPath(false))) {
    throw StatusError{ExplainFailure(E_FAIL, u"The types of the suggestions cannot be written.")};
  }
}

// ---- Items -------------------------------------------------------------------------------------

void LocatorSteps::MarkBestLabels(size_t display_labels) {
  if (std::adjacent_find(ranks_.begin(), ranks_.end(), std::not_equal_to<>()) == ranks_.end()) {
    return;
  }
  is_best_.resize(display_labels);
  for (uint64_t i = 0; i < labels_.GetCount(); ++i) {
    const SLabelRecord label = labels_.At(i);
    if (ranks_[label.record] == 0) is_best_[label.display_label] = true;
  }
}

namespace {

struct FeatureLabel {
  uint64_t feature;
  uint32_t display_label;
  uint32_t entry;
  bool operator==(const FeatureLabel&) const = default;
};

struct FeatureLabelLess {
  bool operator()(const FeatureLabel& a, const FeatureLabel& b) const {
    return a.feature != b.feature ? a.feature < b.feature : Joined(a) < Joined(b);
  }
  static uint64_t Joined(const FeatureLabel& label) {
    return uint64_t{label.display_label} << 32 | label.entry;
  }
};

}  // namespace

// The labels of each feature belong together, but those of a large one have little in common.
void LocatorSteps::FindRelatedLabels() {
  constexpr size_t kLargeFeature = 500;
  related_.Create(locator_.GetIntermediatePath(u"related"));
  CTmpFileArray<FeatureLabel> labels;
  labels.Create(locator_.GetIntermediatePath(u"features"));
  SLabelRecord last = labels_.At(0);
  for (uint64_t i = 0, entry = 0; i < labels_.GetCount(); ++i) {
    CheckCancel(i);
    const SLabelRecord label = labels_.At(i);
    entry += label.search_label != last.search_label || label.display_label != last.display_label;
    labels.Append({label.feature, label.display_label, static_cast<uint32_t>(entry)});
    last = label;
  }
  ExternalSort(labels, FeatureLabelLess());

  std::vector<FeatureLabel> feature;
  const auto add_related = [&](const FeatureLabel& own, uint32_t label) {
    if (shapes_.empty() && first_units_[label] != first_units_[own.display_label]) return;
    // The mark also keeps a best label in its own list, by which the search recognises it.
    if (label == own.display_label && (is_best_.empty() || !is_best_[label])) return;
    related_.Append({own.entry, label});
  };
  for (uint64_t begin = 0, end; begin < labels.GetCount(); begin = end) {
    feature.clear();
    const uint64_t number = labels.At(begin).feature;
    for (end = begin; end < labels.GetCount() && labels.At(end).feature == number; ++end) {
      if (feature.size() < kLargeFeature) feature.push_back(labels.At(end));
    }
    if (feature.size() == kLargeFeature) continue;
    feature.erase(std::unique(feature.begin(), feature.end()), feature.end());
    for (const FeatureLabel& own : feature) {
      for (size_t i = 0; i < feature.size(); ++i) {
        const uint32_t label = feature[i].display_label;
        if (i == 0 || label != feature[i - 1].display_label) add_related(own, label);
      }
    }
  }
  ExternalSort(related_, CompareUIntPairLess());
}

uint32_t LocatorSteps::GetFlags() const {
  uint32_t flags = kItemRelated;
  if (!locator_.is_gazetteer) flags |= kItemTag;
  if (has_house_numbers_) flags |= kItemHouseNumber;
  if (has_postal_codes_) flags |= kItemPostalCode;
  if (!ranks_.empty() || has_house_numbers_) flags |= kItemRank;
  if (!types_.empty()) flags |= kItemType;
  if (!shapes_.empty()) flags |= kItemShapes;
  return flags;
}

void LocatorSteps::StoreRecordsInfo() {
  LogMemoryStatus(log_, "Store records info and generate search keys");
  const CallTrace trace("IndexBuilder::_StoreRecordsInfo", log_);
  Log(u"Loading display labels...");
  CLinkedItemsReader shown(locator_.GetIntermediatePath(u"uniq_labels"), false);
  while (shown.Next()) first_units_.push_back(shown.GetKey().empty() ? 0 : shown.GetKey()[0]);

  Log(u"Loading shapes and rank info...");
  const bool has_ranks = locator_.rank_field != SLocatorInfo::kNoField;
  if (locator_.is_gazetteer || has_ranks) {
    const CHndl<CGGDataManager> index = OpenLocatorIndex(locator_);
    if (has_ranks) ReadRanks(*index);
    if (locator_.is_gazetteer && locator_.shape_field != SLocatorInfo::kNoField) {
      ReadShapeNumbers(*index);
    }
  }
  if (locator_.is_gazetteer) {
    has_house_numbers_ = has_postal_codes_ = false;
    if (ranks_.empty()) ranks_.assign(locator_.record_count, kWorstRank);
    StoreTypeInfo();
  } else {
    MarkBestLabels(first_units_.size());
    ranks_.clear();
  }
  FindRelatedLabels();

  Log(u"Store search items info...");
  CIntermediateWriter file(locator_.GetIntermediatePath(u"rec_info"), 0);
  file.WriteUInt32(GetFlags());
  file.WriteUInt64(uint64_t{labels_.At(labels_.GetCount() - 1).search_label} + 1);
  locator_.ranks.clear();
  std::vector<SLabelRecord> item;
  for (uint64_t i = 0, items = 0; i < labels_.GetCount(); ++items, item.clear()) {
    CheckCancel(items);
    do {
      item.push_back(labels_.At(i++));
    } while (i < labels_.GetCount() && labels_.At(i).search_label == item[0].search_label);
    const uint32_t rank = StoreSearchItem(item, &file);
    if (!ranks_.empty()) locator_.ranks.push_back(rank);
  }
  file.Finish();
}

uint32_t LocatorSteps::StoreSearchItem(std::span<const SLabelRecord> labels,
                                       CIntermediateWriter* file) {
  std::vector<std::span<const SLabelRecord>> entries;  // one for each display label
  for (size_t begin = 0, end; begin < labels.size(); begin = end) {
    for (end = begin + 1;
         end < labels.size() && labels[end].display_label == labels[begin].display_label;) {
      ++end;
    }
    entries.push_back(labels.subspan(begin, end - begin));
  }

  if (!locator_.is_gazetteer) file->WriteUInt16(locator_.tag);
  file->WriteUInt32(static_cast<uint32_t>(entries.size()));
  uint32_t best_rank = kNoRank;
  for (const auto& entry : entries) {
    file->WriteUInt32(entry[0].display_label);
    StoreRelatedLabels(file);
    uint32_t best = entry[0].record;
    if (!ranks_.empty()) {
      for (const SLabelRecord& label : entry) {
        if (ranks_[label.record] < ranks_[best]) best = label.record;
      }
      file->WriteUInt32(ranks_[best]);
      best_rank = std::min(best_rank, ranks_[best]);
    } else if (has_house_numbers_) {
      file->WriteUInt32(RankStreet(entry.size()));
    }
    if (!types_.empty()) file->WriteUInt32(types_[entry[0].record]);
    if (has_house_numbers_) file->WriteUInt16(entry.back().house_number);
    if (has_postal_codes_) {
      const auto widen = [](uint16_t byte) { return byte == 0xFF ? uint16_t{0xFFFF} : byte; };
      file->WriteUInt16(widen(entry.back().postal_code & 0xFF));
      file->WriteUInt16(widen(entry.back().postal_code >> 8));
    }
    if (!shapes_.empty()) StoreShapes(entry, best, file);
  }
  return best_rank;
}

// Those of the next entry.
void LocatorSteps::StoreRelatedLabels(CIntermediateWriter* file) {
  std::vector<uint32_t> labels;
  for (; next_related_ < related_.GetCount(); ++next_related_) {
    const auto [entry, label] = related_.At(next_related_);
    if (entry != entry_) break;
    if (labels.empty() || labels.back() != label) labels.push_back(label);
  }
  ++entry_;
  file->WriteUInt32(static_cast<uint32_t>(labels.size()));
  for (const uint32_t label : labels) {
    file->WriteUInt32(!is_best_.empty() && is_best_[label] ? label | kBestMark : label);
  }
}

void LocatorSteps::StoreShapes(std::span<const SLabelRecord> labels, uint32_t best,
                               CIntermediateWriter* file) {
  std::vector<uint32_t> records = {best};
  const bool has_several = std::any_of(
      labels.begin(), labels.end(),
      [&](const SLabelRecord& label) { return shapes_[label.record] != shapes_[best]; });
  for (const SLabelRecord& label : labels) {
    if (has_several && label.record != best) records.push_back(label.record);
  }
  file->WriteUInt32(static_cast<uint32_t>(records.size()));
  for (const uint32_t record : records) {
    file->WriteUInt32(record);
    file->WriteUInt32(shapes_[record]);
  }
}

}  // namespace Vrel
