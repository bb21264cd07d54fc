// The threads of one batch: as many as its rows keep busy. The heap of a thread stays large after
// the thread has ended, so a new worker starts only when rows arrive without a wait, and a worker
// ends when it mostly waits while others do, too.
//
//   BatchWorkers workers(8, [&](BatchWorkers::Worker& worker) {
//     while (worker.TakeRow([&] { return ReadRow(); })) … match it with context `worker.number` …
//   });
//   workers.Run([&] { ReportProgress(); });
#ifndef LOCATORS_FILE_BATCH_WORKERS_H_
#define LOCATORS_FILE_BATCH_WORKERS_H_

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>
#include <vector>

#include "module/diag/thread.h"

namespace Vrel {

class BatchWorkers {
 public:
  class Worker {
   public:
    const size_t number;  // from 0 on; no two at a time have the same

    // Returns whether `read` has found a row, and false also when this worker should end. May start
    // another worker, unless the batches of this process keep all processors busy.
    bool TakeRow(const std::function<bool()>& read);

   private:
    friend class BatchWorkers;
    Worker(BatchWorkers* all, size_t number) : number(number), all_(all) {}
    bool MostlyWaits(std::chrono::steady_clock::time_point now);

    BatchWorkers* const all_;
    std::chrono::steady_clock::time_point since_ = std::chrono::steady_clock::now();
    std::chrono::steady_clock::duration waited_{};  // since then
    bool is_spare_ = false;
  };

  // Each worker does `work`, which must not throw. There are at most `most`, and always one.
  BatchWorkers(size_t most, std::function<void(Worker&)> work);
  BatchWorkers(const BatchWorkers&) = delete;
  BatchWorkers& operator=(const BatchWorkers&) = delete;

  // Returns when all workers are done, and calls `meanwhile` on the calling thread twice a second
  // until then. It must not throw. Throws a StatusError when no thread can be started.
  void Run(const std::function<void()>& meanwhile);

 private:
  using Clock = std::chrono::steady_clock;
  static constexpr std::chrono::milliseconds kWait{1};  // far longer than it takes to read a row
  static constexpr std::chrono::milliseconds kLongWait{100};
  // The shortest period over which waiting is compared with work. All workers wait while a table
  // reads its next page of rows: one that ended for that would be started again at once.
  static constexpr std::chrono::milliseconds kSpell{20};

  static std::atomic<uint32_t> busy_;  // workers of all batches that have a row

  HRESULT Start();
  void Work(size_t number);
  bool BeginReading(Clock::time_point now);  // false: others have been waiting for a while
  bool EndReading(bool has_row);             // whether others still wait

  const std::function<void(Worker&)> work_;
  const uint32_t processors_;

  std::mutex starting_;  // held while a thread starts
  std::mutex lock_;      // of what follows, but for the threads
  std::condition_variable ends_;
  bool is_over_ = false;  // there are no more rows
  uint32_t readers_ = 0;
  Clock::time_point waiting_since_;  // when the first of them came, or the last row
  std::vector<size_t> free_;         // numbers
  // By the workers' numbers, those that have ended included. Changed only under `starting_`. The
  // destructor waits for all.
  std::vector<Geocoding::CRefHandle<Geocoding::CThread>> threads_;
};

}  // namespace Vrel

#endif  // LOCATORS_FILE_BATCH_WORKERS_H_
