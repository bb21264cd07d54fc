/*
 * Judges whether a typed house number can be on a street, from the number fields of the records
 * behind its display label. Load finds out which stored fields hold the numbers and drops values_
 * when they cannot be used, after which Find objects to nothing but a leading zero. Otherwise Find
 * fills records_, has Read turn the fields into lists of integers in the same order, and measures
 * how far the house is from the range of each record.
 */
#include "suggest/house_numbers.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "index/search/component_files.h"
#include "interfaces/engine/definition/configuration.h"
#include "interfaces/engine/definition/virtual_row.h"
#include "interfaces/index/search/record_batch.h"
#include "platform/com/com_object.h"
#include "storage/index-files/value_blocks.h"

namespace Vrel {

namespace {

constexpr int32_t kUnread = INT32_MIN;

// The fields with which the style compares the number of a request: the first and the last one of a
// record, which may be the same.
std::optional<std::pair<uint32_t, uint32_t>> FindNumberFields(IConfiguration* definition) {
  ComPtr<IVirtualRow> row;
  uint32_t count = 0;
  Check(definition->CreateVirtualRow(row.Out()));
  Check(row->GetFieldCount(&count));
  for (uint32_t i = 0; i < count; ++i) {
    ComPtr<IVirtualField> field;
    FieldScoring scoring;
    Check(row->GetField(i, field.Out()));
    Check(field->GetScoring(&scoring));
    if (scoring.numbers) return std::pair(scoring.from, scoring.to);
  }
  return std::nullopt;
}

}  // namespace

void HouseNumbers::Load(CGGDataManager& index, IConfiguration* definition) {
  *this = {};
  if (!index.GetFlatRelationshipByName(SuggestionFiles::kLabelsToRecords, &records_of_labels_) ||
      !index.GetReverseRelationship(0, &values_)) {
    return;
  }
  const auto fields = FindNumberFields(definition);
  is_one_ = fields && fields->first == fields->second;
  if (!fields || !Open(index, fields->first, &first_) ||
      (!is_one_ && !Open(index, fields->second, &last_))) {
    values_.Reset();
  }
}

bool HouseNumbers::Open(CGGDataManager& index, uint32_t data_field, Field* field) const {
  field->position = values_->FindField(data_field);
  const uint32_t type = values_->GetFieldType(field->position);
  if (type == CGGReverseRelationship::kKeyId &&
      index.GetDictionaryByField(data_field, &field->words)) {
    field->of_keys.assign(field->words->GetWordCount(), kUnread);
  }
  return type == CGGReverseRelationship::kKeyId || type == CGGReverseRelationship::kText;
}

void HouseNumbers::Read(Field* field) const {
  std::vector<int32_t>& numbers = field->of_street;
  numbers.resize(records_.size());
  values_->GetNumbers(records_, field->position, numbers.data());
  if (!field->words) return;
  String word;
  for (int32_t& number : numbers) {
    // A negative marker becomes a huge unsigned value, -1 for instance 4294967295, and so fails
    // the bounds check below like an unknown key. Both count as empty.
    const auto key = static_cast<uint32_t>(number);
    number = IRecordBatch::kEmpty;
    if (key >= field->of_keys.size()) continue;
    int32_t& known = field->of_keys[key];
    // A word is parsed when first needed, and its number is kept for later streets.
    if (known == kUnread && field->words->CopyWord(key, &word)) known = ToPlainNumber(word);
    number = known;
  }
}

HouseNumbers::Answer HouseNumbers::Find(uint32_t display_label, std::u16string_view number) {
  // Of the houses that data lack, 97 in 100 have a known one no farther away on their street.
  constexpr int32_t kNearEnough = 150;
  if (number.starts_with(u'0')) return kImpossible;  // only postal codes begin so
  const size_t digits = std::min(number.find_first_not_of(u"0123456789"), number.size());
  const int32_t house = ToPlainNumber(number.substr(0, digits));
  // 12A is judged as 12, while 12-14 is not judged at all.
  if (!values_ || house < 0 || number.substr(digits).starts_with(u'-')) return kKnown;

  records_of_labels_->GetIds(display_label, &records_);
  Read(&first_);
  // A match among the first numbers spares reading the second field.
  if (std::ranges::find(first_.of_street, house) != first_.of_street.end()) return kKnown;
  if (!is_one_) Read(&last_);
  const std::vector<int32_t>&from = first_.of_street, &to = (is_one_ ? first_ : last_).of_street;
  int32_t nearest = INT32_MAX;
  bool has_others = false;  // that are more than digits
  for (size_t i = 0; i < from.size(); ++i) {
    // The ends may be stored in descending order. The braces make minmax return copies, so low can
    // be changed below without touching the lists.
    auto [low, high] = std::minmax({from[i], to[i]});
    if (low <= 0) {
      has_others = has_others || low == IRecordBatch::kNoNumber || high == IRecordBatch::kNoNumber;
      if (high <= 0) continue;
      low = high;  // one end is missing
    }
    // For 101 to 199, house 205 is max(-104, 6, 0) = 6 away and house 150 is 0 away.
    const int32_t distance = std::max({low - house, house - high, 0});
    const bool has_one_side = low % 2 == high % 2;
    // Ends of equal parity stand for one side of the street: 150 in 101 to 199 is not known, but
    // its distance of 0 still makes it possible.
    if (distance == 0 && (!has_one_side || house % 2 == low % 2)) return kKnown;
    nearest = std::min(nearest, distance);
  }
  // Without a usable number nearest stays INT32_MAX, so only a record with more than digits keeps
  // the street possible.
  return nearest <= kNearEnough || has_others ? kPossible : kImpossible;
}

}  // namespace Vrel
