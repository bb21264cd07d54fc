// The decoded blocks of a component: those used last stay in memory, as many as the memory manager
// grants.
//
//   struct Words { … uint64_t GetMemory() const; };   // of one block, in bytes; movable
//   class Reader : … , public BlockCache<Words> {
//     Reader(…) { StartCache(block_count, sizeof(*this), 1000, bytes_of_a_block); }
//     Word Get(uint32_t block, uint32_t place) {
//       Word word;
//       const auto copy = [&](const Words& words) { word = words[place]; };
//       if (!UseCached(block, copy)) UseLoaded(block, file_lock_, load, copy);
//       return word;
//     }
//   };
//
// Any number of threads may use it.
#ifndef STORAGE_INDEX_FILES_BLOCK_CACHE_H_
#define STORAGE_INDEX_FILES_BLOCK_CACHE_H_

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdint>
#include <mutex>
#include <utility>
#include <vector>

#include "interfaces/index/structures/gg_memory_manager.h"
#include "module/core/short_lock.h"
#include "platform/core/lock.h"

// What a component asks of its caches to answer as a CGGMemoryConsumerI. From any thread.
struct BlockCacheI {
  virtual uint64_t GetMemoryWanted() const = 0;
  virtual uint64_t GetMemoryUsed() const = 0;
  virtual uint64_t GetMemoryLimit() const = 0;
  // Frees what is too much at once. Ten blocks always stay.
  virtual void SetMemoryLimit(uint64_t bytes) = 0;
  virtual void AttachMemoryManager(uint32_t consumer, CGGMemoryManagerI* manager) = 0;

 protected:
  ~BlockCacheI() = default;
};

template <class Block>
class BlockCache : public BlockCacheI {
 public:
  uint64_t GetMemoryWanted() const final { return fixed_memory_ + slot_of_.size() * GetAverage(); }
  uint64_t GetMemoryUsed() const final { return fixed_memory_ + cached_bytes_; }
  uint64_t GetMemoryLimit() const final;
  void SetMemoryLimit(uint64_t bytes) final;
  void AttachMemoryManager(uint32_t consumer, CGGMemoryManagerI* manager) final;

 protected:
  BlockCache() = default;
  ~BlockCache() = default;

  // `fixed_memory` and `usual_memory`, of a block as long as none is known, in bytes. `most_blocks`
  // stay, at least one, until a memory limit is set.
  void StartCache(uint32_t block_count, uint64_t fixed_memory, uint32_t most_blocks,
                  uint64_t usual_memory);
  // Calls use(block) unless the block is not cached: false. Meanwhile no other one can be loaded,
  // so it only copies.
  template <class Use>
  bool UseCached(uint32_t number, Use&& use) {
    Reader& reader = GetReader();
    const uint64_t untold = UseUntold(reader, number, use);
    if (untold >= kMostUntold) [[unlikely]]
      ReportUse(reader, false);
    return untold > 0;
  }
  // For a block that was not cached. With `loading` held, load(block) fills a new one, or one whose
  // memory can be used again.
  template <class Load, class Use>
  void UseLoaded(uint32_t number, HmCriticalSection& loading, Load&& load, Use&& use);
  // For a block that takes more or less than before.
  void UpdateMemory(uint32_t number);

 private:
  struct Slot {         // of a cached block
    uint64_t last_use;  // misses_ at that time; set by readers, atomically
    uint64_t memory;
    uint32_t number;
    Block block;
  };
  struct Known {
    uint64_t last_use;  // as far as it is known: the slot's may be later
    uint32_t slot;
    uint32_t loaded;  // misses_ at that time: decides between equal ones
  };
  // What a cached block takes beside its values, with what the system adds to an allocation.
  static constexpr uint64_t kSlotMemory = sizeof(Slot) + sizeof(Known) + 32;
  static constexpr uint32_t kFewestBlocks = 10;
  static constexpr uint64_t kMostUntold = 1000;  // hits
  static constexpr uint64_t kNoBudget = ~uint64_t{0};

  // Threads that only read do not wait for each other, nor for each other's cache lines: each has
  // one of a few locks, and who changes something takes them all. Measured: eight threads that
  // search one index get a third more done.
  struct alignas(64) Reader {
    ShortLock lock;
    uint64_t untold_hits = 0;  // that the manager does not know of
  };
  class AllReaders {
   public:
    explicit AllReaders(BlockCache& cache) : readers_(cache.readers_) {
      for (Reader& reader : readers_) reader.lock.lock();
    }
    ~AllReaders() {
      for (Reader& reader : readers_) reader.lock.unlock();
    }

