// Threads that do many things of one kind together, and sleep until there are more.
//
//   ThreadPool pool(4);                            // the caller and three others
//   pool.Run(engines.size(), [&](uint32_t i) { engines[i].Search(request, &found[i]); });
#ifndef MODULE_DIAG_THREAD_POOL_H_
#define MODULE_DIAG_THREAD_POOL_H_

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>
#include <vector>

#include "module/diag/thread.h"
#include "platform/com/com_object.h"

namespace Vrel {

class ThreadPool {
 public:
  using Body = std::function<void(uint32_t item)>;

  // Throws the StatusError of a thread that cannot start.
  explicit ThreadPool(uint32_t threads);
  ~ThreadPool() { Stop(); }
  ThreadPool(const ThreadPool&) = delete;
  ThreadPool& operator=(const ThreadPool&) = delete;

  // Calls `body` for each item below `count`, on the threads and on the caller's. Returns when all
  // calls have. After one that threw no more items are begun, and the failure of the lowest item is
  // thrown as a StatusError, with what was said about it on its thread. One caller at a time.
  void Run(uint32_t count, const Body& body);

 private:
  void Work();
  void TakeItems();
  void Stop();

  std::mutex lock_;
  std::condition_variable work_, done_;
  bool stop_ = false;
  uint32_t busy_ = 0;    // threads that take items
  uint32_t failed_ = 0;  // the lowest item that did
  HRESULT failure_ = S_OK;
  ComPtr<IErrorInfo> reason_;
  const Body* body_ = nullptr;
  uint32_t count_ = 0;
  std::atomic<uint32_t> next_ = 0;  // item that nobody has taken yet

  std::vector<Geocoding::CRefHandle<Geocoding::CThread>> threads_;
};

}  // namespace Vrel

#endif  // MODULE_DIAG_THREAD_POOL_H_
