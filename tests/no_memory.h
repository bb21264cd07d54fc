// Memory that runs out, in test programs that have the operators for it (tests/workspaces/no_memory.cpp).
//
//   {
//     const NoMemory after(100);  // allocations
//     hr = workspace->SaveLocator(locator);
//   }
#ifndef TESTS_NO_MEMORY_H_
#define TESTS_NO_MEMORY_H_

#include <atomic>
#include <cstdint>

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

#endif  // TESTS_NO_MEMORY_H_
