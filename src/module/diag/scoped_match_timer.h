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

#include "platform/system/clock.h"

namespace Vrel {

class ScopedMatchTimer {
 public:
  void Restart() { start_ = QueryPerformanceCounter(); }
  double ElapsedMs() const {
    return static_cast<double>(QueryPerformanceCounter() - start_) *
           (1000.0 / kPerformanceFrequency);
  }

 private:
  int64_t start_ = QueryPerformanceCounter();
};

}  // namespace Vrel

#endif  // MODULE_DIAG_SCOPED_MATCH_TIMER_H_
