// A lock inside one process. Usable before any other static object is built.
//
//   HmAutoLock guard(lock_);      // leaves at the end of its scope, exceptions included
#ifndef PLATFORM_CORE_LOCK_H_
#define PLATFORM_CORE_LOCK_H_

#include <mutex>

namespace Vrel {

struct HmCriticalSection : std::recursive_mutex {
  void Enter() { lock(); }  // the holding thread may enter again
  void Leave() { unlock(); }
  bool TryEnter() { return try_lock(); }
};
using HmAutoLock = std::lock_guard<HmCriticalSection>;

}  // namespace Vrel

#endif  // PLATFORM_CORE_LOCK_H_
