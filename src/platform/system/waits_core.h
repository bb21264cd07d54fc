// What waitable objects share with those who wait for them. Only for waits.cpp and named_waits.cpp.
#ifndef PLATFORM_SYSTEM_WAITS_CORE_H_
#define PLATFORM_SYSTEM_WAITS_CORE_H_

#include <atomic>
#include <memory>
#include <string_view>

#include "platform/system/named_area.h"

namespace Vrel::waits_detail {

struct Core;
struct Waiter;

// The place of a waiter among those of one object. It lies on the waiter's stack, so that no wait
// fails for want of memory.
struct Place {
  Core* object = nullptr;
  Waiter* waiter = nullptr;
  Place* next = nullptr;
};

struct Core {
  explicit Core(bool is_named, bool manual_reset = true, bool set = false)
      : is_named(is_named), manual_reset(manual_reset), set(set) {}
  virtual ~Core() = default;

  const bool is_named;
  const bool manual_reset;
  std::atomic<bool> set;   // changed under the lock
  Place* first = nullptr;  // of those who wait, in the order in which they came
};

// An object that lives between processes. Its memory is null after a failure.
struct NamedCore : Core {
  template <class... Args>
  explicit NamedCore(Args&&... args) : Core(/*is_named=*/true), area(std::forward<Args>(args)...) {}
  virtual int32_t Acquire(uint32_t milliseconds) = 0;
  virtual bool Release(uint32_t count) = 0;  // an event is set
  virtual bool Reset() { return false; }

  NamedArea area;
};

std::shared_ptr<Core> MakeNamedMutex(std::u16string_view name);
std::shared_ptr<Core> MakeNamedEvent(std::u16string_view name, bool manual_reset, bool set);
std::shared_ptr<Core> OpenNamedEvent(std::u16string_view name);
std::shared_ptr<Core> MakeNamedSemaphore(std::u16string_view name, uint32_t count,
                                         uint32_t maximum);

}  // namespace Vrel::waits_detail

#endif  // PLATFORM_SYSTEM_WAITS_CORE_H_
