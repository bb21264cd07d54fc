// The thread on which a participant of a composite locator works, so that all participants answer a
// request at the same time. One of them can do so on the thread that asks.
//
//   struct Count final : CGeocodingTaskI {
//     void Run(HRESULT refused) override { … }
//   };
//   Count tasks[2];                          // live until the completion has waited
//   STaskCompletion completion;
//   for (Count& task : tasks) completion.Post(worker, &task);
//   completion.Wait();                       // also done by its destructor
#ifndef COMPOSITE_PARTICIPANT_WORKER_H_
#define COMPOSITE_PARTICIPANT_WORKER_H_

#include <atomic>
#include <mutex>

#include "module/core/queue.h"
#include "module/diag/thread.h"

namespace Vrel {

class STaskCompletion;

// A piece of work for one participant: one request, or its part of a batch.
class CGeocodingTaskI {
 public:
  // On the worker's thread, exactly once. S_OK, or why the worker can do no more work: then the
  // task only keeps the failure.
  virtual void Run(HRESULT refused) = 0;

 protected:
  ~CGeocodingTaskI() = default;

 private:
  friend class STaskCompletion;
  friend class ParticipantWorker;
  STaskCompletion* completion_ = nullptr;
};

// Runs one task after another, in the order in which they were posted, from any thread. Its own
// thread starts with the first of them, and ends when none has come for a while.
class ParticipantWorker {
 public:
  ParticipantWorker() = default;
  ~ParticipantWorker();  // waits until all posted tasks have run
  ParticipantWorker(const ParticipantWorker&) = delete;
  ParticipantWorker& operator=(const ParticipantWorker&) = delete;

  // Runs the task on the calling thread. False, and nothing is done, while another one is running.
  bool RunHere(CGeocodingTaskI* task);

 private:
  friend class STaskCompletion;
  using Queue = Geocoding::CMultiProducerSingleConsumerQueue<CGeocodingTaskI*>;
  HRESULT Push(CGeocodingTaskI* task);
  HRESULT Work();

  HmEvent end_{/*manual_reset=*/true};
  const Geocoding::CRefHandle<Queue> queue_ = Geocoding::MakeCounted<Queue>(&end_);
  const Geocoding::CRefHandle<Queue::COutputEndpoint> requests_ = queue_->CreateOutputEndpoint();
  std::mutex running_;  // held while a task runs
  std::mutex lock_;     // of what follows, and held while a task is posted
  bool has_thread_ = false;
  Geocoding::CRefHandle<Geocoding::CThread> thread_;  // the last one
};

// Waits for a group of tasks at once: the last one to finish wakes the waiting thread.
class STaskCompletion {
 public:
  STaskCompletion() = default;
  ~STaskCompletion() { Wait(); }
  STaskCompletion(const STaskCompletion&) = delete;
  STaskCompletion& operator=(const STaskCompletion&) = delete;

  // A failure has not taken the task.
  HRESULT Post(ParticipantWorker& worker, CGeocodingTaskI* task);
  void Wait();  // nothing may be posted afterwards

 private:
  friend class ParticipantWorker;
  void Finish();

  std::atomic<uint32_t> pending_{1};  // one for the poster, until it waits
  HmEvent done_{/*manual_reset=*/true};
  bool has_waited_ = false;
};

}  // namespace Vrel

#endif  // COMPOSITE_PARTICIPANT_WORKER_H_
