#include "platform/progress/cancel_scope.h"

#include "platform/com/com_object.h"

namespace Vrel {

namespace {

// A pointer, since an object would keep the library loaded until the thread ends.
constinit thread_local ITrackCancel* tracker_of_thread = nullptr;

}  // namespace

CancelScope::CancelScope(ITrackCancel* tracker) : outer_(tracker_of_thread) {
  if (tracker) tracker_of_thread = tracker;
}

CancelScope::~CancelScope() { tracker_of_thread = outer_; }

bool CancelScope::IsPossible() { return tracker_of_thread != nullptr; }

bool CancelScope::IsCancelled() {
  if (!tracker_of_thread) return false;
  VARIANT_BOOL go_on = VARIANT_TRUE;
  // An exception must not pass through SQLite, which asks: it would keep its locks.
  const HRESULT hr = StatusOf([&] { tracker_of_thread->Continue(&go_on); });
  return Failed(hr) || !go_on;
}

}  // namespace Vrel
