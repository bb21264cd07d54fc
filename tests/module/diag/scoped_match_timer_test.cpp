#include "module/diag/scoped_match_timer.h"

#include <gtest/gtest.h>

#include <thread>

namespace Vrel {

namespace {

TEST(ScopedMatchTimer, MeasuresFromTheLastStart) {
  ScopedMatchTimer timer;
  std::this_thread::sleep_for(std::chrono::milliseconds(30));
  const double first = timer.ElapsedMs();
  EXPECT_GE(first, 30);
  timer.Restart();
  std::this_thread::sleep_for(std::chrono::milliseconds(1));
  EXPECT_GE(timer.ElapsedMs(), 1);
  EXPECT_LT(timer.ElapsedMs(), first);
}

}  // namespace

}  // namespace Vrel
