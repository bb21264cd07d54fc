// Threads that help with one search of compound keys at a time, and sleep between them.
//
//   CGGMDArraySearchPool pool(4);                  // the caller and three others
//   const bool done = pool.Run(parts.size(), [&](uint32_t i) { Search(parts[i]); });
//   if (!done) …                                   // it serves another search: go alone
#ifndef INDEX_STRUCTURES_RELATIONSHIP_GG_MD_ARRAY_SEARCH_POOL_H_
#define INDEX_STRUCTURES_RELATIONSHIP_GG_MD_ARRAY_SEARCH_POOL_H_

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <exception>
#include <functional>
#include <mutex>
#include <vector>

#include "module/diag/thread.h"

namespace Vrel {

class CGGMDArraySearchPool {
 public:
  using Body = std::function<void(uint32_t item)>;

  // Throws CNotSupportedException when the system gives no such thread.
  explicit CGGMDArraySearchPool(uint32_t threads);
  ~CGGMDArraySearchPool() { Stop(); }
  CGGMDArraySearchPool(const CGGMDArraySearchPool&) = delete;
  CGGMDArraySearchPool& operator=(const CGGMDArraySearchPool&) = delete;

  // Calls `body` for each item below `count`, on the threads and on the caller's. Returns when all
  // calls have; if one threw, throws the same. False when the threads are busy: nothing is called.
  bool Run(uint32_t count, const Body& body);

 private:
  void Work();
  void TakeItems();
  void Stop();

  std::mutex run_lock_;  // held by the search that is served

  std::mutex lock_;
  std::condition_variable work_, done_;
  bool stop_ = false;
  uint32_t busy_ = 0;  // threads that take items
  std::exception_ptr failure_;
  const Body* body_ = nullptr;
  uint32_t count_ = 0;
  std::atomic<uint32_t> next_ = 0;  // item that nobody has taken yet

  std::vector<Geocoding::CRefHandle<Geocoding::CThread>> threads_;
};

}  // namespace Vrel

#endif  // INDEX_STRUCTURES_RELATIONSHIP_GG_MD_ARRAY_SEARCH_POOL_H_
