// The byte budget that the loaded components of an index share.
//
// Every component is a consumer: it tells what it uses and could use, and lives with the limit that
// the manager gives it. Its caches report how they are used, after leaving their own lock, so that
// memory can go where it saves most loading.
//
// A component without a cache answers false, one fixed size for all three figures, and ignores
// limit and manager. The figures are asked while other threads search: they take no lock that is
// held during a search, and may be a little out of date.
#ifndef INTERFACES_INDEX_STRUCTURES_GG_MEMORY_MANAGER_H_
#define INTERFACES_INDEX_STRUCTURES_GG_MEMORY_MANAGER_H_

#include <cstdint>

#include "interfaces/module/core/counting.h"

namespace Vrel {

struct CGGMemoryManagerI {
  // `consumer` is the index under which the component is registered; one that is gone is ignored.
  virtual void NoteMiss(uint32_t consumer) = 0;  // data had to be loaded
  // Called before a miss whose data took the place of other data: with a higher limit the component
  // would load less.
  virtual void NoteShortage(uint32_t /*consumer*/) {}
  // Reports `count` hits at once, since a single hit must cost next to nothing.
  virtual void NoteHit(uint32_t consumer, uint32_t count) = 0;
  // A cache that is just about to report holds a reference, for the index may be closed meanwhile.
  virtual CMyUnknownI* GetUnknown() = 0;

 protected:
  ~CGGMemoryManagerI() = default;
};

struct CGGMemoryConsumerI {
  virtual bool IsTrimmable() = 0;          // has a cache; constant for the object's life
  virtual uint64_t GetMemoryWanted() = 0;  // bytes with everything cached, fixed part included
  virtual uint64_t GetMemoryUsed() = 0;    // bytes: fixed part plus cache
  virtual uint64_t GetMemoryLimit() = 0;   // bytes: fixed part plus the cache's limit in force
  // The cache gets what exceeds the fixed part, else as little as it can work with.
  virtual void SetMemoryLimit(uint64_t bytes) = 0;
  // Index 0 with null detaches.
  virtual void AttachMemoryManager(uint32_t consumer, CGGMemoryManagerI* manager) = 0;
  virtual void SetName(const char16_t* name) = 0;  // bare file name of the component
  virtual const char16_t* GetName() = 0;           // "" when none

 protected:
  ~CGGMemoryConsumerI() = default;
};

}  // namespace Vrel

#endif  // INTERFACES_INDEX_STRUCTURES_GG_MEMORY_MANAGER_H_
