#include "composite/participant_worker.h"

namespace Vrel {

ParticipantWorker::ParticipantWorker() {
  const auto queue = Geocoding::MakeCounted<Queue>(&end_);
  requests_ = queue->CreateOutputEndpoint();
  Check(Geocoding::CThread::Start([queue] { return Work(queue.Get()); }, &thread_));
}

ParticipantWorker::~ParticipantWorker() {
  end_.Set();
  thread_->Join();
}

HRESULT ParticipantWorker::Work(Queue* queue) {
  CGeocodingTaskI* task = nullptr;
  const auto run = [&](HRESULT refused) {
    STaskCompletion* completion = task->completion_;
    task->Run(refused);
    completion->Finish();  // from here on the task may be gone
  };
  HRESULT hr;
  while ((hr = queue->Pop(HmKernel::kInfinite, &task)) == S_OK) run(S_OK);
  if (hr == S_FALSE) return S_OK;  // the end, and nothing is left

  // The queue has failed. Whoever waits for a task gets an answer, and nothing new comes in.
  queue->Close();
  while (queue->Pop(0, &task) == S_OK) run(hr);
  return hr;
}

HRESULT STaskCompletion::Post(ParticipantWorker& worker, CGeocodingTaskI* task) {
  task->completion_ = this;
  pending_.fetch_add(1, std::memory_order_relaxed);
  const HRESULT hr = worker.requests_->Push(task);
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
