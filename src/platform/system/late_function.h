// Functions of libraries that few processes need: a library is loaded when one of them is called
// first. PROJ, GEOS, libcurl and libcrypto bring thirty others with them. Linking all these took 30
// million instructions, a quarter of what a program needs that asks for one address.
//
//   namespace Vrel {
//   VREL_LATE(VREL_LIBRARY_GEOS, GEOS_init_r);  // the library's file, a function of its header
//   …
//   GEOSContextHandle_t handle = GEOS_init_r();  // means the one above
//
// The file's name comes from the build, as if it were linked (vrel_late in cmake/folders.cmake).
#ifndef PLATFORM_SYSTEM_LATE_FUNCTION_H_
#define PLATFORM_SYSTEM_LATE_FUNCTION_H_

#include <atomic>

#include "platform/com/com.h"

namespace Vrel {

// The answer of calls that need a library which is missing. Whoever skips shapes that cannot be read
// has to pass it on: without GEOS that would be all areas.
constexpr HRESULT kLibraryMissing = HRESULT(0x8007007E);

// Loads the library unless it is there, for as long as the process lives. Throws a StatusError with
// kLibraryMissing and the linker's reason when it lacks the library or the function.
void* FindLateFunction(const char* library, const char* name);

template <class Function>
class LateFunction {
 public:
  constexpr LateFunction(const char* library, const char* name) : library_(library), name_(name) {}

  // Also lets the object be called as the function is.
  operator Function*() const {
    void* found = found_.load(std::memory_order_acquire);
    if (!found) {
      found = FindLateFunction(library_, name_);
      found_.store(found, std::memory_order_release);
    }
    return reinterpret_cast<Function*>(found);
  }

 private:
  const char* library_;
  const char* name_;
  mutable std::atomic<void*> found_{nullptr};
};

#define VREL_LATE(library, name) VREL_LATE_AS_NAMED(library, name)  // ICU's names are macros
#define VREL_LATE_AS_NAMED(library, name) \
  static constinit const Vrel::LateFunction<decltype(::name)> name { library, #name }

}  // namespace Vrel

#endif  // PLATFORM_SYSTEM_LATE_FUNCTION_H_
