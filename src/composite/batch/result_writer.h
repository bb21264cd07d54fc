// Writes the rows that a batch has finished.
//
//   BatchResultWriter writer(&rows);                            // an initialised batch
//   writer.Add({output_row});                                   // the dispatcher's thread
//   if (HRESULT hr = writer.Flush(); Failed(hr)) …              // the host's own thread
//
// A batch that may be given up keeps its rows back until it is judged: see Hold.
#ifndef COMPOSITE_BATCH_RESULT_WRITER_H_
#define COMPOSITE_BATCH_RESULT_WRITER_H_

#include <functional>

#include "locators/batch/batch_locate_info.h"
#include "platform/core/lock.h"
#include "platform/system/waits.h"

namespace Vrel {

class BatchResultWriter {
 public:
  static constexpr size_t kMostRows = 50000;  // that may wait for being written

  explicit BatchResultWriter(BatchLocateInfo* rows) : rows_(rows) {}

  struct Row {
    ComPtr<IRowBuffer> output;
    bool is_found = false;  // see BestAnswer
  };
  // From one thread at a time, which first waits for room. False when `stop` came first.
  bool WaitForRoom(ITrackCancel* stop);
  HRESULT Add(Row row);
  // Set when enough rows wait to write them now.
  HmEvent& Wanted() { return wanted_; }

  // Writes what has been added, and reports it. After the first failure nothing more is written.
  // `look_around` is called now and then: the writing may take long.
  HRESULT Flush(const std::function<void()>& look_around = [] {});
  // Before the first row: all rows are kept, however many there are, and Flush writes nothing until
  // Release has thrown them away or lets it write them.
  void Hold() { is_holding_ = true; }
  bool IsHolding() const { return is_holding_; }
  const std::vector<Row>& held() const { return added_; }  // only after the last Add
  void Release(bool is_written);

 private:
  BatchLocateInfo* const rows_;
  HmCriticalSection lock_;
  std::vector<Row> added_;
  std::atomic<size_t> unwritten_ = 0;
  std::atomic<bool> is_holding_ = false;
  HmEvent wanted_{/*manual_reset=*/false};
  HmEvent has_room_{/*manual_reset=*/false};
  HRESULT failure_ = S_OK;
};

}  // namespace Vrel

#endif  // COMPOSITE_BATCH_RESULT_WRITER_H_
