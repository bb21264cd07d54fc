// What each search label leads to: display labels with their ranks, types, shapes and positions.

#include <algorithm>

#include "build/suggestions/suggestion_steps.h"
#include "index/search/component_files.h"
#include "index/structures/relationship/gg_reverse_relationship.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/path.h"
#include "storage/sort/external_sort.h"

namespace Vrel {

namespace {

// What the labels of an item carry, in this order. An item is
//   u16 place of its locator (kTag), u32 count, and for each label that is shown:
//     u32 its number
//     u32 count, u32 numbers of labels of the same feature (kRelated), bit 31: a mark
//     u32 rank (kRank), u32 type (kType), u16 place of the house number (kHouseNumber)
//     u16 place and u16 length of the postal code (kPostalCode)
//     u32 count, pairs of u32 record and u32 shape (kShapes)
enum ItemFlags : uint32_t {
  kRank = 1 << 0,
  kType = 1 << 1,
  // Several bits stand for one field here and in kPostalCode. GetFlags sets them together.
  kShapes = 1 << 2 | 1 << 3,
  kTag = 1 << 4,
  kHouseNumber = 1 << 5,
  kPostalCode = 1 << 6 | 1 << 7 | 1 << 9,
  kRelated = 1 << 8,
};

// Lower ranks are better. kNoRank lies above even the worst rank, so it can start a search for the
// minimum and loses to any rank that a record has.
constexpr uint32_t kNoRank = 0xFFFFFFFF, kWorstRank = 0xFFFFFFFE;
// Set in the stored number of a related label, so label numbers have to stay below this bit.
constexpr uint32_t kBestMark = 0x80000000;

// Of streets that fit alike, those with the most houses come first. Ranks as high as these add
// nothing to a score.
uint32_t RankStreet(size_t houses) {
  // One house gives 1999999, a million or more give 1000000. Lower is better, as with the ranks of
  // records.
  constexpr size_t kMostHouses = 1'000'000;
  return static_cast<uint32_t>(2 * kMostHouses - std::min(houses, kMostHouses));
}

// Gives the field values of the records. More records than the locator counts are accepted, fewer
// are not, so callers can go through all numbers below `count`.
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
  // Nothing was taken from the text, so it does not begin with a number. An empty text ends here
  // too.
  if (rest.size() == text.size()) return false;
  const float scaled = number * 100.0f;
  // Zero and negative numbers become 0. The limit is the greatest float below 2^32; from there on
  // the conversion could leave the range of uint32_t, so the worst rank is taken.
  if (scaled > 0) *rank = scaled < 4294967040.0f ? static_cast<uint32_t>(scaled) : kWorstRank;
  return true;
}

// The ranks of all records; none when no record has a number for it.
std::vector<uint32_t> ReadRanks(CGGDataManager& index, const SLocatorInfo& locator) {
  // How a rank is read depends on the type of the column: words of a dictionary and other values
  // are parsed as texts, while keys without a dictionary and 64-bit numbers are ranks as they
  // stand, without the factor of 100.
  std::vector<uint32_t> ranks;
  const uint32_t column = locator.rank_field;
  if (column == SLocatorInfo::kNoField) return ranks;
  const auto values = RecordsOf(index, locator.record_count);
  CHndl<CGGDictionaryI> texts;
  const uint32_t type = values->GetFieldType(column);
  if (type == CGGReverseRelationship::kKeyId) {
    index.GetDictionaryByField(values->GetDataFieldIndex(column), &texts);
  }
  bool has_numbers = false;
  ranks.resize(locator.record_count);
  for (uint32_t record = 0; record < ranks.size(); ++record) {
    uint32_t key = 0;
    uint64_t number = 0;
    const char16_t* word = nullptr;
    String text;
    if (texts) {
      values->GetUInt32(record, column, &key);
      // A record without a value has no word either.
      if (texts->GetWord(key, &word)) has_numbers |= ParseRank(word, &ranks[record]);
    } else if (type == CGGReverseRelationship::kKeyId) {
      values->GetUInt32(record, column, &ranks[record]);
      has_numbers = true;
    } else if (type == CGGReverseRelationship::kUInt64) {
      values->GetUInt64(record, column, &number);
      // Capped rather than cut to 32 bits, which would turn 2^32 into 0, the best rank.
      ranks[record] = static_cast<uint32_t>(std::min<uint64_t>(number, kWorstRank));
      has_numbers = true;
    } else {
      values->GetValueText(record, column, &text);
      has_numbers |= ParseRank(text, &ranks[record]);
    }
  }
  // Callers take an empty list as "no ranks": StoreItems then gives all records the worst one, and
  // MarkBestLabels skips the locator.
  if (!has_numbers) ranks.clear();
  return ranks;
}

// The shape number of each record, or an empty list when the locator has no such field. GetFlags
// and StoreItem then leave the shapes out. A single number that cannot be read stops the build, as
// a wrong shape would go unnoticed.
std::vector<uint32_t> ReadShapeNumbers(CGGDataManager& index, const SLocatorInfo& locator) {
  if (locator.shape_field == SLocatorInfo::kNoField) return {};
  const auto values = RecordsOf(index, locator.record_count);
  std::vector<uint32_t> shapes(locator.record_count);
  for (uint32_t record = 0; record < shapes.size(); ++record) {
    if (!values->GetUInt32(record, locator.shape_field, &shapes[record])) {
      throw StatusError{FailWith(E_FAIL, u"The shapes of the locator cannot be read.")};
    }
  }
  return shapes;
}

}  // namespace

