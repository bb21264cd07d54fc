#include "platform/system/waits.h"

#include <pthread.h>
#ifdef __SANITIZE_THREAD__
#include <sanitizer/tsan_interface.h>
#endif
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <ctime>
#include <functional>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

#include "platform/system/named_area.h"

namespace Vrel {

namespace waits_detail {

// How it works: one lock guards the state of all events and threads and the lists of those who wait
// for them. Who sets an object looks at its waiters in the order in which they came and ends each
// wait that can end now: takes what it waits for, takes it off all lists and wakes it. So nothing
// is lost when an event is reset at once, and a waiter that returns has nobody left who knows it.

struct Waiter {
  std::span<const std::shared_ptr<Core>> objects;
  bool all;
  int32_t result = HmKernel::kTimeout;  // any other: the wait has ended
  std::condition_variable wake = {};
};

struct Core {
  enum Kind { kEvent, kThread, kMutex };
  explicit Core(Kind kind, bool manual_reset = true, bool set = false)
      : kind(kind), manual_reset(manual_reset), set(set) {}
  virtual ~Core() = default;

  const Kind kind;
  const bool manual_reset;
  std::atomic<bool> set;         // changed under the lock
  std::vector<Waiter*> waiters;  // in the order in which they came
};

struct ThreadCore : Core {
  explicit ThreadCore(std::function<int32_t()> body)
      : Core(kThread, true, /*set=*/true), body(std::move(body)) {}
  void Join() {
    std::lock_guard guard(starting);
    if (thread.joinable()) thread.join();
  }

  std::function<int32_t()> body;
  std::mutex starting;  // guards the two below
  std::thread thread;
  bool started = false;
  std::atomic<int32_t> exit_code = 0;
};

int LockUntil(pthread_mutex_t* mutex, const timespec& until) {
  const int error = pthread_mutex_clocklock(mutex, CLOCK_MONOTONIC, &until);
#ifdef __SANITIZE_THREAD__
  // The thread sanitizer does not know this call and would complain of the release.
  if (error == 0 || error == EOWNERDEAD) {
    __tsan_mutex_pre_lock(mutex, __tsan_mutex_try_lock);
    __tsan_mutex_post_lock(mutex, __tsan_mutex_try_lock, 0);
  }
#endif
  return error;
}

struct MutexCore : Core {
  explicit MutexCore(std::u16string_view name)
      : Core(kMutex),
        area(name, kMutex, sizeof(pthread_mutex_t), Build),
        mutex(static_cast<pthread_mutex_t*>(area.Memory())) {}
  ~MutexCore() override {
    while (taken > 0 && Release()) {
    }
    // Another thread still holds it: the system's list of what that thread holds leads here.
    if (taken > 0) area.Abandon();
  }

  static void Build(void* memory) {
    pthread_mutexattr_t attributes;
    pthread_mutexattr_init(&attributes);
    pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE);
    pthread_mutexattr_setpshared(&attributes, PTHREAD_PROCESS_SHARED);
    pthread_mutexattr_setrobust(&attributes, PTHREAD_MUTEX_ROBUST);
    pthread_mutex_init(static_cast<pthread_mutex_t*>(memory), &attributes);
    pthread_mutexattr_destroy(&attributes);
  }

  int32_t Acquire(uint32_t milliseconds) {
    if (!mutex) {
      SetLastError(area.Status());
      return HmKernel::kFailed;
    }
    int error;
    if (milliseconds == 0) {
      error = pthread_mutex_trylock(mutex);
    } else if (milliseconds == HmKernel::kInfinite) {
      error = pthread_mutex_lock(mutex);
    } else {
      timespec until;
      clock_gettime(CLOCK_MONOTONIC, &until);
      until.tv_sec += milliseconds / 1000;
      until.tv_nsec += milliseconds % 1000 * 1'000'000;
      if (until.tv_nsec >= 1'000'000'000) {
        until.tv_sec += 1;
        until.tv_nsec -= 1'000'000'000;
      }
      error = LockUntil(mutex, until);
    }
    if (error == EOWNERDEAD) error = pthread_mutex_consistent(mutex);
    if (error == 0) {
      ++taken;
      return 0;
    }
    if (error == EBUSY || error == ETIMEDOUT) return HmKernel::kTimeout;
    SetLastError(SystemErrorFromErrno(error, SystemCall::kOther));
    return HmKernel::kFailed;
  }

