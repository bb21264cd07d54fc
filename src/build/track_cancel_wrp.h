// Shows the progress of the index writers on the indicator of a build, and asks it for a cancel.
//
//   auto tracker = MakeEngineObject<CTrackCancelWrp>(progress);
//   writer->Init(source, files, folder, options, tracker);
#ifndef BUILD_TRACK_CANCEL_WRP_H_
#define BUILD_TRACK_CANCEL_WRP_H_

#include "interfaces/engine/definition/progress_indicator.h"
#include "interfaces/index/writers/track_cancel.h"

namespace Vrel {

class CTrackCancelWrp final : public EngineObject<CTrackCancelI> {
 public:
  // Without an indicator nobody sees the progress and nobody can cancel.
  explicit CTrackCancelWrp(IProgressIndicator* progress) : progress_(progress) {}

  void ShowMessage(const char16_t* text) override {
    if (progress_) progress_->SetMessage(text);
  }
  void SetRange(int64_t low, int64_t high) override {
    position_ = low;
    if (progress_) progress_->SetRange(low, high, 1);
  }
  void SetPosition(int64_t position) override {
    position_ = position;
    if (progress_) progress_->SetPosition(position);
  }
  void Step(int64_t delta) override { SetPosition(position_ + delta); }
  bool Continue() override {
    VARIANT_BOOL go_on = VARIANT_TRUE;
    if (progress_) progress_->Continue(&go_on);
    return go_on != VARIANT_FALSE;
  }

 private:
  const ComPtr<IProgressIndicator> progress_;
  int64_t position_ = 0;
};

}  // namespace Vrel

#endif  // BUILD_TRACK_CANCEL_WRP_H_
