/*
 * Checks a service that hands out numbers for time measurements and reports the milliseconds of
 * each. One test takes a measurement from Start through Restart to Stop beside a second one that
 * goes on; the other test starts measurements from four threads at once. After Stop a number is
 * refused like one that was not given.
 */
#include "platform/other/timing_service.h"

#include <gtest/gtest.h>

#include <set>
#include <thread>
#include <vector>

#include "platform/core/create.h"

namespace Vrel {

namespace {

using std::chrono::milliseconds;

TEST(TimingService, MeasuresMilliseconds) {
  const auto timer = CreateObject<ITimingService>(kTimingServiceClass);
  int32_t first = -1, second = -1;
  ASSERT_EQ(S_OK, timer->Start(&first));
  ASSERT_EQ(S_OK, timer->Start(&second));
  std::this_thread::sleep_for(milliseconds(50));
  double time = 0, other = 0;
  EXPECT_EQ(S_OK, timer->Elapsed(first, &time));
  // The sleep lasts at least 50 ms, so this bound holds on a slow machine too. The upper one is
  // loose, but it notices microseconds, which would be 50,000 or more.
  EXPECT_GE(time, 50);
  EXPECT_LT(time, 50'000);

  EXPECT_EQ(S_OK, timer->Restart(first, &other));
  EXPECT_GE(other, time);
  EXPECT_EQ(S_OK, timer->Elapsed(first, &time));
  EXPECT_EQ(S_OK, timer->Elapsed(second, &other));
  // The first was restarted after the sleep, so the second is ahead by about 50 ms; one is left
  // for rounding.
  EXPECT_GE(other, time + 49) << "the other one goes on";
  EXPECT_EQ(S_OK, timer->Restart(first, nullptr));

  EXPECT_EQ(S_OK, timer->Stop(first, nullptr));
  for (const int32_t measurement : {first, -1, 63, 64, 2147483647}) {
    // A value other than 0 shows that the failing call clears its result.
    time = 1;
    EXPECT_EQ(E_INVALIDARG, timer->Elapsed(measurement, &time)) << measurement;
    EXPECT_EQ(0, time);
    EXPECT_EQ(E_INVALIDARG, timer->Restart(measurement, &time)) << measurement;
    EXPECT_EQ(E_INVALIDARG, timer->Stop(measurement, &time)) << measurement;
  }
  EXPECT_EQ(S_OK, timer->Stop(second, &time));
  EXPECT_GE(time, other);
}

TEST(TimingServiceThreads, NeverShareANumber) {
  const auto timer = CreateObject<ITimingService>(kTimingServiceClass);
  std::vector<std::thread> threads;
  std::vector<int32_t> numbers[4];
  for (auto& mine : numbers) {
    threads.emplace_back([&] {
      double before = 0;
      for (int i = 0; i < 1000; ++i) {
        int32_t number = -1;
        timer->Start(&number);
        mine.push_back(number);
        // Read while others add.
        double now = -1;
        EXPECT_EQ(S_OK, timer->Elapsed(mine.front(), &now));
        EXPECT_GE(now, before) << "never falling";
        before = now;
      }
    });
  }
  for (std::thread& each : threads) each.join();
  std::set<int32_t> all;
  for (const auto& mine : numbers) all.insert(mine.begin(), mine.end());
  // Four threads with 1000 starts each: a number given twice would make the set smaller. The set
  // is sorted, so its first element shows that counting begins at 0.
  EXPECT_EQ(4000u, all.size());
  EXPECT_EQ(0, *all.begin());
}

}  // namespace

}  // namespace Vrel
