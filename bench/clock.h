// The clock by which the measurements go.
#ifndef BENCH_CLOCK_H_
#define BENCH_CLOCK_H_

#include <chrono>

namespace Vrel {

using Clock = std::chrono::steady_clock;

inline double Seconds(Clock::time_point from) {
  return std::chrono::duration<double>(Clock::now() - from).count();
}

}  // namespace Vrel

#endif  // BENCH_CLOCK_H_
