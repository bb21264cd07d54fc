#include "storage/index-files/block_memory.h"

#include <pthread.h>

#include <algorithm>
#include <iterator>
#include <new>

#include "platform/system/pages.h"
#include "platform/system/sanitizer.h"

namespace Vrel {

namespace {

constexpr size_t kStep = 16;  // all sizes are multiples of it
// Large pages are whole in memory from their first use on. Below so many bytes that would be too
// much for what a small locator needs.
constexpr size_t kSmall = 16 << 20;

size_t RoundUp(size_t size) { return (std::max<size_t>(size, 1) + kStep - 1) / kStep * kStep; }

}  // namespace

uint8_t* BlockMemory::Take(size_t size) {
  size = RoundUp(size);
  std::unique_lock guard(lock_);
  auto found = by_size_.lower_bound({size, nullptr});
  if (found == by_size_.end()) found = AddPages(size, guard);
  // The end of it, so that the rest begins where it did.
  auto run = by_size_.extract(found);
  auto& [left, begin] = run.value();
  left -= size;
  uint8_t* const taken = begin + left;
  if (left == 0) {
    by_place_.erase(begin);
  } else {
    by_place_.find(begin)->second = left;
    by_size_.insert(std::move(run));
  }
  return taken;
}

void BlockMemory::GiveBack(uint8_t* place, size_t size) noexcept {
  uint8_t *begin = place, *end = place + RoundUp(size);
  PageMemory free_pages;  // returned without the lock
  std::lock_guard guard(lock_);
  auto next = by_place_.lower_bound(begin);
  if (next != by_place_.end() && next->first == end) {
    end += next->second;
    next = Remove(next);
  }
  if (next != by_place_.begin()) {
    const auto before = std::prev(next);
    if (before->first + before->second == begin) {
      begin = before->first;
      Remove(before);
    }
  }
  const auto beyond = [](uint8_t* at) { return reinterpret_cast<uintptr_t>(at) % kLargePage; };
  uint8_t* const first_page = begin + (kLargePage - beyond(begin)) % kLargePage;
  uint8_t* const last_end = end - beyond(end);
  if (first_page >= last_end) return Add(begin, end);
  const size_t whole = static_cast<size_t>(last_end - first_page);
  free_pages = {first_page, ReturnPages{whole}};
  held_ -= whole;
  Add(begin, first_page);
  Add(last_end, end);
}

size_t BlockMemory::GetHeld() {
  std::lock_guard guard(lock_);
  return held_;
}

// Calls the system without the lock: it may take milliseconds while other threads use new pages for
// the first time.
auto BlockMemory::AddPages(size_t size, std::unique_lock<ShortLock>& guard) -> BySize::iterator {
  const size_t whole = (size + kLargePage - 1) / kLargePage * kLargePage;
  const bool as_large_ones = held_ >= kSmall;
  guard.unlock();
  PageMemory pages = TakeLargePages(whole, as_large_ones);
  guard.lock();
  if (!pages) throw std::bad_alloc();
  by_place_.emplace(pages.get(), whole);
  held_ += whole;
  return by_size_.emplace(whole, pages.release()).first;
}

// Without memory to note it, a piece is lost. One that has only its place comes back with the next
// neighbour.
void BlockMemory::Add(uint8_t* begin, uint8_t* end) noexcept {
  if (begin == end) return;
  try {
    const size_t size = static_cast<size_t>(end - begin);
    by_place_.emplace(begin, size);
    by_size_.emplace(size, begin);
  } catch (const std::bad_alloc&) {
  }
}

auto BlockMemory::Remove(std::map<uint8_t*, size_t>::iterator run) noexcept
    -> std::map<uint8_t*, size_t>::iterator {
  by_size_.erase({run->second, run->first});
  return by_place_.erase(run);
}

// ---- The memory of the process -----------------------------------------------------------------

namespace {

// Never destroyed: caches may outlive all else.
BlockMemory& GetShared() {
  static BlockMemory& shared = *new BlockMemory();
  return shared;
}

// The lock is taken during a fork, so that in the child no thread that is missing there holds it.
[[maybe_unused]] const int free_after_forks =
    pthread_atfork([] { GetShared().GetLock().lock(); }, [] { GetShared().GetLock().unlock(); },
                   [] { GetShared().GetLock().unlock(); });

}  // namespace

uint8_t* TakeBlockMemory(size_t size) {
  if constexpr (kIsSanitized) return static_cast<uint8_t*>(::operator new(size));
  return GetShared().Take(size);
}

void GiveBackBlockMemory(uint8_t* place, size_t size) noexcept {
  if constexpr (kIsSanitized) return ::operator delete(place);
  GetShared().GiveBack(place, size);
}

}  // namespace Vrel
