/*
 * Starts threads and checks how long they and their routines live. The handle is signalled when a
 * routine has ended, Join may be called again after that, and the last release of a thread waits
 * for it. An exception in a routine stays within its thread, and a thread that can't be created is
 * reported by a status and a log entry.
 */
#include "module/diag/thread.h"

#include <gmock/gmock.h>
#include <pthread.h>

#include <chrono>
#include <thread>

#include "module/diag/locator_log.h"
#include "module/diag/recording_logger.h"
#include "module/diag/thread_pool.h"
#include "new_process.h"

namespace Vrel {

using namespace Vrel::Geocoding;

namespace {

TEST(CThreadThreadsTest, DropsItsRoutineAtTheEnd) {
  HmEvent go_on(/*manual_reset=*/true);
  auto kept = std::make_shared<int>(0);
  CRefHandle<CThread> thread;
  ASSERT_EQ(CThread::Start([&, kept] { HmKernel::Wait(go_on, HmKernel::kInfinite); }, &thread),
            S_OK);
  EXPECT_EQ(HmKernel::Wait(thread->Handle(), 0), HmKernel::kTimeout);
  // One count is the test's own, the other that of the copy in the routine.
  EXPECT_EQ(kept.use_count(), 2);
  go_on.Set();
  EXPECT_EQ(HmKernel::Wait(thread->Handle(), HmKernel::kInfinite), 0);
  EXPECT_EQ(kept.use_count(), 1) << "what the routine held is kept by its thread";
  thread->Join();
  thread->Join();

  // The thread of before is dropped.
  ASSERT_EQ(CThread::Start([] { throw std::bad_alloc(); }, &thread), S_OK);
  thread->Join();
}

TEST(CThreadThreadsTest, IsWaitedForByTheLastRelease) {
  int steps = 0;  // not atomic: the release has to order it
  CRefHandle<CThread> thread;
  ASSERT_EQ(CThread::Start(
                [&] {
                  // The sleep lets the release come first, so a Reset that didn't wait would find
                  // steps still 0.
                  std::this_thread::sleep_for(std::chrono::milliseconds(50));
                  ++steps;
                },
                &thread),
            S_OK);
  thread.Reset();
  EXPECT_EQ(steps, 1);
}

TEST(CThreadThreadsTest, ReportsThatTheSystemAllowsNoFurtherThread) {
  // The default stack size set here holds for the whole process, so it must not reach the other
  // tests.
  InNewProcess([] {
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, size_t{1} << 47);  // more than there are addresses
    ASSERT_EQ(pthread_setattr_default_np(&attributes), 0);
    auto logger = MakeObject<RecordingLogger>();
    PushLocatorLogger(logger.Get());
    CRefHandle<CThread> thread;
    // The low part, 0x9B, is the 155 of the log text below.
    EXPECT_EQ(CThread::Start([] {}, &thread), static_cast<HRESULT>(0x8007009B));
    EXPECT_FALSE(thread);
    EXPECT_THAT(logger->Take(), testing::ElementsAre(testing::Field(
                                    &RecordingLogger::Message::text,
                                    u"Error creating thread with code 11, lastErrorCode=155")));
    EXPECT_EQ(Guard([] { ThreadPool pool(2); }), static_cast<HRESULT>(0x8007009B));
    PopLocatorLogger();
  });
}

}  // namespace

}  // namespace Vrel