   private:
    std::array<Reader, 8>& readers_;
  };
  Reader& GetReader() { return readers_[GetThreadNumber() % readers_.size()]; }

  // How many hits of the reader are untold, this one included; 0 when it is none.
  template <class Use>
  uint64_t UseUntold(Reader& reader, uint32_t number, Use&& use);
  // Removes the blocks used longest ago until there is room for `more` others. The last one is
  // returned: its memory serves the next block.
  Block MakeRoom(uint32_t more);
  void ReportUse(Reader& reader, bool miss);

  // ---- With all locks held ----

  void Insert(uint32_t number, Block block);
  Block RemoveOldest();

  // ---- Without them ----

  bool HasRoom(uint32_t more) const;
  uint64_t GetAverage() const;  // what a cached block takes, in bytes

  uint64_t fixed_memory_ = 0;                // in bytes: all but the cached blocks
  uint64_t usual_memory_ = 0;                // of a block, as long as none is known
  uint32_t most_blocks_ = 1;                 // as long as there is no budget
  std::atomic<uint64_t> budget_{kNoBudget};  // bytes for cached blocks

  std::array<Reader, 8> readers_;  // their locks are for all that follows
  std::vector<uint32_t> slot_of_;  // by number; 0 when it is not cached
  std::vector<Slot> slots_;        // the first one stays empty
  // First the cached blocks as a heap, the one used longest ago on top, then the free slots. A hit
  // is only noted in its slot and comes here when the block gets to the top. Measured: a quarter
  // faster than moving it in a list each time.
  std::vector<Known> by_use_;
  uint64_t misses_ = 0;
  std::atomic<uint32_t> cached_blocks_{0};  // these two are also read without a lock
  std::atomic<uint64_t> cached_bytes_{0};
  uint32_t consumer_ = 0;
  CGGMemoryManagerI* manager_ = nullptr;  // detaches itself before it goes
};

// ---- Using blocks ------------------------------------------------------------------------------

template <class Block>
void BlockCache<Block>::StartCache(uint32_t block_count, uint64_t fixed_memory,
                                   uint32_t most_blocks, uint64_t usual_memory) {
  fixed_memory_ = fixed_memory + block_count * sizeof(slot_of_[0]);
  usual_memory_ = kSlotMemory + usual_memory;
  most_blocks_ = std::max(most_blocks, 1u);
  slot_of_.resize(block_count);
  slots_.resize(1);
}

template <class Block>
template <class Use>
inline uint64_t BlockCache<Block>::UseUntold(Reader& reader, uint32_t number, Use&& use) {
  std::lock_guard guard(reader.lock);
  const uint32_t place = slot_of_[number];
  if (place == 0) return 0;
  Slot& slot = slots_[place];
  // Written as seldom as possible: other readers have it in their caches, too.
  const std::atomic_ref last_use(slot.last_use);
  if (last_use.load(std::memory_order_relaxed) != misses_) {
    last_use.store(misses_, std::memory_order_relaxed);
  }
  use(std::as_const(slot.block));
  return ++reader.untold_hits;
}

template <class Block>
template <class Load, class Use>
void BlockCache<Block>::UseLoaded(uint32_t number, HmCriticalSection& loading, Load&& load,
                                  Use&& use) {
  Reader& reader = GetReader();
  bool miss = false;
  {
    HmAutoLock guard(loading);
    // Another thread may have loaded it meanwhile.
    if (UseUntold(reader, number, use) == 0) {
      miss = true;
      Block block = MakeRoom(1);
      load(block);
      use(std::as_const(block));
      {
        const AllReaders guard(*this);
        Insert(number, std::move(block));
      }
      MakeRoom(0);  // it may be larger than others
    }
  }
  ReportUse(reader, miss);
}

template <class Block>
void BlockCache<Block>::UpdateMemory(uint32_t number) {
  const AllReaders guard(*this);
  Slot& slot = slots_[slot_of_[number]];
  if (slot_of_[number] == 0) return;
  const uint64_t before = std::exchange(slot.memory, kSlotMemory + slot.block.GetMemory());
  cached_bytes_ = cached_bytes_ + slot.memory - before;
}

