// A whole table matched on many threads: one reads the addresses, one deals them out, each
// participant answers on its own, and the caller's writes what is finished.
//
//   GeocodingBatch batch(setup);
//   return batch.Run([&] {
//     for (;;) {                                       // on a thread of its own
//       auto row = std::make_unique<CMemRowInfo>();
//       HRESULT hr = setup.rows->NextInputRow(row->input.Out(), row->output.Out());
//       if (hr != S_OK) return hr;
//       row->participants = …;
//       if (hr = batch.Add(std::move(row)); hr != S_OK) return hr;
//     }
//   });
//
// Each participant runs its own table matching, from a table that is filled row by row into one
// that hands its answers back. No row is lost and none is written twice: a participant that ends
// early, skips rows or answers some twice leaves its rows to the next one. When rows that are held
// back are all that the others wait for, each participant is told that its table has ended, and
// starts a new run with the next row.
//
// The first failure of any part stops the others and is the result. Finished rows are written in
// any case, and when Run returns no thread works on the batch any more.
#ifndef COMPOSITE_BATCH_GEOCODING_BATCH_H_
#define COMPOSITE_BATCH_GEOCODING_BATCH_H_

#include <functional>
#include <memory>
#include <optional>

#include "classic/batch/in_mem_table.h"
#include "composite/batch/dispatcher.h"
#include "composite/batch/high_low_water.h"
#include "composite/working_locator.h"
#include "interfaces/module/diag/locator_logger.h"
#include "interfaces/module/diag/logger.h"
#include "locators/batch/batch_locate_info.h"
#include "module/diag/cancel_trackers.h"

namespace Vrel {

namespace Geocoding {

// What a participant is to do. Its worker must be there.
struct BatchParticipant {
  const WL* participant = nullptr;
  String columns;  // of the input, one for each of its address fields; empty: it takes no part
  ComPtr<IPropertySet> options;    // may be null
  std::optional<int32_t> threads;  // none: its own setting
};

struct BatchSetup {
  BatchLocateInfo* rows = nullptr;  // initialised over the host's input and output
  ComPtr<IFields> input_fields;
  std::vector<BatchParticipant> participants;
  // Makes a participant's match the host's, on any thread.
  std::function<ConvertedMatch(const WL& participant, IPropertySet* match)> convert;
  ITrackCancel* tracker = nullptr;  // the host's; may be null
  ComPtr<IPropertySet> options;     // the same
  CRefHandle<CLoggerI> log;         // may be empty
  ComPtr<ILocatorLogger> host_log;  // the same
};

class GeocodingBatch {
 public:
  explicit GeocodingBatch(BatchSetup setup);  // throws StatusError
  ~GeocodingBatch();
  GeocodingBatch(const GeocodingBatch&) = delete;
  GeocodingBatch& operator=(const GeocodingBatch&) = delete;

  // Called once. `feed` adds all rows and ends with S_OK or S_FALSE. A host's cancel is a success.
  HRESULT Run(const std::function<HRESULT()>& feed);

  // For the feeding thread. Waits while too many rows are on their way. S_FALSE: no more rows, the
  // batch is stopped.
  HRESULT Add(std::unique_ptr<CMemRowInfo> row);

  // For the feeding thread, before its first row: nothing is written until all rows have their
  // answers, and then only when `is_good` says so of the number of rows with a found answer (see
  // BestAnswer), on the caller's thread. After a cancel the finished rows are written without
  // asking; after a failure they are not.
  void HoldAnswers(std::function<bool(size_t found)> is_good);

  const BatchSetup& setup() const { return setup_; }
  bool TakesPart(size_t participant) const {
    return !setup_.participants[participant].columns.empty();
  }
  bool IsStopped() const { return *is_stopped_; }

 private:
  friend class CBatchGeocodingDispatcher;
  struct Job;

  // What the dispatcher takes.
  struct Item {
    enum Kind { kRow, kAnswer, kRunEnd, kInputEnd };
    Kind kind = kRow;
    std::unique_ptr<CMemRowInfo> row = nullptr;
    uint64_t key = 0;  // of the row that is answered
    size_t run = 0;    // that answers or ends
    ConvertedMatch found = {};
  };
  using Queue = CMultiProducerSingleConsumerQueue<Item>;

  // For the dispatcher. A participant has one run at a time that takes rows.
  HRESULT StartRun(size_t participant, size_t* run);
  HRESULT SendRow(size_t run, CMemRowInfo* row);
  HRESULT SendEnd(size_t run);
  size_t ParticipantOf(size_t run) const;
  void Finish(CMemRowInfo* row);  // with its best answer

  // Writes what is finished. After the first failure, which it repeats, nothing more is written.
  HRESULT Write();
  // Stops the batch. Only the first failure is kept, and none after the host has cancelled.
  void Fail(HRESULT hr);
  void Stop();
  void AskHost();
  void HearParticipants();  // stops when one of them has cancelled the tracker that it was given

  const BatchSetup setup_;
  BString key_name_;  // of the participants' input field with a row's key
  int32_t key_column_ = 0;

  // The participants ask this tracker; the batch's own threads read the flag for every row.
  const ComPtr<CEventCancellationTracker> stop_ = MakeObject<CEventCancellationTracker>();
  const std::shared_ptr<std::atomic<bool>> is_stopped_ = std::make_shared<std::atomic<bool>>(false);
  HmCriticalSection lock_;  // of the next two
  HRESULT result_ = S_OK;
  ComPtr<IErrorInfo> error_;

  CHighLowWaterDataFlowController brake_;
  const CRefHandle<Queue> queue_;
  const CRefHandle<Queue::COutputEndpoint> new_rows_;

  static constexpr size_t kManyRows = 25000;  // are written at once
  HmCriticalSection finished_lock_;           // of the next one
  std::vector<ComPtr<IRowBuffer>> finished_;  // and not written yet
  HmEvent has_many_{/*manual_reset=*/false};
  HRESULT written_ = S_OK;
  size_t found_ = 0;
  std::atomic<bool> is_holding_ = false;
  std::function<bool(size_t found)> is_good_;

  std::vector<std::unique_ptr<Job>> runs_;  // of the participants' tables
  STaskCompletion completion_;              // destroyed before `runs_`, since it waits for them
};

}  // namespace Geocoding

}  // namespace Vrel

#endif  // COMPOSITE_BATCH_GEOCODING_BATCH_H_
