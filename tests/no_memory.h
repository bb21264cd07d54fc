// Memory that runs out, for test programs that include this.
//
//   {
//     const NoMemory after(100);  // allocations
//     hr = workspace->SaveLocator(locator);
//   }
#ifndef TESTS_NO_MEMORY_H_
#define TESTS_NO_MEMORY_H_

#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <new>

namespace Vrel {

class NoMemory {
 public:
  explicit NoMemory(int64_t allocations) { left = allocations; }
  ~NoMemory() { left = INT64_MAX; }
  NoMemory(const NoMemory&) = delete;
  NoMemory& operator=(const NoMemory&) = delete;

  static inline std::atomic<int64_t> left = INT64_MAX;
};

}  // namespace Vrel

#ifndef __SANITIZE_THREAD__  // which brings its own operators
// Inlined, the compiler would take the pairs for mismatches.
[[gnu::noinline]] void* operator new(size_t size, const std::nothrow_t&) noexcept {
  return Vrel::NoMemory::left-- > 0 ? std::malloc(size > 0 ? size : 1) : nullptr;
}
[[gnu::noinline]] void* operator new(size_t size) {
  void* const memory = operator new(size, std::nothrow);
  return memory ? memory : throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept { std::free(memory); }
#endif

#endif  // TESTS_NO_MEMORY_H_
