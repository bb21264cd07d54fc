// How long a stretch of work takes, in whole milliseconds.
//
//   Stopwatch watch;                     // runs from here on
//   …
//   times[1] = watch.Stop();             // the same number again when asked later
#ifndef BROKER_STOPWATCH_H_
#define BROKER_STOPWATCH_H_

#include "platform/system/clock.h"

namespace Vrel {

class Stopwatch {
 public:
  int64_t ElapsedMs() const {
    const int64_t end = is_running_ ? QueryPerformanceCounter() : end_;
    return (end - start_) / (QueryPerformanceFrequency() / 1000);
  }
  int64_t Stop() {
    if (is_running_) end_ = QueryPerformanceCounter();
    is_running_ = false;
    return ElapsedMs();
  }

 private:
  int64_t start_ = QueryPerformanceCounter();
  int64_t end_ = 0;
  bool is_running_ = true;
};

}  // namespace Vrel

#endif  // BROKER_STOPWATCH_H_
