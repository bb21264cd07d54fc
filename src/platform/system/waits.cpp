#include "platform/system/waits.h"

#include <linux/futex.h>
#include <pthread.h>
#if defined(__SANITIZE_THREAD__) && !defined(__clang__)
#include <sanitizer/tsan_interface.h>
#endif
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <climits>
#include <ctime>
#include <optional>

#include "platform/system/named_area.h"

namespace Vrel {

// Events and semaphores are one number and a futex. Who signals wakes all waiters, and the first
// one takes the signal: a waiter that is killed takes none with it. Mutexes are robust ones of the
// system.
struct HmWaitable::Core {
  Core() = default;
  // Of an object that lives between processes: see NamedArea.
  template <class... Args>
  explicit Core(std::u16string_view name, Args&&... args) {
    area.emplace(name, std::forward<Args>(args)...);
  }
  virtual ~Core() = default;
  virtual int32_t Acquire(uint32_t milliseconds) = 0;
  virtual bool Release(uint32_t count) = 0;  // an event is set
  virtual bool Reset() { return false; }

  std::optional<NamedArea> area;  // its memory is null after a failure
};

namespace {

timespec DeadlineIn(uint32_t milliseconds) {
  timespec until;
  clock_gettime(CLOCK_MONOTONIC, &until);
  until.tv_sec += milliseconds / 1000;
  until.tv_nsec += milliseconds % 1000 * 1'000'000;
  if (until.tv_nsec >= 1'000'000'000) {
    until.tv_sec += 1;
    until.tv_nsec -= 1'000'000'000;
  }
  return until;
}

bool Fail(uint32_t error) {
  SetLastError(error);
  return false;
}

// ---- Mutexes -----------------------------------------------------------------------------------

int LockUntil(pthread_mutex_t* mutex, const timespec& until) {
  const int error = pthread_mutex_clocklock(mutex, CLOCK_MONOTONIC, &until);
#if defined(__SANITIZE_THREAD__) && !defined(__clang__)
  // The thread sanitizer of GCC does not know this call and would complain of the release.
  if (error == 0 || error == EOWNERDEAD) {
    __tsan_mutex_pre_lock(mutex, __tsan_mutex_try_lock);
    __tsan_mutex_post_lock(mutex, __tsan_mutex_try_lock, 0);
  }
#endif
  return error;
}

void BuildMutex(void* memory) {
  pthread_mutexattr_t attributes;
  pthread_mutexattr_init(&attributes);
  pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE);
  pthread_mutexattr_setpshared(&attributes, PTHREAD_PROCESS_SHARED);
  pthread_mutexattr_setrobust(&attributes, PTHREAD_MUTEX_ROBUST);
  pthread_mutex_init(static_cast<pthread_mutex_t*>(memory), &attributes);
  pthread_mutexattr_destroy(&attributes);
}

struct MutexCore : HmWaitable::Core {
  explicit MutexCore(std::u16string_view name)
      : Core(name, kMutexArea, sizeof(pthread_mutex_t), [](void* memory) { BuildMutex(memory); }),
        mutex(static_cast<pthread_mutex_t*>(area->Memory())) {}
  ~MutexCore() override {
    while (taken > 0 && Release(1)) {
    }
    // Another thread still holds it, and the system's list of that thread's mutexes points here.
    if (taken > 0) area->Abandon();
  }

