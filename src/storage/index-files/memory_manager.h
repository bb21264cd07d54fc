// Divides one budget of bytes among the components of an index that cache decoded data.
//
//   MemoryManager memory;
//   memory.RegisterConsumer(tree);                 // each component, once it is loaded
//   memory.SetBudget(700 << 20);
//   …
//   memory.ReleaseAll();                           // with the index; destruction does so, too
//
// Half of the budget is shared out at once, to each component as much as it could use in
// proportion. After every 10,000 hits of their caches the shares change: what is free goes to full
// caches that miss; when nothing is, memory moves to those where it saves most misses.
//
// Any thread may call it, but not while it holds a lock that a consumer takes when it is asked for
// its memory.
#ifndef STORAGE_INDEX_FILES_MEMORY_MANAGER_H_
#define STORAGE_INDEX_FILES_MEMORY_MANAGER_H_

#include <cstdint>

#include "interfaces/index/structures/gg_memory_manager.h"

namespace Vrel {

class MemoryManager {
 public:
  struct Usage {  // sums over all consumers, in bytes
    uint64_t limit = 0;
    uint64_t used = 0;
    uint64_t wanted = 0;
  };

  MemoryManager();
  ~MemoryManager();
  MemoryManager(const MemoryManager&) = delete;
  MemoryManager& operator=(const MemoryManager&) = delete;

  // Gets no limit before the next change of the budget.
  void RegisterConsumer(CHndl<CGGMemoryConsumerI> consumer);
  void SetBudget(uint64_t bytes);  // the budget in force is not divided again
  void ReleaseAll();
  Usage GetUsage() const;

 private:
  class Shares;

  // A separate object, since a cache that is about to report keeps it alive for a moment.
  CHndl<Shares> shares_;
};

}  // namespace Vrel

#endif  // STORAGE_INDEX_FILES_MEMORY_MANAGER_H_
