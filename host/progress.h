// Long work at a terminal: a bar while it runs, and Ctrl-C to end it.
//
//   Work work;
//   workspace->AddLocator(name, style, nullptr, work.Tracker(), stored.Out());
//   if (work.IsCancelled()) …
//
// In a pipe there is no bar.
#ifndef HOST_PROGRESS_H_
#define HOST_PROGRESS_H_

#include <thread>

#include "platform/progress/host_tracker.h"

namespace Host {

class Work {
 public:
  Work();
  ~Work();  // takes the bar off the screen
  Vrel::ITrackCancel* Tracker() const { return tracker_.Get(); }
  bool IsCancelled() const;
  Vrel::ProgressState State() const { return progress_->State(); }

 private:
  const Vrel::ComPtr<Vrel::HostProgress> progress_;
  const Vrel::ComPtr<Vrel::HostTracker> tracker_;
  std::jthread interrupts_;  // waits for Ctrl-C
};

}  // namespace Host

#endif  // HOST_PROGRESS_H_
