// Lets a host cancel calls that take no tracker, such as reading a whole table: a view may never
// end.
//
//   const CancelScope scope(tracker);
//   hr = table->OpenCursor(filter, VARIANT_TRUE, cursor.Out());    // E_ABORT once the host cancels
//
// A commit, or the end of an edit session, waits for other programs that are reading the file, but gives up after a
// minute, and the changes are lost. With kEndsCommits it waits until the host cancels: for trackers that somebody can
// cancel, and not around calls that take back what they have written when they are cancelled.
//
// It serves this thread. The tracker is asked while the table's file is locked for other threads.
#ifndef PLATFORM_PROGRESS_CANCEL_SCOPE_H_
#define PLATFORM_PROGRESS_CANCEL_SCOPE_H_

#include "platform/progress/progress.h"

namespace Vrel {

class [[nodiscard]] CancelScope {
 public:
  enum Commits { kGoOn, kEndsCommits };
  // With a null tracker the outer scope stays.
  explicit CancelScope(ITrackCancel* tracker, Commits commits = kGoOn);
  ~CancelScope();
  CancelScope(const CancelScope&) = delete;
  CancelScope& operator=(const CancelScope&) = delete;

  static bool IsCancelled();  // false outside all scopes
  static bool EndsCommits();  // the same

 private:
  ITrackCancel* const outer_;
  const bool outer_ends_commits_;
};

}  // namespace Vrel

#endif  // PLATFORM_PROGRESS_CANCEL_SCOPE_H_