// ---- Items -------------------------------------------------------------------------------------

// Ranks of addresses only tell which labels are the best ones, and nothing where all are equal.
void SuggestionSteps::MarkBestLabels() {
  std::vector<bool> is_best(record_count_);
  bool has_any = false;
  for (size_t i = 0; i < locators_.size(); ++i) {
    std::vector<uint32_t> ranks;
    ReadLocatorIndex(locators_[i],
                     [&](CGGDataManager& index) { ranks = ReadRanks(index, locators_[i]); });
    // Finds two neighbours that differ. Ranks 0, 0, 0 or an empty list have none; with 0, 100, 0
    // the first and the third record are marked.
    if (std::ranges::adjacent_find(ranks, std::not_equal_to()) == ranks.end()) continue;
    has_any = true;
    for (uint32_t record = 0; record < ranks.size(); ++record) {
      // Records are counted through all locators: when the second one starts at 1000, its record 5
      // is 1005.
      is_best[first_records_[i] + record] = ranks[record] == 0;
    }
  }
  if (!has_any) return;
  // One flag for each display label. It stays empty when no locator tells its records apart, and
  // the later steps test for that before they index it.
  is_best_.resize(first_units_.size());
  for (uint64_t i = 0; i < labels_.GetCount(); ++i) {
    const SLabelRecord label = labels_.At(i);
    // One best record is enough to make its label a best one.
    if (is_best[label.record]) is_best_[label.display_label] = true;
  }
}

