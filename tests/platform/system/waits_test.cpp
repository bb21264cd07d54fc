/*
 * Sets events from one thread and waits for them in another, to see whom each Set lets go. A zero
 * wait through Ask asks without sleeping, and it uses up an automatic event just as a long wait
 * does. The first test compares both kinds of event, alone and with four sleeping threads. The
 * second deletes each event once its wait has succeeded, while the other thread may still be
 * inside Set.
 */
#include "platform/system/waits.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <thread>
#include <vector>

namespace Vrel {

namespace {

constexpr uint32_t kForever = HmKernel::kInfinite;
constexpr uint32_t kLong = 20'000;  // a wait that should end long before

int32_t Ask(HmWaitable& object) { return HmKernel::Wait(object, 0); }

TEST(WaitsThreads, AutomaticEventsFreeOneWaiterManualOnesAll) {
  HmEvent automatic(false, true), manual(true, true);
  EXPECT_EQ(0, Ask(automatic));
  EXPECT_EQ(HmKernel::kTimeout, Ask(automatic));
  EXPECT_EQ(0, Ask(manual));
  EXPECT_EQ(0, Ask(manual));
  manual.Reset();
  EXPECT_EQ(HmKernel::kTimeout, HmKernel::Wait(manual, 5));
  // Two calls of Set do not add up: the first Ask below takes the event, and the second already
  // times out.
  automatic.Set();
  automatic.Set();
  EXPECT_EQ(0, Ask(automatic));
  EXPECT_EQ(HmKernel::kTimeout, Ask(automatic));

  for (const bool manual_reset : {false, true}) {
    HmEvent event(manual_reset), passed(false);
    std::atomic<int> freed = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
      threads.emplace_back([&] {
        EXPECT_EQ(0, HmKernel::Wait(event, kForever));
        ++freed;
        passed.Set();
      });
    }
    if (manual_reset) {
      // Reset at once, the event still frees all who were waiting. Late ones need another round.
      int rounds = 0;
      for (; freed < 4 && rounds < 100; ++rounds) {
        HmKernel::Wait(passed, 20);
        event.Set();
        event.Reset();
      }
      EXPECT_LT(rounds, 100);
      event.Set();
    } else {
      for (int done = 1; done <= 4; ++done) {
        // One Set for each pass, and the next waits until freed has reached done, so a second
        // waiter freed by the same Set can be noticed.
        event.Set();
        while (freed < done) ASSERT_EQ(0, HmKernel::Wait(passed, kLong));
        EXPECT_EQ(done, freed);
      }
    }
    for (std::thread& thread : threads) thread.join();
  }
}

TEST(WaitsThreads, AWaiterFreesTheEventWhileItsSetterReturns) {
  constexpr int kRounds = 10'000;
  std::atomic<HmEvent*> next = nullptr;
  std::thread setter([&] {
    for (int i = 0; i < kRounds; ++i) {
      HmEvent* event;
      while (!(event = next.exchange(nullptr))) std::this_thread::yield();
      event->Set();
    }
  });
  for (int i = 0; i < kRounds; ++i) {
    auto event = std::make_unique<HmEvent>(i % 2 == 0);
    // From here on the setter may call Set, and the event is gone at the end of this pass.
    next = event.get();
    // Asking again and again meets Set at other moments than sleeping does.
    if (i % 4 < 2) {
      ASSERT_EQ(0, HmKernel::Wait(*event, kForever));
    } else {
      while (Ask(*event) != 0) std::this_thread::yield();
    }
  }
  setter.join();
}

}  // namespace

}  // namespace Vrel