  bool Release() {
    const int error = mutex ? pthread_mutex_unlock(mutex) : EBADF;
    if (error != 0) {
      SetLastError(SystemErrorFromErrno(error, SystemCall::kOther));
      return false;
    }
    --taken;
    return true;
  }

  NamedArea area;
  pthread_mutex_t* mutex;      // null after a failure
  std::atomic<int> taken = 0;  // through this object
};

namespace {

std::mutex all_objects;  // the lock

// Ends the wait when what it waits for is set.
bool Take(Waiter& waiter) {
  const auto consume = [](Core& object) {
    if (!object.manual_reset) object.set = false;
  };
  if (waiter.all) {
    for (const auto& object : waiter.objects) {
      if (!object->set) return false;
    }
    for (const auto& object : waiter.objects) consume(*object);
    waiter.result = 0;
    return true;
  }
  for (size_t i = 0; i < waiter.objects.size(); ++i) {
    if (!waiter.objects[i]->set) continue;
    consume(*waiter.objects[i]);
    waiter.result = static_cast<int32_t>(i);
    return true;
  }
  return false;
}

void Leave(Waiter& waiter) {
  for (const auto& object : waiter.objects) std::erase(object->waiters, &waiter);
}

void Signal(Core& object) {
  std::lock_guard guard(all_objects);
  object.set = true;
  for (size_t i = 0; object.set && i < object.waiters.size();) {
    Waiter& waiter = *object.waiters[i];
    if (Take(waiter)) {
      Leave(waiter);
      waiter.wake.notify_one();  // under the lock: the waiter goes when it has returned
    } else {
      ++i;
    }
  }
}

int32_t WaitFor(std::span<const std::shared_ptr<Core>> objects, bool all, uint32_t milliseconds) {
  const auto until = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
  Waiter waiter{.objects = objects, .all = all};
  std::unique_lock guard(all_objects);
  if (Take(waiter) || milliseconds == 0) return waiter.result;
  try {
    for (const auto& object : objects) object->waiters.push_back(&waiter);
  } catch (const std::bad_alloc&) {
    Leave(waiter);
    SetLastError(SystemErrorFromErrno(ENOMEM, SystemCall::kOther));
    return HmKernel::kFailed;
  }
  const auto ended = [&] { return waiter.result != HmKernel::kTimeout; };
  if (milliseconds == HmKernel::kInfinite) {
    waiter.wake.wait(guard, ended);
  } else if (!waiter.wake.wait_until(guard, until, ended)) {
    Leave(waiter);
  }
  return waiter.result;
}

}  // namespace
}  // namespace waits_detail

using namespace waits_detail;

// ---- HmKernel ----------------------------------------------------------------------------------

int32_t HmKernel::Wait(HmWaitable& object, uint32_t milliseconds) {
  Core& core = *object.core_;
  if (core.kind == Core::kMutex) return static_cast<MutexCore&>(core).Acquire(milliseconds);
  // Long operations ask their cancel event for every row. Only "not set" can be answered without
  // the lock: whoever sees an event set may destroy it, and its setter must be through with it.
  if (milliseconds == 0 && !core.set) return kTimeout;
  const bool is_thread = core.kind == Core::kThread;
  const int32_t result = WaitFor({&object.core_, 1}, /*all=*/false, milliseconds);
  if (is_thread && result == 0) static_cast<ThreadCore&>(core).Join();
  return result;
}

