/*
 * Run publishes a body and a count, wakes the workers and takes items beside them. Raising one
 * shared counter claims an item, so none runs twice. Run ends only when no worker is busy, since
 * they reach the body by pointer.
 */
#include "module/diag/thread_pool.h"

namespace Vrel {

using Geocoding::CThread;

ThreadPool::ThreadPool(uint32_t threads) {
  // The caller is one of them: 4 starts three, 0 or 1 none.
  threads_.resize(threads > 1 ? threads - 1 : 0);
  for (auto& thread : threads_) {
    if (HRESULT hr = CThread::Start([this] { Work(); }, &thread); Failed(hr)) {
      // The destructor does not run after this throw, and joining workers that still sleep would
      // never end.
      Stop();
      throw StatusError{hr};
    }
  }
}

void ThreadPool::Stop() {
  {
    std::lock_guard guard(lock_);
    stop_ = true;
  }
  work_.notify_all();
  threads_.clear();  // waits for them
}

void ThreadPool::Work() {
  std::unique_lock guard(lock_);
  for (;;) {
    work_.wait(guard, [this] { return stop_ || next_ < count_; });
    if (stop_) return;
    ++busy_;
    guard.unlock();
    TakeItems();
    guard.lock();
    if (--busy_ == 0) done_.notify_all();
  }
}

void ThreadPool::Run(uint32_t count, const Body& body) {
  {
    std::lock_guard guard(lock_);
    failure_ = S_OK;
    body_ = &body;
    next_ = 0;
    count_ = count;
  }
  work_.notify_all();
  TakeItems();
  std::unique_lock guard(lock_);
  done_.wait(guard, [this] { return busy_ == 0; });
  if (Succeeded(failure_)) return;
  SetErrorInfo(reason_.Get());
  throw StatusError{failure_};
}

void ThreadPool::TakeItems() {
  for (uint32_t item; (item = next_++) < count_;) {
    const HRESULT hr = Guard([&] { (*body_)(item); });
    if (Succeeded(hr)) continue;
    std::lock_guard guard(lock_);
    next_ = count_;
    // Items begin in ascending order, so a lower one may fail later: 3 replaces 5, but 7 does not.
    if (Failed(failure_) && failed_ < item) continue;
    failed_ = item;
    failure_ = hr;
    GetErrorInfo(reason_.Out());
  }
}

}  // namespace Vrel
