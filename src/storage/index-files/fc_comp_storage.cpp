#include "storage/index-files/fc_comp_storage.h"

#include <algorithm>
#include <mutex>
#include <utility>

template <class T>
CFCCompStorage<T>::CFCCompStorage(CHndl<CCompFileStream> stream, uint64_t start,
                                  uint32_t most_blocks)
    : blocks_(std::move(stream), start),
      fixed_memory_(sizeof(*this) + blocks_.GetMemory() +
                    blocks_.GetBlockCount() * sizeof(slot_of_[0])),
      most_blocks_(std::max(most_blocks, 1u)),
      slot_of_(blocks_.GetBlockCount()),
      slots_(1) {}

// ---- Reading -----------------------------------------------------------------------------------

template <class T>
T CFCCompStorage<T>::GetAt(uint64_t index) {
  if (index >= GetCount()) throw CNotSupportedException();
  const auto [block, place] = blocks_.Find(index);
  T value;
  if (CopyHit(block, place, 1, &value)) [[likely]]
    return value;
  T missed;  // apart, so that the other one stays in a register
  CopyMissed(block, place, 1, &missed);
  return missed;
}

template <class T>
void CFCCompStorage<T>::GetRange(uint64_t first, size_t count, T* out) {
  if (first > GetCount() || count > GetCount() - first) throw CNotSupportedException();
  while (count > 0) {
    const auto [block, place] = blocks_.Find(first);
    const size_t here = std::min<size_t>(count, blocks_.GetBlockSize() - place);
    if (!CopyHit(block, place, here, out)) CopyMissed(block, place, here, out);
    first += here;
    out += here;
    count -= here;
  }
}

template <class T>
inline bool CFCCompStorage<T>::CopyHit(uint32_t block, uint32_t place, size_t count, T* out) {
  const uint64_t untold = CopyCached(block, place, count, out);
  if (untold >= kMostUntold) [[unlikely]]
    ReportUse(false);
  return untold > 0;
}

template <class T>
inline uint64_t CFCCompStorage<T>::CopyCached(uint32_t block, uint32_t place, size_t count,
                                              T* out) {
  std::lock_guard guard(lock_);
  const uint32_t slot = slot_of_[block];
  if (slot == 0) return 0;
  slots_[slot].last_use = ++uses_;
  slots_[slot].values.CopyTo(out, place, count);
  return uses_ - told_uses_;
}

template <class T>
void CFCCompStorage<T>::CopyMissed(uint32_t block, uint32_t place, size_t count, T* out) {
  bool miss = false;
  {
    HmAutoLock decoding(blocks_.GetLock());
    // Another thread may have decoded it meanwhile.
    if (CopyCached(block, place, count, out) == 0) {
      miss = true;
      ValueBlock<T> values = MakeRoom(1);
      blocks_.Decode(block, values);
      values.CopyTo(out, place, count);
      std::lock_guard guard(lock_);
      Insert(block, std::move(values));
    }
  }
  ReportUse(miss);
}

// ---- The cached blocks -------------------------------------------------------------------------

template <class T>
void CFCCompStorage<T>::Insert(uint32_t block, ValueBlock<T> values) {
  const uint32_t cached = cached_blocks_;
  if (by_use_.size() == cached) {
    slots_.resize(cached + 2);
    by_use_.push_back({0, cached + 1});
  }
  ++told_uses_;  // as a miss
  by_use_[cached].last_use = ++uses_;
  const uint32_t slot = by_use_[cached].slot;
  cached_blocks_ = cached + 1;
  cached_bytes_ = cached_bytes_ + GetCost(values);
  slot_of_[block] = slot;
  slots_[slot] = {uses_, block, std::move(values)};
}

