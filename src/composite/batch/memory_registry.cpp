/*
 * Maps running numbers to raw item pointers under one lock, so that threads can pass a number
 * around instead of a pointer.
 */
#include "composite/batch/memory_registry.h"

#include "platform/com/com_object.h"

namespace Vrel {

namespace Geocoding {

HRESULT CMemoryRegistry::Register(CMemoryRegistryItemI* item, uint64_t* key) {
  HmAutoLock guard(lock_);
  return Guard([&] {
    // The number is raised only after the insertion, so a failed allocation uses none up.
    items_.emplace_hint(items_.end(), last_key_ + 1, item);
    *key = ++last_key_;
  });
}

CMemoryRegistryItemI* CMemoryRegistry::Find(uint64_t key) const {
  HmAutoLock guard(lock_);
  const auto at = items_.find(key);
  return at == items_.end() ? nullptr : at->second;
}

void CMemoryRegistry::Unregister(uint64_t key) {
  HmAutoLock guard(lock_);
  items_.erase(key);
}

std::vector<CMemoryRegistryItemI*> CMemoryRegistry::Items() const {
  HmAutoLock guard(lock_);
  std::vector<CMemoryRegistryItemI*> items;
  items.reserve(items_.size());
  for (const auto& [key, item] : items_) items.push_back(item);
  return items;
}

void CMemoryRegistry::Clear() {
  std::map<uint64_t, CMemoryRegistryItemI*> left;
  {
    HmAutoLock guard(lock_);
    left.swap(items_);
  }
  // Runs without the lock and on a map of its own: an item may unregister itself while it goes.
  for (const auto& [key, item] : left) item->DetachAndDelete();
}

}  // namespace Geocoding

}  // namespace Vrel
