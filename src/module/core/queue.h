// Hands items from many threads to one, such as requests to a worker.
//
//   auto queue = MakeCounted<CMultiProducerSingleConsumerQueue<ComPtr<IRow>>>();
//   auto input = queue->CreateOutputEndpoint();       // one for each producer, or for several
//   // A producer:
//   if (HRESULT hr = input->Push(row); Failed(hr)) return hr;
//   // The consumer:
//   HRESULT hr = queue->Pop(500, &row);               // S_FALSE: nothing came in half a second
//
// What comes through one endpoint keeps its order. Each endpoint has a list of its own, and the
// consumer takes a whole list at a time: producers do not wait for each other, and a burst of items
// wakes the consumer once. Endpoints keep their queue alive.
#ifndef MODULE_CORE_QUEUE_H_
#define MODULE_CORE_QUEUE_H_

#include <deque>
#include <memory>
#include <utility>
#include <vector>

#include "interfaces/module/core/counting.h"
#include "platform/com/com_object.h"
#include "platform/core/lock.h"
#include "platform/system/waits.h"

namespace Vrel {

namespace Geocoding {

template <class T>
class CMultiProducerSingleConsumerQueue final : public CReferenceCountedBase {
  struct Store {
    HmCriticalSection lock;
    std::vector<T> items;
    bool is_closed = false;
  };

 public:
  class COutputEndpoint final : public CReferenceCountedBase {
   public:
    // Any thread. E_OUTOFMEMORY, or E_ABORT for a closed queue.
    HRESULT Push(T item) {
      HmAutoLock guard(store_.lock);
      if (store_.is_closed) return E_ABORT;
      const bool was_empty = store_.items.empty();
      const HRESULT hr = Guard([&] { store_.items.push_back(std::move(item)); });
      if (was_empty && Succeeded(hr)) queue_->has_items_.Set();
      return hr;
    }

   private:
    template <class U, class... Args>
    friend CRefHandle<U> MakeCounted(Args&&... args);
    COutputEndpoint(CMultiProducerSingleConsumerQueue* queue, Store& store)
        : queue_(queue), store_(store) {}

    const CRefHandle<CMultiProducerSingleConsumerQueue> queue_;
    Store& store_;
  };

  // Once `stop` is set, which outlives the queue, Pop waits for nothing more.
  explicit CMultiProducerSingleConsumerQueue(HmEvent* stop = nullptr) : stop_(stop) {}

  // Throws std::bad_alloc.
  CRefHandle<COutputEndpoint> CreateOutputEndpoint() {
    HmAutoLock guard(lock_);
    Store& store = stores_.emplace_back();
    store.is_closed = is_closed_;
    return MakeCounted<COutputEndpoint>(this, store);
  }

  // One thread only. S_OK with the oldest item; S_FALSE when the time has passed without one, or
  // the queue was stopped and is empty; else E_OUTOFMEMORY.
  HRESULT Pop(uint32_t milliseconds, T* out) {
    return Guard([&] {
      while (taken_.empty()) {
        if (HRESULT hr = Wait(milliseconds); hr != S_OK) return hr;
        TakeAll();  // nothing, when an earlier walk has had it already
      }
      std::vector<T>& items = taken_.front();
      *out = std::move(items[next_]);
      if (++next_ == items.size()) {
        taken_.pop_front();
        next_ = 0;
      }
      return S_OK;
    });
  }

  // For a consumer that ends: nothing more comes in. What is there can still be taken.
  void Close() {
    HmAutoLock guard(lock_);
    is_closed_ = true;
    for (Store& store : stores_) {
      HmAutoLock store_guard(store.lock);
      store.is_closed = true;
    }
  }

 private:
  static constexpr uint32_t kLastItemsMs = 2;  // what was pushed just before the stop

  // S_OK when there may be items.
  HRESULT Wait(uint32_t milliseconds) {
    HmWaitable* const events[] = {&has_items_, stop_};
    int32_t result = HmKernel::WaitAny({events, stop_ ? 2u : 1u}, milliseconds);
    if (result == 1) result = HmKernel::Wait(has_items_, kLastItemsMs);
    return result == 0 ? S_OK : S_FALSE;
  }

  void TakeAll() {
    HmAutoLock guard(lock_);
    for (Store& store : stores_) {
      std::vector<T>& items = taken_.emplace_back();
      {
        HmAutoLock store_guard(store.lock);
        items.swap(store.items);
      }
      if (items.empty()) taken_.pop_back();
    }
  }

  HmEvent has_items_{/*manual_reset=*/false};
  HmEvent* const stop_;
  HmCriticalSection lock_;    // of the next two, and taken before that of a store
  std::deque<Store> stores_;  // of the endpoints, in the order of their making
  bool is_closed_ = false;
  std::deque<std::vector<T>> taken_;  // the consumer's; no list is empty
  size_t next_ = 0;                   // in the first list
};

}  // namespace Geocoding

}  // namespace Vrel

#endif  // MODULE_CORE_QUEUE_H_
