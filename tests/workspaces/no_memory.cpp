/*
 * Replaces the global allocation operators so that both forms draw on one countdown and fail once
 * it is spent.
 */
#include "no_memory.h"

#include <cstdlib>
#include <new>

#ifndef __SANITIZE_THREAD__  // which brings its own operators
void* operator new(size_t size, const std::nothrow_t&) noexcept {
  // With left at 2, two calls succeed and the third yields null; malloc(0) may return null, hence
  // the 1.
  return Vrel::NoMemory::left-- > 0 ? std::malloc(size > 0 ? size : 1) : nullptr;
}
void* operator new(size_t size) {
  void* const memory = operator new(size, std::nothrow);
  return memory ? memory : throw std::bad_alloc();
}
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, size_t) noexcept { std::free(memory); }
#endif
