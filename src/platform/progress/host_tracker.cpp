#include "platform/progress/host_tracker.h"

#include <algorithm>
#include <limits>

namespace Vrel {

double ProgressState::Share() const {
  // A table batch does not set the position; the finished rows give it.
  if (row_count > 0) {
    return std::min(1.0, static_cast<double>(int64_t{matched} + tied + unmatched) / row_count);
  }
  if (maximum <= minimum) return 1;
  const double done = static_cast<double>(position) - minimum;
  return std::clamp(done / (static_cast<double>(maximum) - minimum), 0.0, 1.0);
}

// ---- HostProgress ------------------------------------------------------------------------------

ProgressState HostProgress::State() const {
  std::lock_guard guard(lock_);
  return state_;
}

// `edit` answers whether there is something to tell.
template <class Edit>
HRESULT HostProgress::Change(Edit&& edit) {
  return Guard([&] {
    ProgressState now;
    {
      std::lock_guard guard(lock_);
      state_.is_report = false;
      if (!edit() || !callback_) return;
      now = state_;
    }
    callback_(now);
  });
}

HRESULT HostProgress::PutMessage(const char16_t* text) {
  return Change([&] {
    state_.message = ViewOf(text);
    return true;
  });
}
HRESULT HostProgress::Show() {
  return Change([&] { return state_.is_shown = true; });
}
HRESULT HostProgress::Hide() {
  return Change([&] { return std::exchange(state_.is_shown, false); });
}
HRESULT HostProgress::Step() {
  return Change([&] {
    constexpr int64_t kLowest = std::numeric_limits<int32_t>::min();
    constexpr int64_t kHighest = std::numeric_limits<int32_t>::max();
    state_.position =
        static_cast<int32_t>(std::clamp(int64_t{state_.position} + step_, kLowest, kHighest));
    return true;
  });
}
HRESULT HostProgress::PutMinimum(int32_t value) {
  return Change([&] { return std::exchange(state_.minimum, value) != value; });
}
HRESULT HostProgress::PutMaximum(int32_t value) {
  return Change([&] { return std::exchange(state_.maximum, value) != value; });
}
HRESULT HostProgress::PutStepValue(int32_t value) {
  return Change([&] {
    step_ = value;
    return false;
  });
}
HRESULT HostProgress::PutPosition(int32_t value) {
  return Change([&] { return std::exchange(state_.position, value) != value; });
}

HRESULT HostProgress::Begin(int32_t row_count) {
  return Change([&] { return std::exchange(state_.row_count, row_count) != row_count; });
}

HRESULT HostProgress::OnEvent(int32_t code, const char16_t* text) {
  if (code != kRowWritten) return S_OK;
  const std::u16string_view result = ViewOf(text);
  return Change([&] {
    ++(result == u"M" ? state_.matched : result == u"T" ? state_.tied : state_.unmatched);
    return has_new_rows_ = true;
  });
}

// Also sent before the first row: only rows make a report.
HRESULT HostProgress::End() {
  return Change([&] { return state_.is_report = std::exchange(has_new_rows_, false); });
}

// ---- HostTracker -------------------------------------------------------------------------------

HostTracker::HostTracker(IUnknown* progress)
    : events_(QueryFor<IBatchEvents>(progress)), progressor_(progress) {}

HRESULT HostTracker::put_Progressor(IUnknown* progressor) {
  ComPtr<IUnknown> old(progressor);  // released outside the lock
  std::lock_guard guard(lock_);
  std::swap(old, progressor_);
  return S_OK;
}
HRESULT HostTracker::get_Progressor(IUnknown** progressor) {
  std::lock_guard guard(lock_);
  return progressor_.CopyTo(progressor);
}

HRESULT HostTracker::Cancel() {
  cancelled_.store(true, std::memory_order_relaxed);
  return S_OK;
}
HRESULT HostTracker::Reset() {
  cancelled_.store(false, std::memory_order_relaxed);
  return S_OK;
}
HRESULT HostTracker::Continue(VARIANT_BOOL* go_on) {
  if (!go_on) return E_POINTER;
  *go_on = cancelled_.load(std::memory_order_relaxed) ? VARIANT_FALSE : VARIANT_TRUE;
  return S_OK;
}

HRESULT HostTracker::Begin(int32_t row_count) { return events_ ? events_->Begin(row_count) : S_OK; }
HRESULT HostTracker::OnEvent(int32_t code, const char16_t* text) {
  return events_ ? events_->OnEvent(code, text) : S_OK;
}
HRESULT HostTracker::End() { return events_ ? events_->End() : S_OK; }

}  // namespace Vrel
