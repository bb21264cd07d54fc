#include "platform/system/waits.h"

#include <pthread.h>
#include <unistd.h>

#include <chrono>
#include <condition_variable>
#include <mutex>

#include "platform/system/waits_core.h"

namespace Vrel {

namespace waits_detail {

// How it works: one lock guards the state of all objects and the lists of those who wait for them. The
// thread that sets an object ends waits for it in the order in which they began, as long as it stays
// set: it consumes the object, removes the waiter from all lists and wakes it. So no signal is lost
// when an event is reset at once, and no list holds a waiter that has returned.

struct Waiter {
  std::span<Place> places;
  int32_t result = HmKernel::kTimeout;  // any other: the wait has ended
  std::condition_variable wake = {};
};

namespace {

std::mutex all_objects;  // the lock
// The lock is taken during a fork, so that in the child no thread that is missing there holds it.
[[maybe_unused]] const int free_after_forks = pthread_atfork(
    [] { all_objects.lock(); }, [] { all_objects.unlock(); }, [] { all_objects.unlock(); });

// Ends the wait when something that it waits for is set.
bool Take(Waiter& waiter) {
  for (size_t i = 0; i < waiter.places.size(); ++i) {
    Core& object = *waiter.places[i].object;
    if (!object.set) continue;
    if (!object.manual_reset) object.set = false;
    waiter.result = static_cast<int32_t>(i);
    return true;
  }
  return false;
}

void Enter(Waiter& waiter) {
  for (Place& place : waiter.places) {
    place.waiter = &waiter;
    Place** link = &place.object->first;
    while (*link) link = &(*link)->next;
    *link = &place;
  }
}

void Leave(Waiter& waiter) {
  for (Place& place : waiter.places) {
    Place** link = &place.object->first;
    while (*link != &place) link = &(*link)->next;
    *link = place.next;
  }
}

void Signal(Core& object) {
  std::lock_guard guard(all_objects);
  object.set = true;
  while (object.set && object.first) {
    Waiter& waiter = *object.first->waiter;
    Take(waiter);
    Leave(waiter);
    waiter.wake.notify_one();  // under the lock: the waiter is destroyed when its wait returns
  }
}

int32_t WaitFor(std::span<Place> places, uint32_t milliseconds) {
  const auto until = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
  Waiter waiter{.places = places};
  std::unique_lock guard(all_objects);
  if (Take(waiter) || milliseconds == 0) return waiter.result;
  Enter(waiter);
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
  if (core.is_named) return static_cast<NamedCore&>(core).Acquire(milliseconds);
  // Long operations ask their cancel event for every row. Only "not set" can be answered without
  // the lock: whoever sees an event set may destroy it, and its setter must be through with it.
  if (milliseconds == 0 && !core.set) return kTimeout;
  Place place{&core};
  return WaitFor({&place, 1}, milliseconds);
}

int32_t HmKernel::WaitAny(std::span<HmWaitable* const> objects, uint32_t milliseconds) {
  const auto fail = [](uint32_t error) {
    SetLastError(error);
    return kFailed;
  };
  Place places[kMostObjects];
  if (objects.empty() || objects.size() > kMostObjects) return fail(kErrorInvalidParameter);
  for (size_t i = 0; i < objects.size(); ++i) {
    places[i].object = objects[i]->core_.get();
    if (places[i].object->is_named) return fail(kErrorInvalidHandle);
  }
  return WaitFor({places, objects.size()}, milliseconds);
}

uint32_t HmKernel::Status(const HmWaitable& object) {
  const Core& core = *object.core_;
  return core.is_named ? static_cast<const NamedCore&>(core).area.Status() : 0;
}

// ---- HmEvent -----------------------------------------------------------------------------------

namespace {

NamedCore* NamedOf(Core& core) { return core.is_named ? static_cast<NamedCore*>(&core) : nullptr; }

}  // namespace

HmEvent::HmEvent(bool manual_reset, bool initially_set, const char16_t* name)
    : HmWaitable(name ? MakeNamedEvent(name, manual_reset, initially_set)
                      : std::make_shared<Core>(/*is_named=*/false, manual_reset, initially_set)) {}

HmEvent::HmEvent(const char16_t* name) : HmWaitable(OpenNamedEvent(ViewOf(name))) {}

bool HmEvent::Set() {
  if (NamedCore* named = NamedOf(*core_)) return named->Release(1);
  Signal(*core_);
  return true;
}

bool HmEvent::Reset() {
  if (NamedCore* named = NamedOf(*core_)) return named->Reset();
  std::lock_guard guard(all_objects);
  core_->set = false;
  return true;
}

// ---- HmSemaphore and HmMutex -------------------------------------------------------------------

HmSemaphore::HmSemaphore(uint32_t count, uint32_t maximum, const char16_t* name)
    : HmWaitable(MakeNamedSemaphore(ViewOf(name), count, maximum)) {}
bool HmSemaphore::Release(uint32_t count) { return static_cast<NamedCore&>(*core_).Release(count); }

HmMutex::HmMutex(const char16_t* name) : HmWaitable(MakeNamedMutex(ViewOf(name))) {}
bool HmMutex::Release() { return static_cast<NamedCore&>(*core_).Release(1); }

uint32_t CurrentThreadId() {
  thread_local const uint32_t id = gettid();
  return id;
}

}  // namespace Vrel
