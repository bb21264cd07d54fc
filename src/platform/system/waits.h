// Events, semaphores, mutexes, threads, and waiting for them.
//
//   HmEvent done(/*manual_reset=*/true, /*initially_set=*/false);
//   if (HmKernel::Wait(done, 500) == HmKernel::kTimeout) …
//
// Unnamed objects live in the process and can be waited for together. Named ones live between the
// processes of one user, exactly as long as a process holds them, and are waited for one at a time.
// Destroying an object that another thread still waits for is a fault of the caller, except: a
// waiter may destroy an unnamed event as soon as its wait has returned.
#ifndef PLATFORM_SYSTEM_WAITS_H_
#define PLATFORM_SYSTEM_WAITS_H_

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <span>

#include "platform/system/errors.h"

namespace waits_detail {
struct Core;  // the state that waiters and setters share
}

// What can be waited for: HmEvent, HmSemaphore, HmMutex, HmThread.
class HmWaitable {
 public:
  virtual ~HmWaitable();
  HmWaitable(const HmWaitable&) = delete;
  HmWaitable& operator=(const HmWaitable&) = delete;

 protected:
  HmWaitable();
  friend class HmKernel;
  std::shared_ptr<waits_detail::Core> core_;
};

// The result of a wait is the index of the object that ended it (0 for a single one).
class HmKernel {
 public:
  enum Result : int32_t { kTimeout = -1, kFailed = -2 };  // kFailed: see LastError
  static constexpr uint32_t kInfinite = 0xFFFFFFFF;

  static int32_t Wait(HmWaitable& object, uint32_t milliseconds);
  // The first of the list that is set wins; only that one is consumed.
  static int32_t WaitAny(std::span<HmWaitable* const> objects, uint32_t milliseconds);
  // 0 when all are set; automatic events are consumed only then. An empty list fails with 87.
  static int32_t WaitAll(std::span<HmWaitable* const> objects, uint32_t milliseconds);
  // Of a named object: 0 made or opened, 183 it existed already (a success), 2 it does not exist,
  // any other is a failure.
  static uint32_t Status(const HmWaitable& object);
};

struct OpenExisting {};  // chooses the constructor that opens a named object and never makes one

class HmEvent : public HmWaitable {
 public:
  // A named event that exists keeps its state and kind. A null name makes an unnamed one.
  explicit HmEvent(bool manual_reset, bool initially_set = false, const char16_t* name = nullptr);
  HmEvent(OpenExisting, const char16_t* name);
  // Manual: stays set and frees all waiters; automatic: frees one waiter, or the next to come.
  // Setting twice is setting once. Touches nothing of the event after waking anybody.
  bool Set();
  bool Reset();
};

class HmSemaphore : public HmWaitable {
 public:
  HmSemaphore(uint32_t initial, uint32_t maximum, const char16_t* name = nullptr);
  HmSemaphore(OpenExisting, const char16_t* name);
  bool Release(uint32_t count = 1);  // false above the maximum, the count then stays
};

// The holder may take it again. When the holder died, the next one gets it.
class HmMutex : public HmWaitable {
 public:
  explicit HmMutex(const char16_t* name = nullptr, bool initially_held = false);
  HmMutex(OpenExisting, const char16_t* name);
  ~HmMutex() override;  // releases what this thread holds
  bool Release();       // by the holding thread; false for any other
};

class HmThreadHandler {
 public:
  virtual ~HmThreadHandler() = default;
  virtual int32_t ThreadHandlerProc() = 0;  // → exit code
};

// Nothing runs before Resume. One that was never resumed counts as ended. Destroying the object
// neither stops the thread nor waits for it.
class HmThread : public HmWaitable {
 public:
  using Procedure = int32_t (*)(void* argument);
  HmThread(Procedure procedure, void* argument);
  explicit HmThread(HmThreadHandler* handler);  // belongs to its maker and outlives the thread
  int32_t Resume();          // 0, or the system's error number (155 is then the last error for 11)
  int32_t ExitCode() const;  // after the end
};

uint32_t CurrentThreadId();  // used again after a thread's end

#endif  // PLATFORM_SYSTEM_WAITS_H_