// ---- Which blocks stay -------------------------------------------------------------------------

template <class Block>
void BlockCache<Block>::Insert(uint32_t number, Block block) {
  const uint32_t cached = cached_blocks_;
  if (by_use_.size() == cached) {
    slots_.resize(cached + 2);
    by_use_.push_back({0, cached + 1, 0});
  }
  const uint32_t slot = by_use_[cached].slot;
  ++misses_;
  by_use_[cached] = {misses_, slot, static_cast<uint32_t>(misses_)};
  const uint64_t memory = kSlotMemory + block.GetMemory();
  cached_blocks_ = cached + 1;
  cached_bytes_ = cached_bytes_ + memory;
  slot_of_[number] = slot;
  slots_[slot] = {misses_, memory, number, std::move(block)};
}

template <class Block>
Block BlockCache<Block>::RemoveOldest() {
  const auto later = [](const Known& a, const Known& b) {
    return a.last_use != b.last_use ? a.last_use > b.last_use : a.loaded > b.loaded;
  };
  const auto end = by_use_.begin() + cached_blocks_;
  for (;;) {
    std::pop_heap(by_use_.begin(), end, later);
    Known& known = end[-1];
    Slot& slot = slots_[known.slot];
    if (slot.last_use == known.last_use) {
      slot_of_[slot.number] = 0;
      cached_blocks_ = cached_blocks_ - 1;
      cached_bytes_ = cached_bytes_ - slot.memory;
      return std::exchange(slot.block, {});
    }
    known.last_use = slot.last_use;
    std::push_heap(by_use_.begin(), end, later);
  }
}

template <class Block>
Block BlockCache<Block>::MakeRoom(uint32_t more) {
  Block last{};
  while (!HasRoom(more)) {
    Block removed{};  // freed without the lock
    {
      const AllReaders guard(*this);
      if (!HasRoom(more)) removed = RemoveOldest();
    }
    last = std::move(removed);
  }
  return last;
}

template <class Block>
bool BlockCache<Block>::HasRoom(uint32_t more) const {
  const uint32_t blocks = cached_blocks_ + more;
  if (budget_ == kNoBudget) return blocks <= most_blocks_;
  return blocks <= kFewestBlocks || cached_bytes_ + more * GetAverage() <= budget_;
}

// ---- Memory ------------------------------------------------------------------------------------

// In whole blocks, so that a cache which is full uses all of its limit.
template <class Block>
uint64_t BlockCache<Block>::GetMemoryLimit() const {
  const uint64_t average = GetAverage(), budget = budget_;
  const uint64_t blocks =
      budget == kNoBudget ? most_blocks_ : std::max<uint64_t>(budget / average, kFewestBlocks);
  return fixed_memory_ + average * std::min<uint64_t>(blocks, slot_of_.size());
}

template <class Block>
void BlockCache<Block>::SetMemoryLimit(uint64_t bytes) {
  budget_ = bytes - std::min(bytes, fixed_memory_);
  MakeRoom(0);
}

template <class Block>
uint64_t BlockCache<Block>::GetAverage() const {
  const uint32_t blocks = cached_blocks_;
  return blocks ? std::max<uint64_t>(cached_bytes_ / blocks, 1) : usual_memory_;
}

template <class Block>
void BlockCache<Block>::AttachMemoryManager(uint32_t consumer, CGGMemoryManagerI* manager) {
  for (Reader& reader : readers_) ReportUse(reader, false);
  const AllReaders guard(*this);
  manager_ = manager;
  consumer_ = consumer;
}

// Without any lock, since the manager may change the limits of all caches meanwhile. The handle
// keeps it for as long as the call takes.
template <class Block>
void BlockCache<Block>::ReportUse(Reader& reader, bool miss) {
  CHndl<CGGMemoryManagerI> manager;
  uint32_t consumer, hits;
  {
    std::lock_guard guard(reader.lock);
    manager = CHndl<CGGMemoryManagerI>(manager_);
    consumer = consumer_;
    hits = static_cast<uint32_t>(std::exchange(reader.untold_hits, 0));
  }
  if (!manager) return;
  if (hits > 0) manager->NoteHit(consumer, hits);
  if (miss) manager->NoteMiss(consumer);
}

#endif  // STORAGE_INDEX_FILES_BLOCK_CACHE_H_
