// Events, semaphores, mutexes, and waiting for them.
//
//   HmEvent done(/*manual_reset=*/true);
//   if (HmKernel::Wait(done, 500) == HmKernel::kTimeout) …
//
// Events without a name live in the process. Named objects live between the processes of one user, as
// long as any process holds them. All names share one name space: a name of another kind fails with 6.
//
// Destroying an object that another thread still waits for is a fault of the caller; a waiter may
// destroy an event as soon as its wait has returned, even while the thread that set it is still in
// Set.
#ifndef PLATFORM_SYSTEM_WAITS_H_
#define PLATFORM_SYSTEM_WAITS_H_

#include <cstdint>
#include <memory>

#include "platform/system/errors.h"

namespace Vrel {

// What can be waited for: HmEvent, HmSemaphore, HmMutex.
class HmWaitable {
 public:
  virtual ~HmWaitable() = default;
  HmWaitable(const HmWaitable&) = delete;
  HmWaitable& operator=(const HmWaitable&) = delete;
  struct Core;

 protected:
  explicit HmWaitable(std::shared_ptr<Core> core) : core_(std::move(core)) {}
  friend class HmKernel;
  const std::shared_ptr<Core> core_;
};

class HmKernel {
 public:
  // 0 when the object was set. kFailed: see LastError.
  enum Result : int32_t { kTimeout = -1, kFailed = -2 };
  static constexpr uint32_t kInfinite = 0xFFFFFFFF;

  // 0 only asks. Waiting for an object without a name never fails.
  static int32_t Wait(HmWaitable& object, uint32_t milliseconds);
  // Of a named object: 0 it was made or opened, 183 it existed already (a success), 2 it does not
  // exist, any other is a failure.
  static uint32_t Status(const HmWaitable& object);
};

class HmEvent : public HmWaitable {
 public:
  // With a name, an event that exists already is taken with its state and kind as they are.
  explicit HmEvent(bool manual_reset, bool initially_set = false, const char16_t* name = nullptr);
  // Only opens: HmKernel::Status is 2 when no process holds an event of that name.
  explicit HmEvent(const char16_t* name);
  // Manual: stays set and frees all waiters; automatic: frees one waiter, or the next to come.
  // Setting twice is setting once.
  bool Set();
  bool Reset();
};

// Counts permits. HmKernel::Wait takes one.
class HmSemaphore : public HmWaitable {
 public:
  // One that exists already keeps its count.
  HmSemaphore(uint32_t count, uint32_t maximum, const char16_t* name);
  bool Release(uint32_t count);  // false above the maximum; the count then stays
};

// The holder may take it again. When the holder died, the next one gets it. Destroying the object
// releases what this thread took through it.
class HmMutex : public HmWaitable {
 public:
  explicit HmMutex(const char16_t* name);  // opened, or made; see HmKernel::Status
  bool Release();                          // by the holding thread; false for any other
};

uint32_t CurrentThreadId();  // used again after a thread's end

}  // namespace Vrel

#endif  // PLATFORM_SYSTEM_WAITS_H_
