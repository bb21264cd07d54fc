/*
 * Keeps an atomic count of the rows on their way and parks a producer on an event that consumers
 * set.
 */
#include "composite/batch/high_low_water.h"

namespace Vrel {

namespace Geocoding {

void CHighLowWaterDataFlowController::OnItemProduced() {
  constexpr uint32_t kStepMs = 500;
  if (count_.fetch_add(1) + 1 < kHighMark) return;
  is_holding_ = true;
  while (HmKernel::Wait(go_on_, kStepMs) == HmKernel::kTimeout) {
    VARIANT_BOOL go_on = VARIANT_TRUE;
    // A tracker that fails to answer does not end the wait.
    if (tracker_ && Succeeded(tracker_->Continue(&go_on)) && !go_on) break;
  }
  is_holding_ = false;
}

void CHighLowWaterDataFlowController::OnItemConsumed() {
  if (count_.fetch_sub(1) - 1 < kLowMark) go_on_.Set();
}

}  // namespace Geocoding

}  // namespace Vrel
