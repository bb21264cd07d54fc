#include "locators/file/batch_workers.h"

#include <chrono>

#include "platform/com/com_object.h"

namespace Vrel {

BatchWorkers::BatchWorkers(size_t count) : BatchWorkers() {
  threads_.resize(count);
  for (size_t worker = 0; worker < count; ++worker) {
    Check(Geocoding::CThread::Start(
        [this, worker] {
          Serve(worker);
          return S_OK;
        },
        &threads_[worker]));
  }
}

BatchWorkers::~BatchWorkers() {
  {
    std::lock_guard lock(lock_);
    is_over_ = true;
  }
  begins_.notify_all();
  threads_.clear();  // waits
}

void BatchWorkers::Run(const std::function<void(size_t worker)>& work,
                       const std::function<void()>& meanwhile) {
  std::unique_lock lock(lock_);
  ++run_;
  work_ = &work;
  working_ = size();
  begins_.notify_all();
  while (!ends_.wait_for(lock, std::chrono::milliseconds(500), [this] { return working_ == 0; })) {
    lock.unlock();
    meanwhile();
    lock.lock();
  }
}

void BatchWorkers::Serve(size_t worker) {
  std::unique_lock lock(lock_);
  for (uint64_t done = 0;;) {
    begins_.wait(lock, [&] { return is_over_ || run_ != done; });
    if (is_over_) return;
    done = run_;
    lock.unlock();
    (*work_)(worker);
    lock.lock();
    if (--working_ == 0) ends_.notify_one();
  }
}

}  // namespace Vrel
