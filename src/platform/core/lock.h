// A lock inside one process. Usable before any other static object is built.
//
//   HmAutoLock guard(lock_);      // leaves at the end of its scope, exceptions included
#ifndef PLATFORM_CORE_LOCK_H_
#define PLATFORM_CORE_LOCK_H_

#include <mutex>

namespace Vrel {

class HmCriticalSection {
 public:
  constexpr HmCriticalSection() = default;
  void Enter() { mutex_.lock(); }  // the holding thread may enter again
  void Leave() { mutex_.unlock(); }
  bool TryEnter() { return mutex_.try_lock(); }

 private:
  std::recursive_mutex mutex_;
};

class [[nodiscard]] HmAutoLock {
 public:
  explicit HmAutoLock(HmCriticalSection& lock) : lock_(lock) { lock_.Enter(); }
  ~HmAutoLock() { lock_.Leave(); }
  HmAutoLock(const HmAutoLock&) = delete;
  HmAutoLock& operator=(const HmAutoLock&) = delete;

 private:
  HmCriticalSection& lock_;
};

}  // namespace Vrel

#endif  // PLATFORM_CORE_LOCK_H_
