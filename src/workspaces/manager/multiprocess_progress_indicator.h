// Shows the parts of one task, each with a bar of its own, on the host's one bar: every part gets a
// slice as wide as its share of the whole.
//
//   auto parts = MakeObject<MultiprocessProgressIndicator>(host, sizes);           // {1000, 3000}
//   parts->NextPart(); Copy(first, parts.Get());         // fills the first quarter of the bar
//   parts->NextPart(); Copy(second, parts.Get());
#ifndef WORKSPACES_MANAGER_MULTIPROCESS_PROGRESS_INDICATOR_H_
#define WORKSPACES_MANAGER_MULTIPROCESS_PROGRESS_INDICATOR_H_

#include <cmath>
#include <numeric>
#include <vector>

#include "platform/com/com_object.h"
#include "platform/progress/progress.h"

namespace Vrel {

class MultiprocessProgressIndicator final : public ComObject<IStepProgressor> {
 public:
  // The host's bar may be null. Its range becomes the sum of the sizes, divided down to 31 bits.
  MultiprocessProgressIndicator(IStepProgressor* host, std::vector<uint64_t> sizes)
      : host_(host), sizes_(std::move(sizes)) {
    const uint64_t total = std::accumulate(sizes_.begin(), sizes_.end(), uint64_t{0});
    divisor_ = std::max<uint64_t>(1, (total + INT32_MAX - 1) / INT32_MAX);
    if (!host_) return;
    host_->PutMinimum(0);
    host_->PutMaximum(static_cast<int32_t>(total / divisor_));
    host_->PutStepValue(1);
  }

  // Also before the first one.
  void NextPart() {
    offset_ += Width();
    if (part_ < sizes_.size()) ++part_;
    minimum_ = position_ = 0;
  }

  HRESULT PutMessage(const char16_t* text) override {
    return host_ ? host_->PutMessage(text) : S_OK;
  }
  HRESULT Show() override { return host_ ? host_->Show() : S_OK; }
  HRESULT Hide() override { return host_ ? host_->Hide() : S_OK; }
  HRESULT Step() override { return PutPosition(Sum(position_, step_)); }
  HRESULT PutMinimum(int32_t value) override {
    minimum_ = value;
    return S_OK;
  }
  HRESULT PutMaximum(int32_t value) override {
    maximum_ = value;
    return S_OK;
  }
  HRESULT PutStepValue(int32_t value) override {
    step_ = value;
    return S_OK;
  }
  HRESULT PutPosition(int32_t value) override {
    position_ = value;
    return host_ ? host_->PutPosition(Sum(offset_, Width())) : S_OK;
  }

 private:
  static int32_t Sum(int64_t a, int64_t b) {
    return static_cast<int32_t>(std::clamp<int64_t>(a + b, INT32_MIN, INT32_MAX));
  }
  // The length on the host's bar from the start of this part to its position. 0 for an empty range.
  int32_t Width() const {
    const double range = static_cast<double>(maximum_) - minimum_;
    if (part_ == 0 || range == 0) return 0;
    const double size = static_cast<double>(sizes_[part_ - 1]) / static_cast<double>(divisor_);
    return static_cast<int32_t>(std::clamp(position_ / range * size, -2147483647.0, 2147483647.0));
  }

  const ComPtr<IStepProgressor> host_;
  const std::vector<uint64_t> sizes_;
  uint64_t divisor_ = 1;
  size_t part_ = 0;  // from 1 on
  int32_t offset_ = 0;
  int32_t minimum_ = 0, maximum_ = 0, position_ = 0, step_ = 1;
};

}  // namespace Vrel

#endif  // WORKSPACES_MANAGER_MULTIPROCESS_PROGRESS_INDICATOR_H_
