// Lets a host cancel calls that take no tracker, such as reading a whole table: a view may never
// end.
//
//   const CancelScope scope(tracker);
//   hr = table->OpenCursor(filter, VARIANT_TRUE, cursor.Out());    // E_ABORT once the host cancels
//
// Around a commit or the end of an edit session it also decides how long that waits for other programs that are
// reading the file: without a scope it gives up after a minute, and the changes are lost.
//
// It serves this thread. The tracker is asked while the table's file is locked for other threads.
#ifndef PLATFORM_PROGRESS_CANCEL_SCOPE_H_
#define PLATFORM_PROGRESS_CANCEL_SCOPE_H_

#include "platform/progress/progress.h"

namespace Vrel {

class [[nodiscard]] CancelScope {
 public:
  explicit CancelScope(ITrackCancel* tracker);  // with null the outer scope stays
  ~CancelScope();
  CancelScope(const CancelScope&) = delete;
  CancelScope& operator=(const CancelScope&) = delete;

  static bool IsPossible();   // false outside all scopes
  static bool IsCancelled();  // the same

 private:
  ITrackCancel* const outer_;
};

}  // namespace Vrel

#endif  // PLATFORM_PROGRESS_CANCEL_SCOPE_H_
