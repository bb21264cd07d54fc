// A worker thread whose end is always waited for, also when an owner leaves by an exception.
//
//   CRefHandle<CThread> worker;
//   Check(CThread::Start([this] { LoadIndex(); }, &worker));
//   …
//   worker->Join();
//
// Releasing the last reference waits until the routine has returned, so an owner first makes it
// return. The routine itself must not hold a reference to its thread.
#ifndef MODULE_DIAG_THREAD_H_
#define MODULE_DIAG_THREAD_H_

#include <functional>
#include <mutex>
#include <thread>

#include "interfaces/module/core/counting.h"
#include "platform/com/com.h"
#include "platform/system/process.h"
#include "platform/system/waits.h"

namespace Vrel {

namespace Geocoding {

class CThread final : public CReferenceCountedBase {
 public:
  // The routine is dropped at its end, which may be an exception. A failure starts nothing and leaves
  // `out` as it was: E_OUTOFMEMORY, 0x8007009B when the system allows no further thread, else E_FAIL.
  static HRESULT Start(std::function<void()> body, CRefHandle<CThread>* out);

  // Waits for the end. Returns at once when called again, and for a thread that a fork left behind.
  void Join();
  HmWaitable& Handle() { return ended_; }  // set at the end

 private:
  template <class T, class... Args>
  friend CRefHandle<T> MakeCounted(Args&&... args);
  CThread() = default;
  ~CThread() override;

  const uint32_t fork_ = ForkCount();
  HmEvent ended_{/*manual_reset=*/true};
  std::mutex joining_;  // guards the next one
  std::thread thread_;
};

}  // namespace Geocoding

// An object with threads that wait for work. A process that was forked has none of them: there the
// holder is empty, so that its owner makes the object anew. The old one is left as it is, since its
// end would wait for the threads.
//
//   if (!workers_.Get()) workers_.Make(8);
template <class T>
class ThreadsHolder {
 public:
  ThreadsHolder() = default;
  ~ThreadsHolder() { Reset(); }
  ThreadsHolder(const ThreadsHolder&) = delete;
  ThreadsHolder& operator=(const ThreadsHolder&) = delete;

  T* Get() const { return fork_ == ForkCount() ? object_ : nullptr; }
  template <class... Args>
  void Make(Args&&... args) {
    Reset();
    object_ = new T(std::forward<Args>(args)...);
    fork_ = ForkCount();
  }
  void Reset() {
    delete Get();
    object_ = nullptr;
  }

 private:
  T* object_ = nullptr;
  uint32_t fork_ = 0;
};

}  // namespace Vrel

#endif  // MODULE_DIAG_THREAD_H_
