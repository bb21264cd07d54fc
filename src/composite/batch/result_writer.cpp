/*
 * Passes finished rows from the adding thread to the writing one: Add collects them under the
 * lock, and Flush swaps the collection out and writes without it. The count covers both parts, and
 * at half the limit, 25000, each side wakes the other.
 */
#include "composite/batch/result_writer.h"

#include <chrono>

namespace Vrel {

bool BatchResultWriter::WaitForRoom(ITrackCancel* stop) {
  constexpr uint32_t kStepMs = 50;
  while (unwritten_ >= kMostRows && !is_holding_) {
    wanted_.Set();
    HmKernel::Wait(has_room_, kStepMs);
    VARIANT_BOOL go_on = VARIANT_TRUE;
    if (stop && Succeeded(stop->Continue(&go_on)) && !go_on) return false;
  }
  return true;
}

HRESULT BatchResultWriter::Add(Row row) {
  HmAutoLock guard(lock_);
  return Guard([&] {
    added_.push_back(std::move(row));
    if (++unwritten_ == kMostRows / 2) wanted_.Set();
  });
}

HRESULT BatchResultWriter::Flush(const std::function<void()>& look_around) {
  using Clock = std::chrono::steady_clock;
  constexpr std::chrono::milliseconds kStep(100);
  Clock::time_point looked = Clock::now();
  if (is_holding_) return failure_;
  std::vector<Row> rows;
  {
    HmAutoLock guard(lock_);
    rows.swap(added_);
  }
  for (Row& row : rows) {
    // After a failure the rest are still freed and counted down, so that a waiting adder gets
    // room.
    if (Succeeded(failure_)) failure_ = rows_->WriteOutputRow(row.output.Get());
    row = {};  // frees the row now, not after the last one
    if (--unwritten_ == kMostRows / 2) has_room_.Set();
    if (Clock::now() - looked < kStep) continue;
    look_around();
    looked = Clock::now();
  }
  if (!rows.empty()) rows_->ReportProgress();
  return failure_;
}

void BatchResultWriter::Release(bool is_written) {
  if (!is_written) added_.clear();
  // Rows that were thrown away must leave the count too, or they would take up room for good.
  unwritten_ = added_.size();
  is_holding_ = false;
}

}  // namespace Vrel
