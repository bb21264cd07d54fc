#include "engine/definition/progress_indicator.h"

#include <gtest/gtest.h>

#include "module/diag/cancel_trackers.h"

namespace Vrel {

namespace {

struct Bar final : ComObject<IStepProgressor> {
  HRESULT PutMessage(const char16_t*) override { return S_OK; }
  HRESULT Show() override { return S_OK; }
  HRESULT Hide() override { return S_OK; }
  HRESULT Step() override { return S_OK; }
  HRESULT PutMinimum(int32_t value) override { return Put(&minimum, value); }
  HRESULT PutMaximum(int32_t value) override { return Put(&maximum, value); }
  HRESULT PutStepValue(int32_t value) override { return Put(&step, value); }
  HRESULT PutPosition(int32_t value) override { return Put(&position, value); }
  static HRESULT Put(int32_t* place, int32_t value) {
    *place = value;
    return S_OK;
  }
  int32_t minimum = -1, maximum = -1, step = -1, position = -1;
};

TEST(ProgressIndicator, BringsAnyRangeOntoTheBar) {
  const auto bar = MakeObject<Bar>();
  const auto tracker = MakeObject<TrackCancelStub>();
  tracker->put_Progressor(bar.Get());
  ComPtr<IUnknown> held;
  {
    ComPtr<IProgressIndicator> progress;
    ASSERT_EQ(S_OK, LE::ProgressIndicator::Create(tracker.Get(), progress.Out()));
    tracker->get_Progressor(held.Out());
    EXPECT_FALSE(held) << "somebody else could move the bar";

    EXPECT_EQ(E_FAIL, progress->SetRange(0, 100, 100));
    ASSERT_EQ(S_OK, progress->SetRange(1000, 5000000001000, 50000000000));
    EXPECT_EQ(2147483647, bar->maximum);
    EXPECT_EQ(21474836, bar->step);
    const struct {
      int64_t position;
      int32_t shown;
    } cases[] = {{1000, 0}, {2500000001000, 1073741823}, {6000000000000, 2147483647}, {-5, 0}};
    for (const auto& each : cases) {
      progress->SetPosition(each.position);
      EXPECT_EQ(each.shown, bar->position) << each.position;
    }
    progress->Step(2500000000000);
    EXPECT_EQ(1073741823, bar->position);
  }
  tracker->get_Progressor(held.Out());
  EXPECT_TRUE(IsSameObject(bar.Get(), held.Get()));
}

TEST(ProgressIndicator, SaysWhetherTheHostGoesOn) {
  const auto tracker = MakeObject<CEventCancellationTracker>();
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
  EXPECT_EQ(S_OK, progress->Continue(&go_on));
  EXPECT_FALSE(go_on);
}

}  // namespace

}  // namespace Vrel
