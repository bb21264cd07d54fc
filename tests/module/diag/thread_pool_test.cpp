#include "module/diag/thread_pool.h"

#include <gtest/gtest.h>

#include "platform/system/errors.h"

namespace Vrel {

namespace {

TEST(ThreadPoolThreads, CallEachItemOnceAndPassFailuresOn) {
  ThreadPool pool(4);
  for (uint32_t count : {0, 1, 3, 1000}) {
    std::vector<std::atomic<int>> calls(count);
    pool.Run(count, [&](uint32_t item) { ++calls[item]; });
    for (const auto& called : calls) EXPECT_EQ(called, 1);
  }
  EXPECT_THROW(pool.Run(100,
                        [](uint32_t item) {
                          if (item == 50) throw CArchiveException();
                        }),
               CArchiveException);
  pool.Run(100, [](uint32_t) {});
}

}  // namespace

}  // namespace Vrel
