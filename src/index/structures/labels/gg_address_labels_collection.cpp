/*
 * Walks over all labels once while loading to note the byte offset of each, and decodes a label
 * anew from its pages whenever one is asked for. The walk and ReadItem follow the same layout, so
 * a change to one needs the same change in the other, or the offsets after it are wrong. Both
 * branch on the form and the field bits, which Load therefore sets first. Lookups by key go
 * through a table of their own.
 */
#include "index/structures/labels/gg_address_labels_collection.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <tuple>

namespace Vrel {

namespace {

// Passes over what stands in a component, some kilobytes at a time: whoever opens an index needs the
// places of all labels. Measured: ten times as fast as reading them.
class Walk {
 public:
  explicit Walk(ComponentReader in) : in_(std::move(in)), begin_(in_.Tell()) {}

  uint64_t Tell() const { return begin_ + next_; }
  uint32_t ReadUInt32() {
    if (bytes_.size() - next_ < sizeof(uint32_t)) Load(sizeof(uint32_t));
    uint32_t value;
    std::memcpy(&value, &bytes_[next_], sizeof(value));
    next_ += sizeof(value);
    return value;
  }
  void Skip(uint64_t bytes) {
    // A skip past the buffer loads nothing: begin_ moves to the target, and the empty buffer makes
    // the next read load from there. Room is checked from the old place, before begin_ changes.
    if (bytes_.size() - next_ < bytes) {
      in_.Seek(Tell());
      in_.CheckRoom(bytes, 1);
      begin_ += next_ + bytes;
      next_ = 0;
      bytes_.clear();
    } else {
      next_ += bytes;
    }
  }

 private:
  // Tell depends on both members set here, so the place is taken first. For place 10, next_
  // becomes 2 and begin_ 8, and 4 wanted bytes need room for 6.
  void Load(uint64_t least) {
    const uint64_t place = Tell();
    next_ = place % 4;  // whole words of a bit stream are copied at once
    begin_ = place - next_;
    in_.Seek(begin_);
    in_.CheckRoom(next_ + least, 1);
    in_.ReadList(std::min<uint64_t>(in_.GetSize() - begin_, 1 << 16), &bytes_);
  }

