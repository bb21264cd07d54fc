// A lock for a few dozen instructions: a look-up, a change of links, a copy of some values.
//
//   std::lock_guard guard(lock_);
//
// Free, it costs one atomic operation, half of what a mutex takes. Whoever finds it taken spins, so
// nobody reads a file, calls foreign code or waits for another lock while holding it.
#ifndef MODULE_CORE_SHORT_LOCK_H_
#define MODULE_CORE_SHORT_LOCK_H_

#include <atomic>
#include <cstdint>

namespace Vrel {

class ShortLock {
 public:
  void lock() {
    if (taken_.exchange(true, std::memory_order_acquire)) [[unlikely]]
      Wait();
  }
  void unlock() { taken_.store(false, std::memory_order_release); }

 private:
  void Wait();

  std::atomic<bool> taken_{false};
};

// The number of the calling thread, counted from 1 in the order of first calls. It spreads threads
// over several copies of the same data, so that they do not slow each other down.
inline uint32_t GetThreadNumber() {
  static std::atomic<uint32_t> last{0};
  static constinit thread_local uint32_t number = 0;
  if (number == 0) [[unlikely]]
    number = last.fetch_add(1, std::memory_order_relaxed) + 1;
  return number;
}

}  // namespace Vrel

#endif  // MODULE_CORE_SHORT_LOCK_H_
