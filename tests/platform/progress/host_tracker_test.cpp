/*
 * Checks the tracker, which tells a running batch whether to go on, and the progress object, which
 * counts rows and hands its state to a callback. A tracker gets a progress object in its
 * constructor and passes batch events to it; the one set by put_Progressor is separate, and
 * clearing it does not stop the events. The last test sends events from several threads at once to
 * show that no row is lost.
 */
#include "platform/progress/host_tracker.h"

#include <gtest/gtest.h>

#include <limits>
#include <thread>
#include <vector>

namespace Vrel {

namespace {

// Release returns the count that is left, so the pair reads it without changing it.
uint32_t ReferencesOf(IUnknown* object) {
  object->AddRef();
  return object->Release();
}

TEST(HostTracker, StopsUntilReset) {
  const ComPtr<HostTracker> tracker = MakeObject<HostTracker>(nullptr);
  const auto goes_on = [&] {
    // 7 is neither VARIANT_TRUE (-1) nor VARIANT_FALSE (0), so a result that was not written would
    // show.
    VARIANT_BOOL go_on = 7;
    EXPECT_EQ(S_OK, tracker->Continue(&go_on));
    return go_on;
  };
  EXPECT_EQ(VARIANT_TRUE, goes_on());
  // The cancel comes from another thread; join makes sure that it is done before the next
  // question.
  std::thread([&] { tracker->Cancel(); }).join();
  EXPECT_EQ(VARIANT_FALSE, goes_on());
  // Asking does not use up the cancel; it stays until Reset.
  EXPECT_EQ(VARIANT_FALSE, goes_on());
  tracker->Reset();
  EXPECT_EQ(VARIANT_TRUE, goes_on());
}

TEST(HostTracker, HoldsItsProgressObjectOnce) {
  const ComPtr<HostTracker> tracker = MakeObject<HostTracker>(nullptr);
  const ComPtr<HostProgress> progress = MakeObject<HostProgress>(nullptr);
  ComPtr<IUnknown> held;
  ASSERT_EQ(S_OK, tracker->put_Progressor(progress->Identity()));
  // One reference is held here and one by the tracker; the pointer from get_Progressor makes it
  // three below.
  EXPECT_EQ(2u, ReferencesOf(progress->Identity()));
  EXPECT_EQ(S_OK, tracker->get_Progressor(held.Out()));
  EXPECT_TRUE(held.As<IStepProgressor>());
  EXPECT_EQ(3u, ReferencesOf(progress->Identity()));
  ASSERT_EQ(S_OK, tracker->put_Progressor(nullptr));
  EXPECT_EQ(S_OK, tracker->get_Progressor(held.Out()));
  // The null result also replaces the pointer that was held, so the count falls from 3 to 1.
  EXPECT_FALSE(held);
  EXPECT_EQ(1u, ReferencesOf(progress->Identity()));
}

TEST(HostProgress, TakesItsNumbersInAnyOrder) {
  ProgressState drawn;
  const auto progress = MakeObject<HostProgress>([&](const ProgressState& now) { drawn = now; });
  EXPECT_EQ(S_OK, progress->Hide());
  EXPECT_EQ(S_OK, progress->PutMessage(nullptr));
  EXPECT_EQ(S_OK, progress->PutPosition(5));
  EXPECT_EQ(S_OK, progress->PutMaximum(3));
  // The position may lie above the maximum for a while: 5 of 3 is kept as it is and just the share
  // is limited to 1. With the maximum at 10 it becomes 5 / 10.
  EXPECT_EQ(5, drawn.position);
  EXPECT_EQ(1.0, drawn.Share());
  progress->PutMaximum(10);
  EXPECT_EQ(0.5, drawn.Share());
  EXPECT_EQ(S_OK, progress->PutStepValue(2));
  EXPECT_EQ(S_OK, progress->Step());
  EXPECT_EQ(7, drawn.position);

  constexpr int32_t kHighest = std::numeric_limits<int32_t>::max();
  progress->PutPosition(kHighest);
  // The step is still 2, and adding it to the highest number would overflow, so the position
  // stays.
  EXPECT_EQ(S_OK, progress->Step());
  EXPECT_EQ(kHighest, drawn.position);
}

// A batch says Begin and End at once and sends its rows afterwards.
TEST(HostProgress, ReportsOnceForEachNumberOfRows) {
  std::vector<int32_t> reports;
  const auto progress = MakeObject<HostProgress>([&](const ProgressState& now) {
    if (now.is_report) reports.push_back(now.matched + now.tied + now.unmatched);
  });
  const auto tracker = MakeObject<HostTracker>(progress->Identity());
  tracker->put_Progressor(nullptr);  // its events still arrive
  EXPECT_EQ(S_OK, tracker->Begin(250));
  EXPECT_EQ(S_OK, tracker->End());
  for (int i = 0; i < 250; ++i) {
    // 125 of 250 rows are counted here. Though End was already called, the share has to come from
    // the rows.
    if (i == 125) EXPECT_EQ(0.5, progress->State().Share());
    // Rows 0 to 199 are matched, 200 to 229 tied and 230 to 249 unmatched, which gives the 200, 30
    // and 20 below.
    const char16_t* result = i < 200 ? u"M" : i < 230 ? u"T" : u"U";
    EXPECT_EQ(S_OK, tracker->OnEvent(IBatchEvents::kRowWritten, result));
    EXPECT_EQ(S_OK, tracker->OnEvent(IBatchEvents::kLocatorName, u"Streets"));
  }
  EXPECT_EQ(S_OK, tracker->End());
  // Neither the early End nor the second one adds a report: there is a single one, with all rows
  // in it.
  EXPECT_EQ(std::vector<int32_t>{250}, reports);
  const ProgressState now = progress->State();
  EXPECT_EQ(250, now.row_count);
  EXPECT_EQ(200, now.matched);
  EXPECT_EQ(30, now.tied);
  EXPECT_EQ(20, now.unmatched);
}

TEST(HostProgressThreads, CountEveryRow) {
  std::atomic<int32_t> calls = 0;
  const auto progress = MakeObject<HostProgress>([&](const ProgressState&) { ++calls; });
  const auto tracker = MakeObject<HostTracker>(progress->Identity());
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&] {
      for (int j = 0; j < 10'000; ++j) tracker->OnEvent(IBatchEvents::kRowWritten, u"M");
    });
  }
  for (std::thread& each : threads) each.join();
  // 8 threads times 10,000 rows. A lost increment would make the sum smaller, and the callback has
  // to come once for each row, with none merged.
  EXPECT_EQ(80'000, progress->State().matched);
  EXPECT_EQ(80'000, calls);
}

}  // namespace

}  // namespace Vrel
