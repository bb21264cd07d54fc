#include "composite/participant_worker.h"

namespace Vrel {

ParticipantWorker::~ParticipantWorker() {
  const std::lock_guard guard(lock_);
  has_ended_ = true;
  changes_.notify_all();
}

void ParticipantWorker::Start(std::function<void()> task) {
  std::unique_lock guard(lock_);
  changes_.wait(guard, [&] { return !task_; });
  if (!has_thread_) {
    has_thread_ = Succeeded(Geocoding::CThread::Start([this] { Work(); }, &thread_));
  }
  if (!has_thread_) {
    guard.unlock();
    return task();
  }
  task_ = std::move(task);
  changes_.notify_all();
}

void ParticipantWorker::Wait() {
  std::unique_lock guard(lock_);
  changes_.wait(guard, [&] { return !task_; });
}

void ParticipantWorker::Work() {
  constexpr std::chrono::milliseconds kIdle(100);
  std::unique_lock guard(lock_);
  while (changes_.wait_for(guard, kIdle, [&] { return task_ || has_ended_; }) && task_) {
    guard.unlock();
    task_();  // nobody changes it meanwhile
    guard.lock();
    task_ = nullptr;
    changes_.notify_all();
  }
  has_thread_ = false;
}

}  // namespace Vrel
