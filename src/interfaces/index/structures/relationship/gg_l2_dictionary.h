// Numbers for compound keys: the combinations of several fields' key ids that occur in the records.
//
//   uint32_t key[] = {street, 0xFFFFFFFF};      // any city
//   std::vector<uint32_t> ids;
//   if (dictionary->Find(key, 2, &ids)) …
#ifndef INTERFACES_INDEX_STRUCTURES_RELATIONSHIP_GG_L2_DICTIONARY_H_
#define INTERFACES_INDEX_STRUCTURES_RELATIONSHIP_GG_L2_DICTIONARY_H_

#include <cstdint>
#include <vector>

#include "interfaces/index/structures/gg_memory_manager.h"
#include "interfaces/module/core/counting.h"

namespace Vrel {

// Members throw what they cannot read; false means that there is no such key, or no more.
struct CGGL2DictionaryI : CGGMemoryConsumerI {
  // A component of 0xFFFFFFFF matches any value. The ids are APPENDED: empty the list first.
  virtual bool Find(const uint32_t* key, uint32_t components, std::vector<uint32_t>* ids) = 0;
  virtual bool Lookup(const uint32_t* key, uint32_t components, uint32_t* id) = 0;  // no "any"
  // The data fields of the components, in order.
  virtual uint32_t GetFieldCount() = 0;
  virtual uint32_t GetField(uint32_t position) = 0;
  // One caller at a time; `key` stays until the next call.
  virtual uint32_t ResetEnumeration() = 0;
  virtual bool NextKey(uint32_t* id, const uint32_t** key) = 0;
  virtual uint32_t GetHeaderWord() = 0;  // number of keys, as the file tells it
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CGGL2DictionaryI() = default;
};

}  // namespace Vrel

#endif  // INTERFACES_INDEX_STRUCTURES_RELATIONSHIP_GG_L2_DICTIONARY_H_
