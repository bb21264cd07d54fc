#include "locators/file/batch_workers.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <mutex>
#include <set>
#include <thread>

#include "platform/system/process.h"
#include "platform/system/waits.h"

namespace Vrel {

namespace {

// As many rows as there may be workers are there at once, and each is matched until all have begun.
// The others come slowly, and one worker is enough for them: another one may be tried beside it.
TEST(BatchWorkersThreads, AreAsManyAsTheRowsKeepBusy) {
  const uint32_t most = std::min(ProcessorCount(), 4u);
  constexpr uint32_t kSlowRows = 60;
  std::mutex lock, input;
  uint32_t read = 0, begun = 0;
  std::set<size_t> last;
  HmEvent all_begun(/*manual_reset=*/true);
  const auto take = [&] {
    std::lock_guard guard(input);
    if (read >= most) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    return read < most + kSlowRows && ++read > 0;
  };
  BatchWorkers workers(most, [&](BatchWorkers::Worker& worker) {
    while (worker.TakeRow(take)) {
      std::unique_lock guard(lock);
      if (++begun == most) all_begun.Set();
      if (begun > most + kSlowRows / 2) last.insert(worker.number);
      guard.unlock();
      EXPECT_EQ(HmKernel::Wait(all_begun, 60'000), 0);
    }
  });
  workers.Run([] {});
  EXPECT_EQ(begun, most + kSlowRows);
  EXPECT_LE(last.size(), 2u);
}

}  // namespace

}  // namespace Vrel
