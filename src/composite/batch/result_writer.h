// Writes the answers of a batch into the host's output.
//
//   BatchResultFields fields(match_fields, rows);               // rows: an initialised batch
//   BatchResultWriter writer(&rows, fields);
//   writer.Add({output_row, answer});                           // the dispatcher's thread
//   if (HRESULT hr = writer.Flush(); Failed(hr)) …              // the host's own thread
//
// A batch that may be given up keeps its answers back until it is judged: see Hold.
#ifndef COMPOSITE_BATCH_RESULT_WRITER_H_
#define COMPOSITE_BATCH_RESULT_WRITER_H_

#include <functional>

#include "composite/batch/row_info.h"
#include "locators/batch/batch_locate_info.h"
#include "platform/system/waits.h"

namespace Vrel {

// The fields of the composite's matches that a batch needs: those that are written, and those by
// which answers are compared. The numbers are places in `names`, -1 for a field that is not there.
// FieldsOfColumns tells which column gets which field.
struct BatchResultFields {
  BatchResultFields(IFields* match_fields, const BatchLocateInfo& rows);

  StringArray names;
  std::vector<int32_t> columns;  // in the output, for the first of the names; -1: not written
  int32_t status, type, score, address, shape, rank, reference_id;
};

class BatchResultWriter {
 public:
  static constexpr size_t kMostRows = 50000;  // that may wait for being written

  // Both live as long as the writer.
  BatchResultWriter(BatchLocateInfo* rows, const BatchResultFields& fields)
      : rows_(rows), fields_(fields) {}

  struct Row {
    ComPtr<IRowBuffer> output;
    ResultRow answer;
    bool address_expected = false;  // a town is no full answer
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

  // One answer, without a report. A row that nobody matches gets the score 0, as a single request
  // does.
  HRESULT Write(IRowBuffer* output, const ResultRow& answer);
  HRESULT Write(IRowBuffer* output, IPropertySet* match);

 private:
  BatchLocateInfo* const rows_;
  const BatchResultFields& fields_;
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
