// The thread on which a participant of a composite locator answers, so that all participants can do so
// at the same time.
//
//   for (ParticipantWorker* each : others) each->Start([&] { … });
//   … what the calling thread does meanwhile …
//   for (ParticipantWorker* each : others) each->Wait();
#ifndef COMPOSITE_PARTICIPANT_WORKER_H_
#define COMPOSITE_PARTICIPANT_WORKER_H_

#include <condition_variable>
#include <functional>
#include <mutex>

#include "module/diag/thread.h"

namespace Vrel {

class ParticipantWorker {
 public:
  ParticipantWorker() = default;
  ~ParticipantWorker();  // waits until the task has run
  ParticipantWorker(const ParticipantWorker&) = delete;
  ParticipantWorker& operator=(const ParticipantWorker&) = delete;

  // Runs the task, which must not throw, when the one before it is done. The worker's thread begins with
  // the first one and ends when none has come for a while; where the system allows no further thread, the
  // calling one runs the task.
  void Start(std::function<void()> task);
  void Wait();  // until it has run

 private:
  void Work();

  std::mutex lock_;  // of what follows
  std::condition_variable changes_;
  std::function<void()> task_;  // empty: nothing to do
  bool has_ended_ = false;
  bool has_thread_ = false;
  Geocoding::CRefHandle<Geocoding::CThread> thread_;  // the last one, which is waited for at first
};

}  // namespace Vrel

#endif  // COMPOSITE_PARTICIPANT_WORKER_H_
