/*
 * Runs batches of items through thread pools and checks that each item is called once, with none,
 * few or many items for the threads, and that what an item throws comes out of Run on the calling
 * thread.
 */
#include "module/diag/thread_pool.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/com/com_object.h"
#include "platform/com/failure.h"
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
  // Both threads have an item, and the caller's is the one that ends well.
  std::atomic<int> begun = 0;
  const HRESULT hr = Guard([&, caller = std::this_thread::get_id()] {
    ThreadPool(2).Run(2, [&](uint32_t) {
      // Neither item ends before both have begun, so one thread can't run the two.
      for (++begun; begun < 2;) std::this_thread::yield();
      if (std::this_thread::get_id() != caller) throw StatusError{FailWith(E_ABORT, u"Elm")};
    });
  });
  EXPECT_EQ(hr, E_ABORT);
  EXPECT_EQ(TakeErrorText(), u"Elm");
  EXPECT_THROW(pool.Run(100,
                        [](uint32_t item) {
                          if (item == 50) throw CArchiveException();
                        }),
               StatusError);
  // A failed batch leaves the pool fit for the next.
  pool.Run(100, [](uint32_t) {});
}

}  // namespace

}  // namespace Vrel
