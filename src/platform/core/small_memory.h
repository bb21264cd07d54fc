// Memory for the small objects that a request makes and destroys by the hundred. Each thread keeps
// what it frees, up to a limit, and takes it again without asking the allocator of the process.
// Measured, that spares 6 to 8 % of the instructions where many candidates are compared.
//
//   class CThing : public …, public ObjectMemory { … };         // as ComObject and EngineObject
//
// All of it comes from that allocator and goes back there when the thread ends, or with the process
// for its first thread. So it does not matter which thread frees an object.
#ifndef PLATFORM_CORE_SMALL_MEMORY_H_
#define PLATFORM_CORE_SMALL_MEMORY_H_

#include <cstddef>
#include <new>

namespace Vrel {

struct SmallMemory {
  static constexpr size_t kLargest = 256;     // bytes; larger objects are not kept
  static constexpr size_t kMostKept = 16384;  // bytes in each of a thread's 16 lists

  // Throws std::bad_alloc.
  static void* Take(size_t size);
  // With the size that it was taken with; `place` may be null.
  static void GiveBack(void* place, size_t size) noexcept;
};

// Makes a class use it. Builds with a sanitizer go to the allocator all the same: the lists would
// hide from them who uses an object after its end.
struct ObjectMemory {
  static void* operator new(size_t size);
  static void operator delete(void* place, size_t size) noexcept;
  // Without these, objects that want a special alignment would not get it.
  static void* operator new(size_t size, std::align_val_t alignment) {
    return ::operator new(size, alignment);
  }
  static void operator delete(void* place, std::align_val_t alignment) noexcept {
    ::operator delete(place, alignment);
  }
};

}  // namespace Vrel

#endif  // PLATFORM_CORE_SMALL_MEMORY_H_
