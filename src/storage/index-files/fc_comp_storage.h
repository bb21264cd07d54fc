// A compressed value storage, read by index: blocks are decoded when a value of theirs is asked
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
  // The storage that begins at byte `start`. Keeps `most_blocks` decoded blocks, at least one,
  // until a memory limit is set. Throws CNotSupportedException or CArchiveException when there is
  // none.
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
  // A cached block. All of them form a ring in the order of their last use, which begins and ends
  // at slot 0: that one holds no block, and its `next` is the first to go.
  struct Slot {
    uint32_t previous;
    uint32_t next;
    uint32_t block;
    ValueBlock<T> values;
  };
  // What the memory manager has not been told yet.
  struct Use {
    void Tell() const;
    CHndl<CGGMemoryManagerI> manager;
    uint32_t consumer;
    uint32_t hits;
    bool miss = false;
  };
  static constexpr uint32_t kMostHitsUntold = 1000;
  static constexpr uint32_t kFewestBlocks = 10;
  static constexpr uint64_t kNoBudget = ~uint64_t{0};

  // Calls read(values of the block) while the block cannot go.
  template <class Read>
  void WithBlock(uint32_t block, Read&& read);
  template <class Read>
  bool WithCachedBlock(uint32_t block, Read&& read);  // false when it is not cached
  // Removes the blocks used longest ago until there are fewer than `blocks`. Returns the last one,
  // whose memory the next block can use.
  ValueBlock<T> MakeRoom(uint32_t blocks);
  void Insert(uint32_t block, ValueBlock<T> values);  // with the lock held
  uint64_t GetAverage() const;                        // bytes that a cached block takes
  uint32_t GetMostBlocks() const;
  Use TakeUse();  // with the lock held

  const ValueBlocks<T> blocks_;
  const uint64_t fixed_memory_;  // in bytes: all but the cached blocks
  const uint32_t first_most_blocks_;

  ShortLock lock_;                 // of what follows, down to the empty line
  std::vector<uint32_t> slot_of_;  // by block; 0 when it is not cached
  std::vector<Slot> slots_;
  uint32_t free_slot_ = 0;  // the first of a list that `next` goes on; 0: none
  uint32_t hits_untold_ = 0;
  CGGMemoryManagerI* manager_ = nullptr;  // detaches itself before it goes
  uint32_t consumer_ = 0;

  // Changed with the lock held, but for the budget, and read without.
  std::atomic<uint32_t> cached_blocks_{0};
  std::atomic<uint64_t> cached_bytes_{0};
  std::atomic<uint64_t> budget_{kNoBudget};  // bytes for cached blocks
};

extern template class CFCCompStorage<uint32_t>;
extern template class CFCCompStorage<uint64_t>;
extern template class CFCCompStorage<String>;

#endif  // STORAGE_INDEX_FILES_FC_COMP_STORAGE_H_
