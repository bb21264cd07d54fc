#include "platform/progress/cancel_scope.h"

namespace Vrel {

namespace {

// A pointer, since an object would keep the library loaded until the thread ends.
constinit thread_local ITrackCancel* tracker_of_thread = nullptr;

}  // namespace

CancelScope::CancelScope(ITrackCancel* tracker) : outer_(tracker_of_thread) {
  if (tracker) tracker_of_thread = tracker;
}

CancelScope::~CancelScope() { tracker_of_thread = outer_; }

bool CancelScope::IsCancelled() {
  VARIANT_BOOL go_on = VARIANT_TRUE;
  if (tracker_of_thread) tracker_of_thread->Continue(&go_on);
  return !go_on;
}

}  // namespace Vrel