template <class T>
ValueBlock<T> CFCCompStorage<T>::RemoveOldest() {
  const auto later = [](const Known& a, const Known& b) { return a.last_use > b.last_use; };
  const auto end = by_use_.begin() + cached_blocks_;
  for (;;) {
    std::pop_heap(by_use_.begin(), end, later);
    Known& known = end[-1];
    Slot& slot = slots_[known.slot];
    if (slot.last_use == known.last_use) {
      slot_of_[slot.block] = 0;
      cached_blocks_ = cached_blocks_ - 1;
      cached_bytes_ = cached_bytes_ - GetCost(slot.values);
      return std::exchange(slot.values, {});
    }
    known.last_use = slot.last_use;
    std::push_heap(by_use_.begin(), end, later);
  }
}

template <class T>
ValueBlock<T> CFCCompStorage<T>::MakeRoom(uint32_t more) {
  ValueBlock<T> last;
  while (!HasRoom(more)) {
    ValueBlock<T> removed;  // freed without the lock
    {
      std::lock_guard guard(lock_);
      if (!HasRoom(more)) removed = RemoveOldest();
    }
    last = std::move(removed);
  }
  return last;
}

template <class T>
bool CFCCompStorage<T>::HasRoom(uint32_t more) const {
  const uint32_t blocks = cached_blocks_ + more;
  if (budget_ == kNoBudget) return blocks <= most_blocks_;
  return blocks <= kFewestBlocks || cached_bytes_ + more * GetAverage() <= budget_;
}

// ---- Memory ------------------------------------------------------------------------------------

template <class T>
uint64_t CFCCompStorage<T>::GetMemoryWanted() const {
  return fixed_memory_ + blocks_.GetBlockCount() * GetAverage();
}

template <class T>
uint64_t CFCCompStorage<T>::GetMemoryUsed() const {
  return fixed_memory_ + cached_bytes_;
}

// In whole blocks, so that a cache which is full uses all of its limit.
template <class T>
uint64_t CFCCompStorage<T>::GetMemoryLimit() const {
  const uint64_t average = GetAverage(), budget = budget_;
  const uint64_t blocks =
      budget == kNoBudget ? most_blocks_ : std::max<uint64_t>(budget / average, kFewestBlocks);
  return fixed_memory_ + average * std::min<uint64_t>(blocks, blocks_.GetBlockCount());
}

template <class T>
void CFCCompStorage<T>::SetMemoryLimit(uint64_t bytes) {
  budget_ = bytes - std::min(bytes, fixed_memory_);
  MakeRoom(0);
}

template <class T>
uint64_t CFCCompStorage<T>::GetAverage() const {
  if (const uint32_t blocks = cached_blocks_) return std::max<uint64_t>(cached_bytes_ / blocks, 1);
  constexpr uint64_t kValue = std::is_same_v<T, String> ? 16 : sizeof(T);
  return kSlotMemory + kValue * std::min<uint64_t>(blocks_.GetBlockSize(), blocks_.GetCount());
}

template <class T>
uint64_t CFCCompStorage<T>::GetCost(const ValueBlock<T>& values) {
  return kSlotMemory + values.GetMemory();
}

template <class T>
void CFCCompStorage<T>::AttachMemoryManager(uint32_t consumer, CGGMemoryManagerI* manager) {
  ReportUse(false);
  std::lock_guard guard(lock_);
  manager_ = manager;
  consumer_ = consumer;
}

// Without any lock, since the manager may change the limits of all caches meanwhile. The handle
// keeps it for as long as the call takes.
template <class T>
void CFCCompStorage<T>::ReportUse(bool miss) {
  CHndl<CGGMemoryManagerI> manager;
  uint32_t consumer, hits;
  {
    std::lock_guard guard(lock_);
    manager = CHndl<CGGMemoryManagerI>(manager_);
    consumer = consumer_;
    hits = static_cast<uint32_t>(uses_ - std::exchange(told_uses_, uses_));
  }
  if (!manager) return;
  if (hits > 0) manager->NoteHit(consumer, hits);
  if (miss) manager->NoteMiss(consumer);
}

template class CFCCompStorage<uint32_t>;
template class CFCCompStorage<uint64_t>;
template class CFCCompStorage<String>;
