// What each search label leads to: display labels with their ranks, types, shapes and positions.

#include <algorithm>
#include <numeric>

#include "build/suggestions/build_log.h"
#include "build/suggestions/locator_steps.h"
#include "index/writers/suggestion_files.h"
#include "interfaces/index/structures/relationship/gg_reverse_relationship.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/path.h"
#include "platform/system/files.h"

namespace Vrel {

using Geocoding::CallTrace;

namespace {

constexpr uint32_t kNoRank = 0xFFFFFFFF, kWorstRank = 0xFFFFFFFE;
constexpr uint32_t kBestMark = 0x80000000;

CHndl<CGGReverseRelationshipI> RecordsOf(CGGDataManager& index, uint32_t count) {
  CHndl<CGGReverseRelationshipI> values;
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
  if (type == CGGReverseRelationshipI::kKeyId) {
    index.GetDictionaryByField(values->GetDataFieldIndex(column), &texts);
  }
  bool has_numbers = false;
  ranks_.resize(locator_.record_count);
  for (uint32_t record = 0; record < ranks_.size(); ++record) {
    uint32_t key = 0;
    uint64_t number = 0;
    const char16_t* word = nullptr;
    String text;
    bool is_read = false;
    if (texts) {
      is_read = values->GetUInt32(record, column, &key);
      // A record without a value has no word either.
      if (is_read && texts->GetWord(key, &word)) has_numbers |= ParseRank(word, &ranks_[record]);
    } else if (type == CGGReverseRelationshipI::kKeyId) {
      is_read = values->GetUInt32(record, column, &ranks_[record]);
      has_numbers = true;
    } else if (type == CGGReverseRelationshipI::kUInt64) {
      is_read = values->GetUInt64(record, column, &number);
      ranks_[record] = static_cast<uint32_t>(std::min<uint64_t>(number, kWorstRank));
      has_numbers = true;
    } else {
      is_read = values->GetValueText(record, column, &text);
      has_numbers |= ParseRank(text, &ranks_[record]);
    }
    if (!is_read) throw StatusError{FailWith(E_FAIL, u"The ranks of the locator cannot be read.")};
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
  const CLines names = ReadLinesFile(locator_.types_file);
  if (names.GetCount() != locator_.record_count) throw StatusError{E_FAIL};
  StringArray distinct;
  for (uint64_t i = 0; i < names.GetCount(); ++i) {
    if (i == 0 || names[i] != names[i - 1]) distinct.emplace_back(names[i]);
  }
  std::sort(distinct.begin(), distinct.end());
  distinct.erase(std::unique(distinct.begin(), distinct.end()), distinct.end());
  types_.resize(names.GetCount());
  for (size_t i = 0; i < types_.size(); ++i) {
    types_[i] = static_cast<uint32_t>(std::lower_bound(distinct.begin(), distinct.end(), names[i]) -
                                      distinct.begin());
  }
  const FileSystemPath path(locator_.GetIntermediatePath(u"typeIDs"));
  if (!StoreTypeKeysDictionary(distinct, path.GetPath(false), path.GetName())) {
    throw StatusError{FailWith(E_FAIL, u"The types of the suggestions cannot be written.")};
  }
}

// ---- Items -------------------------------------------------------------------------------------

void LocatorSteps::MarkBestLabels(size_t display_labels) {
  if (std::adjacent_find(ranks_.begin(), ranks_.end(), std::not_equal_to<>()) == ranks_.end()) {
    return;
  }
  is_best_.resize(display_labels);
  for (const SLabelRecord& label : labels_) {
    if (ranks_[label.record] == 0) is_best_[label.display_label] = true;
  }
}

uint32_t LocatorSteps::GetFlags() const {
  uint32_t flags = kItemRelated;
  if (!locator_.is_gazetteer) flags |= kItemTag;
  if (!house_numbers_.empty()) flags |= kItemHouseNumber;
  if (!postal_codes_.empty()) flags |= kItemPostalCode;
  if (!ranks_.empty()) flags |= kItemRank;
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
    postal_codes_.clear();
    if (ranks_.empty()) ranks_.assign(locator_.record_count, kWorstRank);
    StoreTypeInfo();
  } else {
    if (locator_.store_house_numbers) house_numbers_ = LoadPositions(u"hn");
    MarkBestLabels(first_units_.size());
    ranks_.clear();
  }

  Log(u"Store search items info...");
  CIntermediateWriter file(locator_.GetIntermediatePath(u"rec_info"), 0);
  file.WriteUInt32(GetFlags());
  file.WriteUInt64(uint64_t{labels_.back().search_label} + 1);
  locator_.ranks.clear();
  for (size_t begin = 0, end; begin < labels_.size(); begin = end) {
    for (end = begin + 1;
         end < labels_.size() && labels_[end].search_label == labels_[begin].search_label;) {
      ++end;
    }
    const uint32_t rank = StoreSearchItem(std::span(labels_).subspan(begin, end - begin), &file);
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
    StoreRelatedLabels(entry, file);
    uint32_t best = entry[0].record;
    if (!ranks_.empty()) {
      for (const SLabelRecord& label : entry) {
        if (ranks_[label.record] < ranks_[best]) best = label.record;
      }
      file->WriteUInt32(ranks_[best]);
      best_rank = std::min(best_rank, ranks_[best]);
    }
    if (!types_.empty()) file->WriteUInt32(types_[entry[0].record]);
    const uint32_t last = entry.back().record;
    if (!house_numbers_.empty()) file->WriteUInt16(house_numbers_[last]);
    if (!postal_codes_.empty()) {
      const auto widen = [](uint16_t byte) { return byte == 0xFF ? uint16_t{0xFFFF} : byte; };
      file->WriteUInt16(widen(postal_codes_[last] & 0xFF));
      file->WriteUInt16(widen(postal_codes_[last] >> 8));
    }
    if (!shapes_.empty()) StoreShapes(entry, best, file);
  }
  return best_rank;
}

void LocatorSteps::StoreRelatedLabels(std::span<const SLabelRecord> labels,
                                      CIntermediateWriter* file) {
  constexpr uint32_t kLargeGroup = 500;
  const uint32_t own = labels[0].display_label;
  std::vector<uint32_t> related;
  uint32_t last_group = 0xFFFFFFFF;
  for (const SLabelRecord& label : labels) {
    const uint32_t group = groups_[label.record];
    if (group == last_group) continue;
    last_group = group;
    const uint32_t begin = group_starts_[group], end = group_starts_[group + 1];
    if (end - begin >= kLargeGroup) continue;
    for (uint32_t i = begin; i < end; ++i) {
      if (related.empty() || related.back() != group_labels_[i]) {
        related.push_back(group_labels_[i]);
      }
    }
  }
  std::sort(related.begin(), related.end());
  related.erase(std::unique(related.begin(), related.end()), related.end());
  if (shapes_.empty()) {
    std::erase_if(related,
                  [&](uint32_t label) { return first_units_[label] != first_units_[own]; });
  }
  // The mark also keeps a best label in its own list, by which the search recognises it.
  if (!is_best_.empty()) {
    for (uint32_t& label : related) {
      if (is_best_[label]) label |= kBestMark;
    }
  }
  std::erase(related, own);
  file->WriteUInt32(static_cast<uint32_t>(related.size()));
  for (const uint32_t label : related) file->WriteUInt32(label);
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
