// The brake of a batch: bounds the rows that were read and are not written yet, and so the memory.
//
//   CHighLowWaterDataFlowController brake(tracker);
//   brake.OnItemProduced();                                     // one more; waits at the high mark
//   …
//   brake.OnItemConsumed();                                     // one row is written
//
// A producer that waits goes on when the count has fallen below the low mark, or when the batch is
// cancelled. Each row that is written then releases one producer.
#ifndef COMPOSITE_BATCH_HIGH_LOW_WATER_H_
#define COMPOSITE_BATCH_HIGH_LOW_WATER_H_

#include <atomic>

#include "platform/progress/progress.h"
#include "platform/system/waits.h"

namespace Vrel {

namespace Geocoding {

class CHighLowWaterDataFlowController {
 public:
  static constexpr int32_t kHighMark = 50000;
  static constexpr int32_t kLowMark = 25000;

  explicit CHighLowWaterDataFlowController(ITrackCancel* tracker) : tracker_(tracker) {}  // or null
  void OnItemProduced();  // asks the tracker twice a second while it waits
  void OnItemConsumed();
  bool HoldsBack() const { return is_holding_; }  // a producer waits

 private:
  std::atomic<int32_t> count_{0};
  std::atomic<bool> is_holding_{false};
  HmEvent go_on_{/*manual_reset=*/false};
  const ComPtr<ITrackCancel> tracker_;
};

}  // namespace Geocoding

}  // namespace Vrel

#endif  // COMPOSITE_BATCH_HIGH_LOW_WATER_H_
