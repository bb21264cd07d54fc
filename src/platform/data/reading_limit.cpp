#include "platform/data/reading_limit.h"

#include <algorithm>
#include <ctime>

#include "platform/com/com_object.h"
#include "platform/com/failure.h"

namespace Vrel {

namespace {

constinit thread_local ReadingLimit* limit_of_thread = nullptr;

// A slow disk does not count.
double SecondsOfThread() {
  timespec now = {};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
  return static_cast<double>(now.tv_sec) + 1e-9 * static_cast<double>(now.tv_nsec);
}

}  // namespace

ReadingLimit::ReadingLimit(const Bounds& bounds)
    : left_(bounds),
      end_(SecondsOfThread() + std::max(60., 6e-8 * static_cast<double>(bounds.steps))),
      outer_(limit_of_thread) {
  limit_of_thread = this;
}

ReadingLimit::~ReadingLimit() { limit_of_thread = outer_; }

int ReadingLimit::Longest() { return limit_of_thread ? limit_of_thread->left_.longest : -1; }

void ReadingLimit::Shorten() {
  if (!limit_of_thread) return;
  int& longest = limit_of_thread->left_.longest;
  longest = std::min(longest, 1 << 15);
}

bool ReadingLimit::Take(uint64_t Bounds::*what, uint64_t count) {
  if (!limit_of_thread) return true;
  uint64_t& left = limit_of_thread->left_.*what;
  const bool is_enough = left >= count && SecondsOfThread() < limit_of_thread->end_;
  left = is_enough ? left - count : 0;
  if (!is_enough) {
    Guard([] {
      FailWith(E_ABORT, u"It has more rows, longer texts or slower functions than may be read.");
    });
  }
  return is_enough;
}

}  // namespace Vrel
