// Knows every row record of one batch that is still alive, by a running number that travels with
// the row through the participants' tables.
//
//   uint64_t key;
//   if (HRESULT hr = registry.Register(record, &key); Failed(hr)) return hr;
//   …
//   CMemoryRegistryItemI* record = registry.Find(key);          // null: finished already
//
// A record that is finished takes itself out. The batch clears the registry when all its threads
// have ended: rows that were given up on the way are destroyed then. Any thread may call.
#ifndef COMPOSITE_BATCH_MEMORY_REGISTRY_H_
#define COMPOSITE_BATCH_MEMORY_REGISTRY_H_

#include <cstdint>
#include <map>
#include <vector>

#include "interfaces/broker/batch/data_flow_controller.h"
#include "platform/com/com.h"
#include "platform/core/lock.h"

namespace Vrel {

namespace Geocoding {

class CMemoryRegistry {
 public:
  CMemoryRegistry() = default;
  ~CMemoryRegistry() { Clear(); }
  CMemoryRegistry(const CMemoryRegistry&) = delete;
  CMemoryRegistry& operator=(const CMemoryRegistry&) = delete;

  HRESULT Register(CMemoryRegistryItemI* item, uint64_t* key);  // or E_OUTOFMEMORY
  CMemoryRegistryItemI* Find(uint64_t key) const;
  void Unregister(uint64_t key);                     // an unknown key is none of a living item
  std::vector<CMemoryRegistryItemI*> Items() const;  // the oldest first
  void Clear();                                      // destroys what is left, the oldest first

 private:
  mutable HmCriticalSection lock_;
  std::map<uint64_t, CMemoryRegistryItemI*> items_;
  uint64_t last_key_ = 0;
};

}  // namespace Geocoding

}  // namespace Vrel

#endif  // COMPOSITE_BATCH_MEMORY_REGISTRY_H_
