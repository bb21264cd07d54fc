// Spreads a share of an index build's progress evenly over the items of a loop.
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

#include "interfaces/index/writers/track_cancel.h"
#include "platform/system/errors.h"

namespace Vrel {

class CProgressStepper {
 public:
  // Without a tracker nothing is reported and nothing cancelled.
  CProgressStepper(CHndl<CTrackCancelI> tracker, uint32_t units, uint64_t items)
      : tracker_(std::move(tracker)), units_(units), items_(std::max<uint64_t>(items, 1)) {
    SetNextStep();
  }
  CProgressStepper(const CProgressStepper&) = delete;
  CProgressStepper& operator=(const CProgressStepper&) = delete;
  ~CProgressStepper() {
    if (tracker_) tracker_->Step(int64_t{units_} - stepped_);
  }

  void Tick() {
    if (++done_ >= next_step_) Step();
    if (++since_check_ > kCheckInterval) {
      since_check_ = 0;
      if (tracker_) go_on_ = tracker_->Continue();
    }
    if (!go_on_) throw CException();
  }

 private:
  static constexpr uint32_t kCheckInterval = 10000;

  // One unit, also where an item stands for several: the destructor makes up for the rest.
  void Step() {
    ++stepped_;
    if (tracker_) tracker_->Step(1);
    SetNextStep();
  }
  void SetNextStep() {
    using Wide = unsigned __int128;
    const uint64_t reached = static_cast<uint64_t>(Wide{done_} * units_ / items_);
    next_step_ = reached >= units_
                     ? ~uint64_t{0}
                     : static_cast<uint64_t>((Wide{reached + 1} * items_ + units_ - 1) / units_);
  }

  CHndl<CTrackCancelI> tracker_;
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
