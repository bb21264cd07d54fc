// The time that one request may take.
//
//   SearchClock clock;
//   clock.SetLimit(500);                                  // milliseconds
//   index->CreateSearch(clock.budget(), search.Out());    // the index looks at it, too
//   clock.Restart();                                      // for each request
//   if (clock.IsExpired()) …
//
// Once expired it stays so until the next request. Without a limit the clock is never read.
#ifndef ENGINE_PARSER_SEARCH_CLOCK_H_
#define ENGINE_PARSER_SEARCH_CLOCK_H_

#include <ctime>

#include "interfaces/index/search/gg_data_manager.h"
#include "platform/com/com_object.h"
#include "platform/core/create.h"
#include "platform/other/timing_service.h"

namespace Vrel {

class SearchClock {
 public:
  SearchClock() = default;
  SearchClock(const SearchClock&) = delete;
  SearchClock& operator=(const SearchClock&) = delete;
  ~SearchClock() {
    if (timer_) timer_->Stop(budget_.timer_id, nullptr);
  }

  // Throws a StatusError when there is no timer. When the time is over, the same may be given again as the
  // thread's own.
  void SetLimit(double milliseconds, bool gives_own_time = false) {
    gives_own_time_ = gives_own_time;
    Check(CreateInstance(kTimingServiceClass, timer_.Out()));
    Check(timer_->Start(&budget_.timer_id));
    budget_.limit = milliseconds;
    budget_.period = 100;
    budget_.timer = timer_.Get();
  }
  bool HasLimit() const { return budget_.timer; }
  SearchBudget* budget() { return HasLimit() ? &budget_ : nullptr; }

  void Restart() {
    budget_.stopped = false;
    budget_.counter = 0;
    own_end_ = 0;
    if (timer_) timer_->Restart(budget_.timer_id, nullptr);
  }
  bool has_expired() const { return budget_.stopped; }  // when the clock was last read
  void Expire() { budget_.stopped = true; }             // whatever the time is
  bool IsExpired() {
    if (!HasLimit() || budget_.stopped) return budget_.stopped;
    double elapsed = 0;
    timer_->Elapsed(budget_.timer_id, &elapsed);
    return budget_.stopped = elapsed > budget_.limit && (!gives_own_time_ || IsOwnTimeOver());
  }
  // For whoever looks at many records: reads the clock after each hundred.
  bool IsExpiredAfter(uint32_t records) {
    if (!HasLimit() || budget_.stopped) return budget_.stopped;
    budget_.counter += records;
    if (budget_.counter < budget_.period) return false;
    budget_.counter = 0;
    return IsExpired();
  }

 private:
  bool IsOwnTimeOver() {
    timespec own = {};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &own);
    const double now = own.tv_sec * 1e3 + own.tv_nsec / 1e6;
    if (own_end_ == 0) own_end_ = now + budget_.limit;
    return now >= own_end_;
  }

  SearchBudget budget_;
  ComPtr<ITimingService> timer_;
  bool gives_own_time_ = false;
  double own_end_ = 0;  // in milliseconds; 0 before it is given
};

}  // namespace Vrel

#endif  // ENGINE_PARSER_SEARCH_CLOCK_H_
