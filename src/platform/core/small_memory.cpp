#include "platform/core/small_memory.h"

#include <unistd.h>

#include <utility>

#include "platform/core/thread_variable.h"
#include "platform/system/sanitizer.h"

namespace Vrel {

namespace {

constexpr size_t kStep = 16;  // sizes up to the same multiple share a list

size_t RoundUp(size_t size) { return (size + kStep - 1) / kStep * kStep; }

// The memory that a thread keeps. Each free place points to the next one of its size.
class FreeLists {
 public:
  struct Place {
    Place* next;
  };
  struct List {
    Place* first = nullptr;
    size_t bytes = 0;
  };

  FreeLists() = default;
  ~FreeLists();
  List& ForSize(size_t whole) { return lists_[whole / kStep - 1]; }

 private:
  List lists_[SmallMemory::kLargest / kStep];
};

// Null until the thread frees something, and again when it ends: its other variables may still free
// objects then.
THREAD_VARIABLE FreeLists* lists_of_thread = nullptr;
THREAD_VARIABLE bool is_thread_ending = false;

FreeLists::~FreeLists() {
  is_thread_ending = true;
  lists_of_thread = nullptr;
  if (gettid() == getpid()) return;  // the process ends with its first thread
  for (List& list : lists_) {
    while (list.first) ::operator delete(std::exchange(list.first, list.first->next));
  }
}

FreeLists* GetLists() {
  if (!lists_of_thread && !is_thread_ending) [[unlikely]] {
    static thread_local FreeLists lists;
    lists_of_thread = &lists;
  }
  return lists_of_thread;
}

}  // namespace

void* SmallMemory::Take(size_t size) {
  if (size == 0 || size > kLargest) return ::operator new(size);
  const size_t whole = RoundUp(size);
  if (lists_of_thread) {
    FreeLists::List& list = lists_of_thread->ForSize(whole);
    if (list.first) {
      list.bytes -= whole;
      return std::exchange(list.first, list.first->next);
    }
  }
  return ::operator new(whole);
}

void SmallMemory::GiveBack(void* place, size_t size) noexcept {
  if (place && size > 0 && size <= kLargest) {
    const size_t whole = RoundUp(size);
    FreeLists* const lists = GetLists();
    FreeLists::List* const list = lists ? &lists->ForSize(whole) : nullptr;
    if (list && list->bytes + whole <= kMostKept) {
      list->first = new (place) FreeLists::Place{list->first};
      list->bytes += whole;
      return;
    }
  }
  ::operator delete(place);
}

void* ObjectMemory::operator new(size_t size) {
  return kIsSanitized ? ::operator new(size) : SmallMemory::Take(size);
}

void ObjectMemory::operator delete(void* place, size_t size) noexcept {
  kIsSanitized ? ::operator delete(place) : SmallMemory::GiveBack(place, size);
}

}  // namespace Vrel
