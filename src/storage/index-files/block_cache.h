// The decoded blocks of a component: those used last stay in memory, as many as the memory manager
// grants.
//
//   struct Words {                          // of one block; made empty
//     uint64_t GetMemory() const;           // in bytes
//     const void* GetData() const;          // the first value, or what leads to it: never null,
//                                           // and at a multiple of 4
//     uint8_t GetDataShift() const;         // each value there takes 1 << shift bytes, at most 8
//     struct View {                         // made of these two, without looking at the block
//       View(const void* data, uint8_t shift);
//       Word operator[](uint32_t place) const;
//     };
//   };
//   class Reader : … , public BlockCache<Words> {
//     Reader(…) { StartCache(block_count, sizeof(*this), 1000, bytes_of_a_block); }
//     Word Get(uint32_t block, uint32_t place) {
//       Word word;
//       const auto copy = [&](Words::View words) { word = words[place]; };
//       if (!UseCached(block, copy)) UseLoaded(block, load, copy);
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
#include <cstdlib>
#include <memory>
#include <mutex>
#include <new>
#include <unordered_map>
#include <utility>
#include <vector>

#include "interfaces/index/structures/gg_memory_manager.h"
#include "module/core/short_lock.h"

namespace Vrel {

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
  uint64_t GetMemoryWanted() const final { return fixed_memory_ + block_count_ * GetAverage(); }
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
  // Calls use(view) if the block is cached, else returns false. No other block can be loaded during
  // the call, so `use` only copies.
  template <class Use>
  bool UseCached(uint32_t number, Use&& use) {
    Reader& reader = GetReader();
    const uint64_t untold = UseUntold(reader, number, use);
    if (untold >= kMostUntold) [[unlikely]]
      ReportUse(reader);
    return untold > 0;
  }
  // Prefetches a value of a cached block, so that whoever needs values from several caches waits
  // for memory once. Takes no lock: if the block goes meanwhile, the prefetch is merely useless.
  void PrefetchCached(uint32_t number, size_t place) const {
    if (const Data data = entries_[number].GetData()) {
      __builtin_prefetch(static_cast<const char*>(GetAddress(data)) + (place << GetShift(data)));
    }
  }
  // For a block that was not cached: load(block) fills a new one, or one whose memory can be used
  // again. Several threads may load at once, even the same block, which is then kept once.
  template <class Load, class Use>
  void UseLoaded(uint32_t number, Load&& load, Use&& use);
  // To be called when a block has come to take more or less memory.
  void UpdateMemory(uint32_t number);

 private:
  // Where a block's data is, with its shift in the two lowest bits; 0: nowhere.
  using Data = uintptr_t;
  static Data GetDataOf(const Block& block) {
    return reinterpret_cast<Data>(block.GetData()) | block.GetDataShift();
  }
  static const void* GetAddress(Data data) {
    return reinterpret_cast<const void*>(data & ~Data{3});
  }
  static uint8_t GetShift(Data data) { return data & 3; }
  static typename Block::View GetView(Data data) { return {GetAddress(data), GetShift(data)}; }

  // Of each block, cached or not: all that a hit reads beside the value, so it is kept small.
  struct Entry {
    Data GetData() { return std::atomic_ref(data).load(std::memory_order_relaxed); }
    void SetData(Data now) { std::atomic_ref(data).store(now, std::memory_order_relaxed); }

    Data data;          // read without a lock, too
    uint64_t last_use;  // misses_ at that time; set by readers, atomically
  };
  struct Free {
    void operator()(Entry* entries) const { std::free(entries); }
  };
  struct Cached {
    Block block{};
    uint64_t memory = 0;
  };
  struct Known {
    uint64_t last_use;  // as last seen: the entry may have a later one
    uint32_t number;
    uint32_t loaded;  // misses_ at that time: decides between equal ones
  };
  // What a cached block takes beside its values, with what the system adds to an allocation.
  static constexpr uint64_t kCachedMemory = sizeof(Known) + sizeof(Cached) + 72;
  static constexpr uint32_t kFewestBlocks = 10;
  static constexpr uint64_t kMostUntold = 1000;  // hits between two reports
  static constexpr uint64_t kNoBudget = ~uint64_t{0};

  // Threads that only read do not wait for each other, nor for each other's cache lines: each has
  // one of a few locks, and who changes something takes them all. Measured: eight threads that
  // search one index get a third more done.
  struct alignas(64) Reader {
    ShortLock lock;
    uint64_t untold_hits = 0;  // not yet reported to the manager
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

  // Returns the unreported hits of the reader, this one included; 0 when the block is not cached.
  template <class Use>
  uint64_t UseUntold(Reader& reader, uint32_t number, Use&& use);
  // Removes the blocks used longest ago until there is room for `more` others. The last one is
  // returned: its memory serves the next block.
  std::unique_ptr<Cached> MakeRoom(uint32_t more);
  enum class Miss { kNone, kLoaded, kReplaced };  // by what was loaded, another block went
  void ReportUse(Reader& reader, Miss miss = Miss::kNone);

  // ---- With all locks held ----

  void Insert(uint32_t number, std::unique_ptr<Cached> cached);
  std::unique_ptr<Cached> RemoveOldest();

  // ---- With no lock held ----

  bool HasRoom(uint32_t more) const;
  uint64_t GetAverage() const;  // what a cached block takes, in bytes

  uint64_t fixed_memory_ = 0;                // in bytes: all but the cached blocks
  uint64_t usual_memory_ = 0;                // of a block, as long as none is known
  uint32_t most_blocks_ = 1;                 // as long as there is no budget
  std::atomic<uint64_t> budget_{kNoBudget};  // bytes for cached blocks

