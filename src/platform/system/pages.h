// Large buffers straight from the system, and back to it at once.
//
//   PageMemory buffer = TakePages(30 << 20);       // all zero; null when there is not enough
//
// The C library does the same with a large block, but freeing the first one changes it for good: it
// then takes blocks of up to that size from the heaps of the threads, and lets each heap keep twice
// as much free memory. One build of an index made every thread of its host hold megabytes.
#ifndef PLATFORM_SYSTEM_PAGES_H_
#define PLATFORM_SYSTEM_PAGES_H_

#include <sys/mman.h>

#include <cstddef>
#include <cstdint>
#include <memory>

namespace Vrel {

struct ReturnPages {
  size_t size = 0;  // in bytes
  void operator()(uint8_t* memory) const { munmap(memory, size); }
};
using PageMemory = std::unique_ptr<uint8_t[], ReturnPages>;

inline PageMemory TakePages(size_t size) {
  void* const memory =
      mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  return {memory == MAP_FAILED ? nullptr : static_cast<uint8_t*>(memory), ReturnPages{size}};
}

constexpr size_t kLargePage = 2 << 20;

// `size` and the place are multiples of kLargePage. With `as_large_ones` the system is asked for
// large pages: a single fault, and not 512, makes each of them usable.
inline PageMemory TakeLargePages(size_t size, bool as_large_ones) {
  const auto beyond = [](const PageMemory& memory) {
    return reinterpret_cast<uintptr_t>(memory.get()) % kLargePage;
  };
  PageMemory pages = TakePages(size);
  if (beyond(pages) != 0) {
    pages.reset();
    pages = TakePages(size + kLargePage);
    if (!pages) return pages;
    const size_t before = kLargePage - beyond(pages);
    uint8_t* const all = pages.release();
    ReturnPages{before}(all);
    if (before < kLargePage) ReturnPages{kLargePage - before}(all + before + size);
    pages = {all + before, ReturnPages{size}};
  }
  if (pages && as_large_ones) madvise(pages.get(), size, MADV_HUGEPAGE);
  return pages;
}

}  // namespace Vrel

#endif  // PLATFORM_SYSTEM_PAGES_H_
