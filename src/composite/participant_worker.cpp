#include "composite/participant_worker.h"

namespace Vrel {

ParticipantWorker::~ParticipantWorker() {
  end_.Set();
  if (thread_) thread_->Join();
}

bool ParticipantWorker::RunHere(CGeocodingTaskI* task) {
  const std::unique_lock running(running_, std::try_to_lock);
  if (running) task->Run(S_OK);
  return running.owns_lock();
}

HRESULT ParticipantWorker::Push(CGeocodingTaskI* task) {
  std::lock_guard lock(lock_);
  if (!has_thread_) {
    const HRESULT hr = Geocoding::CThread::Start([this] { return Work(); }, &thread_);
    if (Failed(hr)) return hr;
    has_thread_ = true;
  }
  return requests_->Push(task);
}

HRESULT ParticipantWorker::Work() {
  constexpr uint32_t kIdleMs = 100;
  CGeocodingTaskI* task = nullptr;
  const auto run = [&](HRESULT refused) {
    STaskCompletion* completion = task->completion_;
    {
      std::lock_guard running(running_);
      task->Run(refused);
    }
    completion->Finish();  // from here on the task may be gone
  };
  HRESULT hr;
  do {
    while ((hr = queue_->Pop(kIdleMs, &task)) == S_OK) run(S_OK);
    if (Failed(hr)) break;
    std::unique_lock lock(lock_);
    hr = queue_->Pop(0, &task);  // what was posted meanwhile
    has_thread_ = hr == S_OK;
    lock.unlock();
    if (hr == S_OK) run(S_OK);
  } while (hr == S_OK);
  if (hr == S_FALSE) return S_OK;

  // The queue has failed. All waiting tasks are refused, and no new ones are taken.
  queue_->Close();
  while (queue_->Pop(0, &task) == S_OK) run(hr);
  return hr;
}

HRESULT STaskCompletion::Post(ParticipantWorker& worker, CGeocodingTaskI* task) {
  task->completion_ = this;
  pending_.fetch_add(1, std::memory_order_relaxed);
  const HRESULT hr = worker.Push(task);
  if (Failed(hr)) Finish();
  return hr;
}

void STaskCompletion::Finish() {
  if (pending_.fetch_sub(1, std::memory_order_acq_rel) == 1) done_.Set();
}

void STaskCompletion::Wait() {
  if (has_waited_) return;
  has_waited_ = true;
  Finish();  // the poster's own
  HmKernel::Wait(done_, HmKernel::kInfinite);
}

}  // namespace Vrel
