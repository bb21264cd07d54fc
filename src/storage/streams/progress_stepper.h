// Tells a build's progress to whoever follows it, and asks whether the user has cancelled.
//
//   void Build(const BuildTracker& tracker = {});          // nobody follows it, nobody can cancel
//   tracker.SetRange(records);
//   for (…) {
//     if (!tracker.Continue()) throw StatusError{E_ABORT};
//     tracker.Step(1);
//   }
//
// Or spreads a share of it evenly over the items of a loop:
//
//   CProgressStepper progress(tracker, 50, words.size());
//   for (const String& word : words) {
//     …
//     progress.Tick();                     // throws CException once the build is cancelled
//   }
//
// However the loop ends, the tracker has then been given exactly the share.
#ifndef STORAGE_STREAMS_PROGRESS_STEPPER_H_
#define STORAGE_STREAMS_PROGRESS_STEPPER_H_

#include <algorithm>
#include <utility>

#include "interfaces/engine/definition/progress_indicator.h"
#include "module/com/module.h"
#include "platform/core/text.h"
#include "platform/system/errors.h"

namespace Vrel {

class BuildTracker {
 public:
  BuildTracker(IProgressIndicator* indicator = nullptr) : indicator_(indicator) {}

  void ShowMessage(const String& text) const {
    if (indicator_) indicator_->SetMessage(text.c_str());
  }
  // One of the module's messages, with its values.
  template <class... Values>
  void Show(uint32_t message, const Values&... values) const {
    if (indicator_) ShowMessage(Format(ModuleMessage(message), values...));
  }
  void SetRange(int64_t end) const {  // from 0, where it begins
    if (!indicator_) return;
    indicator_->SetRange(0, end, 1);
    indicator_->SetPosition(0);
  }
  void SetPosition(int64_t position) const {
    if (indicator_) indicator_->SetPosition(position);
  }
  void Step(int64_t delta) const {  // adds to the position
    if (indicator_) indicator_->Step(delta);
  }
  bool Continue() const {  // false once cancelled
    VARIANT_BOOL go_on = VARIANT_TRUE;
    if (indicator_) indicator_->Continue(&go_on);
    return go_on != VARIANT_FALSE;
  }

 private:
  ComPtr<IProgressIndicator> indicator_;
};

class CProgressStepper {
 public:
  CProgressStepper(BuildTracker tracker, uint32_t units, uint64_t items)
      : tracker_(std::move(tracker)), units_(units), items_(std::max<uint64_t>(items, 1)) {
    SetNextStep();
  }
  CProgressStepper(const CProgressStepper&) = delete;
  CProgressStepper& operator=(const CProgressStepper&) = delete;
  ~CProgressStepper() { tracker_.Step(int64_t{units_} - stepped_); }

  void Tick() {
    if (++done_ >= next_step_) Step();
    if (++since_check_ > kCheckInterval) {
      since_check_ = 0;
      go_on_ = tracker_.Continue();
    }
    if (!go_on_) throw CException();
  }

 private:
  static constexpr uint32_t kCheckInterval = 10000;

  // One unit, also where an item stands for several: the destructor makes up for the rest.
  void Step() {
    ++stepped_;
    tracker_.Step(1);
    SetNextStep();
  }
  void SetNextStep() {
    using Wide = unsigned __int128;
    const uint64_t reached = static_cast<uint64_t>(Wide{done_} * units_ / items_);
    next_step_ = reached >= units_
                     ? ~uint64_t{0}
                     : static_cast<uint64_t>((Wide{reached + 1} * items_ + units_ - 1) / units_);
  }

  BuildTracker tracker_;
  uint32_t units_;
  uint64_t items_;
  uint64_t done_ = 0;
  uint64_t next_step_ = 0;  // the number of items done that brings the next unit
  uint32_t stepped_ = 0;
  uint32_t since_check_ = 0;
  bool go_on_ = true;
};

}  // namespace Vrel

#endif  // STORAGE_STREAMS_PROGRESS_STEPPER_H_
