// The display labels of a suggestions index. A label is a list of items; each points to a text and
// carries what the suggestion search ranks and filters by.
// Any number of threads may read.
#ifndef INTERFACES_INDEX_STRUCTURES_LABELS_GG_ADDRESS_LABELS_COLLECTION_H_
#define INTERFACES_INDEX_STRUCTURES_LABELS_GG_ADDRESS_LABELS_COLLECTION_H_

#include <cstdint>
#include <utility>
#include <vector>

#include "interfaces/index/structures/gg_memory_manager.h"
#include "interfaces/module/core/counting.h"
#include "platform/core/text.h"

namespace Vrel {

// What an index does not store keeps its default.
struct SLabelItem {
  uint32_t rank = 0xFFFFFFFF;  // smaller is better
  uint16_t label_code = 0;
  std::vector<std::pair<uint32_t, uint32_t>> pairs;
  std::vector<uint32_t> ids;  // further labels; with the top bit set a text
  uint16_t type_code = 0xFFFF;
  uint32_t text_index = 0;
  uint16_t house_number_value = 0xFFFF;  // where a house number is put into the text
  uint16_t postal_code_value = 0xFFFF;   // where the postal code begins in it
  uint16_t extra_code = 0xFFFF;          // how long that is
};

// Members throw what they cannot read; false means that there is no such label, key or text.
struct CGGAddressLabelsCollectionI : CGGMemoryConsumerI {
  // By rank, then by text.
  virtual bool GetItems(uint32_t label, std::vector<SLabelItem>* items) = 0;
  // The label's best rank, 0xFFFFFFFF when it has none; its type codes are merged into `types`,
  // which comes out ascending and without repeats.
  virtual bool GetLabelSummary(uint32_t label, uint32_t* best_rank,
                               std::vector<uint16_t>* types) = 0;
  virtual bool GetPairs(uint32_t key, std::vector<uint64_t>* pairs) = 0;
  virtual uint32_t GetTextCount() = 0;
  virtual bool GetLabelText(uint32_t text, String* out) = 0;
  virtual bool SupportsHouseNumbers() = 0;
  virtual bool SupportsPostalCodes() = 0;
  virtual bool SupportsGeohashKeys() = 0;
  virtual uint32_t GetLabelCount() = 0;
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CGGAddressLabelsCollectionI() = default;
};

}  // namespace Vrel

#endif  // INTERFACES_INDEX_STRUCTURES_LABELS_GG_ADDRESS_LABELS_COLLECTION_H_
