/*
 * Checks that a timer counts from its construction or last restart, and that restarting one leaves
 * another running.
 */
#include "module/diag/scoped_match_timer.h"

#include <gtest/gtest.h>

#include <thread>

namespace Vrel {

namespace {

TEST(ScopedMatchTimer, MeasuresFromTheLastStart) {
  ScopedMatchTimer timer, other;
  std::this_thread::sleep_for(std::chrono::milliseconds(30));
  EXPECT_GE(timer.ElapsedMs(), 30);
  timer.Restart();
  std::this_thread::sleep_for(std::chrono::milliseconds(1));
  const double since = timer.ElapsedMs();
  EXPECT_GE(since, 1);
  // The other timer also ran through the first 30 ms; asking for 29 leaves some slack.
  EXPECT_GE(other.ElapsedMs(), since + 29) << "the other one goes on";
}

}  // namespace

}  // namespace Vrel
