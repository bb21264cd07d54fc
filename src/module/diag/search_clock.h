// The time that one request may take.
//
//   SearchClock clock;
//   clock.SetLimit(500);                             // milliseconds
//   index->CreateSearch(&clock, search.Out());       // the index looks at it, too
//   clock.Restart();                                 // for each request
//   if (clock.IsExpired()) …
//
// Once expired it stays so until the next request. Without a limit the clock is never read.
#ifndef MODULE_DIAG_SEARCH_CLOCK_H_
#define MODULE_DIAG_SEARCH_CLOCK_H_

#include <ctime>
#include <limits>

#include "module/diag/scoped_match_timer.h"

namespace Vrel {

class SearchClock {
 public:
  // When the time is over, the same may be given again as the thread's own.
  void SetLimit(double milliseconds, bool gives_own_time = false) {
    limit_ = milliseconds;
    gives_own_time_ = gives_own_time;
  }
  void Restart() {
    is_expired_ = false;
    steps_ = 0;
    own_end_ = 0;
    timer_.Restart();
  }
  bool has_expired() const { return is_expired_; }  // when the clock was last read
  void Expire() { is_expired_ = true; }             // whatever the time is
  bool IsExpired() {
    if (is_expired_ || limit_ == kNone) return is_expired_;
    return is_expired_ = timer_.ElapsedMs() > limit_ && (!gives_own_time_ || IsOwnTimeOver());
  }
  // For whoever looks at many records: reads the clock after each hundred.
  bool IsExpiredAfter(uint32_t records) {
    if ((steps_ += records) < kStepsToLook) return is_expired_;
    steps_ = 0;
    return IsExpired();
  }

 private:
  static constexpr double kNone = std::numeric_limits<double>::max();
  static constexpr uint64_t kStepsToLook = 100;

  bool IsOwnTimeOver() {
    timespec own = {};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &own);
    const double now = own.tv_sec * 1e3 + own.tv_nsec / 1e6;
    if (own_end_ == 0) own_end_ = now + limit_;
    return now >= own_end_;
  }

  ScopedMatchTimer timer_;
  double limit_ = kNone;
  bool gives_own_time_ = false;
  bool is_expired_ = false;
  uint64_t steps_ = 0;  // since the clock was last read
  double own_end_ = 0;  // in milliseconds; 0 before it is given
};

}  // namespace Vrel

#endif  // MODULE_DIAG_SEARCH_CLOCK_H_