int32_t HmKernel::WaitForMany(std::span<HmWaitable* const> objects, bool all,
                              uint32_t milliseconds) {
  const auto fail = [](uint32_t error) {
    SetLastError(error);
    return kFailed;
  };
  if (objects.empty()) return fail(kErrorInvalidParameter);
  std::vector<std::shared_ptr<Core>> cores;
  cores.reserve(objects.size());
  for (const HmWaitable* object : objects) {
    if (object->core_->kind == Core::kMutex) return fail(kErrorInvalidHandle);
    cores.push_back(object->core_);
  }
  const int32_t result = WaitFor(cores, all, milliseconds);
  if (result < 0) return result;
  for (size_t i = all ? 0 : result; i < (all ? cores.size() : result + 1); ++i) {
    if (cores[i]->kind == Core::kThread) static_cast<ThreadCore&>(*cores[i]).Join();
  }
  return result;
}

int32_t HmKernel::WaitAny(std::span<HmWaitable* const> objects, uint32_t milliseconds) {
  return WaitForMany(objects, /*all=*/false, milliseconds);
}

int32_t HmKernel::WaitAll(std::span<HmWaitable* const> objects, uint32_t milliseconds) {
  return WaitForMany(objects, /*all=*/true, milliseconds);
}

uint32_t HmKernel::Status(const HmWaitable& object) {
  const Core& core = *object.core_;
  return core.kind == Core::kMutex ? static_cast<const MutexCore&>(core).area.Status() : 0;
}

// ---- HmEvent -----------------------------------------------------------------------------------

HmEvent::HmEvent(bool manual_reset, bool initially_set)
    : HmWaitable(std::make_shared<Core>(Core::kEvent, manual_reset, initially_set)) {}

bool HmEvent::Set() {
  Signal(*core_);
  return true;
}

bool HmEvent::Reset() {
  std::lock_guard guard(all_objects);
  core_->set = false;
  return true;
}

// ---- HmMutex -----------------------------------------------------------------------------------

HmMutex::HmMutex(const char16_t* name) : HmWaitable(std::make_shared<MutexCore>(ViewOf(name))) {}
bool HmMutex::Release() { return static_cast<MutexCore&>(*core_).Release(); }

// ---- HmThread ----------------------------------------------------------------------------------

HmThread::HmThread(Procedure procedure, void* argument)
    : HmWaitable(std::make_shared<ThreadCore>([=] { return procedure(argument); })) {}

HmThread::HmThread(HmThreadHandler* handler)
    : HmWaitable(std::make_shared<ThreadCore>([=] { return handler->ThreadHandlerProc(); })) {}

HmThread::~HmThread() {
  ThreadCore& core = static_cast<ThreadCore&>(*core_);
  std::lock_guard guard(core.starting);
  if (core.thread.joinable()) core.thread.detach();
}

int32_t HmThread::Resume() {
  const auto core = std::static_pointer_cast<ThreadCore>(core_);
  std::lock_guard guard(core->starting);
  if (core->started) {
    SetLastError(kErrorInvalidParameter);
    return EINVAL;
  }
  core->set = false;  // until now it counted as ended
  int error;
  try {
    core->thread = std::thread([core] {
      core->exit_code = core->body();
      Signal(*core);
    });
    core->started = true;
    return 0;
  } catch (const std::system_error& failure) {
    error = failure.code().value();
  } catch (const std::bad_alloc&) {
    error = ENOMEM;
  }
  Signal(*core);
  SetLastError(error == EAGAIN ? uint32_t{kErrorMaxThreads}
                               : SystemErrorFromErrno(error, SystemCall::kOther));
  return error;
}

int32_t HmThread::ExitCode() const { return static_cast<const ThreadCore&>(*core_).exit_code; }

uint32_t CurrentThreadId() {
  thread_local const uint32_t id = gettid();
  return id;
}

}  // namespace Vrel