  ComponentReader in_;
  uint64_t begin_;  // of the bytes in memory
  size_t next_ = 0;
  std::vector<uint8_t> bytes_;
};

}  // namespace

void CGGAddressLabelsCollection::Load(const CHndl<IStreamAdapter>& labels,
                                      const CHndl<IStreamAdapter>& texts,
                                      const CHndl<IStreamAdapter>& pairs) {
  constexpr uint32_t kWithoutFields = 0x00010000, kSecondForm = 0x00010002;
  constexpr uint32_t kUsualFields =
      kRank | kPairs | kTag | kLabelCode | kHouseNumber | kPostalCode | kExtra;
  constexpr uint64_t kItemSize = 72, kPairSize = 8, kFixedSize = 24;  // as reported, in bytes
  if (pairs) {
    ComponentReader in(pairs);
    in.Read<uint32_t>();
    const uint32_t count = in.Read<uint32_t>();
    pair_entries_.Attach(pairs, count, in.Tell());
    pairs_ = MakeEngineObject<ComponentPages>(pairs);
  }
  ComponentReader in(labels);
  const uint32_t version = in.Read<uint32_t>();
  if (version < kWithoutFields) throw CArchiveException();
  has_second_form_ = version == kSecondForm;
  fields_ = version == kWithoutFields ? kUsualFields : in.Read<uint32_t>();
  const uint32_t count = in.Read<uint32_t>();
  // Each label takes at least the 4 bytes of its item count, which bounds the count before memory
  // is taken for the places.
  in.CheckRoom(count, sizeof(uint32_t));
  std::vector<uint32_t> places(count);
  uint64_t largest = 0;
  // With the usual fields of the first form, the numbers below come to 4 + 6 + 2 + 4 = 16 bytes.
  // An item with two pairs then takes 4 + 16 + 4 + 8 = 32 stored bytes, but adds 72 + 2 * 8 = 88
  // to the size.
  Walk walk(in);
  // As ReadLabel and ReadItem read them. Bytes between the lists of an item:
  const uint32_t numbers = 4 * (Has(kRank) + Has(kType)) +
                           2 * (Has(kHouseNumber) + Has(kPostalCode) + Has(kExtra)) +
                           (has_second_form_ ? 0 : 2 * Has(kLabelCode) + 4 * Has(kTag));
  for (uint32_t& place : places) {
    // Places are kept in 32 bits, so a label that begins beyond them is refused rather than
    // wrapped to a wrong offset.
    if (walk.Tell() > std::numeric_limits<uint32_t>::max()) throw CArchiveException();
    place = static_cast<uint32_t>(walk.Tell());
    if (has_second_form_ && Has(kLabelCode)) walk.Skip(sizeof(uint16_t));
    const uint32_t items = walk.ReadUInt32();
    uint64_t size = items * kItemSize;
    for (uint32_t i = 0; i < items; ++i) {
      walk.Skip(sizeof(uint32_t));
      if (has_second_form_ && Has(kIds)) walk.Skip(uint64_t{4} * walk.ReadUInt32());
      walk.Skip(numbers);
      const uint64_t pairs = Has(kPairs) ? walk.ReadUInt32() : 0;
      walk.Skip((has_second_form_ ? 8 : 4) * pairs);
      size += pairs * kPairSize;
    }
    largest = std::max(largest, size);
  }
  places_ = StreamArray<uint32_t>(std::move(places));
  labels_ = MakeEngineObject<ComponentPages>(labels);
  fixed_memory_ = largest + places_.GetCount() * sizeof(uint32_t) + kFixedSize +
                  pair_entries_.GetCount() * sizeof(uint64_t);
  texts_.Load(texts);
}

// The label must be below GetLabelCount, which both callers check.
void CGGAddressLabelsCollection::ReadLabel(uint32_t label, std::vector<SLabelItem>* items) const {
  ComponentReader in(labels_->OpenAt(places_[label]));
  const uint16_t code = has_second_form_ && Has(kLabelCode) ? in.Read<uint16_t>() : uint16_t{0};
  const uint32_t count = in.Read<uint32_t>();
  in.CheckRoom(count, sizeof(uint32_t));
  for (uint32_t i = 0; i < count; ++i) {  // a damaged count takes no memory before it fails
    // Items from an earlier call are reused together with their lists, so ReadItem has to set or
    // clear each field. The resize at the end drops those beyond the new count.
    if (i == items->size()) items->emplace_back();
    SLabelItem& item = (*items)[i];
    item.label_code = code;
    ReadItem(in, &item);
  }
  items->resize(count);
}

void CGGAddressLabelsCollection::ReadItem(ComponentReader& in, SLabelItem* item) const {
  // The type of the absent value decides how many bytes are read: 4 for kNone, 2 for kNoCode.
  const auto read = [&]<class T>(Field field, T absent) {
    return Has(field) ? in.Read<T>() : absent;
  };
  constexpr uint32_t kNone = 0xFFFFFFFF;
  constexpr uint16_t kNoCode = 0xFFFF;

  item->text_index = in.Read<uint32_t>();
  item->ids.clear();
  if (has_second_form_ && Has(kIds)) in.ReadList(in.Read<uint32_t>(), &item->ids);
  item->rank = read(kRank, kNone);
  item->type_code = static_cast<uint16_t>(read(kType, kNone));
  item->house_number_value = read(kHouseNumber, kNoCode);
  item->postal_code_value = read(kPostalCode, kNoCode);
  item->extra_code = read(kExtra, kNoCode);
  uint32_t tag = kNone;
  if (!has_second_form_) {
    item->label_code = read(kLabelCode, uint16_t{0});
    tag = read(kTag, kNone);
  }

  item->pairs.clear();
  if (!Has(kPairs)) return;
  const uint32_t count = in.Read<uint32_t>();
  in.CheckRoom(count, sizeof(uint32_t));
  for (uint32_t i = 0; i < count; ++i) {
    // The first form has one tag for the whole item: tag 7 with the seconds 3 and 9 gives (7, 3)
    // and (7, 9).
    const uint32_t first = has_second_form_ ? in.Read<uint32_t>() : tag;
    item->pairs.emplace_back(first, in.Read<uint32_t>());
  }
}

bool CGGAddressLabelsCollection::GetItems(uint32_t label, std::vector<SLabelItem>* items) {
  if (label >= GetLabelCount()) return false;
  ReadLabel(label, items);
  std::sort(items->begin(), items->end(), [](const SLabelItem& a, const SLabelItem& b) {
    return std::tie(a.rank, a.text_index) < std::tie(b.rank, b.text_index);
  });
  return true;
}

// The rank is set even when there is no such label. Types are appended, so what the caller left in
// the list is sorted and merged with them.
bool CGGAddressLabelsCollection::GetLabelSummary(uint32_t label, uint32_t* best_rank,
                                                 std::vector<uint16_t>* types) {
  *best_rank = 0xFFFFFFFF;
  if (label >= GetLabelCount()) return false;
  std::vector<SLabelItem> items;
  ReadLabel(label, &items);
  for (const SLabelItem& item : items) {
    *best_rank = std::min(*best_rank, item.rank);
    types->push_back(item.type_code);
  }
  std::sort(types->begin(), types->end());
  types->erase(std::unique(types->begin(), types->end()), types->end());
  return true;
}

bool CGGAddressLabelsCollection::GetPairs(uint32_t key, std::vector<uint64_t>* pairs) {
  constexpr uint64_t kOnlyPair = 0x80000000;
  pairs->clear();
  if (key >= pair_entries_.GetCount()) return false;
  const uint64_t entry = pair_entries_[key];
  // Bit 31 marks a pair held in the entry itself: 0x0000000780000005 gives 0x0000000700000005.
  // Otherwise the lower half is a byte offset and the upper half a count: 0x0000000300000040 means
  // three pairs from byte 64.
  if (entry & kOnlyPair) {
    pairs->push_back(entry & ~kOnlyPair);
  } else {
    ComponentReader in(pairs_->OpenAt(static_cast<uint32_t>(entry)));
    in.ReadList(entry >> 32, pairs);
  }
  return true;
}

}  // namespace Vrel
