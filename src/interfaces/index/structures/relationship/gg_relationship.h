// From the keys of a field, or of several fields together, to the records that carry them.
//
//   const CHndl<CGGSearchResultI> ids = relationship->GetIds(key);
//   for (uint32_t id; ids->Next(&id);) …
#ifndef INTERFACES_INDEX_STRUCTURES_RELATIONSHIP_GG_RELATIONSHIP_H_
#define INTERFACES_INDEX_STRUCTURES_RELATIONSHIP_GG_RELATIONSHIP_H_

#include <cstdint>

#include "interfaces/index/structures/gg_memory_manager.h"
#include "interfaces/index/structures/gg_search_result.h"
#include "interfaces/module/core/counting.h"

namespace Vrel {

struct CGGRelationshipI : CGGMemoryConsumerI {
  // These two throw CException beyond the keys, and when the list cannot be read.
  virtual CHndl<CGGSearchResultI> GetIds(uint32_t key) = 0;
  virtual uint32_t GetIdCount(uint32_t key) = 0;  // stored entries: a run of ids counts as these
  virtual uint32_t GetKeyCount() = 0;
  // The data fields whose values form the key. GetField gives 0xFFFFFFFF beyond the count.
  virtual uint32_t GetFieldCount() = 0;
  virtual uint32_t GetField(uint32_t position) = 0;
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CGGRelationshipI() = default;
};

}  // namespace Vrel

#endif  // INTERFACES_INDEX_STRUCTURES_RELATIONSHIP_GG_RELATIONSHIP_H_
