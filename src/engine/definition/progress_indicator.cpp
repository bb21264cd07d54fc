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
  minimum_ = minimum;
  maximum_ = maximum;
  if (!bar_) return S_OK;
  scale_ = kBarMaximum / width;
  const auto steps = static_cast<int32_t>(std::max(static_cast<double>(step) * scale_, 0.0));
  for (HRESULT hr : {bar_->Show(), bar_->PutMinimum(0), bar_->PutMaximum(kBarMaximum),
                     bar_->PutStepValue(steps)}) {
    if (Failed(hr)) return hr;
  }
  return S_OK;
}

HRESULT ProgressIndicator::SetPosition(int64_t position) {
  position_ = std::max(std::min(position, maximum_), minimum_);
  if (!bar_) return S_OK;
  const double units = Distance(minimum_, position_) * scale_;
  HRESULT hr = bar_->PutPosition(static_cast<int32_t>(std::min<double>(units, kBarMaximum)));
  return Failed(hr) ? hr : S_OK;
}

HRESULT ProgressIndicator::Step(int64_t delta) {
  int64_t position;
  if (__builtin_add_overflow(position_, delta, &position))
    position = delta < 0 ? minimum_ : maximum_;
  return SetPosition(position);
}

HRESULT ProgressIndicator::SetMessage(const char16_t* text) {
  if (!bar_) return S_OK;
  HRESULT hr = bar_->PutMessage(text);
  return Failed(hr) ? hr : S_OK;
}

HRESULT ProgressIndicator::Continue(VARIANT_BOOL* out) {
  if (!out) return E_POINTER;
  *out = VARIANT_TRUE;
  if (tracker_) tracker_->Continue(out);
  return S_OK;
}

}  // namespace LE

}  // namespace Vrel
