#include "platform/progress/cancel_scope.h"

#include "platform/com/com_object.h"

namespace Vrel {

namespace {

// A pointer, since an object would keep the library loaded until the thread ends.
constinit thread_local ITrackCancel* tracker_of_thread = nullptr;
constinit thread_local bool ends_commits = false;

}  // namespace

CancelScope::CancelScope(ITrackCancel* tracker, Commits commits)
    : outer_(tracker_of_thread), outer_ends_commits_(ends_commits) {
  if (!tracker) return;
  tracker_of_thread = tracker;
  ends_commits = commits == kEndsCommits;
}

CancelScope::~CancelScope() {
  tracker_of_thread = outer_;
  ends_commits = outer_ends_commits_;
}

bool CancelScope::EndsCommits() { return ends_commits; }

bool CancelScope::IsCancelled() {
  if (!tracker_of_thread) return false;
  VARIANT_BOOL go_on = VARIANT_TRUE;
  // An exception must not pass through SQLite, which asks: it would keep its locks.
  const HRESULT hr = StatusOf([&] { tracker_of_thread->Continue(&go_on); });
  return Failed(hr) || !go_on;
}

}  // namespace Vrel
