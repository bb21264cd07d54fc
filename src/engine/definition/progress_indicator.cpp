#include "engine/definition/progress_indicator.h"

#include <algorithm>

namespace Vrel {

namespace LE {

namespace {

constexpr int32_t kBarMaximum = 2147483647;

// The widest range exceeds 64 signed bits.
double Distance(int64_t from, int64_t to) {
  return static_cast<double>(static_cast<uint64_t>(to) - static_cast<uint64_t>(from));
}

}  // namespace

HRESULT ProgressIndicator::Create(ITrackCancel* tracker, IProgressIndicator** out) {
  return GuardOut(out, [&] { *out = MakeObject<ProgressIndicator>(tracker).Detach(); });
}

ProgressIndicator::ProgressIndicator(ITrackCancel* tracker) : tracker_(tracker) {
  if (!tracker_) return;
  tracker_->get_Progressor(progressor_.Out());
  tracker_->put_Progressor(nullptr);
  bar_ = progressor_.As<IStepProgressor>();
}

ProgressIndicator::~ProgressIndicator() {
  // A host's own class may throw.
  if (tracker_) Guard([&] { return tracker_->put_Progressor(progressor_.Get()); });
}

HRESULT ProgressIndicator::SetRange(int64_t minimum, int64_t maximum, int64_t step) {
  if (minimum >= maximum) return E_FAIL;
  const double width = Distance(minimum, maximum);
  if (static_cast<double>(step) >= width) return E_FAIL;
  position_ = minimum_ = minimum;
  maximum_ = maximum;
  if (!bar_) return S_OK;
  scale_ = kBarMaximum / width;
  const auto steps = static_cast<int32_t>(std::max(static_cast<double>(step) * scale_, 0.0));
  return Guard([&] {
    Check(bar_->Show());
    Check(bar_->PutMinimum(0));
    Check(bar_->PutMaximum(kBarMaximum));
    Check(bar_->PutStepValue(steps));
  });
}

HRESULT ProgressIndicator::SetPosition(int64_t position) {
  position_ = std::max(std::min(position, maximum_), minimum_);
  if (!bar_) return S_OK;
  const double units = Distance(minimum_, position_) * scale_;
  return Guard([&] {
    Check(bar_->PutPosition(static_cast<int32_t>(std::min<double>(units, kBarMaximum))));
  });
}

HRESULT ProgressIndicator::Step(int64_t delta) {
  int64_t position;
  if (__builtin_add_overflow(position_, delta, &position))
    position = delta < 0 ? minimum_ : maximum_;
  return SetPosition(position);
}

HRESULT ProgressIndicator::SetMessage(const char16_t* text) {
  if (!bar_) return S_OK;
  return Guard([&] { Check(bar_->PutMessage(text)); });
}

HRESULT ProgressIndicator::Continue(VARIANT_BOOL* out) {
  if (!out) return E_POINTER;
  *out = VARIANT_TRUE;
  // A tracker that throws ends the work, too.
  if (tracker_ && Failed(StatusOf([&] { tracker_->Continue(out); }))) *out = VARIANT_FALSE;
  return S_OK;
}

}  // namespace LE

}  // namespace Vrel
