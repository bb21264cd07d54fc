// How long a request takes, in milliseconds with fractions.
//
//   ScopedMatchTimer timer;
//   while (…) {
//     timer.Restart();
//     … match a row …
//     answer->SetProperty(u"Match_time", Variant(timer.ElapsedMs()));
//   }
#ifndef MODULE_DIAG_SCOPED_MATCH_TIMER_H_
#define MODULE_DIAG_SCOPED_MATCH_TIMER_H_

#include "platform/core/create.h"
#include "platform/other/timing_service.h"

namespace Vrel {

class ScopedMatchTimer {
 public:
  ScopedMatchTimer() : service_(CreateObject<ITimingService>(kTimingServiceClass)) {
    if (service_) service_->Start(&measurement_);
  }
  ~ScopedMatchTimer() {
    if (service_) service_->Stop(measurement_, nullptr);
  }
  ScopedMatchTimer(const ScopedMatchTimer&) = delete;
  ScopedMatchTimer& operator=(const ScopedMatchTimer&) = delete;

  void Restart() {
    if (service_) service_->Restart(measurement_, nullptr);
  }
  double ElapsedMs() const {  // 0 where the host measures nothing
    double milliseconds = 0;
    if (service_) service_->Elapsed(measurement_, &milliseconds);
    return milliseconds;
  }

 private:
  ComPtr<ITimingService> service_;
  int32_t measurement_ = -1;
};

}  // namespace Vrel

#endif  // MODULE_DIAG_SCOPED_MATCH_TIMER_H_
