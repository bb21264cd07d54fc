/*
 * Checks how a stepper spreads a number of units over the ticks of a loop, reports the rest when
 * it is destroyed, and ends the loop by an exception once the tracker says to stop.
 */
#include "storage/streams/progress_stepper.h"

#include <gmock/gmock.h>

#include <vector>

#include "storage/test_tracker.h"

namespace Vrel {

namespace {

TEST(ProgressStepper, ReportsItsShareEvenly) {
  using Steps = std::vector<int64_t>;
  const struct {
    uint32_t units;
    uint64_t items;
    int ticks;
    Steps steps;  // the last one when the loop is over
  } cases[] = {
      {3, 10, 10, {1, 1, 1, 0}}, {3, 10, 7, {1, 1, 1}}, {100, 0, 1, {1, 99}}, {5, 2, 2, {1, 1, 3}},
      {0, 10, 10, {0}},          {2, 4, 9, {1, 1, 0}},  {4, 100, 0, {4}},     {1, 10, 9, {1}},
  };
  for (const auto& c : cases) {
    const auto tracker = MakeObject<Tracker>();
    {
      // The inner block destroys the stepper before the comparison. With 3 units, 10 items and 7
      // ticks, the loop reports 1 twice and the destructor the third.
      CProgressStepper progress(tracker.Get(), c.units, c.items);
      for (int i = 0; i < c.ticks; ++i) progress.Tick();
    }
    EXPECT_EQ(c.steps, tracker->steps) << c.units << " over " << c.items;
  }
  const auto tracker = MakeObject<Tracker>();
  CProgressStepper progress(tracker.Get(), 10, 1000);
  for (size_t i = 1; i <= 1000; ++i) {
    progress.Tick();
    ASSERT_EQ(i / 100, tracker->steps.size());
  }
}

TEST(ProgressStepper, EndsTheLoopOnceTheBuildIsCancelled) {
  const auto tracker = MakeObject<Tracker>();
  tracker->cancel_at = 2;
  int done = 0;
  try {
    CProgressStepper progress(tracker.Get(), 7, 100000);
    for (;; ++done) progress.Tick();
  } catch (const CException&) {
  }
  // The tracker is asked at tick 10001 and again at 20002; that tick throws and is not counted.
  EXPECT_EQ(2 * 10001 - 1, done);
  EXPECT_EQ(2, tracker->questions);
  int64_t sum = 0;
  for (const int64_t step : tracker->steps) sum += step;
  // Unwinding destroys the stepper, which still reports its remaining units.
  EXPECT_EQ(7, sum);

  CProgressStepper alone(nullptr, 7, 5);
  for (int i = 0; i < 20000; ++i) alone.Tick();
}

}  // namespace

}  // namespace Vrel
