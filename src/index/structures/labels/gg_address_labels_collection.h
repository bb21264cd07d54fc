// The display labels of a suggestions index. Only where they begin is in memory; items and texts
// are read when they are asked for.
//
//   std::vector<SLabelItem> items;
//   if (!labels->GetItems(label, &items)) …              // no such label
//
// Components, mapped or not. Texts (.csa): label_text_store.h. Pairs (.pairel), optional:
//
//   uint32 version; uint32 number of keys
//   uint32 a, b for each key      a + 2^31: (a, b) is its only pair; else where its b pairs begin,
//                                 in bytes
//   uint32 first and second of each pair
//
// Items (.lfo):
//
//   uint32 version                0x00010002 has the second form below
//   uint32 which fields items have (enum Field), from version 0x00010001 on
//   uint32 number of labels
//   labels                        one after the other
//
// A label in the first form:                  in the second form:
//
//   uint32 number of items                      uint16 label code
//   for each item                               uint32 number of items
//     uint32 text                               for each item
//     uint32 rank                                 uint32 text
//     uint32 type code                            uint32 number of ids, uint32 ids
//     uint16 house number, postal code, extra     uint32 rank
//     uint16 label code                           uint32 type code
//     uint32 tag: first number of all pairs       uint16 house number, postal code, extra
//     uint32 number of pairs, uint32 second       uint32 number of pairs, uint32 first and second
#ifndef INDEX_STRUCTURES_LABELS_GG_ADDRESS_LABELS_COLLECTION_H_
#define INDEX_STRUCTURES_LABELS_GG_ADDRESS_LABELS_COLLECTION_H_

#include <cstdint>
#include <vector>

#include "index/structures/component.h"
#include "index/structures/labels/label_text_store.h"
#include "interfaces/index/structures/labels/gg_address_labels_collection.h"
#include "storage/index-files/component_pages.h"
#include "storage/streams/stream_array.h"

namespace Vrel {

class CGGAddressLabelsCollection final : public Component<CGGAddressLabelsCollectionI> {
 public:
  // From the start of the components; `pairs` may be empty.
  void Load(const CHndl<IStreamAdapter>& labels, const CHndl<IStreamAdapter>& texts,
            const CHndl<IStreamAdapter>& pairs);

  bool GetItems(uint32_t label, std::vector<SLabelItem>* items) override;
  bool GetLabelSummary(uint32_t label, uint32_t* best_rank, std::vector<uint16_t>* types) override;
  bool GetPairs(uint32_t key, std::vector<uint64_t>* pairs) override;
  uint32_t GetTextCount() override { return texts_.GetCount(); }
  bool GetLabelText(uint32_t text, String* out) override { return texts_.GetText(text, out); }
  bool SupportsHouseNumbers() override { return Has(kHouseNumber); }
  bool SupportsPostalCodes() override { return Has(kPostalCode); }
  bool SupportsGeohashKeys() override { return Has(kGeohashKeys); }
  uint32_t GetLabelCount() override { return static_cast<uint32_t>(places_.GetCount()); }

 private:
  enum Field : uint32_t {
    kRank = 1 << 0,
    kType = 1 << 1,
    kPairs = 1 << 2,
    kTag = 1 << 3,
    kLabelCode = 1 << 4,
    kHouseNumber = 1 << 5,
    kPostalCode = 1 << 6,
    kExtra = 1 << 7,
    kIds = 1 << 8,
    kGeohashKeys = 1 << 9,  // stores nothing: tells what the keys of the index can hold
  };
  bool Has(Field field) const { return (fields_ & field) != 0; }

  // Both as stored.
  void ReadLabel(uint32_t label, std::vector<SLabelItem>* items) const;
  void ReadItem(ComponentReader& in, SLabelItem* item) const;

  CHndl<ComponentPages> labels_;
  bool has_second_form_ = false;
  uint32_t fields_ = 0;           // a sum of Fields
  StreamArray<uint32_t> places_;  // byte offset of each label
  LabelTextStore texts_;
  CHndl<ComponentPages> pairs_;
  StreamArray<uint64_t> pair_entries_;  // a + b * 2^32
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_LABELS_GG_ADDRESS_LABELS_COLLECTION_H_
