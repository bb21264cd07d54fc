#include "module/core/short_lock.h"

#include <thread>

#if defined(__x86_64__)
#include <immintrin.h>
#endif

namespace Vrel {

void ShortLock::Wait() {
  for (;;) {
    // The holder is done within some hundred cycles, unless the system has taken its processor.
    for (int i = 0; i < 100; ++i) {
      if (!taken_.load(std::memory_order_relaxed) &&
          !taken_.exchange(true, std::memory_order_acquire)) {
        return;
      }
#if defined(__x86_64__)
      _mm_pause();
#endif
    }
    std::this_thread::yield();
  }
}

}  // namespace Vrel