  std::array<Reader, 8> readers_;  // their locks are for all that follows
  // By number. All 0 at first, and untouched: a quarter of the time that it took to open an index
  // of ten million records went into tables of blocks that nobody had read.
  std::unique_ptr<Entry[], Free> entries_;
  uint32_t block_count_ = 0;
  std::unordered_map<uint32_t, std::unique_ptr<Cached>> blocks_;  // only those that are cached
  // The cached blocks as a heap, the one used longest ago on top. A hit is only noted in its entry
  // and comes here when the block gets to the top. Measured: a quarter faster than moving it in a
  // list each time.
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
  fixed_memory_ = fixed_memory + block_count * sizeof(Entry);
  usual_memory_ = kCachedMemory + usual_memory;
  most_blocks_ = std::max(most_blocks, 1u);
  entries_.reset(static_cast<Entry*>(std::calloc(std::max(block_count, 1u), sizeof(Entry))));
  if (!entries_) throw std::bad_alloc();
  block_count_ = block_count;
}

template <class Block>
template <class Use>
inline uint64_t BlockCache<Block>::UseUntold(Reader& reader, uint32_t number, Use&& use) {
  std::lock_guard guard(reader.lock);
  Entry& entry = entries_[number];
  const Data data = entry.GetData();
  if (!data) return 0;
  // Written as seldom as possible: other readers have it in their caches, too.
  const std::atomic_ref last_use(entry.last_use);
  if (last_use.load(std::memory_order_relaxed) != misses_) {
    last_use.store(misses_, std::memory_order_relaxed);
  }
  use(GetView(data));
  return ++reader.untold_hits;
}

template <class Block>
template <class Load, class Use>
void BlockCache<Block>::UseLoaded(uint32_t number, Load&& load, Use&& use) {
  std::unique_ptr<Cached> cached = MakeRoom(1);
  bool is_replaced = cached != nullptr;
  if (!cached) cached = std::make_unique<Cached>();
  load(cached->block);
  use(GetView(GetDataOf(cached->block)));
  {
    const AllReaders guard(*this);
    if (!entries_[number].GetData()) Insert(number, std::move(cached));
  }
  is_replaced |= MakeRoom(0) != nullptr;  // it may be larger than others
  ReportUse(GetReader(), is_replaced ? Miss::kReplaced : Miss::kLoaded);
}

template <class Block>
void BlockCache<Block>::UpdateMemory(uint32_t number) {
  const AllReaders guard(*this);
  const auto place = blocks_.find(number);
  if (place == blocks_.end() || !place->second) return;
  auto& [block, memory] = *place->second;
  const uint64_t before = std::exchange(memory, kCachedMemory + block.GetMemory());
  cached_bytes_ = cached_bytes_ + memory - before;
}

// ---- Which blocks stay -------------------------------------------------------------------------

template <class Block>
void BlockCache<Block>::Insert(uint32_t number, std::unique_ptr<Cached> cached) {
  std::unique_ptr<Cached>& place = blocks_[number];
  ++misses_;
  by_use_.push_back({misses_, number, static_cast<uint32_t>(misses_)});  // still a heap
  Entry& entry = entries_[number];
  entry.last_use = misses_;
  entry.SetData(GetDataOf(cached->block));
  cached->memory = kCachedMemory + cached->block.GetMemory();
  cached_blocks_ = cached_blocks_ + 1;
  cached_bytes_ = cached_bytes_ + cached->memory;
  place = std::move(cached);
}

template <class Block>
auto BlockCache<Block>::RemoveOldest() -> std::unique_ptr<Cached> {
  const auto later = [](const Known& a, const Known& b) {
    return a.last_use != b.last_use ? a.last_use > b.last_use : a.loaded > b.loaded;
  };
  for (;;) {
    std::pop_heap(by_use_.begin(), by_use_.end(), later);
    Known& known = by_use_.back();
    Entry& entry = entries_[known.number];
    if (entry.last_use == known.last_use) {
      const auto place = blocks_.find(known.number);
      std::unique_ptr<Cached> cached = std::move(place->second);
      blocks_.erase(place);
      by_use_.pop_back();
      entry.SetData(0);
      cached_blocks_ = cached_blocks_ - 1;
      cached_bytes_ = cached_bytes_ - cached->memory;
      return cached;
    }
    known.last_use = entry.last_use;
    std::push_heap(by_use_.begin(), by_use_.end(), later);
  }
}

template <class Block>
auto BlockCache<Block>::MakeRoom(uint32_t more) -> std::unique_ptr<Cached> {
  std::unique_ptr<Cached> last;
  while (!HasRoom(more)) {
    std::unique_ptr<Cached> removed;  // freed without the lock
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
  return fixed_memory_ + average * std::min<uint64_t>(blocks, block_count_);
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
  for (Reader& reader : readers_) ReportUse(reader);
  const AllReaders guard(*this);
  manager_ = manager;
  consumer_ = consumer;
}

// Without any lock, since the manager may change the limits of all caches meanwhile. The handle
// keeps it for as long as the call takes.
template <class Block>
void BlockCache<Block>::ReportUse(Reader& reader, Miss miss) {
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
  if (miss == Miss::kReplaced) manager->NoteShortage(consumer);
  if (miss != Miss::kNone) manager->NoteMiss(consumer);
}

}  // namespace Vrel

#endif  // STORAGE_INDEX_FILES_BLOCK_CACHE_H_
