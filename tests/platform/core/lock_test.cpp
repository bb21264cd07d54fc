/*
 * Checks that the lock counts repeated entries by its own thread and stays closed to others until
 * each has been left.
 */
#include "platform/core/lock.h"

#include <gtest/gtest.h>

#include <thread>

namespace Vrel {

namespace {

constinit HmCriticalSection early_lock;  // stands before any constructor runs

TEST(LockThreads, BelongsToItsThreadUntilTheLastLeave) {
  // Asks from a second thread, since the owner itself could enter again.
  auto free_for_others = [] {
    bool entered = false;
    std::thread([&] {
      entered = early_lock.TryEnter();
      if (entered) early_lock.Leave();
    }).join();
    return entered;
  };
  early_lock.Enter();
  {
    HmAutoLock again(early_lock);
    EXPECT_FALSE(free_for_others());
  }
  EXPECT_FALSE(free_for_others());
  early_lock.Leave();
  EXPECT_TRUE(free_for_others());
}

}  // namespace

}  // namespace Vrel
