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
        event.Set();
        while (freed < done) ASSERT_EQ(0, HmKernel::Wait(passed, kLong));
        EXPECT_EQ(done, freed);
      }
    }
    for (std::thread& thread : threads) thread.join();
  }
}

TEST(WaitsThreads, WaitAnyTakesTheFirstOfTheListThatIsSet) {
  HmEvent stop(true, true), work(false, true);
  HmWaitable* both[] = {&stop, &work};
  EXPECT_EQ(0, HmKernel::WaitAny(both, kForever));
  stop.Reset();
  EXPECT_EQ(1, HmKernel::WaitAny(both, kForever));
  EXPECT_EQ(HmKernel::kTimeout, HmKernel::WaitAny(both, 5));
  std::thread setter([&] { work.Set(); });
  EXPECT_EQ(1, HmKernel::WaitAny(both, kLong));
  setter.join();
  EXPECT_EQ(HmKernel::kFailed, HmKernel::WaitAny({}, 0));
}

TEST(WaitsThreads, WaitAllTakesAllOrNothing) {
  std::vector<std::unique_ptr<HmEvent>> events;
  std::vector<HmWaitable*> list;
  for (int i = 0; i < 200; ++i) {
    events.push_back(std::make_unique<HmEvent>(false, i != 77));
    list.push_back(events.back().get());
  }
  const auto count = [&] {
    int set = 0;
    for (const auto& event : events) {
      if (Ask(*event) == 0) {
        event->Set();
        ++set;
      }
    }
    return set;
  };
  EXPECT_EQ(HmKernel::kTimeout, HmKernel::WaitAll(list, 50));
  EXPECT_EQ(199, count());
  std::thread setter([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    events[77]->Set();
  });
  EXPECT_EQ(0, HmKernel::WaitAll(list, kLong));
  setter.join();
  EXPECT_EQ(0, count());

  SetLastError(0);
  EXPECT_EQ(HmKernel::kFailed, HmKernel::WaitAll({}, 0));
  EXPECT_EQ(kErrorInvalidParameter, LastError());
}

// A waiter that asks for more than one event must not swallow the signal that another can use.
TEST(WaitsThreads, ASignalGoesToTheWaiterThatCanUseIt) {
  HmEvent shared(false), other(false);
  std::thread greedy([&] {
    HmWaitable* both[] = {&shared, &other};
    EXPECT_EQ(0, HmKernel::WaitAll(both, kForever));
  });
  std::this_thread::sleep_for(std::chrono::milliseconds(10));
  std::thread modest([&] { EXPECT_EQ(0, HmKernel::Wait(shared, kForever)); });
  std::this_thread::sleep_for(std::chrono::milliseconds(10));
  shared.Set();
  modest.join();
  shared.Set();
  other.Set();
  greedy.join();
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

// ---- Threads -----------------------------------------------------------------------------------

TEST(HmThreads, RunAfterResumeAndKeepTheirExitCode) {
  std::atomic<uint32_t> id = 0;
  HmThread thread(
      [](void* argument) {
        *static_cast<std::atomic<uint32_t>*>(argument) = CurrentThreadId();
        return -7;
      },
      &id);
  EXPECT_EQ(0, HmKernel::Wait(thread, kForever));
  EXPECT_EQ(0u, id);
  EXPECT_EQ(0, thread.Resume());
  EXPECT_EQ(0, HmKernel::Wait(thread, kLong));
  EXPECT_EQ(-7, thread.ExitCode());
  EXPECT_NE(0u, id);
  EXPECT_NE(CurrentThreadId(), id);
  EXPECT_EQ(0, Ask(thread));
  EXPECT_NE(0, thread.Resume());
}

TEST(HmThreads, AreWaitedForTogetherAndMayOutliveTheirObject) {
  struct Handler : HmThreadHandler {
    int32_t ThreadHandlerProc() override {
      HmKernel::Wait(go, kForever);
      done.Set();
      return 3;
    }
    HmEvent go{true}, done{false};
  };
  Handler handler;
  HmThread a(&handler), b(&handler);
  ASSERT_EQ(0, a.Resume());
  ASSERT_EQ(0, b.Resume());
  HmWaitable* both[] = {&a, &b};
  EXPECT_EQ(HmKernel::kTimeout, HmKernel::WaitAny(both, 5));
  handler.go.Set();
  EXPECT_EQ(0, HmKernel::WaitAll(both, kLong));
  EXPECT_EQ(3, b.ExitCode());

  static Handler lasting;  // the system's thread may end after the test
  ASSERT_EQ(0, HmThread(&lasting).Resume());
  lasting.go.Set();
  EXPECT_EQ(0, HmKernel::Wait(lasting.done, kLong));
}

}  // namespace

}  // namespace Vrel
