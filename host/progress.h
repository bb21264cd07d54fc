// Long work at a terminal: a bar while it runs, and Ctrl-C to end it.
//
//   Work work;
//   geocoding->MatchTable(…, work.Tracker());
//   if (work.IsCancelled()) …
//
// In a pipe there is no bar. The many steps of a build share one, `Work work(rows, suggestions)`.
#ifndef HOST_PROGRESS_H_
#define HOST_PROGRESS_H_

#include <functional>
#include <thread>

#include "platform/progress/host_tracker.h"

namespace Host {

class Work {
 public:
  Work();
  // Builds a locator of so many rows.
  Work(int64_t rows, bool with_suggestions);
  ~Work();  // takes the bar off the screen
  Vrel::ITrackCancel* Tracker() const { return tracker_.Get(); }
  bool IsCancelled() const;

 private:
  explicit Work(std::function<double(const Vrel::ProgressState&)> share);

  const Vrel::ComPtr<Vrel::HostProgress> progress_;
  const Vrel::ComPtr<Vrel::HostTracker> tracker_;
  std::jthread interrupts_;  // waits for Ctrl-C
};

}  // namespace Host

#endif  // HOST_PROGRESS_H_
