// The threads of a locator's batches: started once, then kept for the next batch.
//
//   BatchWorkers workers(8);
//   workers.Run([&](size_t worker) { … }, [&] { ReportProgress(); });
#ifndef LOCATORS_FILE_BATCH_WORKERS_H_
#define LOCATORS_FILE_BATCH_WORKERS_H_

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>
#include <vector>

#include "module/diag/thread.h"

namespace Vrel {

class BatchWorkers {
 public:
  // Throws a StatusError when a thread cannot be started, and then leaves none.
  explicit BatchWorkers(size_t count);
  ~BatchWorkers();
  BatchWorkers(const BatchWorkers&) = delete;
  BatchWorkers& operator=(const BatchWorkers&) = delete;

  size_t size() const { return threads_.size(); }

  // Every thread does `work` once; workers count from 0. Returns when the last one has done it, and
  // calls `meanwhile` on the calling thread twice a second until then. Neither may throw.
  void Run(const std::function<void(size_t worker)>& work, const std::function<void()>& meanwhile);

 private:
  BatchWorkers() = default;
  void Serve(size_t worker);

  std::mutex lock_;
  std::condition_variable begins_, ends_;
  uint64_t run_ = 0;
  const std::function<void(size_t)>* work_ = nullptr;  // of that run
  size_t working_ = 0;
  bool is_over_ = false;
  std::vector<Geocoding::CRefHandle<Geocoding::CThread>> threads_;
};

}  // namespace Vrel

#endif  // LOCATORS_FILE_BATCH_WORKERS_H_
