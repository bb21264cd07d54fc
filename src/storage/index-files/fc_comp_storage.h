// A compressed value storage, read by index. Its blocks are decoded when a value of theirs is asked
// for, and those used last stay in memory.
//
//   auto ids = MakeEngineObject<CFCCompStorage<uint32_t>>(stream, stream->Tell(), 1000);
//   uint32_t id = ids->GetAt(i);
//   ids->GetRange(first, list.size(), list.data());    // one call for neighbours
//
// Any number of threads may read, also from several storages of one stream: nobody waits for a
// block that another one decodes, unless he needs one from the same stream himself.
//
// A component that keeps its values so is a memory consumer, and answers as its storage does:
//
//   uint64_t GetMemoryUsed() override { return ids_->GetMemoryUsed(); }
//
// CCompStorageWriter writes it.
#ifndef STORAGE_INDEX_FILES_FC_COMP_STORAGE_H_
#define STORAGE_INDEX_FILES_FC_COMP_STORAGE_H_

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "interfaces/index/structures/gg_memory_manager.h"
#include "interfaces/storage/index-files/read_only_array.h"
#include "module/core/short_lock.h"
#include "storage/index-files/value_blocks.h"

// T is uint32_t, uint64_t or String.
template <class T>
class CFCCompStorage final : public EngineObject<QBIndex::CReadOnlyArrayI<T>> {
 public:
  // The storage that begins at byte `start`; throws CException when there is none. It keeps
  // `most_blocks` decoded blocks, at least one, until a memory limit is set.
  CFCCompStorage(CHndl<CCompFileStream> stream, uint64_t start, uint32_t most_blocks);

  uint64_t GetCount() override { return blocks_.GetCount(); }
  T GetAt(uint64_t index) override;
  // Texts keep their memory when they are overwritten.
  void GetRange(uint64_t first, size_t count, T* out) override;

  // ---- For the component's CGGMemoryConsumerI; from any thread ----

  uint64_t GetMemoryWanted() const;
  uint64_t GetMemoryUsed() const;
  uint64_t GetMemoryLimit() const;
  // Frees what is too much at once. Ten blocks always stay.
  void SetMemoryLimit(uint64_t bytes);
  void AttachMemoryManager(uint32_t consumer, CGGMemoryManagerI* manager);

 private:
  struct Slot {         // of a cached block
    uint64_t last_use;  // uses_ at that time
    uint32_t block;
    ValueBlock<T> values;
  };
  struct Known {
    uint64_t last_use;  // as far as it is known: the slot's may be later
    uint32_t slot;
  };
  // What a cached block takes beside its values, with what the system adds to an allocation.
  static constexpr uint64_t kSlotMemory = sizeof(Slot) + sizeof(Known) + 32;
  static constexpr uint32_t kFewestBlocks = 10;
  static constexpr uint64_t kMostUntold = 1000;  // hits
  static constexpr uint64_t kNoBudget = ~uint64_t{0};

  // `count` values from `place` of the block on. False when it is not cached.
  bool CopyHit(uint32_t block, uint32_t place, size_t count, T* out);
  void CopyMissed(uint32_t block, uint32_t place, size_t count, T* out);
  // How many hits the manager does not know of, this one included; 0 when it is none.
  uint64_t CopyCached(uint32_t block, uint32_t place, size_t count, T* out);
  // Removes the blocks used longest ago until there is room for `more` others. The last one is
  // returned: its memory serves the next block.
  ValueBlock<T> MakeRoom(uint32_t more);
  void ReportUse(bool miss);

  // ---- With the lock held ----

  void Insert(uint32_t block, ValueBlock<T> values);
  ValueBlock<T> RemoveOldest();

  // ---- Without it ----

  bool HasRoom(uint32_t more) const;
  uint64_t GetAverage() const;                           // cost of a cached block
  static uint64_t GetCost(const ValueBlock<T>& values);  // in bytes

  const ValueBlocks<T> blocks_;
  const uint64_t fixed_memory_;              // in bytes: all but the cached blocks
  const uint32_t most_blocks_;               // as long as there is no budget
  std::atomic<uint64_t> budget_{kNoBudget};  // bytes for cached blocks

  ShortLock lock_;                 // of all that follows
  std::vector<uint32_t> slot_of_;  // by block; 0 when it is not cached
  std::vector<Slot> slots_;        // the first one stays empty
  // First the cached blocks as a heap, the one used longest ago on top, then the free slots. A hit
  // is only noted in its slot and comes here when the block gets to the top. Measured: a quarter
  // faster than moving it in a list each time.
  std::vector<Known> by_use_;
  uint64_t uses_ = 0;                       // hits and misses
  uint64_t told_uses_ = 0;                  // without the hits that the manager does not know of
  std::atomic<uint32_t> cached_blocks_{0};  // these two are also read without the lock
  std::atomic<uint64_t> cached_bytes_{0};
  uint32_t consumer_ = 0;
  CGGMemoryManagerI* manager_ = nullptr;  // detaches itself before it goes
};

extern template class CFCCompStorage<uint32_t>;
extern template class CFCCompStorage<uint64_t>;
extern template class CFCCompStorage<String>;

#endif  // STORAGE_INDEX_FILES_FC_COMP_STORAGE_H_
