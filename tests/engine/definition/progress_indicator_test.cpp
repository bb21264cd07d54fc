/*
 * Checks the indicator that carries progress in 64-bit numbers to a host's bar with 32-bit ones.
 * Create takes the bar out of the cancel tracker, SetRange sets the scale, SetPosition and Step
 * move the bar, and Continue asks the tracker whether to go on. The bar goes back to the tracker
 * when the indicator is released. Errors of the host come back as results, not as exceptions.
 */
#include "engine/definition/progress_indicator.h"

#include <gtest/gtest.h>

#include "module/diag/cancel_trackers.h"
#include "platform/progress/host_tracker.h"

namespace Vrel {

namespace {

TEST(ProgressIndicator, BringsAnyRangeOntoTheBar) {
  const auto bar = MakeObject<HostProgress>(nullptr);
  const auto tracker = MakeObject<TrackCancelStub>();
  tracker->put_Progressor(bar->Identity());
  ComPtr<IUnknown> held;
  {
    ComPtr<IProgressIndicator> progress;
    ASSERT_EQ(S_OK, LE::ProgressIndicator::Create(tracker.Get(), progress.Out()));
    tracker->get_Progressor(held.Out());
    EXPECT_FALSE(held) << "somebody else could move the bar";

    // A step as wide as the whole range is refused.
    EXPECT_EQ(E_FAIL, progress->SetRange(0, 100, 100));
    // The range is 5000000000000 wide and the step a hundredth of it, so the bar's own step is
    // 2147483647 / 100, cut to 21474836.
    ASSERT_EQ(S_OK, progress->SetRange(1000, 5000000001000, 50000000000));
    EXPECT_EQ(2147483647, bar->State().maximum);
    bar->Step();
    EXPECT_EQ(21474836, bar->State().position);
    const struct {
      int64_t position;
      int32_t shown;
    } cases[] = {{1000, 0}, {2500000001000, 1073741823}, {6000000000000, 2147483647}, {-5, 0}};
    // Halfway, 2147483647 / 2 is cut to 1073741823. Positions outside the range stop at the ends
    // of the bar.
    for (const auto& each : cases) {
      progress->SetPosition(each.position);
      EXPECT_EQ(each.shown, bar->State().position) << each.position;
    }
    progress->Step(2500000000000);
    EXPECT_EQ(1073741823, bar->State().position);
    progress->SetRange(0, 100, 1);  // the next work begins
    progress->Step(25);
    // A quarter of the bar: SetRange went back to the start, else the old position would have
    // filled it.
    EXPECT_EQ(536870911, bar->State().position);
  }
  tracker->get_Progressor(held.Out());
  EXPECT_TRUE(IsSameObject(bar->Identity(), held.Get()));
}

TEST(ProgressIndicator, SaysWhetherTheHostGoesOn) {
  const auto tracker = MakeObject<CEventCancellationTracker>();
  // Starts as false, so that a true can only come from the call.
  VARIANT_BOOL go_on = VARIANT_FALSE;
  ComPtr<IProgressIndicator> progress, alone;
  LE::ProgressIndicator::Create(tracker.Get(), progress.Out());
  LE::ProgressIndicator::Create(nullptr, alone.Out());
  EXPECT_EQ(S_OK, progress->Continue(&go_on));
  EXPECT_TRUE(go_on);
  tracker->Cancel();
  EXPECT_EQ(S_OK, progress->Continue(&go_on));
  EXPECT_FALSE(go_on);
  EXPECT_EQ(S_OK, alone->SetRange(0, 10, 1));
  EXPECT_EQ(S_OK, alone->Continue(&go_on));
  EXPECT_TRUE(go_on);
}

// Builds also call it where an exception would end the process.
TEST(ProgressIndicator, LetsNoExceptionOfTheHostPass) {
  struct Throwing final : ComObject<ITrackCancel, IStepProgressor> {
    [[noreturn]] static HRESULT Throw() { throw std::runtime_error("host"); }
    HRESULT put_Progressor(IUnknown*) override { return S_OK; }
    // The object is its own progressor. This method and put_Progressor do not throw, so Create
    // gets its bar and the calls below reach the methods that do.
    HRESULT get_Progressor(IUnknown** out) override { return ComPtr(Identity()).CopyTo(out); }
    HRESULT Cancel() override { Throw(); }
    HRESULT Reset() override { Throw(); }
    HRESULT Continue(VARIANT_BOOL*) override { Throw(); }
    HRESULT PutMessage(const char16_t*) override { Throw(); }
    HRESULT Show() override { Throw(); }
    HRESULT Hide() override { Throw(); }
    HRESULT Step() override { Throw(); }
    HRESULT PutMinimum(int32_t) override { Throw(); }
    HRESULT PutMaximum(int32_t) override { Throw(); }
    HRESULT PutStepValue(int32_t) override { Throw(); }
    HRESULT PutPosition(int32_t) override { Throw(); }
  };
  const auto host = MakeObject<Throwing>();
  ComPtr<IProgressIndicator> progress;
  LE::ProgressIndicator::Create(host.Get(), progress.Out());
  EXPECT_EQ(E_FAIL, progress->SetMessage(u"text"));
  EXPECT_EQ(E_FAIL, progress->SetRange(0, 10, 1));
  EXPECT_EQ(E_FAIL, progress->SetPosition(5));
  VARIANT_BOOL go_on = VARIANT_TRUE;
  // A host that throws when asked counts as one that wants to stop: the call succeeds and the flag
  // turns false.
  EXPECT_EQ(S_OK, progress->Continue(&go_on));
  EXPECT_FALSE(go_on);
}

}  // namespace

}  // namespace Vrel
