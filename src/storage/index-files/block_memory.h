// Memory for the decoded blocks of all indexes, which grows by hundreds of megabytes. The system
// lends it in pages of 2 MB.
//
//   std::vector<uint8_t, BlockAllocator<uint8_t>> bytes;
//
// The C library lets the heap of a thread grow by 4 KB at a time, each with a call of the system
// and a fault at its first use. Measured with 16 million houses on a virtual machine, that was more
// than a third of the time of a table. Pages of 4 KB that are made usable in advance take as long:
// the machine below faults all the same.
#ifndef STORAGE_INDEX_FILES_BLOCK_MEMORY_H_
#define STORAGE_INDEX_FILES_BLOCK_MEMORY_H_

#include <cstddef>
#include <cstdint>
#include <map>
#include <mutex>
#include <set>
#include <utility>

#include "module/core/short_lock.h"

namespace Vrel {

// Any number of threads may use it.
class BlockMemory {
 public:
  BlockMemory() = default;
  BlockMemory(const BlockMemory&) = delete;
  BlockMemory& operator=(const BlockMemory&) = delete;

  // At a multiple of 16 bytes. Throws std::bad_alloc.
  uint8_t* Take(size_t size);
  // With the size that it was taken with. The system gets back each page that is free now.
  void GiveBack(uint8_t* place, size_t size) noexcept;
  size_t GetHeld();  // what the system has lent, in bytes
  ShortLock& GetLock() { return lock_; }

 private:
  using BySize = std::set<std::pair<size_t, uint8_t*>>;

  BySize::iterator AddPages(size_t size, std::unique_lock<ShortLock>& guard);
  void Add(uint8_t* begin, uint8_t* end) noexcept;
  std::map<uint8_t*, size_t>::iterator Remove(std::map<uint8_t*, size_t>::iterator run) noexcept;

  // Measured with eight threads at 16 million houses: a mutex, which sleeps, costs an eighth more
  // processor time.
  ShortLock lock_;
  // What is free: its size and where it begins. Neighbours are joined, and the smallest piece that
  // suffices is used first.
  BySize by_size_;
  std::map<uint8_t*, size_t> by_place_;
  size_t held_ = 0;
};

// From the memory that all caches of the process share. Builds with a sanitizer go to the heap, so
// that it sees all faults.
uint8_t* TakeBlockMemory(size_t size);
void GiveBackBlockMemory(uint8_t* place, size_t size) noexcept;

struct FreeBlockMemory {
  size_t size = 0;  // in bytes
  void operator()(uint8_t* place) const { GiveBackBlockMemory(place, size); }
};

template <class T>
struct BlockAllocator {
  using value_type = T;

  BlockAllocator() = default;
  template <class U>
  BlockAllocator(const BlockAllocator<U>&) {}
  T* allocate(size_t count) { return reinterpret_cast<T*>(TakeBlockMemory(count * sizeof(T))); }
  void deallocate(T* place, size_t count) noexcept {
    GiveBackBlockMemory(reinterpret_cast<uint8_t*>(place), count * sizeof(T));
  }
  bool operator==(const BlockAllocator&) const { return true; }
};

}  // namespace Vrel

#endif  // STORAGE_INDEX_FILES_BLOCK_MEMORY_H_
