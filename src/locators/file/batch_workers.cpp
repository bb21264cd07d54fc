#include "locators/file/batch_workers.h"

#include "platform/com/com_object.h"
#include "platform/system/process.h"

namespace Vrel {

std::atomic<uint32_t> BatchWorkers::busy_ = 0;

BatchWorkers::BatchWorkers(size_t most, std::function<void(Worker&)> work)
    : work_(std::move(work)), processors_(ProcessorCount()), threads_(most) {
  while (most > 0) free_.push_back(--most);
}

void BatchWorkers::Run(const std::function<void()>& meanwhile) {
  Check(Start());
  std::unique_lock lock(lock_);
  const auto are_done = [this] { return free_.size() == threads_.size(); };
  while (!ends_.wait_for(lock, std::chrono::milliseconds(500), are_done)) {
    const bool all_match = readers_ == 0;
    lock.unlock();
    meanwhile();
    if (all_match && busy_ < processors_) Start();  // rows may have arrived while all match
    lock.lock();
  }
}

// On a busy machine a thread is slow to start: meanwhile the other workers go on, and none of them
// starts another one.
HRESULT BatchWorkers::Start() {
  const std::unique_lock starting(starting_, std::try_to_lock);
  if (!starting) return S_OK;
  std::unique_lock lock(lock_);
  if (free_.empty() || is_over_) return S_OK;
  const size_t number = free_.back();
  free_.pop_back();
  lock.unlock();
  const HRESULT hr = Geocoding::CThread::Start(
      [this, number] {
        Work(number);
        return S_OK;
      },
      &threads_[number]);
  if (Failed(hr)) {
    lock.lock();
    free_.push_back(number);
  }
  return hr;
}

void BatchWorkers::Work(size_t number) {
  Worker worker(this, number);
  ++busy_;
  work_(worker);
  --busy_;
  std::lock_guard lock(lock_);
  free_.push_back(number);
  if (free_.size() == threads_.size()) ends_.notify_one();
}

// A worker ends only while others are reading, so the last one always stays.
bool BatchWorkers::Worker::TakeRow(const std::function<bool()>& read) {
  const Clock::time_point start = Clock::now();
  if (is_spare_ || !all_->BeginReading(start)) return false;
  --busy_;
  const bool has_row = read();
  const uint32_t busy = ++busy_;
  const Clock::time_point end = Clock::now();
  const bool others_wait = all_->EndReading(has_row);
  waited_ += end - start;
  is_spare_ = MostlyWaits(end) && others_wait;
  if (has_row && end - start < kWait && !others_wait && busy < all_->processors_) {
    all_->Start();  // a failure is ignored: the batch goes on with the workers it has
  }
  return has_row;
}

bool BatchWorkers::Worker::MostlyWaits(Clock::time_point now) {
  const Clock::duration spell = now - since_;
  if (spell < kSpell) return false;
  const bool mostly_waits = waited_ > spell / 2;
  since_ = now;
  waited_ = {};
  return mostly_waits;
}

bool BatchWorkers::BeginReading(Clock::time_point now) {
  std::lock_guard lock(lock_);
  if (readers_ == 0) waiting_since_ = now;
  if (now - waiting_since_ > kLongWait) return false;
  ++readers_;
  return true;
}

bool BatchWorkers::EndReading(bool has_row) {
  std::lock_guard lock(lock_);
  is_over_ |= !has_row;
  waiting_since_ = Clock::now();
  return --readers_ > 0;
}

}  // namespace Vrel