namespace {

// `entry` counts the pairs of search and display label in the order of labels_, which is the order
// in which StoreItem writes them.
struct FeatureLabel {
  uint64_t feature;
  uint32_t display_label;
  uint32_t entry;
  bool operator==(const FeatureLabel&) const = default;
};

// By feature, display label and entry. So the labels of a feature lie together, repeated ones are
// neighbours for std::unique, and equal display labels follow each other.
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
void SuggestionSteps::FindRelatedLabels() {
  // Each label is paired with each other one of its feature, so the work grows with the square.
  // Below this limit a feature gives at most 499 times 499 pairs.
  constexpr size_t kLargeFeature = 500;
  related_.Create(ScratchPath(u"related"));
  CTmpFileArray<FeatureLabel> labels;
  labels.Create(ScratchPath(u"features"));
  SLabelRecord last = labels_.At(0);
  for (uint64_t i = 0, entry = 0; i < labels_.GetCount(); ++i) {
    CheckCancel(i);
    const SLabelRecord label = labels_.At(i);
    // Rises when either label changes: the pairs (0,4), (0,4), (0,7), (1,7) get the entries 0, 0,
    // 1, 2. StoreRelatedLabels counts in the same way, so labels_ must be sorted by now and keep
    // its order until the items are stored.
    entry += label.search_label != last.search_label || label.display_label != last.display_label;
    labels.Append({label.feature, label.display_label, static_cast<uint32_t>(entry)});
    last = label;
  }
  ExternalSort(labels, FeatureLabelLess());

  std::vector<FeatureLabel> feature;
  const auto add_related = [&](const FeatureLabel& own, uint32_t label) {
    // Without shapes, only labels that begin with the same UTF-16 unit are related.
    if (shapes_.empty() && first_units_[label] != first_units_[own.display_label]) return;
    // The mark also keeps a best label in its own list, by which the search recognises it.
    if (label == own.display_label && (is_best_.empty() || !is_best_[label])) return;
    related_.Append({own.entry, label});
  };
  for (uint64_t begin = 0, end; begin < labels.GetCount(); begin = end) {
    feature.clear();
    const uint64_t number = labels.At(begin).feature;
    // Goes on to the end of the feature even when the list is full, so that the next round begins
    // with another feature.
    for (end = begin; end < labels.GetCount() && labels.At(end).feature == number; ++end) {
      if (feature.size() < kLargeFeature) feature.push_back(labels.At(end));
    }
    // A full list means 500 labels or more, repeated ones included. Such a feature gets no related
    // labels at all.
    if (feature.size() == kLargeFeature) continue;
    feature.erase(std::unique(feature.begin(), feature.end()), feature.end());
    for (const FeatureLabel& own : feature) {
      for (size_t i = 0; i < feature.size(); ++i) {
        const uint32_t label = feature[i].display_label;
        // Takes each display label once, though it may be there with several entries.
        if (i == 0 || label != feature[i - 1].display_label) add_related(own, label);
      }
    }
  }
  // By entry, then label: StoreRelatedLabels reads them in one pass.
  ExternalSort(related_, CompareUIntPairLess());
}

// Must agree with the tests in StoreItem, since readers know only from these flags which fields an
// item has. To be called when ranks, types and shapes have been read. kRank covers both the ranks
// of places and the house counts of streets.
uint32_t SuggestionSteps::GetFlags() const {
  uint32_t flags = kRelated;
  if (!is_gazetteer_) flags |= kTag;
  if (has_house_numbers_) flags |= kHouseNumber;
  if (has_postal_codes_) flags |= kPostalCode;
  if (!ranks_.empty() || has_house_numbers_) flags |= kRank;
  if (!types_.empty()) flags |= kType;
  if (!shapes_.empty()) flags |= kShapes;
  return flags;
}

// Ranks and shapes are read first, since FindRelatedLabels and GetFlags depend on them. Then each
// run of records with one search label becomes an item, and its offset goes to a second file.
// labels_ has to be in the order of search label, display label and record.
void SuggestionSteps::StoreItems() {
  constexpr uint32_t kVersion = 0x00010002;
  if (is_gazetteer_) {
    ReadLocatorIndex(locators_[0], [&](CGGDataManager& index) {
      ranks_ = ReadRanks(index, locators_[0]);
      shapes_ = ReadShapeNumbers(index, locators_[0]);
    });
    // Gives a gazetteer ranks in any case, so that each search label gets one for StoreSearchKeys.
    if (ranks_.empty()) ranks_.assign(record_count_, kWorstRank);
  } else {
    MarkBestLabels();
  }
  FindRelatedLabels();

  const auto create = [&](const char16_t* extension) {
    auto stream = MakeEngineObject<CCompFileStream>(CZStream::kWriting);
    stream->Open(JoinPath(folder_, SuggestionFiles::kLabels) + extension,
                 CCompFileStream::kComponentWords);
    return stream;
  };
  const auto file = create(u""), offsets = create(u".offsets");
  file->WriteUInt32(kVersion);
  file->WriteUInt32(GetFlags());
  file->WriteUInt32(static_cast<uint32_t>(search_texts_->GetTexts().GetCount()));
  // Offsets count from the first item, behind the three numbers of the head, so the first offset
  // is 0.
  const uint64_t begin = file->Tell();
  std::vector<SLabelRecord> item;
  for (uint64_t i = 0; i < labels_.GetCount(); item.clear()) {
    CheckCancel(i);
    do {
      item.push_back(labels_.At(i++));
    } while (i < labels_.GetCount() && labels_.At(i).search_label == item[0].search_label);
    offsets->Write(file->Tell() - begin, 64);
    const uint32_t rank = StoreItem(item, *file);
    // Its place in the list is the number of the search label, by which StoreSearchKeys looks it
    // up.
    if (is_gazetteer_) label_ranks_.push_back(rank);
  }
  labels_.Close();
  related_.Close();
  file->Close();
  offsets->Close();
  if (!is_gazetteer_) return;
  const auto ranks = create(u".ranks");
  for (const uint32_t rank : label_ranks_) ranks->WriteUInt32(rank);
  ranks->Close();
}

// Its place among all. Each label leads to the records of one locator.
uint16_t SuggestionSteps::FindLocator(std::span<const SLabelRecord> labels) {
  // The last locator that starts at or before the record: with starts at 0, 100 and 250, records
  // 100 and 120 both belong to locator 1.
  const auto find = [&](const SLabelRecord& label) {
    return std::ranges::upper_bound(first_records_, label.record) - first_records_.begin() - 1;
  };
  const auto found = find(labels[0]);
  for (const SLabelRecord& label : labels) {
    // An item has room for one locator only, so a search label shared by two of them ends the
    // build.
    if (find(label) == found) continue;
    const Sentence text(u"The locators %s and %s both have the label %s.", locators_[found].name,
                        locators_[find(label)].name,
                        search_texts_->GetTexts().Get(label.search_label));
    Log(u"%s", text);
    throw StatusError{FailWith(E_FAIL, text)};
  }
  return static_cast<uint16_t>(found);
}

// Writes one item and returns the best rank among its labels, or kNoRank when there are no ranks.
// The sorting has put the records of one display label side by side, so each entry is a part of
// `labels` and nothing is copied.
uint32_t SuggestionSteps::StoreItem(std::span<const SLabelRecord> labels, CCompFileStream& file) {
  std::vector<std::span<const SLabelRecord>> entries;  // one for each display label
  for (size_t begin = 0, end; begin < labels.size(); begin = end) {
    for (end = begin + 1;
         end < labels.size() && labels[end].display_label == labels[begin].display_label;) {
      ++end;
    }
    entries.push_back(labels.subspan(begin, end - begin));
  }

  if (!is_gazetteer_) file.Write(FindLocator(labels), 16);
  file.WriteUInt32(static_cast<uint32_t>(entries.size()));
  uint32_t best_rank = kNoRank;
  for (const auto& entry : entries) {
    file.WriteUInt32(entry[0].display_label);
    // Once for each entry and in this order, as it moves a cursor on through related_.
    StoreRelatedLabels(file);
    uint32_t best = entry[0].record;
    if (!ranks_.empty()) {
      for (const SLabelRecord& label : entry) {
        // Of equal ranks the first record stays, which is the one with the lowest number.
        if (ranks_[label.record] < ranks_[best]) best = label.record;
      }
      file.WriteUInt32(ranks_[best]);
      best_rank = std::min(best_rank, ranks_[best]);
    } else if (has_house_numbers_) {
      // Each record of the entry counts as a house.
      file.WriteUInt32(RankStreet(entry.size()));
    }
    if (!types_.empty()) file.WriteUInt32(types_[entry[0].record]);
    if (has_house_numbers_) file.Write(entry.back().house_number, 16);
    if (has_postal_codes_) {
      // The low byte is the place, the high byte the length: 0x050C is place 12, length 5. 0xFFFF,
      // a label without a postal code, becomes 0xFFFF in both fields.
      const auto widen = [](uint16_t byte) { return byte == 0xFF ? uint16_t{0xFFFF} : byte; };
      file.Write(widen(entry.back().postal_code & 0xFF), 16);
      file.Write(widen(entry.back().postal_code >> 8), 16);
    }
    if (!shapes_.empty()) StoreShapes(entry, best, file);
  }
  return best_rank;
}

// Those of the next entry.
void SuggestionSteps::StoreRelatedLabels(CCompFileStream& file) {
  std::vector<uint32_t> labels;
  for (; next_related_ < related_.GetCount(); ++next_related_) {
    const auto [entry, label] = related_.At(next_related_);
    // Belongs to a later entry and waits for its call.
    if (entry != entry_) break;
    if (labels.empty() || labels.back() != label) labels.push_back(label);
  }
  // Moves on even when the entry has no related labels; otherwise all later ones would get the
  // wrong lists.
  ++entry_;
  file.WriteUInt32(static_cast<uint32_t>(labels.size()));
  for (const uint32_t label : labels) {
    file.WriteUInt32(!is_best_.empty() && is_best_[label] ? label | kBestMark : label);
  }
}

// The best record comes first. When all shapes are the same it stands alone; otherwise all the
// other records follow, even those with its shape. Shapes 7, 7, 7 give one pair, 7, 7, 9 give
// three.
void SuggestionSteps::StoreShapes(std::span<const SLabelRecord> labels, uint32_t best,
                                  CCompFileStream& file) {
  std::vector<uint32_t> records = {best};
  const bool has_several = std::any_of(
      labels.begin(), labels.end(),
      [&](const SLabelRecord& label) { return shapes_[label.record] != shapes_[best]; });
  for (const SLabelRecord& label : labels) {
    if (has_several && label.record != best) records.push_back(label.record);
  }
  file.WriteUInt32(static_cast<uint32_t>(records.size()));
  for (const uint32_t record : records) {
    file.WriteUInt32(record);
    file.WriteUInt32(shapes_[record]);
  }
}

}  // namespace Vrel