  int32_t Acquire(uint32_t milliseconds) override {
    if (!mutex) {
      SetLastError(area->Status());
      return HmKernel::kFailed;
    }
    int error;
    if (milliseconds == 0) {
      error = pthread_mutex_trylock(mutex);
    } else if (milliseconds == HmKernel::kInfinite) {
      error = pthread_mutex_lock(mutex);
    } else {
      error = LockUntil(mutex, DeadlineIn(milliseconds));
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

  bool Release(uint32_t) override {
    const int error = mutex ? pthread_mutex_unlock(mutex) : EBADF;
    if (error != 0) return Fail(SystemErrorFromErrno(error, SystemCall::kOther));
    --taken;
    return true;
  }

  pthread_mutex_t* mutex;      // null after a failure
  std::atomic<int> taken = 0;  // through this object
};

// ---- Events and semaphores ---------------------------------------------------------------------

using Word = std::atomic<uint32_t>;
static_assert(sizeof(Word) == 4 && Word::is_always_lock_free);

void WakeAll(Word& word) { syscall(SYS_futex, &word, FUTEX_WAKE, INT_MAX, nullptr, nullptr, 0); }

// Repeats `attempt` until it is done. It gets the word's value and says whether this ends the wait;
// while it does not, the thread sleeps until the word has changed.
template <class Attempt>
int32_t WaitOn(Word& word, uint32_t milliseconds, Attempt attempt) {
  uint32_t seen = word.load();
  if (attempt(seen)) return 0;
  if (milliseconds == 0) return HmKernel::kTimeout;
  const timespec until = DeadlineIn(milliseconds == HmKernel::kInfinite ? 0 : milliseconds);
  for (;;) {
    const long result = syscall(SYS_futex, &word, FUTEX_WAIT_BITSET, seen,
                                milliseconds == HmKernel::kInfinite ? nullptr : &until, nullptr,
                                FUTEX_BITSET_MATCH_ANY);
    const int error = result == 0 ? 0 : errno;
    seen = word.load();
    if (attempt(seen)) return 0;
    if (error == ETIMEDOUT) return HmKernel::kTimeout;
    if (error != 0 && error != EAGAIN && error != EINTR) {
      SetLastError(SystemErrorFromErrno(error, SystemCall::kOther));
      return HmKernel::kFailed;
    }
  }
}

// The lowest bit says whether the event is set; the others count how often it was set, so that a
// waiter of a manual event notices that it was set, even when it was reset at once.
struct SharedEvent {
  Word state;
  uint32_t manual_reset;
};

struct EventCore : HmWaitable::Core {
  EventCore(bool manual_reset, bool set) : own{set, manual_reset}, event(&own) {}
  template <class... Args>
  explicit EventCore(std::u16string_view name, Args&&... args)
      : Core(name, kEventArea, sizeof(SharedEvent), std::forward<Args>(args)...),
        event(static_cast<SharedEvent*>(area->Memory())) {}

  int32_t Acquire(uint32_t milliseconds) override {
    if (!event) return Fail(area->Status()) ? 0 : HmKernel::kFailed;
    Word& state = event->state;
    if (event->manual_reset) {
      const uint32_t times_set = state.load() >> 1;
      return WaitOn(state, milliseconds,
                    [=](uint32_t seen) { return (seen & 1) != 0 || seen >> 1 != times_set; });
    }
    return WaitOn(state, milliseconds, [&](uint32_t& seen) {
      while ((seen & 1) != 0) {
        if (state.compare_exchange_weak(seen, seen & ~1u)) return true;
      }
      return false;
    });
  }
  bool Release(uint32_t) override {
    if (!event) return Fail(area->Status());
    uint32_t seen = event->state.load();
    while ((seen & 1) == 0 && !event->state.compare_exchange_weak(seen, seen + 3)) {
    }
    WakeAll(event->state);
    return true;
  }
  bool Reset() override {
    if (!event) return Fail(area->Status());
    event->state.fetch_and(~1u);
    return true;
  }

  SharedEvent own{};   // without a name
  SharedEvent* event;  // null after a failure
};

struct SharedSemaphore {
  Word count;
  uint32_t maximum;
};

struct SemaphoreCore : HmWaitable::Core {
  SemaphoreCore(std::u16string_view name, uint32_t count, uint32_t maximum)
      : Core(name, kSemaphoreArea, sizeof(SharedSemaphore),
             [=](void* memory) {
               new (memory) SharedSemaphore{count, maximum};
             }),
        semaphore(static_cast<SharedSemaphore*>(area->Memory())) {}

  int32_t Acquire(uint32_t milliseconds) override {
    if (!semaphore) return Fail(area->Status()) ? 0 : HmKernel::kFailed;
    return WaitOn(semaphore->count, milliseconds, [&](uint32_t& seen) {
      while (seen != 0) {
        if (semaphore->count.compare_exchange_weak(seen, seen - 1)) return true;
      }
      return false;
    });
  }
  bool Release(uint32_t count) override {
    if (!semaphore) return Fail(area->Status());
    uint32_t seen = semaphore->count.load();
    do {
      if (count == 0 || seen > semaphore->maximum || count > semaphore->maximum - seen) {
        return Fail(kErrorInvalidParameter);
      }
    } while (!semaphore->count.compare_exchange_weak(seen, seen + count));
    WakeAll(semaphore->count);
    return true;
  }

  SharedSemaphore* semaphore;  // null after a failure
};

}  // namespace

int32_t HmKernel::Wait(HmWaitable& object, uint32_t milliseconds) {
  return object.core_->Acquire(milliseconds);
}

uint32_t HmKernel::Status(const HmWaitable& object) {
  return object.core_->area ? object.core_->area->Status() : 0;
}

HmEvent::HmEvent(bool manual_reset, bool initially_set, const char16_t* name)
    : HmWaitable(name ? std::make_shared<EventCore>(
                            name,
                            [=](void* memory) {
                              new (memory) SharedEvent{initially_set, manual_reset};
                            })
                      : std::make_shared<EventCore>(manual_reset, initially_set)) {}
HmEvent::HmEvent(const char16_t* name) : HmWaitable(std::make_shared<EventCore>(ViewOf(name))) {}

bool HmEvent::Set() {
  const auto core = core_;  // whoever sees the event set may destroy it
  return core->Release(1);
}
bool HmEvent::Reset() { return core_->Reset(); }

HmSemaphore::HmSemaphore(uint32_t count, uint32_t maximum, const char16_t* name)
    : HmWaitable(std::make_shared<SemaphoreCore>(ViewOf(name), count, maximum)) {}
bool HmSemaphore::Release(uint32_t count) { return core_->Release(count); }

HmMutex::HmMutex(const char16_t* name) : HmWaitable(std::make_shared<MutexCore>(ViewOf(name))) {}
bool HmMutex::Release() { return core_->Release(1); }

uint32_t CurrentThreadId() {
  thread_local const uint32_t id = gettid();
  return id;
}

}  // namespace Vrel
